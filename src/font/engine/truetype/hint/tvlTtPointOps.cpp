/*
 * Moves the points of a zone by stack values, control values or other points. Typically an
 * instruction works out a distance along the projection vector and passes it to move, which turns
 * it into a step along the freedom vector and marks the point as touched. IUP reads these marks to
 * carry the untouched points along, so it belongs after the moves on its axis. Reference points
 * set by one instruction are where the next one measures from.
 */
#include "font/engine/truetype/hint/tvlTtInterpreter.h"
#include "font/engine/truetype/hint/tvlTtOpcodes.h"

namespace {

// Flags of MDRP and MIRP.
constexpr uint8_t kSetRp0 = 0x10;
constexpr uint8_t kKeepMinimum = 0x08;
constexpr uint8_t kRoundDistance = 0x04;

// Where the line through `a` along `da` meets that through `b` along `db`. Slopes are 2.30 and kept below one.
tvlPoint_t intersection(tvlPoint_t a, tvlPoint_t da, tvlPoint_t b, tvlPoint_t db) {
    if (db.y == 0 && da.x == 0) {
        return {a.x, b.y};
    }
    if (db.y != 0 && db.x == 0 && da.y == 0) {
        return {b.x, a.y};
    }
    // How far `v` leads off the line along `db`, not as a true distance but in a scale that
    // cancels when two results are divided. Dividing the smaller part of `db` by the larger keeps
    // the slope within one.
    const auto offLine = [&](tvlPoint_t v) {
        if (db.y == 0) {
            return v.y;
        }
        return tvlAbs(db.x) <= tvlAbs(db.y) ? tvlSub(tvlFixMul(tvlFixDiv(db.x, db.y, 30), v.y, 30), v.x)
                                            : tvlSub(v.y, tvlFixMul(tvlFixDiv(db.y, db.x, 30), v.x, 30));
    };
    const int32_t gap = offLine(a - b);
    const int32_t approach = tvlSub(0, offLine(da));
    // Parallel lines have no single meeting point, so the middle between the midpoints of both
    // segments is taken.
    if (approach == 0) {
        return tvlMidpoint(a + tvlPoint_t{da.x >> 1, da.y >> 1}, b + tvlPoint_t{db.x >> 1, db.y >> 1});
    }
    const auto travel = [&](int32_t d) {
        // The share of `da` to travel is gap / approach; when that is one or more, its inverse is
        // used to divide instead. From (0, 0) along (64, 64) to a level line at y = 32, gap is -32
        // and approach -64, so both parts travel 32.
        if (tvlAbs(gap) < tvlAbs(approach)) {
            return tvlFixMul(tvlFixDiv(gap, approach, 30), d, 30);
        }
        return d == 0 ? 0 : tvlFixDiv(d, tvlFixDiv(approach, gap, 30), 30);
    };
    return a + tvlPoint_t{travel(da.x), travel(da.y)};
}

// Moves the untouched points of one contour with their touched neighbours, along one axis.
class Interpolator {
public:
    Interpolator(std::span<tvlTtPoint_t> points, bool inX)
        : points_(points),
          axis_(inX ? &tvlPoint_t::x : &tvlPoint_t::y),
          touched_(inX ? &tvlTtPoint_t::touchedX : &tvlTtPoint_t::touchedY) {}

    void run() {
        // The contour is a ring, walked from one touched point to the next. With none touched it
        // stays as it is. With a single one, `to` comes round to `from` and all other points
        // follow its shift.
        const size_t first = size_t(std::ranges::find(points_, true, touched_) - points_.begin());
        if (first == points_.size()) {
            return;
        }
        size_t from = first;
        do {
            size_t to = next(from);
            while (!(points_[to].*touched_)) {
                to = next(to);
            }
            fill(from, to);
            from = to;
        } while (from != first);
    }

private:
    size_t next(size_t index) const { return index + 1 == points_.size() ? 0 : index + 1; }

    void fill(size_t from, size_t to) {
        const bool ascends = points_[from].unscaled.*axis_ < points_[to].unscaled.*axis_;
        const tvlTtPoint_t& low = points_[ascends ? from : to];
        const tvlTtPoint_t& high = points_[ascends ? to : from];
        const int32_t range = (high.unscaled - low.unscaled).*axis_;
        const int32_t span = (high.current - low.current).*axis_;
        const int32_t lowShift = (low.current - low.scaled).*axis_;
        const int32_t highShift = (high.current - high.scaled).*axis_;
        for (size_t i = next(from); i != to; i = next(i)) {
            int32_t& current = points_[i].current.*axis_;
            const int32_t scaled = points_[i].scaled.*axis_;
            if (range == 0) {
                current = tvlAdd(current, lowShift);
            } else if (scaled <= low.scaled.*axis_) {
                current = tvlAdd(scaled, lowShift);
            } else if (scaled >= high.scaled.*axis_) {
                current = tvlAdd(scaled, highShift);
            } else {
                // With ends at 100 and 300 units that now lie 128 apart, a point at 150 has along
                // = 50 and lands (50 * 128 + 100) / 200 = 32 above the lower end. Large values
                // take the ratio first.
                const int32_t along = (points_[i].unscaled - low.unscaled).*axis_;
                current = tvlAdd(low.current.*axis_, range < 32768 && span < 32768
                                                         ? tvlClamp((int64_t(along) * span + range / 2) / range)
                                                         : tvlFixMul(tvlFixDiv(span, range), along));
            }
        }
    }

    std::span<tvlTtPoint_t> points_;
    int32_t tvlPoint_t::*axis_;
    bool tvlTtPoint_t::*touched_;
};

}  // namespace

// The step along the freedom vector whose projection is `distance`.
tvlPoint_t tvlTtExecContext_t::displacement(int32_t distance) const {
    if (freedomDotProjection_ == kUnit) {
        return along(freedom_, distance);
    }
    // A step along the freedom vector counts only in part on the projection, so it is made longer:
    // with a dot product of 0.5, a distance of 32 needs a step of 64.
    return {tvlFixMulDiv(freedom_.x, distance, freedomDotProjection_),
            tvlFixMulDiv(freedom_.y, distance, freedomDotProjection_)};
}

void tvlTtExecContext_t::shift(tvlTtPoint_t& point, tvlPoint_t by) const {
    point.current = point.current + by;
    // The marks follow the freedom vector and not the size of the step, so a move by 0 touches a
    // point too.
    point.touchedX |= freedom_.x != 0;
    point.touchedY |= freedom_.y != 0;
}

void tvlTtExecContext_t::setCoordinate() {
    const int32_t coordinate = pop();
    tvlTtPoint_t& point = (*zp2_)[pop()];
    move(point, tvlSub(coordinate, project(point.current)));
    // A twilight point has no outline position of its own, so this one becomes the original that
    // later measurements use.
    if (isTwilight(zp2_)) {
        point.scaled = point.current;
    }
}

void tvlTtExecContext_t::moveDirectAbsolute(bool round) {
    rp0_ = rp1_ = pop();
    tvlTtPoint_t& point = (*zp0_)[rp0_];
    const int32_t position = project(point.current);
    move(point, round ? tvlSub(graphics_.round(position), position) : 0);
}

void tvlTtExecContext_t::moveIndirectAbsolute(bool round) {
    int32_t target = controlValue(pop());
    rp0_ = rp1_ = pop();
    tvlTtPoint_t& point = (*zp0_)[rp0_];
    if (isTwilight(zp0_)) {
        point.current = point.scaled = along(projection_, target);
    }
    const int32_t position = project(point.current);
    if (round) {
        // A target too far from the outline gives way to the present position: with a cut-in of
        // 68, a target of 200 and a position of 100, it is 100 that gets rounded. Without rounding
        // the target is taken at any distance.
        target = graphics_.round(tvlAbs(int64_t(target) - position) > graphics_.controlValueCutIn ? position : target);
    }
    move(point, tvlSub(target, position));
}

int32_t tvlTtExecContext_t::singleWidthOr(int32_t distance) const {
    if (graphics_.singleWidthCutIn == 0) {
        return distance;
    }
    const int32_t width = stretched(graphics_.singleWidth);
    // Sizes are compared without their signs, and the sign comes back below: with a width of 64
    // and a cut-in of 10, -70 becomes -64.
    if (tvlAbs(tvlAbs(distance) - width) >= graphics_.singleWidthCutIn) {
        return distance;
    }
    return distance < 0 ? tvlSub(0, width) : width;
}

// Rounds a distance and keeps it from collapsing, as the flags of MDRP or MIRP ask. `negative` is its sign in the
// outline.
int32_t tvlTtExecContext_t::fitDistance(uint8_t opcode, int32_t distance, bool negative) const {
    distance = (opcode & kRoundDistance ? graphics_.round : tvlTtRound_t::off())(distance, compensation(opcode));
    if (!(opcode & kKeepMinimum)) {
        return distance;
    }
    // `negative` comes from before the rounding, because a distance rounded to 0 has lost its
    // side: with a minimum of 64 it becomes -64 or 64.
    return negative ? std::min(distance, tvlSub(0, graphics_.minimumDistance))
                    : std::max(distance, graphics_.minimumDistance);
}

// Puts a point of zp1 at a distance from rp0.
void tvlTtExecContext_t::placeRelative(int32_t index, int32_t distance, bool setRp0) {
    tvlTtPoint_t& point = (*zp1_)[index];
    move(point, tvlSub(distance, project(point.current - (*zp0_)[rp0_].current)));
    // rp1_ has to take the old rp0_ before rp0_ moves on to the new point.
    rp1_ = rp0_;
    rp2_ = index;
    if (setRp0) {
        rp0_ = index;
    }
}

void tvlTtExecContext_t::moveDirectRelative(uint8_t opcode) {
    const int32_t index = pop();
    const int32_t distance = singleWidthOr(outlineDistance((*zp1_)[index], (*zp0_)[rp0_]));
    placeRelative(index, fitDistance(opcode, distance, distance < 0), opcode & kSetRp0);
}

void tvlTtExecContext_t::moveIndirectRelative(uint8_t opcode) {
    // Font tools write -1 for "no control value", which stands for a distance of 0.
    const int32_t entry = pop();
    int32_t distance = singleWidthOr(entry == -1 ? 0 : controlValue(entry));
    const int32_t index = pop();
    tvlTtPoint_t& point = (*zp1_)[index];
    const tvlTtPoint_t& reference = (*zp0_)[rp0_];
    if (isTwilight(zp1_)) {
        point.current = point.scaled = reference.scaled + along(projection_, distance);
    }
    const int32_t original = dualProject(point.scaled - reference.scaled);
    if (graphics_.autoFlip && (original < 0) != (distance < 0)) {
        distance = tvlSub(0, distance);
    }
    // A control value far from the outline's own distance is dropped in favour of it, but only if
    // rounding is asked for.
    if (opcode & kRoundDistance && tvlAbs(int64_t(distance) - original) > graphics_.controlValueCutIn) {
        distance = original;
    }
    placeRelative(index, fitDistance(opcode, distance, original < 0), opcode & kSetRp0);
}

void tvlTtExecContext_t::moveStackRelative(bool setRp0) {
    const int32_t distance = pop();
    const int32_t index = pop();
    if (isTwilight(zp1_)) {
        tvlTtPoint_t& point = (*zp1_)[index];
        point.current = point.scaled = (*zp0_)[rp0_].scaled + along(projection_, distance);
    }
    placeRelative(index, distance, setRp0);
}

void tvlTtExecContext_t::alignToReference() {
    forLoopPoints(*zp1_, [&](tvlTtPoint_t& point) { move(point, project((*zp0_)[rp0_].current - point.current)); });
}

void tvlTtExecContext_t::alignPoints() {
    tvlTtPoint_t& second = (*zp0_)[pop()];
    tvlTtPoint_t& first = (*zp1_)[pop()];
    const int32_t distance = project(second.current - first.current);
    // The halves are split so that they add up: a distance of 5 moves one point by 2 and the other
    // by -3.
    move(first, distance >> 1);
    move(second, tvlSub(distance >> 1, distance));
}

void tvlTtExecContext_t::intersect() {
    const tvlPoint_t b1 = (*zp0_)[pop()].current;
    const tvlPoint_t b0 = (*zp0_)[pop()].current;
    const tvlPoint_t a1 = (*zp1_)[pop()].current;
    const tvlPoint_t a0 = (*zp1_)[pop()].current;
    tvlTtPoint_t& point = (*zp2_)[pop()];
    point.current = intersection(a0, a1 - a0, b0, b1 - b0);
    point.touchedX = point.touchedY = true;
}

// SHP, SHC and SHZ: points, a contour or a zone follow a reference point.
void tvlTtExecContext_t::shiftByReference(uint8_t opcode) {
    const tvlTtPoint_t& reference = opcode & 1 ? (*zp0_)[rp1_] : (*zp1_)[rp2_];
    const tvlPoint_t by = displacement(project(reference.current - reference.scaled));
    const int instruction = opcode & ~1;
    if (instruction == kSHP) {
        forLoopPoints(*zp2_, [&](tvlTtPoint_t& point) { shift(point, by); });
        return;
    }
    const std::span<tvlTtPoint_t> points =
        instruction == kSHC ? zp2_->pointsOf(tvlTtAt(zp2_->contours, pop())) : popZone()->outline();
    spend(points.size());
    for (tvlTtPoint_t& point : points) {
        // The reference has already made the move, and a second one would double it.
        if (&point != &reference) {
            shift(point, by);
        }
    }
}

void tvlTtExecContext_t::shiftByPixels() {
    const tvlPoint_t by = along(freedom_, pop());
    forLoopPoints(*zp2_, [&](tvlTtPoint_t& point) { shift(point, by); });
}

void tvlTtExecContext_t::interpolatePoints() {
    // The twilight instructions here set only `scaled` and `current`, so unscaled positions are
    // used just when none of the three zones is the twilight zone.
    const bool twilight = isTwilight(zp0_) || isTwilight(zp1_) || isTwilight(zp2_);
    const auto original = twilight ? &tvlTtPoint_t::scaled : &tvlTtPoint_t::unscaled;
    // A copy, because the loop may move this very point while other points are still measured from
    // it.
    const tvlTtPoint_t from = (*zp0_)[rp1_];
    const tvlTtPoint_t& to = (*zp1_)[rp2_];
    const int32_t span = project(to.current - from.current);
    const int32_t range = dualProject(to.*original - from.*original);
    forLoopPoints(*zp2_, [&](tvlTtPoint_t& point) {
        const int32_t offset = dualProject(point.*original - from.*original);
        // The offset is stretched from the original range to the present one: 50 of 200 units with
        // a span of 128 gives 32. With a range of 0 the offset is kept, brought to pixels if it is
        // in font units.
        const int32_t distance = range != 0 ? tvlFixMulDiv(offset, span, range)
                                 : twilight ? offset
                                            : state_.scale.toPixels(offset);
        move(point, tvlSub(distance, project(point.current - from.current)));
    });
}

void tvlTtExecContext_t::interpolateUntouched(bool inX) {
    spend(zp2_->points.size());
    for (const tvlTtContour_t& contour : zp2_->contours) {
        Interpolator(zp2_->pointsOf(contour), inX).run();
    }
}

void tvlTtExecContext_t::untouch() {
    tvlTtPoint_t& point = (*zp0_)[pop()];
    point.touchedX &= freedom_.x == 0;
    point.touchedY &= freedom_.y == 0;
}

void tvlTtExecContext_t::flipRange(bool onCurve) {
    const int32_t high = pop();
    // The range includes both ends and is empty when the first index is above the last.
    for (int32_t index = pop(); index <= high; ++index) {
        spend(1);
        (*zp0_)[index].onCurve = onCurve;
    }
}
