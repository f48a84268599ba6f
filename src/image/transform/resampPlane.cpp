// One walker over the covered spans, and a sampler for each filter and kind of sample. A sampler turns a position on
// one axis into `Taps`, and the taps of both axes into a pixel.
#include "image/transform/resampPlane.h"

#include <xpsfilter/vnoConstants.h>

#include "kernels/pixBits.h"
#include "kernels/planes/cvtSamples.h"

// The enumerators carry the numbers of the XPS filter's constants, so a kind can be cast to one
// without a table. Reordering the enum stops the build here.
static_assert(uint32_t(resampSampleKind::ScRgb) == VNO_ITDT_INT_SC &&
              uint32_t(resampSampleKind::Float) == VNO_ITDT_FLOAT &&
              uint32_t(resampSampleKind::Fixed) == VNO_ITDT_FIXEDPOINT &&
              uint32_t(resampSampleKind::SharedExponent) == VNO_ITDT_RGBE);

namespace {

// Limits that keep the positions along a row within 64 bits, whatever the matrix.
constexpr int64_t kLargestStep = int64_t(1) << 44;
// A row starts within 2^61 and moves by at most 2^44 per pixel, so even 2^18 pixels add no more
// than 2^62 and the sum stays below 2^63.
constexpr int64_t kFarthestPosition = int64_t(1) << 61;

// To 16.16 fixed point: 1.5 becomes 98304. The limit applies to the fixed-point number, not to
// `value`.
int64_t toFixed(float value, int64_t limit) { return std::clamp(cmnRound<int64_t>(value * 65536), -limit, limit); }

// One axis of the source: the readable positions, and how far apart they lie in memory.
struct Axis_t {
    // Both ends are inclusive, and `first` must not exceed `last`, since std::clamp has no defined
    // result for reversed limits.
    int64_t first, last;
    // `offset` leads from the source rectangle to the pixels in memory. `pitch` is the stride for
    // lines; for columns it is the pixel size in bytes, or in bits when a pixel is smaller than a
    // byte.
    int64_t offset, pitch;

    // The shift rounds down for negative positions too, so -0.25 gives -1 before the clamp.
    int64_t whole(int64_t position) const { return std::clamp(position >> 16, first, last); }
    // Clamping here lets filters ask for neighbours beyond the edge: they get the edge pixel
    // again. With first 0, last 9, offset 3 and pitch 4, index 10 gives (9 + 3) * 4 = 48.
    ptrdiff_t address(int64_t index) const { return (std::clamp(index, first, last) + offset) * pitch; }
};

// A count that is known when compiling, unless it is 0.
template <uint32_t Fixed>
struct Count_t {
    uint32_t value;

    // `value` is ignored when `Fixed` is set, which is why such counts may be left
    // zero-initialised.
    operator ptrdiff_t() const { return Fixed ? Fixed : value; }
};

// Positions belong to pixel centres, so dropping the fraction picks the source pixel that contains
// the centre.
struct NearestTaps {
    using Taps = ptrdiff_t;

    static Taps taps(const Axis_t& axis, int64_t position) { return axis.address(position >> 16); }
};

template <uint32_t Bytes>
struct NearestBytes : NearestTaps {
    Count_t<Bytes> bytes;

    // Both taps are byte offsets here, so their sum addresses the pixel. The pixel is moved as a
    // whole, whatever its samples mean.
    void operator()(uint8_t* row, ptrdiff_t x, const uint8_t* source, Taps column, Taps line) const {
        std::memcpy(row + x * bytes, source + (line + column), size_t(bytes));
    }
};

// Columns are addressed in bits.
struct NearestPacked : NearestTaps {
    int bits;

    // The column tap counts bits and the line tap bytes, so the two cannot be added as in
    // NearestBytes. Several pixels share a byte, hence the bit field for the write.
    void operator()(uint8_t* row, ptrdiff_t x, const uint8_t* source, Taps column, Taps line) const {
        pixField(x * bits, bits).combine(row, pixField(column, bits).load(source + line), pixOpCopy{});
    }
};

template <class SampleType, int32_t BlackLevel = 0>
struct Samples {
    using Sample = SampleType;
    // The sample value that stands for zero. The filters weigh distances from it and add it back
    // at the end.
    static constexpr int32_t kBlack = BlackLevel;
};

template <class Kind, uint32_t Channels>
struct Bilinear {
    using Sample = typename Kind::Sample;
    // Taps must hold everything on their axis that influences a pixel: walkUpright compares them
    // to decide whether a row may be copied from the one above.
    struct Taps {
        ptrdiff_t near, far;
        int32_t fraction;

        friend bool operator==(const Taps&, const Taps&) = default;
    };

    Count_t<Channels> channels;
    ptrdiff_t pixelBytes;

    // Position 2.5, or 0x28000, gives pixels 2 and 3 with fraction 0x8000. The mask suits the
    // downward shift in whole(), so the fraction is never negative.
    static Taps taps(const Axis_t& axis, int64_t position) {
        const int64_t index = axis.whole(position);
        return {axis.address(index), axis.address(index + 1), int32_t(position & 0xFFFF)};
    }

    // The first digit of each p is the column and the second the line: p10 is the far column on
    // the near line.
    static float mix(float p00, float p10, float p01, float p11, int32_t fx, int32_t fy) {
        const float a = float(fx) / 65536, b = float(fy) / 65536;
        return ((p00 + p11 - p10 - p01) * a + (p01 - p00)) * b + (p10 - p00) * a + p00;
    }

    // The weights have as many bits as leave the products within 32.
    static int32_t mix(int32_t p00, int32_t p10, int32_t p01, int32_t p11, int32_t fx, int32_t fy) {
        // With 8-bit samples the twist is at most 510 * 32767, about 2^24; with 16-bit samples and
        // 12-bit weights it is about 2^29.
        constexpr int kBits = sizeof(Sample) == 1 ? 15 : 12;
        constexpr int32_t kOne = 1 << kBits, kHalf = kOne / 2 - 1;
        const int32_t a = fx >> (16 - kBits), b = fy >> (16 - kBits);
        const int32_t twist = (p11 - p10 - p01 + p00) * a;
        // Multiplying the whole twist by b could pass 32 bits, so its quotient and remainder by
        // kOne are multiplied apart. kHalf is one less than half, so exact halves go down: halfway
        // between 0 and 255 in 8 bits, the sum is 255 * 16384 + 16383 = 4194303, and dividing by
        // 32768 gives 127.
        const int32_t sum = (p01 - p00 + twist / kOne) * b + (twist % kOne * b + kHalf) / kOne + (p10 - p00) * a +
                            (p00 - Kind::kBlack) * kOne + kHalf;
        return sum / kOne + Kind::kBlack;
    }

    void operator()(uint8_t* row, ptrdiff_t x, const uint8_t* source, const Taps& column, const Taps& line) const {
        for (ptrdiff_t c = 0; c < channels; ++c) {
            // The unary plus turns integer samples into int, which selects the fixed-point mix;
            // float samples select the other. The result lies between the four samples, so
            // converting it back needs no saturation.
            const auto at = [&](ptrdiff_t u, ptrdiff_t v) { return +pixLoad<Sample>(source + (v + u), c); };
            pixStore<Sample>(
                row + x * pixelBytes, c,
                Sample(mix(at(column.near, line.near), at(column.far, line.near), at(column.near, line.far),
                           at(column.far, line.far), column.fraction, line.fraction)));
        }
    }
};

// Sixteen taps per pixel, four on each axis. The weights depend on the fraction alone and are
// worked out once per axis position, not per channel.
template <class Kind, uint32_t Channels>
struct BSpline {
    using Sample = typename Kind::Sample;
    struct Taps {
        ptrdiff_t address[4];
        float weight[4];

        friend bool operator==(const Taps&, const Taps&) = default;
    };

    Count_t<Channels> channels;
    ptrdiff_t pixelBytes;

    // With fraction 0 the weights are 1/6, 4/6, 1/6 and 0; with one half they are 1/48, 23/48,
    // 23/48 and 1/48. So even a position exactly on a pixel blends in its neighbours: the pixel
    // keeps 2/3 on each axis, 4/9 in all.
    static Taps taps(const Axis_t& axis, int64_t position) {
        constexpr float kSixth = 0.16666667f;
        const float t = float(position & 0xFFFF) * 1.5258789e-5f;
        const auto cube = [t](float n) { return (n - t) * (n - t) * (n - t); };
        const float c1 = cube(1), c2 = cube(2), c3 = cube(3), c4 = cube(4);
        const int64_t index = axis.whole(position);
        return {{axis.address(index - 1), axis.address(index), axis.address(index + 1), axis.address(index + 2)},
                {c1 * kSixth, (c2 - 4 * c1) * kSixth, (c3 - 4 * c2 + 6 * c1) * kSixth,
                 (c4 - 4 * c3 + 6 * c2 - 4 * c1) * kSixth}};
    }

    void operator()(uint8_t* row, ptrdiff_t x, const uint8_t* source, const Taps& column, const Taps& line) const {
        for (ptrdiff_t c = 0; c < channels; ++c) {
            float sum = 0;
            for (int j = 0; j < 4; ++j) {
                float across = 0;
                for (int i = 0; i < 4; ++i) {
                    const Sample tap = pixLoad<Sample>(source + (line.address[j] + column.address[i]), c);
                    // Subtracting black first makes the weights act on the light value, not on the
                    // offset encoding.
                    across += float(tap - Kind::kBlack) * column.weight[i];
                }
                sum += across * line.weight[j];
            }
            if constexpr (std::is_floating_point_v<Sample>) {
                pixStore<Sample>(row + x * pixelBytes, c, sum);
            } else {
                // The conversion to int drops the fraction, so integer results move towards black
                // by less than one step. Saturation catches sums that leave the sample's range;
                // float samples above are stored unbounded.
                pixStore<Sample>(row + x * pixelBytes, c, cmnSaturate<Sample>(int32_t(sum) + Kind::kBlack));
            }
        }
    }
};

struct Walk_t {
    // `readable` has exclusive right and bottom edges, and Axis_t wants inclusive ones. It must
    // therefore hold at least one pixel.
    explicit Walk_t(const resampJob_t& job)
        : columns{job.readable.left, job.readable.right - 1, job.sourceOffset.x,
                  job.format.bits() < 8 ? job.format.bits() : job.format.bits() / 8},
          lines{job.readable.top, job.readable.bottom - 1, job.sourceOffset.y, job.source.stride} {}

    Axis_t columns, lines;
};

// For maps where u or v changes along both axes. Taps are computed for each pixel, since neither
// columns nor rows can share them.
template <class Sampler>
void walkTurned(const resampJob_t& job, const Sampler sampler) {
    const Walk_t walk(job);
    const uint8_t* source = job.source.bits;
    const auto [du, dv] = job.map.alongRow();
    for (int32_t y = 0; y < std::ssize(job.spans); ++y) {
        const auto [start, end] = job.spans[size_t(y)];
        // at() is asked once per row. From there u and v advance by integer addition, which adds
        // no rounding of its own. Spans count from the target's first pixel, the map from the
        // placement's bounds, hence targetOrigin.
        auto [u, v] = job.map.at(int64_t(job.targetOrigin.x) + start, int64_t(job.targetOrigin.y) + y);
        uint8_t* row = job.target.row(y);
        for (ptrdiff_t x = start; x < end; ++x, u += du, v += dv) {
            sampler(row, x, source, Sampler::taps(walk.columns, u), Sampler::taps(walk.lines, v));
        }
    }
}

// Here every row has the same column taps, and a row with the taps of the one above is a copy of it.
template <class Sampler>
void walkUpright(const resampJob_t& job, const Sampler sampler) {
    const Walk_t walk(job);
    const uint8_t* source = job.source.bits;
    const pixSurface_t target{
        .bits = job.target.bits, .stride = job.target.stride, .bitsPerPixel = int32_t(job.format.bits())};
    // Indexed by target column, and grown to the largest span end met so far. Columns left of a
    // span get an entry too, so that taps[x] needs no offset.
    std::vector<typename Sampler::Taps> columns;
    typename Sampler::Taps previous{};
    for (int32_t y = 0; y < std::ssize(job.spans); ++y) {
        const resampSpan_t span = job.spans[size_t(y)];
        while (std::ssize(columns) < span.end) {
            // Row 0 serves for all rows, because u does not depend on the row in an upright map.
            columns.push_back(Sampler::taps(walk.columns, job.map.at(job.targetOrigin.x + std::ssize(columns), 0).u));
        }
        const auto line = Sampler::taps(walk.lines, job.map.at(0, int64_t(job.targetOrigin.y) + y).v);
        // The spans must agree as well, since the row above holds drawn pixels only within its
        // own. In a threefold nearest-neighbour enlargement about two rows in three are copies;
        // smooth filters also compare the fraction, so they match less often.
        if (y > 0 && line == previous && span == job.spans[size_t(y - 1)]) {
            resampCopySpan(target, span, y, y - 1);
            continue;
        }
        uint8_t* row = target.row(y);
        // Taken after the loop that adds columns, because growth may move the vector's storage.
        const auto* taps = columns.data();
        for (ptrdiff_t x = span.start; x < span.end; ++x) {
            sampler(row, x, source, taps[x], line);
        }
        // A copied row skips this, as its taps equal `previous` already.
        previous = line;
    }
}

template <class Sampler>
void walk(const resampJob_t& job, Sampler sampler) {
    job.map.isUpright() ? walkUpright(job, sampler) : walkTurned(job, sampler);
}

// Copies pixels without interpreting them, so it also serves palette indices and encodings that
// the smooth filters do not handle. Sizes outside the list run the loop with a count read at run
// time.
void resampNearest(const resampJob_t& job) {
    const uint32_t bits = job.format.bits();
    if (bits < 8) {
        walk(job, NearestPacked{{}, int(bits)});
    } else if (!pixWithConstant<1u, 2u, 3u, 4u, 6u>(bits / 8, [&](auto bytes) { walk(job, NearestBytes<bytes>{}); })) {
        walk(job, NearestBytes<0>{{}, {bits / 8}});
    }
}

template <template <class, uint32_t> class Filter, class Kind>
void resampSmoothAs(const resampJob_t& job) {
    const uint32_t channels = job.format.channels;
    const ptrdiff_t pixelBytes = job.format.bits() / 8;
    // Nearly every image has 8-bit samples, so only those get a loop for each common channel count.
    if constexpr (sizeof(typename Kind::Sample) == 1) {
        if (pixWithConstant<1u, 3u, 4u>(channels, [&](auto n) { walk(job, Filter<Kind, n>{{}, pixelBytes}); })) {
            return;
        }
    }
    walk(job, Filter<Kind, 0>{{channels}, pixelBytes});
}

template <template <class, uint32_t> class Filter>
void resampSmooth(const resampJob_t& job) {
    const resampSampleKind kind = resampSampleKindOf(job.format);
    // Mixing palette indices would yield unrelated colours. Depth 0 matches no branch below, so
    // indexed planes end at the nearest neighbour, as do 16-bit floats.
    const uint32_t depth = job.format.has(gphPlaneFormatFlag::Indexed) ? 0 : job.format.bitsPerChannel();
    if (kind == resampSampleKind::Integer && depth == 8) {
        resampSmoothAs<Filter, Samples<uint8_t>>(job);
    } else if (kind == resampSampleKind::Integer && depth == 16) {
        resampSmoothAs<Filter, Samples<uint16_t>>(job);
    } else if (kind == resampSampleKind::ScRgb && depth == 16) {
        resampSmoothAs<Filter, Samples<uint16_t, kScRgbZero>>(job);
    } else if (kind == resampSampleKind::Float && depth == 32) {
        resampSmoothAs<Filter, Samples<float>>(job);
    } else {
        resampNearest(job);
    }
}

}  // namespace

// Only the linear part of the transform is inverted; the translation is replaced by aligning the
// two centres. For a scale of 2, a source width of 10 and a box width of 20, start is 5 - 5 +
// 0.25, or 16384, and the step is 32768: device pixels 0 and 1 fall into source pixel 0, pixels 2
// and 3 into pixel 1.
resampMap::resampMap(const gphImagePlacement_t& placement) {
    const cmnMatrix_t& forward = placement.transform;
    const cmnMatrix_t m = cmnMatrix_t(forward.m11, forward.m12, forward.m21, forward.m22, 0, 0).invert();
    const cmnPoint_t centre = m.transformVector({placement.boundsF.width() / 2, placement.boundsF.height() / 2});
    alongRow_ = {toFixed(m.m11, kLargestStep), toFixed(m.m12, kLargestStep)};
    alongColumn_ = {toFixed(m.m21, kLargestStep), toFixed(m.m22, kLargestStep)};
    start_ = {
        toFixed(float(placement.source.width()) / 2 - centre.x + (m.m11 * 0.5f + m.m21 * 0.5f), kFarthestPosition),
        toFixed(float(placement.source.height()) / 2 - centre.y + (m.m12 * 0.5f + m.m22 * 0.5f), kFarthestPosition)};
}

resampMap::Position_t resampMap::at(int64_t x, int64_t y) const {
    // The products are formed in 128 bits and clamped afterwards, which leaves walkTurned room to
    // add its steps in 64.
    const auto sum = [=](__int128 start, __int128 perColumn, __int128 perRow) {
        return int64_t(std::clamp<__int128>(start + x * perColumn + y * perRow, -kFarthestPosition, kFarthestPosition));
    };
    return {sum(start_.u, alongRow_.u, alongColumn_.u), sum(start_.v, alongRow_.v, alongColumn_.v)};
}

// Decoded scRGB planes carry their encoding beside the scRGB flag.
resampSampleKind resampSampleKindOf(const gphPlaneFormat_t& format) {
    using enum gphPlaneFormatFlag;
    // The encodings are tested before ScRgb. The other way round, a decoded plane with both flags
    // would be taken for 16-bit integer scRGB.
    return format.has(Half | Float)     ? resampSampleKind::Float
           : format.has(Fixed)          ? resampSampleKind::Fixed
           : format.has(SharedExponent) ? resampSampleKind::SharedExponent
           : format.has(ScRgb)          ? resampSampleKind::ScRgb
                                        : resampSampleKind::Integer;
}

void resampPlane(const resampJob_t& job, cfgResample method) {
    switch (method) {
        case cfgResample::Bilinear: resampSmooth<Bilinear>(job); break;
        case cfgResample::Bicubic: resampSmooth<BSpline>(job); break;
        default: resampNearest(job); break;
    }
}

void resampCopyPixel(uint8_t* row, uint32_t bitsPerPixel, int64_t to, int64_t from) {
    pixCombineBits(row, to * bitsPerPixel, row, from * bitsPerPixel, bitsPerPixel, pixOpCopy{});
}

// Rows are addressed in bits, so this works for packed pixels as well. Both rows use the same
// columns.
void resampCopySpan(const pixSurface_t& plane, resampSpan_t span, int32_t toRow, int32_t fromRow) {
    if (!span.isEmpty()) {
        const int64_t depth = plane.bitsPerPixel;
        pixCombineBits(plane.row(toRow), span.start * depth, plane.row(fromRow), span.start * depth,
                       (span.end - span.start) * depth, pixOpCopy{});
    }
}

// The sides come first. The top and bottom rows then copy complete neighbours, and the corners are
// filled along with them. A side with a border needs a pixel next to it, at index 1 or at size -
// 2.
void resampPadEdges(const pixSurface_t& plane, gphImageMargins_t borders) {
    const auto depth = uint32_t(plane.bitsPerPixel);
    for (int32_t y = borders.top; y < plane.height - borders.bottom; ++y) {
        if (borders.left) {
            resampCopyPixel(plane.row(y), depth, 0, 1);
        }
        if (borders.right) {
            resampCopyPixel(plane.row(y), depth, plane.width - 1, plane.width - 2);
        }
    }
    if (borders.top) {
        resampCopySpan(plane, {0, plane.width}, 0, 1);
    }
    if (borders.bottom) {
        resampCopySpan(plane, {0, plane.width}, plane.height - 1, plane.height - 2);
    }
}
