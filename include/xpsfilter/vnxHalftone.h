/* Threshold halftoning of colours and images into textures of 1 to 4 bits per sample, one plane per channel.
 *
 * Create, load (again whenever the screens change), make textures, destroy. Screens are anchored at the device origin,
 * so textures join without seams. An object is for one thread at a time. */
#pragma once

#include <xpsfilter/vnoRecords.h>
#include <xpsfilter/vnxTypes.h>

/* The channels of a screen set. */
#define VNX_HTID_GRAY 0u
#define VNX_HTID_CYAN 1u
#define VNX_HTID_MAGENTA 2u
#define VNX_HTID_YELLOW 3u
#define VNX_HTID_BLACK 4u
#define VNX_HTID_COUNT 5u

typedef struct VnxHalftone_t VnxHalftone_t;

/* The device format to halftone into, one plane per channel. Read are value and planeCount, and of each plane value,
 * bitsPerSample, maxLevel and the flag WHITE_HI (255, not 0, is the solid colour that prints nothing). */
typedef VnoRasterFormat_t VnxHalftoneConfig_t;

/* Which screen of the set a channel uses. */
typedef struct VnxHalftoneChannel_t {
    uint32_t id; /* VNX_HTID_ */
    uint32_t bitsPerSample;
} VnxHalftoneChannel_t;
VNX_CHECK_SIZE(VnxHalftoneChannel_t, 8);

VNX_BEGIN_DECLS

/* Null when memory is short. */
VNX_API VnxHalftone_t* VnxHalftoneCreate(void);
VNX_API void VnxHalftoneDestroy(VnxHalftone_t* halftone);

/* Takes screens from a "tHsG" screen set. The order of the channels is that of the source samples and result planes. */
VNX_API int32_t VnxHalftoneLoad(VnxHalftone_t* halftone, const VnxDataSource_t* screenSet,
                                const VnxHalftoneConfig_t* config, uint32_t channelCount,
                                const VnxHalftoneChannel_t* channels);

/* Sources hold one byte per channel, interleaved. Result planes come from VnxTextureAlloc on the helper context. */
VNX_API int32_t VnxHalftoneTextureImage(VnxHalftone_t* halftone, void* helperContext, const VnoBand_t* image,
                                        VnoTexture_t* texture);
VNX_API int32_t VnxHalftoneTextureColor(VnxHalftone_t* halftone, void* helperContext, const uint8_t* color,
                                        VnoTexture_t* texture);

VNX_END_DECLS
