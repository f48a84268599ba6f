// Building a colour world takes a hundred times as long as the rest of a small job. Those between built-in profiles
// hold nothing of the input, so the targets build each once: the linker sends the filter's calls here.

#include <xpsfilter/vnxCmm.h>

#include <algorithm>
#include <map>

#include "fuzzPrint.h"

extern "C" {
decltype(VnxCmmWorldCreateEx) __real_VnxCmmWorldCreateEx, __wrap_VnxCmmWorldCreateEx;
decltype(VnxCmmWorldLoad) __real_VnxCmmWorldLoad, __wrap_VnxCmmWorldLoad;
decltype(VnxCmmWorldDestroy) __real_VnxCmmWorldDestroy, __wrap_VnxCmmWorldDestroy;
}

namespace {

// Kept until the process ends.
struct Worlds {
    VnxCmmContext_t* context = VnxCmmInit();
    std::map<std::string, VnxCmmWorld_t*> byName;
    std::map<std::string, fuzzBytes> profiles;

    Worlds() {
        for (const char* name : {"sRGB.icm", "scRGB.icm", "sGray.icm", "scGray.icm", "swop.icm"}) {
            profiles[name] = fuzzBuiltInProfile(name);
        }
    }

    // Empty for a profile that is not built in.
    std::string nameOf(const VnxDataSource_t& source) const {
        const fuzzInput given(static_cast<const uint8_t*>(source.data), source.size);
        for (const auto& [name, bytes] : profiles) {
            if (source.kind == VNX_SOURCE_MEMORY && fuzzText(bytes) == fuzzText(given)) {
                return name;
            }
        }
        return {};
    }
};

Worlds& worlds() {
    static Worlds* const all = new Worlds;
    return *all;
}

}  // namespace

int32_t __wrap_VnxCmmWorldCreateEx(VnxCmmContext_t* context, const VnxDataSource_t* source,
                                   const VnxDataSource_t* destination, int32_t intent, uint32_t flags,
                                   VnxCmmWorld_t** world) {
    const std::string from = worlds().nameOf(*source), to = worlds().nameOf(*destination);
    if (from.empty() || to.empty() || intent != VNX_CMMINTENT_DEFAULT || flags != 0) {
        return __real_VnxCmmWorldCreateEx(context, source, destination, intent, flags, world);
    }
    VnxCmmWorld_t*& kept = worlds().byName[from + to];
    const int32_t status =
        kept ? VNX_ERR_SUCCESS
             : __real_VnxCmmWorldCreateEx(worlds().context, source, destination, intent, flags, &kept);
    *world = kept;
    return status;
}

int32_t __wrap_VnxCmmWorldLoad(VnxCmmContext_t* context, const VnxDataSource_t* source, void* reserved,
                               VnxCmmWorld_t** world) {
    if (source->kind != VNX_SOURCE_RESOURCE_A) {
        return __real_VnxCmmWorldLoad(context, source, reserved, world);
    }
    VnxCmmWorld_t*& kept = worlds().byName[static_cast<const char*>(source->resourceName)];
    const int32_t status = kept ? VNX_ERR_SUCCESS : __real_VnxCmmWorldLoad(worlds().context, source, reserved, &kept);
    *world = kept;
    return status;
}

void __wrap_VnxCmmWorldDestroy(VnxCmmWorld_t* world) {
    if (std::ranges::none_of(worlds().byName, [=](const auto& kept) { return kept.second == world; })) {
        __real_VnxCmmWorldDestroy(world);
    }
}
