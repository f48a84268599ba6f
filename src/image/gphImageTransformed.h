// An image laid into device pixels for one brush: colour in the format asked for, and a 1-bit coverage of the same
// size. Alpha that is only ever 0 or 1 is moved into the coverage, which leaves an alpha plane uniformly opaque.
#pragma once

#include "image/gphImage.h"
#include "image/transform/gphImagePlacement.h"

class cfgBase;
class gphOut;
class xamlScanner;

// What building needs from whoever is drawing; it is not kept.
struct gphImageContext_t {
    gphOut& out;
    const cfgBase& settings;
    xamlScanner& scanner;
    gphHints& hints;
};

struct gphImageRequest_t {
    cmnRectF_t viewbox;  // in 1/96 inch
    cmnRectF_t viewport;
    cmnMatrix_t matrix;  // from the viewport's space to the device's
    gphFormat_t format;  // one sampling, and colour of 8 bits per pixel or more
    cmnRect_t clip;      // create(): in device pixels; get(): relative to the tile's box
    xpsProfile* profile = nullptr;
};

struct gphImageReleaser_t {
    gphImage* image = nullptr;
    bool cached = false;

    void operator()(gphImageTransformed* transformed) const { image->releaseTransformed(transformed, cached); }
};

// The pixels stay in memory while this is held. It must not outlive the image.
using gphImageTransformedRef = std::unique_ptr<gphImageTransformed, gphImageReleaser_t>;

class gphImageTransformed {
public:
    // For one use. Null, with the reason recorded, when it cannot be built. A clip that misses the image, or a matrix
    // that flattens it, gives bitmaps of no pixels.
    static gphImageTransformedRef create(gphImage& image, const gphImageRequest_t& request,
                                         const gphImageContext_t& context);
    virtual ~gphImageTransformed() = default;

    // Both are built at origin (0, 0); whoever holds them places them.
    gphBitmap& bitmap() { return *bitmap_; }
    gphBitmap& coverage() { return *coverage_; }
    void setOrigin(pixPoint_t origin);

    // Where the pixels belong: in device pixels after create(), relative to the tile's box after get().
    cmnRect_t area() const { return placement_.area().translated(placement_.bounds.left, placement_.bounds.top); }
    // From the box of the whole viewbox to that of the part which the image has, less the left and top margins.
    cmnPoint_t pixelOffset() const { return placement_.pixelOffset; }
    const cmnMatrix_t& deviceTransform() const { return placement_.transform; }

protected:
    gphImageTransformed(gphImage& image, const gphImageRequest_t& request, const gphImagePlacement_t& placement);

    static gphImageViewbox_t viewboxOf(gphImage& image, const gphImageRequest_t& request);
    // Fills a new result bitmap, and holds it.
    void build(const gphImageContext_t& context);
    virtual gphBitmapLease allocateResult(const gphFormat_t& format, const cmnRect_t& rect);

    gphImage& image_;
    gphImageRequest_t request_;
    gphImagePlacement_t placement_;
    gphBitmapLease result_;  // the planes of both views

private:
    std::optional<gphBitmapStatic> bitmap_, coverage_;
};

// A tile. It ignores the matrix's translation, so that one serves every position, and it can have margins that close
// the seams between tiles. Tiles with margins are kept by their image while there is memory for them; their colour
// is premultiplied.
class gphImageTransformedCached final : public gphImageTransformed {
public:
    // Throws when it cannot be built.
    static gphImageTransformedRef get(gphImage& image, const gphImageRequest_t& request, gphImageMargins_t margins,
                                      const gphImageContext_t& context);

    gphImageTransformedCached(gphImage& image, const gphImageRequest_t& request, gphImageMargins_t margins);
    ~gphImageTransformedCached() override { result_.reset(); }

    // Drops a reference; true when the entry is of no further use.
    bool release();
    void setPriority(uint32_t priorityClass) { pixels_.setPriority(priorityClass); }

private:
    bool matches(const gphImageRequest_t& request, gphImageMargins_t margins) const;
    bool isWorthKeeping() const;
    bool isSpent() const { return references_ == 0 && !pixels_.isValid(); }
    gphBitmapLease allocateResult(const gphFormat_t& format, const cmnRect_t& rect) override;

    uint32_t references_ = 0;
    gphImagePixels pixels_;
};
