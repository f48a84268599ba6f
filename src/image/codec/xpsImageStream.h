#pragma once

#include "common/cmnWorkMeter.h"
#include "common/stream/cmnStream.h"

class xpsImage;

// An image's file as its decoder reads it, paid for as work: a few bytes in the package can inflate to
// a file of any length, and the file can point at the same bytes again and again. Throws when the limit is passed.
class xpsImageStream final : public cmnStream {
public:
    // Null when the part's data cannot be opened.
    static std::shared_ptr<xpsImageStream> Open(xpsImage& part);
    xpsImageStream(cmnStreamRef file, const xpsImage& part)
        : cmnStream(cmnStreamAccess::Read, file->state()), file_(std::move(file)), part_(part) {}

    const xpsImage& part() const { return part_; }
    // Of a byte of the file: at first that of a header, which also bounds the memory of what a library keeps of it.
    void setPrice(cmnPrice price) { price_ = price; }
    uint64_t bytesRead() const { return bytesRead_; }

    bool read(void* buffer, size_t length, size_t& got) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    uint64_t tell() const override { return file_->tell(); }
    bool sizeGet(uint64_t& size) override { return file_->sizeGet(size); }

private:
    cmnStreamRef file_;
    const xpsImage& part_;
    cmnPrice price_ = cmnPrice::CodedByte;
    uint64_t bytesRead_ = 0;
};
