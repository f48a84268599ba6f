/*
 * Implements the steps that all image formats share around the virtual functions of a codec. Each
 * operation first makes sure of the header, which is read once, checked and cached, then runs
 * inside guarded(), which turns exceptions into recorded failures. Windows, grids and buffers are
 * checked here, so a codec can rely on them. A decoder may stay open between successful windows; a
 * failure, a row scan, an encoding or a discard closes it. Encoding also forgets the header and
 * palette, so the next operation reads the file anew.
 */
#include "image/codec/xpsImageCore.h"

#include <numeric>

namespace {

constexpr uint64_t kMaxDecodedBytes = UINT32_MAX;
// A row is the least that can be decoded, so no memory budget bounds it. This is 44 m at 1,200 dpi.
constexpr int32_t kMaxWidth = 1 << 21;
// A profile is kept for the whole job: here, as a part, and by colour management.
constexpr uint64_t kProfileCopies = 4;

// Width and height are tested before the byte sizes, so bufferSize() is only asked about positive
// dimensions. The alpha plane has its own bound because bufferSize() counts the pixels alone.
void checkInfo(const xpsImageInfo_t& info, const xpsImage& part, const char* function) {
    const auto [width, height] = info.size;
    const uint64_t alphaBytes = uint64_t(uint32_t(width)) * uint32_t(height) / 8 * info.alphaDepth();
    if (width <= 0 || width > kMaxWidth || height <= 0 || std::max(info.bufferSize(), alphaBytes) > kMaxDecodedBytes) {
        xpsImageThrow(cmnErrorCode::Invalid, function, "%ls: Invalid image size: [%i x %i]", part.name(), width,
                      height);
    }
    if (info.resolution.x < 0 || info.resolution.y < 0) {
        xpsImageThrow(cmnErrorCode::Invalid, function, "%ls: Invalid resolution: (%i, %i)", part.name(),
                      cmnSaturate<int32_t>(info.resolution.x), cmnSaturate<int32_t>(info.resolution.y));
    }
}

}  // namespace

// An operation that returns false and one that throws end alike: the decoder is closed and the
// answer is false. Only success leaves a decoder open for the next window.
template <class Operation>
bool xpsImageCore::guarded(const char* function, Operation operation) {
    try {
        if (operation()) {
            return true;
        }
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Image, function, exception);
    }
    closeDecoder();
    return false;
}

cmnString xpsImageCore::nameMake(uint32_t number) const {
    return cmnFormatW(u"/Image_%u.%s", number, codec_.extension);
}

bool xpsImageCore::discard(opcPartManaged& part) {
    closeDecoder();
    return opcPartManagedCore::discard(part);
}

std::shared_ptr<xpsImageStream> xpsImageCore::openStream(xpsImage& part, const char* function) const {
    std::shared_ptr<xpsImageStream> stream = xpsImageStream::Open(part);
    if (!stream) {
        xpsImageThrow(cmnErrorCode::Io, function, codec_.noStream, part.name());
    }
    return stream;
}

// info_ is assigned last, after the check and the claim, so a header that fails any step is never
// cached and the next call tries again. A profile of 1 MB claims 4 MB of the budget.
const xpsImageInfo_t* xpsImageCore::ensureInfo(xpsImage& part) {
    if (!info_) {
        guarded(codec_.queryInfo, [&] {
            xpsImageInfo_t info = queryInfo(part);
            checkInfo(info, part, codec_.queryInfo);
            cmnSpend(cmnPrice::Byte, info.profile.size());
            profileClaim_.set(part, codec_.queryInfo, info.profile.size() * kProfileCopies);
            info_ = std::move(info);
            return true;
        });
    }
    return info_ ? &*info_ : nullptr;
}

bool xpsImageCore::isAlpha(xpsImage& part) {
    if (!ensureInfo(part)) {
        // Throws because a plain false would read as an image without alpha.
        throw cmnException(codec_.isAlpha, "Query info failure, invalid image.");
    }
    return info().format.has(XPS_IMGFMT_ALPHA);
}

// At 24 bits per pixel, columns 10 to 20 start at byte 30 and take 30 bytes. At 1 bit per pixel a
// window from column 10 starts at byte 1, which also holds columns 8 and 9.
xpsImageCore::ByteSpan_t xpsImageCore::bytesOf(const cmnRect_t& window) const {
    const size_t offset = size_t(window.left) * info().format.bitsPerPixel / 8;
    return {offset, info().format.rowBytes(window.right) - offset};
}

int32_t xpsImageCore::firstColumnOf(const cmnRect_t& window) const {
    const uint32_t bits = info().format.bitsPerPixel;
    // Rounds down to a column that begins on a byte. At 1 bit per pixel 8 columns share a byte, so
    // 10 becomes 8; at 4 bits it is 2 columns, so 11 becomes 10; at 24 bits the column stays.
    return window.left & ~int32_t(8 / std::gcd(bits, 8u) - 1);
}

// Must follow the decoding, as the plane is derived from the finished pixels. Does nothing without
// an alpha buffer or for a format without a separate plane. Rows are rounded up to bytes: 10
// pixels of 1 bit need 2.
void xpsImageCore::addAlphaPlane(xpsImage& part, const char* function, const cmnRect_t& window,
                                 const xpsImageBuffer_t& pixels, const xpsImageBuffer_t& alpha) const {
    if (!alpha.data || info().alphaDepth() == 0) {
        return;
    }
    if (!alpha.holds((uint64_t(window.width()) * info().alphaDepth() + 7) / 8, window.height())) {
        xpsImageThrow(cmnErrorCode::Failure, function, "%ls: Error filling alpha plane", part.name());
    }
    cmnSpend(cmnPrice::Byte, window.pixelCount());
    fillAlphaPlane(window, pixels, alpha);
}

bool xpsImageCore::decode(xpsImage& part, const cmnRect_t& window, xpsImageBuffer_t pixels,
                          const xpsImageBuffer_t& alpha) {
    return ensureInfo(part) && guarded(codec_.decode, [&] {
               const auto [width, height] = info().size;
               if (pixels.stride == 0) {
                   // The default stride is that of a full image row, even when the window is
                   // narrower. `pixels` is taken by value so that it can be filled in here.
                   pixels.stride = info().format.rowBytes(width);
               }
               // The order matters: decodeWindow comes last and runs only when every condition it
               // is promised holds.
               if (info().format.bitsPerPixel == 0 || window.isEmpty() ||
                   !cmnRect_t{0, 0, width, height}.contains(window) ||
                   !pixels.holds(bytesOf(window).count, window.height()) || !decodeWindow(part, window, pixels)) {
                   return false;
               }
               addAlphaPlane(part, codec_.decode, window, pixels, alpha);
               return true;
           });
}

bool xpsImageCore::decodeSampled(xpsImage& part, const xpsImageGrid_t& grid, const cmnRect_t& rect,
                                 const xpsImageBuffer_t& pixels, const xpsImageBuffer_t& alpha) {
    return ensureInfo(part) && guarded(codec_.decode, [&] {
               const auto [width, height] = info().size;
               if (info().format.bitsPerPixel == 0 || rect.isEmpty() || !grid.bounds().contains(rect) ||
                   !cmnRect_t{0, 0, width, height}.contains(grid.sourceOf(rect)) ||
                   !pixels.holds(info().format.rowBytes(rect.width()), rect.height()) ||
                   !decodeGrid(part, grid, rect, pixels)) {
                   return false;
               }
               // The output starts with the rectangle's first pixel, so the alpha window starts at
               // 0, 0 and not at the rectangle's place in the grid.
               addAlphaPlane(part, codec_.decode, {0, 0, rect.width(), rect.height()}, pixels, alpha);
               return true;
           });
}

// Decodes full-resolution strips into a buffer of about 1 MB and picks the wanted pixels from
// them, so memory does not grow with the height of the image.
bool xpsImageCore::decodeGrid(xpsImage& part, const xpsImageGrid_t& grid, const cmnRect_t& rect,
                              const xpsImageBuffer_t& pixels) {
    constexpr size_t kStripBytes = 1 << 20;
    cmnRect_t strip = grid.sourceOf(rect);
    // Decoded rows begin with a whole byte, so the strip is widened to that byte's first column.
    // The sampler is given the same column to count from.
    strip.left = firstColumnOf(strip);
    const size_t stride = bytesOf(strip).count;
    // At 3,000 bytes a row this gives 349 rows. A row longer than the strip size still gets a
    // strip of one, and a low rectangle no more rows than it needs.
    const auto stripRows = int32_t(std::clamp<size_t>(kStripBytes / stride, 1, size_t(strip.height())));
    const auto memory = std::make_unique_for_overwrite<uint8_t[]>(stride * size_t(stripRows));
    const xpsImageBuffer_t rows{memory.get(), stride * size_t(stripRows), stride};
    const xpsImageSampler sample(grid.columns, rect.left, rect.right, info().format.bitsPerPixel, strip.left);
    cmnSpend(cmnPrice::Byte, sample.bytes() * uint64_t(rect.height()));
    for (int32_t y = rect.top; y < rect.bottom;) {
        strip.top = grid.rows.at(y);
        int32_t end = y + 1;
        // Gathers the output rows whose source rows fit in one strip. If every second row is
        // wanted and a strip has 349, rows 0 to 174 go together, from source rows 0 to 348. The
        // source rows must not go backwards as `end` rises.
        while (end < rect.bottom && grid.rows.at(end) - strip.top < stripRows) {
            ++end;
        }
        strip.bottom = grid.rows.at(end - 1) + 1;
        if (!decodeWindow(part, strip, rows)) {
            return false;
        }
        // Moves y on to `end`, which is at least one row further, so the outer loop always
        // advances.
        for (; y < end; ++y) {
            sample(pixels.row(y - rect.top), rows.row(grid.rows.at(y) - strip.top));
        }
    }
    return true;
}

bool xpsImageCore::decodeForAlphaCheck(xpsImage& part, const xpsImageBuffer_t& row, const xpsImageBuffer_t& alphaRow,
                                       const xpsImageRowCallback& callback) {
    const char* function = codec_.decodeForAlphaCheck;
    return ensureInfo(part) && guarded(function, [&] {
               const cmnRect_t line{0, 0, info().size.width, 1};
               if (!row.holds(bytesOf(line).count, 1)) {
                   xpsImageThrow(cmnErrorCode::Failure, function, "%ls: Scan size is smaller than row size",
                                 part.name());
               }
               // The scan goes through the image on its own, so a decoder left from earlier
               // windows is let go before it starts.
               closeDecoder();
               return info().format.bitsPerPixel != 0 && scanRows(part, row.data, [&](int32_t y) {
                          // Uses `line`, which stays at row 0, because each row lands in the same
                          // one-row buffer; y only tells the callback where the scan is.
                          addAlphaPlane(part, function, line, row, alphaRow);
                          cmnSpend(cmnPrice::Byte, row.size + alphaRow.size);
                          return callback(y);
                      });
           });
}

bool xpsImageCore::encode(xpsImage& part, const xpsImageInfo_t& description, pixConstRows_t pixels,
                          pixConstRows_t alpha) {
    // An open decoder may still hold the part's stream, which is about to be written.
    closeDecoder();
    // The description may be the header itself, so that is forgotten only afterwards.
    const bool written = guarded(codec_.encode, [&] { return writeImage(part, description, pixels, alpha); });
    // Done after a failure too, since the stream may then be partly written and the old header no
    // longer describe it.
    info_.reset();
    palette_.clear();
    return written;
}

// Sets `count` before any check, so a caller whose array is too small learns the size to bring:
// 200 colors for an array of 100 give false and a count of 200.
bool xpsImageCore::getPalette(xpsImage& part, std::span<cmnColor_t> entries, uint32_t& count) const {
    count = paletteCount();
    if (palette_.empty()) {
        cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Failure, codec_.getPalette,
                            "%ls: Palette does not exist.", part.name());
        return false;
    }
    if (entries.size() < count) {
        cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Failure, codec_.getPalette,
                            "%ls: Not enough room in array[%i] to copy %i colors.", part.name(), entries.size(), count);
        return false;
    }
    std::copy(palette_.begin(), palette_.end(), entries.begin());
    return true;
}
