/*
 * Walks the flattened points of one figure at a time and builds the polygons that its stroke
 * covers. strokeFigure settles single places and closed two-point lines itself and sends the rest
 * through strokeSegment to lineTo, which opens a run or joins the new edge to arriving_, and only
 * then moves previous_, current_ and arriving_ on. While a run is open, forward_ grows at the end
 * of scratch.output.points and backward_ in scratch.polyline, until finishRun puts them together.
 * Caps and joins read current_ and arriving_, so these must be set first.
 */
#include "geometry/xamlStrokeFill.h"

xamlStrokeFill::xamlStrokeFill(const xamlStrokeStyle_t& style, const xamlGeomDevice_t& device, xamlGeomScratch& scratch)
    : style_(style),
      scratch_(scratch),
      pen_(style, device, scratch),
      forward_{scratch.output.points, 1},
      backward_{scratch.polyline, -1} {}

void xamlStrokeFill::strokeFigure(const xamlGeomView_t& geometry, const xamlGeomFigure_t& figure) {
    const auto segments = geometry.segmentsOf(figure);
    const auto points = geometry.pointsOf(figure);
    if (points.empty()) {
        return;
    }
    if (xamlIsDot(points)) {
        if (std::ranges::any_of(segments, &xamlGeomSegment_t::isStroked)) {
            strokeDot(points[0], figure.isClosed());
        }
        return;
    }
    // Both edges cover the same ground, so one walk is enough. The segments are not asked whether
    // they are stroked, because the closing edge is drawn in any case.
    if (figure.isClosed() && points.size() == 2) {
        strokeThereAndBack(points[0], points[1]);
        return;
    }

    // A closed figure starts with the edge that closes it, so that its first corner is an ordinary join.
    nextStartCap_ = figure.isClosed() ? xamlLineCap::Flat : style_.startCap;
    if (figure.isClosed()) {
        current_ = points.back();
        lineTo(points.front(), style_.lineJoin);
    }
    repeated_ = false;
    for (const xamlGeomSegment_t& segment : segments) {
        strokeSegment(segment, geometry.pointsOf(segment));
    }
    if (!inRun_) {
        return;
    }
    if (figure.isClosed()) {
        closeFigure(points, segments.front().isStroked());
    } else {
        endRun(style_.endCap);
    }
}

// A closed dot gets round caps whatever the style says. An open one vanishes when the start cap is
// flat, even if the end cap is not.
void xamlStrokeFill::strokeDot(cmnPoint_t point, bool closed) {
    if (!closed && style_.startCap == xamlLineCap::Flat) {
        return;
    }
    current_ = point;
    arriving_.direction = pen_.dotDirection();
    openRun(closed ? xamlLineCap::Round : style_.startCap, arriving_.direction);
    endRun(closed ? xamlLineCap::Round : style_.endCap);
}

// Both ends of a closed line are joins that turn right round.
void xamlStrokeFill::strokeThereAndBack(cmnPoint_t from, cmnPoint_t to) {
    // A miter pushes both ends out by the miter length under flat caps, a bevel stops at the
    // points, and round joins become round caps.
    const xamlLineCap ends = style_.lineJoin == xamlLineJoin::Round ? xamlLineCap::Round : xamlLineCap::Flat;
    arriving_ = xamlStep_t(from, to);
    const cmnPoint_t beyond =
        arriving_.direction * (style_.lineJoin == xamlLineJoin::Miter ? pen_.miterLength(false) : 0);
    current_ = from - beyond;
    openRun(ends, arriving_.direction);
    current_ = to + beyond;
    endRun(ends);
}

void xamlStrokeFill::strokeSegment(const xamlGeomSegment_t& segment, std::span<const cmnPoint_t> points) {
    // A gap cuts the run flat and makes the next one start flat, so the style's start cap shows
    // only when no unstroked segment comes before the first edge.
    if (!segment.isStroked()) {
        if (inRun_) {
            endRun(xamlLineCap::Flat);
        }
        nextStartCap_ = xamlLineCap::Flat;
        return;
    }
    const xamlLineJoin inside = segment.has(xamlGeomSegment_t::kFromBezier) ? xamlLineJoin::Round : style_.lineJoin;
    // An unstroked segment returns without moving current_, so each stroked one sets it afresh.
    current_ = points.front();
    for (size_t i = 1; i < points.size(); ++i) {
        lineTo(points[i], i == 1 ? style_.lineJoin : inside);
    }
}

// Joins the figure's end to the flat start of the edge that follows it.
void xamlStrokeFill::closeFigure(std::span<const cmnPoint_t> points, bool firstStroked) {
    // The first point that differs from current_ gives the direction to join to. If it is the
    // figure's first point, the edge ahead is the closing one, which is stroked. If it lies
    // further on, the closing edge has no length, and an unstroked first segment leaves nothing to
    // join to.
    const auto next = std::ranges::find_if(points, [this](cmnPoint_t point) { return !point.equals(current_); });
    if (next == points.end() || (next != points.begin() && !firstStroked)) {
        endRun(xamlLineCap::Flat);
        return;
    }
    const xamlStep_t step(current_, *next);
    join({current_, arriving_.direction, step.direction, style_.lineJoin, repeated_}, step, true);
    finishRun();
}

void xamlStrokeFill::lineTo(cmnPoint_t point, xamlLineJoin kind) {
    if (point.equals(current_)) {
        repeated_ = true;
        return;
    }
    const xamlStep_t step(current_, point);
    if (inRun_) {
        join({current_, arriving_.direction, step.direction, kind, repeated_}, step, false);
    } else {
        openRun(nextStartCap_, step.direction);
    }
    payForPoints();
    previous_ = current_;
    current_ = point;
    arriving_ = step;
    repeated_ = false;
}

// One run can have millions of round joins, so it is paid for as it grows.
void xamlStrokeFill::payForPoints() {
    // Within a run both lists only grow, so the difference cannot wrap below zero. openRun sets
    // the count afresh because it empties the backward list.
    const size_t made = forward_.points.size() + backward_.points.size();
    scratch_.addPoints(made - paidPoints_);
    paidPoints_ = made;
}

void xamlStrokeFill::openRun(xamlLineCap kind, cmnPoint_t direction) {
    inRun_ = true;
    runStart_ = paidPoints_ = forward_.points.size();
    backward_.points.clear();
    forward_.innerReach = backward_.innerReach = 0;
    cap(kind, -direction);
}

void xamlStrokeFill::endRun(xamlLineCap kind) {
    cap(kind, arriving_.direction);
    finishRun();
}

void xamlStrokeFill::finishRun() {
    // Payment comes before the backward points are copied, or they would be counted twice.
    payForPoints();
    scratch_.addPoints(xamlGeomScratch::kFigureCost);
    xamlPen::Points& points = forward_.points;
    points.insert(points.end(), backward_.points.rbegin(), backward_.points.rend());
    const auto same = [](cmnPoint_t a, cmnPoint_t b) { return a.equals(b); };
    points.erase(std::unique(points.begin() + ptrdiff_t(runStart_), points.end(), same), points.end());
    scratch_.output.adoptPolyline(runStart_, 0, xamlGeomFigure_t::kFilled);
    inRun_ = false;
}

void xamlStrokeFill::cap(xamlLineCap kind, cmnPoint_t facing) {
    // The corners of a square cap lie in line with the edges, which then need no points of their own.
    const bool edgeEnds = kind != xamlLineCap::Square;
    if (edgeEnds) {
        forward_.points.push_back(current_ + pen_.offset(facing));
    }
    pen_.appendCap(forward_.points, kind, current_, facing);
    if (edgeEnds) {
        forward_.points.push_back(current_ - pen_.offset(facing));
    }
}

void xamlStrokeFill::join(const xamlPen::Corner& corner, const xamlStep_t& next, bool closing) {
    const float cross = xamlCross(corner.in, corner.out);
    if (std::fabs(cross) >= FLT_EPSILON) {
        outerJoin(cross < 0 ? forward_ : backward_, corner, closing);
        innerJoin(cross < 0 ? backward_ : forward_, next);
    } else if (xamlDot(corner.in, corner.out) < 0) {
        turnBack(corner, closing);
    } else {
        forward_.points.push_back(current_ + pen_.offset(corner.out));
        backward_.points.push_back(current_ - pen_.offset(corner.out));
    }
}

void xamlStrokeFill::turnBack(const xamlPen::Corner& corner, bool closing) {
    const cmnPoint_t tip =
        current_ + corner.in * (corner.join == xamlLineJoin::Miter ? pen_.miterLength(repeated_) : 0);
    const cmnPoint_t before = pen_.offset(corner.in), after = pen_.offset(corner.out);
    if (corner.join == xamlLineJoin::Round) {
        outerJoin(forward_, corner, closing);
    } else {
        forward_.points.insert(forward_.points.end(), {tip + before, tip + after});
    }
    // The forward side has already crossed over at the tip. With no further edge to walk, the
    // backward side needs no points.
    if (!closing) {
        backward_.points.insert(backward_.points.end(), {tip - before, tip - after});
    }
}

void xamlStrokeFill::outerJoin(Side& side, const xamlPen::Corner& corner, bool closing) {
    // A miter lies in line with the edges, which then need no points of their own.
    const bool edgeEnds = corner.join != xamlLineJoin::Miter;
    side.innerReach = 0;
    if (edgeEnds) {
        side.points.push_back(current_ + pen_.offset(corner.in) * side.sign);
    }
    pen_.appendJoin(side.points, corner, side.sign);
    // After the last join no edge follows to carry the outline on, so a miter needs this point
    // too.
    if (edgeEnds || closing) {
        side.points.push_back(current_ + pen_.offset(corner.out) * side.sign);
    }
}

void xamlStrokeFill::innerJoin(Side& side, const xamlStep_t& next) {
    const cmnPoint_t in = arriving_.direction, out = next.direction;
    const cmnPoint_t before = pen_.offset(in) * side.sign, after = pen_.offset(out) * side.sign;

    // The two edges cross this far from their ends; when both have room for that, the crossing is the whole join.
    const float cut = pen_.halfWidth() * std::fabs(xamlCross(in, out)) / (1 + xamlDot(in, out));
    // The cut is half the width times the tangent of half the turn: at a right angle, cross 1 and
    // dot 0 make it exactly half the width. Close to a full reversal the divisor nears zero, and a
    // huge or negative result fails this test.
    if (cut >= 0 && cut <= next.length && cut <= arriving_.length) {
        // The previous inner join may have used up the start of this edge. With a length of 10, a
        // reach of 4 and a cut of 7, only 3 are left, so the two crossings would pass each other.
        const bool clear = arriving_.length - cut >= side.innerReach;
        side.innerReach = clear ? cut : 0;
        if (clear) {
            side.points.push_back(current_ + after + out * cut);
            return;
        }
    }

    const cmnPoint_t pivot[] = {current_ + before, current_, current_ + after};
    side.points.insert(side.points.end(), std::begin(pivot), std::end(pivot));
    // On a curve tighter than the pen, the next edge lies wholly behind this one; an extra loop fills the fan between.
    const cmnPoint_t nextEnd = current_ + after + out * float(next.length);
    // Both products measure along the arriving edge from its start. An edge of 1, a half width of
    // 4 and a right-angle turn put both at 1 - 4 = -3.
    if (xamlDot(pivot[2] - previous_, in) < 0 && xamlDot(nextEnd - previous_, in) < 0) {
        side.points.insert(side.points.end(), {nextEnd, previous_ + before, pivot[0], pivot[1], pivot[2]});
    }
}
