/* An output module to start from: it writes every side as one binary PPM (P6) image of the whole sheet.
 *
 * It fills five entries. The filter has a default for all the others; blank sides and sheets, for one, come as
 * ordinary sides. No page is held, and no pixel is touched: the module asks for the file's own channel order, and lets
 * the filter leave out empty bands, whose rows it writes from one block of white. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <xpsfilter/vnoModule.h>

enum {
    kPixelBytes = 3,
    kWhiteBytes = 1 << 20 /* large, so that its writes go past the filter's stream buffer */
};

/* One for each job. */
typedef struct Pnmout {
    const VnxHelperTable* helpers;
    void* helperContext;
    VnoRect_t side;
    int32_t nextRow;
    uint8_t white[kWhiteBytes];
} Pnmout;

static int32_t put(const Pnmout* self, const void* bytes, uint32_t size) {
    const int32_t result = self->helpers->VnxJobDataWrite(self->helperContext, bytes, size);
    return result == VNX_ERR_SUCCESS ? VNO_ERR_SUCCESS : VNO_ERR_WRITEFAILURE;
}

static uint32_t rowBytes(const Pnmout* self) { return (uint32_t)(self->side.right - self->side.left) * kPixelBytes; }

static int32_t putWhiteUpTo(Pnmout* self, int32_t row) {
    uint64_t left = (uint64_t)(row - self->nextRow) * rowBytes(self);
    int32_t status = VNO_ERR_SUCCESS;
    while (left > 0 && status == VNO_ERR_SUCCESS) {
        const uint32_t size = left < kWhiteBytes ? (uint32_t)left : kWhiteBytes;
        status = put(self, self->white, size);
        left -= size;
    }
    self->nextRow = row;
    return status;
}

static int32_t putRows(const Pnmout* self, const VnoPlane_t* plane) {
    const uint32_t bytes = rowBytes(self);
    /* Rows are padded to four bytes. Those that need no padding go out many at a time. */
    const uint32_t atOnce = plane->stride == bytes ? UINT32_MAX / bytes : 1;
    int32_t status = VNO_ERR_SUCCESS;
    for (uint32_t y = 0; y < plane->height && status == VNO_ERR_SUCCESS;) {
        const uint32_t rows = plane->height - y < atOnce ? plane->height - y : atOnce;
        status = put(self, plane->data + (size_t)y * plane->stride, rows * bytes);
        y += rows;
    }
    return status;
}

/* With no trimming capability, a side's rectangle is the whole sheet. */
static int32_t sideBegin(void* context, const VnoSide_t* side) {
    Pnmout* self = context;
    char header[40];
    const int size = snprintf(header, sizeof header, "P6\n%d %d\n255\n", side->rect.right - side->rect.left,
                              side->rect.bottom - side->rect.top);
    self->side = side->rect;
    self->nextRow = side->rect.top;
    return put(self, header, (uint32_t)size);
}

/* Bands come from the top down, at the full width. */
static int32_t band(void* context, const VnoBand_t* rows) {
    Pnmout* self = context;
    const int32_t status = putWhiteUpTo(self, rows->y);
    self->nextRow += (int32_t)rows->height;
    return status == VNO_ERR_SUCCESS ? putRows(self, &rows->planes[0]) : status;
}

/* Also the end of a job that failed: an error page may follow, which must not land inside an unfinished image. */
static int32_t sideEnd(void* context) {
    Pnmout* self = context;
    return putWhiteUpTo(self, self->side.bottom);
}

static int32_t answer(const void* value, uint32_t size, uint32_t* outputSize, void* output) {
    const uint32_t capacity = *outputSize;
    *outputSize = size;
    if (size > capacity) {
        return VNO_ERR_BUFTOOSMALL;
    }
    memcpy(output, value, size);
    return VNO_ERR_SUCCESS;
}

/* It is the module that knows how large a sheet can be. Here: some 12 GB, which is beyond A0 at 1200 dpi. */
static int isTooLarge(const VnoMediaRequest_t* request) {
    const double squareInches = request->mediaWidth / 1000.0 * (request->mediaHeight / 1000.0);
    return squareInches * request->resolution.x * request->resolution.y > UINT32_MAX;
}

/* Any other medium, lying as the page does, at any resolution. */
static VnoMediaFormat_t mediaFor(const VnoMediaRequest_t* request) {
    const VnoMediaFormat_t media = {
        .feed = VNO_FEEDEGE_EITHER,
        .inputBin = request->inputBin,
        .flags = VNO_MEDIA_FORMAT1,
        .resolution = request->resolution,
        .format1 = {.value = 1,
                    .flags = VNO_FORMAT_SRGB | VNO_FORMAT_WHITE_HI,
                    .bitsPerPixel = 8 * kPixelBytes,
                    .planeCount = 1,
                    .planes = {{.flags = VNO_FORMAT_PLANE_WHITE_HI, .bitsPerSample = 8 * kPixelBytes}}},
    };
    return media;
}

static int32_t query(void* context, uint32_t code, uint32_t inputSize, const void* input, uint32_t* outputSize,
                     void* output) {
    (void)context;
    if (code == VNO_QUERY_CAPS) {
        const uint32_t caps = VNO_CAPS_ORIENTED_MEDIA | VNO_CAPS_BAND_SKIP;
        return answer(&caps, sizeof caps, outputSize, output);
    }
    if (code == VNO_QUERY_MEDIA_FORMAT && inputSize >= sizeof(VnoMediaRequest_t)) {
        const VnoMediaFormat_t media = mediaFor(input);
        return isTooLarge(input) ? VNO_ERR_UNSUPPORTED : answer(&media, sizeof media, outputSize, output);
    }
    return VNO_ERR_BADQUERY;
}

int32_t VnoInitializeEx(const char* printerName, const VnxHelperTable* helpers, void* helperContext,
                        VnoModuleTable* table, void** context) {
    Pnmout* self = calloc(1, sizeof *self);
    (void)printerName;
    if (!self) {
        return VNO_ERR_OUTOFMEMORY;
    }
    self->helpers = helpers;
    self->helperContext = helperContext;
    memset(self->white, 0xFF, sizeof self->white);

    table->query = query;
    table->sideBeginEx = sideBegin;
    table->band = band;
    table->sideEnd = sideEnd;
    table->end = sideEnd;
    *context = self;
    return VNO_ERR_SUCCESS;
}

int32_t VnoDeinitialize(void* context) {
    free(context);
    return VNO_ERR_SUCCESS;
}
