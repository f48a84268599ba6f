// The built-in engine is Floyd and Steinberg's diffusion on a serpentine path. A pseudo-random modulation of the
// threshold breaks up the patterns of the middle tones.

#include <xpsfilter/vnxErrDiff.h>

#include <algorithm>
#include <array>
#include <new>
#include <utility>
#include <vector>

#include "output/helpers/htPack.h"
#include "platform/palLibrary.h"

namespace {

// A linear congruential sequence that takes each value below its period once.
constexpr uint32_t kPeriod = 14406;
constexpr auto kSequence = [] {
    std::array<uint16_t, kPeriod> values{3041};
    for (size_t i = 1; i < kPeriod; ++i) {
        values[i] = uint16_t((3041 + 967 * values[i - 1]) % kPeriod);
    }
    return values;
}();

// The modulation, 0 to 128, at each place of the sequence.
constexpr auto kModulation = [] {
    std::array<uint8_t, kPeriod> values{};
    std::ranges::transform(kSequence, values.begin(),
                           [](uint32_t value) { return uint8_t(128 * value / (kPeriod - 1)); });
    return values;
}();

// The share of it, in 256ths, that each tone gets: none in the highlights and the shadows.
constexpr auto kAmplitude = [] {
    std::array<int32_t, 256> values{};
    for (int tone = 0; tone < 256; ++tone) {
        values[tone] = std::clamp((112 - std::max(tone - 128, 128 - tone)) * 256 / 48, 0, 256);
    }
    return values;
}();

// The errors of one colorant, in 256ths of a level.
class Channel {
public:
    Channel(size_t index, size_t maxWidth)
        : current_(maxWidth + 2),
          next_(maxWidth + 2),
          position_(uint32_t(std::ranges::find(kSequence, index) - kSequence.begin() + 1) % kPeriod) {}

    // Sets one byte of `dots` for each sample, walking in the direction of `Step`. The width is not 0.
    template <ptrdiff_t Step>
    void diffuseRow(const uint8_t* samples, ptrdiff_t width, uint8_t* dots) {
        int32_t* const current = current_.data() + 1;
        int32_t* const below = next_.data() + 1;
        const ptrdiff_t first = Step > 0 ? 0 : width - 1, end = Step > 0 ? width : -1;
        uint32_t position = position_;
        int32_t carried = 0;
        for (ptrdiff_t x = first; x != end; x += Step) {
            const int32_t tone = 255 - samples[x];
            const int32_t arrived = current[x] + carried;
            const int32_t wanted = (arrived >> 8) + tone;
            const bool dot = kModulation[position] * kAmplitude[tone] / 256 + wanted >= 255;
            const int32_t error = wanted - 255 * dot;
            dots[x] = dot;
            carried = (arrived & 0xFF) + 112 * error;
            below[x + Step] = 16 * error;
            below[x] += 80 * error;
            below[x - Step] += 48 * error;
            current[x] = 0;
            position = position + 1 == kPeriod ? 0 : position + 1;
        }
        // What would fall off either side stays with the pixel at that edge.
        below[end - Step] += std::exchange(below[end], 0) + std::exchange(current[end], 0) + carried;
        below[first] += std::exchange(below[first - Step], 0);
        current_.swap(next_);
        position_ = position;
    }

private:
    std::vector<int32_t> current_, next_;  // with a guard entry at each end
    uint32_t position_;
};

class errDiffEngine_t : public VnxErrDiff_t {
public:
    static VnxErrDiff_t* Create() { return new (std::nothrow) errDiffEngine_t; }

private:
    errDiffEngine_t() : VnxErrDiff_t{} {
        create = Create;
        destroy = [](VnxErrDiff_t* engine) { delete static_cast<errDiffEngine_t*>(engine); };
        configure = [](VnxErrDiff_t* engine, const VnxErrDiffConfig_t* wanted) {
            return static_cast<errDiffEngine_t*>(engine)->setUp(*wanted);
        };
        image = [](VnxErrDiff_t* engine, const VnoBand_t* source, VnoBand_t* destination) {
            return source && destination ? static_cast<errDiffEngine_t*>(engine)->diffuse(*source, *destination)
                                         : VNX_ERR_INVALIDPARAM;
        };
    }

    int32_t setUp(const VnxErrDiffConfig_t& wanted) {
        channels_.clear();
        const uint32_t count = wanted.halftone.planeCount;
        if ((count != 1 && count != 3 && count != 4 && count != 6) ||
            std::any_of(wanted.halftone.planes, wanted.halftone.planes + count,
                        [](const VnoRasterPlane_t& plane) { return plane.bitsPerSample != 1; })) {
            return VNX_ERR_UNSUPPORTED;
        }
        try {
            dots_.assign(wanted.maxWidth, 0);
            while (channels_.size() < count) {
                channels_.emplace_back(channels_.size(), wanted.maxWidth);
            }
            return VNX_ERR_SUCCESS;
        } catch (const std::bad_alloc&) {
            channels_.clear();
            return VNX_ERR_OUTOFMEMORY;
        }
    }

    bool accepts(const VnoBand_t& source, const VnoBand_t& destination) const {
        const auto planesFit = [&](const VnoPlane_t& in, const VnoPlane_t& out) {
            return in.data && out.data && out.bitsPerSample == 1 && in.width <= dots_.size() &&
                   in.width <= uint64_t(out.stride) * 8;
        };
        return !channels_.empty() && source.planeCount == channels_.size() &&
               destination.planeCount == channels_.size() && destination.format == config.value &&
               std::equal(source.planes, source.planes + channels_.size(), destination.planes, planesFit);
    }

    int32_t diffuse(const VnoBand_t& source, VnoBand_t& destination) {
        if (!accepts(source, destination)) {
            return VNX_ERR_BADFORMAT;
        }
        for (size_t c = 0; c < channels_.size(); ++c) {
            const VnoPlane_t& in = source.planes[c];
            const VnoPlane_t& out = destination.planes[c];
            for (size_t row = 0; row < in.height && in.width > 0; ++row) {
                const uint8_t* const samples = in.data + row * in.stride;
                if ((source.y + int64_t(row)) % 2 == 0) {
                    channels_[c].diffuseRow<1>(samples, in.width, dots_.data());
                } else {
                    channels_[c].diffuseRow<-1>(samples, in.width, dots_.data());
                }
                htPackRow(dots_.data(), in.width, 1, out.data + row * out.stride);
            }
        }
        return VNX_ERR_SUCCESS;
    }

    std::vector<Channel> channels_;  // empty until a configuration has succeeded
    std::vector<uint8_t> dots_;
};

VnxErrDiffExtCreate_t creatorOf(uint32_t kind, void* library) {
    switch (kind) {
        case VNX_ERRDIFF_BUILTIN: return errDiffEngine_t::Create;
        case VNX_ERRDIFF_EXTERNAL:
            return reinterpret_cast<VnxErrDiffExtCreate_t>(palProcAddressGet(library, VNX_ERRDIFF_EXT_CREATE_NAME));
        default: return nullptr;
    }
}

}  // namespace

VnxErrDiff_t* VnxErrDiffCreate(uint32_t kind, void* library, const VnxErrDiffConfig_t* config) {
    const VnxErrDiffExtCreate_t create = creatorOf(kind, library);
    VnxErrDiff_t* engine = create ? create() : nullptr;
    if (engine && config && VnxErrDiffConfigure(engine, config) != VNX_ERR_SUCCESS) {
        VnxErrDiffDestroy(engine);
        return nullptr;
    }
    return engine;
}

void VnxErrDiffDestroy(VnxErrDiff_t* engine) {
    if (engine && engine->destroy) {
        engine->destroy(engine);
    }
}

int32_t VnxErrDiffConfigure(VnxErrDiff_t* engine, const VnxErrDiffConfig_t* config) {
    if (!engine || !config) {
        return VNX_ERR_INVALIDPARAM;
    }
    engine->config = config->halftone;
    return engine->configure ? engine->configure(engine, config) : VNX_ERR_UNSUPPORTED;
}

int32_t VnxErrDiffImage(VnxErrDiff_t* engine, const VnoBand_t* source, VnoBand_t* destination) {
    return engine && engine->image ? engine->image(engine, source, destination) : VNX_ERR_UNSUPPORTED;
}

int32_t VnxErrDiffLoadConfig(VnxErrDiff_t* engine, void* first, void* second) {
    return engine && engine->loadConfig ? engine->loadConfig(first, second) : VNX_ERR_UNSUPPORTED;
}
