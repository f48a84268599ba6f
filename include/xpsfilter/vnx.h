/* The helpers that the filter library exports to output modules, by name and as one table.
 *
 * `context` is the helper context that the module was initialised with. No helper throws. */
#pragma once

#include <xpsfilter/vnxCmm.h>
#include <xpsfilter/vnxErrDiff.h>
#include <xpsfilter/vnxHalftone.h>
#include <xpsfilter/vnxJbig.h>

#define VNX_CACHE_TEXTURE 0x1u
#define VNX_CACHE_COLOR 0x2u
#define VNX_CACHE_OTHER 0x4u /* purgeable raster memory */

#define VNX_CPUCAPS_NONE 0x0u
#define VNX_CPUCAPS_MMX 0x1u
#define VNX_CPUCAPS_SSE 0x2u
#define VNX_CPUCAPS_SSE2 0x4u
#define VNX_CPUCAPS_XMMX 0x10u
#define VNX_CPUCAPS_3DNOW 0x20u
#define VNX_CPUCAPS_X3DNOW 0x40u

VNX_BEGIN_DECLS

/* Heap memory; null when there is none. */
VNX_API void* VnxAlloc(void* context, uint32_t size);
VNX_API void VnxFree(void* context, void* memory);

/* Empties the filter's caches (VNX_CACHE_), as a module must when the colours or textures it has given no longer hold.
 * Asked on the band worker, it takes effect when the job's thread next hands over a band or ends the side. */
VNX_API void VnxCacheFlush(void* context, uint32_t caches);

/* Always VNX_CPUCAPS_NONE. */
VNX_API uint32_t VnxCpuCapsGet(void);

/* Appends to the printer's data stream: VNX_ERR_SUCCESS or VNX_ERR_WRITEFAILURE. */
VNX_API int32_t VnxJobDataWrite(void* context, const void* data, uint32_t size);

/* Does nothing. */
VNX_API void VnxLogEvent(void* context, ...);

/* Memory for the planes of a VnoTexture_t. */
VNX_API void* VnxTextureAlloc(void* context, uint32_t size);
VNX_API void VnxTextureFree(void* context, void* memory);

typedef struct VnxHelperTable {
    uint64_t size; /* of this table, in bytes */
    void* (*VnxAlloc)(void*, uint32_t);
    void (*VnxFree)(void*, void*);
    void (*VnxCacheFlush)(void*, uint32_t);
    VnxCmmContext_t* (*VnxCmmInit)(void);
    void (*VnxCmmDeinit)(VnxCmmContext_t*);
    void (*VnxCmmProfileDestroy)(VnxCmmProfile_t*);
    int32_t (*VnxCmmProfileLoad)(VnxCmmContext_t*, const VnxDataSource_t*, VnxCmmProfile_t**);
    int32_t (*VnxCmmProfileQuery)(VnxCmmContext_t*, const VnxDataSource_t*, VnxCmmProfileInfo_t*);
    int32_t (*VnxCmmWorldApplyColor)(VnxCmmWorld_t*, const uint8_t*, uint8_t*);
    int32_t (*VnxCmmWorldApplyColorEx)(VnxCmmWorld_t*, const VnxCmmColor_t*, VnxCmmColor_t*);
    int32_t (*VnxCmmWorldApplyImage)(VnxCmmWorld_t*, const VnxCmmImage_t*, VnxCmmImage_t*);
    int32_t (*VnxCmmWorldApplyImageEx)(VnxCmmWorld_t*, const VnxCmmImage_t*, VnxCmmImage_t*);
    int32_t (*VnxCmmWorldCreate)(VnxCmmContext_t*, const VnxDataSource_t*, int32_t, uint32_t, void*, VnxCmmWorld_t**);
    int32_t (*VnxCmmWorldCreateEx)(VnxCmmContext_t*, const VnxDataSource_t*, const VnxDataSource_t*, int32_t, uint32_t,
                                   VnxCmmWorld_t**);
    void (*VnxCmmWorldDestroy)(VnxCmmWorld_t*);
    int32_t (*VnxCmmWorldLoad)(VnxCmmContext_t*, const VnxDataSource_t*, void*, VnxCmmWorld_t**);
    uint32_t (*VnxCpuCapsGet)(void);
    int32_t (*VnxErrDiffConfigure)(VnxErrDiff_t*, const VnxErrDiffConfig_t*);
    VnxErrDiff_t* (*VnxErrDiffCreate)(uint32_t, void*, const VnxErrDiffConfig_t*);
    void (*VnxErrDiffDestroy)(VnxErrDiff_t*);
    int32_t (*VnxErrDiffImage)(VnxErrDiff_t*, const VnoBand_t*, VnoBand_t*);
    int32_t (*VnxErrDiffLoadConfig)(VnxErrDiff_t*, void*, void*);
    VnxHalftone_t* (*VnxHalftoneCreate)(void);
    void (*VnxHalftoneDestroy)(VnxHalftone_t*);
    int32_t (*VnxHalftoneLoad)(VnxHalftone_t*, const VnxDataSource_t*, const VnxHalftoneConfig_t*, uint32_t,
                               const VnxHalftoneChannel_t*);
    int32_t (*VnxHalftoneTextureImage)(VnxHalftone_t*, void*, const VnoBand_t*, VnoTexture_t*);
    int32_t (*VnxHalftoneTextureColor)(VnxHalftone_t*, void*, const uint8_t*, VnoTexture_t*);
    void (*VnxJBIGEncoderDeinit)(VnxJBIGEncoder_t*);
    VnxJBIGEncoder_t* (*VnxJBIGEncoderInit)(uint32_t, uint32_t, VnxJBIGOutput_t, void*);
    int32_t (*VnxJBIGImageBandAdd)(VnxJBIGEncoder_t*, const uint8_t*, uint32_t, uint32_t);
    int32_t (*VnxJBIGImageBegin)(VnxJBIGEncoder_t*, const VnxJBIGSize_t*, uint32_t);
    int32_t (*VnxJBIGImageEnd)(VnxJBIGEncoder_t*);
    int32_t (*VnxJBIGImageFlush)(VnxJBIGEncoder_t*);
    int32_t (*VnxJobDataWrite)(void*, const void*, uint32_t);
    void (*VnxLogEvent)(void*, ...);
    void* (*VnxTextureAlloc)(void*, uint32_t);
    void (*VnxTextureFree)(void*, void*);
} VnxHelperTable;
VNX_CHECK_SIZE(VnxHelperTable, 304);
VNX_CHECK_OFFSET(VnxHelperTable, VnxCpuCapsGet, 8 + 16 * 8);
VNX_CHECK_OFFSET(VnxHelperTable, VnxJobDataWrite, 8 + 33 * 8);

VNX_END_DECLS
