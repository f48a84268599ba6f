/*
 * Draws an image whose transform may turn, shear and scale it, by resampling its planes inside a
 * convex outline. The outline becomes one span of columns per row, and gphResample is steered by
 * these spans: an output module or resampPlane fills the target, SpanPadder grows the spans for a
 * tile's margins, and the grown spans become the coverage. That order matters, as padding repeats
 * pixels already drawn and the coverage has to include them. From the same placement,
 * gphResampleNeeds tells which source pixels are read and gphResampleGrid at what size they show.
 */
#include <cstring>

#include "common/cmnWorkMeter.h"
#include "geometry/xamlScanner.h"
#include "image/transform/gphImageRoads.h"
#include "image/transform/resampPlane.h"
#include "kernels/pixBits.h"
#include "render/gphOut.h"

namespace {

using Spans = std::vector<resampSpan_t>;

// The outline is convex, so each row has one span. Those of the top and bottom borders are empty.
Spans scanOutline(const gphImagePlacement_t& placement, xamlScanner& scanner) {
    const xamlGeomData_t outline(placement.outline, xamlGeomFigure_t::kClosed | xamlGeomFigure_t::kFilled);
    // The area counts from the corner of the bounds, so outlineOrigin moves it into the space of
    // the outline before the two meet. The spans are then stored relative to the area again, whose
    // first row and column are those of the target bitmap.
    const cmnRect_t area = placement.area().translated(placement.outlineOrigin.x, placement.outlineOrigin.y);
    const cmnRect_t rows{area.left, area.top + placement.borders.top, area.right,
                         area.bottom - placement.borders.bottom};
    Spans spans(size_t(area.height()));
    scanner.scanSpans(outline.view(), xamlFillRule::NonZero, rows).forEach([&](int32_t y, int32_t x0, int32_t x1) {
        resampSpan_t& span = spans[size_t(y - area.top)];
        if (x0 < x1) {
            // Should a row arrive in pieces, the first start is kept and the end moves on, which
            // joins them. This relies on pieces coming from left to right.
            span = {span.isEmpty() ? x0 - area.left : span.start, x1 - area.left};
        }
    });
    return spans;
}

// The spans in run-length form, for an output module.
struct RunTable_t {
    // A row's entries are the columns where coverage changes, beginning uncovered at 0 and ending
    // at the width. For a width of 10, a span of 3 to 7 gives 3, 7, 10, a full row gives 0, 10 and
    // an empty one just 10, so rowEnds reads 3, 5, 6.
    RunTable_t(std::span<const resampSpan_t> spans, int32_t width) {
        for (const resampSpan_t& span : spans) {
            if (!span.isEmpty()) {
                entries.insert(entries.end(), {uint16_t(span.start), uint16_t(span.end)});
            }
            if (span.isEmpty() || span.end < width) {
                entries.push_back(uint16_t(width));
            }
            rowEnds.push_back(uint32_t(entries.size()));
        }
    }

    std::vector<uint32_t> rowEnds;
    std::vector<uint16_t> entries;
};

// Hands one plane to the output module and returns its answer; on false, gphResample draws the
// plane with resampPlane.
bool offerToOutput(gphOut& out, const gphImagePlacement_t& placement, const resampJob_t& job, const gphBitmap& source) {
    const cmnMatrix_t& m = placement.transform;
    const gphPlaneFormat_t& format = job.format;
    const cmnRect_t &rect = placement.source, &clip = placement.clip;
    const int32_t top = placement.borders.top;
    // The module subtracts the bitmap's origin again, so this address need not lie within the bitmap.
    const uintptr_t first = reinterpret_cast<uintptr_t>(job.source.bits) + uintptr_t(rect.top * job.source.stride) +
                            uint64_t(rect.left) * format.bits() / 8;
    const RunTable_t runs(job.spans, placement.area().width());
    // The rows handed over begin below the top border, but the table still holds the border's row.
    // That row is empty and has a single entry, so the entries of the first drawn row start at
    // rowEnds.front(), which is 1. This counts on a top border of at most one row.
    return out.extCall({m.m11, m.m12, m.m21, m.m22},
                       {format.bits(), format.channels, format.bitsPerChannel(), source.format().colorSpace,
                        uint32_t(resampSampleKindOf(format))},
                       {reinterpret_cast<uint8_t*>(first), source.origin().x, source.origin().y,
                        uint32_t(job.source.stride), rect.width(), rect.height(), rect.width(), rect.height()},
                       {job.target.row(top), job.targetOrigin.x, clip.top, uint32_t(job.target.stride), clip.width(),
                        clip.height(), cmnRound(placement.boundsF.width()), cmnRound(placement.boundsF.height())},
                       {runs.rowEnds.data() + top, runs.entries.data(), top ? runs.rowEnds.front() : 0});
}

// Grows the spans by the margins, and repeats the pixels at their edges to match.
class SpanPadder {
public:
    SpanPadder(gphBitmap& bitmap, Spans& spans) : spans_(spans), width_(int32_t(bitmap.width())) {
        for (uint32_t i = 0; i < bitmap.format().planeCount; ++i) {
            // A uniform plane has the same value at the edge as beyond it, so there is nothing to
            // repeat.
            if (!bitmap.plane(i).isUniform()) {
                planes_.push_back(bitmap.plane(i).surface(bitmap.format().planes[i]));
            }
        }
    }

    // Every row grows, not only the outermost: a shallow edge needs its margin above or below it all along.
    void pad(gphImageMargins_t margins) {
        const auto rows = int32_t(spans_.size());
        for (int32_t y = 0; y < rows; ++y) {
            padRow(y, margins);
        }
        // Rows borrow from a copy, because spans_ changes during the loop: a row that had just
        // grown would pass its growth on, and the bottom margin would run down the image instead
        // of adding one row. The copy is taken after padRow, so the side margins are lent as well.
        const Spans own = spans_;
        for (int32_t y = 1; y < rows; ++y) {
            if (margins.top) {
                borrow(y - 1, y, own[size_t(y)]);
            }
            if (margins.bottom) {
                borrow(y, y - 1, own[size_t(y - 1)]);
            }
        }
    }

private:
    void padRow(int32_t y, gphImageMargins_t margins) {
        resampSpan_t& span = spans_[size_t(y)];
        const auto repeat = [&](int32_t to, int32_t from) {
            for (const pixSurface_t& plane : planes_) {
                resampCopyPixel(plane.row(y), uint32_t(plane.bitsPerPixel), to, from);
            }
        };
        // The tests against 0 and width_ keep the repeated pixel inside the bitmap. With both
        // margins, a span of 3 to 7 becomes 2 to 8: column 2 repeats column 3, and column 7
        // repeats column 6.
        if (margins.left && !span.isEmpty() && span.start > 0) {
            repeat(span.start - 1, span.start);
            --span.start;
        }
        if (margins.right && !span.isEmpty() && span.end < width_) {
            repeat(span.end, span.end - 1);
            ++span.end;
        }
    }

    // Extends row `to` by what `offered`, a span of row `from`, has beyond it.
    void borrow(int32_t to, int32_t from, resampSpan_t offered) {
        resampSpan_t& span = spans_[size_t(to)];
        if (span.isEmpty()) {
            // An empty row begins as an empty span at the offered start, so the second stretch
            // below is then the whole offer.
            span = {offered.start, offered.start};
        }
        // A row can hold one span, so an offer that neither overlaps nor touches it is refused.
        // Joining them would mark the gap between as covered, though nothing was drawn there.
        if (offered.isEmpty() || offered.start > span.end || offered.end < span.start) {
            return;
        }
        // A span of 4 to 6 that is offered 3 to 9 copies columns 3 to 4 and 6 to 9. Copies land
        // outside the receiving span, so the pixels that this row lends in its turn are still the
        // ones it had after padRow.
        for (const resampSpan_t& extra : {resampSpan_t{offered.start, span.start}, {span.end, offered.end}}) {
            for (const pixSurface_t& plane : planes_) {
                if (!extra.isEmpty()) {
                    resampCopySpan(plane, extra, to, from);
                }
            }
        }
        span = {std::min(span.start, offered.start), std::max(span.end, offered.end)};
    }

    Spans& spans_;
    int32_t width_;
    std::vector<pixSurface_t> planes_;
};

}  // namespace

// The two rows of the matrix are the steps on the device for one source pixel along x and along y,
// so their lengths are the scales, however the image is turned. With m11 = 0.375 and m12 = 0.5 the
// scale is 0.625, and 100 columns take 62.5 pixels, rounded up to 63.
xpsImageGrid_t gphResampleGrid(const gphImagePlacement_t& placement) {
    using enum xpsImageAxis_t::Pick;
    const cmnMatrix_t& m = placement.transform;
    const cmnRect_t& source = placement.source;
    const auto shown = [](int32_t length, double x, double y) {
        return cmnSaturate<int32_t>(std::ceil(length * std::sqrt(x * x + y * y)));
    };
    return xpsImageGrid_t::Over(source, {shown(source.width(), m.m11, m.m12), shown(source.height(), m.m21, m.m22)},
                                Middle, Middle);
}

// The map is affine, so the corners of the area reach the extremes of the source positions and the
// pixels between need no test. The result is in the image's pixels and stays within
// placement.source.
cmnRect_t gphResampleNeeds(const gphImagePlacement_t& placement, const gphOut& out) {
    constexpr int64_t kTapReach = 2;
    // Nobody knows how far a module's own filter reaches.
    const int64_t margin = out.hasExtEntry() ? 32 : 0;
    const resampMap map(placement);
    const cmnRect_t area = placement.area(), &source = placement.source;
    cmnRect_t needed = cmnRect_t::empty();
    for (const int64_t y : {area.top - margin, area.bottom - 1 + margin}) {
        for (const int64_t x : {area.left - margin, area.right - 1 + margin}) {
            const auto [u, v] = map.at(x, y);
            // Positions are in 1/65536 of a source pixel, counted from the source rectangle. For u
            // = 0x28000, which is 2.5, the column is source.left + 2, and the reach of 2 asks for
            // columns source.left to source.left + 4. A corner that falls outside the source is
            // clamped to its nearest edge pixel.
            const int64_t column = source.left + std::clamp<int64_t>(u >> 16, 0, source.width() - 1);
            const int64_t row = source.top + std::clamp<int64_t>(v >> 16, 0, source.height() - 1);
            needed =
                needed.united(cmnRect_t{-kTapReach, -kTapReach, kTapReach + 1, kTapReach + 1}.translated(column, row));
        }
    }
    return needed.intersected(source);
}

// Gives clear pixels near visible ones the colour of the nearest of these, and leaves alpha alone.
// A filter that averages colour apart from alpha would otherwise mix hidden colours into the
// edges. Colour is read from visible pixels and written to clear ones, so a filled pixel does not
// feed the next, although the work is done in place. The source must have alpha, and colours that
// fill whole bytes.
void gphHideClearColors(gphBitmap& source) {
    const gphPlaneFormat_t& colorFormat = source.format().planes[0];
    const uint32_t alphaPlane = source.format().alphaPlane();
    const gphPlaneFormat_t& alphaFormat = source.format().planes[alphaPlane];
    const pixSurface_t color = source.plane(0).surface(colorFormat);
    const pixSurface_t alpha = source.plane(alphaPlane).surface(alphaFormat);
    // Alpha can be the last channel of a plane of colours.
    const auto alphaBits = int32_t(alphaFormat.bitsPerChannel());
    const int32_t alphaStart = alphaFormat.bitsPerPixel - alphaBits;
    // With 8 bits of alpha in a plane of 32 bits, 3 of the 4 bytes are copied, which spares the
    // alpha byte.
    const size_t colorBytes = size_t(alphaPlane == 0 ? alphaStart : colorFormat.bitsPerPixel) / 8;
    const auto width = int32_t(source.width()), height = int32_t(source.height());
    cmnSpend(cmnPrice::Byte, source.bounds().pixelCount());

    const auto isVisible = [&](int32_t x, int32_t y) {
        return x >= 0 && x < width && y >= 0 && y < height &&
               pixField(ptrdiff_t(x) * alpha.bitsPerPixel + alphaStart, alphaBits).load(alpha.row(y)) != 0;
    };
    // On the smallest square around the pixel that has one.
    const auto nearestVisible = [&](int32_t x, int32_t y) -> std::optional<pixPoint_t> {
        for (int32_t reach = 1; reach <= kGphClearReach; ++reach) {
            for (int32_t dy = -reach; dy <= reach; ++dy) {
                // The top and bottom rows of the square are walked in full and the rows between at
                // their two ends, since smaller squares have covered the inside. At a reach of 2
                // this makes 16 pixels. Among equals the upper row wins, then the left column.
                for (int32_t dx = -reach; dx <= reach; dx += std::abs(dy) == reach ? 1 : 2 * reach) {
                    if (isVisible(x + dx, y + dy)) {
                        return pixPoint_t{x + dx, y + dy};
                    }
                }
            }
        }
        return std::nullopt;
    };
    for (int32_t y = 0; y < height; ++y) {
        int32_t lastVisible = -2 * kGphClearReach;  // of the columns up to the reach, in the rows within it
        // The start left of the image lets the leading column, x + kGphClearReach, pass over the
        // first columns before pixel 0 is handled. As lastVisible keeps the rightmost visible
        // column, a pixel with none around it is dismissed by one comparison instead of a search.
        for (int32_t x = -kGphClearReach; x < width; ++x) {
            for (int32_t row = y - kGphClearReach; row <= y + kGphClearReach; ++row) {
                lastVisible = isVisible(x + kGphClearReach, row) ? x + kGphClearReach : lastVisible;
            }
            if (x < 0 || lastVisible < x - kGphClearReach || isVisible(x, y)) {
                continue;
            }
            if (const auto near = nearestVisible(x, y)) {
                const size_t stride = size_t(color.bitsPerPixel) / 8;
                std::memcpy(color.row(y) + size_t(x) * stride, color.row(near->y) + size_t(near->x) * stride,
                            colorBytes);
            }
        }
    }
}

void gphResample(const gphImagePlacement_t& placement, const gphBitmap& source, cfgResample method, gphOut& out,
                 xamlScanner& scanner, gphBitmap& target, gphBitmap& coverage) {
    Spans spans = scanOutline(placement, scanner);
    const cmnRect_t &rect = placement.source, area = placement.area();
    // The bitmap may hold just a part of the source rectangle. With the rectangle at 40 and the
    // bitmap at 50, the offset is -10 and the readable part begins at 10.
    resampJob_t job{.map = resampMap(placement),
                    .sourceOffset = {rect.left - source.origin().x, rect.top - source.origin().y},
                    .readable = rect.intersected(source.bounds()).translated(-rect.left, -rect.top),
                    .targetOrigin = {area.left, area.top},
                    .spans = spans};
    for (uint32_t i = 0; i < target.format().planeCount; ++i) {
        const gphPlane_t* plane = gphPlaneToDraw(source, target, i);
        if (!plane) {
            continue;
        }
        job.format = target.format().planes[i];
        job.source = plane->rows();
        job.target = target.plane(i).rows();
        // Colour conversion and halftoning go over the uncovered pixels too.
        std::memset(job.target.bits, job.format.has(gphPlaneFormatFlag::EraseOnes) ? 0xFF : 0,
                    size_t(job.target.stride) * spans.size());
        // The module is asked for each plane anew, so it may take one and leave another to
        // resampPlane.
        if (!out.hasExtEntry() || !offerToOutput(out, placement, job, source)) {
            resampPlane(job, method);
        }
    }
    SpanPadder(target, spans).pad(placement.margins);

    const pixSurface_t mask = coverage.beginDrawing();
    for (int32_t y = 0; y < std::ssize(spans); ++y) {
        planeFillBits(mask, {spans[size_t(y)].start, y, spans[size_t(y)].end, y + 1}, true);
    }
}
