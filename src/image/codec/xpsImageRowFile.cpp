/*
 * Turns rows that arrive in order into tiles on disk, and tiles back into a rectangle of bytes.
 * append() gathers rows in group_ and writes it when a group is full; read() loads from each group
 * only the tiles that the rectangle touches, into the same buffer. So read() must not come while
 * appended rows are unwritten.
 */
#include "image/codec/xpsImageRowFile.h"

#include <cstring>

#include "common/cmnException.h"

namespace {

constexpr size_t kTileWidth = 256;  // bytes
constexpr size_t kGroupBytes = 1 << 20;

size_t tilesUpTo(size_t bytes) { return (bytes + kTileWidth - 1) / kTileWidth; }

// Calls visit(tile, offset in the tile's row, offset in the span, count) for the pieces of a span of a row.
template <class Visit>
void forEachPiece(size_t offset, size_t count, Visit visit) {
    // From offset 200, 400 bytes fall into pieces of 56, 256 and 88.
    for (size_t done = 0, piece = 0; done < count; done += piece) {
        const size_t within = (offset + done) % kTileWidth;
        piece = std::min(kTileWidth - within, count - done);
        visit((offset + done) / kTileWidth, within, done, piece);
    }
}

void require(bool succeeded) {
    if (!succeeded) {
        throw cmnException("xpsImageRowFile", "The temporary file failed");
    }
}

}  // namespace

// Rows of 3000 bytes take 12 tiles, or 3072 bytes, so a group has 1048576 / 3072 = 341 rows.
// tileBytes() needs groupRows_, which is therefore declared ahead of group_.
xpsImageRowFile::xpsImageRowFile(size_t rowBytes, int32_t height)
    : rowBytes_(rowBytes),
      height_(height),
      groupRows_(int32_t(std::max<size_t>(kGroupBytes / (tilesUpTo(rowBytes) * kTileWidth), 1))),
      group_(tilesUpTo(rowBytes) * tileBytes()) {}

size_t xpsImageRowFile::tileBytes() const { return size_t(groupRows_) * kTileWidth; }

void xpsImageRowFile::append(const uint8_t* row) {
    uint8_t* const first = group_.data() + size_t(nextRow_ - storedRows_) * kTileWidth;
    forEachPiece(0, rowBytes_, [&](size_t tile, size_t, size_t at, size_t count) {
        std::memcpy(first + tile * tileBytes(), row + at, count);
    });
    // The last group may be short but is written at full size, so group n starts at n *
    // group_.size().
    if (++nextRow_ % groupRows_ == 0 || nextRow_ == height_) {
        require(file_.seekTo(uint64_t(storedRows_ / groupRows_) * group_.size()) &&
                file_.writeAll(group_.data(), group_.size()));
        storedRows_ = nextRow_;
    }
}

uint64_t xpsImageRowFile::read(int32_t top, int32_t bottom, size_t offset, size_t count,
                               const xpsImageBuffer_t& pixels) {
    // Whole tiles are loaded: bytes 300 to 699 lie in tiles 1 and 2.
    const size_t begin = offset / kTileWidth * tileBytes(), end = tilesUpTo(offset + count) * tileBytes();
    uint64_t total = 0;
    for (int32_t y = top; y < bottom; ++y) {
        if (y == top || y % groupRows_ == 0) {
            require(file_.seekTo(uint64_t(y / groupRows_) * group_.size() + begin) &&
                    file_.readExact(group_.data() + begin, end - begin));
            total += end - begin;
        }
        const uint8_t* const first = group_.data() + size_t(y % groupRows_) * kTileWidth;
        forEachPiece(offset, count, [&](size_t tile, size_t within, size_t at, size_t bytes) {
            std::memcpy(pixels.row(y - top) + at, first + tile * tileBytes() + within, bytes);
        });
    }
    return total;
}
