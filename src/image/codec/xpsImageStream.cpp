#include "image/codec/xpsImageStream.h"

#include <utility>

#include "common/cmnWorkMeter.h"
#include "image/codec/xpsImage.h"
#include "package/opc/opcPackage.h"

namespace {

// All that has been inflated in the job so far.
uint64_t inflated(const xpsImage& part) { return part.package().archive().inflatedTotal(); }

}  // namespace

std::shared_ptr<xpsImageStream> xpsImageStream::Open(xpsImage& part) {
    const uint64_t earlier = inflated(part);
    cmnWorkMeter::AllowFor(part.localSize());
    cmnStreamRef file = part.getStream(kOpcReadRandom);
    cmnSpend(cmnPrice::Byte, inflated(part) - earlier);
    return file ? std::make_shared<xpsImageStream>(std::move(file), part) : nullptr;
}

// In pieces, since what is there to be paid for is known only afterwards.
bool xpsImageStream::read(void* buffer, size_t length, size_t& got) {
    constexpr size_t kPieceBytes = 256 << 10;
    const uint64_t earlier = inflated(part_);
    const bool succeeded = file_->read(buffer, std::min(length, kPieceBytes), got);
    bytesRead_ += got;
    cmnSpend(price_, got);
    cmnSpend(cmnPrice::Byte, inflated(part_) - earlier);
    return succeeded || failLike(*file_);
}

int64_t xpsImageStream::seek(int64_t offset, cmnSeekOrigin origin) {
    const uint64_t before = tell(), earlier = inflated(part_);
    const int64_t position = [&] {
        // What this inflates is paid for below.
        const cmnWorkMeter unlimited({UINT64_MAX});
        return file_->seek(offset, origin);
    }();
    if (position < 0) {
        failLike(*file_);
    }
    cmnSpend(cmnPrice::Jump, tell() != before);
    cmnSpend(cmnPrice::Byte, inflated(part_) - earlier);
    return position;
}
