#pragma once

#include <functional>
#include <span>

#include "common/cmnColor.h"
#include "image/codec/xpsImageFormat.h"
#include "image/codec/xpsImageGrid.h"
#include "package/opc/opcPartManaged.h"

class xpsImageBudget;
class xpsImageCore;

// Called for each decoded row; answers whether to go on.
using xpsImageRowCallback = std::function<bool(int32_t row)>;

// The part that holds a JPEG, PNG, TIFF or HD Photo file. It owns the codec core of its format, and reads nothing
// until it is asked. An operation that fails records why and answers false; a header that cannot be read fails every
// operation, each time.
class xpsImage : public opcPartManagedShell {
public:
    // A part of the package's archive, and one whose data is a seekable stream. Any type but the four is recorded
    // and thrown. The images of a job share a budget; without one, the image has its own.
    xpsImage(cmnStringView name, opcPartType_t type, opcPackage& package, std::shared_ptr<xpsImageBudget> budget = {});
    xpsImage(cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package,
             std::shared_ptr<xpsImageBudget> budget = {});

    // The format by the stream's first bytes. UnknownImage is recorded; nothing is thrown.
    static opcPartType_t TypeDetect(cmnStream& stream);

    xpsImageCore* core() const;
    uint32_t release(uint32_t count = 1) override;

    // ---- The header ----

    // Everything at once; null when it cannot be read.
    const xpsImageInfo_t* info();
    bool getDimensions(pixSize_t& size);
    bool getSize96(cmnPoint_t& size);  // in 1/96 inch
    bool getResolution(cmnPoint_t& dpi);
    bool getPixelFormat(xpsImageFormat_t& format);
    bool getBufferSize(uint32_t& size);
    // The part's own bytes; false as well for an image without a profile.
    bool getEmbeddedProfile(std::span<const uint8_t>& profile);

    // Throws when the header cannot be read, unless the file format has no alpha anyway.
    virtual bool isAlpha();
    bool isBilevel() { return hasFormat(XPS_IMGFMT_BILEVEL); }
    bool isGray() { return hasFormat(XPS_IMGFMT_GRAY); }
    // A palette, or grey of fewer than 8 bits.
    bool isIndexed();

    // ---- Pixels ----

    // Decodes a window of the image. Below 8 bits per pixel a row starts with the byte that holds the window's first
    // pixel. `alpha`, when given, receives the separate alpha plane of a keyed format.
    bool decode(const cmnRect_t& window, const xpsImageBuffer_t& pixels, const xpsImageBuffer_t& alpha = {});
    // The same for a rectangle of a grid; a row starts with the rectangle's first pixel.
    bool decodeSampled(const xpsImageGrid_t& grid, const cmnRect_t& rect, const xpsImageBuffer_t& pixels,
                       const xpsImageBuffer_t& alpha = {});
    // Decodes row after row into the same one-row buffers, in little memory. False for an interlaced image.
    bool decodeForAlphaCheck(const xpsImageBuffer_t& row, const xpsImageBuffer_t& alphaRow,
                             const xpsImageRowCallback& callback);
    // The palette exists once the image has been decoded.
    uint32_t paletteCount() const;
    bool getPalette(std::span<cmnColor_t> entries, uint32_t& count);

    // Writes grey or RGB pixels as a PNG or TIFF file into the part's stream. `alpha` is the plane of a keyed format.
    bool encode(const xpsImageInfo_t& description, pixConstRows_t pixels, pixConstRows_t alpha = {});

    // ---- What it costs ----

    const std::shared_ptr<xpsImageBudget>& budget() const { return budget_; }
    // Of the caller's stream, if it came in one.
    uint64_t localSize() const { return localSize_.value_or(0); }
    // The real size of what it came in: its archive, or the caller's stream. This may read on to the part's end.
    uint64_t sourceSize() const;

private:
    bool hasFormat(xpsImageFormatFlag flag);

    std::shared_ptr<xpsImageBudget> budget_;
    std::optional<uint64_t> localSize_;
};
