// The features that decide how one page is placed and rendered.
#pragma once

#include "printticket/ptTicket.h"

// Both numbers are required Values in the Option itself, so a copy holds them outright and needs
// no _bind. The Option's name is not kept.
class ptPageResolution final : public ptCopyable<ptPageResolution> {
public:
    explicit ptPageResolution(const ptSource_t& source);

    ptResolution_t resolution() const { return resolution_; }
    std::optional<ptNode> toXml() const override;

private:
    ptResolution_t resolution_;
};

class ptPagePoster final : public ptCopyable<ptPagePoster> {
public:
    explicit ptPagePoster(const ptSource_t& source);

    int32_t sheetsPerPage() const { return sheetsPerPage_; }
    std::optional<ptNode> toXml() const override;

private:
    int32_t sheetsPerPage_;
};

// Each value indexes kColorNames, so the two must change together.
enum class ptOutputColorKind : uint32_t { Color, Grayscale, Monochrome };

class ptPageOutputColor final : public ptCopyable<ptPageOutputColor> {
public:
    explicit ptPageOutputColor(const ptSource_t& source);

    ptOutputColorKind kind() const { return kind_; }
    // 0 when not given.
    int32_t deviceBitsPerPixel() const { return deviceBits_; }
    int32_t driverBitsPerPixel() const { return driverBits_; }
    std::optional<ptNode> toXml() const override;

private:
    ptOutputColorKind kind_;
    int32_t deviceBits_, driverBits_;
};

// Indexes kScalingNames: FitMediaToMedia is 6, the place of FitApplicationMediaSizeToPageMediaSize
// there. A value inserted here without its name at the same place would shift the meaning of those
// after it.
enum class ptScalingKind : uint32_t {
    None,
    Custom,
    CustomSquare,
    FitBleedToImageable,
    FitContentToImageable,
    FitMediaToImageable,
    FitMediaToMedia,
    FitImageableToImageable,
};

// In the order of kAlignmentNames, which is alphabetical.
enum class ptScalingAlignment : uint32_t {
    BottomCenter,
    BottomLeft,
    BottomRight,
    Center,
    LeftCenter,
    RightCenter,
    TopCenter,
    TopLeft,
    TopRight,
};

class ptPageScaling final : public ptCopyable<ptPageScaling> {
public:
    struct Pair_t {
        int32_t x, y;
    };

    explicit ptPageScaling(const ptSource_t& source);

    ptScalingKind kind() const { return kind_; }
    ptScalingAlignment alignment() const { return alignment_; }
    // Only the two custom kinds have these: in percent, and in microns.
    Pair_t scale() const { return {scaleWidth_.valueOr(1), scaleHeight_.valueOr(scaleWidth_.valueOr(1))}; }
    Pair_t offset() const { return {offsetWidth_.valueOr(0), offsetHeight_.valueOr(0)}; }
    std::optional<ptNode> toXml() const override;

private:
    // clone calls this after copying. A parameter left out of the list would not be bound to the
    // ticket that receives the copy.
    void _bind(ptTree& tree) override { ptBindAll(tree, scaleWidth_, scaleHeight_, offsetWidth_, offsetHeight_); }

    ptScalingKind kind_;
    ptScalingAlignment alignment_;
    // Absent unless the kind is Custom or CustomSquare. CustomSquare also leaves scaleHeight_
    // absent, and scale() then uses the width for both axes.
    ptIntegerParameter scaleWidth_, scaleHeight_, offsetWidth_, offsetHeight_;
};
