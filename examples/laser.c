/* An output module for a monochrome laser printer, to copy: each side is halftoned to one bit per dot at 600 dpi and
 * written as one JBIG image (ITU-T T.82). A real printer wants its own commands around that; comments say where.
 *
 *     cc -shared -fPIC -o laser.so laser.c
 *     xpsprint job.xps --module ./laser.so -o job.jbg
 */
#include <stdlib.h>
#include <xpsfilter/vnoModule.h>

enum { kDpi = 600, kStripeLines = 128, kCodedBytes = 1 << 16, kLineBytes = 65535 / 8 + 1 /* the widest sheet */ };

/* The filter turns every colour into one byte of grey, 255 for white. The screen turns that into dots, and sets a bit
 * where the grey reaches the threshold: so in these bands 1 is white too, as both WHITE_HI say. */
static const VnoRasterFormat_t kDots = {
    .flags = VNO_FORMAT_SGRAY | VNO_FORMAT_WHITE_HI,
    .bitsPerPixel = 8,
    .planeCount = 1,
    .planes = {{.flags = VNO_FORMAT_PLANE_WHITE_HI, .bitsPerSample = 1}},
};

/* A screen set with one screen for grey: 8 x 8 thresholds, which make round dots at 45 degrees, 106 to the inch. */
static const struct {
    char magic[4];
    uint16_t entryCount, unused0;
    uint16_t channel, bitsPerSample;
    uint32_t screenOffset, unused1;
    uint16_t width, height, thresholdsPerPixel, unused2;
    uint8_t thresholds[8][8];
} kScreenSet = {
    .magic = {'t', 'H', 's', 'G'},
    .entryCount = 1,
    .channel = VNX_HTID_GRAY,
    .bitsPerSample = 1,
    .screenOffset = 20,
    .width = 8,
    .height = 8,
    .thresholdsPerPixel = 1,
    .thresholds = {{238, 190, 62, 14, 26, 38, 166, 230},
                   {182, 142, 110, 82, 74, 122, 134, 174},
                   {54, 102, 154, 210, 202, 146, 114, 46},
                   {6, 90, 218, 250, 242, 194, 66, 18},
                   {30, 34, 162, 226, 234, 186, 58, 10},
                   {78, 126, 130, 170, 178, 138, 106, 86},
                   {206, 150, 118, 42, 50, 98, 158, 214},
                   {246, 198, 70, 22, 2, 94, 222, 254}},
};

/* One for each job. */
typedef struct Laser {
    const VnxHelperTable* helpers;
    void* helperContext;
    VnxHalftone_t* halftone;
    VnxJBIGEncoder_t* encoder; /* while a side is open */
    int32_t nextLine, endLine;
    int32_t writeStatus; /* the first failure, if any */
    uint8_t coded[kCodedBytes];
    uint8_t line[kLineBytes];
} Laser;

/* ---- Dots ---- */

static int32_t textureColor(void* context, uint32_t format, uint8_t* hint, const uint8_t* gray, VnoTexture_t* texture) {
    Laser* self = context;
    (void)format, (void)hint;
    return self->helpers->VnxHalftoneTextureColor(self->halftone, self->helperContext, gray, texture);
}

static int32_t textureImage(void* context, uint8_t* hint, const VnoBand_t* image, VnoTexture_t* texture) {
    Laser* self = context;
    (void)hint;
    return self->helpers->VnxHalftoneTextureImage(self->halftone, self->helperContext, image, texture);
}

/* ---- Printer data ---- */

/* The encoder hands over coded bytes here, and gets the same buffer again. At first it has none to hand over. */
static void putCoded(void* context, uint8_t** bytes, uint32_t* size) {
    Laser* self = context;
    if (*size > 0 && self->writeStatus == VNO_ERR_SUCCESS) {
        self->writeStatus = self->helpers->VnxJobDataWrite(self->helperContext, *bytes, *size);
    }
    *bytes = self->coded;
    *size = kCodedBytes;
}

static int32_t sideBegin(void* context, const VnoSide_t* side) {
    Laser* self = context;
    const VnxJBIGSize_t size = {(uint32_t)(side->rect.right - side->rect.left),
                                (uint32_t)(side->rect.bottom - side->rect.top)};
    /* Here: the printer's commands for a new side. Those for the sheet (size, bin, duplex, copies) go into an entry
     * sheetBeginEx, and those for the job into jobBeginEx and jobEnd. */
    self->nextLine = side->rect.top;
    self->endLine = side->rect.bottom;
    self->encoder = self->helpers->VnxJBIGEncoderInit(size.width, VNX_JBIGFLAG_DEFAULT, putCoded, self);
    return self->encoder ? self->helpers->VnxJBIGImageBegin(self->encoder, &size, kStripeLines) : VNO_ERR_OUTOFMEMORY;
}

static int32_t putWhiteUpTo(Laser* self, int32_t line) {
    const uint32_t count = (uint32_t)(line - self->nextLine);
    self->nextLine = line;
    return count > 0 ? self->helpers->VnxJBIGImageBandAdd(self->encoder, NULL, count, 0) : VNO_ERR_SUCCESS;
}

/* Bands come from the top down, at the side's width. Those without content are left out. */
static int32_t band(void* context, const VnoBand_t* rows) {
    Laser* self = context;
    const VnoPlane_t* plane = &rows->planes[0];
    int32_t status = putWhiteUpTo(self, rows->y);
    for (uint32_t y = 0; y < plane->height && status == VNO_ERR_SUCCESS; ++y) {
        const uint8_t* dots = plane->data + (size_t)y * plane->stride;
        const uint32_t bytes = (plane->width + 7) / 8;
        for (uint32_t i = 0; i < bytes; ++i) {
            self->line[i] = (uint8_t)~dots[i]; /* JBIG, like the toner, has 1 for black */
        }
        status = self->helpers->VnxJBIGImageBandAdd(self->encoder, self->line, 1, bytes);
    }
    self->nextLine += (int32_t)plane->height;
    return status == VNO_ERR_SUCCESS ? self->writeStatus : status;
}

static int32_t sideEnd(void* context) {
    Laser* self = context;
    int32_t status = putWhiteUpTo(self, self->endLine);
    if (status == VNO_ERR_SUCCESS) {
        status = self->helpers->VnxJBIGImageEnd(self->encoder);
    }
    self->helpers->VnxJBIGEncoderDeinit(self->encoder);
    self->encoder = NULL;
    return status == VNO_ERR_SUCCESS ? self->writeStatus : status;
}

/* A job can fail in the middle of a side. What follows, such as the error page, must not land inside its image. */
static int32_t end(void* context) {
    Laser* self = context;
    return self->encoder ? sideEnd(self) : VNO_ERR_SUCCESS;
}

/* ---- What the printer can do ---- */

static int32_t query(void* context, uint32_t code, uint32_t inputSize, const void* input, uint32_t* outputSize,
                     void* output) {
    (void)context, (void)inputSize, (void)input;
    if (code == VNO_QUERY_CAPS && *outputSize >= sizeof(uint32_t)) {
        *(uint32_t*)output = VNO_CAPS_BAND_SKIP;
        *outputSize = sizeof(uint32_t);
        return VNO_ERR_SUCCESS;
    }
    if (code == VNO_QUERY_MEDIA_FORMAT && *outputSize >= sizeof(VnoMediaFormat_t)) {
        VnoMediaFormat_t* media = output; /* its input bin comes filled in */
        media->feed = VNO_FEEDEDGE_SHORT;
        media->flags = VNO_MEDIA_FORMAT1;
        media->resolution = (VnoResolution_t){kDpi, kDpi};
        media->format1 = kDots;
        return VNO_ERR_SUCCESS;
    }
    return VNO_ERR_BADQUERY;
}

/* ---- Start and end ---- */

int32_t VnoDeinitialize(void* context) {
    Laser* self = context;
    self->helpers->VnxHalftoneDestroy(self->halftone);
    free(self);
    return VNO_ERR_SUCCESS;
}

int32_t VnoInitializeEx(const char* printerName, const VnxHelperTable* helpers, void* helperContext,
                        VnoModuleTable* table, void** context) {
    const VnxDataSource_t screens = {.kind = VNX_SOURCE_MEMORY, .data = &kScreenSet, .size = sizeof kScreenSet};
    const VnxHalftoneChannel_t gray = {.id = VNX_HTID_GRAY, .bitsPerSample = 1};
    Laser* self = calloc(1, sizeof *self);
    int32_t status;
    (void)printerName;
    if (!self) {
        return VNO_ERR_OUTOFMEMORY;
    }
    self->helpers = helpers;
    self->helperContext = helperContext;
    self->halftone = helpers->VnxHalftoneCreate();
    status = helpers->VnxHalftoneLoad(self->halftone, &screens, &kDots, 1, &gray);
    if (status != VNX_ERR_SUCCESS) { /* VnoDeinitialize is not called then */
        VnoDeinitialize(self);
        return status;
    }
    table->query = query;
    table->textureColor = textureColor;
    table->textureImage = textureImage;
    table->sideBeginEx = sideBegin;
    table->band = band;
    table->sideEnd = sideEnd;
    table->end = end;
    *context = self;
    return VNO_ERR_SUCCESS;
}
