/*
 * Writes ZIP archives by hand, in plain or ZIP64 form. add() appends a member's local header and
 * data to one string and its directory entry to another; bytes() joins the two and adds the end
 * records. The local headers open the archive, so an offset into locals_ is also the offset in the
 * finished file.
 */
#include "support/package/testZip.h"

#include <zlib.h>

#include "support/basic/testFolders.h"

namespace {

std::string le(uint64_t value, int width) {
    std::string bytes;
    for (int i = 0; i < width; ++i) {
        bytes += char(value >> 8 * i);
    }
    return bytes;
}

std::string rawDeflate(std::string_view data) {
    // Large data is there to be a bomb, and the fastest level packs it only 230 times.
    constexpr size_t kLarge = 1 << 20;
    constexpr int kTighterLevel = 4;
    uLongf size = compressBound(data.size());
    std::string wrapped(size, '\0');
    compress2(reinterpret_cast<Bytef*>(wrapped.data()), &size, reinterpret_cast<const Bytef*>(data.data()), data.size(),
              data.size() > kLarge ? kTighterLevel : Z_BEST_SPEED);
    // compress2() writes the zlib format, but ZIP wants the bare deflate stream, so the two-byte
    // header and the four-byte checksum are cut off.
    constexpr size_t kHeader = 2, kChecksum = 4;
    return wrapped.substr(kHeader, size - kHeader - kChecksum);
}

}  // namespace

testZip& testZip::add(std::string_view name, std::string_view data, testZipForm form) {
    name.remove_prefix(name.starts_with('/'));
    const std::string stored = form.deflate ? rawDeflate(data) : std::string(data);
    const std::string crc = le(crc32(0, reinterpret_cast<const Bytef*>(data.data()), uInt(data.size())), 4);
    // In ZIP64 form the 32-bit fields are filled with ones, which sends a reader to the extra
    // field for the real value.
    const auto narrow = [&](uint64_t value) { return le(form.zip64 ? 0xFFFFFFFF : value, 4); };
    const auto extra = [&](const std::string& values) {
        return form.zip64 ? le(1, 2) + le(values.size(), 2) + values : std::string();
    };

    const uint64_t offset = locals_.size();
    const std::string start = le(form.zip64 ? 45 : 20, 2) + le(form.descriptor ? 8 : 0, 2) +
                              le(form.deflate ? 8 : 0, 2) + le(0x6000, 2) + le(0x5021, 2);
    const std::string values = crc + narrow(stored.size()) + narrow(data.size());
    // The ZIP64 extra field has the uncompressed size first, the reverse of the order in the
    // header.
    const std::string wideSizes = le(data.size(), 8) + le(stored.size(), 8);

    // With a descriptor, the local header has zeros for the CRC and sizes, and the real values
    // follow the data.
    const std::string localExtra = form.descriptor ? "" : extra(wideSizes);
    locals_ += "PK\3\4" + start + (form.descriptor ? std::string(12, '\0') : values) + le(name.size(), 2) +
               le(localExtra.size(), 2) + std::string(name) + localExtra + stored;
    if (form.descriptor) {
        const int width = form.zip64 ? 8 : 4;
        locals_ += "PK\7\10" + crc + le(stored.size(), width) + le(data.size(), width);
    }

    const std::string centralExtra = extra(wideSizes + le(offset, 8));
    directory_ += "PK\1\2" + le(45, 2) + start + values + le(name.size(), 2) + le(centralExtra.size(), 2) +
                  std::string(10, '\0') + narrow(offset) + std::string(name) + centralExtra;
    // The increment stands first so that it runs for each member; behind zip64_ it would be
    // skipped once that is true. A count of 0xFFFF is itself the ZIP64 marker, so it already needs
    // the wide records.
    zip64_ = ++count_ >= 0xFFFF || zip64_ || form.zip64;
    return *this;
}

std::vector<uint8_t> testZip::bytes(std::string_view comment) const {
    std::string archive = locals_ + directory_;
    if (zip64_) {
        const uint64_t endOffset = archive.size();
        // 44 is the number of bytes after this size field: 2 + 2 + 8 + 4 * 8.
        archive += "PK\6\6" + le(44, 8) + le(45, 2) + le(45, 2) + le(0, 8) + le(count_, 8) + le(count_, 8) +
                   le(directory_.size(), 8) + le(locals_.size(), 8);
        archive += "PK\6\7" + le(0, 4) + le(endOffset, 8) + le(1, 4);
    }
    archive += "PK\5\6" + le(0, 4);
    // Ones in both counts, the size and the offset (2 + 2 + 4 + 4 bytes) refer a reader to the
    // ZIP64 record.
    archive += zip64_ ? std::string(12, '\xFF')
                      : le(count_, 2) + le(count_, 2) + le(directory_.size(), 4) + le(locals_.size(), 4);
    return testBytes(archive + le(comment.size(), 2) + std::string(comment));
}
