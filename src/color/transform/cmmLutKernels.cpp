#include "color/transform/cmmLutKernels.h"

#include <cstring>

namespace {

// As a channel count of a kernel: read from the table at run time.
constexpr unsigned kAny = 0;

// One buffer's side of a call, resolved once so that the loops test no layout.
template <class Byte>
struct Walk {
    Byte* first;
    ptrdiff_t pixelStep;
    ptrdiff_t rowStep;
    std::array<uint16_t, cmmPixelBuffer_t::kMaxChannels> offsets;  // of the channels in a pixel, in bytes

    Walk(Byte* pixels, const cmmPixelBuffer_t& buffer, unsigned channels, bool mirrorsThree)
        : first(pixels),
          pixelStep(static_cast<ptrdiff_t>(buffer.pixelBytes())),
          rowStep(static_cast<ptrdiff_t>(buffer.rowBytes())) {
        // Three reversed channels are the first three samples, even where the pixel has a fourth.
        const bool mirrored = mirrorsThree && channels == 3 && buffer.order() == cmmChannelOrder_t::Reversed;
        for (unsigned c = 0; c < channels; ++c) {
            offsets[c] = static_cast<uint16_t>((mirrored ? 2 - c : buffer.position(c)) * buffer.sampleSize());
        }
    }

    void reverse(ptrdiff_t& step, uint32_t count) {
        first += step * (count - 1);
        step = -step;
    }
};

struct Job {
    Walk<const uint8_t> from;
    Walk<uint8_t> to;
    uint32_t width;
    uint32_t rows;

    Job(unsigned inputs, unsigned outputs, const cmmPixelBuffer_t& source, cmmPixelBuffer_t& destination)
        : from(source.pixels(), source, inputs, true),
          to(destination.pixels(), destination, outputs, inputs == 3 || inputs == 4),
          width(std::min(source.width(), destination.width())),
          rows(width ? std::min(source.rows(), destination.rows()) : 0) {
        if (inputs == 3 && outputs == 1) {
            to.offsets[0] = 0;
        }
        if (from.first != to.first || rows == 0) {
            return;
        }
        // Pixels that grow in place are converted from the far end, so that none is overwritten before it is read.
        if (from.pixelStep < to.pixelStep) {
            from.reverse(from.pixelStep, width);
            to.reverse(to.pixelStep, width);
        }
        if (from.rowStep < to.rowStep) {
            from.reverse(from.rowStep, rows);
            to.reverse(to.rowStep, rows);
        }
    }
};

template <class T>
T load(const uint8_t* address) {
    T value;
    std::memcpy(&value, address, sizeof value);
    return value;
}

// Four 8-bit grid samples, each in a 16-bit lane, where a weighted sum of them has room. Samples 1 and 2 change places.
uint64_t spread(const uint8_t* samples) {
    static_assert(std::endian::native == std::endian::little);
    const uint64_t packed = load<uint32_t>(samples);
    return (packed | packed << 24) & 0x00ff00ff00ff00ff;
}

// Converts one pixel: from a table of Sample, N inputs of In to M outputs of Out.
//
// It holds by value all that it needs. Stores to pixels may alias anything, so what a loop reads through a
// pointer would be read again for every pixel.
template <class Sample, unsigned N, unsigned M, class In, class Out>
class Kernel {
public:
    using Lut = cmmLut_t<Sample>;
    static constexpr unsigned kInputRoom = N == kAny ? Lut::kMaxInputs : N;
    static constexpr unsigned kOutputRoom = M == kAny ? cmmPixelBuffer_t::kMaxChannels : M;
    using Input = std::array<In, kInputRoom>;
    using Output = std::array<Out, kOutputRoom>;

    explicit Kernel(const Lut& lut)
        : lut_(lut),
          samples_(lut.samples().data()),
          bytePlaces_(lut.bytePlaces()),
          inputs_(lut.inputs()),
          outputs_(lut.outputs()) {
        for (unsigned k = 0; k < inputs(); ++k) {
            strides_[k] = lut.stride(k);
        }
    }

    unsigned inputs() const { return N == kAny ? inputs_ : N; }
    unsigned outputs() const { return M == kAny ? outputs_ : M; }

    void convert(const Input& in, Output& out) const {
        if constexpr (N == 1) {
            lookUp(in[0], out);
        } else {
            interpolate(in, out);
        }
    }

private:
    // A simplex of the grid: n + 1 corners, whose weights add up to the table's full scale.
    struct Simplex {
        std::array<const Sample*, kInputRoom + 1> corners;
        std::array<uint32_t, kInputRoom + 1> weights;
    };

    void lookUp(In sample, Output& out) const {
        if constexpr (sizeof(Sample) == 1) {
            std::copy_n(samples_ + sample * outputs(), outputs(), out.begin());
        } else {
            // Divided by 15, not 16, so that the largest sample reaches the last point.
            const int32_t x = sizeof(In) == 1 ? sample * 257 : sample;
            const Sample* point = samples_ + (x >> 4) * outputs();
            for (unsigned c = 0; c < outputs(); ++c) {
                const int32_t value = point[c] + (point[c + outputs()] - point[c]) * (x & 15) / 15;
                out[c] = static_cast<Out>(sizeof(Out) == 1 ? value >> 8 : value);
            }
        }
    }

    cmmGridPlace_t place(unsigned input, In sample) const {
        if constexpr (sizeof(In) == 1) {
            return bytePlaces_[input * 256 + sample];
        } else {
            return lut_.placeOf(input, lut_.range(input).map(sample));
        }
    }

    // From the cell's lower corner, one step along each input in the order of falling fractions. Each fraction is
    // sorted with its stride in one word, by exchanges that need no branch.
    Simplex locate(const Input& in) const {
        std::array<uint64_t, kInputRoom> steps;
        const Sample* corner = samples_;
        for (unsigned k = 0; k < inputs(); ++k) {
            const cmmGridPlace_t at = place(k, in[k]);
            corner += at.offset;
            uint64_t step = uint64_t{at.fraction} << 32 | strides_[k];
            for (unsigned j = 0; j < k; ++j) {
                const uint64_t larger = steps[j] > step ? steps[j] : step;
                step ^= steps[j] ^ larger;
                steps[j] = larger;
            }
            steps[k] = step;
        }
        Simplex simplex;
        uint32_t previous = Lut::kFull;
        for (unsigned k = 0; k < inputs(); ++k) {
            const auto fraction = static_cast<uint32_t>(steps[k] >> 32);
            simplex.corners[k] = corner;
            simplex.weights[k] = previous - fraction;
            corner += static_cast<uint32_t>(steps[k]);
            previous = fraction;
        }
        simplex.corners[inputs()] = corner;
        simplex.weights[inputs()] = previous;
        return simplex;
    }

    static Out scaled(uint32_t sum) {
        if constexpr (sizeof(Out) == sizeof(Sample)) {
            return static_cast<Out>(sum / Lut::kFull);
        } else if constexpr (N == kAny) {
            return static_cast<Out>(sum / (65535 * 256));
        } else {
            return static_cast<Out>((sum / 2 + 4210623) / 8421247);  // sum / (65535 x 257), rounded
        }
    }

    void interpolate(const Input& in, Output& out) const {
        const Simplex simplex = locate(in);
        if constexpr (sizeof(Sample) == 1 && (M == 3 || M == 4)) {
            uint64_t sums = 0;
            for (unsigned k = 0; k <= inputs(); ++k) {
                sums += spread(simplex.corners[k]) * simplex.weights[k];
            }
            // floor(s / 255) = (s + 1 + (s >> 8)) >> 8, in every lane at once.
            sums += 0x0001000100010001 + (sums >> 8 & 0x00ff00ff00ff00ff);
            constexpr unsigned kLaneShifts[] = {8, 40, 24, 56};
            for (unsigned c = 0; c < M; ++c) {
                out[c] = static_cast<Out>(sums >> kLaneShifts[c]);
            }
        } else {
            for (unsigned c = 0; c < outputs(); ++c) {
                uint32_t sum = 0;
                for (unsigned k = 0; k <= inputs(); ++k) {
                    sum += simplex.corners[k][c] * simplex.weights[k];
                }
                out[c] = scaled(sum);
            }
        }
    }

    const Lut& lut_;
    const Sample* samples_;
    const cmmGridPlace_t* bytePlaces_;
    unsigned inputs_;
    unsigned outputs_;
    std::array<uint32_t, kInputRoom> strides_;
};

template <class Sample, unsigned N, unsigned M, class In, class Out>
void run(const cmmLut_t<Sample>& lut, const Job& job) {
    using Pixel = Kernel<Sample, N, M, In, Out>;
    const Pixel kernel(lut);
    const ptrdiff_t fromStep = job.from.pixelStep;
    const ptrdiff_t toStep = job.to.pixelStep;
    std::array<uint16_t, Pixel::kInputRoom> fromOffsets;
    std::array<uint16_t, Pixel::kOutputRoom> toOffsets;
    std::copy_n(job.from.offsets.begin(), kernel.inputs(), fromOffsets.begin());
    std::copy_n(job.to.offsets.begin(), kernel.outputs(), toOffsets.begin());

    // Pages are full of runs of one colour, so the last result is kept. No pixel has the first key.
    constexpr bool kCaches = (N == 3 || N == 4) && sizeof(In) == 1;
    uint64_t lastKey = UINT64_MAX;
    typename Pixel::Output out{};
    for (uint32_t row = 0; row < job.rows; ++row) {
        const uint8_t* from = job.from.first + job.from.rowStep * row;
        uint8_t* to = job.to.first + job.to.rowStep * row;
        for (ptrdiff_t x = 0, width = job.width; x < width; ++x) {
            typename Pixel::Input in;
            uint64_t key = 0;
            for (unsigned k = 0; k < kernel.inputs(); ++k) {
                in[k] = load<In>(from + x * fromStep + fromOffsets[k]);
                key = key << 8 | in[k];
            }
            if (!kCaches || key != lastKey) {
                kernel.convert(in, out);
                lastKey = key;
            }
            for (unsigned c = 0; c < kernel.outputs(); ++c) {
                const Out value = out[c];
                std::memcpy(to + x * toStep + toOffsets[c], &value, sizeof value);
            }
        }
    }
}

template <class Sample, class In, class Out>
void dispatch(const cmmLut_t<Sample>& lut, const cmmPixelBuffer_t& source, cmmPixelBuffer_t& destination) {
    using Run = void (*)(const cmmLut_t<Sample>&, const Job&);
    constexpr auto byOutputs = []<unsigned N>(std::integral_constant<unsigned, N>) {
        return std::array<Run, 4>{run<Sample, N, 1, In, Out>, run<Sample, N, 3, In, Out>, run<Sample, N, 4, In, Out>,
                                  run<Sample, N, kAny, In, Out>};
    };
    static constexpr std::array kKernels = {
        byOutputs(std::integral_constant<unsigned, 1>()), byOutputs(std::integral_constant<unsigned, 3>()),
        byOutputs(std::integral_constant<unsigned, 4>()), byOutputs(std::integral_constant<unsigned, kAny>())};
    const auto column = [](unsigned count) { return count == 1 ? 0 : count == 3 ? 1 : count == 4 ? 2 : 3; };
    kKernels[column(lut.inputs())][column(lut.outputs())](lut, Job(lut.inputs(), lut.outputs(), source, destination));
}

}  // namespace

void cmmLutApply(const cmmLut_t<uint8_t>& lut, const cmmPixelBuffer_t& source, cmmPixelBuffer_t& destination) {
    dispatch<uint8_t, uint8_t, uint8_t>(lut, source, destination);
}

void cmmLutApply(const cmmLut_t<uint16_t>& lut, const cmmPixelBuffer_t& source, cmmPixelBuffer_t& destination) {
    const bool wideOutput = destination.sampleSize() == 2;
    if (source.sampleSize() == 2) {
        (wideOutput ? dispatch<uint16_t, uint16_t, uint16_t> : dispatch<uint16_t, uint16_t, uint8_t>)(lut, source,
                                                                                                      destination);
    } else {
        (wideOutput ? dispatch<uint16_t, uint8_t, uint16_t> : dispatch<uint16_t, uint8_t, uint8_t>)(lut, source,
                                                                                                    destination);
    }
}
