/*
 * Gives a font file in memory a new family name without moving its tables. gphFontRename writes a
 * fresh name table into room behind the file, then points the directory's name record at it. The
 * layout of that table is worked out in constants, and writeNameTable must store the strings in
 * the order they assume.
 */
#include "font/gphFontRename.h"

#include "font/sfnt/cmnSfnt.h"

namespace {

// A string by its length in bytes and its offset in the string storage.
struct Text {
    uint16_t length, offset;
};

constexpr cmnStringView kStyle = u"Regular";
// With a family of 28 characters, the strings start at 0, 56, 70 and 98 and end at 105: the style
// takes 14 bytes wide and 7 narrow.
constexpr Text kFamilyWide{2 * kGphFamilyNameLength, 0};
constexpr Text kStyleWide{2 * kStyle.size(), kFamilyWide.length};
constexpr Text kFamilyNarrow{kGphFamilyNameLength, kStyleWide.offset + kStyleWide.length};
constexpr Text kStyleNarrow{kStyle.size(), kFamilyNarrow.offset + kFamilyNarrow.length};

struct NameGroup {
    uint16_t platform, encoding;
    Text family, style;
};

constexpr NameGroup kGroups[] = {
    {kSfntMac, kSfntMacRoman, kFamilyNarrow, kStyleNarrow},
    {kSfntWindows, kSfntUcs2, kFamilyWide, kStyleWide},
    {kSfntWindows, kSfntSymbol, kFamilyWide, kFamilyWide},
};
constexpr uint16_t kNameIds[] = {kSfntFamily, kSfntStyle, kSfntUniqueName, kSfntFullName, kSfntPostScriptName};
// Three groups of five names make 15 records, so the strings begin at 6 + 12 * 15 = 186.
constexpr uint16_t kRecordCount = std::size(kGroups) * std::size(kNameIds);
constexpr uint16_t kStorageOffset = 6 + 12 * kRecordCount;
static_assert(kStorageOffset + kStyleNarrow.offset + kStyleNarrow.length <= kGphNameTableSize);

// Stores big-endian numbers of `Bytes` each, and answers the place behind them.
template <int Bytes, class... Numbers>
uint8_t* put(uint8_t* out, Numbers... numbers) {
    for (const uint32_t number : {uint32_t(numbers)...}) {
        for (int byte = Bytes; byte-- > 0;) {
            *out++ = uint8_t(number >> 8 * byte);
        }
    }
    return out;
}

template <int Bytes>
uint8_t* putText(uint8_t* out, cmnStringView text) {
    for (const char16_t unit : text) {
        out = put<Bytes>(out, unit);
    }
    return out;
}

void writeNameTable(uint8_t* out, cmnStringView family) {
    out = put<2>(out, 0, kRecordCount, kStorageOffset);
    for (const NameGroup& group : kGroups) {
        for (const uint16_t id : kNameIds) {
            const Text text = id == kSfntStyle ? group.style : group.family;
            out = put<2>(out, group.platform, group.encoding, 0, id, text.length, text.offset);
        }
    }
    out = putText<2>(putText<2>(out, family), kStyle);
    putText<1>(putText<1>(out, family), kStyle);
}

// Adds up big-endian words modulo 2^32; the table's size must be a multiple of four.
uint32_t checksumOf(cmnByteView table) {
    uint32_t sum = 0;
    for (size_t offset = 0; offset < table.size(); offset += 4) {
        sum += table.u32(offset);
    }
    return sum;
}

}  // namespace

void gphFontRename(std::span<uint8_t> block, size_t fileSize, uint32_t directoryOffset, uint32_t tableOffset,
                   cmnStringView family) {
    constexpr uint32_t kChecksumAdjustment = 8;  // in 'head'
    constexpr uint32_t kRecordChecksum = 4;      // followed by the offset and the length

    // Places named by the font are looked up in a view that ends with the file, so none can reach
    // the added name tables.
    const cmnByteView file(block.first(fileSize));
    const cmnByteView table = cmnByteView(block).sub(tableOffset, kGphNameTableSize);
    const auto writable = [&](cmnByteView range) { return block.data() + (range.data() - block.data()); };

    writeNameTable(writable(table), family);
    const cmnSfntDirectory directory(file, directoryOffset);
    for (uint32_t index = 0, count = directory.count(); index < count; ++index) {
        const cmnSfntRecord_t record = directory.record(index);
        if (record.tag == cmnTag("name")) {
            const uint64_t place =
                uint64_t(directoryOffset) + cmnSfntDirectory::kHeaderSize + index * cmnSfntDirectory::kRecordSize;
            // For record 2 of a directory at 0, place is 12 + 2 * 16 = 44, and the three numbers
            // go to bytes 48 to 59. The table must be complete by now, as its checksum is taken
            // here.
            put<4>(writable(file.sub(place + kRecordChecksum, 12)), checksumOf(table), tableOffset, kGphNameTableSize);
        } else if (record.tag == cmnTag("head")) {
            // This sum over the whole file no longer holds. The checksum of 'head' itself counts
            // the field as zero, so its record can stay.
            put<4>(writable(file.sub(uint64_t(record.offset) + kChecksumAdjustment, 4)), 0);
        }
    }
}
