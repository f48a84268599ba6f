/*
 * Numbers colour profiles, registers them with the output, and brings colours, palettes and images
 * into the spaces and layouts that the page's formats call for. Colours that need a change of
 * profile go through the cache in colors_, images go straight to the output, and textureRef and
 * textureImage hand the results to textures_. pageSetup derives the formats from the output's
 * media and the blend profile, so the blend profile has to be set before it runs. A new device
 * profile or device format ends in deviceChanged, which advances the serial and empties both
 * caches.
 */
#include "render/color/gphColorMgr.h"

#include <cstring>

#include "common/cmnErrorLog.h"
#include "config/cfgBase.h"
#include "render/color/xpsProfile.h"
#include "render/gphOut.h"

namespace {

// The constant false lets a setter record and fail in one expression, with the call placed behind
// an or.
template <class... Args>
bool failure(const char* function, std::string_view format, const Args&... args) {
    cmnErrorLog::Record(cmnErrorCategory::Color, cmnErrorCode::Failure, function, format, args...);
    return false;
}

// Relies on the standard ids being consecutive. The same order gives the index into standard_,
// which is the id less kGphProfileSrgb.
bool isStandard(gphProfileId id) { return id >= kGphProfileSrgb && id <= kGphProfileScGray; }

// The format of a palette's entries as one row of pixels. The entries' own flags do not say reliably whether they
// are scRGB samples; their colour space does.
gphFormat_t paletteFormat(const gphPalette& palette, gphFormatId id, gphSampling_t sampling) {
    // Entry 0 speaks for the whole palette, so there must be one; convertPalette returns early
    // when either palette is empty.
    const cmnColor_t& layout = palette.entries.front();
    const bool wide = !layout.flags.has(cmnColorFlag::U8);
    const uint32_t channels = std::min<uint32_t>(layout.count, cmnColor_t::kMaxChannels);
    gphPlaneFormatFlags flags;
    flags.set(gphPlaneFormatFlag::Reversed, layout.flags.has(cmnColorFlag::Reversed));
    flags.set(gphPlaneFormatFlag::ScRgb,
              wide && (palette.colorSpace == kGphProfileScRgb || palette.colorSpace == kGphProfileScGray));
    gphFormat_t format = gphFormat_t::init(id, sampling);
    format.colorSpace = palette.colorSpace;
    // Three channels of 8 bits make a plane of 24 bits, four of 16 bits one of 64.
    format.addPlane(flags, channels * (wide ? 16 : 8), channels);
    return format;
}

}  // namespace

// The scratch bitmap starts without a size and is reshaped by textureImage when an image needs
// converting. It receives this object while the members are still being built, which works because
// the gphMemUser base is complete by then.
gphColorMgr::gphColorMgr(const cfgBase& settings, gphOut& out, gphMemMgr& memMgr)
    : gphMemUser(memMgr),
      settings_(settings),
      out_(out),
      colors_(out, settings.colorNodes()),
      textures_(out, settings.texturePool(), settings.textureNodes()),
      scratch_({}, 0, 0, *this, kGphPriorityScratch) {}

gphColorMgr::~gphColorMgr() {
    // removeProfile erases from the set, which would invalidate a running iterator, so the first
    // element is fetched anew on every pass.
    while (!profiles_.empty()) {
        removeProfile(**profiles_.begin());
    }
}

bool gphColorMgr::registerProfile(xpsProfile& profile) {
    // The set and the owner are updated before the output answers, so after a refusal it is up to
    // the caller to undo them.
    profiles_.insert(&profile);
    profile.owner_ = this;
    return out_.profileAdd(profile);
}

// Three cases: a profile without an id gets the next free number, one that carries a standard id
// is registered if that id's slot is still empty, and any other just answers the id it has. A
// second object with an occupied standard id is therefore not registered; its content is taken to
// be that of the first.
gphProfileId gphColorMgr::addProfile(xpsProfile* profile) {
    constexpr const char* kFunction = "gphColorMgr::addProfile";
    if (!profile) {
        // This answers the id alone; it does not register an sRGB profile, so standardProfile may
        // still be null afterwards.
        return kGphProfileSrgb;
    }
    if (profile->id_ == kGphProfileNone) {
        // The number must be in place before registration, because the output may file the profile
        // under its id, as gphOutCmm does.
        profile->id_ = nextProfileId_++;
        if (!registerProfile(*profile)) {
            failure(kFunction, "Failed to register profile with output module; uri: %ls, err: %d", profile->name(),
                    out_.error());
            return kGphProfileNone;
        }
    } else if (isStandard(profile->id_) && !standardProfile(profile->id_)) {
        if (!registerProfile(*profile)) {
            failure(kFunction, "Failed to register standard profile with output module; err: %d", out_.error());
            profiles_.erase(profile);
            profile->owner_ = nullptr;
            return kGphProfileNone;
        }
        // The slot is filled after the output has accepted the profile, so a refused one can be
        // tried again.
        standard_[profile->id_ - kGphProfileSrgb] = profile;
    }
    return profile->id_;
}

void gphColorMgr::removeProfile(xpsProfile& profile) {
    // Must come first: it gives the profile back its own id, and the output is then asked to
    // remove it under the id it was registered with.
    if (&profile == device_) {
        dropDeviceProfile();
    }
    // A profile that served purely as device override is not in the set, and dropDeviceProfile has
    // already dealt with it.
    if (profiles_.erase(&profile)) {
        out_.profileRemove(profile);
    }
    profile.owner_ = nullptr;
    // An emptied slot lets another object with the same standard id be registered later.
    std::ranges::replace(standard_, &profile, nullptr);
    for (xpsProfile** slot : {&blend_, &rgb_, &cmyk_}) {
        if (*slot == &profile) {
            *slot = nullptr;
        }
    }
}

bool gphColorMgr::setProfileBlend(xpsProfile* profile) {
    if (!profile) {
        // Either may be null if that profile has not been added yet; buildBlendFormats takes a
        // null blend profile to mean sRGB.
        blend_ = settings_.blendColorSpace() == cfgBlendSpace::scRGB ? profileScRgb() : profileSrgb();
    } else if (profile->id_ == kGphProfileSrgb || profile->id_ == kGphProfileScRgb) {
        // Uses the registered object instead of the one passed in, so that two objects for the
        // same standard space count as one.
        blend_ = standardProfile(profile->id_);
    } else if (std::exchange(blend_, profile) != profile && !addProfile(profile)) {
        return failure("gphColorMgr::setProfileBlend", "Failed to add blend space color profile; uri: %ls",
                       profile->name());
    }
    return true;
}

bool gphColorMgr::setProfileRgb(xpsProfile& profile) {
    // Not an owning pointer; removeProfile resets it when the profile goes away.
    rgb_ = &profile;
    return addProfile(&profile) ||
           failure("gphColorMgr::setProfileRgb", "Unable to add RGB profile; uri: %ls", profile.name());
}

bool gphColorMgr::setProfileCmyk(xpsProfile& profile) {
    cmyk_ = &profile;
    return addProfile(&profile) ||
           failure("gphColorMgr::setProfileCmyk", "Unable to add CMYK profile; uri: %ls", profile.name());
}

bool gphColorMgr::setProfileDev(xpsProfile* profile, bool matchToDefault) {
    // Setting the same override again, as may happen from page to page, keeps the caches and the
    // serial. The output is still asked, since its answer may have changed, and a profile it no
    // longer accepts is dropped without counting as a failure.
    if (profile && profile == device_ && matchToDefault == deviceMatchesDefault_) {
        if (!out_.profileCompatible(*profile)) {
            dropDeviceProfile();
        }
        return true;
    }
    // The old override has to go before the new one is installed. If the same profile returns with
    // another matchToDefault, its id is still kGphProfileDevice1 here, and saving that as
    // deviceOwnId_ would lose its real number.
    dropDeviceProfile();
    if (!profile || !out_.profileCompatible(*profile)) {
        return true;
    }
    device_ = profile;
    deviceMatchesDefault_ = matchToDefault;
    // The override borrows the device id while it is installed. This precedes profileAdd, so that
    // an output which files by id puts it under the device id.
    deviceOwnId_ = std::exchange(profile->id_, kGphProfileDevice1);
    profile->owner_ = this;
    deviceChanged();
    return matchToDefault || out_.profileAdd(*profile) ||
           failure("gphColorMgr::setProfileDev", "Failed to install device override profile; uri: %ls",
                   profile->name());
}

void gphColorMgr::dropDeviceProfile() {
    xpsProfile* profile = std::exchange(device_, nullptr);
    if (!profile) {
        return;
    }
    // Removal mirrors setProfileDev: with deviceMatchesDefault_ the output was never given the
    // profile. It has to happen before the own id is restored, since the profile was added under
    // the device id.
    if (!deviceMatchesDefault_) {
        out_.profileRemove(*profile);
    }
    profile->id_ = deviceOwnId_;
    // A profile that is also registered in its own right keeps its owner, because this manager
    // still holds it in profiles_.
    if (!profiles_.contains(profile)) {
        profile->owner_ = nullptr;
    }
    deviceChanged();
}

void gphColorMgr::deviceChanged() {
    // Whoever keeps converted pixels outside these two caches can compare the serial to learn that
    // they are stale.
    ++deviceSerial_;
    flushTextures();
    flushColors();
}

void gphColorMgr::pageSetup() {
    // The order matters: masks and blend formats take their sampling from planes1, and the tag
    // formats are copies of the blend and composite formats with one plane added.
    takeDeviceFormats();
    buildMaskFormats();
    buildBlendFormats();
    buildTagFormats();
}

void gphColorMgr::takeDeviceFormats() {
    const gphMediaFormat_t& media = out_.media();
    const std::array values{media.value1, media.value2};
    // Compared before the assignments below overwrite the old state. Either the two media values
    // or a changed format is enough to discard what was converted for the device.
    if (values != formatValues_ || media.composite1 != formats_.composite1 || media.planes1 != formats_.planes1 ||
        media.composite2 != formats_.composite2 || media.planes2 != formats_.planes2) {
        deviceChanged();
    }
    formatValues_ = values;
    formats_.composite1 = media.composite1;
    formats_.composite2 = media.composite2;
    formats_.planes1 = media.planes1;
    formats_.planes2 = media.planes2;
    textures_.setFormats(media.planes1, media.planes2);
}

void gphColorMgr::buildMaskFormats() {
    const gphFormat_t& device = formats_.planes1;
    gphFormat_t& masks = formats_.maskPerSampling;
    masks = formats_.mask = gphFormat_t::init(kGphFormatMask, device.sampling);
    for (uint32_t i = 0; i < device.planeCount && masks.planeCount < gphFormat_t::kMaxPlanes; ++i) {
        const gphSampling_t sampling = device.planes[i].sampling;
        const auto present = std::span(masks.planes).first(masks.planeCount);
        // Device planes with samplings A, A and B add at most one plane for A and one for B, as a
        // sampling that is already present is passed over.
        if (std::ranges::find(present, sampling, &gphPlaneFormat_t::sampling) == present.end()) {
            masks.addPlane(gphPlaneFormatFlag::InkOnes, 1).sampling = sampling;
        }
    }
}

// The slot keeps its serial for as long as it holds the same format, so that what was cached under it stays good.
void gphColorMgr::installSerial(gphFormat_t& slot, gphFormat_t format) {
    // Taking over the slot's id first keeps the ids from influencing the comparison. With slot id
    // 104, an equal format stays 104 while a different one gets the next number; an id below 100
    // is not a serial and is always replaced.
    format.id = slot.id;
    if (slot.id < kFirstSerial || format != slot) {
        format.id = nextFormatId();
    }
    slot = format;
}

void gphColorMgr::buildBlendFormats() {
    // Tags of 24 bits are blended by the kernels for 8-bit samples, with the colour's own alpha.
    if (out_.tagBits() == 24u && blend_ && blend_->id_ == kGphProfileScRgb) {
        // May yield null when no sRGB profile was added; the next statement then falls back to the
        // sRGB id.
        blend_ = profileSrgb();
    }
    const gphProfileId space = blend_ ? blend_->id_ : kGphProfileSrgb;
    const bool scRgb = space == kGphProfileScRgb;
    const auto standard = [&](gphFormatId id) { return gphFormat_t::init(id, formats_.planes1.sampling); };
    formats_.alphaOnly = standard(scRgb ? kGphFormatAlpha16 : kGphFormatAlpha8);
    if (scRgb || space == kGphProfileSrgb) {
        formats_.blend = standard(scRgb ? kGphFormatScRgb : kGphFormatBgr);
        formats_.blendAlpha = standard(scRgb ? kGphFormatScRgbAlpha : kGphFormatBgrAlpha);
        return;
    }
    // Any other blend space shares the standard RGB layouts, whose ids do not tell one space from
    // another, so these formats get serials.
    for (const auto& [slot, id] :
         {std::pair(&formats_.blend, kGphFormatRgb), std::pair(&formats_.blendAlpha, kGphFormatRgbAlpha)}) {
        gphFormat_t format = standard(id);
        format.colorSpace = space;
        installSerial(*slot, format);
    }
}

void gphColorMgr::buildTagFormats() {
    const auto bits = out_.tagBits();
    if (!bits) {
        formats_.blendTag = formats_.blend;
        formats_.blendAlphaTag = formats_.blendAlpha;
        formats_.composite1Tag = formats_.composite1;
        formats_.composite2Tag = formats_.composite2;
        return;
    }
    // Works on a copy, so the plain format keeps its planes. The default id 0 is a placeholder
    // that installSerial overwrites, while the composites pass in fixed ids.
    const auto withTags = [&](gphFormat_t format, gphFormatId id = 0) {
        format.id = id;
        format.addPlane(gphPlaneFormatFlag::Tag | gphPlaneFormatFlag::InkOnes, *bits);
        return format;
    };
    installSerial(formats_.blendTag, withTags(formats_.blend));
    installSerial(formats_.blendAlphaTag, withTags(formats_.blendAlpha));
    formats_.composite1Tag = withTags(formats_.composite1, kGphFormatComposite1Tag);
    formats_.composite2Tag = withTags(formats_.composite2, kGphFormatComposite2Tag);
}

bool gphColorMgr::convertColor(gphProfileId sourceId, const cmnColor_t& source, gphProfileId destinationId,
                               cmnColor_t& destination, gphHints& hints) {
    // Filtered ahead of the cache, which thus looks up and converts with the hints that the
    // output's filter leaves.
    out_.hintsFilter(hints);
    // A copy, since the two may be one object.
    cmnColor_t integer = source;
    if (source.flags.has(cmnColorFlag::Float)) {
        // Float samples are brought to integers first: scRGB to 16 bits, others to the depth of
        // the destination. A float sRGB colour bound for a U16 destination becomes U16, and for
        // one without that flag U8.
        integer.flags = sourceId == kGphProfileScRgb               ? cmnColorFlag::U16 | cmnColorFlag::ScRgb
                        : destination.flags.has(cmnColorFlag::U16) ? cmnColorFlags(cmnColorFlag::U16)
                                                                   : cmnColorFlags(cmnColorFlag::U8);
        source.convert(integer);
    }
    // Within one profile only the sample layout can differ, so neither the output nor the cache is
    // involved.
    if (sourceId == destinationId) {
        integer.convert(destination);
        return true;
    }
    return colors_.convertColor(sourceId, integer, destinationId, destination, hints);
}

bool gphColorMgr::resolveAndConvert(xpsProfile* sourceProfile, const cmnColor_t& source, xpsProfile* destinationProfile,
                                    cmnColor_t& destination, gphHints& hints) {
    // A statement of its own fixes the numbering: if both profiles are new, the destination gets
    // the lower id.
    const gphProfileId destinationId = addProfile(destinationProfile);
    return convertColor(addProfile(sourceProfile), source, destinationId, destination, hints);
}

bool gphColorMgr::convertImage(const gphBitmap& source, gphBitmap& destination, gphHints& hints) {
    if (out_.imageConvert(source, destination, hints)) {
        return true;
    }
    cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Failure, "gphColorMgr::convertImage",
                        "Output module failed to color convert image; err: %d", out_.error());
    return false;
}

bool gphColorMgr::convertPalette(const gphPalette& source, gphPalette& destination, gphHints& hints) {
    // Surplus entries in the longer palette are ignored; those of the destination stay as they
    // were.
    const auto count = uint32_t(std::min(source.entries.size(), destination.entries.size()));
    if (count == 0) {
        return true;
    }
    const gphSampling_t sampling = formats_.planes1.sampling;
    // The palette travels as an image one pixel high, so the output converts it in a single call.
    // Fresh ids keep these temporary formats distinct from the others.
    gphBitmapFeral from(paletteFormat(source, nextFormatId(), sampling), count, 1);
    gphBitmapFeral to(paletteFormat(destination, nextFormatId(), sampling), count, 1);
    const size_t fromBytes = from.format().planes[0].bits() / 8, toBytes = to.format().planes[0].bits() / 8;
    for (uint32_t i = 0; i < count; ++i) {
        std::memcpy(from.plane(0).data + i * fromBytes, source.entries[i].u8, fromBytes);
    }
    if (!out_.imageConvert(from, to, hints)) {
        cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Failure, "gphColorMgr::convertPalette",
                            "Output module failed to color convert palette; err: %d", out_.error());
        return false;
    }
    const cmnColor_t layout = destination.entries.front();
    for (uint32_t i = 0; i < count; ++i) {
        // The entry first takes over the count and flags of entry 0, then gets its own samples and
        // the alpha of its source entry, which the conversion does not carry.
        cmnColor_t& entry = destination.entries[i] = layout;
        std::memcpy(entry.u8, to.plane(0).data + i * toBytes, toBytes);
        entry.alpha = source.entries[i].alpha;
    }
    return true;
}

gphTextureRef gphColorMgr::textureRef(const gphColorRef_t& color, const gphFormat_t& target, gphHints& hints) {
    constexpr const char* kFunction = "gphColorMgr::_textureColor";
    gphColorRef_t converted = colorLayout(target);
    // A target without colour needs no conversion; the alpha is all that reaches the texture.
    if (target.isAlphaOnly()) {
        converted.color.alpha = color.color.alpha;
    } else if (!convertRef(color, converted, hints)) {
        failure(kFunction, "Failed to convert color from source to destination colorspace");
        return nullptr;
    }
    gphTextureRef texture = textures_.textureColor(converted.profile, converted.color, target, hints);
    if (!texture) {
        failure(kFunction, "Failed to construct texture for color");
    }
    return texture;
}

// The format that an image must be brought into before it can be a texture for the target; null when it is.
const gphFormat_t* gphColorMgr::conversionTarget(const gphFormat_t& image, const gphFormat_t& target) const {
    const gphPageFormats_t& f = formats_;
    const gphFormat_t* wanted = &target;
    // Images are not converted to separate device planes here but to the composite that belongs to
    // them, with tags if the image has some to preserve.
    if (target.isDevicePlanes()) {
        const bool first = target.id == f.planes1.id;
        wanted = image.hasTag() ? (first ? &f.composite1Tag : &f.composite2Tag) : &f.compositeOf(target);
    }
    // A texture of the renderer's own makes up for missing alpha and tags, and leaves out those it has no use for.
    const bool sameAlpha = !image.hasAlpha() || !wanted->hasAlpha() ||
                           image.planes[std::min(image.alphaPlane(), gphFormat_t::kMaxPlanes - 1)].sameLayout(
                               wanted->planes[wanted->alphaPlane()]);
    const bool sameColor = image.colorSpace == wanted->colorSpace && image.planes[0].sameLayout(wanted->planes[0]);
    return sameColor && sameAlpha ? nullptr : wanted;
}

gphTextureRef gphColorMgr::textureImage(const gphBitmap& image, const gphFormat_t& target, gphHints& hints) {
    constexpr const char* kFunction = "gphColorMgr::textureImage";
    const gphBitmap* pixels = &image;
    // Ends the hold that a borrowing texture from the previous call may have had; from here on
    // that texture must no longer be used.
    scratch_.unpin();
    if (const gphFormat_t* format = conversionTarget(image.format(), target)) {
        scratch_.unlock();
        scratch_.reshape(*format, image.width(), image.height());
        scratch_.setOrigin(image.origin());
        // The pin spans the conversion and the making of the texture, both of which work on the
        // scratch pixels.
        scratch_.pin();
        if (!convertImage(image, scratch_, hints)) {
            scratch_.unpin();
            failure(kFunction, "Failed to color convert source image");
            return nullptr;
        }
        pixels = &scratch_;
    }
    gphTextureRef texture = textures_.textureImage(*pixels, target, hints);
    if (!texture) {
        failure(kFunction, "Failed to texture image data");
    }
    // The pin outlives the call solely for a texture that borrows memory, and the next call
    // releases it.
    if (!texture || !texture->borrowsMemory()) {
        scratch_.unpin();
    }
    return texture;
}
