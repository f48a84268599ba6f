// The optimise handlers of text, and its conversion into Paths.
#include "common/cmnErrorLog.h"
#include "config/cfgBase.h"
#include "font/gphFont.h"
#include "font/gphFontRip.h"
#include "xaml/xamlFactory.h"

namespace {

// Gives the node as a run, or null for another type. Stroked runs pass too, so a caller that cares
// must ask isStroked().
xamlGlyphs* glyphsAt(const xamlStOptimize::iterator& position) {
    xamlVisual& node = position.node();
    return node.type() == xamlNodeType::Glyphs ? static_cast<xamlGlyphs*>(&node) : nullptr;
}

// The longer side of the em square's bounding box on the device. An em of 10 under a scale of 2 by
// 3 gives 30; turned by 45 degrees without scaling it gives about 14.1, so rotation counts towards
// the thresholds.
float deviceEmSize(const xamlGlyphs& glyphs, const cmnMatrix_t& toDevice) {
    const cmnRectF_t em = toDevice.transformRect({0, 0, glyphs.emSize(), glyphs.emSize()});
    return std::max(em.width(), em.height());
}

}  // namespace

// Moves the fill and the effects into the new Path, which leaves this run unfit for drawing: the
// caller has to replace it. With the NonZero rule, glyphs of the same winding that overlap stay
// filled where they cross.
std::unique_ptr<xamlPath> xamlGlyphs::handOverTo(xamlGeomData_t figures) {
    auto path = std::make_unique<xamlPath>(std::make_unique<xamlGeometry>(std::move(figures), xamlFillRule::NonZero),
                                           std::move(fill_));
    path->takeEffects(*this);
    path->setBox(box_);
    if (isOverlay()) {
        path->markOverlay();
    }
    return path;
}

// The placed boxes already include the baked-in transforms, so they go into the Path as they are.
// A run without visible glyphs gives a Path without boxes, not null.
std::unique_ptr<xamlPath> xamlGlyphs::greekToPath() {
    if (!renderFont_) {
        return nullptr;
    }
    const gphFont::FaceRef face = renderFont_->refFace(faceIndex_);
    std::vector<cmnRectF_t> boxes;
    for (const xamlGlyphPlaced_t& placed : glyphsFlatten()) {
        // The placed box of a space is not empty: it has the strike's margin.
        if (face->reader().hasGlyphData(placed.glyph) && !face->getGlyphBox(placed.glyph).isEmpty()) {
            boxes.push_back(placed.box);
        }
    }
    return handOverTo(xamlGeomData_t(boxes));
}

std::unique_ptr<xamlPath> xamlGlyphs::outlineToPath(xamlStOptimize& walker) {
    if (!renderFont_) {
        return nullptr;
    }
    const gphFont::FaceRef face = renderFont_->refFace(faceIndex_);
    // A unit of the page may be far from a pixel. At this size neither hinting nor rounding changes what shows.
    gphFontSetting_t setting = setting_;
    // The outlines are scaled back by unit. For an em size of 12 that is 12 / 4096, so a distance
    // of 2048 in the strike becomes 6 on the page.
    setting.emSize = 4096;
    const float unit = setting_.emSize / setting.emSize;
    gphFontStrike strike(*face, setting, {}, gphGlyphForm::Outline);
    xamlPathGen& figures = walker.geometry.output;
    // The buffer belongs to the walker and may still hold the figures of an earlier run.
    figures.clear();
    strike.rip().activate(strike);
    for (const xamlGlyphPlaced_t& placed : glyphsFlatten()) {
        const size_t before = figures.points.size();
        const gphFontGlyph* glyph = placed.box.isEmpty() ? nullptr : strike.rip().getGlyph(strike, placed.glyph);
        if (glyph && !glyph->writeGeom(placed.origin, unit, figures)) {
            // Nothing has been moved yet, so the run keeps its fill and its effects. A glyph with
            // an empty box, or one that the rasteriser does not return, adds no points and does
            // not end the conversion.
            return nullptr;
        }
        walker.geometry.addPoints(figures.points.size() - before);
    }
    xamlGeomData_t outlines(figures.view());
    // The glyphs were written at origins in the run's own coordinates, so the baked-in transforms
    // still have to be applied.
    outlines.transform(placement_);
    return handOverTo(std::move(outlines));
}

void xamlGlyphs::OptiBlackText(xamlStOptimize& walker, xamlStOptimize::iterator& position) {
    xamlGlyphs* const glyphs = glyphsAt(position);
    // A fill of opacity 0 is left alone, because black in its place would make hidden text show. A
    // partly transparent fill is replaced like an opaque one.
    if (glyphs && glyphs->fill_ && glyphs->fill_->opacity() != 0 && !walker.insideOpacityMask()) {
        glyphs->fill_ = xamlFactory::newSolidColorBrush({nullptr, cmnColor_t::rgb8(0, 0, 0)});
    }
}

void xamlGlyphs::OptiGlyphVisuals(xamlStOptimize& walker, xamlStOptimize::iterator& position) {
    xamlGlyphs* const glyphs = glyphsAt(position);
    if (!glyphs) {
        return;
    }
    const cfgBase& config = walker.device.config;
    const float size = deviceEmSize(*glyphs, position.matrix() * walker.deviceTransform);
    std::unique_ptr<xamlPath> path;
    // Both limits are inclusive, and boxes win where the ranges overlap. If greekToPath() then
    // returns null, outlines are not tried and the run stays.
    if (config.glyphsGreek() && size <= config.glyphsGreekThreshold()) {
        path = glyphs->greekToPath();
    } else if (config.glyphsVectorize() && size >= config.glyphsVectorizeThreshold()) {
        path = glyphs->outlineToPath(walker);
    }
    if (path) {
        position.replace(std::move(path));
    }
}

void xamlGlyphsStroked::OptiConvertStrokedGlyphs(xamlStOptimize& walker, xamlStOptimize::iterator& position) {
    constexpr const char* kFunction = "xamlGlyphsStroked::OptiConvertStrokedGlyphs";
    xamlGlyphs* const glyphs = glyphsAt(position);
    if (!glyphs || !glyphs->isStroked()) {
        return;
    }
    std::unique_ptr<xamlPath> path = glyphs->outlineToPath(walker);
    if (!path) {
        cmnErrorLog::Record(cmnErrorCategory::Font, cmnErrorCode::Failure, kFunction, "Failed to vectorize glyphs");
        // An empty Path can stand even at the root of a brush's visual, and is removed wherever else it is.
        position.replace(std::make_unique<xamlPath>());
        return;
    }
    if (!path->fillBrush() || path->fillBrush()->type() != xamlNodeType::SolidColorBrush) {
        throw cmnException(kFunction, "Vectorized glyphs have non-solidcolor brush fill");
    }
    // The fill becomes the stroke. It has to be cloned before dropFill() lets go of it.
    path->setStrokeWidth(xamlClone(*path->fillBrush()), 1);
    path->dropFill();
    position.replace(std::move(path));
}
