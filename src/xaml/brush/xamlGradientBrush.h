#pragma once

#include "xaml/brush/xamlBrush.h"
#include "xaml/brush/xamlGradientRamp.h"
#include "xaml/xamlMatrix.h"

// The attributes that both kinds of gradient have; the base of their parse records.
struct xamlGradientAttrs_t {
    float opacity = 1;
    xamlRef<xamlMatrix> transform;
    xamlInterpolation interpolation = xamlInterpolation::SRgbLinear;
    xamlSpreadMethod spread = xamlSpreadMethod::Pad;
    std::optional<cmnStringView> key;
};

// Painted in bands of solid colours, which go through colour management and halftoning like any other graphics.
class xamlGradientBrush : public xamlBrush {
public:
    static void ParseSpreadMethod(xamlStParse& state, cmnStringView value, xamlSpreadMethod& out);
    static void ParseClrIntMode(xamlStParse& state, cmnStringView value, xamlInterpolation& out);
    static void ParseMappingMode(xamlStParse& state, cmnStringView value);
    // The start of one GradientStop, and the end of the brush's element.
    static void BeginStop(xamlStParse& state, const xmlAttributes& attributes);
    static void End(xamlStParse& state);

    const std::vector<xamlGradientStop_t>& stops() const { return stops_; }
    void setStops(std::vector<xamlGradientStop_t> stops) { stops_ = std::move(stops); }

    // The transform must lead to the device.
    void draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage, const gphBitmap* opacityMask,
              float opacity, gphBitmap& target, gphHints& hints) final;
    xamlSlot* slot(xamlRole role) final { return role == xamlRole::Transform ? &transform_ : nullptr; }
    const xamlMatrix* transform() const final { return transform_.get(); }
    float opacity() const final { return opacity_; }
    void forEachPart(const std::function<void(opcPart&)>& visit) const final;
    // A gradient counts as coloured until the page is in device pixels. From then on, so that bands can do without
    // colour, its stops decide.
    xamlRenderFlags renderFlags(bool recompute) final;
    void applyTransform(const cmnMatrix_t& matrix) final;
    void write(xamlStWrite& state) final;

protected:
    // Moves the transform out of `attrs`.
    xamlGradientBrush(xamlNodeType type, xamlGradientAttrs_t& attrs);

    class Painter;

    virtual void paint(Painter& painter) const = 0;
    virtual void writeGeometry(xamlStWrite& state) const = 0;

private:
    bool isLinear() const { return type() == xamlNodeType::LinearGradientBrush; }
    xamlNodeType stopsElement() const;

    xamlSpreadMethod spread_;
    xamlInterpolation interpolation_;
    float opacity_;
    xamlRef<xamlMatrix> transform_;
    bool baked_ = false;                     // the transform leads to the device
    std::vector<xamlGradientStop_t> stops_;  // as the markup gives them
};

// The colour changes along the line from a start point to an end point.
class xamlLinearGradientBrush : public xamlGradientBrush {
public:
    struct Attrs : xamlGradientAttrs_t {
        cmnPoint_t start, end;
    };

    explicit xamlLinearGradientBrush(Attrs& attrs)
        : xamlGradientBrush(xamlNodeType::LinearGradientBrush, attrs), start_(attrs.start), end_(attrs.end) {}

    static std::unique_ptr<xamlNode> Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary);

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlLinearGradientBrush>(*this); }

private:
    void paint(Painter& painter) const override;
    void writeGeometry(xamlStWrite& state) const override;

    cmnPoint_t start_, end_;
};

// The colour changes from a point, the origin, outwards to an ellipse.
class xamlRadialGradientBrush : public xamlGradientBrush {
public:
    struct Attrs : xamlGradientAttrs_t {
        cmnPoint_t center, origin;
        float radiusX = 0, radiusY = 0;
    };

    explicit xamlRadialGradientBrush(Attrs& attrs)
        : xamlGradientBrush(xamlNodeType::RadialGradientBrush, attrs),
          center_(attrs.center),
          origin_(attrs.origin),
          radii_{attrs.radiusX, attrs.radiusY} {}

    static std::unique_ptr<xamlNode> Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary);

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlRadialGradientBrush>(*this); }

private:
    void paint(Painter& painter) const override;
    void writeGeometry(xamlStWrite& state) const override;

    cmnPoint_t center_, origin_, radii_;
};
