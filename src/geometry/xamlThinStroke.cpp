/*
 * Draws thin strokes by working out which pixels each line covers, row by row or column by column.
 * forStrokedEdges hands out edges and dots one at a time, drawHairline or ThinLines turns each
 * into ranges of pixels, and Canvas::fill cuts these to the window before it covers the mask.
 * Positions are counted from the line's own start and not from the window's, so neighbouring
 * windows fit together. Canvas::pay has to follow each line, since fill only gathers the cost.
 * xamlThinStrokeReach visits the same edges without drawing, to find the part of the window that
 * they can touch.
 */
#include "geometry/xamlThinStroke.h"

#include <utility>

#include "common/cmnWorkMeter.h"
#include "geometry/xamlVectorMath.h"

namespace {

// Calls visit(from, to) for each stroked edge that has a length, and for each dot, whose ends are the same; for none
// when a coordinate is not finite.
template <class Visit>
void forStrokedEdges(const xamlGeomView_t& geometry, const xamlThinPen_t& pen, Visit visit) {
    cmnSpend(cmnPrice::Line, geometry.points.size());
    if (!std::ranges::all_of(geometry.points, xamlIsFinite)) {
        return;
    }
    const auto edge = [&](cmnPoint_t from, cmnPoint_t to) {
        if (!from.equals(to)) {
            visit(from, to);
        }
    };
    for (const xamlGeomFigure_t& figure : geometry.figures) {
        const auto segments = geometry.segmentsOf(figure);
        const auto points = geometry.pointsOf(figure);
        if (points.empty()) {
            continue;
        }
        if (xamlIsDot(points)) {
            if ((pen.hasCaps || figure.isClosed()) && std::ranges::any_of(segments, &xamlGeomSegment_t::isStroked)) {
                visit(points[0], points[0]);
            }
            continue;
        }
        for (const xamlGeomSegment_t& segment : segments) {
            const auto ends = geometry.pointsOf(segment);
            for (size_t i = 1; i < ends.size() && segment.isStroked(); ++i) {
                edge(ends[i - 1], ends[i]);
            }
        }
        // The closing edge has no segment of its own, so it is drawn whatever the segments say.
        if (figure.isClosed()) {
            edge(points.back(), points.front());
        }
    }
}

// The pixel that a coordinate rounds to, with room to reckon beyond the 32-bit range.
int64_t pixelOf(double value) { return cmnRoundEdge(value); }

// A half-open range of pixels along one axis.
struct Range {
    int64_t from, to;

    // Ranges that do not meet can come out reversed: {0, 3} within {5, 9} is {5, 3}. isEmpty and
    // the loops, which test with <, take that as nothing.
    Range within(Range other) const { return {std::max(from, other.from), std::min(to, other.to)}; }
    bool isEmpty() const { return from >= to; }
};

// The pixels from one coordinate to another, both included.
Range pixelsBetween(double a, double b) { return {pixelOf(std::min(a, b)), pixelOf(std::max(a, b)) + 1}; }

struct Canvas {
    Range columns, rows;
    xamlMaskRows_t mask;
    uint64_t unpaidRows = 0, unpaidPixels = 0;

    Canvas(const cmnRect_t& window, const xamlMaskRows_t& bits)
        : columns{window.left, window.right}, rows{window.top, window.bottom}, mask(bits) {}

    void fill(Range x, Range y) {
        x = x.within(columns);
        y = y.within(rows);
        // A call is charged for one row at least, even when all of it lies outside the window. The
        // maximum is taken on signed values, as a reversed range would otherwise wrap to a huge
        // count.
        unpaidRows += uint64_t(std::max<int64_t>(y.to - y.from, 1));
        if (x.isEmpty()) {
            return;
        }
        for (int64_t row = y.from; row < y.to; ++row) {
            mask.cover(int32_t(row), int32_t(x.from), int32_t(x.to));
            unpaidPixels += uint64_t(x.to - x.from);
        }
    }

    // After each line.
    void pay() {
        if (unpaidRows != 0) {
            cmnSpend(cmnPrice::Row, std::exchange(unpaidRows, 0));
            cmnSpend(cmnPrice::Mask, std::exchange(unpaidPixels, 0));
        }
    }
};

// Bresenham's line in its run-length slice form. With `major` steps along the longer axis and `minor` along the
// shorter, the first run is half a slice plus one and run j ends ceil(major j / minor) further on. In that closed form
// any row can be drawn without walking the rows before it.
void drawHairline(Canvas& canvas, cmnPoint_t upper, cmnPoint_t lower) {
    const int64_t x0 = pixelOf(upper.x), y0 = pixelOf(upper.y), x1 = pixelOf(lower.x), y1 = pixelOf(lower.y);
    // Callers pass the upper end first, so y1 - y0 is not negative and survives the cast.
    const auto dx = uint64_t(std::abs(x1 - x0)), dy = uint64_t(y1 - y0);
    if (dx == 0 || dy == 0) {
        canvas.fill(pixelsBetween(upper.x, lower.x), {y0, y1 + 1});
        return;
    }
    // For 10 steps across and 3 down, firstRun is 10 / 3 / 2 + 1 = 2 and the runs end at 2, 6, 9
    // and 11, the last one cut from 12 by the limit of major + 1. runAt is the inverse: steps 2 to
    // 5 give run 1, step 6 gives run 2.
    const uint64_t major = std::max(dx, dy), minor = std::min(dx, dy), firstRun = major / minor / 2 + 1;
    const auto runEnd = [=](uint64_t run) { return std::min(firstRun + (major * run + minor - 1) / minor, major + 1); };
    const auto runAt = [=](uint64_t step) { return step < firstRun ? 0 : (step - firstRun) * minor / major + 1; };

    const Range rows = canvas.rows.within({y0, y1 + 1});
    for (int64_t y = rows.from; y < rows.to; ++y) {
        const auto row = uint64_t(y - y0);
        const auto from = int64_t(dx <= dy ? runAt(row) : row == 0 ? 0 : runEnd(row - 1));
        const auto to = dx <= dy ? from + 1 : int64_t(runEnd(row));
        // A line to the left mirrors the steps about x0: from 20, steps 2 to 5 become pixels 15 to
        // 18.
        canvas.fill(x1 > x0 ? Range{x0 + from, x0 + to} : Range{x0 - to + 1, x0 - from + 1}, {y, y + 1});
    }
}

// The pen in pixels of each axis.
struct PenSize {
    double x, y;

    // A resolution of zero counts as 1, which keeps the divisor from being zero. The x axis grows
    // by the whole part of the ratio, the y axis by the nearest whole number: 800 by 300 doubles
    // x, 300 by 800 triples y.
    explicit PenSize(const xamlThinPen_t& pen) {
        const float ratio = float(std::max(pen.resolutionX, 1u)) / float(std::max(pen.resolutionY, 1u));
        x = double(pen.width) * (ratio > 1 ? cmnFloor(ratio) : 1);
        y = double(pen.width) * (ratio < 1 ? cmnRound(1 / ratio) : 1);
    }
};

class ThinLines {
public:
    ThinLines(Canvas& canvas, const xamlThinPen_t& pen) : canvas_(canvas), pen_(pen) {}

    void draw(cmnPoint_t a, cmnPoint_t b) const {
        const double dx = std::fabs(double(b.x) - a.x), dy = std::fabs(double(b.y) - a.y);
        if (dx == 0 && dy == 0) {
            canvas_.fill(centred(a.x, pen_.x), centred(a.y, pen_.y));
        } else if (dx >= dy) {
            drawShallow(a.y <= b.y ? a : b, a.y <= b.y ? b : a, dx, dy);
        } else {
            drawSteep(a.x <= b.x ? a : b, a.x <= b.x ? b : a, dx, dy);
        }
    }

private:
    // How long the pen's cut along the longer axis is, with the line's direction rounded to one of eight.
    double chord(double dx, double dy) const {
        constexpr double kTanEighthTurn = 0.41421357, kDiagonal = 0.70710677;
        const double minor = std::min(dx, dy), alongX = pen_.y * dx / minor, alongY = pen_.x * dy / minor;
        if (dy <= dx * kTanEighthTurn) {
            return alongX;
        }
        return dx < dy * kTanEighthTurn ? alongY : (alongX + alongY) * kDiagonal;
    }

    static Range centred(double centre, double width) {
        // Only the first edge is rounded, so the line keeps its thickness wherever it lies.
        const int64_t from = pixelOf(centre - width / 2);
        return {from, from + int64_t(width)};
    }

    void drawShallow(cmnPoint_t top, cmnPoint_t bottom, double dx, double dy) const {
        const Range columns = pixelsBetween(top.x, bottom.x), rows = pixelsBetween(top.y, bottom.y);
        if (dy < FLT_EPSILON || rows.to - rows.from == 1) {
            canvas_.fill(columns, centred(top.x <= bottom.x ? top.y : bottom.y, pen_.y));
            return;
        }
        const double length = chord(dx, dy), slope = (double(bottom.x) - top.x) / dy;
        const Range visible = rows.within(canvas_.rows);
        for (int64_t y = visible.from; y < visible.to; ++y) {
            // From (0, 0) to (30, 10) with a chord of 12, row 5 has its centre at 15, so start is
            // floor(9.5) = 9 and columns 9 to 21 are filled. The cut to the line's own columns
            // keeps the chord from running past the ends.
            const double start = std::floor(top.x + double(y - rows.from) * slope - length / 2 + 0.5);
            canvas_.fill(columns.within({cmnFloor(start), int64_t(cmnFloor(start + length)) + 1}), {y, y + 1});
        }
    }

    void drawSteep(cmnPoint_t left, cmnPoint_t right, double dx, double dy) const {
        const Range columns = pixelsBetween(left.x, right.x), rows = pixelsBetween(left.y, right.y);
        if (dx < FLT_EPSILON || columns.to - columns.from == 1) {
            canvas_.fill(centred(left.y <= right.y ? left.x : right.x, pen_.x), rows);
            return;
        }
        // The loop below goes by columns, so without this test a line above or below the window
        // would still be charged for each visible column.
        if (rows.within(canvas_.rows).isEmpty()) {
            return;
        }
        const double length = chord(dx, dy), slope = (double(right.y) - left.y) / dx;
        const Range visible = columns.within(canvas_.columns);
        for (int64_t x = visible.from; x < visible.to; ++x) {
            const double start = std::floor(left.y + double(x - columns.from) * slope - length / 2 + 0.5);
            canvas_.fill({x, x + 1}, rows.within({cmnFloor(start), pixelOf(start + length + 1)}));
        }
    }

    Canvas& canvas_;
    PenSize pen_;
};

}  // namespace

cmnRect_t xamlThinStrokeReach(const xamlGeomView_t& geometry, const xamlThinPen_t& pen, const cmnRect_t& window) {
    // Many edges soon fill their box between them.
    constexpr size_t kFewPoints = 64;
    if (geometry.points.size() > kFewPoints) {
        return window;
    }
    const PenSize size(pen);
    const double margin = 2 * std::max(size.x, size.y) + 2, top = window.top - margin, bottom = window.bottom + margin;
    cmnRect_t reach = cmnRect_t::empty();
    forStrokedEdges(geometry, pen, [&](cmnPoint_t a, cmnPoint_t b) {
        if (a.y > b.y) {
            std::swap(a, b);
        }
        if (b.y < top || a.y > bottom) {
            return;
        }
        // Called only when the edge crosses top or bottom, so b.y - a.y is not zero. From (0, 0)
        // to (1000, 1000) with a pen of 1 and a window from row 100 to 110, margin is 4 and x runs
        // from 96 to 114 before it is widened.
        const auto xAt = [&](double y) { return a.x + (y - a.y) * (double(b.x) - a.x) / (double(b.y) - a.y); };
        const double first = a.y < top ? xAt(top) : a.x, last = b.y > bottom ? xAt(bottom) : b.x;
        reach = reach.united({cmnFloor(std::min(first, last) - margin), cmnFloor(a.y - margin),
                              cmnCeil(std::max(first, last) + margin), cmnCeil(b.y + margin)});
    });
    return reach.intersected(window);
}

void xamlStrokeHairline(const xamlGeomView_t& geometry, const xamlThinPen_t& pen, const cmnRect_t& window,
                        const xamlMaskRows_t& mask) {
    // Of the pen only hasCaps counts here, when forStrokedEdges decides on dots.
    Canvas canvas(window, mask);
    forStrokedEdges(geometry, pen, [&](cmnPoint_t a, cmnPoint_t b) {
        drawHairline(canvas, a.y <= b.y ? a : b, a.y <= b.y ? b : a);
        canvas.pay();
    });
}

void xamlStrokeThin(const xamlGeomView_t& geometry, const xamlThinPen_t& pen, const cmnRect_t& window,
                    const xamlMaskRows_t& mask) {
    Canvas canvas(window, mask);
    const ThinLines lines(canvas, pen);
    forStrokedEdges(geometry, pen, [&](cmnPoint_t a, cmnPoint_t b) {
        lines.draw(a, b);
        canvas.pay();
    });
}
