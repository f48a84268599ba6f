#include "geometry/xamlRoundTable.h"

#include "geometry/xamlFlattener.h"
#include "geometry/xamlVectorMath.h"

namespace {

constexpr float kFullTurn = 4;
// Corners this close to an end of the turn would only repeat that end.
constexpr float kSameDirection = 1e-5f;

// Rises from 0 to kFullTurn with the vector's angle, and costs one division.
float orderOf(cmnPoint_t v) {
    const float x = v.x / (std::fabs(v.x) + std::fabs(v.y));
    return v.y < 0 ? 3 + x : 1 - x;
}

}  // namespace

xamlRoundTable_t::xamlRoundTable_t(uint32_t radius, uint32_t steps) {
    const auto r = float(radius);
    const cmnPoint_t arc[] = {{r, 0}, {r, r}, {-r, 0}};
    xamlGeomDevice_t device;
    device.steps = steps;
    std::vector<cmnPoint_t> half;
    xamlFlattener(device, 0, half).flattenArc({xamlSegmentKind::Arc, xamlGeomSegment_t::kLargeArc, 0, 0}, arc);

    const auto add = [this](cmnPoint_t point) { entries_.push_back({xamlDirection({}, point), orderOf(point)}); };
    for (size_t i = 1; i < half.size(); ++i) {
        add(half[i]);
    }
    for (size_t i = half.size() - 2; i > 0; --i) {
        add({half[i].x, -half[i].y});
    }
    add(half[0]);
}

void xamlRoundTable_t::appendBetween(std::vector<xamlGeomPoint_t>& out, const cmnPoint_t& center, float radius,
                                     const cmnPoint_t& from, const cmnPoint_t& to) const {
    const float start = orderOf(from) - kSameDirection;
    float end = orderOf(to) + kSameDirection;
    // Only a turn through angle 0 ends far above its start; a turn too slight to measure can end just above it.
    if (end > start + 1) {
        end -= kFullTurn;
    }

    auto entry = std::ranges::partition_point(entries_, [start](const Entry& e) { return e.order >= start; });
    for (; entry != entries_.end() && entry->order > end; ++entry) {
        out.push_back(center + entry->unit * radius);
    }
    if (end >= 0) {
        return;
    }
    for (entry = entries_.begin(); entry != entries_.end() && entry->order > end + kFullTurn; ++entry) {
        out.push_back(center + entry->unit * radius);
    }
}
