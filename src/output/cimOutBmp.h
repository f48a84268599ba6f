#pragma once

#include "render/color/gphOutCmm.h"
#include "render/gphBmpFile.h"
#include "render/gphOut.h"

class cfgBase;

// The output of a driver without an output module: each band becomes a BMP file in "C:\temp", named by its job, sheet,
// side and running band number. A side is the whole sheet, lying as its page does, in 24-bit colour. Blank sides
// leave no file.
class cimOutBmp final : public gphOut {
public:
    // The resolution is the ticket's, else the settings', else the one given here. `bands` counts the files of the
    // whole job, so that those of its error page replace none; it outlives the output.
    cimOutBmp(const cfgBase& settings, uint32_t& bands, bool oneBandPerSide = true, uint32_t resolution = 96);

    bool mediaQuery(const xpsPage& page, const ptTicket* ticket) override;
    bool sheetBegin(const xpsPage& page, const ptTicket* ticket, uint32_t copies) override;
    bool sheetEnd() override;
    bool sideBegin(const xpsPage& page, const ptTicket* ticket, bool color, cmnRect_t& rect) override;
    bool sideEnd() override;
    bool bandDeliver(gphBand& band) override;

    bool profileAdd(xpsProfile& profile) override { return cmm_.profileAdd(profile); }
    void profileRemove(xpsProfile& profile) override { cmm_.profileRemove(profile); }
    bool colorConvert(gphProfileId sourceId, const cmnColor_t& source, gphProfileId destinationId,
                      cmnColor_t& destination, gphHints& hints) override;
    bool imageConvert(const gphBitmap& source, gphBitmap& destination, gphHints& hints) override;

    bool oneBandPerSide() const { return oneBandPerSide_; }
    // These change the names of the files that follow.
    bool jobNumberSet(uint32_t job);
    bool bandCounterReset();

private:
    cmnString nextFileName();

    gphOutCmm cmm_;
    bool oneBandPerSide_;
    VnoResolution_t resolution_;
    uint32_t& band_;
    uint32_t job_ = 0, sheet_ = 0, side_ = 0;
    // A side that is too large to be drawn as one band still becomes one file.
    bool inStrips_ = false;
    std::optional<gphBmpFile> sideFile_;
};
