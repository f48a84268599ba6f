#pragma once

#include <vector>

#include "color/core/stages/cmmFunctor.h"

// The most samples (points x outputs) that any look-up table may hold: a CMYK table of the finest quality.
inline constexpr uint64_t kCmmMaxGridPoints = 65 * 65 * 65 * 65;
inline constexpr uint64_t kCmmMaxGridSamples = 4 * kCmmMaxGridPoints;

// The product of the sizes. Throws BadArgument for an empty grid and OutOfMemory for one above the bounds.
size_t cmmGridPointCount(std::span<const unsigned> gridSizes, unsigned outputs);

// Calls `visit(cmmInput_t coordinates)` for every point of a grid over 0..255, the last input varying fastest.
template <class Visit>
void cmmGridForEach(std::span<const unsigned> gridSizes, Visit&& visit) {
    std::vector<unsigned> index(gridSizes.size());
    std::vector<float> point(gridSizes.size());
    for (size_t axis = 0; axis != SIZE_MAX;) {
        visit(cmmInput_t(point));
        for (axis = gridSizes.size() - 1; axis != SIZE_MAX && ++index[axis] == gridSizes[axis]; --axis) {
            index[axis] = 0;
            point[axis] = 0;
        }
        if (axis != SIZE_MAX) {
            point[axis] = static_cast<float>(index[axis]) * 255.0f / static_cast<float>(gridSizes[axis] - 1);
        }
    }
}

// A colour look-up table with simplex interpolation. Grid point j of an input stands for 255 x j / scale(input);
// the last input varies fastest. Missing inputs count as 0, and only as many outputs are written as are asked for.
//
// Other interpolations derive from it: `class cmmGrid : public cmmCloneable<cmmGrid, cmmClut>`.
class cmmClut : public cmmCloneable<cmmClut, cmmFunctor> {
public:
    // One grid size per input. `table` has points x outputs values; without one the table is the identity ramp.
    cmmClut(std::span<const unsigned> gridSizes, unsigned outputs, std::vector<float> table = {});

    // Fills the table from a functor. Outputs that the functor does not have keep their values.
    void sample(cmmFunctor& functor);

    cmmArrayDesc_t<float> table() { return {outputs(), table_.size() / outputs(), table_.data()}; }
    cmmArrayDesc_t<const float> table() const { return {outputs(), table_.size() / outputs(), table_.data()}; }
    std::span<const unsigned> gridSizes() const { return gridSizes_; }
    // The distance in floats between neighbouring points along an input.
    size_t stride(unsigned input) const { return strides_[input]; }
    float scale(unsigned input) const { return static_cast<float>(std::max(gridSizes_[input], 2u) - 1); }

    void evaluate(cmmInput_t in, cmmOutput_t out) override;
    void reset() override;

protected:
    // Where a colour lies along one input: how far into its cell, and the distance to the cell's upper side
    // (0 at the last grid point, where the fraction is 0 too).
    struct Position {
        float fraction;
        size_t step;
    };

    // Fills positions(), in input order, and returns the table offset of the cell's lower corner.
    size_t locate(cmmInput_t in);
    std::span<const Position> positions() const { return positions_; }

private:
    std::vector<unsigned> gridSizes_;
    std::vector<size_t> strides_;
    std::vector<float> table_;
    std::vector<Position> positions_;
};
