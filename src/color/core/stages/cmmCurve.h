#pragma once

#include <vector>

#include "color/core/stages/cmmFunctor.h"

// Forward and inverse kinds alternate. What one row of the table holds for each channel:
enum class cmmCurveKind_t : unsigned {
    Linear,  // one sample; the rows are evenly spaced over 0..255
    InversLinear,
    Gamma,  // one parameter times 255; the rows are g, a, b, c, d, e, f of (ax + b)^g + e from d up, cx + f below
    InversGamma,
    Bezier,  // x, y, incoming handle x and y, outgoing handle x and y
    InversBezier,
    CubicSpline,  // x, y, second derivative
    InversCubicSpline,
    Spline,  // x and `order` Taylor coefficients
    InversSpline,
};

// One curve per channel. Evaluation handles as many channels as it is given; a curve without rows copies.
//
// The table starts as the identity ramp. After changing the points of a Bezier or spline kind, call prepare().
class cmmCurve final : public cmmCloneable<cmmCurve, cmmFunctor> {
public:
    // The first two value groups of the kinds that pass through points.
    static constexpr unsigned kX = 0;
    static constexpr unsigned kY = 1;

    // `order` counts only for the Spline kinds. Throws BadArgument for an order of 0 there, or an absurd size.
    cmmCurve(unsigned channels, size_t rows, cmmCurveKind_t kind, unsigned order = 0);
    // One channel of a Linear or Gamma kind, or its inverse, from its rows.
    cmmCurve(cmmCurveKind_t kind, cmmInput_t rows);

    cmmCurveKind_t kind() const { return kind_; }
    size_t rows() const { return rows_; }
    bool passesThroughPoints() const { return kind_ >= cmmCurveKind_t::Bezier; }

    // Group g of channel c lies at g x channels + c of its row.
    cmmArrayDesc_t<float> table();
    cmmArrayDesc_t<const float> table() const { return {groups_ * inputs(), rows_, table_.data()}; }
    float& at(size_t row, unsigned group, unsigned channel) { return table()[row][group * inputs() + channel]; }
    float at(size_t row, unsigned group, unsigned channel) const { return table()[row][group * inputs() + channel]; }

    // Derives handles or second derivatives from the points.
    void prepare();
    // Turns the curve into its partner kind.
    void invert();

    float value(unsigned channel, float input);
    void evaluate(cmmInput_t in, cmmOutput_t out) override;
    void reset() override;

private:
    // What evaluation would otherwise work out from one channel's rows at every call.
    struct Digest {
        size_t firstMoving = 0;  // InversLinear: the end of the run of equal samples at the start,
        size_t lastMoving = 0;   // and the start of the one at the end
        // InversLinear, when the samples never fall: the interval that each whole level 0..255 lies in.
        std::vector<uint32_t> intervals;
        double g = 1, a = 1, b = 0, c = 1, d = 0, e = 0, f = 0;
    };

    bool _isInverse() const { return static_cast<unsigned>(kind_) & 1; }
    float _read(size_t row, unsigned group, unsigned channel) const { return at(row, group, channel); }
    void _digest();
    void _indexIntervals(unsigned channel, Digest& digest) const;
    void _prepareBezier(unsigned channel);
    void _prepareSpline(unsigned channel);
    float _linear(unsigned channel, float input) const;
    float _inverseLinear(unsigned channel, float input) const;
    float _gamma(unsigned channel, float input) const;
    float _inverseGamma(unsigned channel, float input) const;
    float _throughPoints(unsigned channel, float input) const;

    cmmCurveKind_t kind_;
    size_t rows_;
    unsigned groups_;
    std::vector<float> table_;
    std::vector<Digest> digests_;
    bool digested_ = false;
};
