#pragma once

#include <list>

#include "image/codec/xpsImage.h"
#include "image/codec/xpsImageBudget.h"
#include "image/gphImageFormat.h"
#include "image/gphImagePixels.h"

class gphColorMgr;
class gphImageClrCnvrted;
class gphImageTransformed;
class gphImageTransformedCached;
class xpsProfile;

// A colour that stands for an image.
struct gphImageColor_t {
    xpsProfile* profile = nullptr;
    cmnColor_t value;  // not premultiplied
};

// An image part as the renderer uses it: its decoded pixels in purgeable memory, their colour profile, and the
// converted and transformed copies made from them. The two managers outlive it, and it is used on the job's thread.
// A header or pixels that cannot be read are recorded and thrown. To draw it, see gphImageTransformed.
class gphImage final : public xpsImage {
public:
    gphImage(gphMemMgr& memMgr, cmnStringView name, opcPartType_t type, opcPackage& package, gphColorMgr& colorMgr,
             std::shared_ptr<xpsImageBudget> budget = {});
    gphImage(gphMemMgr& memMgr, cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package,
             gphColorMgr& colorMgr, std::shared_ptr<xpsImageBudget> budget = {});
    ~gphImage() override;

    gphMemMgr& memMgr() const { return memMgr_; }
    gphColorMgr& colorMgr() const { return colorMgr_; }

    // The pixels of an image that nothing refers to are purged first.
    uint32_t addRef(uint32_t count = 1) override;
    uint32_t release(uint32_t count = 1) override;

    // ---- For brushes ----

    // A viewbox, in 1/96 inch, as image pixels: whole, and cut to the image. True when it lies inside the image.
    bool loadDim(const cmnRectF_t& viewbox, cmnRectF_t& pixels, cmnRectF_t& clipped);
    // The mean over a viewbox, its alpha scaled by the share of the viewbox that the image covers. `profile` is the
    // brush's, if it has one. A failure to convert the pixels is recorded and gives false.
    bool getAvgColor(gphImageColor_t& color, const cmnRectF_t& viewbox, xpsProfile* profile);
    // Whether some pixel is neither opaque nor fully transparent. The pixels are looked at once.
    bool isAlpha() override;
    // Whether it has alpha, and a 1-bit mask can stand for that; and whether that mask would have a hole.
    bool isAlphaTwoValued();
    bool hasHoles() { return isAlphaTwoValued() && !alpha_->allOpaque; }

    // ---- For transformed images ----

    // (0, 0, width, height).
    cmnRect_t bounds();
    // The layout that the codec delivers, in the image's colour space.
    const gphFormat_t& loadFormat();
    // Follows the page's RGB or CMYK profile, for an image without its own, and drops what was made under another,
    // or for another state of the device.
    void syncProfile();

    // Whether the whole image is in memory, or there is room to keep it there.
    bool keepsWhole();
    // What a rectangle of native pixels takes, together with a copy that has `copyBits` for each. Beyond kHugeBytes an
    // operation makes do with a sample. That does not depend on the pool, so it may decide what is printed.
    uint64_t bytesOf(const cmnRect_t& rect, uint32_t copyBits = 0);
    static constexpr uint64_t kHugeBytes = 192 << 20;
    // The grid of all its pixels.
    xpsImageGrid_t wholeGrid() { return xpsImageGrid_t::Whole(header().size); }

    // Native pixels that include a rectangle, at their place in the image: all of them if keepsWhole(), else few more.
    gphBitmapLease loadNative(const cmnRect_t& needed) { return loadNative(wholeGrid(), needed); }
    // The same of a grid, at their place in that.
    gphBitmapLease loadNative(const xpsImageGrid_t& grid, const cmnRect_t& needed);
    // The copy that holds them in another format; valid until the next call.
    gphImageClrCnvrted& getClrCnvrted(const gphFormat_t& format, xpsProfile* profile, const xpsImageGrid_t& grid,
                                      const cmnRect_t& needed);

    // What a gphImageTransformedRef does when it lets go.
    void releaseTransformed(gphImageTransformed* transformed, bool cached) noexcept;

private:
    friend class gphImageTransformedCached;

    struct AlphaFacts_t {
        bool twoValued = true;
        bool allOpaque = true;
    };

    // What is kept of one grid of an image that is not kept whole.
    struct Window_t {
        Window_t(const xpsImageGrid_t& of, gphMemMgr& memMgr);

        xpsImageGrid_t grid;
        gphImagePixels pixels;
        cmnRect_t rect, lastNeeded = cmnRect_t::empty();
    };

    const xpsImageInfo_t& header();
    xpsProfile* loadEmbedded();
    bool fits(xpsProfile* profile);
    void loadPalette();
    void describeDecoded(gphPlane_t& color);
    static xpsImageBuffer_t bufferOf(const gphBitmap& bitmap, uint32_t plane);
    bool hasRoomFor(uint64_t bytes, bool wasPurged) const;
    Window_t& windowOf(const xpsImageGrid_t& grid);
    cmnRect_t windowAround(const Window_t& window, const cmnRect_t& rect);
    gphBitmapLease sampleWhole(const xpsImageGrid_t& grid, const cmnRect_t& rect);
    gphBitmapLease decodeInto(gphImagePixels* keeper, const xpsImageGrid_t& grid, const cmnRect_t& rect);
    AlphaFacts_t scanAlpha();
    void setPriorities(uint32_t own, uint32_t converted);

    gphMemMgr& memMgr_;
    gphColorMgr& colorMgr_;
    std::optional<gphFormat_t> format_;
    xpsProfile* profile_ = nullptr;             // the one that format_ names; the part cache owns it
    std::optional<gphAssumedProfile> assumed_;  // for an image without a usable profile of its own
    xpsImageClaim worldClaim_;                  // for the first image with its profile
    std::unique_ptr<gphPalette> palette_;
    std::optional<AlphaFacts_t> alpha_;
    gphImagePixels whole_;
    std::list<Window_t> windows_;  // the one used last first
    std::optional<std::pair<cmnRect_t, cmnColor_t>> lastAverage_;
    bool copyWasPurged_ = false;
    uint32_t deviceSerial_ = 0;  // that the copies below were made under
    std::vector<std::unique_ptr<gphImageClrCnvrted>> converted_;
    std::vector<std::unique_ptr<gphImageTransformedCached>> transformed_;
};
