/*
 * Stores drawn bands as BMP files, with no output module involved. mediaQuery settles the pixel
 * format, the sheet size and whether a side comes as one band or as strips, so it has to succeed
 * before a side begins or a band is delivered. bandDeliver then writes a file per band, or appends
 * strips to one file that stays open until sideEnd closes it. The file names are built from
 * counters that the sheet and side calls and nextFileName move on.
 */
#include "output/cimOutBmp.h"

#include "common/cmnFormat.h"
#include "config/cfgBase.h"
#include "output/cimMedia.h"
#include "render/gphBand.h"

// The two axes fall back separately: settings of 600 by 0 with a given resolution of 96 make 600
// by 96.
cimOutBmp::cimOutBmp(const cfgBase& settings, uint32_t& bands, bool oneBandPerSide, uint32_t resolution)
    : oneBandPerSide_(oneBandPerSide),
      resolution_{settings.resolutionX() ? settings.resolutionX() : resolution,
                  settings.resolutionY() ? settings.resolutionY() : resolution},
      band_(bands) {}

bool cimOutBmp::jobNumberSet(uint32_t job) {
    job_ = job;
    return succeed();
}

bool cimOutBmp::bandCounterReset() {
    band_ = 0;
    return succeed();
}

bool cimOutBmp::mediaQuery(const xpsPage& page, const ptTicket* ticket) {
    const VnoMediaRequest_t request = cimSheetRequest(page, ticket, resolution_);
    VnoMediaFormat_t answer = cimDefaultMedia(request);
    answer.feed = VNO_FEEDEGE_EITHER;
    auto media = cimMediaFormat(request, answer, page, ticket);
    if (!media) {
        return fail(gphOutError::Unspecified);
    }
    // A standard format, in which the renderer makes its own textures.
    const gphFormat_t format = gphFormat_t::init(kGphFormatBgr, media->resolution);
    media->composite1 = media->planes1 = media->composite2 = media->planes2 = format;
    if (oneBandPerSide_) {
        constexpr uint64_t kLargestBand = 64 << 20, kStrip = 4 << 20;
        const uint64_t bytes = format.storageSize(uint32_t(media->sheetWidth), uint32_t(media->sheetHeight));
        // No such file could be written: better to say so before it has been drawn.
        if (bytes > UINT32_MAX) {
            return fail(gphOutError::Unspecified);
        }
        // Example: a sheet of 10000 rows that takes 300,000,000 bytes is above 67,108,864, so a
        // strip has 10000 * 4,194,304 / 300,000,000 = 139 rows. The product needs the 64 bits.
        inStrips_ = bytes > kLargestBand;
        answers_.bandHeight.rows =
            uint32_t(inStrips_ ? uint64_t(media->sheetHeight) * kStrip / bytes : media->sheetHeight);
    }
    media_ = *media;
    return succeed();
}

bool cimOutBmp::sheetBegin(const xpsPage&, const ptTicket*, uint32_t) {
    side_ = 0;
    return succeed();
}

bool cimOutBmp::sheetEnd() {
    ++sheet_;
    return succeed();
}

// A BMP file has no origin, so only the whole sheet shows where the content lies.
bool cimOutBmp::sideBegin(const xpsPage&, const ptTicket*, bool, cmnRect_t& rect) {
    rect = {0, 0, media_.sheetWidth, media_.sheetHeight};
    return succeed();
}

bool cimOutBmp::sideEnd() {
    ++side_;
    // A side without an open file counts as closed: it was blank, or its bands were written one by
    // one. The file is dropped even if closing fails, so the next side opens its own.
    const bool closed = !sideFile_ || sideFile_->close();
    sideFile_.reset();
    return closed ? succeed() : fail(gphOutError::WriteFailure);
}

cmnString cimOutBmp::nextFileName() {
    // Job 7, sheet 0, side 1 and band 4 give "job007.sht00.1.04.bmp". Asking uses the number up,
    // so ask once for a file.
    return cmnFormatW(u"C:\\temp\\job%03d.sht%02d.%d.%02d.bmp", job_, sheet_, side_, band_++);
}

bool cimOutBmp::bandDeliver(gphBand& band) {
    if (!inStrips_) {
        return band.write(nextFileName()) ? succeed() : fail(gphOutError::WriteFailure);
    }
    const pixSize_t size{media_.sheetWidth, media_.sheetHeight};
    const bool isOpen = sideFile_ || sideFile_.emplace(nextFileName(), band.format().planes[0], size).open();
    return isOpen && sideFile_->append(band.plane(0), int32_t(band.height())) ? succeed()
                                                                              : fail(gphOutError::WriteFailure);
}

bool cimOutBmp::colorConvert(gphProfileId sourceId, const cmnColor_t& source, gphProfileId destinationId,
                             cmnColor_t& destination, gphHints&) {
    return cmm_.convertColor(sourceId, source, destinationId, destination) || fail(gphOutError::Conversion);
}

bool cimOutBmp::imageConvert(const gphBitmap& source, gphBitmap& destination, gphHints&) {
    return cmm_.convertImage(source, destination) || fail(gphOutError::Conversion);
}
