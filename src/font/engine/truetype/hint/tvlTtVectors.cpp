#include <cmath>

#include "font/engine/truetype/hint/tvlTtInterpreter.h"
#include "font/engine/truetype/hint/tvlTtOpcodes.h"

namespace {

// In 2.14; the x axis for a vector of no length.
tvlPoint_t tvlTtUnitVector(tvlPoint_t line, bool perpendicular) {
    const double length = std::sqrt(double(line.x) * line.x + double(line.y) * line.y) / 0x4000;
    const tvlPoint_t unit =
        length == 0 ? tvlPoint_t{0x4000, 0} : tvlPoint_t{cmnRound(line.x / length), cmnRound(line.y / length)};
    return perpendicular ? tvlPoint_t{-unit.y, unit.x} : unit;
}

}  // namespace

// Moving along a freedom vector that is nearly at right angles to the projection would throw a point far away.
// Such vectors are taken as parallel.
void tvlTtExecContext_t::setVectors(tvlPoint_t projection, tvlPoint_t freedom) {
    projection_ = projection;
    freedom_ = freedom;
    const int32_t product = int16_t((freedom.x * projection.x >> 14) + (freedom.y * projection.y >> 14));
    freedomDotProjection_ = std::abs(product) >= kUnit / 16 ? product : product < 0 ? -kUnit : kUnit;
}

void tvlTtExecContext_t::setProjection(tvlPoint_t projection) {
    dualProjection_ = projection;
    setVectors(projection, freedom_);
}

void tvlTtExecContext_t::setVectorToLine(uint8_t opcode) {
    const tvlTtPoint_t& from = (*zp2_)[pop()];
    const tvlTtPoint_t& to = (*zp1_)[pop()];
    const bool perpendicular = opcode & 1;
    const tvlPoint_t unit = tvlTtUnitVector(to.current - from.current, perpendicular);
    if (opcode - perpendicular == kSFVTL) {
        setVectors(projection_, unit);
        return;
    }
    setProjection(unit);
    if (opcode - perpendicular == kSDPVTL) {
        dualProjection_ = tvlTtUnitVector(to.scaled - from.scaled, perpendicular);
    }
}

tvlPoint_t tvlTtExecContext_t::popVector() {
    const int16_t y = int16_t(pop());
    return tvlTtUnitVector({int16_t(pop()), y}, false);
}

tvlTtZone_t* tvlTtExecContext_t::popZone() {
    const int32_t number = pop();
    tvlTtCheck(number == 0 || number == 1);
    return number == 0 ? &twilight_ : &glyph_;
}

bool tvlTtExecContext_t::inStrokeMode() const {
    return state_.pen && (state_.memory.storage[kTvlTtStrokeMode] & kTvlTtStrokeWordSet);
}

// How much the glyph is stretched along the projection vector, in 16.16.
int32_t tvlTtExecContext_t::projectionRatio() const {
    const bool strokeMode = inStrokeMode();
    const tvlPoint_t ratio = strokeMode ? state_.scale.rowRatio() : state_.stretch.ratio;
    if (projection_.y == 0 || projection_.x == 0) {
        return projection_.y == 0 ? ratio.x : ratio.y;
    }
    const tvlPoint_t weights{projection_.x * projection_.x >> 14, projection_.y * projection_.y >> 14};
    if (!strokeMode) {
        return dot(ratio, weights);
    }
    const int32_t square = dot({tvlFixMul(ratio.x, ratio.x), tvlFixMul(ratio.y, ratio.y)}, weights);
    return cmnRound(std::sqrt(double(std::clamp(square, 0, kTvlOne)) * kTvlOne));
}

// Programs keep flags among the control values, so a stretch turns none but 0 into 0.
int32_t tvlTtExecContext_t::controlValue(int32_t index) const {
    const int32_t value = tvlTtAt(state_.memory.controlValues, index);
    const int32_t result = stretched(value);
    return result != 0 ? result : std::clamp(value, -1, 1);
}

// Under a stretch, stores what reads back as the value along the projection vector.
void tvlTtExecContext_t::writeControlValue() {
    const int32_t value = pop();
    const int32_t readBack = stretched(value);
    tvlTtAt(state_.memory.controlValues, pop()) =
        readBack == 0 || readBack == value ? value : tvlFixMul(tvlFixDiv(value, readBack), value);
}

// For the distance type in the low bits of an opcode: grey, black, white, and one without a name.
int32_t tvlTtExecContext_t::compensation(uint8_t opcode) const {
    constexpr int32_t kSigns[] = {0, 1, -1, 0};
    return kSigns[opcode & 3] * state_.blackCompensation;
}

// The distance before hinting between points of zp0 and zp1. Font units give it more exactly, but twilight points
// have none.
int32_t tvlTtExecContext_t::outlineDistance(const tvlTtPoint_t& a, const tvlTtPoint_t& b) const {
    return isTwilight(zp0_) || isTwilight(zp1_) ? dualProject(a.scaled - b.scaled)
                                                : state_.scale.toPixels(dualProject(a.unscaled - b.unscaled));
}

void tvlTtExecContext_t::measureDistance(bool current) {
    const tvlTtPoint_t& b = (*zp1_)[pop()];
    const tvlTtPoint_t& a = (*zp0_)[pop()];
    push(current ? project(a.current - b.current) : outlineDistance(a, b));
}
