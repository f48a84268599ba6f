/*
 * Replaces the arcs and Bezier curves of a geometry with polylines fine enough for a given device.
 * xamlFlattenCurves walks the figures and hands their segments to a SegmentWriter, which has the
 * flattener fill scratch.polyline with one curve at a time and appends that to scratch.output.
 * Arcs are halved by angle from their centre form, cubics by midpoints, and quadratics that bend
 * are first raised to cubics. Pieces that cannot be seen are not halved further. For strokes,
 * extra points near the ends keep the outer edges on the curve's tangents.
 */
#include "geometry/xamlFlattener.h"

#include <array>

#include "geometry/xamlGeomScratch.h"
#include "geometry/xamlVectorMath.h"

namespace {

// Each level quarters the deviation, so this many serve a curve of a billion pixels.
constexpr int kMaxDepth = 16;
// An ellipse with one radius this many times the other is a needle.
constexpr double kNeedleRatio = 1000;
constexpr double kFullTurn = 2 * std::numbers::pi;

using Cubic = std::array<cmnPoint_t, 4>;

// At least four times the distance of the curve from its chord.
inline float flatness(const Cubic& q) {
    // Three times the offset of each control point from the chord's points at one third and two
    // thirds. The curve leaves the chord by t(1-t)((1-t)a + tb), and t(1-t) is at most a quarter,
    // hence the factor of four.
    const cmnPoint_t a = q[0] * 2 + q[3] - q[1] * 3, b = q[3] * 2 + q[0] - q[2] * 3;
    return std::max(std::fabs(a.x), std::fabs(b.x)) + std::max(std::fabs(a.y), std::fabs(b.y));
}

bool isStraight(const cmnPoint_t* p) {
    const auto isAnEnd = [p](cmnPoint_t control) { return control.equals(p[0]) || control.equals(p[3]); };
    if (isAnEnd(p[1]) && isAnEnd(p[2])) {
        return true;
    }
    // The directions must agree, not just the lines: a control point that overshoots an end makes
    // the curve double back, and the chord alone would lose that part.
    const cmnPoint_t middle = xamlDirection(p[1], p[2]);
    return middle.equals(xamlDirection(p[0], p[1])) && middle.equals(xamlDirection(p[2], p[3]));
}

// Appends the curves of one segment to the open figure, one polyline segment each.
class SegmentWriter {
public:
    SegmentWriter(const xamlGeomDevice_t& device, float halfWidth, bool doublePoints, xamlGeomScratch& scratch)
        : flattener_(device, halfWidth, scratch.polyline), doublePoints_(doublePoints), scratch_(scratch) {}

    void write(const xamlGeomSegment_t& segment, std::span<const cmnPoint_t> points) {
        if (segment.kind == xamlSegmentKind::PolyLine) {
            append(points, segment.flags, false);
        } else if (segment.isArc()) {
            const bool tangents = flattener_.flattenArc(segment, points.data());
            append(scratch_.polyline, curveFlags(segment, xamlGeomSegment_t::kFromArc, tangents), false);
        } else {
            const size_t degree = xamlPointsPerPiece(segment.kind);
            // Neighbouring pieces share a point, so the step is one less than a piece's point
            // count: seven points hold two cubics, 0 to 3 and 3 to 6. Points left over that make
            // no whole piece are dropped.
            for (; points.size() > degree; points = points.subspan(degree)) {
                const bool tangents = flattener_.flattenBezier(segment.kind, points.data());
                append(scratch_.polyline, curveFlags(segment, xamlGeomSegment_t::kFromBezier, tangents), doublePoints_);
            }
        }
    }

private:
    static uint8_t curveFlags(const xamlGeomSegment_t& segment, xamlGeomSegment_t::Flag origin, bool tangents) {
        return uint8_t(segment.flags | origin | (tangents ? xamlGeomSegment_t::kTangents : 0));
    }

    void append(std::span<const cmnPoint_t> polyline, uint8_t flags, bool doubled) {
        xamlPathGen& out = scratch_.output;
        scratch_.addPoints(polyline.size());
        // Curves with too few points leave nothing, so the figure starts where its first polyline does.
        if (out.figures.back().segmentCount == 0) {
            // Replaces the placeholder start that xamlFlattenCurves gave the figure. Later
            // polylines begin where the figure already ends, so their first point is skipped
            // below.
            out.points.back() = polyline.front();
        }
        xamlGeomSegment_t& segment = out.newSegment(xamlSegmentKind::PolyLine, flags);
        if (doubled) {
            // Gives each edge a pair of points of its own: after P0, the polyline P0 P1 P2 P3 adds
            // P1 P1 P2 P2 P3. It needs at least two points, which flattenBezier delivers even for
            // a straight curve.
            for (const cmnPoint_t& point : polyline.subspan(1, polyline.size() - 2)) {
                out.points.insert(out.points.end(), 2, point);
            }
            out.points.push_back(polyline.back());
        } else {
            out.points.insert(out.points.end(), polyline.begin() + 1, polyline.end());
        }
        segment.count = uint32_t(out.points.size() - segment.firstPoint);
    }

    xamlFlattener flattener_;
    bool doublePoints_;
    xamlGeomScratch& scratch_;
};

// A full ellipse has to be written as two arcs, and is meant to be closed even when it does not say so.
bool isEllipse(const xamlGeomView_t& geometry, const xamlGeomFigure_t& figure) {
    const auto arcs = geometry.segmentsOf(figure);
    if (arcs.size() != 2 || !arcs[0].isArc() || !arcs[1].isArc() || arcs[0].rotation() != arcs[1].rotation() ||
        arcs[0].has(xamlGeomSegment_t::kClockwise) != arcs[1].has(xamlGeomSegment_t::kClockwise)) {
        return false;
    }
    const cmnPoint_t* p = geometry.pointsOf(arcs[0]).data();
    const cmnPoint_t* q = geometry.pointsOf(arcs[1]).data();
    if (!q[2].equals(p[0]) || !q[1].equals(p[1]) || xamlArcIsStraight(p)) {
        return false;
    }
    // Equal radii and shared ends are not enough. Two small arcs of radius 5 over a chord of 6
    // form a lens, with centres 4 units to either side of the chord; only arcs around one centre
    // complete each other. Comparing as floats ignores the last digits of the double arithmetic.
    const xamlArcCenter_t a = xamlArcCenter(arcs[0], p), b = xamlArcCenter(arcs[1], q);
    return cmnPoint_t{float(a.cx), float(a.cy)}.equals({float(b.cx), float(b.cy)}) &&
           cmnPoint_t{float(a.rx), float(a.ry)}.equals({float(b.rx), float(b.ry)});
}

}  // namespace

std::optional<cmnRectF_t> xamlGeomDevice_t::visibleBox(float reach) const {
    if (!area || area->isEmpty()) {
        return std::nullopt;
    }
    // A matrix that cannot be inverted gives no box, and without a box isHidden drops nothing.
    const cmnMatrix_t inverse = toDevice.invert();
    if (!inverse.isFinite()) {
        return std::nullopt;
    }
    const auto margin = float(std::max(area->widthOuter(), area->heightOuter()));
    // The margin is in device pixels and goes on before the mapping; the reach is in geometry
    // units and goes on after it.
    const cmnRectF_t box = xamlGrown(inverse.transformRect(xamlGrown(*area, margin)), reach);
    return box.isEmpty() ? std::nullopt : std::optional(box);
}

bool xamlArcIsStraight(const xamlGeomPoint_t* points) {
    return points[1].x == 0 || points[1].y == 0 || points[0].equals(points[2]);
}

// Call this only when xamlArcIsStraight says no: a zero radius or a zero chord would be divided by
// below. points[1] holds the two radii, not a position.
xamlArcCenter_t xamlArcCenter(const xamlGeomSegment_t& arc, const xamlGeomPoint_t* points) {
    const cmnPoint_t start = points[0], size = points[1], end = points[2];
    xamlArcCenter_t out{};
    // A circle looks the same however it is turned, so its rotation is dropped.
    out.rotation = size.x == size.y ? 0 : std::fmod(double(arc.rotation()), 360) * kRadiansPerDegree;
    const double cos = std::cos(out.rotation), sin = std::sin(out.rotation);

    // (x, y) is half the chord, in the frame in which the ellipse is the unit circle.
    const double dx = (double(start.x) - end.x) / 2, dy = (double(start.y) - end.y) / 2;
    double x = (cos * dx + sin * dy) / size.x, y = (cos * dy - sin * dx) / size.y;
    const double span = x * x + y * y;
    // A half chord longer than the unit radius cannot be spanned, so both radii grow by the same
    // factor. Radii of 3 over a chord of 10 give a span of 25/9 and a growth of 5/3, so they
    // become 5 and the centre falls on the chord's midpoint.
    const double growth = span > 1 ? std::sqrt(span) : 1;
    x /= growth;
    y /= growth;
    out.rx = size.x * growth;
    out.ry = size.y * growth;

    const bool clockwise = arc.has(xamlGeomSegment_t::kClockwise);
    // The centre's distance from the chord, in half chords; the sign picks the side. For radius 5
    // from (0,0) to (6,0) the span is 0.36 and k is 4/3. The small clockwise arc keeps k positive
    // and gets its centre at (3,4).
    double k = span < 1 ? std::sqrt((1 - span) / span) : 0;
    if (arc.has(xamlGeomSegment_t::kLargeArc) == clockwise) {
        k = -k;
    }
    const double cx = k * y, cy = -k * x;
    out.cx = cos * cx * out.rx - sin * cy * out.ry + (double(start.x) + end.x) / 2;
    out.cy = sin * cx * out.rx + cos * cy * out.ry + (double(start.y) + end.y) / 2;

    // The sweep comes from the chord's length, which stays exact where the two end angles are too close to tell apart.
    const double smallSweep = 2 * std::asin(std::sqrt(std::min(span, 1.0)));
    // With a half chord of 0.6 the small sweep is about 73.7 degrees and the large one 286.3.
    const double sweep = arc.has(xamlGeomSegment_t::kLargeArc) ? kFullTurn - smallSweep : smallSweep;
    out.startAngle = std::atan2(y - cy, x - cx);
    // Not wrapped into a single turn: the end lies above the start exactly for clockwise arcs, and
    // tangentAt reads the direction of travel from that.
    out.endAngle = out.startAngle + (clockwise ? sweep : -sweep);
    return out;
}

// Each inner control point lies two thirds of the way from its end to the quadratic's: (0,0),
// (3,3), (6,0) gives (2,2) and (4,2). The arrays must not overlap, as cubic[1] is written before
// quadratic[1] is last read.
void xamlQuadToCubic(const xamlGeomPoint_t quadratic[3], xamlGeomPoint_t cubic[4]) {
    constexpr float kTwoThirds = 2.0f / 3;
    cubic[0] = quadratic[0];
    cubic[1] = quadratic[0] + (quadratic[1] - quadratic[0]) * kTwoThirds;
    cubic[2] = quadratic[2] + (quadratic[1] - quadratic[2]) * kTwoThirds;
    cubic[3] = quadratic[2];
}

xamlFlattener::xamlFlattener(const xamlGeomDevice_t& device, float halfWidth, std::vector<xamlGeomPoint_t>& out)
    : scale_(device.scale),
      steps_(float(device.steps)),
      halfWidth_(halfWidth),
      visible_(device.visibleBox(halfWidth)),
      out_(out) {}

// Whether the hull of the four points lies outside all that can be seen.
bool xamlFlattener::isHidden(const cmnPoint_t& a, const cmnPoint_t& b, const cmnPoint_t& c, const cmnPoint_t& d) const {
    if (!visible_) {
        return false;
    }
    const cmnRectF_t& box = *visible_;
    if (a.x >= box.left && a.x <= box.right && a.y >= box.top && a.y <= box.bottom) {
        return false;
    }
    // All four points must lie beyond the same side. A hull that merely passes a corner of the box
    // counts as visible, which costs some points but loses no detail.
    return std::max({a.x, b.x, c.x, d.x}) < box.left || std::min({a.x, b.x, c.x, d.x}) > box.right ||
           std::max({a.y, b.y, c.y, d.y}) < box.top || std::min({a.y, b.y, c.y, d.y}) > box.bottom;
}

// The recursion over one arc. A stop pairs a point with its angle, so the ends keep the exact
// points given while those between come from the centre form.
struct xamlFlattener::ArcWalk {
    struct Stop {
        cmnPoint_t point;
        double angle;
    };

    xamlFlattener& owner;
    xamlArcCenter_t arc;
    // These read arc, which therefore has to stay declared above them.
    double cos = std::cos(arc.rotation), sin = std::sin(arc.rotation);
    double tolerance = 0;
    double fine = 0;  // for the whole arc and for the piece that gives a stroke its first direction

    Stop between(const Stop& from, const Stop& to) const {
        const double angle = (from.angle + to.angle) / 2;
        const double x = std::cos(angle) * arc.rx, y = std::sin(angle) * arc.ry;
        return {{float(arc.cx + x * cos - y * sin), float(arc.cy + x * sin + y * cos)}, angle};
    }

    // The direction of travel.
    cmnPoint_t tangentAt(double angle) const {
        const double x = -std::sin(angle) * arc.rx, y = std::cos(angle) * arc.ry;
        // Turning by the rotation keeps lengths, so dividing by the length beforehand is enough
        // for a unit vector.
        const double factor = (arc.endAngle > arc.startAngle ? 1 : -1) / std::hypot(x, y);
        return {float((x * cos - y * sin) * factor), float((x * sin + y * cos) * factor)};
    }

    static cmnPoint_t bulge(const Stop& from, const Stop& middle, const Stop& to) {
        return middle.point - cmnPoint_t::midpoint(from.point, to.point);
    }

    // Appends the piece without its end point.
    void subdivide(const Stop& from, const Stop& to, int depth) const {
        const Stop middle = between(from, to);
        const cmnPoint_t offset = bulge(from, middle, to);
        // Besides the tolerance, the depth, the smallest angle and a bulge that is not finite end
        // the recursion. The finer tolerance applies while fewer than two points are out.
        const double sweep = std::fabs(to.angle - from.angle);
        // Up to a half turn, a piece stays within its chord moved by the bulge.
        const bool split =
            depth < kMaxDepth && sweep >= 2 * FLT_EPSILON && xamlIsFinite(offset) &&
            xamlStep_t({}, offset).length > (owner.out_.size() < 2 ? fine : tolerance) &&
            !(sweep < std::numbers::pi && owner.isHidden(from.point, to.point, from.point + offset, to.point + offset));
        if (split) {
            subdivide(from, middle, depth + 1);
            subdivide(middle, to, depth + 1);
        } else {
            owner.out_.push_back(from.point);
        }
    }
};

bool xamlFlattener::flattenArc(const xamlGeomSegment_t& segment, const xamlGeomPoint_t* points) {
    if (xamlArcIsStraight(points)) {
        out_ = {points[0], points[2]};
        return false;
    }
    // The walk chooses its tolerance by the number of points in out_, so leftovers of the previous
    // curve must go first.
    out_.clear();
    ArcWalk walk{*this, xamlArcCenter(segment, points)};
    const xamlArcCenter_t& arc = walk.arc;
    const ArcWalk::Stop start{points[0], arc.startAngle}, end{points[2], arc.endAngle};

    // However small the arc, it is halved at least once; but a needle of an ellipse would be cut endlessly.
    walk.tolerance = steps_ * 0.25 / scale_;
    if (arc.rx <= kNeedleRatio * arc.ry && arc.ry <= kNeedleRatio * arc.rx) {
        const double sag = xamlStep_t({}, ArcWalk::bulge(start, walk.between(start, end), end)).length;
        // Half the whole arc's bulge is a limit the whole arc exceeds, so the first test asks for
        // a split. Hidden arcs of less than a half turn still stay whole.
        walk.tolerance = std::min(walk.tolerance, sag / 2);
    }
    const bool stroked = halfWidth_ != 0;
    walk.fine = stroked ? walk.tolerance / 4 : walk.tolerance;
    walk.subdivide(start, end, 0);
    out_.push_back(end.point);
    if (!stroked) {
        return false;
    }

    // One device pixel along the tangent, but never past the next corner, where the stroke would have to turn back.
    const auto reach = [this](cmnPoint_t a, cmnPoint_t b) {
        return std::min(1 / scale_, cmnPoint_t::distance(a, b) / 2);
    };
    out_.insert(out_.begin() + 1, start.point + walk.tangentAt(arc.startAngle) * reach(out_[0], out_[1]));
    // If the arc came out as a single edge, the point before the end is now the tangent point just
    // inserted, so this step takes at most half of what is left.
    out_.insert(out_.end() - 1, end.point - walk.tangentAt(arc.endAngle) * reach(out_.end()[-2], end.point));
    return true;
}

bool xamlFlattener::flattenBezier(xamlSegmentKind kind, const xamlGeomPoint_t* p) {
    if (kind == xamlSegmentKind::PolyBezier) {
        return flattenCubic(p);
    }
    if (p[1].equals(p[0]) || p[1].equals(p[2]) || xamlDirection(p[0], p[1]).equals(xamlDirection(p[1], p[2]))) {
        out_ = {p[0], p[2]};
        return false;
    }
    if (p[2].equals(p[0])) {
        // The curve runs out and back along one line and turns at t = 1/2, halfway to the control
        // point: with ends at 0 and the control at 8, it turns at 4. Both edges already follow the
        // tangents.
        out_ = {p[0], cmnPoint_t::midpoint(p[0], p[1]), p[2]};
        return false;
    }
    Cubic cubic;
    xamlQuadToCubic(p, cubic.data());
    return flattenCubic(cubic.data());
}

bool xamlFlattener::flattenCubic(const xamlGeomPoint_t* p) {
    if (isStraight(p)) {
        out_ = {p[0], p[3]};
        return false;
    }
    subdivideCubic(p);
    if (halfWidth_ == 0) {
        return false;
    }

    // A control point lying on its end gives no direction, so the next one is used. isStraight has
    // already ruled out both control points lying on ends, so that one differs.
    if (const auto point = tangentPoint(p[0], out_[1], xamlDirection(p[0], p[1].equals(p[0]) ? p[2] : p[1]))) {
        out_.insert(out_.begin() + 1, *point);
    }
    if (const auto point = tangentPoint(p[3], out_.end()[-2], xamlDirection(p[3], p[2].equals(p[3]) ? p[1] : p[2]))) {
        out_.insert(out_.end() - 1, *point);
    }
    return true;
}

void xamlFlattener::subdivideCubic(const xamlGeomPoint_t* p) {
    struct Piece {
        Cubic curve;
        int depth;
    };
    Piece piece{{p[0], p[1], p[2], p[3]}, 0};
    // Each entry lies one or more levels deeper than the one below it, and no piece goes deeper
    // than kMaxDepth, so the array cannot overflow.
    std::array<Piece, kMaxDepth> waiting;  // second halves, the one nearest the start on top
    size_t waitingCount = 0;
    // In flatness units, so 1.5 keeps the deviation within 0.375 pixels. With 4 steps the limit is
    // 6, but a curve of error 8 gets 4 and is still split; one of error 1 stays a chord.
    const float tolerance = std::max(1.5f, std::min(steps_ * 1.5f, flatness(piece.curve) * scale_ * 0.5f));

    out_.clear();
    for (;;) {
        const auto [q0, q1, q2, q3] = piece.curve;
        const float error = flatness(piece.curve) * scale_;
        // An infinite or NaN error fails these comparisons and ends the halving.
        if (error >= tolerance && error <= FLT_MAX && piece.depth < kMaxDepth && !isHidden(q0, q1, q2, q3)) {
            const cmnPoint_t a = cmnPoint_t::midpoint(q0, q1), b = cmnPoint_t::midpoint(q1, q2);
            const cmnPoint_t c = cmnPoint_t::midpoint(q2, q3);
            const cmnPoint_t ab = cmnPoint_t::midpoint(a, b), bc = cmnPoint_t::midpoint(b, c);
            const cmnPoint_t middle = cmnPoint_t::midpoint(ab, bc);
            // The increment also deepens the current piece, which becomes the first half, so both
            // halves carry the same depth.
            waiting[waitingCount++] = {{middle, bc, c, q3}, ++piece.depth};
            piece.curve = {q0, a, ab, middle};
            continue;
        }
        out_.push_back(q0);
        if (waitingCount == 0) {
            break;
        }
        piece = waiting[--waitingCount];
    }
    out_.push_back(p[3]);
}

// A point on the tangent at one end of a polyline: far enough for the stroke's edge to clear the turn to the chord.
std::optional<cmnPoint_t> xamlFlattener::tangentPoint(const cmnPoint_t& end, const cmnPoint_t& neighbour,
                                                      const cmnPoint_t& tangent) const {
    const xamlStep_t chord(end, neighbour);
    // The sine of the angle between tangent and chord times the half width, but at least a quarter
    // pixel. At scale 1, half width 10 and 30 degrees give 5. A chord of 20 has room for 17.3 and
    // the step is 6.25; a chord of 6 has only 5.2, so the step is a quarter of that, 1.3.
    const float clearance = std::max(std::fabs(xamlCross(tangent, chord.direction)) * halfWidth_, 0.25f / scale_);
    const float room = std::fabs(float(chord.length) * xamlDot(tangent, chord.direction));
    const cmnPoint_t step =
        tangent * (room > 1.25f * clearance ? 1.25f * clearance : std::min(2 * clearance, room / 4));
    // A chord at right angles to the tangent leaves no room, and a zero step would only repeat the
    // end point.
    return step.equals({}) ? std::nullopt : std::optional(end + step);
}

xamlGeomView_t xamlFlattenCurves(const xamlGeomView_t& geometry, const xamlGeomDevice_t& device, float halfWidth,
                                 bool doublePoints, xamlGeomScratch& scratch) {
    // The geometry must not itself be a view of scratch.output, which is emptied before the first
    // figure is read.
    scratch.output.clear();
    SegmentWriter writer(device, halfWidth, doublePoints, scratch);
    for (const xamlGeomFigure_t& figure : geometry.figures) {
        const bool closes = !figure.isClosed() && isEllipse(geometry, figure);
        scratch.output.beginFigure({}, closes ? figure.flags | xamlGeomFigure_t::kClosed : figure.flags);
        for (const xamlGeomSegment_t& segment : geometry.segmentsOf(figure)) {
            writer.write(segment, geometry.pointsOf(segment));
        }
        scratch.output.endFigure();
    }
    return scratch.output.view();
}
