/*
 * Reads and writes PNG through libpng. openRows() starts a Reader, which gives rows strictly in
 * file order; a plain image goes through the base class, while an interlaced one has its seven
 * passes merged by decodeGrid(), to which decodeWindow() also leads. Transparency given as a key
 * or a table is not in the pixels, so fillAlphaPlane() works it out from the decoded rows.
 * writeImage() writes without interlacing, as grey or colour. Library errors leave as exceptions
 * in both directions.
 */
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
    // The library needs this not to return; the owner of its structures frees them as the
    // exception passes.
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
    // start() has CRC mismatches ignored, so zeros do as well as the real bytes.
    std::memset(bytes, 0, count);
}

void writeBytes(png_structp png, png_bytep bytes, size_t count) {
    if (!streamOf(png).writeAll(bytes, count)) {
        png_error(png, "Write Error");
    }
}

// The pixels of one of the seven passes of an interlaced image.
pixSize_t passSize(pixSize_t image, int pass) {
    // An image 3 wide has nothing in pass 1, which starts at column 4: (3 + 7 - 4) >> 3 is 0, and
    // its height is then 0 too. The sums are in 64 bits because the macros add up to 7 to the
    // size.
    const auto width = int32_t(PNG_PASS_COLS(int64_t(image.width), pass));
    return {width, width ? int32_t(PNG_PASS_ROWS(int64_t(image.height), pass)) : 0};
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
        png_set_read_fn(png_, static_cast<cmnStream*>(&stream()), readBytes);
        png_set_crc_action(png_, PNG_CRC_QUIET_USE, PNG_CRC_QUIET_USE);
        png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);  // skips texts and the profile
        png_read_info(png_, header_);
        png_set_swap(png_);
        // Goes before png_read_update_info(), after which the library takes no change to it. The
        // address is that of lastRow_ itself, so readLastRow() can fill it in later.
        png_set_user_transform_info(png_, &lastRow_, 0, 0);
        png_read_update_info(png_, header_);
        rowsLeft_ = rowCount();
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

    // Unfiltering is slowest where each byte depends on the one before it.
    uint64_t work(uint64_t bytes) const override { return 2 * bytes; }
    // The row being read and the one above it, which filters refer to, and a fixed 64 KB besides.
    uint64_t memory() const override { return 2 * png_get_rowbytes(png_, header_) + (64 << 10); }

    // Those of an interlaced image are the rows of one pass after another. Null rows are dropped.
    bool readRows(int32_t, int32_t count, uint8_t* rows, size_t stride) override {
        for (int32_t i = 0; i < count; ++i) {
            uint8_t* row = rows ? rows + size_t(i) * stride : nullptr;
            // Dropped rows count as well and still have to be inflated, since later rows depend on
            // them.
            --rowsLeft_ == 0 ? readLastRow(row) : png_read_row(png_, row, nullptr);
        }
        return true;
    }

private:
    int64_t rowCount() const {
        const pixSize_t size{int32_t(png_get_image_width(png_, header_)), int32_t(png_get_image_height(png_, header_))};
        int64_t count = 0;
        for (int pass = 0; pass < PNG_INTERLACE_ADAM7_PASSES; ++pass) {
            // An interlaced image of 8 by 8 has 1 + 1 + 1 + 2 + 2 + 4 + 4 = 15 rows.
            count += passSize(size, pass).height;
        }
        return png_get_interlace_type(png_, header_) == PNG_INTERLACE_NONE ? size.height : count;
    }

    // After the last row the library would inflate whatever else the file has, which can be any amount. So the row is
    // taken from it just before that.
    void readLastRow(uint8_t* row) {
        struct Taken {};
        lastRow_ = row;
        png_set_read_user_transform_fn(png_, [](png_structp png, png_row_infop layout, png_bytep pixels) {
            // Runs after the library's other transforms, so these bytes are what png_read_row()
            // would have delivered. It has not copied them out yet, hence the copy here.
            if (void* target = *static_cast<uint8_t**>(png_get_user_transform_ptr(png))) {
                std::memcpy(target, pixels, layout->rowbytes);
            }
            // Leaves png_read_row() midway, so no row can be read after this one. The type is
            // local, so the library's own errors pass the handler by.
            throw Taken();
        });
        try {
            png_read_row(png_, row, nullptr);
        } catch (const Taken&) {
        }
    }

    png_structp png_ = nullptr;
    png_infop header_ = nullptr;
    int64_t rowsLeft_ = 0;
    uint8_t* lastRow_ = nullptr;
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
        // The key has two big-endian bytes for each channel, even at 8 bits: 00 FF 00 00 00 00
        // makes pure red transparent in RGB. One channel that differs is enough for opaque.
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
        // Grey 0 is named as the transparent colour, so clear bits vanish and set bits show; the
        // file needs no alpha channel.
        png_color_16 black{};
        png_set_tRNS(png, header, nullptr, 0, &black);
    }
    const auto perMetre = [color](float dpi) {
        // 96 dpi is 3779.53 per metre, which colour images round up to 3780.
        const double dots = dpi * 39.3700787;
        return cmnSaturate<uint32_t>(color ? std::ceil(dots) : dots);
    };
    png_set_pHYs(png, header, perMetre(image.resolution.x), perMetre(image.resolution.y), PNG_RESOLUTION_METER);
    png_write_info(png, header);
    // Set after png_write_info(), as these transforms are for the rows: 16-bit samples arrive
    // little-endian and the file is big-endian.
    png_set_swap(png);
    if (image.format.has(XPS_IMGFMT_BGR)) {
        png_set_bgr(png);
    }
}

}  // namespace

xpsImagePng::xpsImagePng() : xpsImageRowCore(kCodec) {}

std::unique_ptr<xpsImageRowReader> xpsImagePng::openRows(xpsImage& part, bool forAlphaCheck) {
    const xpsImageFormat_t& format = info().format;
    // Rows would come pass by pass, not from the top down, so there is no plain run of rows to
    // check.
    if (forAlphaCheck && format.has(XPS_IMGFMT_INTERLACED)) {
        return nullptr;
    }
    const char* function = forAlphaCheck ? kCodec.decodeForAlphaCheck : kCodec.decode;
    auto reader = std::make_unique<Reader>(openStream(part, function));
    // Callers size their rows by info(), so a stream whose rows have another length is turned
    // down.
    if (reader->start(part, function) != format.rowBytes(info().size.width)) {
        return nullptr;
    }
    // Read once and kept. An alpha check does without the colours, so a missing table does not
    // stop it.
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
    if (!info().format.has(XPS_IMGFMT_INTERLACED)) {
        return xpsImageRowCore::decodeWindow(part, window, pixels);
    }
    return decodeGrid(part, xpsImageGrid_t::Whole(info().size),
                      {firstColumnOf(window), window.top, window.right, window.bottom}, pixels);
}

// Each pass of an interlaced image has some of the samples of some of the rows.
bool xpsImagePng::decodeGrid(xpsImage& part, const xpsImageGrid_t& grid, const cmnRect_t& rect,
                             const xpsImageBuffer_t& pixels) {
    const xpsImageFormat_t& format = info().format;
    if (!format.has(XPS_IMGFMT_INTERLACED)) {
        return xpsImageRowCore::decodeGrid(part, grid, rect, pixels);
    }
    const std::unique_ptr<xpsImageRowReader> reader = openRows(part, false);
    if (!reader) {
        return false;
    }
    std::vector<uint8_t> row(format.rowBytes(info().size.width));
    int32_t unread = 0;  // of the passes before
    for (int pass = 0; pass < PNG_INTERLACE_ADAM7_PASSES; ++pass) {
        const pixSize_t size = passSize(info().size, pass);
        // Columns that the pass lacks are left as they are, so the seven passes fill the same rows
        // together.
        const xpsImageSampler sample(grid.columns, rect.left, rect.right, format.bitsPerPixel, PNG_PASS_START_COL(pass),
                                     PNG_PASS_COL_OFFSET(pass));
        spendOnRows(*reader, size.height, format.rowBytes(size.width));
        // The library delivers rows strictly in order, so the tail of the pass before is read and
        // dropped first.
        reader->readRows(0, unread, nullptr, 0);
        int32_t next = 0;
        for (int32_t y = rect.top; y < rect.bottom && size.height > 0; ++y) {
            if (const int32_t source = grid.rows.at(y); PNG_ROW_IN_INTERLACE_PASS(source, pass)) {
                // Pass 4 has rows 2, 6, 10 and so on, so image row 6 is its row 6 >> 2 = 1.
                const int32_t wanted = source >> PNG_PASS_ROW_SHIFT(pass);
                cmnSpend(cmnPrice::Byte, sample.bytes());
                // Depends on the grid's rows rising without repeats, as they do while it has no
                // more samples than the image has rows.
                reader->readRows(next, wanted - next, nullptr, 0);
                reader->readRows(wanted, 1, row.data(), 0);
                sample(pixels.row(y - rect.top), row.data());
                next = wanted + 1;
            }
        }
        unread = size.height - next;
    }
    return true;
}

void xpsImagePng::fillAlphaPlane(const cmnRect_t& window, const xpsImageBuffer_t& pixels,
                                 const xpsImageBuffer_t& alpha) const {
    const xpsImageFormat_t format = info().format;
    const cmnByteView transparency(transparency_);
    // The decoded row starts at a byte boundary, which may lie before the window. At 2 bits per
    // pixel and left 5, bit 10 is 2 bits into its byte, so the phase is 1 pixel.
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
    // In place before the header is checked, so both structures are freed on each way out from
    // here, exceptions included.
    const cmnScopeExit destroy([&] { png_destroy_write_struct(&png, &header); });
    if (!header) {
        xpsImageThrow(cmnErrorCode::Failure, kCodec.encode, "Failed to create png info structure.");
    }
    png_set_write_fn(png, stream.get(), writeBytes, [](png_structp) {});

    xpsImageRowsToWrite rows(description, pixels, alpha);
    writeHeader(png, header, description, stencil, !stencil && rows.hasAlpha());
    for (int32_t y = 0; y < description.size.height; ++y) {
        // A stencil goes out as it is, past the row conversion, whose supports() was not asked
        // about it.
        png_write_row(png, stencil ? pixels.row(y) : rows.row(y).data());
    }
    png_write_end(png, header);
    return stream->flush();
}
