#include "output/cimModule.h"

#include "common/cmnException.h"
#include "output/cimHelperTable.h"

namespace {

constexpr char kFunction[] = "cimOut::cimOut";

[[noreturn]] void throwMissingEntry(cmnStringView entry, cmnStringView path) {
    throw cmnException(kFunction, "Could not locate entry %ls in %s; err: %d; Addl info: %s", entry, path,
                       kPalEntryNotFound, "the library does not export it");
}

}  // namespace

cimModule::cimModule(cmnStringView path, cmnStringView printerName, void* helperContext)
    : initString_(cmnNarrow(printerName)) {
    if (path.empty()) {
        return;
    }
    if (const palError error = library_.load(path)) {
        throw cmnException(kFunction, "Could not load library %ls; err: %d; Addl info: %s", path, error,
                           library_.errorText());
    }
    const auto deinitialize = library_.entry<decltype(VnoDeinitialize)>("VnoDeinitialize");
    const auto initializeEx = library_.entry<decltype(VnoInitializeEx)>("VnoInitializeEx");
    const auto initialize = library_.entry<decltype(VnoInitialize)>("VnoInitialize");
    if (!deinitialize) {
        throwMissingEntry(u"VnoDeinitialize", path);
    }
    if (!initializeEx && !initialize) {
        throwMissingEntry(u"VnoInitialize", path);
    }
    const int32_t status = initializeEx
                               ? initializeEx(initString_.c_str(), &kCimHelperTable, helperContext, &table_, &context_)
                               : initialize(initString_.c_str(), helperContext, &table_, &context_);
    if (status != VNO_ERR_SUCCESS) {
        throw cmnException(kFunction, "Output module failed to initialize; err: %d", status);
    }
    deinitialize_ = deinitialize;
    trimTable();
}

cimModule::~cimModule() {
    if (deinitialize_) {
        deinitialize_(context_);
    }
}

void cimModule::trimTable() {
    VnoModuleTable& t = table_;
    if (t.colorConvertCmm && t.imageConvertCmm && t.profileAdd && t.profileRemove) {
        t.colorConvert = nullptr;
        t.imageConvert = nullptr;
    } else {
        t.colorConvertCmm = nullptr;
        t.imageConvertCmm = nullptr;
        t.profileAdd = nullptr;
        t.profileRemove = nullptr;
    }
    if (!t.bandAlloc || !t.bandFree) {
        t.bandAlloc = nullptr;
        t.bandFree = nullptr;
    }
}

// The four kinds of object have the same bits in both forms.
constexpr uint32_t kTypeHints =
    VNO_HINT_TYPE_TEXT | VNO_HINT_TYPE_GRAPHICS | VNO_HINT_TYPE_PATTERN | VNO_HINT_TYPE_IMAGE;

uint8_t cimColorHint(uint32_t hints) {
    const uint32_t types = hints & kTypeHints;
    uint32_t hint = types | (hints & VNO_HINT_INFO_APPDATA ? VNO_CLRHINT_APPDATA : 0);
    if (types == VNO_HINT_TYPE_GRAPHICS && hints & VNO_HINT_INFO_THINLINE) {
        hint |= VNO_CLRHINT_THINLINE;
    }
    if (types & (VNO_HINT_TYPE_PATTERN | VNO_HINT_TYPE_IMAGE) && !(hints & VNO_HINT_INFO_COLOR)) {
        hint |= hints & VNO_HINT_INFO_GRAY ? VNO_CLRHINT_IMAGE_GRAY
                : hints & VNO_HINT_INFO_BW ? VNO_CLRHINT_IMAGE_BW
                                           : 0;
    }
    return uint8_t(hint);
}

uint32_t cimHintsOf(uint8_t colorHint) {
    return (colorHint & kTypeHints) | VNO_HINT_INFO_BW | VNO_HINT_INFO_GRAY | VNO_HINT_INFO_COLOR |
           (colorHint & VNO_CLRHINT_APPDATA ? VNO_HINT_INFO_APPDATA : 0);
}
