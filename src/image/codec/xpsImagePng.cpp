#include "image/codec/xpsImagePng.h"

#include <png.h>

#include "common/cmnByteView.h"
#include "common/cmnOwnership.h"
#include "image/codec/xpsImageWriter.h"
#include "kernels/pixBits.h"

const xpsImageCodec_t xpsImagePng::kCodec{opcPartType_t::Png, "png", "%ls: Unable to retrieve stream from image.",
                                          XPS_IMAGE_FUNCTIONS(xpsImagePng)};

namespace {

// The library's errors arrive as exceptions.
void pnglibErr(png_structp, png_const_charp message) {
    xpsImageThrow(cmnErrorCode::Failure, "xpsImagePng::pnglibErr", message ? "PngLibErr: %s" : "Unknown PngLibErr",
                  message);
}

void ignoreWarning(png_structp, png_const_charp) {}

cmnStream& streamOf(png_structp png) { return *static_cast<cmnStream*>(png_get_io_ptr(png)); }

void readBytes(png_structp png, png_bytep bytes, size_t count) {
    if (streamOf(png).readExact(bytes, count)) {
        return;
    }
    // CRCs are not looked at, so a file may as well end before its last one.
    if (!(png_get_io_state(png) & PNG_IO_CHUNK_CRC)) {
        png_error(png, "Read Error");
    }
    std::memset(bytes, 0, count);
}

void writeBytes(png_structp png, png_bytep bytes, size_t count) {
    if (!streamOf(png).writeAll(bytes, count)) {
        png_error(png, "Write Error");
    }
}

class Reader final : public xpsImageRowReader {
public:
    using xpsImageRowReader::xpsImageRowReader;
    ~Reader() override { png_destroy_read_struct(&png_, &header_, nullptr); }

    // Reads up to the pixels, and answers the length of a row.
    size_t start(const xpsImage& part, const char* function) {
        png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, pnglibErr, ignoreWarning);
        if (!png_) {
            xpsImageThrow(cmnErrorCode::Failure, function, "%ls: Unable to create PNG structure", part.name());
        }
        header_ = png_create_info_struct(png_);
        if (!header_) {
            xpsImageThrow(cmnErrorCode::Failure, function, "%ls: Unable to create PNG info structure", part.name());
        }
        png_set_read_fn(png_, &stream(), readBytes);
        png_set_crc_action(png_, PNG_CRC_QUIET_USE, PNG_CRC_QUIET_USE);
        png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);  // skips texts and the profile
        png_read_info(png_, header_);
        png_set_swap(png_);
        png_set_interlace_handling(png_);
        png_read_update_info(png_, header_);
        return png_get_rowbytes(png_, header_);
    }

    std::vector<cmnColor_t> palette() const {
        png_colorp entries = nullptr;
        int count = 0;
        png_get_PLTE(png_, header_, &entries, &count);
        std::vector<cmnColor_t> colors;
        for (const png_color& entry : std::span(entries, size_t(count))) {
            colors.push_back(cmnColor_t::rgb8(entry.red, entry.green, entry.blue));
            colors.back().reverse();
        }
        return colors;
    }

    // In an interlaced image each call merges one pass into the rows; null rows are dropped.
    bool readRows(int32_t, int32_t count, uint8_t* rows, size_t stride) override {
        for (size_t i = 0; i < size_t(count); ++i) {
            png_read_row(png_, rows ? rows + i * stride : nullptr, nullptr);
        }
        return true;
    }

private:
    png_structp png_ = nullptr;
    png_infop header_ = nullptr;
};

template <int Bits>
uint32_t sampleAt(const uint8_t* row, ptrdiff_t index) {
    if constexpr (Bits == 16) {
        return pixLoad<uint16_t>(row, index);
    } else {
        return pixPackedAt<Bits>(row, index);
    }
}

// A key that is too short matches no pixel, and an index past the table is opaque.
template <int Bits>
uint8_t keyedAlpha(const uint8_t* row, ptrdiff_t x, const xpsImageFormat_t& format, cmnByteView transparency) {
    if (format.has(XPS_IMGFMT_INDEXED)) {
        const uint32_t index = sampleAt<Bits>(row, x);
        return index < transparency.size() ? transparency.u8(index) : 255;
    }
    for (uint32_t c = 0; c < format.channels; ++c) {
        if (!transparency.has(2 * c, 2) || sampleAt<Bits>(row, x * format.channels + c) != transparency.u16(2 * c)) {
            return 255;
        }
    }
    return 0;
}

bool isOneBitStencil(const xpsImageFormat_t& format, pixConstRows_t alpha) {
    return format.channels == 1 && format.bitsPerPixel == 1 && format.has(XPS_IMGFMT_ALPHA) &&
           !format.has(XPS_IMGFMT_INDEXED) && !alpha.bits;
}

void writeHeader(png_structp png, png_infop header, const xpsImageInfo_t& image, bool stencil, bool hasAlpha) {
    const bool color = !stencil && image.format.has(XPS_IMGFMT_RGB | XPS_IMGFMT_BGR);
    png_set_IHDR(png, header, uint32_t(image.size.width), uint32_t(image.size.height), int(image.format.bitsPerChannel),
                 (color ? PNG_COLOR_MASK_COLOR : 0) | (hasAlpha ? PNG_COLOR_MASK_ALPHA : 0), PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    if (stencil) {
        png_color_16 black{};
        png_set_tRNS(png, header, nullptr, 0, &black);
    }
    const auto perMetre = [color](float dpi) {
        const double dots = dpi * 39.3700787;
        return cmnSaturate<uint32_t>(color ? std::ceil(dots) : dots);
    };
    png_set_pHYs(png, header, perMetre(image.resolution.x), perMetre(image.resolution.y), PNG_RESOLUTION_METER);
    png_write_info(png, header);
    png_set_swap(png);
    if (image.format.has(XPS_IMGFMT_BGR)) {
        png_set_bgr(png);
    }
}

}  // namespace

xpsImagePng::xpsImagePng() : xpsImageRowCore(kCodec) {}

std::unique_ptr<xpsImageRowReader> xpsImagePng::openRows(xpsImage& part, bool forAlphaCheck) {
    const xpsImageFormat_t& format = info().format;
    if (forAlphaCheck && format.has(XPS_IMGFMT_INTERLACED)) {
        return nullptr;
    }
    const char* function = forAlphaCheck ? kCodec.decodeForAlphaCheck : kCodec.decode;
    auto reader = std::make_unique<Reader>(openStream(part, function));
    if (reader->start(part, function) != format.rowBytes(info().size.width)) {
        return nullptr;
    }
    if (format.has(XPS_IMGFMT_INDEXED) && palette_.empty() && !forAlphaCheck) {
        palette_ = reader->palette();
        if (palette_.empty()) {
            xpsImageThrow(cmnErrorCode::Invalid, function, "%ls: Paletted image missing required PLTE entry",
                          part.name());
        }
    }
    return reader;
}

bool xpsImagePng::decodeWindow(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels) {
    return info().format.has(XPS_IMGFMT_INTERLACED) ? decodeInterlaced(part, window, pixels)
                                                    : xpsImageRowCore::decodeWindow(part, window, pixels);
}

bool xpsImagePng::decodeInterlaced(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels) {
    const std::unique_ptr<xpsImageRowReader> reader = openRows(part, false);
    if (!reader) {
        return false;
    }
    const auto [offset, count] = bytesOf(window);
    std::vector<uint8_t> row(info().format.rowBytes(info().size.width));
    for (int pass = 0; pass < PNG_INTERLACE_ADAM7_PASSES; ++pass) {
        reader->readRows(0, window.top, nullptr, 0);
        for (int32_t y = window.top; y < window.bottom; ++y) {
            uint8_t* kept = pixels.row(y - window.top);
            if (pass > 0) {
                std::memcpy(row.data() + offset, kept, count);
            }
            reader->readRows(y, 1, row.data(), 0);
            std::memcpy(kept, row.data() + offset, count);
        }
        reader->readRows(window.bottom, info().size.height - window.bottom, nullptr, 0);
    }
    return true;
}

void xpsImagePng::fillAlphaPlane(const cmnRect_t& window, const xpsImageBuffer_t& pixels,
                                 const xpsImageBuffer_t& alpha) const {
    const xpsImageFormat_t format = info().format;
    const cmnByteView transparency(transparency_);
    const ptrdiff_t phase = int64_t(window.left) * format.bitsPerPixel % 8 / format.bitsPerPixel;
    pixWithConstant<1, 2, 4, 8, 16>(format.bitsPerChannel, [&](auto bits) {
        for (int32_t y = 0; y < window.height(); ++y) {
            const auto alphaAt = [&, row = pixels.row(y)](ptrdiff_t x) {
                return keyedAlpha<decltype(bits)::value>(row, phase + x, format, transparency);
            };
            if (format.has(XPS_IMGFMT_KEYED_BINARY)) {
                pixPackRow<1>(alpha.row(y), window.width(), [&](ptrdiff_t x) { return alphaAt(x) != 0; });
            } else {
                pixPackRow<8>(alpha.row(y), window.width(), alphaAt);
            }
        }
    });
}

bool xpsImagePng::writeImage(xpsImage& part, const xpsImageInfo_t& description, pixConstRows_t pixels,
                             pixConstRows_t alpha) {
    const cmnStreamRef stream = part.getStream(cmnStreamAccess::Write);
    if (!stream) {
        xpsImageThrow(cmnErrorCode::Io, kCodec.encode, "Failed to get writabe stream to image data.");
    }
    const bool stencil = isOneBitStencil(description.format, alpha);
    if (!stencil && !xpsImageRowsToWrite::supports(description.format, alpha)) {
        xpsImageRowsToWrite::refuse(description.format, kCodec.encode);
    }
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, pnglibErr, ignoreWarning);
    if (!png) {
        xpsImageThrow(cmnErrorCode::Io, kCodec.encode, "Failed to create png write structure.");
    }
    png_infop header = png_create_info_struct(png);
    const cmnScopeExit destroy([&] { png_destroy_write_struct(&png, &header); });
    if (!header) {
        xpsImageThrow(cmnErrorCode::Failure, kCodec.encode, "Failed to create png info structure.");
    }
    png_set_write_fn(png, stream.get(), writeBytes, [](png_structp) {});

    xpsImageRowsToWrite rows(description, pixels, alpha);
    writeHeader(png, header, description, stencil, !stencil && rows.hasAlpha());
    for (int32_t y = 0; y < description.size.height; ++y) {
        png_write_row(png, stencil ? pixels.row(y) : rows.row(y).data());
    }
    png_write_end(png, header);
    return stream->flush();
}
