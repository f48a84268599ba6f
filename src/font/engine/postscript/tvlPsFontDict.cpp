/*
 * Turns number lists from font dictionaries into the rounded values that hinting reads. Blue
 * values go through addZone, which filters them, so their order decides which zones survive.
 */
#include "font/engine/postscript/tvlPsFontDict.h"

#include "font/engine/core/tvlFixed.h"

// The first pair is the baseline's zone, which overshoots downwards; the others overshoot upwards.
void tvlPsPrivate_t::setBlueValues(std::span<const double> values) {
    // A last value without a partner is ignored. {-15, 0, 700, 715} gives overshoot -15 with flat
    // 0, then overshoot 715 with flat 700.
    zones.clear();
    for (size_t i = 0; i + 1 < values.size(); i += 2) {
        addZone({tvlRoundToShort(values[i + (i != 0)]), tvlRoundToShort(values[i + (i == 0)])});
    }
}

void tvlPsPrivate_t::addOtherBlues(std::span<const double> values) {
    for (size_t i = 0; i + 1 < values.size(); i += 2) {
        addZone({tvlRoundToShort(values[i]), tvlRoundToShort(values[i + 1])});
    }
}

// The earlier zone wins: a newcomer with an end inside it, bounds included, is dropped.
void tvlPsPrivate_t::addZone(Zone_t zone) {
    const auto overlaps = [&](const Zone_t& other) {
        const auto [low, high] = std::minmax(other.overshoot, other.flat);
        return (zone.flat >= low && zone.flat <= high) || (zone.overshoot >= low && zone.overshoot <= high);
    };
    if (zones.size() < kMaxZones && std::ranges::none_of(zones, overlaps)) {
        zones.push_back(zone);
    }
}

// The caller must pass at least four values.
tvlBox_t tvlPsBoxOf(std::span<const double> values) {
    return {tvlRoundToShort(values[0]), tvlRoundToShort(values[1]), tvlRoundToShort(values[2]),
            tvlRoundToShort(values[3])};
}

std::vector<int32_t> tvlPsSnapsOf(std::span<const double> values) {
    std::vector<int32_t> snaps;
    for (const double value : values.first(std::min(values.size(), tvlPsPrivate_t::kMaxSnaps))) {
        snaps.push_back(tvlRoundToShort(value));
    }
    return snaps;
}
