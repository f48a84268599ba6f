/*
 * Draws an image as a brush places it into a result with a coverage plane, and keeps tiles for
 * reuse. create makes a single piece, while gphImageTransformedCached::get searches the image's
 * tiles before it makes one. Both end in build, which lays out the planes of the result and leaves
 * the filling to Build. The constructor of Build decides whether colours are converted before or
 * after drawing and whether to blit or resample; run then fetches the source, draws it and
 * converts what is left to convert.
 */
#include "image/gphImageTransformed.h"

#include "common/cmnErrorLog.h"
#include "config/cfgBase.h"
#include "image/gphImageClrCnvrted.h"
#include "image/transform/gphImageRoads.h"
#include "render/gphOut.h"

namespace {

using enum gphPlaneFormatFlag;

constexpr uint32_t kTileLevel = 48;
// Of one image. They are searched for each brush in each band.
constexpr size_t kMaxTiles = 256;

// One filling of a result: chooses the order and the road, fetches the source and draws it.
class Build {
public:
    // `working` is the requested format, with an alpha plane where the coverage is to be cut by one.
    Build(gphImage& image, const gphImageRequest_t& request, const gphImagePlacement_t& placement,
          const gphFormat_t& working, const gphImageContext_t& context)
        : image_(image),
          request_(request),
          placement_(placement),
          context_(context),
          native_(image.loadFormat()),
          method_(placement.enlarges() ? context.settings.upscaleMethod() : context.settings.downscaleMethod()),
          convertsFirst_(_chooseOrder(working)),
          blits_(!isSmooth() && !context.out.hasExtEntry() &&
                 gphCanBlit(placement, (convertsFirst_ ? working : native_).planes[0])) {
        chooseGrid(working);
    }

    // `bitmap` is the requested format over the planes of `working`.
    void run(gphBitmap& working, gphBitmap& bitmap, gphBitmap& coverage) {
        const cmnRect_t rect = sourceRect();
        gphBitmapLease source =
            convertsFirst_
                ? image_.getClrCnvrted(working.format(), request_.profile, grid_, rect).getBitmap(context_.hints)
                : image_.loadNative(grid_, rect);
        // Smooth methods blend neighbours, so colour stored under clear pixels could spread into
        // visible ones. It is hidden in a copy, because the source may be a bitmap that the image
        // keeps for other requests.
        if (isSmooth() && hasClearColors(*source)) {
            auto copy = std::make_unique<gphBitmapFeral>(source->format(), rect, image_.memMgr());
            copy->ropBlit(*source, rect, gphRop::Copy);
            gphHideClearColors(*copy);
            source = gphBitmapLease(copy.release());
        }
        if (convertsFirst_ || (!request_.profile && !gphImageClrCnvrted::needsConversion(native_, working.format()))) {
            draw(*source, nullptr, working, coverage);
        } else if (blitsThroughPalette(working.format())) {
            const pixPalette_t palette = devicePalette(*source->plane(0).palette, working.format());
            draw(*source, &palette, working, coverage);
        } else {
            drawThenConvert(*source, bitmap, coverage);
            return;
        }
        // working and bitmap describe the same memory through separate plane descriptors, so what
        // drawing noted in the first is carried over. Only as many planes as bitmap has are
        // copied; an alpha plane added for holes stays behind.
        std::copy_n(working.planes().begin(), bitmap.format().planeCount, bitmap.planes().begin());
    }

private:
    // The pixels of the grid that drawing reads.
    cmnRect_t sourceRect() const {
        if (blits_) {
            return gphBlitNeeds(placement_);
        }
        cmnRect_t rect = gphResampleNeeds(placement_, context_.out);
        // Hiding clear colours looks at pixels around those that are resampled, so the rectangle
        // grows on each side, but not beyond the grid.
        if (isSmooth() && native_.hasAlpha()) {
            rect = cmnRect_t{rect.left - kGphClearReach, rect.top - kGphClearReach, rect.right + kGphClearReach,
                             rect.bottom + kGphClearReach}
                       .intersected(grid_.bounds());
        }
        return rect;
    }

    static bool hasClearColors(const gphBitmap& source) {
        const gphFormat_t& format = source.format();
        return format.hasAlpha() && !format.isAlphaOnly() && !source.plane(0).isPremultiplied() &&
               !source.plane(0).isUniform() && !source.plane(format.alphaPlane()).isUniform();
    }

    bool isSmooth() const { return method_ == cfgResample::Bilinear || method_ == cfgResample::Bicubic; }

    // Colours are converted on the side that has fewer pixels, provided that the native ones can be resampled.
    bool _chooseOrder(const gphFormat_t& working) {
        const gphPlaneFormat_t& plane = native_.planes[0];
        // A 1000 x 1000 image drawn on 200 x 100 pixels has a surplus of 980,000, so its colours
        // are better converted after drawing. The signed type lets the difference go below 0 when
        // the image is enlarged.
        const int64_t surplus = int64_t(image_.bounds().pixelCount()) - int64_t(placement_.bounds.pixelCount());
        const bool widensTo32 = working.planes[0].bits() == 32 && plane.bits() != 32;
        const bool cheaperAfter = image_.isIndexed() || surplus > 0 || (surplus == 0 && !widensTo32);
        // Palette indices and samples of fewer than 8 bits are not fit for blending, so a smooth
        // method has such images converted first.
        const bool resamplesNatively = !isSmooth() || plane.has(Float) ||
                                       (!plane.isEncoded() && plane.bitsPerChannel() >= 8 && !plane.has(Indexed));
        return !(cheaperAfter && resamplesNatively && !working.isAlphaOnly() && !context_.out.hasExtEntry());
    }

    // An image that is shown much smaller than it is can be drawn from a grid of the device's fineness. The blit reads
    // nothing else anyway, so there it is done whenever it saves work. Otherwise it moves samples by up to half a
    // device pixel, and is left for huge images.
    void chooseGrid(const gphFormat_t& working) {
        const xpsImageGrid_t grid = blits_ ? gphBlitGrid(placement_) : gphResampleGrid(placement_);
        // Bits per pixel, measured over 32 pixels so that even 1 bit each fills whole bytes:
        // 32-bit pixels take 128 bytes, and 128 / 4 = 32.
        const auto copyBits = uint32_t(convertsFirst_ ? working.storageSize(32, 1) / 4 : 0);
        // A band that lies aslant needs much of the image, and the next band much of that again.
        const uint64_t tooLarge = placement_.axisAligned ? gphImage::kHugeBytes : gphImage::kHugeBytes / 3;
        const bool saves = image_.bytesOf(placement_.source, copyBits) > tooLarge ||
                           (blits_ && (placement_.angle != 0 || convertsFirst_ || !image_.keepsWhole()));
        // The coarser grid must at least halve the pixel count: for a source of 4000 x 4000, a
        // grid of 2000 x 2000 qualifies and one of 3000 x 3000 does not.
        if (saves && grid.bounds().pixelCount() <= placement_.source.pixelCount() / 2) {
            grid_ = grid;
            // sourceRect and draw take the placement in units of grid_, so the two must change
            // together.
            placement_ = placement_.ofGrid(grid.bounds());
        }
    }

    // With 8-bit channels an index can be looked up as a finished device pixel during the blit,
    // which saves the scratch bitmap of drawThenConvert. No conversion follows, so where both
    // sides have alpha the depths must be equal.
    bool blitsThroughPalette(const gphFormat_t& working) const {
        const gphPlaneFormat_t& color = working.planes[0];
        const bool sameAlpha =
            !native_.hasAlpha() || !working.hasAlpha() ||
            native_.planes[native_.alphaPlane()].bits() == working.planes[working.alphaPlane()].bits();
        return blits_ && native_.planes[0].has(Indexed) && native_.planes[0].channels == 1 &&
               native_.colorSpace != working.colorSpace && color.bitsPerChannel() == 8 && color.bits() <= 32 &&
               sameAlpha && !working.hasTag();
    }

    pixPalette_t devicePalette(const gphPalette& palette, const gphFormat_t& format) const {
        const auto converted = gphImageClrCnvrted::ConvertPalette(palette, format, image_.colorMgr(), context_.hints);
        if (!converted) {
            conversionFailed();
        }
        pixPalette_t pixels(format.planes[0].bits() / 8);
        for (size_t i = 0; i < converted->entries.size(); ++i) {
            pixels.set(i, converted->entries[i].u8);
        }
        return pixels;
    }

    void draw(const gphBitmap& source, const pixPalette_t* palette, gphBitmap& target, gphBitmap& coverage) const {
        if (blits_) {
            gphRotateBlit(placement_, source, palette, target, coverage);
        } else {
            gphResample(placement_, source, method_, context_.out, context_.scanner, target, coverage);
        }
        // Clear pixels of the image are taken out of the coverage, which drawing has written by
        // now. The target needs an alpha plane for this; build adds one of 1 bit where the request
        // has none.
        if (image_.hasHoles()) {
            const uint32_t alpha = target.format().alphaPlane();
            gphBitmapFeral opaque(coverage.format(), coverage.bounds());
            if (!gphPlane_t::convert(target.plane(alpha), target.format().planes[alpha], opaque.plane(0),
                                     opaque.format().planes[0])) {
                conversionFailed();
            }
            coverage.ropBlit(opaque, coverage.bounds(), gphRop::And);
        }
    }

    void drawThenConvert(const gphBitmap& source, gphBitmap& bitmap, gphBitmap& coverage) const {
        // Drawn in the native format at the size of the result, so that only the pixels of the
        // result are converted.
        gphBitmapFeral scratch(native_, bitmap.bounds(), image_.memMgr());
        scratch.plane(0).palette = source.plane(0).palette;
        draw(source, nullptr, scratch, coverage);
        if (!gphImageClrCnvrted::Convert(scratch, bitmap, request_.profile, image_.colorMgr(), context_.hints)) {
            conversionFailed();
        }
    }

    [[noreturn]] void conversionFailed() const {
        throw cmnException("gphImageTransformed::build", "%ls: Color conversion failed", image_.name());
    }

    gphImage& image_;
    const gphImageRequest_t& request_;
    gphImagePlacement_t placement_;  // of grid_
    const gphImageContext_t& context_;
    const gphFormat_t& native_;
    // _chooseOrder needs method_ through isSmooth, and blits_ needs convertsFirst_, so these
    // members must stay in this order, after native_ and placement_.
    cfgResample method_;
    bool convertsFirst_;
    bool blits_;
    xpsImageGrid_t grid_ = image_.wholeGrid();
};

}  // namespace

gphImageTransformed::gphImageTransformed(gphImage& image, const gphImageRequest_t& request,
                                         const gphImagePlacement_t& placement)
    : image_(image), request_(request), placement_(placement) {}

gphImageViewbox_t gphImageTransformed::viewboxOf(gphImage& image, const gphImageRequest_t& request) {
    gphImageViewbox_t viewbox;
    image.loadDim(request.viewbox, viewbox.whole, viewbox.clipped);
    image.getDimensions(viewbox.imageSize);
    return viewbox;
}

gphImageTransformedRef gphImageTransformed::create(gphImage& image, const gphImageRequest_t& request,
                                                   const gphImageContext_t& context) {
    try {
        image.syncProfile();
        const auto placement =
            gphImagePlacement_t::onPage(viewboxOf(image, request), request.viewport, request.matrix, request.clip);
        // The reference holds the piece before build runs, so a throw frees it. false marks a
        // piece that belongs to the caller alone; get passes true for a tile that the image owns.
        gphImageTransformedRef transformed(new gphImageTransformed(image, request, placement), {&image, false});
        transformed->build(context);
        return transformed;
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Image, "gphImageTransformed::create", exception);
        return nullptr;
    }
}

void gphImageTransformed::setOrigin(pixPoint_t origin) {
    bitmap_->setOrigin(origin);
    coverage_->setOrigin(origin);
}

gphBitmapLease gphImageTransformed::allocateResult(const gphFormat_t& format, const cmnRect_t& rect) {
    return gphBitmapLease(new gphBitmapFeral(format, rect, image_.memMgr()));
}

void gphImageTransformed::build(const gphImageContext_t& context) {
    const gphFormat_t& target = request_.format;
    const bool twoValued = image_.isAlphaTwoValued();
    gphFormat_t working = target;
    if (image_.hasHoles() && !target.hasAlpha()) {
        working.addPlane(Alpha | InkOnes, 1);
    }
    gphFormat_t whole = working;
    // The coverage is added last, which is why last(1) finds it below. A request with one colour
    // plane and an image with holes give plane 0 for colour, 1 for the added alpha and 2 for
    // coverage. bitmap_, coverage_ and workingView are views of these planes, so result_ must hold
    // the memory while they are used.
    whole.addPlane(InkOnes, 1);

    const cmnRect_t rect{0, 0, placement_.area().width(), placement_.area().height()};
    result_ = allocateResult(whole, rect);
    bitmap_.emplace(target, rect, result_->planes());
    coverage_.emplace(gphFormat_t::init(kGphFormatMask, target.sampling), rect, result_->planes().last(1));
    // An empty placement returns with the coverage in this state, so nothing of it is painted.
    coverage_->plane(0).setErased();
    if (placement_.isEmpty()) {
        return;
    }
    gphBitmapStatic workingView(working, rect, result_->planes());
    Build(image_, request_, placement_, working, context).run(workingView, *bitmap_, *coverage_);
    if (target.hasAlpha() && twoValued) {
        // Must follow run, which may read this plane to cut the coverage and would overwrite the
        // setting.
        bitmap_->plane(target.alphaPlane()).setInked();
    }
    if (target.hasAlpha() && placement_.margins.any()) {
        // Comes after the alpha plane is final, since the colours are multiplied by it.
        bitmap_->preMultAlpha();
    }
}

gphImageTransformedCached::gphImageTransformedCached(gphImage& image, const gphImageRequest_t& request,
                                                     gphImageMargins_t margins)
    : gphImageTransformed(image, request,
                          gphImagePlacement_t::asTile(viewboxOf(image, request), request.viewport, request.matrix,
                                                      request.clip, margins)),
      pixels_(image.memMgr(), kTileLevel) {}

gphImageTransformedRef gphImageTransformedCached::get(gphImage& image, const gphImageRequest_t& request,
                                                      gphImageMargins_t margins, const gphImageContext_t& context) {
    image.syncProfile();
    auto& tiles = image.transformed_;
    // A tile found below is leased from without another check of its pixels, so spent ones must go
    // before the search.
    std::erase_if(tiles, [](const auto& tile) { return tile->isSpent(); });
    const auto found = std::ranges::find_if(tiles, [&](const auto& tile) { return tile->matches(request, margins); });
    const bool isNew = found == tiles.end();
    // At the limit the oldest tile goes, and only if nobody holds it; otherwise the list grows
    // past 256. Erasing happens only when nothing was found, so found is not used after it.
    if (isNew && tiles.size() >= kMaxTiles && tiles.front()->references_ == 0) {
        tiles.erase(tiles.begin());
    }
    gphImageTransformedCached& tile =
        isNew ? *tiles.emplace_back(std::make_unique<gphImageTransformedCached>(image, request, margins)) : **found;

    // Counted before the reference exists, so that giving it back, even when build throws, finds
    // the count balanced.
    ++tile.references_;
    gphImageTransformedRef reference(&tile, {&image, true});
    if (isNew) {
        tile.build(context);
        // Set only after build has returned, so a failed one leaves no valid pixels. The condition
        // is the one by which allocateResult chose pixels_.
        if (tile.isWorthKeeping()) {
            tile.pixels_.setValid();
        }
    } else if (!tile.result_) {
        // A tile that is still held has its result; an idle one has to pin its pixels again.
        tile.result_ = tile.pixels_.lease();
    }
    return reference;
}

// The matrix's translation is left out and the viewport is compared by size alone, so a tile can
// be used again elsewhere on the page: viewports from 0 to 10 and from 20 to 30 match, both being
// 10 wide. setOrigin then moves it. A request without margins matches no tile.
bool gphImageTransformedCached::matches(const gphImageRequest_t& request, gphImageMargins_t margins) const {
    const cmnMatrix_t &a = request_.matrix, &b = request.matrix;
    const cmnRectF_t &own = request_.viewbox, &other = request.viewbox;
    return margins.any() && margins == placement_.margins && request.clip == request_.clip && a.m11 == b.m11 &&
           a.m12 == b.m12 && a.m21 == b.m21 && a.m22 == b.m22 && cmnIsNear(own.left, other.left) &&
           cmnIsNear(own.top, other.top) && cmnIsNear(own.right, other.right) && cmnIsNear(own.bottom, other.bottom) &&
           cmnIsNear(request.viewport.width(), request_.viewport.width()) &&
           cmnIsNear(request.viewport.height(), request_.viewport.height()) && request.profile == request_.profile &&
           request.format.sameLayout(request_.format);
}

// A piece that is cut in both directions is unlikely to be asked for again.
bool gphImageTransformedCached::isWorthKeeping() const {
    // With bounds of 100 x 50, a clip of 100 x 20 is kept, since it is cut in height only; one of
    // 60 x 20 is not.
    const cmnRect_t &clip = placement_.clip, &bounds = placement_.bounds;
    return placement_.margins.any() && (clip.width() == bounds.width() || clip.height() == bounds.height());
}

gphBitmapLease gphImageTransformedCached::allocateResult(const gphFormat_t& format, const cmnRect_t& rect) {
    return isWorthKeeping() ? pixels_.allocate(format, rect) : gphImageTransformed::allocateResult(format, rect);
}

bool gphImageTransformedCached::release() {
    if (--references_ == 0) {
        // The last holder ends the lease. Pixels that are kept are unpinned and may be purged from
        // then on; others are deleted.
        result_.reset();
    }
    return isSpent();
}
