/*
 * Pulls the entries that printing uses out of a little-endian HD Photo directory, and can write a
 * minimal directory back. Read follows the header to the entry table, gathers the known tags in
 * one pass, and last fetches the pixel format from the place its entry names. replaceIn appends
 * that pixel format and a new table to the bytes in memory and then points the header at them, so
 * the old table stays but is no longer reached. Resolution and profile are read but not written
 * back.
 */
#include "image/codec/xpsWmpDirectory.h"

#include <bit>

#include "common/cmnByteView.h"

namespace {

// In ascending order, as a file has them.
enum Tag : uint16_t {
    kProfile = 0x8773,
    kPixelFormat = 0xBC01,
    kWidth = 0xBC80,
    kHeight = 0xBC81,
    kResolutionX = 0xBC82,
    kResolutionY = 0xBC83,
    kImageOffset = 0xBCC0,
    kImageSize = 0xBCC1,
    kAlphaOffset = 0xBCC2,
    kAlphaSize = 0xBCC3,
};

enum Type : uint16_t { kByte = 1, kShort = 3, kLong = 4 };

// An entry is a tag (2 bytes), a type (2), a count (4) and a value or its position (4).
constexpr size_t kHeaderBytes = 8, kOffsetAt = 4, kEntryBytes = 12;

bool readAt(cmnStream& file, uint64_t offset, void* bytes, size_t count) {
    return file.seekTo(offset) && file.readExact(bytes, count);
}

void append(std::vector<uint8_t>& file, uint64_t value, size_t bytes) {
    for (; bytes > 0; --bytes, value >>= 8) {
        file.push_back(uint8_t(value));
    }
}

}  // namespace

std::optional<xpsWmpDirectory_t> xpsWmpDirectory_t::Read(cmnStream& file) {
    uint8_t header[kHeaderBytes], countBytes[2];
    if (!readAt(file, 0, header, sizeof header) || !cmnByteView(header).text().starts_with("II\xBC")) {
        return std::nullopt;
    }
    const uint32_t start = cmnByteView(header).u32le(kOffsetAt);
    if (!readAt(file, start, countBytes, sizeof countBytes)) {
        return std::nullopt;
    }
    // The count has 16 bits, so this is at most 65,535 * 12 = 786,420 bytes, whatever the file
    // claims.
    std::vector<uint8_t> entries(cmnByteView(countBytes).u16le(0) * kEntryBytes);
    // Goes on from where the read of the count left the stream.
    if (!file.readExact(entries.data(), entries.size())) {
        return std::nullopt;
    }
    xpsWmpDirectory_t directory;
    uint32_t pixelFormatAt = 0;
    for (cmnByteView left(entries); !left.empty(); left = left.from(kEntryBytes)) {
        const uint16_t type = left.u16le(2);
        const uint32_t count = left.u32le(4), whole = left.u32le(8);
        // A value shorter than the field sits in its low bytes: a kShort field of 0x00010280 gives
        // 0x0280.
        const uint32_t value = type == kByte ? whole & 0xFF : type == kShort ? whole & 0xFFFF : whole;
        switch (left.u16le(0)) {
            case kProfile: directory.profile = {whole, count}; break;
            case kPixelFormat: pixelFormatAt = whole; break;
            case kWidth: directory.width = value; break;
            case kHeight: directory.height = value; break;
            case kResolutionX: directory.dpiX = std::bit_cast<float>(whole); break;
            case kResolutionY: directory.dpiY = std::bit_cast<float>(whole); break;
            case kImageOffset: directory.image.offset = value; break;
            case kImageSize: directory.image.size = value; break;
            case kAlphaOffset: directory.alpha.offset = value; break;
            case kAlphaSize: directory.alpha.size = value; break;
            default: break;
        }
    }
    // Zero means that an entry was missing. Alpha, resolution and profile may be missing and then
    // stay zero.
    const bool complete = directory.width && directory.height && directory.image.offset && pixelFormatAt &&
                          readAt(file, pixelFormatAt, directory.pixelFormat.data(), directory.pixelFormat.size());
    return complete ? std::optional(directory) : std::nullopt;
}

// Without alpha, offset and size are both 0, which lies within any file. In a file of 1,000 bytes,
// alpha at 600 passes with a size of up to 400, or of exactly 1,000.
bool xpsWmpDirectory_t::isComplete(uint64_t fileBytes) const {
    // jxrlib's own encoder writes where the alpha plane ends in place of its length.
    return image.liesWithin(fileBytes) &&
           (alpha.liesWithin(fileBytes) || (alpha.offset < fileBytes && alpha.size == fileBytes));
}

// The file must have its 8 header bytes already, since four of them are overwritten in place.
void xpsWmpDirectory_t::replaceIn(std::vector<uint8_t>& file) const {
    const auto pixelFormatAt = uint32_t(file.size());
    file.insert(file.end(), pixelFormat.begin(), pixelFormat.end());
    const auto start = uint32_t(file.size());
    const std::pair<Tag, uint32_t> values[] = {{kWidth, width},
                                               {kHeight, height},
                                               {kImageOffset, image.offset},
                                               {kImageSize, image.size},
                                               {kAlphaOffset, alpha.offset},
                                               {kAlphaSize, alpha.size}};
    // Six values and the pixel format make seven entries. The pixel format goes first, because the
    // tags must ascend.
    append(file, std::size(values) + 1, 2);
    const auto appendEntry = [&](Tag tag, Type type, size_t count, uint32_t value) {
        append(file, tag, 2);
        append(file, type, 2);
        append(file, count, 4);
        append(file, value, 4);
    };
    appendEntry(kPixelFormat, kByte, pixelFormat.size(), pixelFormatAt);
    for (const auto& [tag, value] : values) {
        appendEntry(tag, kLong, 1, value);
    }
    append(file, 0, 4);  // no other directory
    for (size_t i = 0; i < sizeof start; ++i) {
        file[kOffsetAt + i] = uint8_t(start >> 8 * i);
    }
}
