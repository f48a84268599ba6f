/* The records that cross between the filter and an output module.
 *
 * Resolutions are in dots per inch, media sizes in thousandths of an inch, rectangles and positions in device pixels. A
 * record, and all that it points to, lives for the call that carries it. */
#pragma once

#include <xpsfilter/abi.h>
#include <xpsfilter/vnoConstants.h>

#define VNO_MAX_PLANES 8
#define VNO_MEDIA_NAME_SIZE 32
#define VNO_IMMEDIATE_SIZE 20

/* Right and bottom are exclusive. */
typedef struct VnoRect_t {
    int32_t left, top, right, bottom;
} VnoRect_t;

typedef struct VnoResolution_t {
    uint32_t x, y;
} VnoResolution_t;

/* ---- Pixels ---- */

typedef struct VnoPlane_t {
    uint32_t value; /* the module's own; 0 in the filter's records */
    uint8_t bitsPerSample;
    uint8_t reserved0;
    uint16_t flags; /* VNO_PLANE_ */
    uint32_t drawn; /* 0: the memory holds nothing but the erase value */
    uint32_t reserved1;
    uint32_t width; /* in samples; an IMMEDIATE plane holds its value from here on: see VnoPlaneImmediate */
    uint32_t height;
    uint32_t stride; /* in bytes */
    uint32_t reserved2;
    uint8_t* data;
} VnoPlane_t;
VNX_CHECK_SIZE(VnoPlane_t, 40);
VNX_CHECK_OFFSET(VnoPlane_t, flags, 6);
VNX_CHECK_OFFSET(VnoPlane_t, width, 16);
VNX_CHECK_OFFSET(VnoPlane_t, data, 32);

/* The VNO_IMMEDIATE_SIZE bytes that hold the sample value of an IMMEDIATE plane. */
static inline uint8_t* VnoPlaneImmediate(VnoPlane_t* plane) { return (uint8_t*)plane + offsetof(VnoPlane_t, width); }

/* A band of a side, or an image. */
typedef struct VnoBand_t {
    uint32_t format; /* VnoRasterFormat_t.value; for imageConvertCmm the number of the image's profile */
    int32_t x, y;
    uint32_t width, height;
    uint32_t planeCount;
    VnoPlane_t planes[VNO_MAX_PLANES];
} VnoBand_t;
VNX_CHECK_SIZE(VnoBand_t, 344);
VNX_CHECK_OFFSET(VnoBand_t, planes, 24);

/* A colour or an image as the module wants it painted into its planes. Plane memory that is not STATIC_MEM comes from
 * VnxTextureAlloc, and the filter frees it. */
typedef struct VnoTexture_t {
    uint32_t format;
    int32_t x, y;
    uint32_t planeCount;
    VnoPlane_t planes[VNO_MAX_PLANES];
} VnoTexture_t;
VNX_CHECK_SIZE(VnoTexture_t, 336);
VNX_CHECK_OFFSET(VnoTexture_t, planes, 16);

typedef struct VnoColor_t {
    uint8_t samples[16]; /* 8 bits each, or 16 bits little-endian with VNO_COLOR_16BIT */
    uint8_t channelCount;
    uint8_t reserved0;
    uint16_t flags; /* VNO_COLOR_ */
    uint32_t reserved1;
} VnoColor_t;
VNX_CHECK_SIZE(VnoColor_t, 24);
VNX_CHECK_OFFSET(VnoColor_t, flags, 18);

typedef struct VnoHints_t {
    uint32_t reserved;
    uint32_t bits; /* VNO_HINT_ */
} VnoHints_t;
VNX_CHECK_SIZE(VnoHints_t, 8);

/* ---- Job, document, sheet and side ---- */

/* Ticket data is a PrintTicket as XML, given with VNO_OPTION_PRINT_TICKETS. OCM data is what the ticket's
 * DocumentStartOCMData, DocumentSheetOCMData or DocumentEndOCMData feature holds for the module. */

typedef struct VnoJob_t {
    uint32_t flags; /* VNO_JOB_ */
    uint32_t jobId;
    const char* name;    /* or null */
    const char* comment; /* or null */
    uint32_t ticketSize;
    const void* ticket;
    uint64_t reserved[2];
    void* userToken;
} VnoJob_t;
VNX_CHECK_SIZE(VnoJob_t, 64);
VNX_CHECK_OFFSET(VnoJob_t, ticket, 32);
VNX_CHECK_OFFSET(VnoJob_t, userToken, 56);

/* At the end of a document only the OCM data is filled. */
typedef struct VnoDocument_t {
    uint64_t reserved0;
    const char* name; /* or null */
    const char* comment;
    uint32_t color; /* 0 for grey or monochrome */
    uint32_t reserved1;
    uint32_t copies;
    uint32_t ocmSize;
    const void* ocmData;
    uint32_t ticketSize;
    const void* ticket;
} VnoDocument_t;
VNX_CHECK_SIZE(VnoDocument_t, 64);
VNX_CHECK_OFFSET(VnoDocument_t, copies, 32);
VNX_CHECK_OFFSET(VnoDocument_t, ticket, 56);

/* A blank sheet has no ticket data. */
typedef struct VnoSheet_t {
    uint32_t reserved;
    VnoResolution_t resolution;
    uint32_t mediaWidth, mediaHeight; /* of whole pixels: a Letter sheet is 8502 wide at 203 dpi */
    uint16_t inputBin;
    const char* mediaType;
    uint32_t duplex; /* VNO_DUPLEX_ */
    uint32_t copies;
    uint32_t ticketSize;
    const void* ticket;
} VnoSheet_t;
VNX_CHECK_SIZE(VnoSheet_t, 56);
VNX_CHECK_OFFSET(VnoSheet_t, mediaType, 24);
VNX_CHECK_OFFSET(VnoSheet_t, ticket, 48);

/* For a blank side only the OCM data is filled. */
typedef struct VnoSide_t {
    uint32_t reserved;
    uint32_t color; /* 0: the side comes in format 2 */
    VnoRect_t rect; /* what the bands will cover */
    uint32_t hints; /* VNO_HINT_ */
    uint32_t ocmSize;
    const void* ocmData;
    uint32_t ticketSize;
    const void* ticket;
} VnoSide_t;
VNX_CHECK_SIZE(VnoSide_t, 56);
VNX_CHECK_OFFSET(VnoSide_t, hints, 24);
VNX_CHECK_OFFSET(VnoSide_t, ticket, 48);

/* ---- Queries ---- */

typedef struct VnoMediaRequest_t {
    uint32_t duplex; /* VNO_DUPLEX_ */
    uint16_t inputBin;
    VnoResolution_t resolution;
    uint32_t mediaWidth, mediaHeight;
    char mediaType[VNO_MEDIA_NAME_SIZE];
    uint32_t ocmSize;
    const void* ocmData;
    uint32_t ticketSize;
    const void* ticket;
} VnoMediaRequest_t;
VNX_CHECK_SIZE(VnoMediaRequest_t, 88);
VNX_CHECK_OFFSET(VnoMediaRequest_t, mediaType, 24);
VNX_CHECK_OFFSET(VnoMediaRequest_t, ocmData, 64);

typedef struct VnoRasterPlane_t {
    uint32_t value;        /* the module's own; the halftone helpers copy it into their results */
    uint32_t flags;        /* VNO_FORMAT_PLANE_ */
    uint8_t bitsPerSample; /* 0, 1, 2, 3, 4, 8, 16, 24, 32 or 48 */
    uint8_t maxLevel;      /* halftoning only: levels in use minus one; 0 for all */
    uint8_t reserved[2];
    int32_t resolutionX, resolutionY; /* both 0: the media's */
} VnoRasterPlane_t;
VNX_CHECK_SIZE(VnoRasterPlane_t, 20);
VNX_CHECK_OFFSET(VnoRasterPlane_t, resolutionX, 12);

/* A device format: the composite pixel that colours are converted to, and the planes that bands are made of. */
typedef struct VnoRasterFormat_t {
    uint32_t value;        /* the module's name for the format, handed back with bands and textures */
    uint32_t flags;        /* VNO_FORMAT_ */
    uint32_t bitsPerPixel; /* of the composite pixel, at most 48 */
    uint32_t planeCount;
    VnoRasterPlane_t planes[VNO_MAX_PLANES];
} VnoRasterFormat_t;
VNX_CHECK_SIZE(VnoRasterFormat_t, 176);

/* The input bin and the resolution come pre-filled from the request. */
typedef struct VnoMediaFormat_t {
    uint8_t feed;      /* 1 portrait, 2 landscape, else as the media size stands */
    uint8_t rotate180; /* not 0: turn every side half a turn */
    uint16_t inputBin;
    uint32_t flags; /* VNO_MEDIA_ */
    VnoResolution_t resolution;
    VnoRasterFormat_t format1; /* for content in colour */
    VnoRasterFormat_t format2; /* for content without colour */
} VnoMediaFormat_t;
VNX_CHECK_SIZE(VnoMediaFormat_t, 368);
VNX_CHECK_OFFSET(VnoMediaFormat_t, format2, 192);

typedef struct VnoTrimRequest_t {
    VnoRect_t rect;
    uint32_t sheetWidth, sheetHeight; /* in device pixels */
} VnoTrimRequest_t;
VNX_CHECK_SIZE(VnoTrimRequest_t, 24);

typedef struct VnoManualDuplex_t {
    uint32_t flags; /* VNO_MANUAL_DUPLEX_ */
    uint32_t bin;
} VnoManualDuplex_t;
VNX_CHECK_SIZE(VnoManualDuplex_t, 8);

typedef struct VnoBandHeight_t {
    uint32_t flags; /* VNO_BAND_HEIGHT_MULTIPLE: any multiple of the rows will do */
    uint32_t rows;
} VnoBandHeight_t;
VNX_CHECK_SIZE(VnoBandHeight_t, 8);

typedef struct VnoSideOrderEntry_t {
    uint32_t flags; /* VNO_SIDE_; only the module sets BLANK */
    uint32_t mediaWidth, mediaHeight;
    uint16_t inputBin;
    uint16_t reserved;
    uint32_t copies;
    char mediaType[VNO_MEDIA_NAME_SIZE];
    uint32_t index; /* of the entry in the filter's list */
} VnoSideOrderEntry_t;
VNX_CHECK_SIZE(VnoSideOrderEntry_t, 56);
VNX_CHECK_OFFSET(VnoSideOrderEntry_t, index, 52);

/* The head of a list of sides; the entries follow it directly. */
typedef struct VnoSideOrder_t {
    uint32_t entryCount;
    uint32_t sheetCount;
} VnoSideOrder_t;
VNX_CHECK_SIZE(VnoSideOrder_t, 8);

static inline VnoSideOrderEntry_t* VnoSideOrderEntries(VnoSideOrder_t* order) {
    return (VnoSideOrderEntry_t*)(order + 1);
}

/* ---- The five arguments of extEntry: one plane of an image to be resampled ---- */

/* The linear part of the transform from image to device pixels. */
typedef struct VnoTransformMatrix_t {
    float m11, m12, m21, m22;
} VnoTransformMatrix_t;
VNX_CHECK_SIZE(VnoTransformMatrix_t, 16);

typedef struct VnoTransformFormat_t {
    uint32_t bitsPerPixel;
    uint32_t channelCount;
    uint32_t bitsPerChannel;
    uint32_t colorSpace;
    uint32_t sampleKind; /* VNO_ITDT_ */
} VnoTransformFormat_t;
VNX_CHECK_SIZE(VnoTransformFormat_t, 20);

/* The source or the destination. The box is the whole image, of which width and height are a part; the centres of the
 * two boxes coincide.
 *
 * Source: pixel (u, v) of the box is in column u - x and row v - y counted from `data`, which need not point into the
 * pixels itself. Of a large image only those within 32 device pixels of the destination are there.
 * Destination: `data` is the first row, and its first pixel is pixel (x, y) of the box. */
typedef struct VnoTransformImage_t {
    uint8_t* data;
    int32_t x, y;
    uint32_t stride;
    int32_t width, height;
    int32_t boxWidth, boxHeight;
} VnoTransformImage_t;
VNX_CHECK_SIZE(VnoTransformImage_t, 40);
VNX_CHECK_OFFSET(VnoTransformImage_t, boxHeight, 32);

/* Which destination pixels to fill. A row's entries start where those of the row above end; the first two are the start
 * and end column, and a start that is not below the width means an empty row. */
typedef struct VnoTransformCoverage_t {
    const uint32_t* rowEnds;
    const uint16_t* entries;
    uint32_t firstEntry;
} VnoTransformCoverage_t;
VNX_CHECK_SIZE(VnoTransformCoverage_t, 24);
VNX_CHECK_OFFSET(VnoTransformCoverage_t, firstEntry, 16);
