/*
 * Turns image bands and flat colours with one byte per sample into packed, screened planes, one
 * for each loaded channel. A load finds the channels' screens in a set taken from memory, a
 * resource or a mapped file, and keeps them only when all were accepted; until then the texture
 * calls answer with an error. Both texture calls go through one skeleton that prepares the planes
 * and frees them if memory runs out, and each hands it a callback that fills a single plane.
 */
#include <xpsfilter/vnoConstants.h>
#include <xpsfilter/vnx.h>

#include <cstring>
#include <map>
#include <new>

#include "output/helpers/htPack.h"
#include "output/helpers/htScreen.h"
#include "platform/palFile.h"
#include "platform/palResource.h"

struct VnxHalftone_t {
public:
    int32_t load(cmnByteView set, const VnxHalftoneConfig_t& config, std::span<const VnxHalftoneChannel_t> channels);
    void unload() { screens_.clear(); }
    int32_t textureImage(void* context, const VnoBand_t& image, VnoTexture_t& texture) const;
    int32_t textureColor(void* context, const uint8_t* color, VnoTexture_t& texture) const;

private:
    const htLevelTable& levelTable(const VnoRasterPlane_t& plane);
    template <class MakePlane>
    int32_t textureMake(void* context, VnoTexture_t& texture, MakePlane makePlane) const;
    template <class SamplesOf>
    void planeFill(void* context, size_t channel, VnoPlane_t& plane, int64_t x, int64_t y, SamplesOf samplesOf) const;

    VnxHalftoneConfig_t config_{};
    std::vector<htScreen_t> screens_;  // empty until a load has succeeded
    // Keyed by the number of levels. A std::map never moves its entries, so the pointer that load
    // gives a screen stays good while tables for other counts are added.
    std::map<unsigned, htLevelTable> levelTables_;
};

const htLevelTable& VnxHalftone_t::levelTable(const VnoRasterPlane_t& plane) {
    const unsigned all = 1u << plane.bitsPerSample;
    // A maxLevel of zero, or one too large for the sample width, means the full range. With 4
    // bits, maxLevel 10 gives 11 levels, while 0 and 20 both give 16.
    const unsigned levels = plane.maxLevel > 0 && plane.maxLevel < all ? plane.maxLevel + 1u : all;
    const auto [entry, isNew] = levelTables_.try_emplace(levels);
    if (isNew) {
        htLevelTableFill(entry->second, levels);
    }
    return entry->second;
}

int32_t VnxHalftone_t::load(cmnByteView set, const VnxHalftoneConfig_t& config,
                            std::span<const VnxHalftoneChannel_t> channels) {
    if (!htScreenData_t::IsScreenSet(set)) {
        return VNX_ERR_INVALIDFORMAT;
    }
    // Screens collect in a local vector, so an early return or an exception leaves config_ and
    // screens_ as they were.
    std::vector<htScreen_t> screens;
    for (const auto& [channel, bits] : channels) {
        if (channel >= VNX_HTID_COUNT) {
            return VNX_ERR_UNSUPPORTED;
        }
        const std::optional<htScreenData_t> data = htScreenData_t::Find(set, channel, bits);
        if (!data) {
            return VNX_ERR_FILENOTFOUND;
        }
        const bool single = data->thresholdsPerPixel == 1;
        // A screen has either one threshold per pixel or one for each step between output levels:
        // 3 for 2 bits, 15 for 4 bits.
        if (bits < 1 || bits > 4 || (!single && data->thresholdsPerPixel != (1u << bits) - 1)) {
            return VNX_ERR_UNSUPPORTED;
        }
        if (data->thresholds.empty()) {
            return VNX_ERR_INVALIDFORMAT;
        }
        // screens.size() is still the index of the channel being added, so it picks that channel's
        // plane. The level table goes with a single threshold that has to yield more than two
        // levels.
        screens.emplace_back(*data, single && bits > 1 ? &levelTable(config.planes[screens.size()]) : nullptr);
    }
    config_ = config;
    screens_ = std::move(screens);
    return VNX_ERR_SUCCESS;
}

// Gives the plane, whose size is set, its memory and screens `samplesOf(row)` into each row.
template <class SamplesOf>
void VnxHalftone_t::planeFill(void* context, size_t channel, VnoPlane_t& plane, int64_t x, int64_t y,
                              SamplesOf samplesOf) const {
    // Rows are padded to whole 32-bit words: 33 one-bit pixels take (33 + 31) / 32 * 4 = 8 bytes.
    // The arithmetic is in 64 bits, so that a size beyond UINT32_MAX is noticed below instead of
    // wrapping.
    const uint64_t stride = (uint64_t(plane.width) * plane.bitsPerSample + 31) / 32 * 4;
    const uint64_t size = stride * plane.height;
    // An empty plane still asks for one byte, so a null pointer means failure. The pointer goes
    // straight into the texture, where textureMake finds it if a later allocation throws.
    plane.data =
        size > UINT32_MAX ? nullptr : static_cast<uint8_t*>(VnxTextureAlloc(context, std::max(uint32_t(size), 1u)));
    if (!plane.data) {
        throw std::bad_alloc();
    }
    plane.stride = uint32_t(stride);
    plane.drawn = 1;
    std::vector<uint8_t> levels(plane.width);
    for (uint32_t row = 0; row < plane.height && stride > 0; ++row) {
        uint8_t* const packed = plane.data + row * stride;
        // The padding is shorter than 32 bits, so it lies in the row's last four bytes. Clearing
        // them first keeps leftover memory out of bits that htPackRow does not set.
        std::memset(packed + stride - 4, 0, 4);
        screens_[channel].screenRow(samplesOf(row), plane.width, x, y + row, levels.data());
        htPackRow(levels.data(), plane.width, plane.bitsPerSample, packed);
    }
}

// Runs makePlane for each channel. If that throws std::bad_alloc, the planes made so far are freed
// and the texture is emptied; on success the plane memory passes to the caller.
template <class MakePlane>
int32_t VnxHalftone_t::textureMake(void* context, VnoTexture_t& texture, MakePlane makePlane) const {
    // Must come first, as the handler below takes each non-null data pointer for one allocated
    // here. Whatever the texture pointed to before is overwritten, not freed.
    texture = {};
    if (screens_.empty()) {
        return VNX_ERR_INVALIDPARAM;
    }
    try {
        for (size_t channel = 0; channel < screens_.size(); ++channel) {
            VnoPlane_t& plane = texture.planes[channel];
            plane.value = config_.planes[channel].value;
            plane.bitsPerSample = config_.planes[channel].bitsPerSample;
            makePlane(channel, plane);
        }
    } catch (const std::bad_alloc&) {
        for (const VnoPlane_t& plane : texture.planes) {
            if (plane.data) {
                VnxTextureFree(context, plane.data);
            }
        }
        texture = {};
        return VNX_ERR_OUTOFMEMORY;
    }
    texture.format = config_.value;
    texture.planeCount = uint32_t(screens_.size());
    return VNX_ERR_SUCCESS;
}

int32_t VnxHalftone_t::textureImage(void* context, const VnoBand_t& image, VnoTexture_t& texture) const {
    // The samples of all channels are interleaved in the first plane, so a pixel must have as many
    // bytes as there are screens.
    const VnoPlane_t& source = image.planes[0];
    const size_t step = screens_.size();
    const int32_t result = textureMake(context, texture, [&](size_t channel, VnoPlane_t& plane) {
        plane.width = source.width;
        plane.height = source.height;
        std::vector<uint8_t> gathered(step > 1 ? source.width : 0);
        planeFill(context, channel, plane, image.x, image.y, [&](uint32_t row) -> const uint8_t* {
            const uint8_t* const first = source.data + size_t(row) * source.stride + channel;
            uint8_t* const samples = gathered.data();
            for (size_t i = 0, count = gathered.size(), pitch = step; i < count; ++i) {
                // With three channels, channel 1 collects the bytes at offsets 1, 4, 7 and so on
                // of the source row.
                samples[i] = first[i * pitch];
            }
            return step > 1 ? samples : first;
        });
    });
    texture.x = image.x;
    texture.y = image.y;
    return result;
}

int32_t VnxHalftone_t::textureColor(void* context, const uint8_t* color, VnoTexture_t& texture) const {
    return textureMake(context, texture, [&](size_t channel, VnoPlane_t& plane) {
        // The sample value that leaves a plane white. Such a plane gets no memory: its data stays
        // null and the flag alone describes it.
        const uint8_t blank = config_.planes[channel].flags & VNO_FORMAT_PLANE_WHITE_HI ? 255 : 0;
        if (color[channel] == blank) {
            plane.flags = VNO_PLANE_WHITENESS;
            plane.drawn = 1;
            return;
        }
        plane.flags = VNO_PLANE_COLOR;
        plane.width = screens_[channel].wrapWidth();
        plane.height = screens_[channel].height();
        // One row of the constant value serves for all rows of the plane, whose size is that of
        // the screen.
        const std::vector<uint8_t> samples(plane.width, color[channel]);
        planeFill(context, channel, plane, 0, 0, [&](uint32_t) { return samples.data(); });
    });
}

namespace {

// A file stays mapped for as long as `map` lives.
int32_t screenSetOpen(const VnxDataSource_t& source, palFileMap_t& map, cmnByteView& set) {
    std::span<const uint8_t> resource;
    switch (source.kind) {
        case VNX_SOURCE_MEMORY:
            // Without a size, the module answers for the set's offsets.
            set = {source.data, source.size ? source.size : UINT32_MAX};
            return source.data ? VNX_ERR_SUCCESS : VNX_ERR_INVALIDPARAM;
        case VNX_SOURCE_RESOURCE:
        case VNX_SOURCE_RESOURCE_A:
            if (palResourceLoadA(source.data, static_cast<const char*>(source.resourceType),
                                 static_cast<const char*>(source.resourceName), resource) != kPalOk) {
                return VNX_ERR_READFAILURE;
            }
            set = resource;
            return VNX_ERR_SUCCESS;
        case VNX_SOURCE_FILE: {
            if (!source.data) {
                return VNX_ERR_INVALIDPARAM;
            }
            const palError error = palFileOpenMapped(static_cast<const char*>(source.data), kPalOpenRead, 0, map);
            set = {map.bytes().data(), map.bytes().size()};
            return int32_t(error);
        }
        default: return VNX_ERR_INVALIDPARAM;
    }
}

}  // namespace

VnxHalftone_t* VnxHalftoneCreate() { return new (std::nothrow) VnxHalftone_t; }

void VnxHalftoneDestroy(VnxHalftone_t* halftone) { delete halftone; }

int32_t VnxHalftoneLoad(VnxHalftone_t* halftone, const VnxDataSource_t* screenSet, const VnxHalftoneConfig_t* config,
                        uint32_t channelCount, const VnxHalftoneChannel_t* channels) {
    // The counts are compared before std::equal runs, since it reads channelCount entries from
    // both arrays.
    if (!halftone || !screenSet || !config || !channels || channelCount != config->planeCount ||
        channelCount > VNX_HTID_COUNT ||
        !std::equal(channels, channels + channelCount, config->planes, [](const auto& channel, const auto& plane) {
            return channel.bitsPerSample == plane.bitsPerSample;
        })) {
        return VNX_ERR_INVALIDPARAM;
    }
    // Comes after the argument check, so a rejected call keeps the old screens, while a load that
    // fails later leaves none.
    halftone->unload();
    try {
        // Declared out here so that the bytes `set` refers to stay mapped while load reads them.
        palFileMap_t map;
        cmnByteView set;
        const int32_t opened = screenSetOpen(*screenSet, map, set);
        return opened != VNX_ERR_SUCCESS ? opened : halftone->load(set, *config, {channels, channelCount});
    } catch (const cmnRangeError&) {
        return VNX_ERR_INVALIDFORMAT;
    } catch (const std::exception&) {
        return VNX_ERR_OUTOFMEMORY;
    }
}

int32_t VnxHalftoneTextureImage(VnxHalftone_t* halftone, void* helperContext, const VnoBand_t* image,
                                VnoTexture_t* texture) {
    return halftone && image && image->planes[0].data && texture
               ? halftone->textureImage(helperContext, *image, *texture)
               : VNX_ERR_INVALIDPARAM;
}

int32_t VnxHalftoneTextureColor(VnxHalftone_t* halftone, void* helperContext, const uint8_t* color,
                                VnoTexture_t* texture) {
    return halftone && color && texture ? halftone->textureColor(helperContext, color, *texture) : VNX_ERR_INVALIDPARAM;
}
