/* Error diffusion of 8-bit planes into 1-bit planes, by the built-in engine or by one from another library.
 *
 * An engine keeps its errors between calls, so bands given in order are diffused as one image. It is for one thread at
 * a time. */
#pragma once

#include <xpsfilter/vnxHalftone.h>

/* The kinds of engine. */
#define VNX_ERRDIFF_BUILTIN 0u
#define VNX_ERRDIFF_EXTERNAL 1u

/* What the library of an external engine exports, as a VnxErrDiffExtCreate_t. */
#define VNX_ERRDIFF_EXT_CREATE_NAME "VnxErrDiffExtCreate"

typedef struct VnxErrDiffConfig_t {
    uint32_t maxWidth; /* of a row, in pixels */
    VnxHalftoneConfig_t halftone;
} VnxErrDiffConfig_t;
VNX_CHECK_SIZE(VnxErrDiffConfig_t, 180);

typedef struct VnxErrDiff_t VnxErrDiff_t;
typedef VnxErrDiff_t* (*VnxErrDiffExtCreate_t)(void);

/* How every engine object begins; its own state follows. Any entry may be null. */
#pragma pack(push, 4)
struct VnxErrDiff_t {
    uint32_t own;
    VnxHalftoneConfig_t config; /* written by VnxErrDiffConfigure */
    int32_t (*configure)(VnxErrDiff_t* engine, const VnxErrDiffConfig_t* config);
    VnxErrDiffExtCreate_t create;
    void (*destroy)(VnxErrDiff_t* engine);
    int32_t (*image)(VnxErrDiff_t* engine, const VnoBand_t* source, VnoBand_t* destination);
    int32_t (*loadConfig)(void* first, void* second);
};
#pragma pack(pop)
VNX_CHECK_SIZE(VnxErrDiff_t, 220);
VNX_CHECK_OFFSET(VnxErrDiff_t, configure, 180);

VNX_BEGIN_DECLS

/* `library` is the handle of an external engine's library; the configuration may be null. Null on any failure. */
VNX_API VnxErrDiff_t* VnxErrDiffCreate(uint32_t kind, void* library, const VnxErrDiffConfig_t* config);
VNX_API void VnxErrDiffDestroy(VnxErrDiff_t* engine);

/* Starts afresh. The built-in engine takes 1, 3, 4 or 6 channels of 1 bit. */
VNX_API int32_t VnxErrDiffConfigure(VnxErrDiff_t* engine, const VnxErrDiffConfig_t* config);

/* One plane per channel on both sides. The destination's memory is the caller's, and its format the configuration's
 * value. A sample of 0 sets its bit, one of 255 clears it. */
VNX_API int32_t VnxErrDiffImage(VnxErrDiff_t* engine, const VnoBand_t* source, VnoBand_t* destination);

/* Hands two arguments to an external engine's loadConfig. */
VNX_API int32_t VnxErrDiffLoadConfig(VnxErrDiff_t* engine, void* first, void* second);

VNX_END_DECLS
