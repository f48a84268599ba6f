/*
 * Works out the answers that take more than reading a setting, and loads the values kept with the
 * printer. Margins come from the virtual _border() and are turned for landscape pages on request.
 * Font names are looked up in the file's table before the printer's, which _printerDataLoad()
 * fills.
 */
#include "config/cfgBase.h"

#include <ranges>

#include "common/cmnByteView.h"
#include "platform/drvEnvironment.h"

namespace {

// Enough to peek at the spool's signature.
constexpr uint32_t kLeastInputBuffer = 32;

// Converts 1/96 inch to the nearest 0.1 mm, at 254 to the inch: 816 is 8.5 inches and gives 2159.
float toTenthsOfMm(float length) { return std::floor(length * 0.010416667f * 25400.0f * 0.01f + 0.5f); }

// The text at `offset`, which moves past its terminator; none when the data ends first.
std::optional<cmnString> takeString(cmnByteView data, size_t& offset) {
    for (cmnString text; data.has(offset, 2);) {
        const char16_t unit = data.u16le(offset);
        offset += 2;
        if (unit == 0) {
            return text;
        }
        text += unit;
    }
    return std::nullopt;
}

}  // namespace

uint32_t cfgBase::memInput() const {
    // A small setting is raised, so 10 gives 32, while 0 gives the default of a fresh
    // cfgSettings_t.
    return settings_.memInput ? std::max(settings_.memInput, kLeastInputBuffer) : cfgSettings_t().memInput;
}

uint32_t cfgBase::memOutput() const { return settings_.memOutput ? settings_.memOutput : cfgSettings_t().memOutput; }

uint32_t cfgBase::memPool() const { return settings_.memPool ? settings_.memPool : cfgSettings_t().memPool; }

cmnRectF_t cfgBase::paperMargins(cmnPoint_t size, cfgOrientation orientation, bool turn, bool borderless) const {
    // _border() is asked in 0.1 mm, but its answer is subtracted from `size` as it is and so must
    // be in the unit of `size`.
    const cfgBorder_t border =
        borderless ? cfgBorder_t{} : _border({toTenthsOfMm(size.x), toTenthsOfMm(size.y)}, orientation);
    const cmnRectF_t area{border.left, border.top, size.x - border.right, size.y - border.bottom};
    return turn && cfgIsLandscape(orientation) ? cfgTurnArea(area, size.y) : area;
}

cfgBorder_t cfgBase::_border(cmnPoint_t, cfgOrientation) const {
    return {settings_.paperOffsetLeft, settings_.paperOffsetTop, settings_.paperOffsetRight,
            settings_.paperOffsetBottom};
}

void cfgBase::FontNames_t::add(cmnStringView face, cmnStringView deviceName) {
    names[cmnString(face)] = deviceName;
    // Counts repeated faces too, so it can exceed the number of names.
    ++added;
}

const cmnString* cfgBase::deviceFontName(const cmnString& face) const {
    for (const FontNames_t* table : {&fileFonts_, &printerFonts_}) {
        if (const auto entry = table->names.find(face); entry != table->names.end()) {
            return &entry->second;
        }
    }
    return nullptr;
}

const cfgDevFont* cfgBase::deviceFontFind(const cfgDevFont& query) const {
    using Ignore = cfgDevFontIgnore;
    // Searching backwards lets a later entry win over an earlier one that also matches. The
    // query's ignore flags count, not the font's, and the face name must match in any case.
    for (const cfgDevFont& font : std::views::reverse(deviceFonts_)) {
        if (font.faceName == query.faceName &&
            (query.ignore.has(Ignore::CharacterSet) || font.characterSet == query.characterSet) &&
            (query.ignore.has(Ignore::Bold) || font.bold == query.bold) &&
            (query.ignore.has(Ignore::Italic) || font.italic == query.italic) &&
            (query.ignore.has(Ignore::SymbolSet) || font.symbolSet == query.symbolSet)) {
            return &font;
        }
    }
    return nullptr;
}

void cfgBase::_printerDataLoad() {
    if (const auto megabytes = drvU32Get(printerHandle(), userToken(), u"Memory")) {
        // Megabytes become bytes. The shift is done in 64 bits because 4096 MB is already 2^32,
        // one more than 32 bits can hold.
        settings_.resourceMemory = cmnSaturate<uint32_t>(uint64_t(*megabytes) << 20);
    }
    if (auto rows = drvDataGet(printerHandle(), userToken(), u"Margin")) {
        paperOffsets_ = cfgPaperOffsets(std::move(*rows));
    }
    if (const auto pairs = drvDataGet(printerHandle(), userToken(), u"FontSubs")) {
        for (size_t offset = 0;;) {
            const auto face = takeString(*pairs, offset);
            const auto deviceName = takeString(*pairs, offset);
            // The data is a run of face and device name pairs that ends at an empty face or where
            // the data runs out. deviceName is tested first: if the face was cut off, the device
            // name is missing as well, so face is not dereferenced when it is empty.
            if (!deviceName || face->empty()) {
                break;
            }
            printerFonts_.add(*face, *deviceName);
        }
    }
}
