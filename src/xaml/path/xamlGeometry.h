#pragma once

#include "geometry/xamlGeomData.h"
#include "geometry/xamlThinStroke.h"
#include "render/gphClip.h"
#include "xaml/xamlMatrix.h"

class gphMemUser;
class xamlStOptimize;
struct xamlGeomDevice_t;

// A PathGeometry: figure data with a fill rule and an optional transform. It is the shape of a Path or of a clip.
class xamlGeometry : public xamlNode {
public:
    explicit xamlGeometry(xamlGeomData_t data = {}, xamlFillRule fillRule = xamlFillRule::EvenOdd,
                          xamlRef<xamlMatrix> transform = nullptr)
        : xamlNode(xamlNodeType::PathGeometry),
          fillRule_(fillRule),
          transform_(std::move(transform)),
          data_(std::move(data)) {}
    // Copies the figures.
    xamlGeometry(const xamlGeomView_t& figures, xamlFillRule fillRule)
        : xamlGeometry(xamlGeomData_t(figures), fillRule) {}
    explicit xamlGeometry(const cmnRectF_t& rectangle) : xamlGeometry(xamlGeomData_t(std::span(&rectangle, 1))) {}

    // ---- Markup ----

    static std::unique_ptr<xamlNode> Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary);
    // The children of the element gather in the parse state, and End() hands them to the geometry.
    static void BeginFigure(xamlStParse& state, const xmlAttributes& attributes);
    static void EndFigure(xamlStParse& state);
    template <xamlSegmentKind Kind>
    static void BeginSegment(xamlStParse& state, const xmlAttributes& attributes) {
        ParseSegment(state, attributes, Kind);
    }
    static void End(xamlStParse& state);

    static void ParseFillRule(xamlStParse& state, cmnStringView value, xamlFillRule& out);
    // The value of Figures: the abbreviated syntax without a fill rule.
    static void ParseAbbrGeom(xamlStParse& state, cmnStringView value, xamlGeomData_t& out);
    // The value of Data or Clip: the abbreviated syntax, or a reference to a geometry.
    static void ParseRscRefAbbrGeomF(xamlStParse& state, cmnStringView value, xamlRef<xamlGeometry>& out);

    void write(xamlStWrite& state) override;
    bool hasAttrSyntax() const override { return isResource() || (!transform_ && isAbbrExpressible()); }
    // Adds nothing for a geometry without figures.
    void writeAttr(xamlStWrite& state, cmnStringView name) override;

    // ---- Shape ----

    xamlGeomView_t data() const { return data_.view(); }
    bool empty() const { return data_.empty(); }
    void setData(xamlGeomData_t data);
    void setData(const xamlGeomView_t& figures) { setData(xamlGeomData_t(figures)); }
    xamlFillRule fillRule() const { return fillRule_; }

    bool isAbbrExpressible() const { return data().isAbbrExpressible(); }
    xamlShapeKind isRectangle() const { return data().isRectangle(); }
    // One rectangle with sides along the axes, under the geometry's own transform followed by `matrix`.
    bool isRectUnder(const cmnMatrix_t& matrix) const { return data().isRectUnder(transformUnder(matrix)); }

    // Replaces the curves by polylines, fine enough for the device when `current` maps the geometry's user to the
    // page. `halfWidth` is that of the stroke to come, or 0.
    void flattenCurves(xamlStOptimize& walker, const cmnMatrix_t& current, float halfWidth = 0);

    // ---- Pixels. The geometry has been flattened, and its points are device pixels. ----

    gphClip::Shape_t clipShape();
    // The covered runs within `rect`, from its column minX on; valid until the scanner's next use.
    xamlRuns_t scanSpans(const cmnRect_t& rect, xamlScanner& scanner, int32_t minX = 0);
    // The same as a run-length mask of its own, managed if there is an owner. Null when nothing is covered.
    std::unique_ptr<gphBitmap> makeClip(const cmnRect_t& rect, xamlStDraw& state, int32_t minX = 0,
                                        gphMemUser* owner = nullptr);
    // Adds the fill within `band` to a 1-bit mask, which with `reset` is cleared first.
    void _rasterize(const cmnRect_t& band, xamlScanner& scanner, gphBitmap& mask, bool reset);
    void rasterize(const cmnRect_t& band, xamlScanner& scanner, gphBitmap& mask) {
        _rasterize(band, scanner, mask, true);
    }
    // Clears a 1-bit mask and draws the stroked edges within `band` into it as thin lines.
    void rasterizeStroke(const cmnRect_t& band, const xamlThinPen_t& pen, gphBitmap& mask) const;

    // ---- As a node ----

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlGeometry>(*this); }
    xamlSlot* slot(xamlRole role) override { return role == xamlRole::Transform ? &transform_ : nullptr; }
    const xamlMatrix* transform() const override { return transform_.get(); }
    xamlRenderFlags renderFlags(bool recompute) override;
    cmnRectF_t bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) override;
    cmnRectF_t box() const override { return box_; }
    void applyTransform(const cmnMatrix_t& matrix) override;

private:
    static void ParseSegment(xamlStParse& state, const xmlAttributes& attributes, xamlSegmentKind kind);

    const xamlRowIndex* rowIndex();

    xamlFillRule fillRule_;
    cmnRectF_t box_{};
    xamlRef<xamlMatrix> transform_;
    xamlGeomData_t data_;
    std::shared_ptr<const xamlRowIndex> rowIndex_;  // of a large geometry, from its first scan to its next change
};

// How the walk's device shows geometry that `toPage` maps to the page.
xamlGeomDevice_t xamlDeviceFor(const xamlStOptimize& walker, const cmnMatrix_t& toPage);

// The rows of a 1-bit mask, made ready to be drawn into.
xamlMaskRows_t xamlBeginMask(gphBitmap& mask);
