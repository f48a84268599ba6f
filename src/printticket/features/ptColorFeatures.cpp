/*
 * Reads four colour-management features from ticket nodes and turns them back into nodes. Each
 * constructor matches option names against a constant table, and toXml indexes the same table with
 * the stored value, so reading and writing share one list of names. Profile parameters are kept as
 * ptStringParameter members, which the _bind overrides tie to a tree.
 */
#include "printticket/features/ptColorFeatures.h"

namespace {

// The scored properties that give one ptProfileSource_t.
struct ProfileProperties {
    ptKey uri, embedded;

    // What the option does not give keeps its value.
    void read(ptProfileSource_t& profile, const ptSource_t& source, const ptNode& option) const {
        if (const auto parameter = source.parameter<cmnString>(option, uri)) {
            profile.uri = parameter;
        }
        if (const auto parameter = source.parameter<cmnString>(option, embedded)) {
            profile.embedded = parameter;
        }
    }

    void write(const ptProfileSource_t& profile, ptNode& option) const {
        profile.uri.appendTo(option, uri);
        profile.embedded.appendTo(option, embedded);
    }
};

constexpr ProfileProperties kSourceProfile{ptPsk(u"SourceColorProfileURI"), ptPsk(u"SourceColorProfileEmbedded")};
constexpr ptKey kRgb = ptPsk(u"RGB");
constexpr ptKey kCmyk = ptPsk(u"CMYK");
constexpr ptKey kSourceNames[] = {kRgb, kCmyk};
constexpr ptOptions_t kSources{kSourceNames};

constexpr ProfileProperties kDestinationProfile{ptPsk(u"DestinationColorProfileURI"),
                                                ptPsk(u"DestinationColorProfileEmbedded")};
// Indexed by driverConfigured_, so Application must stay at false and DriverConfiguration at true.
constexpr ptKey kDestinationNames[] = {ptPsk(u"Application"), ptPsk(u"DriverConfiguration")};
constexpr ptOptions_t kDestinations{kDestinationNames};

// In the order of ptDeviceColorUsage, whose values index this table.
constexpr ptKey kUsageNames[] = {ptPsk(u"MatchToDefault"), ptPsk(u"OverrideDeviceDefault")};
constexpr ptOptions_t kUsages{kUsageNames};

// In the order of ptBlendSpaceKind, whose values index this table.
constexpr ptKey kBlendNames[] = {ptPsk(u"sRGB"), ptPsk(u"scRGB"), ptPsk(u"ICCProfile")};
constexpr ptOptions_t kBlendSpaces{kBlendNames};
constexpr ptKey kBlendUri = ptPsk(u"URI");

}  // namespace

ptPageSourceColorProfile::ptPageSourceColorProfile(const ptSource_t& source) : ptCopyable(source.id) {
    for (const ptNode& option : source.node.children) {
        if (option.kind == ptNodeType::Option) {
            // The table has just two names, so what is not RGB goes to CMYK. Options for the same
            // colour space add up: if one gives the URI and a later one the embedded data, both
            // are kept, and a repeated parameter takes the later value.
            kSourceProfile.read(kSources[kSources.valueOf(option.name.key())] == kRgb ? rgb_ : cmyk_, source, option);
        }
    }
}

std::optional<ptNode> ptPageSourceColorProfile::toXml() const {
    ptNode feature(ptNodeType::Feature, keyword());
    for (const auto& [name, profile] : {std::pair(kRgb, &rgb_), std::pair(kCmyk, &cmyk_)}) {
        // A colour space without a profile gets no option. With neither given, the result is still
        // a feature, only without children.
        if (profile->uri || profile->embedded) {
            kSourceProfile.write(*profile, feature.append(ptNodeType::Option, name));
        }
    }
    return feature;
}

ptPageDestinationColorProfile::ptPageDestinationColorProfile(const ptSource_t& source)
    : ptCopyable(source.id), driverConfigured_(kDestinations.read<bool>(source.node)) {
    // A profile is looked for only under Application; with DriverConfiguration both parts of
    // profile_ stay unset.
    if (!driverConfigured_) {
        kDestinationProfile.read(profile_, source, source.option());
    }
}

std::optional<ptNode> ptPageDestinationColorProfile::toXml() const {
    ptNode feature = _featureNode(kDestinations[driverConfigured_]);
    // Relies on _featureNode placing the option as the first child.
    kDestinationProfile.write(profile_, feature.children[0]);
    return feature;
}

ptPageDeviceColorSpaceUsage::ptPageDeviceColorSpaceUsage(const ptSource_t& source)
    : ptCopyable(source.id),
      usage_(kUsages.read<ptDeviceColorUsage>(source.node)),
      uri_(source.tree, ptPsk(u"PageDeviceColorSpaceProfileURI")) {}

std::optional<ptNode> ptPageDeviceColorSpaceUsage::toXml() const { return _featureNode(kUsages[usage_]); }

ptPageBlendColorSpace::ptPageBlendColorSpace(const ptSource_t& source)
    : ptCopyable(source.id), kind_(kBlendSpaces.read<ptBlendSpaceKind>(source.node)) {
    if (kind_ == ptBlendSpaceKind::ICCProfile) {
        // Only ICCProfile needs a URI, and it must have one; for sRGB and scRGB uri_ stays unset.
        uri_ = source.requiredParameter<cmnString>(source.option(), kBlendUri);
    }
}

std::optional<ptNode> ptPageBlendColorSpace::toXml() const {
    ptNode feature = _featureNode(kBlendSpaces[kind_]);
    uri_.appendTo(feature.children[0], kBlendUri);
    return feature;
}
