// Steps from one outline to another. Each replaces the contents of `result`, which is not the source.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "font/engine/tvlGlyph.h"

// Turns curves into lines that stay within a fraction of `pixel`, the size of a pixel in outline units. Throws
// tvlFailure rather than produce more lines than any glyph could keep.
void tvlFlatten(const tvlOutline_t& source, int32_t pixel, tvlOutline_t& result);

// Moves the edges that face along `vector` outwards by it, and joins them to the rest. The source is flat; the
// result overlaps itself.
void tvlEmbolden(const tvlOutline_t& source, tvlPoint_t vector, bool mirrored, tvlOutline_t& result);

// Promotes quadratics to cubics.
void tvlToCubics(const tvlOutline_t& source, tvlOutline_t& result);

// Positive for a flat contour that runs counter-clockwise.
double tvlAreaOf(std::span<const tvlPoint_t> contour);

// For each contour of a flat outline, whether its ink is on the other side than its header says.
std::vector<bool> tvlFindWrongWay(const tvlOutline_t& outline, bool mirrored);

// Calls `visit(segment, points)` for the segments of a contour after its move; points[0] is where each starts.
template <class Visit>
void tvlForEachSegment(const tvlOutline_t& outline, const tvlContourHeader_t& contour, Visit visit) {
    const tvlPoint_t* points = outline.pointsOf(contour).data();
    for (const tvlSegment segment : outline.segmentsOf(contour).subspan(1)) {
        visit(segment, points);
        points += tvlPointCount(segment);
    }
}
