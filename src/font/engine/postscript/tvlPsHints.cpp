/*
 * Takes glyph points from charstring units to sixteenths of a pixel, with stem edges put on whole
 * pixels. The constructor finds which glyph axis feeds each device axis; stems then become pairs
 * of edge and position in a table for x or for y. The first lookup after a change sorts that table
 * and works out slopes, and points are interpolated between neighbouring edges. The guard stems
 * have to go in before all others, because a lookup needs at least one edge. A device axis that
 * mixes x and y bypasses the tables, and so does a huge matrix.
 */
#include "font/engine/postscript/tvlPsHints.h"

#include "common/cmnWorkMeter.h"
#include "font/engine/core/tvlFixed.h"

namespace {

constexpr int kScaleBits = 11;
// Must stay a power of two, because toGrid masks with its negative.
constexpr int32_t kPixel = 16;
constexpr int32_t kHalfPixel = kPixel / 2;
constexpr size_t kMaxEdges = 96;
// An entry of the matrix below the first counts as 0; from the second on, nothing is hinted.
constexpr int32_t kLeastEntry = 8;
constexpr int32_t kHugeEntry = 0xF0000;

// The added half makes the shift round to nearest: scale 3276 times 50 units is 163800, which
// gives 80.
int32_t times(int32_t scale, int64_t units) {
    return tvlClamp((int64_t(scale) * tvlClamp(units) + (1 << (kScaleBits - 1))) >> kScaleBits);
}

// Halves go up, for negative positions too: 23 becomes 16, 24 becomes 32 and -8 becomes 0.
int32_t toGrid(int32_t position) { return tvlAdd(position, kHalfPixel) & -kPixel; }

// For a device axis that takes the glyph's x or its y alone.
std::vector<int32_t> deviceSnaps(const tvlPsPrivate_t& values, int32_t fromX, int32_t fromY) {
    // With both entries set the axis is skewed, and with neither it is flat; no stem width applies
    // to it then.
    if ((fromX != 0) == (fromY != 0)) {
        return {};
    }
    std::vector<int32_t> snaps = fromX != 0 ? values.stemSnapV : values.stemSnapH;
    if (snaps.empty()) {
        snaps.push_back(fromX != 0 ? values.stdVW : values.stdHW);
    }
    // One of the two entries is 0 here, so their sum is the other one. The sign goes, as stemWidth
    // compares magnitudes.
    for (int32_t& snap : snaps) {
        snap = std::abs(times(fromX + fromY, snap));
    }
    return snaps;
}

}  // namespace

void tvlPsEdgeTable::setScale(int32_t scale, std::vector<int32_t> snaps) {
    scale_ = scale;
    snaps_ = std::move(snaps);
}

int32_t tvlPsEdgeTable::scaled(int64_t units) const { return times(scale_, units); }

// Whole pixels and at least one, with its sign.
int32_t tvlPsEdgeTable::stemWidth(int32_t from, int32_t to) const {
    // A favoured width less than half a pixel away replaces the exact one before rounding, so that
    // similar stems come out equal. An exact 37 alone rounds to 32, but with a snap of 42 it
    // becomes 48.
    const int32_t exact = scaled(int64_t(to) - from);
    const auto snap = std::ranges::find_if(snaps_, [&](int32_t s) { return tvlAbs(tvlAbs(exact) - s) < kHalfPixel; });
    const int32_t width = std::max(toGrid(snap != snaps_.end() ? *snap : std::abs(exact)), kPixel);
    return exact < 0 ? -width : width;
}

// The place of an edge that lies in an alignment zone while the rest of its stem lies beyond the flat edge.
std::optional<int32_t> tvlPsEdgeTable::capture(int32_t edge, int32_t other, Zones zones) const {
    const int32_t at = scaled(edge);
    const int32_t otherAt = scaled(other);
    for (const tvlPsPrivate_t::Zone_t& zone : zones) {
        const int32_t overshoot = scaled(zone.overshoot);
        const int32_t flat = scaled(zone.flat);
        // The first case is a zone that overshoots downwards, the second one that overshoots
        // upwards. Either way the stem's other edge must lie on the far side of the flat edge.
        if ((overshoot <= at && at <= flat && otherAt > flat) || (flat <= at && at <= overshoot && otherAt < flat)) {
            // The flat edge is tried first, so an overshoot of less than half a pixel disappears.
            return toGrid(std::abs(flat - at) < kHalfPixel        ? flat
                          : std::abs(overshoot - at) < kHalfPixel ? overshoot
                                                                  : at);
        }
    }
    return std::nullopt;
}

// No two edges share a place: the newcomer either displaces the other or is left out.
void tvlPsEdgeTable::add(int32_t edge, int32_t position, bool displace) {
    const auto taken = std::ranges::find(edges_, position, &Edge_t::position);
    if (taken == edges_.end() && edges_.size() < kMaxEdges) {
        edges_.push_back({edge, position});
    } else if (taken != edges_.end() && displace) {
        // Only the edge changes hands; the place and the number of entries stay the same.
        taken->edge = edge;
    }
    sorted_ = false;
}

void tvlPsEdgeTable::addStem(int32_t from, int32_t to, Zones zones, bool displace) {
    cmnSpend(cmnPrice::FontEntry, edges_.size() + zones.size());
    const auto knownFrom = std::ranges::find(edges_, from, &Edge_t::edge);
    const auto knownTo = std::ranges::find(edges_, to, &Edge_t::edge);
    // A stem that shares an edge with an earlier one keeps that edge where it is and sets the
    // other a stem width away. With both edges known, nothing changes.
    if (knownFrom != edges_.end() || knownTo != edges_.end()) {
        if (knownTo == edges_.end()) {
            add(to, tvlAdd(knownFrom->position, stemWidth(from, to)), false);
        } else if (knownFrom == edges_.end()) {
            add(from, tvlAdd(knownTo->position, stemWidth(to, from)), false);
        }
        return;
    }
    std::optional<int32_t> anchor = capture(from, to, zones);
    // If only the second edge lies in a zone, it becomes the anchor. The width is then measured
    // from it, and its sign points back to the first edge.
    if (!anchor && (anchor = capture(to, from, zones))) {
        std::swap(from, to);
    }
    const int32_t position = anchor.value_or(toGrid(scaled(from)));
    add(from, position, displace);
    // A stem of no width adds a single edge.
    if (from != to) {
        add(to, tvlAdd(position, stemWidth(from, to)), displace);
    }
}

void tvlPsEdgeTable::addStem3(std::span<const int32_t, 6> values) {
    struct Stem {
        int64_t position, width;
    };
    Stem stems[] = {{values[0], values[1]}, {values[2], values[3]}, {values[4], values[5]}};
    std::ranges::sort(stems, {}, &Stem::position);
    const auto [first, middle, last] = stems;
    // Only the guard's two edges may be present, the outer stems must be equally wide, and the
    // middle one must be centred between them. Stems at 10, 55 and 110 with widths 20, 30 and 20
    // pass, as 2 * 55 + 30 = 10 + 110 + 20.
    if (edges_.size() != 2 || first.width != last.width ||
        2 * middle.position + middle.width != first.position + last.position + first.width) {
        return;
    }
    int32_t edge = tvlClamp(first.position);
    int32_t position = toGrid(scaled(edge));
    add(edge, position, false);
    const int64_t gap = middle.position - first.position - first.width;
    // Each step is rounded by itself, so the two equal gaps get the same number of pixels.
    for (const int64_t step : {first.width, gap, middle.width, gap, last.width}) {
        edge = tvlClamp(edge + step);
        position = tvlAdd(position, stemWidth(0, tvlClamp(step)));
        add(edge, position, false);
    }
}

void tvlPsEdgeTable::sort() {
    cmnSpend(cmnPrice::FontPoint, edges_.size());
    std::ranges::sort(edges_, {}, [](const Edge_t& e) { return std::pair(e.edge, e.position); });
    for (size_t i = 0; i < edges_.size(); ++i) {
        // The first edge is compared with itself, which gives it slope 0; coordinates below it
        // therefore take its place.
        const Edge_t& below = edges_[i - (i != 0)];
        const int64_t run = int64_t(edges_[i].edge) - below.edge;
        // The slope belongs to the stretch that ends at this edge. Edges 0 and 100 at places 0 and
        // 160 give 160 * 2048 / 100 = 3276.
        edges_[i].slope = run == 0 ? 0 : tvlClamp(((int64_t(edges_[i].position) - below.position) << kScaleBits) / run);
    }
    sorted_ = true;
}

int32_t tvlPsEdgeTable::map(int32_t coordinate) {
    if (!sorted_) {
        sort();
    }
    const auto above = std::ranges::lower_bound(edges_, coordinate, {}, &Edge_t::edge);
    if (above == edges_.end()) {
        return edges_.back().position;
    }
    // Measured back from the upper edge, so a coordinate on an edge gets exactly that edge's
    // place. In the example of sort, 50 goes to 160 - 80 = 80.
    return tvlSub(above->position, times(above->slope, int64_t(above->edge) - coordinate));
}

// Keeps a reference to the values, which must outlive this object.
tvlPsHints::tvlPsHints(const tvlPsPrivate_t& values, tvlPsMatrix_t m, const tvlBox_t& guard)
    : values_(values),
      matrix_(m),
      guard_(guard),
      isHuge_(std::max({tvlAbs(m.xx), tvlAbs(m.xy), tvlAbs(m.yx), tvlAbs(m.yy)}) >= kHugeEntry) {
    if (!isHuge_) {
        for (int32_t* entry : {&m.xx, &m.xy, &m.yx, &m.yy}) {
            *entry = std::abs(*entry) < kLeastEntry ? 0 : *entry;
        }
        matrix_ = m;
        // An upright glyph takes device x from the x table and device y from the y table; a
        // quarter turn exchanges them.
        deviceX_ = m.xx == 0 ? Source::YTable : m.xy == 0 ? Source::XTable : Source::Matrix;
        deviceY_ = m.yx == 0 ? Source::YTable : m.yy == 0 ? Source::XTable : Source::Matrix;
        // Both device axes following the same glyph axis would flatten the glyph to a line, so
        // neither is hinted.
        if (deviceX_ == deviceY_) {
            deviceX_ = deviceY_ = Source::Matrix;
        }
        // A table is scaled by the entry of the device axis that reads it, or by 0 if none does.
        x_.setScale(deviceX_ == Source::XTable   ? m.xx
                    : deviceY_ == Source::XTable ? m.yx
                                                 : 0,
                    deviceSnaps(values, m.xx, m.xy));
        y_.setScale(deviceY_ == Source::YTable   ? m.yy
                    : deviceX_ == Source::YTable ? m.xy
                                                 : 0,
                    deviceSnaps(values, m.yx, m.yy));
    }
    reset();
}

// The guard stems reach a whole glyph's width and height beyond it on every side.
void tvlPsHints::reset() {
    x_.clear();
    y_.clear();
    // With yMin 0 and yMax 700 the guard edges are -700 and 1400.
    const auto beyond = [](int64_t edge, int64_t opposite) { return tvlClamp(2 * edge - opposite); };
    addStem(false, beyond(guard_.yMin, guard_.yMax), beyond(guard_.yMax, guard_.yMin));
    addStem(true, beyond(guard_.xMin, guard_.xMax), beyond(guard_.xMax, guard_.xMin));
}

void tvlPsHints::addStem(bool vertical, int32_t from, int32_t to) {
    if (vertical) {
        x_.addVerticalStem(from, to);
    } else {
        y_.addHorizontalStem(from, to, values_.zones);
    }
}

int32_t tvlPsHints::deviceCoordinate(Source source, int32_t fromX, int32_t fromY, tvlPoint_t point) {
    switch (source) {
        case Source::XTable: return x_.map(point.x);
        case Source::YTable: return y_.map(point.y);
        default:
            // The huge case rounds once, after adding; the other rounds each product.
            return isHuge_ ? tvlRoundToLong((double(fromX) * point.x + double(fromY) * point.y) / (1 << kScaleBits))
                           : tvlAdd(times(fromX, point.x), times(fromY, point.y));
    }
}

tvlPoint_t tvlPsHints::transform(tvlPoint_t point) {
    return {deviceCoordinate(deviceX_, matrix_.xx, matrix_.xy, point),
            deviceCoordinate(deviceY_, matrix_.yx, matrix_.yy, point)};
}
