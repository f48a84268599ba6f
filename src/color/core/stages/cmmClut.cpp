/*
 * Stores a colour table on a regular grid and interpolates in it. The constructor fixes the sizes
 * and strides; after that, sample() or reset() may refill the table, and evaluate() calls locate()
 * to find the cell and then blends its corners. positions_ is scratch space that evaluate()
 * overwrites, so one object must not evaluate on two threads at once.
 */
#include "color/core/stages/cmmClut.h"

#include "color/core/cmmStatus.h"

size_t cmmGridPointCount(std::span<const unsigned> gridSizes, unsigned outputs) {
    cmmRequire(!gridSizes.empty() && outputs > 0, cmmStatus_t::BadArgument);
    uint64_t points = 1;
    for (const unsigned size : gridSizes) {
        cmmRequire(size > 0, cmmStatus_t::BadArgument);
        points *= size;
        // Checked after each factor: the product stays within the limit before the next 32-bit
        // size, so 64 bits cannot overflow.
        cmmRequire(points <= kCmmMaxGridPoints, cmmStatus_t::OutOfMemory);
    }
    cmmRequire(points * outputs <= kCmmMaxGridSamples, cmmStatus_t::OutOfMemory);
    return points;
}

cmmClut::cmmClut(std::span<const unsigned> gridSizes, unsigned outputs, std::vector<float> table)
    : cmmCloneable(static_cast<unsigned>(gridSizes.size()), outputs),
      gridSizes_(gridSizes.begin(), gridSizes.end()),
      strides_(gridSizes.size()),
      table_(std::move(table)),
      positions_(gridSizes.size()) {
    const size_t samples = cmmGridPointCount(gridSizes, outputs) * outputs;
    size_t stride = samples;
    for (unsigned i = 0; i < inputs(); ++i) {
        // For three inputs of 17 points and three outputs, 14739 samples give strides of 867, 51
        // and 3.
        stride /= gridSizes[i];
        strides_[i] = stride;
    }
    if (table_.empty()) {
        table_.resize(samples);
        cmmClut::reset();
    }
    cmmRequire(table_.size() == samples, cmmStatus_t::BadArgument);
}

void cmmClut::sample(cmmFunctor& functor) {
    std::vector<float> in(functor.inputs());
    std::vector<float> out(functor.outputs());
    float* entry = table_.data();
    cmmGridForEach(gridSizes_, [&](cmmInput_t point) {
        // Grid inputs that the functor lacks are dropped, and functor inputs beyond the grid stay
        // 0.
        std::copy_n(point.begin(), std::min(point.size(), in.size()), in.begin());
        functor.evaluate(in, out);
        std::copy_n(out.begin(), std::min<size_t>(out.size(), outputs()), entry);
        entry += outputs();
    });
}

void cmmClut::reset() {
    float* entry = table_.data();
    cmmGridForEach(gridSizes_, [&](cmmInput_t point) {
        for (unsigned c = 0; c < outputs(); ++c) {
            *entry++ = c < point.size() ? point[c] : 0.0f;
        }
    });
}

size_t cmmClut::locate(cmmInput_t in) {
    size_t base = 0;
    for (unsigned i = 0; i < inputs(); ++i) {
        const float place = i < in.size() ? cmmClampLevel(in[i]) * scale(i) / 255.0f : 0.0f;
        const auto cell = static_cast<unsigned>(place);
        const unsigned last = gridSizes_[i] - 1;
        // With 17 points, 100 lies at 6.27: cell 6, fraction 0.27. At the last point the step is
        // 0, so evaluate() cannot read past the table.
        positions_[i] = cell < last ? Position{place - static_cast<float>(cell), strides_[i]} : Position{0, 0};
        base += strides_[i] * std::min(cell, last);
    }
    return base;
}

void cmmClut::evaluate(cmmInput_t in, cmmOutput_t out) {
    const float* corner = table_.data() + locate(in);
    // Largest fraction first. An insertion sort, because there are only a few and it must not allocate.
    for (size_t i = 1; i < positions_.size(); ++i) {
        for (size_t j = i; j > 0 && positions_[j - 1].fraction < positions_[j].fraction; --j) {
            std::swap(positions_[j - 1], positions_[j]);
        }
    }
    for (size_t c = 0; c < std::min<size_t>(out.size(), outputs()); ++c) {
        const float* entry = corner + c;
        float value = *entry;
        for (const Position& position : positions_) {
            // Walks from the lower corner along one input at a time. Sorted fractions of 0.7 and
            // 0.2 weight the three corners visited by 0.3, 0.5 and 0.2.
            value += (entry[position.step] - *entry) * position.fraction;
            entry += position.step;
        }
        out[c] = value;
    }
}
