#include "font/sfnt/cmnSfnt.h"

#include "common/cmnWorkMeter.h"

std::optional<uint32_t> cmnSfntFaceOffset(cmnByteView file, uint32_t faceIndex) {
    if (!cmnSfntIsCollection(file)) {
        return 0;
    }
    if (faceIndex >= cmnSfntFaceCount(file)) {
        return std::nullopt;
    }
    return file.u32(12 + uint64_t(4) * faceIndex);
}

cmnSfntDirectory::cmnSfntDirectory(cmnByteView file, uint32_t offset) : bytes_(file.from(offset)) {}

cmnSfntRecord_t cmnSfntDirectory::record(uint32_t index) const {
    const cmnByteView record = bytes_.sub(kHeaderSize + kRecordSize * index, kRecordSize);
    return {record.u32(0), record.u32(8), record.u32(12)};
}

std::optional<cmnSfntRecord_t> cmnSfntDirectory::find(uint32_t tag) const {
    cmnSpend(cmnPrice::FontEntry, 2 * count());
    for (uint32_t i = 0, end = count(); i < end; ++i) {
        if (const cmnSfntRecord_t found = record(i); found.tag == tag) {
            return found;
        }
    }
    return std::nullopt;
}

cmnSfntName_t cmnSfntName_t::read(cmnByteView nameTable, uint32_t index) {
    cmnSpend(cmnPrice::FontEntry, 2);
    const cmnByteView record = nameTable.sub(6 + 12 * index, 12);
    return {record.u16(0), record.u16(2), record.u16(4), record.u16(6), record.u16(8), record.u16(10)};
}

std::u16string cmnSfntName_t::text(cmnByteView nameTable) const {
    const cmnByteView bytes = nameTable.sub(nameTable.u16(4) + offset, length);
    cmnSpend(cmnPrice::FontEntry, length);
    std::u16string units;
    for (size_t at = 0; at + 1 < bytes.size() && bytes.u16(at) != 0; at += 2) {
        units += char16_t(bytes.u16(at));
    }
    return units;
}
