#include "image/codec/xpsImageStream.h"

#include <utility>

#include "common/cmnWorkMeter.h"
#include "image/codec/xpsImage.h"
#include "package/opc/opcPackage.h"

namespace {

// Of all the inflating in the job so far.
uint64_t inflatingWork(const xpsImage& part) { return 2 * part.package().archive().inflatedTotal(); }

}  // namespace

std::shared_ptr<xpsImageStream> xpsImageStream::Open(xpsImage& part) {
    const uint64_t earlier = inflatingWork(part);
    cmnStreamRef file = part.getStream(kOpcReadRandom);
    part.spend(inflatingWork(part) - earlier);
    return file ? std::make_shared<xpsImageStream>(std::move(file), part) : nullptr;
}

void xpsImageStream::settle() { part_.spend(std::exchange(owed_, 0)); }

void xpsImageStream::owe(uint64_t work) {
    owed_ += work;
    if (!deferred_) {
        settle();
    }
}

// In pieces, since what is there to be paid for is known only afterwards.
bool xpsImageStream::read(void* buffer, size_t length, size_t& got) {
    constexpr size_t kPieceBytes = 256 << 10;
    const uint64_t earlier = inflatingWork(part_);
    const bool succeeded = file_->read(buffer, std::min(length, kPieceBytes), got);
    bytesRead_ += got;
    owe(uint64_t(got) * byteWork_ + inflatingWork(part_) - earlier);
    return succeeded || failLike(*file_);
}

int64_t xpsImageStream::seek(int64_t offset, cmnSeekOrigin origin) {
    constexpr uint64_t kJumpWork = 1000;
    const uint64_t before = tell(), earlier = inflatingWork(part_);
    const int64_t position = [&] {
        // What a seek inflates is owed below, where that cannot interrupt a library.
        const cmnWorkMeter unlimited([] { return UINT64_MAX; });
        return file_->seek(offset, origin);
    }();
    if (position < 0) {
        failLike(*file_);
    }
    owe((tell() == before ? 0 : kJumpWork) + inflatingWork(part_) - earlier);
    return position;
}
