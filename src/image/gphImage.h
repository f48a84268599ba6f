#pragma once

#include "image/codec/xpsImage.h"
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
    gphImage(gphMemMgr& memMgr, cmnStringView name, opcPartType_t type, opcPackage& package, gphColorMgr& colorMgr);
    gphImage(gphMemMgr& memMgr, cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package,
             gphColorMgr& colorMgr);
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

    // What to decode so as to read `needed`: the whole image when there is room to keep it, else little more than that.
    cmnRect_t sourceRect(const cmnRect_t& needed);
    // Native pixels that include a rectangle from sourceRect(), at their place in the image.
    gphBitmapLease loadNative(const cmnRect_t& rect);
    // The copy that holds such a rectangle in another format; valid until the next call.
    gphImageClrCnvrted& getClrCnvrted(const gphFormat_t& format, xpsProfile* profile, const cmnRect_t& rect);

    // What a gphImageTransformedRef does when it lets go.
    void releaseTransformed(gphImageTransformed* transformed, bool cached) noexcept;

private:
    friend class gphImageTransformedCached;

    struct AlphaFacts_t {
        bool twoValued = true;
        bool allOpaque = true;
    };

    const xpsImageInfo_t& header();
    xpsProfile* loadEmbedded();
    bool fits(xpsProfile* profile);
    void loadPalette();
    void describeDecoded(gphPlane_t& color);
    static xpsImageBuffer_t bufferOf(const gphBitmap& bitmap, uint32_t plane);
    cmnRect_t windowAround(const cmnRect_t& rect);
    gphBitmapLease decodeInto(gphImagePixels* keeper, const cmnRect_t& rect);
    AlphaFacts_t scanAlpha();
    void setPriorities(uint32_t own, uint32_t converted);

    gphMemMgr& memMgr_;
    gphColorMgr& colorMgr_;
    std::optional<gphFormat_t> format_;
    xpsProfile* profile_ = nullptr;             // the one that format_ names; the part cache owns it
    std::optional<gphAssumedProfile> assumed_;  // for an image without a usable profile of its own
    std::unique_ptr<gphPalette> palette_;
    std::optional<AlphaFacts_t> alpha_;
    gphImagePixels whole_;
    gphImagePixels window_;  // of an image that is too large to keep whole
    cmnRect_t windowRect_, lastRect_ = cmnRect_t::empty();
    uint32_t deviceSerial_ = 0;  // that the copies below were made under
    std::vector<std::unique_ptr<gphImageClrCnvrted>> converted_;
    std::vector<std::unique_ptr<gphImageTransformedCached>> transformed_;
};
