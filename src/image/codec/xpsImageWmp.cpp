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
            return (stream->tell() == position || stream->seekTo(position)) && stream->readExact(buffer, count);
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

bool copyRows(xpsWmpDecoder& decoder, const xpsImageFormat_t& format, int32_t top, pixSize_t size,
              const xpsImageBuffer_t& pixels) {
    if (pixels.stride > UINT32_MAX || !decoder.copyRows(top, size.height, pixels.data, uint32_t(pixels.stride))) {
        return false;
    }
    if (format.hasAlphaChannel() && !decoder.storesAlpha()) {
        fillOpaque(format, pixels, size);
    }
    return true;
}

}  // namespace

xpsImageWmp::xpsImageWmp() : xpsImageCore(kCodec) {}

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

bool xpsImageWmp::decodeWindow(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels) {
    const std::unique_ptr<xpsWmpDecoder> decoder = readInfo(openStream(part, kCodec.decode), part);
    const uint32_t bits = info().format.bitsPerPixel;
    const int32_t left = bits < 8 ? int32_t(bytesOf(window).offset * 8 / bits) : window.left;
    const pixSize_t size{window.right - left, window.height()};
    if (!decoder->select(left, window.top, size.width, size.height, bits) ||
        !copyRows(*decoder, info().format, 0, size, pixels)) {
        xpsImageThrow(cmnErrorCode::Io, kCodec.decode, "%ls: Failed to decode image", part.name());
    }
    return true;
}

bool xpsImageWmp::scanRows(xpsImage& part, uint8_t* row, const xpsImageRowCallback& callback) {
    constexpr int32_t kBandRows = xpsWmpDecoder::kBandRows;
    const std::unique_ptr<xpsWmpDecoder> decoder = readInfo(openStream(part, kCodec.decodeForAlphaCheck), part);
    const auto [width, height] = info().size;
    const size_t rowBytes = info().format.rowBytes(width);
    std::vector<uint8_t> memory(rowBytes * size_t(std::min(kBandRows, height)));
    const xpsImageBuffer_t band{memory.data(), memory.size(), rowBytes};
    const bool selected = decoder->select(0, 0, width, height, info().format.bitsPerPixel);
    for (int32_t y = 0; y < height; ++y) {
        if (!selected || (y % kBandRows == 0 &&
                          !copyRows(*decoder, info().format, y, {width, std::min(kBandRows, height - y)}, band))) {
            xpsImageThrow(cmnErrorCode::Failure, kCodec.decodeForAlphaCheck, "%ls: Failed to decode image",
                          part.name());
        }
        std::memcpy(row, band.row(y % kBandRows), rowBytes);
        if (!callback(y)) {
            break;
        }
    }
    return true;
}
