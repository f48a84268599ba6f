#pragma once

#include "geometry/xamlStrokeStyle.h"
#include "xaml/brush/xamlBrush.h"
#include "xaml/passes/xamlStOptimize.h"
#include "xaml/path/xamlGeometry.h"

// The stroke of a Path, apart from its brush.
struct xamlPathStroke_t : xamlStrokeStyle_t {
    // Not zero once the optimise pass has decided to draw the stroke as a thin line: its width in device pixels.
    uint32_t deviceWidth = 0;
};

// The attributes of a Path.
struct xamlPathAttrs_t : xamlVisualAttrs_t, xamlStrokeStyle_t {
    xamlRef<xamlGeometry> geometry;
    xamlRef<xamlBrush> fill;
    xamlRef<xamlBrush> stroke;
    bool snapsToDevicePixels = false;
};

// One geometry, filled with a brush, stroked with another, or both. It can be drawn only with a single brush and
// without curves, and a stroke only as a thin line: the two optimise handlers see to that.
class xamlPath : public xamlVisual {
public:
    explicit xamlPath(xamlRef<xamlGeometry> geometry = nullptr, xamlRef<xamlBrush> fill = nullptr);
    // Moves the references and the dashes out of `attrs`.
    explicit xamlPath(xamlPathAttrs_t& attrs);

    static std::unique_ptr<xamlNode> Parse(xamlStParse& state, const xmlAttributes& attributes, bool inDictionary);
    static void ParseDashes(xamlStParse& state, cmnStringView value, std::vector<float>& out);
    static void ParseLineCap(xamlStParse& state, cmnStringView value, xamlLineCap& out);
    static void ParseLineJoin(xamlStParse& state, cmnStringView value, xamlLineJoin& out);

    // Replaces the curves in the geometry of a Path, and in the clip of any visual, by polylines.
    static void OptiFlattenCurves(xamlStOptimize& walker, xamlStOptimize::iterator& position);
    // Turns a stroke into a thin line or a filled outline. A Path that has a fill as well keeps only that, and the
    // stroke follows it in new Paths.
    static void OptiStrokeToFill(xamlStOptimize& walker, xamlStOptimize::iterator& position);

    // Null until the markup has given one.
    xamlGeometry* geometry() const { return geometry_.get(); }
    xamlBrush* fillBrush() const { return fill_.get(); }
    xamlBrush* strokeBrush() const { return strokeBrush_.get(); }
    const xamlPathStroke_t& stroke() const { return stroke_; }
    xamlPathStroke_t& stroke() { return stroke_; }
    bool snapsToDevicePixels() const { return snapsToDevicePixels_; }

    void setFill(xamlRef<xamlBrush> brush) { fill_ = std::move(brush); }
    void setStroke(xamlRef<xamlBrush> brush) { strokeBrush_ = std::move(brush); }
    void setStrokeWidth(xamlRef<xamlBrush> brush, float thickness) {
        setStroke(std::move(brush));
        stroke_.thickness = thickness;
    }
    void setSnapsToDevicePixels(bool snaps) { snapsToDevicePixels_ = snaps; }
    void dropFill() { fill_.reset(); }
    void dropStroke();

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlPath>(*this); }
    xamlSlot* slot(xamlRole role) override;
    bool isInvisible(const cmnMatrix_t& matrix) override;
    cmnRectF_t bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) override;
    // The thickness stays as it is: strokes are converted before anything is baked in.
    void applyTransform(const cmnMatrix_t& matrix) override;
    void draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) override;
    void write(xamlStWrite& state) override;

private:
    class StrokeConversion;

    // The width in device pixels of a stroke that the configuration wants drawn as a thin line, else 0. `matrix` takes
    // the Path to the page.
    uint32_t deviceWidth(const xamlStOptimize& walker, const cmnMatrix_t& matrix) const;
    xamlRenderFlags contentFlags(bool recompute) override;
    void growByStroke(const cmnMatrix_t& matrix, cmnRectF_t& box) const;
    void writeStrokeStyle(xamlStWrite& state) const;

    xamlRef<xamlGeometry> geometry_;
    xamlRef<xamlBrush> fill_;
    xamlRef<xamlBrush> strokeBrush_;
    xamlPathStroke_t stroke_;
    bool snapsToDevicePixels_ = false;
};
