// The features that steer colour management. A URI is the name of a profile part of the package, embedded data is
// a profile in Base64; each getter answers null when the ticket does not give it.
#pragma once

#include "printticket/ptElement.h"

// A profile given by name, as data, or both ways.
struct ptProfileSource_t {
    ptStringParameter uri, embedded;

    void bind(ptTree& tree) { ptBindAll(tree, uri, embedded); }
};

class ptPageSourceColorProfile final : public ptCopyable<ptPageSourceColorProfile> {
public:
    explicit ptPageSourceColorProfile(const ptSource_t& source);

    const cmnString* rgbUri() const { return rgb_.uri.get(); }
    const cmnString* rgbEmbedded() const { return rgb_.embedded.get(); }
    const cmnString* cmykUri() const { return cmyk_.uri.get(); }
    const cmnString* cmykEmbedded() const { return cmyk_.embedded.get(); }
    // The part names for profiles that are made from the embedded data.
    static constexpr cmnStringView nameRgb() { return u"PageSourceRgb"; }
    static constexpr cmnStringView nameCmyk() { return u"PageSourceCmyk"; }

    std::optional<ptNode> toXml() const override;
    std::vector<const cmnString*> profileUris() const override { return {cmykUri(), rgbUri()}; }

private:
    void _bind(ptTree& tree) override { ptBindAll(tree, rgb_, cmyk_); }

    ptProfileSource_t rgb_, cmyk_;
};

// Carried along for the output module; the filter itself does not use it.
class ptPageDestinationColorProfile final : public ptCopyable<ptPageDestinationColorProfile> {
public:
    explicit ptPageDestinationColorProfile(const ptSource_t& source);

    const cmnString* profileUri() const { return profile_.uri.get(); }
    std::optional<ptNode> toXml() const override;
    std::vector<const cmnString*> profileUris() const override { return {profileUri()}; }

private:
    void _bind(ptTree& tree) override { profile_.bind(tree); }

    bool driverConfigured_;
    ptProfileSource_t profile_;
};

enum class ptDeviceColorUsage : uint32_t { MatchToDefault, OverrideDeviceDefault };

class ptPageDeviceColorSpaceUsage final : public ptCopyable<ptPageDeviceColorSpaceUsage> {
public:
    explicit ptPageDeviceColorSpaceUsage(const ptSource_t& source);

    ptDeviceColorUsage usage() const { return usage_; }
    // Never null.
    const cmnString* profileUri() const { return uri_.get(); }
    std::optional<ptNode> toXml() const override;
    std::vector<const cmnString*> profileUris() const override { return {profileUri()}; }

private:
    void _bind(ptTree& tree) override { uri_.bind(tree); }

    ptDeviceColorUsage usage_;
    ptStringParameter uri_;
};

enum class ptBlendSpaceKind : uint32_t { sRGB, scRGB, ICCProfile };

class ptPageBlendColorSpace final : public ptCopyable<ptPageBlendColorSpace> {
public:
    explicit ptPageBlendColorSpace(const ptSource_t& source);

    ptBlendSpaceKind kind() const { return kind_; }
    // Given exactly for ICCProfile.
    const cmnString* profileUri() const { return uri_.get(); }
    std::optional<ptNode> toXml() const override;
    std::vector<const cmnString*> profileUris() const override { return {profileUri()}; }

private:
    void _bind(ptTree& tree) override { uri_.bind(tree); }

    ptBlendSpaceKind kind_;
    ptStringParameter uri_;
};
