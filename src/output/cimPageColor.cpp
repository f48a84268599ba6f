/*
 * Chooses the profiles for a page and hands them to the colour manager. The three entry points
 * work alike: they start from what holds without a ticket, let a ticket feature replace it with a
 * profile from the package, look at the channel count and call the manager's setter. They share
 * the package's part cache and the manager but keep no state of their own.
 */
#include "output/cimPageColor.h"

#include "common/cmnErrorLog.h"
#include "pipeline/xpsPackage.h"
#include "printticket/features/ptColorFeatures.h"
#include "printticket/ptTicket.h"
#include "render/color/gphColorMgr.h"
#include "render/color/xpsProfile.h"

namespace {

using enum cmnErrorCategory;

constexpr char kSetDefaults[] = "xpsConsumer::setDefaultProfiles";

// The result is false in every case, so that a caller can record and fail in one expression, as in
// `done || failure(...)`.
template <class... Args>
bool failure(cmnErrorCategory category, const char* function, std::string_view format, const Args&... args) {
    cmnErrorLog::Record(category, cmnErrorCode::Failure, function, format, args...);
    return false;
}

xpsProfile* lookUp(xpsPackage& package, const cmnString& uri) {
    return opcPartAs<xpsProfile>(package.cache().lookup(uri, opcPartType_t::IccProfile, package));
}

// One of the two default profiles as a ticket may give it.
struct Default_t {
    const char* kind;
    // The count that the profile must have, 4 for CMYK and 3 for RGB.
    uint32_t channels;
    // Null when the ticket names no part. If set, it takes precedence over `embedded`.
    const cmnString* uri;
    const cmnString* embedded;
    cmnStringView embeddedName;
};

// Leaves the profile alone when the ticket gives none, or none can be had.
bool find(const Default_t& given, xpsPackage& package, const ptTicket& ticket, xpsProfile*& profile) {
    xpsProfile* found = profile;
    // A URI that leads nowhere is a failure even if the ticket has embedded data too: that data is
    // not tried in its place.
    if (given.uri && !(found = lookUp(package, *given.uri))) {
        return failure(Package, kSetDefaults, "Unable to locate default %s profile part referenced in ticket; uri: %ls",
                       given.kind, *given.uri);
    }
    if (!given.uri && given.embedded) {
        found = opcPartAs<xpsProfile>(
            package.cache().createFromData(given.embeddedName, *given.embedded, opcPartType_t::IccProfile, package));
        if (!found) {
            return failure(Package, kSetDefaults, "Failed to create a %s profile from embedded data; uri: %ls",
                           given.kind, ticket.name());
        }
    }
    // Reached only on success, so after a failure the caller still holds the built-in profile, and
    // check has something valid to look at.
    profile = found;
    return true;
}

// Applies to the built-in profile too when the ticket has the feature but gives none of this kind.
bool check(const Default_t& given, xpsProfile& profile) {
    uint32_t channels = 0;
    if (!profile.getChannels(channels)) {
        return failure(Color, kSetDefaults, "Failed to retrieve component count from default %s profile; uri: %ls",
                       given.kind, profile.name());
    }
    return channels == given.channels ||
           failure(Color, kSetDefaults,
                   "Default %s profile does not have requisite number of components; uri: %ls, cnt: %d", given.kind,
                   profile.name(), channels);
}

}  // namespace

bool cimSetDefaultProfiles(xpsPackage& package, gphColorMgr& colorMgr, const ptTicket* ticket) {
    // The built-in pair holds for whatever the ticket does not replace. A ticket may give one of
    // the two and leave the other.
    xpsProfile* cmyk = &package.profile(xpsBuiltInProfile::Cmyk);
    xpsProfile* rgb = &package.profile(xpsBuiltInProfile::SRgb);
    if (const ptPageSourceColorProfile* feature = ticket ? ticket->getPageSourceColorProfile() : nullptr) {
        const Default_t givenCmyk{"CMYK", 4, feature->cmykUri(), feature->cmykEmbedded(), feature->nameCmyk()};
        const Default_t givenRgb{"RGB", 3, feature->rgbUri(), feature->rgbEmbedded(), feature->nameRgb()};
        // All four, so that every fault of the ticket is reported.
        const bool results[] = {find(givenCmyk, package, *ticket, cmyk), find(givenRgb, package, *ticket, rgb),
                                check(givenCmyk, *cmyk), check(givenRgb, *rgb)};
        // The braced list is evaluated from left to right, so each check has seen the profile that
        // its own find chose. One fault is enough to leave the colour manager as it was.
        if (std::ranges::count(results, false)) {
            return false;
        }
    }
    constexpr const char* kNotAdded = "Failed to add default %s profile to color manager; uri: %ls";
    // CMYK goes first, and RGB is not set if that fails.
    return (colorMgr.setProfileCmyk(*cmyk) || failure(Color, kSetDefaults, kNotAdded, "CMYK", cmyk->name())) &&
           (colorMgr.setProfileRgb(*rgb) || failure(Color, kSetDefaults, kNotAdded, "RGB", rgb->name()));
}

bool cimSetBlendProfile(xpsPackage& package, gphColorMgr& colorMgr, const ptTicket* ticket) {
    constexpr const char* kFunction = "xpsConsumer::setBlendProfile";
    // Despite its name, glyphsForce is the switch that makes the settings' blend space hold.
    const ptPageBlendColorSpace* feature =
        ticket && !package.settings().glyphsForce() ? ticket->getPageBlendColorSpace() : nullptr;
    // Null is a valid outcome and is still passed to the manager below, so that a page without the
    // feature does not keep the blend space of the page before.
    xpsProfile* profile = nullptr;
    if (feature && feature->kind() != ptBlendSpaceKind::ICCProfile) {
        // Every kind other than scRGB and ICCProfile ends up as sRGB.
        profile = feature->kind() == ptBlendSpaceKind::scRGB ? colorMgr.profileScRgb() : colorMgr.profileSrgb();
    } else if (feature) {
        const cmnString* uri = feature->profileUri();
        uint32_t channels = 0;
        if (!uri) {
            return failure(Color, kFunction, "Failed to retrieve profile URI from blend feature");
        }
        xpsProfile* named = lookUp(package, *uri);
        if (!named) {
            return failure(Color, kFunction, "Failed to locate blend profile in package; uri: %ls", *uri);
        }
        if (!named->getChannels(channels)) {
            return failure(Color, kFunction, "Failed to retrieve component count from blend profile; uri: %ls", *uri);
        }
        // Blending takes place in three channels. A profile with another count, such as 4 for
        // CMYK, is no failure: the page is treated as if it had no blend feature.
        profile = channels == 3 ? named : nullptr;
    }
    return colorMgr.setProfileBlend(profile) ||
           failure(Color, kFunction, "Failed to update blend format using profile; uri: %ls",
                   profile ? cmnStringView(profile->name()) : u"<nul>");
}

bool cimSetDeviceProfile(xpsPackage& package, gphColorMgr& colorMgr, const ptTicket* ticket) {
    constexpr const char* kFunction = "xpsConsumer::setDeviceProfile";
    const ptPageDeviceColorSpaceUsage* feature = ticket ? ticket->getPageDeviceColorSpaceUsage() : nullptr;
    if (!feature) {
        // Clears the profile that an earlier page may have set.
        return colorMgr.setProfileDev(nullptr);
    }
    const cmnString& uri = *feature->profileUri();
    xpsProfile* profile = lookUp(package, uri);
    uint32_t channels = 0;
    if (!profile) {
        return failure(Package, kFunction, "Unable to locate referenced page device color space profile; uri: %ls",
                       uri);
    }
    if (!profile->getChannels(channels)) {
        return failure(Color, kFunction,
                       "Failed to retrieve component count for page device color space profile; uri: %ls", uri);
    }
    // A profile that reports zero channels counts as none and is not a failure, though the usage
    // is still passed on.
    return colorMgr.setProfileDev(channels ? profile : nullptr,
                                  feature->usage() == ptDeviceColorUsage::MatchToDefault) ||
           failure(Color, kFunction, "Failed to set page device color space profile; uri: %ls", uri);
}
