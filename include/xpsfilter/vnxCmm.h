/* Colour management: profiles, colour worlds between them, and their use on colours and images.
 *
 * Functions that return a number return a VNX_ERR_ code. A context, with all that was made from it, is for one thread
 * at a time; destroy its profiles and worlds before it. */
#pragma once

#include <xpsfilter/vnoRecords.h>
#include <xpsfilter/vnxTypes.h>

#define VNX_CMMCOLORSPACE_XYZ 0u
#define VNX_CMMCOLORSPACE_LAB 1u
#define VNX_CMMCOLORSPACE_LUV 2u
#define VNX_CMMCOLORSPACE_YCBCR 3u
#define VNX_CMMCOLORSPACE_YXY 4u
#define VNX_CMMCOLORSPACE_SRGB 5u
#define VNX_CMMCOLORSPACE_LCH 6u
#define VNX_CMMCOLORSPACE_JAB 7u
#define VNX_CMMCOLORSPACE_JCH 8u
#define VNX_CMMCOLORSPACE_LCHUV 9u
#define VNX_CMMCOLORSPACE_SCRGB 10u
#define VNX_CMMCOLORSPACE_RGB 11u
#define VNX_CMMCOLORSPACE_GRAY 12u
#define VNX_CMMCOLORSPACE_HSV 13u
#define VNX_CMMCOLORSPACE_HLS 14u
#define VNX_CMMCOLORSPACE_CMYK 15u
#define VNX_CMMCOLORSPACE_CMY 16u
#define VNX_CMMCOLORSPACE_1CLR 17u
#define VNX_CMMCOLORSPACE_2CLR 18u
#define VNX_CMMCOLORSPACE_3CLR 19u
#define VNX_CMMCOLORSPACE_4CLR 20u
#define VNX_CMMCOLORSPACE_5CLR 21u
#define VNX_CMMCOLORSPACE_6CLR 22u
#define VNX_CMMCOLORSPACE_7CLR 23u
#define VNX_CMMCOLORSPACE_8CLR 24u
#define VNX_CMMCOLORSPACE_9CLR 25u
#define VNX_CMMCOLORSPACE_ACLR 26u
#define VNX_CMMCOLORSPACE_BCLR 27u
#define VNX_CMMCOLORSPACE_CCLR 28u
#define VNX_CMMCOLORSPACE_DCLR 29u
#define VNX_CMMCOLORSPACE_ECLR 30u
#define VNX_CMMCOLORSPACE_FCLR 31u
#define VNX_CMMCOLORSPACE_HEX 32u

#define VNX_CMMINTENT_PERCEPTUAL 0
#define VNX_CMMINTENT_RELATIVE 1
#define VNX_CMMINTENT_SATURATION 2
#define VNX_CMMINTENT_ABSOLUTE 3
#define VNX_CMMINTENT_DEFAULT (-1) /* the profile's own */

/* World flags. Those without a comment change nothing. */
#define VNX_CMMFLAG_REGULAR 0x0u
#define VNX_CMMFLAG_FAST 0x4000u
#define VNX_CMMFLAG_PROFILEBLACK 0x0u
#define VNX_CMMFLAG_PRESERVE_K 0x2u                 /* to CMYK: greys, or from CMYK pure blacks, are black ink alone */
#define VNX_CMMFLAG_KEEPBLACK 0x4u                  /* CMYK to CMYK: about the source's share of black; takes seconds */
#define VNX_CMMFLAG_PUREPRIMARIES 0x10u             /* pure primaries and secondaries get no other inks */
#define VNX_CMMFLAG_RELATIVEBLACKCOLORIMETRIC 0x20u /* relative intent: the profiles' black points meet */
#define VNX_CMMFLAG_IGNOREWCS 0x40u
#define VNX_CMMFLAG_USEWCS 0x80u /* link WCS profiles by their device models */
#define VNX_CMMFLAG_VONKRIES 0x0u
#define VNX_CMMFLAG_KONIG 0x100u
#define VNX_CMMFLAG_BRADFORD 0x200u
#define VNX_CMMFLAG_CIECAM97S 0x400u

typedef struct VnxCmmContext_t VnxCmmContext_t;

/* The colour module's own; not for callers. */
typedef struct VnxCmmHandle_t {
    void* opaque[4];
} VnxCmmHandle_t;

typedef struct VnxCmmProfile_t {
    VnxCmmContext_t* context;
    VnxCmmHandle_t handle;
} VnxCmmProfile_t;
VNX_CHECK_SIZE(VnxCmmProfile_t, 40);

/* The spaces are ICC signatures in host byte order; an unknown one has 0 channels. */
typedef struct VnxCmmWorld_t {
    uint32_t inputSpace;
    uint32_t inputChannels;
    uint32_t outputSpace;
    uint32_t outputChannels;
    VnxCmmContext_t* context;
    VnxCmmHandle_t handle;
} VnxCmmWorld_t;
VNX_CHECK_SIZE(VnxCmmWorld_t, 56);
VNX_CHECK_OFFSET(VnxCmmWorld_t, context, 16);

typedef struct VnxCmmProfileInfo_t {
    uint32_t colorSpace; /* VNX_CMMCOLORSPACE_ */
    uint32_t channelCount;
} VnxCmmProfileInfo_t;
VNX_CHECK_SIZE(VnxCmmProfileInfo_t, 8);

typedef VnoColor_t VnxCmmColor_t;

/* Read are width and height, and of plane 0 the bits (per pixel), the flags 16BIT and REVERSE, stride and data. */
typedef VnoBand_t VnxCmmImage_t;

VNX_BEGIN_DECLS

/* Null on failure. */
VNX_API VnxCmmContext_t* VnxCmmInit(void);
VNX_API void VnxCmmDeinit(VnxCmmContext_t* context);

/* Loads an ICC or WCS profile; leaves *profile alone on failure. */
VNX_API int32_t VnxCmmProfileLoad(VnxCmmContext_t* context, const VnxDataSource_t* source, VnxCmmProfile_t** profile);
/* Reads only the profile's header. */
VNX_API int32_t VnxCmmProfileQuery(VnxCmmContext_t* context, const VnxDataSource_t* source, VnxCmmProfileInfo_t* info);
VNX_API void VnxCmmProfileDestroy(VnxCmmProfile_t* profile);

/* A world from sRGB to a profile, one between two profiles, and one from a device link. *world is null on failure. */
VNX_API int32_t VnxCmmWorldCreate(VnxCmmContext_t* context, const VnxDataSource_t* destination, int32_t intent,
                                  uint32_t flags, void* reserved, VnxCmmWorld_t** world);
VNX_API int32_t VnxCmmWorldCreateEx(VnxCmmContext_t* context, const VnxDataSource_t* source,
                                    const VnxDataSource_t* destination, int32_t intent, uint32_t flags,
                                    VnxCmmWorld_t** world);
VNX_API int32_t VnxCmmWorldLoad(VnxCmmContext_t* context, const VnxDataSource_t* source, void* reserved,
                                VnxCmmWorld_t** world);
VNX_API void VnxCmmWorldDestroy(VnxCmmWorld_t* world);

/* From three bytes in B,G,R order to one byte per output channel. */
VNX_API int32_t VnxCmmWorldApplyColor(VnxCmmWorld_t* world, const uint8_t* bgr, uint8_t* output);
/* The caller sets the channel count and the flags of the output. */
VNX_API int32_t VnxCmmWorldApplyColorEx(VnxCmmWorld_t* world, const VnxCmmColor_t* input, VnxCmmColor_t* output);
/* As the Ex form, but an RGB image is in B,G,R order whatever its flags say. */
VNX_API int32_t VnxCmmWorldApplyImage(VnxCmmWorld_t* world, const VnxCmmImage_t* source, VnxCmmImage_t* destination);
VNX_API int32_t VnxCmmWorldApplyImageEx(VnxCmmWorld_t* world, const VnxCmmImage_t* source, VnxCmmImage_t* destination);

VNX_END_DECLS
