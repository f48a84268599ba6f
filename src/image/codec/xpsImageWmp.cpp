#include "image/codec/xpsImageWmp.h"

#include <bit>
#include <cstring>

#include "image/codec/xpsWmpDecoder.h"
#include "kernels/planes/cvtSamples.h"

namespace {

constexpr xpsImageCodec_t kCodec{opcPartType_t::HdPhoto, "wmp", "%ls: Failed to get image stream",
                                 XPS_IMAGE_FUNCTIONS(xpsImageWmp)};

// The decoder keeps the stream.
std::unique_ptr<xpsWmpDecoder> readInfo(cmnStreamRef stream, const xpsImage& part) {
    uint64_t size = 0;
    std::unique_ptr<xpsWmpDecoder> decoder;
    if (stream->sizeGet(size)) {
        decoder = xpsWmpDecoder::open(size, [stream](uint64_t position, void* buffer, size_t count) {
            try {
                return (stream->tell() == position || stream->seekTo(position)) && stream->readExact(buffer, count);
            } catch (const std::exception& exception) {
                cmnErrorLog::RecordCaught(cmnErrorCategory::Image, kCodec.decode, exception);
                return false;
            }
        });
    }
    if (!decoder) {
        xpsImageThrow(cmnErrorCode::Failure, "xpsImageWmp::readInfo", "%ls: Failed to query the image properties",
                      part.name());
    }
    return decoder;
}

// For a file whose pixel format has an alpha channel that it does not store.
void fillOpaque(const xpsImageFormat_t& format, const xpsImageBuffer_t& pixels, pixSize_t size) {
    const uint32_t fixedOne = format.bitsPerChannel == 16 ? kFx16One : kFx32One;
    const uint32_t one = format.has(XPS_IMGFMT_HALF)    ? kF16One
                         : format.has(XPS_IMGFMT_FLOAT) ? std::bit_cast<uint32_t>(1.0f)
                         : format.has(XPS_IMGFMT_FIXED) ? fixedOne
                                                        : UINT32_MAX;
    const size_t sampleBytes = format.bitsPerChannel / 8;
    for (int32_t y = 0; y < size.height; ++y) {
        for (int32_t x = 1; x <= size.width; ++x) {
            std::memcpy(pixels.row(y) + format.rowBytes(x) - sampleBytes, &one, sampleBytes);
        }
    }
}

// The library delivers bands of rows, from the top.
class Reader final : public xpsImageRowReader {
public:
    Reader(const std::shared_ptr<xpsImageStream>& source, const xpsImageInfo_t& info, bool forAlphaCheck)
        : xpsImageRowReader(source),
          decoder_(readInfo(source, source->part())),
          info_(info),
          rowBytes_(info.format.rowBytes(info.size.width)),
          forAlphaCheck_(forAlphaCheck) {
        require(decoder_->select(info.format.bitsPerPixel));
        // The library does not survive data that breaks off, so what it reads is paid for between bands.
        stream().defer();
        stream().setPrice(cmnPrice::PackedByte);  // it reads far ahead in every tile
    }

    uint64_t work(uint64_t) const override { return 0; }
    uint64_t memory() const override { return decoder_->memory() + kBandRows * rowBytes_; }

    bool readRows(int32_t first, int32_t count, uint8_t* rows, size_t stride) override {
        for (int32_t y = first; y < first + count; ++y, rows += stride) {
            if (y % kBandRows == 0) {
                readBand(y);
            }
            std::memcpy(rows, band_.data() + size_t(y % kBandRows) * rowBytes_, rowBytes_);
        }
        return true;
    }

private:
    static constexpr int32_t kBandRows = xpsWmpDecoder::kBandRows;
    static constexpr uint64_t kBytesPerSample = 4;  // that decoding one costs as much as

    void readBand(int32_t top) {
        const pixSize_t size{info_.size.width, std::min(kBandRows, info_.size.height - top)};
        stream().settle();
        cmnSpend(cmnPrice::Byte, uint64_t(size.width) * kBandRows * info_.format.channels * kBytesPerSample +
                                     (top == 0 ? memory() : 0));
        band_.resize(kBandRows * rowBytes_);
        require(decoder_->copyRows(top, size.height, band_.data(), uint32_t(rowBytes_)));
        if (info_.format.hasAlphaChannel() && !decoder_->storesAlpha()) {
            fillOpaque(info_.format, {band_.data(), band_.size(), rowBytes_}, size);
        }
    }

    void require(bool succeeded) const {
        if (!succeeded) {
            xpsImageThrow(forAlphaCheck_ ? cmnErrorCode::Failure : cmnErrorCode::Io,
                          forAlphaCheck_ ? kCodec.decodeForAlphaCheck : kCodec.decode, "%ls: Failed to decode image",
                          stream().part().name());
        }
    }

    std::unique_ptr<xpsWmpDecoder> decoder_;
    const xpsImageInfo_t& info_;
    size_t rowBytes_;
    bool forAlphaCheck_;
    std::vector<uint8_t> band_;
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
    const std::unique_ptr<xpsWmpDecoder> decoder = readInfo(openStream(part, kCodec.queryInfo), part);
    const xpsWmpDecoder::Header_t header = decoder->header();
    xpsImageInfo_t info;
    info.size = {header.width, header.height};
    info.setResolution(std::max(header.dpiX, 0.0f), std::max(header.dpiY, 0.0f));
    info.profile = decoder->profile();
    if (const auto format = xpsImageFormat_t::fromGuid(header.pixelFormat)) {
        info.format = *format;
    } else {
        cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Unsupported, "xpsImageCore::formatDecode",
                            "Failed to find matching format");
    }
    return info;
}

std::unique_ptr<xpsImageRowReader> xpsImageWmp::openRows(xpsImage& part, bool forAlphaCheck) {
    return std::make_unique<Reader>(openStream(part, forAlphaCheck ? kCodec.decodeForAlphaCheck : kCodec.decode),
                                    info(), forAlphaCheck);
}
