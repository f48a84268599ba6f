/* The interface of an output module: a shared library that turns the filter's bands into a printer's data stream.
 *
 * A module exports VnoDeinitialize and one of the two initialise entries, and fills those entries of the table that it
 * wants. The guide "Writing an output module" says which ones a raster format needs, and when and on which thread they
 * are called. */
#pragma once

#include <xpsfilter/vnoRecords.h>
#include <xpsfilter/vnx.h>

VNX_BEGIN_DECLS

/* Every entry takes the module's context first and returns a VNO_ERR_ status. An entry whose name ends in Ex is
 * preferred to its plain form. */
typedef struct VnoModuleTable {
    int32_t (*end)(void* context);
    int32_t (*band)(void* context, const VnoBand_t* band);

    /* From 8-bit sRGB, in B,G,R order, to a device format's composite pixels: `count` colours, or an image. Used only
     * without the four colour-management entries. */
    int32_t (*colorConvert)(void* context, uint32_t format, uint8_t* colorHint, uint32_t count, const uint8_t* bgr,
                            uint8_t* result);
    int32_t (*imageConvert)(void* context, uint8_t colorHint, const VnoBand_t* source, VnoBand_t* destination);

    int32_t (*documentBegin)(void* context, const char* comment, uint32_t color, uint32_t reserved, uint32_t copies,
                             uint32_t ocmSize, const void* ocmData);
    int32_t (*documentEnd)(void* context, uint32_t ocmSize, const void* ocmData);
    void* reserved6;
    int32_t (*jobBegin)(void* context, uint32_t jobId);
    int32_t (*jobEnd)(void* context);
    int32_t (*sideBegin)(void* context, uint32_t color, int32_t left, int32_t top, int32_t right, int32_t bottom,
                         uint32_t colorHint, uint32_t ocmSize, const void* ocmData);
    int32_t (*sideBlank)(void* context, uint32_t ocmSize, const void* ocmData);
    int32_t (*sideEnd)(void* context);

    /* The number at outputSize comes in as the capacity and goes out as the size written, or needed. */
    int32_t (*query)(void* context, uint32_t code, uint32_t inputSize, const void* input, uint32_t* outputSize,
                     void* output);

    int32_t (*sheetBegin)(void* context, uint32_t resolutionX, uint32_t resolutionY, uint32_t mediaWidth,
                          uint32_t mediaHeight, uint16_t inputBin, const char* mediaType, uint32_t duplex,
                          uint32_t copies);
    int32_t (*sheetBlank)(void* context, uint32_t resolutionX, uint32_t resolutionY, uint32_t mediaWidth,
                          uint32_t mediaHeight, uint16_t inputBin, const char* mediaType, uint32_t duplex,
                          uint32_t copies);
    int32_t (*sheetEnd)(void* context);

    /* From a composite pixel to the device's planes. */
    int32_t (*textureImage)(void* context, uint8_t* colorHint, const VnoBand_t* image, VnoTexture_t* texture);
    int32_t (*textureColor)(void* context, uint32_t format, uint8_t* colorHint, const uint8_t* channels,
                            VnoTexture_t* texture);
    void* reserved18;
    int32_t (*notify)(void* context, int32_t code);

    /* Colour management by the module: all four or none. Profiles go by number: 1 sRGB, 2 scRGB, 3 grey on the curve of
     * sRGB, 4 linear grey, 5 and 6 the device's formats 1 and 2, from 7 on any other. profileAdd gives their data
     * before their first use, except for 5 and 6, which are the module's own; a job may bring a profile for 5. */
    int32_t (*colorConvertCmm)(void* context, uint32_t sourceProfile, const VnoColor_t* source,
                               uint32_t destinationProfile, VnoColor_t* destination, VnoHints_t* hints);
    int32_t (*imageConvertCmm)(void* context, const VnoBand_t* source, VnoBand_t* destination, VnoHints_t* hints);
    int32_t (*profileAdd)(void* context, uint32_t profile, uint32_t size, const void* data);
    int32_t (*profileRemove)(void* context, uint32_t profile);

    int32_t (*documentBeginEx)(void* context, const VnoDocument_t* document);
    int32_t (*documentEndEx)(void* context, const VnoDocument_t* document);
    int32_t (*jobBeginEx)(void* context, const VnoJob_t* job);
    int32_t (*sheetBeginEx)(void* context, const VnoSheet_t* sheet);
    int32_t (*sheetBlankEx)(void* context, const VnoSheet_t* sheet);
    int32_t (*sideBeginEx)(void* context, const VnoSide_t* side);
    int32_t (*sideBlankEx)(void* context, const VnoSide_t* side);
    int32_t (*textureColorEx)(void* context, uint32_t format, const VnoColor_t* color, VnoTexture_t* texture,
                              VnoHints_t* hints);
    int32_t (*textureImageEx)(void* context, const VnoBand_t* image, VnoTexture_t* texture, VnoHints_t* hints);

    /* Resamples one plane of an image in the filter's place; any failure leaves the work to the filter. */
    int32_t (*extEntry)(void* context, const VnoTransformMatrix_t* matrix, const VnoTransformFormat_t* format,
                        const VnoTransformImage_t* source, const VnoTransformImage_t* destination,
                        const VnoTransformCoverage_t* coverage);

    /* Band memory, aligned to 2 to the power of alignment: both or neither. A delivered band's memory is the module's
     * again; asynchronous banding says so with bandFree, synchronous banding does not. */
    int32_t (*bandAlloc)(void* context, uint64_t size, uint32_t alignment, void** memory);
    int32_t (*bandFree)(void* context, void* memory);
} VnoModuleTable;
VNX_CHECK_SIZE(VnoModuleTable, 36 * 8);
VNX_CHECK_OFFSET(VnoModuleTable, query, 12 * 8);
VNX_CHECK_OFFSET(VnoModuleTable, colorConvertCmm, 20 * 8);
VNX_CHECK_OFFSET(VnoModuleTable, extEntry, 33 * 8);

/* Fills the table, which comes zeroed, and stores the module's context. The helper context is the first argument of the
 * helpers that take one; it and the helper table stay valid until VnoDeinitialize returns. */
VNO_API int32_t VnoInitializeEx(const char* printerName, const VnxHelperTable* helpers, void* helperContext,
                                VnoModuleTable* table, void** context);

/* Used when there is no VnoInitializeEx; such a module links to the helpers by name. */
VNO_API int32_t VnoInitialize(const char* printerName, void* helperContext, VnoModuleTable* table, void** context);

/* The result is ignored. */
VNO_API int32_t VnoDeinitialize(void* context);

VNX_END_DECLS
