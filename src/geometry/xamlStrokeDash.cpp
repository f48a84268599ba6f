/*
 * Turns a figure's flattened points into dash polygons by walking its edges in order while the
 * pattern is used up alongside, so the pattern's position carries over from edge to edge.
 * strokeFigure feeds the points to addPoint, where walkEdge dashes the new edge before the corner
 * behind it gets its join and caps; endFigure then settles the seam between the last edge and the
 * first. Pieces, joins and caps append to the same point list, so finishPolygon must close one
 * before the next begins. Distances along an edge are in pattern units, points and directions in
 * geometry units.
 */
#include "geometry/xamlStrokeDash.h"

#include "common/cmnWorkMeter.h"

namespace {

// Scanning this many rows takes about as long as making a point.
constexpr float kRowsPerPoint = 16;
using enum xamlDashState;

// The state at a figure's seam: by the state in which the figure ends, then by that in which it starts.
constexpr xamlDashState kSeam[5][5] = {
    {InGap, ZeroDash, DashBegins, DashBegins, ZeroDash},    {DashEnded, DashEnded, DashBegins, InDash, DashEnded},
    {ZeroDash, ZeroDash, DashBegins, DashBegins, ZeroDash}, {DashEnded, DashEnded, InDash, InDash, DashEnded},
    {ZeroDash, ZeroDash, DashBegins, DashBegins, ZeroDash},
};

}  // namespace

// A negative entry, or a total that is zero or not finite, leaves period_ at zero, which marks a
// pattern that cannot be walked.
xamlDashPattern_t::xamlDashPattern_t(const xamlStrokeStyle_t& style) : style_(style) {
    const size_t count = style.dashes.size();
    double total = 0;
    for (size_t i = 0; i < count; ++i) {
        if (entry(i) < 0) {
            return;
        }
        total += entry(i);
        hasInk_ |= i % 2 == 0 && (entry(i) > 0 || style.dashCap != xamlLineCap::Flat);
    }
    if (!(total > 0) || !std::isfinite(total)) {
        return;
    }
    period_ = total;

    // Dashes {2, 1} at thickness 4 make entries of 8 and 4. A dashOffset of -1 is then -4, which
    // wraps to 8; that uses up the first dash, so the walk starts at the very beginning of the
    // gap.
    double offset = std::fmod(double(style.dashOffset * style.thickness), total);
    if (offset < 0) {
        offset += total;
    }
    at_ = {0, entry(0), false};
    for (size_t i = 0; i < count && offset > 0; ++i) {
        const double length = std::min(offset, at_.remaining);
        consume(length);
        offset -= length;
    }
    start_ = at_;
}

// Needs a period above zero, or doubling would never end. The scale is sought from 1 again, so it
// can also fall: a period of 12 with 30 asked for gives scale 4 and 48. The rest of the current
// entry scales along, which keeps the position at the same fraction of it and leaves state()
// unchanged.
void xamlDashPattern_t::coarsen(double shortestPeriod) {
    const double before = scale_;
    for (scale_ = 1; period() < shortestPeriod; scale_ *= 2) {
    }
    at_.remaining *= scale_ / before;
}

xamlDashState xamlDashPattern_t::state() const {
    if (!inDash()) {
        return at_.entered ? InGap : DashEnded;
    }
    return at_.entered ? InDash : at_.remaining == 0 ? ZeroDash : DashBegins;
}

double xamlDashPattern_t::lengthened(double least) const {
    const bool hasInk = remaining() > 0 || style_.dashCap != xamlLineCap::Flat;
    // A dash of 1 before a gap of 5 has a room of 6: with `least` at 2 it becomes 2, with `least`
    // at 4 only 3. A zero dash with flat caps draws nothing and is not lengthened into sight.
    if (at_.entered || !hasInk || remaining() >= least) {
        return 0;
    }
    const double gap = entry((at_.index + 1) % style_.dashes.size());
    return std::max(remaining(), std::min(least, (remaining() + gap) / 2));
}

void xamlDashPattern_t::consume(double length) {
    at_.remaining -= length;
    at_.entered = true;
    if (at_.remaining > 0) {
        return;
    }
    // The next entry starts whole, so a zero entry is used up by consuming 0, and `entered` stays
    // false until something is taken from it. state() relies on that to tell a boundary from the
    // inside of an entry.
    const size_t next = (at_.index + 1) % style_.dashes.size();
    at_ = {next, entry(next), false};
}

xamlStrokeDash::xamlStrokeDash(const xamlStrokeStyle_t& style, const xamlDashPattern_t& pattern, double finest,
                               const xamlGeomDevice_t& device, const cmnMatrix_t& toDashes, xamlGeomScratch& scratch)
    : style_(style),
      scratch_(scratch),
      points_(scratch.output.points),
      pen_(style, device, scratch),
      pattern_(pattern),
      finest_(finest),
      toDashes_(toDashes),
      device_(device),
      visible_(device.visibleBox(style.thickness)),
      widthCost_(cmnSaturate<uint16_t>(style.thickness * device.scale / kRowsPerPoint)) {}

void xamlStrokeDash::strokeFigure(const xamlGeomView_t& geometry, const xamlGeomFigure_t& figure) {
    const auto segments = geometry.segmentsOf(figure);
    if (segments.empty()) {
        return;
    }
    pattern_.reset();
    current_ = geometry.pointsOf(figure).front();
    first_.reset();
    last_ = {};
    repeated_ = false;
    for (const xamlGeomSegment_t& segment : segments) {
        const auto points = geometry.pointsOf(segment);
        // The corners inside a flattened curve are not corners of the path, so they get round
        // joins; a segment's first edge meets the previous segment and takes the style's join.
        const xamlLineJoin inside = segment.has(xamlGeomSegment_t::kFromBezier) ? xamlLineJoin::Round : style_.lineJoin;
        for (size_t i = 1; i < points.size(); ++i) {
            addPoint(points[i], segment.isStroked(), i == 1 ? style_.lineJoin : inside);
        }
    }
    if (first_) {
        // No edge has a length here, but a point named twice in a stroked segment still leaves a
        // dot, made of two caps back to back.
        endFigure(figure.isClosed());
    } else if (repeated_ && std::ranges::any_of(segments, &xamlGeomSegment_t::isStroked)) {
        const cmnPoint_t direction = pen_.dotDirection();
        cap(figure.isClosed() ? xamlLineCap::Round : style_.endCap, current_, direction);
        cap(figure.isClosed() ? xamlLineCap::Round : style_.startCap, current_, -direction);
    }
    if (first_ && !figure.isClosed() && first_->stroked && first_->startState != InGap) {
        cap(style_.startCap, first_->from, -first_->step.direction);
    }
}

void xamlStrokeDash::addPoint(cmnPoint_t point, bool stroked, xamlLineJoin kind) {
    if (point.equals(current_)) {
        repeated_ = true;
        return;
    }
    // The edge is walked while last_ and repeated_ still describe the vertex at current_, since
    // the join and caps there need both. They move on only afterwards.
    const Edge edge = walkEdge(point, stroked);
    if (first_) {
        join(last_, edge, edge.startState, kind);
        vertexCaps(last_, edge, edge.startState, false, false);
    } else {
        first_ = edge;
        startRepeated_ = repeated_;
    }
    last_ = edge;
    current_ = point;
    repeated_ = false;
}

// Draws the dashes from the current point to the given one. The pattern starts afresh after an unstroked edge.
xamlStrokeDash::Edge xamlStrokeDash::walkEdge(cmnPoint_t to, bool stroked) {
    Edge edge{current_, to, xamlStep_t(current_, to), stroked, last_.endState, InGap};
    // Only the length is replaced; the direction stays that of the geometry, because the pen's
    // offsets are made from it.
    edge.step.length = xamlStep_t(toDashes_.transformPoint(current_), toDashes_.transformPoint(to)).length;
    if (stroked) {
        const double dot = dotAlong(edge);
        pattern_.coarsen(finest_ * dot);
        edge.startState = pattern_.state();
        dashEdge(edge, shortestDash(edge, dot));
        edge.endState = pattern_.state();
    } else {
        // The edge keeps last_.endState as its startState, so that a dash cut off by the gap can
        // still get its cap at the vertex.
        pattern_.reset();
    }
    return edge;
}

void xamlStrokeDash::endFigure(bool closed) {
    const bool returned = current_.equals(first_->from);
    if (!returned && closed) {
        addPoint(first_->from, true, style_.lineJoin);
    } else if (!returned) {
        // An unstroked edge back to the start stands in for the missing one, so the end of an open
        // figure is handled like a stroke that runs into a gap.
        const Edge gap = walkEdge(first_->from, false);
        if (last_.stroked && gap.startState != InGap) {
            cap(style_.endCap, current_, last_.step.direction);
        }
        vertexCaps(last_, gap, gap.startState, true, false);
        last_ = gap;
    }

    // A closed figure that ends in InDash and starts with DashBegins gets InDash: the two dashes
    // become one, with a join instead of caps.
    const xamlDashState seam = kSeam[size_t(last_.endState)][size_t(first_->startState)];
    // After a gap or a closing edge, repeated_ does not speak of the seam's vertex, so it counts
    // only when the path itself came back.
    repeated_ = startRepeated_ || (returned && repeated_);
    if (closed) {
        join(last_, *first_, seam, style_.lineJoin);
    } else if (last_.stroked && seam != InGap) {
        cap(style_.endCap, current_, last_.step.direction);
    }
    vertexCaps(last_, *first_, seam, !closed && returned, !closed);
    if (!returned) {
        vertexCaps(last_, *first_, last_.endState, false, false);
    }
}

// Walks the pattern over the edge and draws a piece when a dash ends. A dash that is still open at
// the edge's end is drawn up to there, and the next edge goes on with the rest.
void xamlStrokeDash::dashEdge(const Edge& edge, double shortest) {
    const double length = edge.step.length;
    const auto [visibleFrom, visibleTo] = visiblePart(edge);
    double position = 0;
    std::optional<double> dashStart;
    double leastEnd = 0;
    const auto endDash = [&] {
        if (dashStart) {
            piece(edge, *dashStart, std::max(position, leastEnd));
        }
        dashStart.reset();
    };
    // Whole rounds leave the pattern where it is.
    const auto skipTowards = [&](double target) {
        // With a period of 12, going from 0 towards 100 lands on 84, seven whole rounds on. At
        // least one round is left before the target, so a dash that reaches into view is still
        // walked. An open dash is drawn first, or it would stretch over the skipped rounds.
        if (target - position < 2 * pattern_.period()) {
            return;
        }
        endDash();
        position = target - std::fmod(target - position, pattern_.period()) - pattern_.period();
    };

    skipTowards(visibleFrom);
    while (position < length) {
        // Past the visible part only the pattern's position at the edge's end matters, so the last
        // round or two are enough.
        if (position > visibleTo) {
            skipTowards(length);
        }
        cmnSpend(cmnPrice::Line);
        const bool ends = pattern_.remaining() >= length - position;
        const double step = ends ? length - position : pattern_.remaining();
        if (pattern_.inDash()) {
            dashStart = dashStart.value_or(position);
            leastEnd = position + pattern_.lengthened(shortest);
        } else if (step > 0 || style_.dashCap != xamlLineCap::Flat) {
            endDash();  // flat dashes that touch are one piece
        }
        pattern_.consume(step);
        // So far from the edge's start that a whole round is lost to rounding, no dash can be placed any more.
        position = ends || position + pattern_.period() / 1024 == position ? length : position + step;
    }
    endDash();
}

// The direction on the device in which dashes on the edge are cut off.
cmnPoint_t xamlStrokeDash::cutOf(const Edge& edge) const {
    return xamlDirection({}, device_.inDots(xamlNormal(edge.step.direction)));
}

// How far apart in the pattern two cuts are that lie a dot apart on the device; zero when strokes may vanish.
double xamlStrokeDash::dotAlong(const Edge& edge) const {
    const float dots =
        device_.keepsThinStrokes() ? std::fabs(xamlCross(device_.inDots(edge.to - edge.from), cutOf(edge))) : 0;
    // An edge 100 long in the pattern that spans 50 dots across its cuts gives 2.
    return dots > 0 ? edge.step.length / dots : 0;
}

// With its caps, a dash takes one dot, or up to a dot's diagonal where it is cut aslant, so that none can vanish.
double xamlStrokeDash::shortestDash(const Edge& edge, double dot) const {
    if (dot == 0) {
        return 0;
    }
    const cmnPoint_t cut = cutOf(edge);
    // The sum is 1 for a cut along an axis and about 1.41 for one at 45 degrees.
    const double shortest = dot * (std::fabs(cut.x) + std::fabs(cut.y));
    if (style_.dashCap == xamlLineCap::Flat) {
        return shortest;
    }
    // Two caps add half a thickness each, converted here to pattern units. The result may be
    // negative, and then no dash is lengthened.
    return shortest - style_.thickness * edge.step.length / xamlStep_t(edge.from, edge.to).length;
}

// The distances along the edge between which it can be seen; both are its length when it cannot.
std::pair<double, double> xamlStrokeDash::visiblePart(const Edge& edge) const {
    double from = 0, to = 1;
    const auto clip = [&](double start, double end, double low, double high) {
        if (start == end) {
            from = start < low || start > high ? 1 : from;
            return;
        }
        // These are fractions of the edge: from x = -50 to 150 with 0 to 100 visible, they are
        // 0.25 and 0.75. An edge that runs backwards swaps them, hence the min and max.
        const double a = (low - start) / (end - start), b = (high - start) / (end - start);
        from = std::max(from, std::min(a, b));
        to = std::min(to, std::max(a, b));
    };
    if (visible_) {
        clip(edge.from.x, edge.to.x, visible_->left, visible_->right);
        clip(edge.from.y, edge.to.y, visible_->top, visible_->bottom);
    }
    if (from >= to) {
        from = to = 1;
    }
    return {from * edge.step.length, to * edge.step.length};
}

cmnPoint_t xamlStrokeDash::pointOn(const Edge& edge, double distance) {
    if (distance == edge.step.length) {
        return edge.to;
    }
    const double t = distance / edge.step.length;
    return {float(edge.from.x + (double(edge.to.x) - edge.from.x) * t),
            float(edge.from.y + (double(edge.to.y) - edge.from.y) * t)};
}

// The part of one dash that lies on the edge. Its middle points are those of the joins and caps that meet it.
void xamlStrokeDash::piece(const Edge& edge, double start, double end) {
    const cmnPoint_t from = pointOn(edge, start), to = pointOn(edge, end);
    if (end > start) {
        const cmnPoint_t side = pen_.offset(edge.step.direction);
        const size_t first = points_.size();
        points_.insert(points_.end(), {from - side, from, from + side, to + side, to, to - side});
        finishPolygon(first);
    }
    // Ends that fall on a vertex get no cap here, since vertexCaps decides there, knowing both
    // edges. A zero dash inside the edge has no body and consists of these two caps alone.
    if (end > 0 && end != edge.step.length) {
        cap(style_.dashCap, to, edge.step.direction);
    }
    if (start > 0 && start < edge.step.length) {
        cap(style_.dashCap, from, -edge.step.direction);
    }
}

void xamlStrokeDash::join(const Edge& in, const Edge& out, xamlDashState state, xamlLineJoin kind) {
    const xamlPen::Corner corner{out.from, in.step.direction, out.step.direction, kind, repeated_};
    if (state != InDash || !in.stroked || !out.stroked || corner.in.equals(corner.out)) {
        return;
    }
    const float cross = xamlCross(corner.in, corner.out);
    // With no cross product but different directions the line turns straight back, where a bevel
    // has no area.
    if (cross == 0 && kind == xamlLineJoin::Bevel) {
        return;
    }

    const float side = cross <= 0 ? 1 : -1;
    const size_t first = points_.size();
    points_.insert(points_.end(), {corner.point, corner.point + pen_.offset(corner.in) * side});
    pen_.appendJoin(points_, corner, side);
    points_.push_back(corner.point + pen_.offset(corner.out) * side);
    // On the other side the points run the opposite way round. Reversing them gives each join the
    // same winding; under NonZero, opposite windings would cancel where they overlap.
    if (side < 0) {
        std::reverse(points_.begin() + ptrdiff_t(first) + 1, points_.end());
    }
    finishPolygon(first);
}

// The dash caps where two edges meet. Where an open figure ends or starts, the line's own cap stands instead.
void xamlStrokeDash::vertexCaps(const Edge& in, const Edge& out, xamlDashState state, bool figureEnds,
                                bool figureStarts) {
    if (state == InGap || (!in.stroked && !out.stroked) || (state == InDash && out.stroked)) {
        return;
    }
    const auto dashCap = [&](cmnPoint_t facing) { cap(style_.dashCap, out.from, facing); };
    // The stroke or its dash stops here, so the caps follow the incoming edge. A dash due to begin
    // right at the stop still shows, as a backward cap completing the dot.
    if (!out.stroked || (state == DashEnded && in.stroked)) {
        if (!figureEnds) {
            dashCap(in.step.direction);
        }
        if (state == DashBegins || state == ZeroDash) {
            dashCap(-in.step.direction);
        }
        return;
    }
    // Here the caps follow the outgoing edge. A dash that only ends or has no length at this point
    // needs both halves, while one that begins here has its body ahead and needs just the back.
    if (state != DashBegins) {
        dashCap(out.step.direction);
    }
    if (state == DashEnded || !figureStarts) {
        dashCap(-out.step.direction);
    }
}

void xamlStrokeDash::cap(xamlLineCap kind, cmnPoint_t point, cmnPoint_t facing) {
    if (kind == xamlLineCap::Flat) {
        return;
    }
    const size_t first = points_.size();
    points_.insert(points_.end(), {point - pen_.offset(facing), point, point + pen_.offset(facing)});
    pen_.appendCap(points_, kind, point, facing);
    finishPolygon(first);
}

void xamlStrokeDash::finishPolygon(size_t first) {
    // The cost is charged before the points from `first` on become a filled figure. `first` is an
    // index because growing the list would invalidate an iterator.
    scratch_.addPoints(points_.size() - first + xamlGeomScratch::kFigureCost + widthCost_);
    scratch_.output.adoptPolyline(first, xamlGeomSegment_t::kStroked, xamlGeomFigure_t::kFilled);
}
