#pragma once

#include <optional>

#include "image/codec/xpsImageGrid.h"
#include "image/gphImagePixels.h"

class gphColorMgr;
class gphImage;
class xpsProfile;

// A rectangle of an image's grid in another format and colour space, in purgeable memory, for the brushes that want it
// so. Its image owns it.
class gphImageClrCnvrted {
public:
    // `profile` is the brush's, or null. Failing to register it is recorded and thrown.
    gphImageClrCnvrted(gphImage& image, const gphFormat_t& format, xpsProfile* profile, const xpsImageGrid_t& grid,
                       const cmnRect_t& rect);

    // False when the source's planes can stand for the target's as they are, a missing alpha plane being opaque.
    static bool needsConversion(const gphFormat_t& source, const gphFormat_t& target);
    // Between bitmaps of one size; where nothing differs, the pixels are copied. `profile`, if it fits the source, is
    // used in place of the source's colour space. A failure is recorded and gives false.
    static bool Convert(const gphBitmap& source, gphBitmap& target, xpsProfile* profile, gphColorMgr& colorMgr,
                        gphHints& hints);
    // The palette with its entries as pixels of the target's first plane. A failure is recorded and gives nothing.
    static std::optional<gphPalette> ConvertPalette(const gphPalette& palette, const gphFormat_t& target,
                                                    gphColorMgr& colorMgr, gphHints& hints);

    bool isConverted() const { return pixels_.isValid(); }
    bool serves(const gphFormat_t& format, const xpsProfile* profile, const xpsImageGrid_t& grid,
                const cmnRect_t& rect) const;
    void setPriority(uint32_t priorityClass) { pixels_.setPriority(priorityClass); }

    // The converted pixels at their place in the grid, or the native ones if they will do. Throws on failure.
    gphBitmapLease getBitmap(gphHints& hints);

private:
    gphImage& image_;
    gphFormat_t format_;
    xpsProfile* profile_;
    gphProfileId profileId_;  // the profile may be gone by the time that another request is compared with it
    xpsImageGrid_t grid_;
    cmnRect_t rect_;
    gphImagePixels pixels_;
};
