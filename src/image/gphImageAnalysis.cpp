// What a gphImage learns by looking at its pixels: their transparency and their mean.
#include "image/codec/xpsImageCore.h"
#include "image/gphImage.h"
#include "image/transform/gphImagePlacement.h"
#include "kernels/pixBits.h"

namespace {

using enum xpsImageAxis_t::Pick;

// The most that a pixel takes while it is averaged. A huge viewbox is averaged over a sample.
constexpr uint32_t kAveragingBits = 64;
constexpr pixSize_t kAveragedSize{1021, 1021};

// The mean of the rows' means, truncated twice.
template <class Sample>
Sample averageChannel(pixConstRows_t rows, const cmnRect_t& rect, uint32_t channel, uint32_t channels) {
    uint64_t total = 0;
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        uint64_t sum = 0;
        for (ptrdiff_t x = rect.left; x < rect.right; ++x) {
            sum += pixLoad<Sample>(rows.row(y), x * channels + channel);
        }
        total += sum / uint32_t(rect.width());
    }
    return Sample(total / uint32_t(rect.height()));
}

// The same for an image with alpha, where a pixel counts by how much of it shows.
template <class Sample>
Sample averageVisible(const gphBitmap& bitmap, const cmnRect_t& rect, uint32_t channel, uint32_t channels) {
    double total = 0, weight = 0;
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        const uint8_t *const colors = bitmap.plane(0).rows().row(y), *const alphas = bitmap.plane(1).rows().row(y);
        for (ptrdiff_t x = rect.left; x < rect.right; ++x) {
            const double alpha = pixLoad<Sample>(alphas, x);
            total += alpha * pixLoad<Sample>(colors, x * channels + channel);
            weight += alpha;
        }
    }
    return Sample(weight > 0 ? total / weight : 0);
}

// Of a bitmap whose colour and alpha planes both have samples of this type.
template <class Sample>
cmnColor_t avgChannels(const gphBitmap& bitmap, const cmnRect_t& rect) {
    const gphPlaneFormat_t& format = bitmap.format().planes[0];
    cmnColor_t color = format.colorLayout();
    for (uint32_t c = 0; c < format.channels; ++c) {
        pixStore<Sample>(color.u8, c,
                         bitmap.format().hasAlpha()
                             ? averageVisible<Sample>(bitmap, rect, c, format.channels)
                             : averageChannel<Sample>(bitmap.plane(0).rows(), rect, c, format.channels));
    }
    if (bitmap.format().hasAlpha()) {
        color.alpha =
            float(averageChannel<Sample>(bitmap.plane(1).rows(), rect, 0, 1)) / std::numeric_limits<Sample>::max();
    }
    return color;
}

// Plain samples of 8 or 16 bits, with alpha in a plane of the same width.
gphFormat_t averagingFormat(const gphBitmap& native) {
    gphFormat_t standard = native.format();
    native.format().deriveStandard(standard);
    gphPlaneFormat_t color = standard.planes[0];
    if (const gphPalette* palette = native.plane(0).palette) {
        const cmnColor_t& entry = palette->entries.front();
        color = {{}, uint16_t(entry.count * entry.sampleBytes() * 8), entry.count};
    }
    gphFormat_t format;
    format.addPlane(color.flags, color.bitsPerPixel, color.channels);
    if (native.format().hasAlpha()) {
        format.addPlane(gphPlaneFormatFlag::Alpha | gphPlaneFormatFlag::InkOnes, color.bitsPerChannel());
    }
    return format;
}

cmnColor_t averageOf(const gphBitmap& native, const cmnRect_t& box) {
    const gphBitmapStatic part(native, {box.left & ~7, box.top, box.right, box.bottom});
    gphBitmapFeral plain(averagingFormat(native), part.bounds());
    if (!gphBitmap::convert(part, plain)) {
        throw cmnException("gphImage::getAvgColor", "No conversion for the image's format");
    }
    if (plain.plane(0).isPremultiplied()) {
        plain.undoPreMultAlpha();
    }
    const cmnRect_t rect = box.translated(-plain.origin().x, -plain.origin().y);
    return plain.format().planes[0].bitsPerChannel() == 16 ? avgChannels<uint16_t>(plain, rect)
                                                           : avgChannels<uint8_t>(plain, rect);
}

}  // namespace

bool gphImage::getAvgColor(gphImageColor_t& color, const cmnRectF_t& viewbox, xpsProfile* profile) {
    cmnRectF_t whole, clipped;
    loadDim(viewbox, whole, clipped);
    loadFormat();
    syncProfile();
    const cmnRect_t box = gphImageViewbox_t{whole, clipped, header().size}.pixels();
    if (!lastAverage_ || lastAverage_->first != box) {
        const xpsImageGrid_t grid = bytesOf(box, kAveragingBits) > kHugeBytes
                                        ? xpsImageGrid_t::Over(box, kAveragedSize, Middle, Middle)
                                        : wholeGrid();
        const cmnRect_t rect = grid == wholeGrid() ? box : grid.bounds();
        const gphBitmapLease native = loadNative(grid, rect);
        cmnSpend(cmnPrice::Byte, bytesOf(rect, kAveragingBits));
        try {
            lastAverage_.emplace(box, averageOf(*native, rect));
        } catch (const std::exception& exception) {
            if (!cmnErrorLog::IsRecorded(exception)) {
                cmnErrorLog::Record(cmnErrorCategory::Color, cmnErrorCode::Failure, "gphImage::getAvgColor",
                                    "color conversion failed; Exception - %s", exception.what());
            }
            return false;
        }
    }
    // A brush's profile has no say over a palette.
    const bool hasPalette = format_->planes[0].has(gphPlaneFormatFlag::Indexed);
    color = {!hasPalette && fits(profile) ? profile : profile_, lastAverage_->second};
    if (assumed_ && color.profile == profile_) {
        // Images of more inks are drawn from their first four.
        color.value.count = std::min<uint8_t>(color.value.count, 4);
    }
    const float share = clipped.isEmpty() ? 0 : clipped.height() * clipped.width() / (whole.height() * whole.width());
    // Files round their resolution, so that a Viewbox of the whole image can pass it by less than any alpha shows.
    constexpr float kWhole = 1 - 0.5f / 255;
    color.value.alpha *= share >= kWhole ? 1 : share > 0 ? share : 0;
    return true;
}

gphImage::AlphaFacts_t gphImage::scanAlpha() {
    const gphFormat_t& format = loadFormat();
    const uint32_t index = format.alphaPlane();
    AlphaFacts_t facts;
    const auto scan = [&](const gphBitmap& bitmap) {
        bool opaque = false;
        facts.twoValued = bitmap.plane(index).scanAlpha(format.planes[index], opaque);
        facts.allOpaque &= facts.twoValued && opaque;
        return facts.twoValued;
    };
    const cmnRect_t all = bounds();
    // An interlaced image cannot be looked at row by row. To take it for translucent is never wrong, only slower.
    if (header().format.has(XPS_IMGFMT_INTERLACED) && bytesOf(all) > kHugeBytes) {
        return {false, false};
    }
    const bool fitsInMemory = format.storageSize(all) < memMgr_.available();
    if (fitsInMemory || whole_.isValid() || header().format.has(XPS_IMGFMT_INTERLACED) ||
        !gphIsDrawable(header().format)) {
        scan(*loadNative(all));
        return facts;
    }
    const gphBitmapFeral row(format, uint32_t(all.right), 1);
    if (!decodeForAlphaCheck(bufferOf(row, 0), bufferOf(row, 1), [&](int32_t) { return scan(row); })) {
        xpsImageThrow(cmnErrorCode::Failure, "gphImage::isAlpha", "Failed to decode scans");
    }
    return facts;
}

bool gphImage::isAlphaTwoValued() {
    if (!alpha_ && xpsImage::isAlpha()) {
        alpha_ = header().format.has(XPS_IMGFMT_KEYED_BINARY) ? AlphaFacts_t{true, false} : scanAlpha();
    }
    return alpha_ && alpha_->twoValued;
}

bool gphImage::isAlpha() { return xpsImage::isAlpha() && !isAlphaTwoValued(); }
