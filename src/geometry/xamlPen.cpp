#include "geometry/xamlPen.h"

#include "geometry/xamlStrokeOutline.h"

namespace {

// In dots. A circle covers a dot wherever it lies once it is as wide as a dot's diagonal, and its polygon a little
// later.
constexpr float kSafeRound = 1.6f;

}  // namespace

xamlPen::xamlPen(const xamlStrokeStyle_t& style, const xamlGeomDevice_t& device, xamlGeomScratch& scratch)
    : style_(style),
      device_(device),
      scratch_(scratch),
      halfWidth_(style.thickness * 0.5f),
      isFine_(xamlPenFrame_t::For(style.thickness / kSafeRound, device).has_value()) {}

// Only a square that lies level on the device is sure to cover a dot as soon as it is as wide as one.
cmnPoint_t xamlPen::dotDirection() const {
    return isFine_ ? xamlDirection({}, device_.toDevice.invert().transformVector({1, 0})) : cmnPoint_t{1, 0};
}

void xamlPen::appendCap(Points& out, xamlLineCap cap, cmnPoint_t point, cmnPoint_t facing) {
    const cmnPoint_t tip = point + facing * halfWidth_;
    switch (isFine_ && cap != xamlLineCap::Flat ? xamlLineCap::Square : cap) {
        case xamlLineCap::Flat: break;
        case xamlLineCap::Round: appendArc(out, point, xamlNormal(facing), -xamlNormal(facing)); break;
        case xamlLineCap::Square: out.insert(out.end(), {tip + offset(facing), tip - offset(facing)}); break;
        case xamlLineCap::Triangle: out.push_back(tip); break;
    }
}

void xamlPen::appendJoin(Points& out, const Corner& corner, float side) {
    if (corner.join == xamlLineJoin::Miter) {
        appendMiter(out, corner, side);
    } else if (corner.join == xamlLineJoin::Round && side > 0) {
        appendArc(out, corner.point, xamlNormal(corner.in), xamlNormal(corner.out));
    } else if (corner.join == xamlLineJoin::Round) {
        const auto first = ptrdiff_t(out.size());
        appendArc(out, corner.point, -xamlNormal(corner.out), -xamlNormal(corner.in));
        std::reverse(out.begin() + first, out.end());
    }
}

void xamlPen::appendArc(Points& out, cmnPoint_t center, cmnPoint_t from, cmnPoint_t to) {
    if (!round_) {
        round_ = &scratch_.roundTable(halfWidth_ * device_.scale, device_.steps);
    }
    round_->appendBetween(out, center, halfWidth_, from, to);
}

// The two edges run on until they meet, or else until they cross the line that cuts the miter at its limit.
void xamlPen::appendMiter(Points& out, const Corner& corner, float side) const {
    const cmnPoint_t n1 = xamlNormal(corner.in) * side, n2 = xamlNormal(corner.out) * side;
    // Either difference points outwards; this takes the one that does not cancel.
    const cmnPoint_t outward = xamlDot(n1, n2) > 0 ? xamlDirection(-n1, n2) : xamlDirection(corner.out, corner.in);
    const float cos = std::fabs(xamlDot(n1, outward)), sin = xamlDot(corner.in, outward);
    const float limit = miterLength(corner.repeated);
    if (halfWidth_ <= limit * cos || sin < FLT_EPSILON) {
        out.push_back(corner.point + outward * (halfWidth_ / cos));
        return;
    }
    const float run = (limit - halfWidth_ * cos) / sin;
    out.push_back(corner.point + n1 * halfWidth_ + corner.in * run);
    out.push_back(corner.point + n2 * halfWidth_ - corner.out * run);
}
