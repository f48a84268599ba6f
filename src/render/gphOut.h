#pragma once

#include <xpsfilter/vnoRecords.h>

#include <atomic>
#include <deque>
#include <optional>

#include "render/gphTexture.h"

class gphBand;
class xpsProfile;
// Only passed through, between the page consumer and the outputs.
class ptTicket;
class xpsConsumer;
class xpsPackage;
class xpsPage;

// Why an output's last operation failed. Messages show the number.
enum class gphOutError : uint32_t {
    None = 0,
    Unspecified = 1,
    OutOfMemory = 3,
    InvalidParam = 4,
    BufferTooSmall = 5,
    WriteFailure = 6,
    BadFile = 7,
    BadPrinter = 8,
    Cms = 9,
    Unsupported = 10,
    Conversion = 13,
    Incompatible = 15,
    Cancelled = 16,
    Redrive = 17,  // the module wants the job to run again
};

// The medium of the current sheet and the formats of its sides, as the last media query settled them.
struct gphMediaFormat_t {
    gphSampling_t resolution{0, 0};
    int32_t sheetWidth = 0, sheetHeight = 0;  // device pixels
    cmnRect_t printable;
    uint16_t inputBin = 0;
    std::array<char, VNO_MEDIA_NAME_SIZE> mediaType{};
    uint32_t duplex = VNO_DUPLEX_NONE;
    bool landscape = false;  // as the sheet is fed
    bool mirror = false, rotateBacks = false, rotate180 = false;
    // Format 1 is for content in colour, format 2 for content without. Colours and images are converted into the
    // composite format, and then made into textures of the plane format, which is that of the bands.
    gphFormat_t composite1, planes1, composite2, planes2;
    uint32_t value1 = 0, value2 = 0;  // the module's names for them
};

// The device as the renderer and the page consumer see it. One exists per job and is used on the job's thread.
//
// An operation that answers false or null leaves the reason in error(), for its caller to word. The bodies here are
// those of a device that takes everything, can do nothing and asks for nothing.
class gphOut {
public:
    virtual ~gphOut() = default;
    gphOut(const gphOut&) = delete;
    gphOut& operator=(const gphOut&) = delete;

    gphOutError error() const { return error_; }
    const gphMediaFormat_t& media() const { return media_; }

    // ---- The job's structure. Tickets may be null. ----

    virtual bool close() { return succeed(); }
    virtual bool jobBegin(const ptTicket*, uint32_t /*jobId*/, uint32_t /*VNO_JOB_ flags*/) { return succeed(); }
    virtual bool jobEnd() { return succeed(); }
    virtual bool documentBegin(const ptTicket*, bool /*color*/, uint32_t /*copies*/) { return succeed(); }
    virtual bool documentEnd(const ptTicket*) { return succeed(); }
    // These two replace media().
    virtual bool mediaQuery(const xpsPage&, const ptTicket*) { return false; }
    virtual bool sideMediaOverride(const xpsPage&, const ptTicket*) { return true; }
    virtual bool sheetBegin(const xpsPage&, const ptTicket*, uint32_t /*copies*/) { return succeed(); }
    virtual bool sheetBlank(const xpsPage&, const ptTicket*, uint32_t /*copies*/) { return succeed(); }
    virtual bool sheetEnd() { return succeed(); }
    // Refreshes the answers that may change from page to page.
    virtual void pageQuery() {}
    // The rectangle comes in as the side's content and goes out as what its bands are to cover.
    virtual bool sideBegin(const xpsPage&, const ptTicket*, bool /*color*/, cmnRect_t&) { return succeed(); }
    virtual bool sideBlank(const xpsPage&, const ptTicket*) { return succeed(); }
    virtual bool sideEnd() { return succeed(); }
    virtual bool notify(int32_t /*VNO_NOTIFY_*/) { return succeed(); }
    // Lets the module reorder a document's pages, in place.
    virtual bool ticketToModule(xpsPackage&, ptTicket*, std::deque<std::unique_ptr<xpsPage>>&) { return false; }
    virtual bool jobDataWrite(const void*, size_t) { return fail(gphOutError::Unsupported); }

    xpsConsumer* consumer() const { return consumer_; }
    void consumerSet(xpsConsumer* consumer) { consumer_ = consumer; }

    // ---- Bands ----

    // The band loop brackets a side's bands with these two.
    virtual bool drawBegin(bool /*color*/, cmnRect_t& /*side*/) { return succeed(); }
    virtual bool drawEnd() { return succeed(); }
    virtual bool bandDeliver(gphBand&) { return succeed(); }
    virtual uint8_t* bandAlloc(uint64_t size, uint32_t alignmentExponent);
    virtual void bandFree(uint8_t* memory);
    // Narrows a band's rectangle towards its content as far as the device allows.
    virtual void trimRect(const cmnRect_t& /*content*/, cmnRect_t& /*rect*/) {}

    // ---- Colour. A destination colour comes with its channel count and flags set. ----

    virtual bool profileAdd(xpsProfile&) { return fail(gphOutError::Unsupported); }
    virtual void profileRemove(xpsProfile&) {}
    virtual bool profileCompatible(xpsProfile&) { return false; }
    virtual bool colorConvert(gphProfileId sourceId, const cmnColor_t& source, gphProfileId destinationId,
                              cmnColor_t& destination, gphHints& hints);
    virtual bool imageConvert(const gphBitmap& source, gphBitmap& destination, gphHints& hints);
    // From a colour or an image in a composite format to a texture in its plane format.
    virtual gphTextureRef textureColor(const cmnColor_t& color, gphHints& hints, const gphFormat_t& format);
    virtual gphTextureRef textureImage(const gphBitmap& image, gphHints& hints, const gphFormat_t& format);
    static void* textureAlloc(size_t size);
    static void textureFree(void* memory);
    // Drops the hints that the device has not asked for.
    virtual void hintsFilter(gphHints&) const {}

    // The module's own image resampler; true when it has filled the destination.
    virtual bool hasExtEntry() const { return false; }
    virtual bool extCall(const VnoTransformMatrix_t&, const VnoTransformFormat_t&,
                         const VnoTransformImage_t& /*source*/, const VnoTransformImage_t& /*destination*/,
                         const VnoTransformCoverage_t&) {
        return fail(gphOutError::Unsupported);
    }

    // ---- What the device can do, and what it asks for ----

    bool capsBandSkip() const { return can(VNO_CAPS_BAND_SKIP); }
    bool capsHeteroBanding() const { return can(VNO_CAPS_HETERO_BANDING); }
    bool capsManualDuplex() const { return can(VNO_CAPS_MANUAL_DUPLEX); }
    bool capsOptBw() const { return can(VNO_CAPS_OPT_BW); }
    bool capsOptGray() const { return can(VNO_CAPS_OPT_GRAY); }
    bool capsRepeatDoc() const { return can(VNO_CAPS_REPEAT_DOC); }
    bool capsRepeatSheet() const { return can(VNO_CAPS_REPEAT_SHEET); }
    bool capsSmartCollate() const { return can(VNO_CAPS_SMART_COLLATE); }
    bool capsBit20() const { return can(1u << 20); }
    // Whether bands are trimmed to their content.
    bool capsTrim() const {
        return can(VNO_CAPS_TRIM_BAND_TO_CONTENT) || (can(VNO_CAPS_TRIM_SIDE_TO_CONTENT) && can(kTrimEdges));
    }

    bool optionAppDataHints() const { return wants(VNO_OPTION_APPDATA_HINTS); }
    bool optionImageHints() const { return wants(VNO_OPTION_IMAGE_HINTS); }
    bool optionPrintTickets() const { return wants(VNO_OPTION_PRINT_TICKETS); }
    bool optionSideMediaOverride() const { return wants(VNO_OPTION_SIDE_MEDIA_OVERRIDE); }
    bool optionSideOrder() const { return wants(VNO_OPTION_SIDE_ORDER); }
    bool manualDuplexRevBacks() const { return answers_.manualDuplex.flags & VNO_MANUAL_DUPLEX_REV_BACKS; }
    bool manualDuplexRevFronts() const { return answers_.manualDuplex.flags & VNO_MANUAL_DUPLEX_REV_FRONTS; }

    // Each is empty when the device has no wish; none but the bin and the thin-line width is ever 0.
    std::optional<uint32_t> bandHeight() const;
    std::optional<uint32_t> bandHeightMultiple() const;
    std::optional<uint32_t> bandSizeMax() const;
    std::optional<uint32_t> brushScaleDpi() const;
    std::optional<uint32_t> penScaleDpi() const;
    std::optional<uint32_t> thinlineWidth() const;
    std::optional<uint32_t> manualDuplexBin() const;
    std::optional<uint32_t> tagBits() const;
    std::optional<float> overstrikePct() const { return answers_.overstrikePct; }
    // The rectangle that was last aligned to the device's steps.
    std::optional<cmnRect_t> trimAlignment() const;

protected:
    static constexpr uint32_t kTrimEdges =
        VNO_CAPS_TRIM_LEFT | VNO_CAPS_TRIM_RIGHT | VNO_CAPS_TRIM_TOP | VNO_CAPS_TRIM_BOTTOM;

    struct Answers_t {
        uint32_t caps = 0;
        uint32_t options = 0;
        VnoBandHeight_t bandHeight{};
        VnoManualDuplex_t manualDuplex{};
        uint32_t bandSizeMax = 0;
        uint32_t brushScaleDpi = 300;
        uint32_t penScaleDpi = 0;
        uint32_t thinlineWidth = 0;
        std::optional<float> overstrikePct;
        cmnRect_t alignedTrim;
    };

    gphOut() = default;

    bool can(uint32_t anyCaps) const { return answers_.caps & anyCaps; }
    bool wants(uint32_t anyOptions) const { return answers_.options & anyOptions; }
    bool succeed() {
        error_ = gphOutError::None;
        return true;
    }
    bool fail(gphOutError error) {
        error_ = error;
        return false;
    }

    gphMediaFormat_t media_;
    Answers_t answers_;

private:
    std::atomic<gphOutError> error_ = gphOutError::None;  // a module may write job data on the band worker
    xpsConsumer* consumer_ = nullptr;
};
