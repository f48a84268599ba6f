#include "output/cimMedia.h"

#include <cstring>

#include "output/cimTicketData.h"
#include "pipeline/parts/xpsPage.h"
#include "platform/palSystem.h"

namespace {

using Size = std::pair<uint32_t, uint32_t>;

constexpr int32_t kMaxSheetWidth = 65535;  // run-length masks hold x in 16 bits
constexpr int32_t kMaxExtent = 1 << 24;    // beyond it a float cannot name every pixel

Size portrait(Size size) { return {std::min(size.first, size.second), std::max(size.first, size.second)}; }

Size turned(Size size, bool turn) { return turn ? Size(size.second, size.first) : size; }

// In thousandths of an inch, as the page is read.
Size readingSize(const xpsPage& page, const ptTicket* ticket) {
    constexpr float kThousandthsPerUnit = 10.416667f;
    const cmnPoint_t size = page.pageSize(ticket) * kThousandthsPerUnit;
    return turned({cmnSaturate<uint32_t>(size.x), cmnSaturate<uint32_t>(size.y)},
                  cfgIsLandscape(page.orientation(ticket)));
}

// Not positive when it overflows.
int32_t toPixels(uint32_t thousandths, int32_t resolution) {
    return thousandths > INT32_MAX ? 0 : palMulDiv(int32_t(thousandths), resolution, 1000);
}

bool isValid(const VnoRasterPlane_t& plane, const gphMediaFormat_t& media) {
    constexpr uint8_t kDepths[] = {0, 1, 2, 3, 4, 8, 16, 24, 32, 48};
    const auto fits = [](int32_t pixels, int32_t resolution, int32_t base) {
        return resolution >= 0 && int64_t(pixels) * resolution / base <= kMaxExtent;
    };
    return std::ranges::count(kDepths, plane.bitsPerSample) &&
           fits(media.sheetWidth, plane.resolutionX, media.resolution.x) &&
           fits(media.sheetHeight, plane.resolutionY, media.resolution.y);
}

bool isValid(const VnoRasterFormat_t& format, const gphMediaFormat_t& media) {
    return format.planeCount >= 1 && format.planeCount <= VNO_MAX_PLANES &&
           std::all_of(format.planes, format.planes + format.planeCount,
                       [&](const VnoRasterPlane_t& plane) { return isValid(plane, media); });
}

struct DeviceFormat_t {
    uint32_t value;
    gphFormat_t composite, planes;
};

DeviceFormat_t deviceFormat(const VnoRasterFormat_t& raster, bool first, gphSampling_t resolution) {
    using enum gphPlaneFormatFlag;
    DeviceFormat_t format{raster.value,
                          gphFormat_t::init(first ? kGphFormatComposite1 : kGphFormatComposite2, resolution),
                          gphFormat_t::init(first ? kGphFormatPlanes1 : kGphFormatPlanes2, resolution)};
    format.planes.colorSpace = format.composite.colorSpace = raster.flags & (VNO_FORMAT_SRGB | VNO_FORMAT_SBGR)
                                                                 ? kGphProfileSrgb
                                                             : raster.flags & VNO_FORMAT_SGRAY ? kGphProfileSgray
                                                             : first                           ? kGphProfileDevice1
                                                                                               : kGphProfileDevice2;
    const bool whiteHigh = raster.flags & VNO_FORMAT_WHITE_HI;
    gphPlaneFormatFlags flags;
    flags.set(EraseOnes, whiteHigh);
    flags.set(Reversed, raster.flags & VNO_FORMAT_SBGR);
    format.composite.addPlane(flags, raster.bitsPerPixel,
                              raster.bitsPerPixel / (raster.flags & VNO_FORMAT_16BIT ? 16 : 8));

    for (const VnoRasterPlane_t& entry : std::span(raster.planes, raster.planeCount)) {
        const bool inkHigh =
            entry.flags & VNO_FORMAT_PLANE_BLACK_HI || !(whiteHigh || entry.flags & VNO_FORMAT_PLANE_WHITE_HI);
        gphPlaneFormat_t& plane = format.planes.addPlane(inkHigh ? InkOnes : EraseOnes, entry.bitsPerSample);
        if (entry.resolutionX != 0 && entry.resolutionY != 0) {
            plane.sampling = {entry.resolutionX, entry.resolutionY};
        }
        if (plane.sampling != resolution) {
            format.planes.flags.set(gphFormatFlag::MixedSampling);
        }
    }
    return format;
}

// A format that the module leaves out is the other one.
bool takeFormats(const VnoMediaFormat_t& answer, gphMediaFormat_t& media) {
    const bool has1 = answer.flags & VNO_MEDIA_FORMAT1, has2 = answer.flags & VNO_MEDIA_FORMAT2;
    const VnoRasterFormat_t& raster1 = has1 ? answer.format1 : answer.format2;
    const VnoRasterFormat_t& raster2 = has2 ? answer.format2 : answer.format1;
    if (!(has1 || has2) || !isValid(raster1, media) || !isValid(raster2, media)) {
        return false;
    }
    const DeviceFormat_t first = deviceFormat(raster1, has1, media.resolution);
    const DeviceFormat_t second = deviceFormat(raster2, !has2, media.resolution);
    std::tie(media.value1, media.composite1, media.planes1) = std::tie(first.value, first.composite, first.planes);
    std::tie(media.value2, media.composite2, media.planes2) = std::tie(second.value, second.composite, second.planes);
    return true;
}

// Where the imageable area of an upright front lies. The device turns and mirrors sides to suit the way in which it
// prints them; the paper shows none of that.
cmnRect_t printableArea(const gphMediaFormat_t& media, const xpsPage& page, const ptTicket* ticket) {
    cmnPoint_t size = page.pageSize(ticket);
    cmnRectF_t area = page.imageableArea(ticket, false);
    if (media.landscape) {
        area = cfgTurnArea(area, size.y);
        std::swap(size.x, size.y);
    }
    // A portrait page is turned anticlockwise.
    const bool upsideDown = media.landscape && !cfgIsLandscape(page.orientation(ticket));
    if (upsideDown != media.rotate180) {
        area = cfgHalfTurnArea(area, size);
    }
    if (media.mirror) {
        area = {size.x - area.right, area.top, size.x - area.left, area.bottom};
    }
    const float x = float(media.resolution.x) / kCimUnitsPerInch, y = float(media.resolution.y) / kCimUnitsPerInch;
    // The two are rounded apart, and a module must never be given pixels beyond its sheet.
    return cmnRect_t{cmnRoundEdge(area.left * x), cmnRoundEdge(area.top * y), cmnRoundEdge(area.right * x),
                     cmnRoundEdge(area.bottom * y)}
        .intersected({0, 0, media.sheetWidth, media.sheetHeight});
}

}  // namespace

VnoMediaRequest_t cimSheetRequest(const xpsPage& page, const ptTicket* ticket, VnoResolution_t defaultResolution) {
    static_assert(uint32_t(ptDuplexKind::TwoSidedShortEdge) == VNO_DUPLEX_SHORT &&
                  uint32_t(ptDuplexKind::TwoSidedLongEdge) == VNO_DUPLEX_LONG);
    VnoMediaRequest_t request{};
    request.duplex = ticket ? uint32_t(ticket->getDuplex()) : VNO_DUPLEX_NONE;
    request.inputBin = cimInputBin(ticket);
    request.resolution = defaultResolution;
    if (const auto asked = ticket ? ticket->getPageResolution() : std::nullopt; asked && asked->x > 0 && asked->y > 0) {
        request.resolution = {uint32_t(asked->x), uint32_t(asked->y)};
    }
    std::tie(request.mediaWidth, request.mediaHeight) = readingSize(page, ticket);
    cimMediaType(ticket, request.mediaType);
    return request;
}

VnoMediaRequest_t cimSideRequest(const xpsPage& page, const ptTicket* ticket, const gphMediaFormat_t& sheet) {
    VnoMediaRequest_t request{};
    request.duplex = sheet.duplex;
    request.inputBin = sheet.inputBin;
    request.resolution = {uint32_t(sheet.resolution.x), uint32_t(sheet.resolution.y)};
    std::tie(request.mediaWidth, request.mediaHeight) =
        turned(portrait(cimSheetSize(sheet)), cfgIsLandscape(page.orientation(ticket)));
    std::ranges::copy(sheet.mediaType, request.mediaType);
    return request;
}

VnoMediaFormat_t cimDefaultMedia(const VnoMediaRequest_t& request) {
    return {.feed = VNO_FEEDEDGE_SHORT,
            .inputBin = request.inputBin,
            .flags = VNO_MEDIA_FORMAT1,
            .resolution = request.resolution,
            .format1 = {.value = 1,
                        .flags = VNO_FORMAT_SBGR,
                        .bitsPerPixel = 24,
                        .planeCount = 1,
                        .planes = {{.flags = VNO_FORMAT_PLANE_WHITE_HI, .bitsPerSample = 24}}}};
}

std::optional<gphMediaFormat_t> cimMediaFormat(const VnoMediaRequest_t& request, const VnoMediaFormat_t& answer,
                                               const xpsPage& page, const ptTicket* ticket) {
    gphMediaFormat_t media;
    media.resolution = {int32_t(answer.resolution.x), int32_t(answer.resolution.y)};
    media.landscape = answer.feed == VNO_FEEDEGE_LONG ||
                      (answer.feed != VNO_FEEDEDGE_SHORT && request.mediaWidth > request.mediaHeight);
    const auto [width, height] = turned(portrait({request.mediaWidth, request.mediaHeight}), media.landscape);
    media.sheetWidth = toPixels(width, media.resolution.x);
    media.sheetHeight = toPixels(height, media.resolution.y);
    if (media.sheetWidth <= 0 || media.sheetWidth > kMaxSheetWidth || media.sheetHeight <= 0 ||
        media.sheetHeight > kMaxExtent || !takeFormats(answer, media)) {
        return std::nullopt;
    }
    media.inputBin = answer.inputBin;
    std::ranges::copy(request.mediaType, media.mediaType.begin());
    media.duplex = request.duplex;
    media.mirror = answer.flags & VNO_MEDIA_MIRROR;
    media.rotateBacks = answer.flags & VNO_MEDIA_ROTATE_BACKS;
    media.rotate180 = answer.rotate180 != 0;
    media.printable = printableArea(media, page, ticket);
    return media;
}

Size cimSheetSize(const gphMediaFormat_t& media) {
    return {uint32_t(palMulDiv(media.sheetWidth, 1000, media.resolution.x)),
            uint32_t(palMulDiv(media.sheetHeight, 1000, media.resolution.y))};
}

cmnMatrix_t cimDeviceTransform(const gphMediaFormat_t& media, const xpsPage& page, const ptTicket* ticket,
                               bool frontSide, bool turnClockwise) {
    const float x = float(media.resolution.x) * (1 / kCimUnitsPerInch),
                y = float(media.resolution.y) * (1 / kCimUnitsPerInch);
    const auto sheetWidth = float(media.sheetWidth), sheetHeight = float(media.sheetHeight);
    const auto [width, height] = readingSize(page, ticket);
    const bool fits = media.landscape ? width >= height : width <= height;
    cmnMatrix_t matrix;
    if (fits) {
        matrix.scale(x, y);
    } else {
        matrix.scale(y, x);
        matrix.rotate(turnClockwise ? 90 : 270);
        turnClockwise ? matrix.translate(sheetWidth, 0) : matrix.translate(0, sheetHeight);
    }

    const cfgOrientation orientation = page.orientation(ticket);
    const bool reversed =
        orientation == cfgOrientation::ReversePortrait || orientation == cfgOrientation::ReverseLandscape;
    // Seen through the paper, a back is the mirror image of what is printed, left to right. A fold that is upright on
    // the page lies across the raster when the page is turned.
    const bool tumbles = page.hasMark(xpsPageMark::Folded)
                             ? cfgIsLandscape(orientation) != fits
                             : media.duplex == (media.landscape ? VNO_DUPLEX_LONG : VNO_DUPLEX_SHORT);
    if (media.rotate180 ^ (ticket && ticket->isPageRotate180()) ^ reversed ^
        (!frontSide && tumbles != media.rotateBacks)) {
        matrix.rotate(180);
        matrix.translate(sheetWidth, sheetHeight);
    }
    if (media.mirror) {
        matrix.scale(-1, 1);
        matrix.translate(sheetWidth, 0);
    }
    return matrix;
}
