#include "geometry/xamlGeomScratch.h"

#include "common/cmnException.h"

namespace {

// A larger circle is so nearly straight across any sheet that more corners would not show.
constexpr int32_t kMaxRadius = 1 << 20;
constexpr size_t kMaxTables = 64;

}  // namespace

const xamlRoundTable_t& xamlGeomScratch::roundTable(float deviceRadius, uint32_t steps) {
    const auto radius = uint32_t(std::clamp(cmnRound(deviceRadius), 1, kMaxRadius));
    const uint64_t key = uint64_t(radius) << 32 | steps;
    if (roundTables_.size() >= kMaxTables && !roundTables_.contains(key)) {
        roundTables_.clear();
    }
    return roundTables_.try_emplace(key, radius, steps).first->second;
}

void xamlGeomScratch::throwTooMany() {
    throw cmnException("xamlGeomScratch::addPoints", "The page's curves and strokes need too many points");
}
