/*
 * Reads HD Photo images: the directory in the file yields size, resolution, profile and pixel
 * format, while a child process running xpsWmpSend decodes the pixels. The reader loads the whole
 * file, starts the child with limits on memory and time, and waits for its xpsWmpStart_t. After
 * that the rows arrive as one packed sequence, so they have to be asked for from top to bottom,
 * each once.
 */
#include "image/codec/xpsImageWmp.h"

#include <bit>
#include <cstring>

#include "image/codec/xpsWmpDecoder.h"
#include "image/codec/xpsWmpDirectory.h"
#include "kernels/planes/cvtSamples.h"
#include "platform/palChild.h"

namespace {

constexpr xpsImageCodec_t kCodec{opcPartType_t::HdPhoto, "wmp", "%ls: Failed to get image stream",
                                 XPS_IMAGE_FUNCTIONS(xpsImageWmp)};

xpsWmpDirectory_t readInfo(cmnStream& stream, const xpsImage& part) {
    const std::optional<xpsWmpDirectory_t> directory = xpsWmpDirectory_t::Read(stream);
    if (!directory) {
        xpsImageThrow(cmnErrorCode::Failure, "xpsImageWmp::readInfo", "%ls: Failed to query the image properties",
                      part.name());
    }
    return *directory;
}

// Empty on failure. It takes memory only as the bytes come, since a member of an archive can claim any size.
std::vector<uint8_t> readBytes(cmnStream& stream, uint64_t offset, uint64_t count) {
    // With a count of 2.5 MiB the vector grows to 1, 2 and then 2.5 MiB. If the stream ends early,
    // the loop stops at the first piece that cannot be filled. A count of zero also gives an empty
    // result, so callers cannot tell it from a failure.
    constexpr uint64_t kPieceBytes = 1 << 20;
    std::vector<uint8_t> bytes;
    bool succeeded = stream.seekTo(offset);
    while (succeeded && bytes.size() < count) {
        const size_t before = bytes.size();
        bytes.resize(std::min(before + kPieceBytes, count));
        succeeded = stream.readExact(&bytes[before], bytes.size() - before);
    }
    return succeeded ? std::move(bytes) : std::vector<uint8_t>();
}

// For a file whose pixel format has an alpha channel that it does not store.
void fillOpaque(const xpsImageFormat_t& format, const xpsImageBuffer_t& pixels, pixSize_t size) {
    const uint32_t fixedOne = format.bitsPerChannel == 16 ? kFx16One : kFx32One;
    // The value that means full opacity depends on how samples are stored. Integers take all bits
    // set, of which memcpy below copies just as many bytes as a sample has.
    const uint32_t one = format.has(XPS_IMGFMT_HALF)    ? kF16One
                         : format.has(XPS_IMGFMT_FLOAT) ? std::bit_cast<uint32_t>(1.0f)
                         : format.has(XPS_IMGFMT_FIXED) ? fixedOne
                                                        : UINT32_MAX;
    const size_t sampleBytes = format.bitsPerChannel / 8;
    for (int32_t y = 0; y < size.height; ++y) {
        for (int32_t x = 1; x <= size.width; ++x) {
            // Alpha is the last channel and x counts from 1, so the end of pixel x less one sample
            // is its alpha. With four channels of 8 bits, the first pixel has it at byte 4 - 1 =
            // 3.
            std::memcpy(pixels.row(y) + format.rowBytes(x) - sampleBytes, &one, sampleBytes);
        }
    }
}

// The pixels come from a child process, which decodes ahead.
class Reader final : public xpsImageRowReader {
public:
    Reader(const std::shared_ptr<xpsImageStream>& source, const xpsImageInfo_t& info, bool forAlphaCheck)
        : xpsImageRowReader(source),
          info_(info),
          rowBytes_(info.format.rowBytes(info.size.width)),
          forAlphaCheck_(forAlphaCheck) {
        source->setPrice(cmnPrice::PackedByte);  // the rest is paid for with the samples
        startDecoder();
    }

    // Decoding is paid for through cmnSpend in startDecoder and readRows instead.
    uint64_t work(uint64_t) const override { return 0; }
    // The child goes on using its copy of the file after the one in startDecoder is gone, so
    // fileBytes_ stays in the sum.
    uint64_t memory() const override { return start_.memory + fileBytes_ + kProcessMemory; }
    bool hasProcess() const override { return true; }

    bool readRows(int32_t first, int32_t count, uint8_t* rows, size_t stride) override {
        for (int32_t i = 0; i < count; ++i) {
            // A band is charged when its first row is asked for, and in full even if the image
            // ends inside it.
            if ((first + i) % kWmpBandRows == 0) {
                cmnSpend(cmnPrice::Byte, cost(kWmpBandRows));
            }
            // The child sends rows without padding, whereas the caller's stride may be larger,
            // hence one read for each row.
            require(child_->read(rows + size_t(i) * stride, rowBytes_));
        }
        if (info_.format.hasAlphaChannel() && !start_.storesAlpha) {
            fillOpaque(info_.format, {rows, size_t(count) * stride, stride}, {info_.size.width, count});
        }
        return true;
    }

private:
    // What this process writes to while it has a child is kept for that as it was.
    static constexpr uint64_t kProcessMemory = 8 << 20;

    // Of that many rows, in bytes that take as long.
    uint64_t cost(int32_t rows) const {
        constexpr uint64_t kBytesPerSample = 4;
        // A band of 16 rows, 1000 pixels wide with 3 channels, would cost 1000 * 16 * 3 * 4 =
        // 192000 bytes.
        return uint64_t(info_.size.width) * uint64_t(rows) * info_.format.channels * kBytesPerSample;
    }

    void startDecoder() {
        const xpsImage& part = stream().part();
        const xpsWmpDirectory_t directory = readInfo(stream(), part);
        require(stream().sizeGet(fileBytes_) && directory.isComplete(fileBytes_));
        // Declared before the copy of the file, so the claim on the budget outlasts that copy.
        xpsImageClaim claim;
        claim.set(part, kCodec.decode, fileBytes_);
        std::vector<uint8_t> file = readBytes(stream(), 0, fileBytes_);
        require(!file.empty());
        // This changes the copy in memory, and has to come before the child starts, since the
        // child decodes from that copy.
        directory.replaceIn(file);

        // Ten times as long as it should take, and never too little for a busy machine.
        constexpr uint64_t kLeastSeconds = 10, kBytesPerSecond = cmnLimits::kSecond / uint64_t(cmnPrice::Byte) / 10;
        cmnSpend(cmnPrice::Process);
        // The division rounds down, so an image that costs less than kBytesPerSecond gets just the
        // 10 seconds.
        const palChild::Limits_t limits{part.budget()->memoryLimit(part),
                                        kLeastSeconds + cost(info_.size.height) / kBytesPerSecond};
        // A failed start is tried again as long as the budget reports that it has freed a process.
        do {
            child_.emplace(limits, [&] { xpsWmpSend(file, info_.format.bitsPerPixel); });
        } while (!child_->isStarted() && part.budget()->freeProcess());
        require(child_->isStarted(), "%ls: Failed to start a process that decodes the image");
        // If the child turns the image down it ends without sending anything, so this read fails
        // and is reported as a decoding failure.
        require(child_->read(&start_, sizeof start_));
        cmnSpend(cmnPrice::Byte, start_.memory);
    }

    // Every failure in the reader ends here as an exception, which is why readRows returns nothing
    // but true. The error code and function name depend on whether the pixels were wanted for an
    // alpha check.
    void require(bool succeeded, std::string_view message = "%ls: Failed to decode image") const {
        if (!succeeded) {
            xpsImageThrow(forAlphaCheck_ ? cmnErrorCode::Failure : cmnErrorCode::Io,
                          forAlphaCheck_ ? kCodec.decodeForAlphaCheck : kCodec.decode, message, stream().part().name());
        }
    }

    // A reference to the codec's own info, which must therefore outlive the reader.
    const xpsImageInfo_t& info_;
    size_t rowBytes_;
    bool forAlphaCheck_;
    uint64_t fileBytes_ = 0;
    std::optional<palChild> child_;
    xpsWmpStart_t start_{};
};

}  // namespace

xpsImageWmp::xpsImageWmp() : xpsImageRowCore(kCodec) {}

bool xpsImageWmp::isAlpha(xpsImage& part) {
    if (!ensureInfo(part)) {
        throw cmnException(kCodec.isAlpha, "%ls: Query info failure, invalid image.", part.name());
    }
    return xpsImageCore::isAlpha(part);
}

xpsImageInfo_t xpsImageWmp::queryInfo(xpsImage& part) {
    const std::shared_ptr<xpsImageStream> stream = openStream(part, kCodec.queryInfo);
    const xpsWmpDirectory_t directory = readInfo(*stream, part);
    xpsImageInfo_t info;
    info.size = {int32_t(directory.width), int32_t(directory.height)};
    info.setResolution(std::max(directory.dpiX, 0.0f), std::max(directory.dpiY, 0.0f));
    // A profile that is absent or cannot be read ends up empty, and the image is still accepted.
    info.profile = readBytes(*stream, directory.profile.offset, directory.profile.size);
    if (const auto format = xpsImageFormat_t::fromGuid(directory.pixelFormat)) {
        info.format = *format;
    } else {
        // An unknown pixel format is logged but does not throw; the info goes back with its format
        // left at the default.
        cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Unsupported, "xpsImageCore::formatDecode",
                            "Failed to find matching format");
    }
    return info;
}

std::unique_ptr<xpsImageRowReader> xpsImageWmp::openRows(xpsImage& part, bool forAlphaCheck) {
    return std::make_unique<Reader>(openStream(part, forAlphaCheck ? kCodec.decodeForAlphaCheck : kCodec.decode),
                                    info(), forAlphaCheck);
}
