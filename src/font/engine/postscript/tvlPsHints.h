#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "font/engine/postscript/tvlPsFontDict.h"

// Charstring units to sixteenths of a pixel, with 11 fraction bits: device x = xx x + xy y, device y = yx x + yy y.
struct tvlPsMatrix_t {
    int32_t xx = 0, xy = 0, yx = 0, yy = 0;
};

// The stem edges along one axis of the glyph, each with its place on the pixel grid.
class tvlPsEdgeTable {
public:
    using Zones = std::span<const tvlPsPrivate_t::Zone_t>;

    // `snaps` are the favoured stem widths on the device.
    void setScale(int32_t scale, std::vector<int32_t> snaps);

    void clear() { edges_.clear(); }
    // Where two edges want the same place, the earlier vertical one keeps it, but the later horizontal one takes it.
    void addVerticalStem(int32_t from, int32_t to) { addStem(from, to, {}, false); }
    void addHorizontalStem(int32_t from, int32_t to, Zones zones) { addStem(from, to, zones, true); }
    // Three evenly spaced stems, as position and width, kept evenly spaced. Only as the first stems after the guard.
    void addStem3(std::span<const int32_t, 6> stems);

    // Between two edges a coordinate keeps its proportion; beyond the outermost it takes that edge's place.
    int32_t map(int32_t coordinate);

private:
    struct Edge_t {
        int32_t edge, position, slope = 0;
    };

    int32_t scaled(int64_t units) const;
    int32_t stemWidth(int32_t from, int32_t to) const;
    std::optional<int32_t> capture(int32_t edge, int32_t other, Zones zones) const;
    void addStem(int32_t from, int32_t to, Zones zones, bool displace);
    void add(int32_t edge, int32_t position, bool displace);
    void sort();

    int32_t scale_ = 0;
    std::vector<int32_t> snaps_;
    std::vector<Edge_t> edges_;
    bool sorted_ = false;
};

// Takes the points of one glyph to the device. Each device axis that follows one axis of the glyph alone is hinted:
// stem edges go on the grid, and the points between them follow.
class tvlPsHints {
public:
    // `guard` bounds the glyph; the edges round it anchor the mapping where no stem does.
    tvlPsHints(const tvlPsPrivate_t& values, tvlPsMatrix_t matrix, const tvlBox_t& guard);

    // Forgets all stems.
    void reset();
    void addStem(bool vertical, int32_t from, int32_t to);
    void addStem3(bool vertical, std::span<const int32_t, 6> stems) { (vertical ? x_ : y_).addStem3(stems); }

    tvlPoint_t transform(tvlPoint_t point);

private:
    enum class Source { Matrix, XTable, YTable };

    int32_t deviceCoordinate(Source source, int32_t fromX, int32_t fromY, tvlPoint_t point);

    const tvlPsPrivate_t& values_;
    tvlPsMatrix_t matrix_;
    tvlBox_t guard_;
    bool isHuge_;
    Source deviceX_ = Source::Matrix;
    Source deviceY_ = Source::Matrix;
    tvlPsEdgeTable x_, y_;
};
