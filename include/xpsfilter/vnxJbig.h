/* A JBIG1 (ITU-T T.82) encoder: one layer, one plane, the two-line template.
 *
 * Init; per image Begin, BandAdd until all its lines are in, End; Deinit. An encoder is for one thread at a time. */
#pragma once

#include <xpsfilter/vnxTypes.h>

#define VNX_JBIGFLAG_DEFAULT 0x0u
#define VNX_JBIGFLAG_DISABLE_TPBON 0x1u    /* no typical prediction */
#define VNX_JBIGFLAG_STRIP_TERM_SDRST 0x2u /* stripes end with SDRST, not SDNORM */

typedef struct VnxJBIGEncoder_t VnxJBIGEncoder_t;

typedef struct VnxJBIGSize_t {
    uint32_t width, height;
} VnxJBIGSize_t;
VNX_CHECK_SIZE(VnxJBIGSize_t, 8);

/* Takes the *size coded bytes at *buffer and leaves a fresh buffer and its capacity in their place. It is called with
 * null and 0 when the encoder has no buffer. */
typedef void (*VnxJBIGOutput_t)(void* context, uint8_t** buffer, uint32_t* size);

VNX_BEGIN_DECLS

/* Null when memory is short. */
VNX_API VnxJBIGEncoder_t* VnxJBIGEncoderInit(uint32_t maxWidth, uint32_t flags, VnxJBIGOutput_t output, void* context);
VNX_API void VnxJBIGEncoderDeinit(VnxJBIGEncoder_t* encoder);

VNX_API int32_t VnxJBIGImageBegin(VnxJBIGEncoder_t* encoder, const VnxJBIGSize_t* size, uint32_t linesPerStripe);
/* Null codes white lines. The bits of a line's last byte beyond the width are ignored. */
VNX_API int32_t VnxJBIGImageBandAdd(VnxJBIGEncoder_t* encoder, const uint8_t* lines, uint32_t lineCount,
                                    uint32_t stride);
VNX_API int32_t VnxJBIGImageEnd(VnxJBIGEncoder_t* encoder);
/* Hands over the bytes coded so far. */
VNX_API int32_t VnxJBIGImageFlush(VnxJBIGEncoder_t* encoder);

VNX_END_DECLS
