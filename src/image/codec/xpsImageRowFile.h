#pragma once

#include <vector>

#include "common/stream/cmnFileStream.h"
#include "image/codec/xpsImageCore.h"

// The decoded rows of an image in a temporary file. They lie in tiles, so that a column is as quick to read back as a
// row. Throws cmnException when the file fails.
class xpsImageRowFile {
public:
    xpsImageRowFile(size_t rowBytes, int32_t height);

    // The row that append() takes next, and whether those above `bottom` can be read. They are written in groups.
    int32_t nextRow() const { return nextRow_; }
    bool holds(int32_t bottom) const { return bottom <= storedRows_; }

    void append(const uint8_t* row);
    // The `count` bytes from `offset` of each row from `top` up to `bottom`. Answers the bytes read for them.
    uint64_t read(int32_t top, int32_t bottom, size_t offset, size_t count, const xpsImageBuffer_t& pixels);

private:
    size_t tileBytes() const;

    size_t rowBytes_;
    int32_t height_;
    int32_t groupRows_;
    int32_t nextRow_ = 0, storedRows_ = 0;
    std::vector<uint8_t> group_;  // one row of tiles
    cmnFileTempStream file_;
};
