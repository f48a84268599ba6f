/*
 * Brings pixels or palettes into another format and colour space, and keeps one converted
 * rectangle of an image for reuse. getBitmap hands out the kept pixels while they are valid;
 * otherwise it loads the native rectangle and either returns that or has Convert fill newly
 * allocated purgeable memory. Convert first settles which colour space the source is in, then
 * changes the layout alone, converts a palette and applies it, or sends the samples through the
 * colour manager. Kept pixels are marked valid after Convert succeeds, so a failed attempt is not
 * handed out later.
 */
#include "image/gphImageClrCnvrted.h"

#include "common/cmnByteView.h"
#include "image/codec/xpsImageCore.h"
#include "image/gphImage.h"
#include "render/color/gphColorMgr.h"
#include "render/color/xpsProfile.h"

namespace {

using enum gphPlaneFormatFlag;

constexpr uint32_t kConvertedLevel = 80;

gphProfileId registered(xpsProfile* profile, gphColorMgr& colorMgr) {
    const gphProfileId id = profile ? colorMgr.addProfile(profile) : kGphProfileNone;
    if (profile && id == kGphProfileNone) {
        xpsImageThrow(cmnErrorCode::Failure, "gphImageClrCnvrted::gphImageClrCnvrted",
                      "Failed to add brush's profile to color manager.");
    }
    return id;
}

// The colour space that the plane's samples are in, given the brush's profile.
gphProfileId colorSpaceOf(const gphFormat_t& source, xpsProfile* profile, gphColorMgr& colorMgr) {
    const gphPlaneFormat_t& plane = source.planes[0];
    uint32_t channels = 0, signature = 0;
    // An indexed plane holds indices, not colours, so the brush's profile is not applied to it.
    if (!profile || plane.has(Indexed) || !profile->getChannels(channels) || !profile->getColorSpace(signature)) {
        return source.colorSpace;
    }
    // A profile of 3 channels fits a plane of 4 with interleaved alpha, as 3 + 1 = 4; one of 4
    // channels does not, as 4 + 1 = 5.
    const bool fits =
        channels + plane.hasInterleavedAlpha() == plane.channels && (!plane.has(ScRgb) || signature == cmnTag("RGBd"));
    return fits ? registered(profile, colorMgr) : source.colorSpace;
}

void convertLayout(const gphBitmap& source, gphBitmap& target) {
    if (!gphBitmap::convert(source, target)) {
        throw cmnException("gphImageClrCnvrted::Convert", "No conversion between the formats");
    }
}

// Only the palette goes through colour management.
bool convertIndexed(const gphBitmap& source, gphBitmap& target, gphColorMgr& colorMgr, gphHints& hints) {
    const std::optional<gphPalette> palette =
        gphImageClrCnvrted::ConvertPalette(*source.plane(0).palette, target.format(), colorMgr, hints);
    if (!palette) {
        return false;
    }
    gphBitmapStatic view(source.format(), source.bounds(), source.planes());
    // The source is const, so the converted palette is hung on a view of its planes. The palette
    // is a local and must outlive convertLayout.
    view.plane(0).palette = &*palette;
    convertLayout(view, target);
    return true;
}

// The output takes only plain samples that are not premultiplied.
bool convertManaged(const gphBitmap& source, gphBitmap& target, gphProfileId space, gphColorMgr& colorMgr,
                    gphHints& hints) {
    gphFormat_t format = source.format();
    const bool needsStandard = source.format().deriveStandard(format);
    if (needsStandard || space != format.colorSpace) {
        format.colorSpace = space;
        format.id = colorMgr.nextFormatId();
    }
    if (!needsStandard) {
        // No pixel is copied here: the source's planes are viewed under a description that may
        // name another colour space.
        return colorMgr.convertImage(gphBitmapStatic(format, source.bounds(), source.planes()), target, hints);
    }
    gphBitmapManaged standard(format, source.bounds(), colorMgr, kGphPriorityScratch);
    // The scratch bitmap is purgeable, so it must stay pinned until convertImage has read it.
    const gphPinScope pin(standard);
    convertLayout(source, standard);
    if (standard.plane(0).isPremultiplied()) {
        standard.undoPreMultAlpha();
    }
    return colorMgr.convertImage(standard, target, hints);
}

}  // namespace

gphImageClrCnvrted::gphImageClrCnvrted(gphImage& image, const gphFormat_t& format, xpsProfile* profile,
                                       const xpsImageGrid_t& grid, const cmnRect_t& rect)
    : image_(image),
      format_(format),
      profile_(profile),
      profileId_(registered(profile, image.colorMgr())),
      grid_(grid),
      rect_(rect),
      pixels_(image.memMgr(), kConvertedLevel) {}

bool gphImageClrCnvrted::needsConversion(const gphFormat_t& source, const gphFormat_t& target) {
    // What erasing or inking a plane would write says nothing about the pixels in it.
    const auto differ = [](const gphPlaneFormat_t& a, const gphPlaneFormat_t& b) {
        constexpr gphPlaneFormatFlags kFills = EraseOnes | EraseScRgbOne | InkOnes | InkScRgbZero;
        return a.flags.without(kFills) != b.flags.without(kFills) || a.bitsPerPixel != b.bitsPerPixel ||
               a.channels != b.channels || a.extraBits != b.extraBits;
    };
    // Alpha planes count only where both sides have one, and a tag only where the target wants one
    // that the source lacks.
    return source.colorSpace != target.colorSpace || differ(source.planes[0], target.planes[0]) ||
           (target.hasTag() && !source.hasTag()) ||
           (source.hasAlpha() && target.hasAlpha() &&
            differ(source.planes[source.alphaPlane()], target.planes[target.alphaPlane()]));
}

std::optional<gphPalette> gphImageClrCnvrted::ConvertPalette(const gphPalette& palette, const gphFormat_t& target,
                                                             gphColorMgr& colorMgr, gphHints& hints) {
    gphPalette converted(uint32_t(palette.entries.size()), target.colorSpace);
    // The first entry brings the target's colour layout to convertPalette. The palette needs at
    // least one entry for front() to be defined.
    converted.entries.front() = target.planes[0].colorLayout();
    return colorMgr.convertPalette(palette, converted, hints) ? std::optional(std::move(converted)) : std::nullopt;
}

bool gphImageClrCnvrted::Convert(const gphBitmap& source, gphBitmap& target, xpsProfile* profile, gphColorMgr& colorMgr,
                                 gphHints& hints) {
    try {
        const gphProfileId space = colorSpaceOf(source.format(), profile, colorMgr);
        // Alpha alone has no colour to manage. With a brush's profile the colours pass through the
        // colour manager even if the spaces are equal.
        if (target.format().isAlphaOnly() || (!profile && space == target.format().colorSpace)) {
            convertLayout(source, target);
            return true;
        }
        return source.plane(0).palette ? convertIndexed(source, target, colorMgr, hints)
                                       : convertManaged(source, target, space, colorMgr, hints);
    } catch (const std::exception& exception) {
        if (!cmnErrorLog::IsRecorded(exception)) {
            cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Failure, "gphImageClrCnvrted::Convert",
                                "palette creation/conversion failed; Exception - %s", exception.what());
        }
        return false;
    }
}

bool gphImageClrCnvrted::serves(const gphFormat_t& format, const xpsProfile* profile, const xpsImageGrid_t& grid,
                                const cmnRect_t& rect) const {
    // Ids are compared instead of pointers. A request without a profile matches only pixels made
    // without one, and a profile that has no id yet matches none.
    const bool sameProfile = profile ? profileId_ != kGphProfileNone && profile->id() == profileId_ : !profile_;
    return sameProfile && grid == grid_ && rect_.contains(rect) && format.sameLayout(format_);
}

gphBitmapLease gphImageClrCnvrted::getBitmap(gphHints& hints) {
    if (pixels_.isValid()) {
        return pixels_.lease();
    }
    gphBitmapLease native = image_.loadNative(grid_, rect_);
    // A brush's profile forces a conversion, since the comparison of formats knows nothing of it.
    if (!profile_ && !needsConversion(native->format(), format_)) {
        return native;
    }
    const uint64_t pixels = rect_.pixelCount();
    const bool isManaged = !format_.isAlphaOnly() && !native->plane(0).palette;
    // A managed pixel is charged 4 and any other 1: 1000 x 1000 pixels cost 4,000,000 or
    // 1,000,000.
    cmnSpend(cmnPrice::Byte, pixels * (isManaged ? 4 : 1));
    const uint64_t bytes = format_.storageSize(rect_);
    xpsImageClaim claim;
    // A result within the memory manager's budget claims 0; a larger one claims its full size.
    claim.set(image_, "gphImageClrCnvrted::getBitmap", bytes <= image_.memMgr().budget() ? 0 : bytes);
    gphBitmapLease converted = pixels_.allocate(format_, rect_);
    if (!Convert(gphBitmapStatic(*native, rect_), *converted, profile_, image_.colorMgr(), hints)) {
        throw cmnException("gphImageClrCnvrted::getBitmap", "%ls: Color conversion failed", image_.name());
    }
    pixels_.setValid();
    return converted;
}
