// The pieces of the sfnt container that the font-file reader and the scaling engine both need.
// Everything reads in place, and throws cmnRangeError for data that is cut short.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>

#include "common/cmnByteView.h"
#include "common/cmnWorkMeter.h"

// Identifiers of the 'cmap' and 'name' tables.
enum cmnSfntPlatform : uint16_t { kSfntUnicode = 0, kSfntMac = 1, kSfntIso = 2, kSfntWindows = 3 };
enum cmnSfntWindowsEncoding : uint16_t {
    kSfntSymbol = 0,
    kSfntUcs2 = 1,
    kSfntShiftJis = 2,
    kSfntGbk = 3,
    kSfntBig5 = 4,
    kSfntWansung = 5,
    kSfntJohab = 6,
    kSfntUcs4 = 10,
};
enum cmnSfntMacEncoding : uint16_t { kSfntMacRoman = 0, kSfntMacJapanese = 1 };
enum cmnSfntLanguage : uint16_t { kSfntTaiwan = 0x404, kSfntEnglish = 0x409, kSfntHongKong = 0xC04 };
enum cmnSfntNameId : uint16_t {
    kSfntFamily = 1,
    kSfntStyle = 2,
    kSfntUniqueName = 3,
    kSfntFullName = 4,
    kSfntPostScriptName = 6,
};

inline bool cmnSfntIsCollection(cmnByteView file) { return file.has(0, 4) && file.u32(0) == cmnTag("ttcf"); }

// As the file states it, unchecked.
inline uint32_t cmnSfntFaceCount(cmnByteView file) { return cmnSfntIsCollection(file) ? file.u32(8) : 1; }

// Where the table directory of a face starts; nothing when a collection has no such face.
std::optional<uint32_t> cmnSfntFaceOffset(cmnByteView file, uint32_t faceIndex);

struct cmnSfntRecord_t {
    uint32_t tag = 0;
    uint32_t offset = 0;  // From the start of the file, also within a collection.
    uint32_t length = 0;
};

// The table directory of one face.
class cmnSfntDirectory {
public:
    static constexpr uint32_t kHeaderSize = 12;
    static constexpr uint32_t kRecordSize = 16;

    cmnSfntDirectory(cmnByteView file, uint32_t offset);

    uint32_t version() const { return bytes_.u32(0); }
    uint32_t count() const { return bytes_.u16(4); }
    cmnSfntRecord_t record(uint32_t index) const;
    // The first record with the tag.
    std::optional<cmnSfntRecord_t> find(uint32_t tag) const;

private:
    cmnByteView bytes_;
};

// 'hmtx' or 'vmtx': pairs of advance and side bearing, then side bearings alone.
struct cmnSfntMetrics_t {
    cmnByteView table;
    uint32_t longCount = 0;

    uint16_t advance(uint32_t glyph) const { return longCount ? table.u16(4 * std::min(glyph, longCount - 1)) : 0; }
    int16_t bearing(uint32_t glyph) const {
        return table.i16(glyph < longCount ? 4 * glyph + 2 : 4 * longCount + 2 * (glyph - longCount));
    }
};

// Entry `index` of 'loca' as an offset into 'glyf'.
inline uint32_t cmnSfntLocation(cmnByteView loca, bool longFormat, uint32_t index) {
    return longFormat ? loca.u32(4 * index) : 2 * loca.u16(2 * index);
}

// A record of the 'name' table.
struct cmnSfntName_t {
    uint16_t platform, encoding, language, nameId, length, offset;

    static uint32_t count(cmnByteView nameTable) { return nameTable.u16(2); }
    static cmnSfntName_t read(cmnByteView nameTable, uint32_t index);
    // Its string taken as UTF-16, up to the first NUL.
    std::u16string text(cmnByteView nameTable) const;
};

// The first of `count` ascending keys that is not below `value`, or `count`. Keys that are not known to be sorted
// are walked from the start.
template <class KeyAt>
uint32_t cmnSfntLowerBound(uint32_t count, bool sorted, uint32_t value, KeyAt keyAt) {
    uint32_t low = 0;
    for (uint32_t high = count; low < high;) {
        const uint32_t probe = sorted ? low + (high - low) / 2 : low;
        if (keyAt(probe) < value) {
            low = probe + 1;
        } else {
            high = probe;
        }
    }
    if (!sorted) {
        cmnSpend(cmnPrice::FontEntry, low);
    }
    return low;
}

template <class KeyAt>
bool cmnSfntIsSorted(uint32_t count, KeyAt keyAt) {
    cmnSpend(cmnPrice::FontEntry, count);
    for (uint32_t i = 1; i < count; ++i) {
        if (keyAt(i) < keyAt(i - 1)) {
            return false;
        }
    }
    return true;
}
