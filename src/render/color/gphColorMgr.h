#pragma once

#include <unordered_set>

#include "render/color/gphColorCache.h"
#include "render/color/gphTextureCache.h"
#include "render/gphBitmapManaged.h"

class cfgBase;
class xpsProfile;

// A colour with its registered profile.
struct gphColorRef_t {
    gphProfileId profile = kGphProfileSrgb;
    cmnColor_t color;
};

// The formats that the current page is drawn in, all at the device's sampling. A "Tag" format is its plain one plus
// the tag plane that the output asks for, and equal to it when the output asks for none.
struct gphPageFormats_t {
    gphFormat_t mask;
    gphFormat_t maskPerSampling;  // one plane for each sampling among the device's planes
    gphFormat_t blend, blendTag;
    gphFormat_t blendAlpha, blendAlphaTag;  // of transparency groups
    gphFormat_t alphaOnly;                  // of opacity masks
    gphFormat_t composite1, composite1Tag, planes1;
    gphFormat_t composite2, composite2Tag, planes2;

    // The format that says how a colour for `target` is laid out: its composite for a plane format, else itself.
    const gphFormat_t& compositeOf(const gphFormat_t& target) const {
        return target.id == planes1.id ? composite1 : target.id == planes2.id ? composite2 : target;
    }
};

// The renderer's colour front end for one job: it numbers profiles and registers them with the output, converts
// colours and images, makes textures, and keeps the page's profiles and formats. It owns no profile; one that is
// destroyed takes itself out. Every failure is recorded, and answered with false, 0 or null.
class gphColorMgr : public gphMemUser {
public:
    gphColorMgr(const cfgBase& settings, gphOut& out, gphMemMgr& memMgr);
    ~gphColorMgr() override;

    gphOut& out() const { return out_; }

    // ---- Profiles ----

    // Registers a profile once and answers its id. Null stands for sRGB.
    gphProfileId addProfile(xpsProfile* profile);
    void removeProfile(xpsProfile& profile);

    // The standard profile with one of the ids 1 to 4; null until it has been added.
    xpsProfile* standardProfile(gphProfileId id) const { return standard_[id - kGphProfileSrgb]; }
    xpsProfile* profileSrgb() const { return standardProfile(kGphProfileSrgb); }
    xpsProfile* profileScRgb() const { return standardProfile(kGphProfileScRgb); }
    // The page's blend space, and what its untagged content is taken to be in.
    xpsProfile* profileBlend() const { return blend_; }
    xpsProfile* profileRgb() const { return rgb_; }
    xpsProfile* profileCmyk() const { return cmyk_; }

    // Null takes the blend space of the settings.
    bool setProfileBlend(xpsProfile* profile);
    bool setProfileRgb(xpsProfile& profile);
    bool setProfileCmyk(xpsProfile& profile);
    // The page's device override, or none. It is ignored unless the output accepts it; with `matchToDefault` the
    // output is not told to use it.
    bool setProfileDev(xpsProfile* profile, bool matchToDefault = false);

    // ---- Formats ----

    // Rebuilds formats() from the output's media and the blend profile.
    void pageSetup();
    const gphPageFormats_t& formats() const { return formats_; }
    // An id for a format that is not standard.
    gphFormatId nextFormatId() { return nextFormatId_++; }
    // Moves on, between pages, when the device's formats or its profile change: pixels converted before are stale.
    uint32_t deviceSerial() const { return deviceSerial_; }

    // ---- Conversion. A destination colour comes with its channel count and flags set. ----

    gphColorRef_t resolveColor(xpsProfile* profile, const cmnColor_t& color) { return {addProfile(profile), color}; }
    bool convertColor(gphProfileId sourceId, const cmnColor_t& source, gphProfileId destinationId,
                      cmnColor_t& destination, gphHints& hints);
    bool convertRef(const gphColorRef_t& source, gphColorRef_t& destination, gphHints& hints) {
        return convertColor(source.profile, source.color, destination.profile, destination.color, hints);
    }
    bool resolveAndConvert(xpsProfile* sourceProfile, const cmnColor_t& source, xpsProfile* destinationProfile,
                           cmnColor_t& destination, gphHints& hints);
    // A destination for colours that are to be painted into bitmaps of this format.
    gphColorRef_t colorLayout(const gphFormat_t& target) const {
        return {target.colorSpace, formats_.compositeOf(target).planes[0].colorLayout()};
    }

    bool convertImage(const gphBitmap& source, gphBitmap& destination, gphHints& hints);
    // Entry 0 of the destination gives the channel count and flags for all. Alpha values are copied.
    bool convertPalette(const gphPalette& source, gphPalette& destination, gphHints& hints);

    // ---- Textures ----

    gphTextureRef textureRef(const gphColorRef_t& color, const gphFormat_t& target, gphHints& hints);
    // The texture may borrow the image's memory, or scratch memory that the next call reuses: use it and let it go.
    gphTextureRef textureImage(const gphBitmap& image, const gphFormat_t& target, gphHints& hints);

    void flushColors() { colors_.flush(); }
    void flushTextures() { textures_.flush(); }

private:
    bool registerProfile(xpsProfile& profile);
    void dropDeviceProfile();
    void deviceChanged();
    void takeDeviceFormats();
    void installSerial(gphFormat_t& slot, gphFormat_t format);
    void buildMaskFormats();
    void buildBlendFormats();
    void buildTagFormats();
    const gphFormat_t* conversionTarget(const gphFormat_t& image, const gphFormat_t& target) const;

    const cfgBase& settings_;
    gphOut& out_;
    gphColorCache colors_;
    gphTextureCache textures_;
    gphBitmapManaged scratch_;
    gphPageFormats_t formats_;
    std::array<uint32_t, 2> formatValues_{};
    uint32_t deviceSerial_ = 0;
    static constexpr gphFormatId kFirstSerial = 100;
    gphFormatId nextFormatId_ = kFirstSerial;

    std::unordered_set<xpsProfile*> profiles_;  // all that point back at this manager
    gphProfileId nextProfileId_ = kGphProfileFirstFree;
    std::array<xpsProfile*, 4> standard_{};
    xpsProfile *blend_ = nullptr, *rgb_ = nullptr, *cmyk_ = nullptr, *device_ = nullptr;
    gphProfileId deviceOwnId_ = kGphProfileNone;  // what the device profile is numbered as otherwise
    bool deviceMatchesDefault_ = false;
};
