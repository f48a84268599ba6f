// The optimise handlers that make a Path drawable.
#include "config/cfgBase.h"
#include "geometry/xamlStrokeOutline.h"
#include "geometry/xamlVectorMath.h"
#include "xaml/xamlFactory.h"

namespace {

// One side of a stroked rectangle. It reaches past a corner that it has to fill.
struct Side {
    cmnPoint_t from, to;
    // An extended end runs on by half the stroke width, in the direction of the side. Only barOf
    // heeds these flags.
    bool extendFrom, extendTo;
};

// Makes the two-point line for a thin stroke, whose width is applied later, when it is drawn.
xamlGeomData_t lineOf(const Side& side) {
    const cmnPoint_t ends[] = {side.from, side.to};
    return {ends, xamlGeomFigure_t::kFilled};
}

// Builds the four corners by going half the width along and across the side. From (0,0) to (10,0)
// with halfWidth 1 and extendFrom set, the bar reaches from x = -1 to 10 and from y = -1 to 1.
xamlGeomData_t barOf(const Side& side, float halfWidth) {
    const cmnPoint_t along = xamlDirection(side.from, side.to) * halfWidth, across = xamlNormal(along);
    const cmnPoint_t from = side.extendFrom ? side.from - along : side.from;
    const cmnPoint_t to = side.extendTo ? side.to + along : side.to;
    const cmnPoint_t corners[] = {from - across, from + across, to + across, to - across};
    return {corners, xamlGeomFigure_t::kFilled};
}

bool keepsThinStrokes(const xamlStOptimize& walker) {
    return walker.device.config.flattenThinStrokes() && !walker.noThinStrokes;
}

}  // namespace

// Gives the width in pixels for a stroke that can stay a thin line, or 0 for one that must become
// a filled outline. A kept line is at least one pixel wide, so 0 is free to carry that meaning.
// Dashed strokes get 0.
uint32_t xamlPath::deviceWidth(const xamlStOptimize& walker, const cmnMatrix_t& matrix) const {
    if (!keepsThinStrokes(walker) || !stroke_.dashes.empty()) {
        return 0;
    }
    const cfgBase& config = walker.device.config;
    const float scale = (matrix * walker.deviceTransform).maxScale();
    // With resolutions of 600 and 1200, coarse / fine is 0.5, so a stroke that measures 10 pixels
    // on the finer axis is returned as 5.
    const auto [coarsest, finest] = std::minmax({walker.resolutionX, walker.resolutionY});
    const auto coarse = float(coarsest), fine = float(finest);
    // Rounds to the nearest pixel and then raises the result to the given least: 0.3 becomes 0 and
    // then 1.
    const auto pixels = [](float length, uint32_t least) {
        return std::max(cmnSaturate<uint32_t>(length + 0.5f), least);
    };

    // A configured minimum of 0.5 at a coarser resolution of 600 gives 0.5 * 600 / 96 = 3.125, so
    // 3 pixels. Taking narrowest as the floor for widest keeps the two in order even if the
    // configuration has them reversed.
    const uint32_t narrowest = pixels(config.thinStrokeMin() * coarse / 96, 1);
    const uint32_t widest = pixels(config.thinStrokeMax() * coarse / 96, narrowest);
    if (pixels(stroke_.thickness * scale, narrowest) > widest) {
        return 0;
    }
    // The scale is that of the finer axis, and the line renderer counts in pixels of the coarser.
    return pixels(stroke_.thickness * (scale * (coarse / fine)), narrowest);
}

// Takes the stroke of one Path apart into pieces, each a geometry that is filled, or stroked as a thin line, with the
// stroke's brush.
class xamlPath::StrokeConversion {
public:
    // Device and width are worked out from the matrix at the start, before place can wrap the Path
    // in a Canvas. The iterator is held by reference because that wrapping goes through it.
    StrokeConversion(xamlPath& path, xamlStOptimize& walker, xamlStOptimize::iterator& position)
        : path_(path),
          walker_(walker),
          position_(position),
          device_(xamlDeviceFor(walker, position.matrix())),
          deviceWidth_(path.deviceWidth(walker, position.matrix())) {
        if (keepsThinStrokes(walker)) {
            const auto coarse = float(std::min(walker.resolutionX, walker.resolutionY));
            // Resolutions of 600 by 1200 give a dot of {1, 2}, so the coarser axis has the measure
            // 1.
            device_.dot = {float(walker.resolutionX) / coarse, float(walker.resolutionY) / coarse};
        }
    }

    // Collects the pieces in one of three ways and then puts them in the tree. If none came out,
    // there is nothing to paint and just the stroke goes away.
    void run() {
        if (isRectangleStroke()) {
            addSides();
        } else if (deviceWidth_ == 0) {
            addOutline();
        } else {
            // A fill still needs the geometry, so the line gets a clone. Without a fill it can be
            // taken, and paint hands it back to the same Path.
            pieces_.push_back(path_.fill_ ? xamlClone(*path_.geometry_) : path_.geometry_.take());
        }
        if (pieces_.empty()) {
            path_.dropStroke();
        } else {
            place();
        }
    }

private:
    // The sides of a rectangle can be painted one by one, which is quick, as long as nothing shows where they overlap.
    bool isRectangleStroke() const {
        // Neighbouring sides overlap at the corners, which would show twice with any transparency,
        // hence the tests for opacity and render flags. Caps and joins must be the plain ones
        // because barOf can make square corners only. The corner of a rectangle has a miter ratio
        // of about 1.41, so a limit of 2 never cuts it.
        const xamlStrokeStyle_t& style = path_.stroke_;
        return style.startCap == xamlLineCap::Flat && style.endCap == xamlLineCap::Flat &&
               style.lineJoin == xamlLineJoin::Miter && style.miterLimit >= 2 && style.dashes.empty() &&
               path_.geometry_->isRectUnder(device_.toDevice) && path_.opacity() == 1 &&
               !path_.renderFlags(false).has(xamlRender::Transparency) &&
               (deviceWidth_ != 0 || !xamlPenFrame_t::For(style.thickness, device_));
    }

    void addSides() {
        // The geometry's own transform goes into the points first; the view is taken afterwards,
        // as it has to show the transformed points.
        path_.geometry_.own()->applyTransform({});
        const xamlGeomView_t rectangle = path_.geometry_->data();
        const auto p = rectangle.points;
        // A figure can come back to its start in two ways: by being closed, or by repeating the
        // first point as a fifth.
        const bool closed = rectangle.figures[0].isClosed(), returns = p.size() == 5;
        const auto add = [this](const Side& side) {
            pieces_.push_back(std::make_unique<xamlGeometry>(
                deviceWidth_ != 0 ? lineOf(side) : barOf(side, path_.stroke_.thickness / 2)));
        };
        // With the first segment unstroked, what can remain is the closing line, which no segment
        // stands for. It keeps flat ends, having no stroked neighbour to join.
        if (!rectangle.segments[0].isStroked()) {
            if (closed && !returns) {
                add({p[3], p[0], false, false});
            }
            return;
        }
        // Sides are added from the last to the first, because addFollower puts each piece right
        // behind the Path, in front of those added earlier. An open figure that returns to p[0]
        // has two flat ends there, not a join, so no side is extended at that corner.
        if (closed || returns) {
            add({p[3], p[0], true, false});
        }
        add({p[2], p[3], true, closed});
        add({p[1], p[2], false, false});
        add({p[0], p[1], closed, true});
    }

    void addOutline() {
        // The pen knows nothing of the geometry's own transform, so that goes into the points first.
        std::optional<xamlGeometry> prepared;
        // Works on a copy, since a fill may go on using the Path's geometry. Curves are flattened
        // with half the stroke width in mind, as the outer edge of the stroke bends further out
        // than the line itself.
        if (path_.geometry_->transform() || path_.geometry_->data().hasCurves()) {
            prepared.emplace(*path_.geometry_);
            prepared->flattenCurves(walker_, position_.matrix(), path_.stroke_.thickness / 2);
            prepared->applyTransform({});
        }
        const xamlGeomView_t source = prepared ? prepared->data() : path_.geometry_->data();
        const xamlGeomView_t outline = xamlStrokeOutline(source, path_.stroke_, device_, walker_.geometry);
        if (!outline.empty()) {
            // With NonZero, places where the outline crosses itself stay filled; even-odd would
            // leave holes there.
            pieces_.push_back(xamlFactory::newGeometry(outline, xamlFillRule::NonZero));
        }
    }

    // Turns target, which may be path_ itself, into a filled shape or a thin line. The nonzero
    // deviceWidth set for a line also marks it as done, so OptiStrokeToFill passes over it.
    void paint(xamlPath& target, xamlRef<xamlGeometry> piece, xamlRef<xamlBrush> brush) const {
        target.geometry_ = std::move(piece);
        if (deviceWidth_ == 0) {
            target.dropStroke();
            target.fill_ = std::move(brush);
        } else {
            target.stroke_ = path_.stroke_;
            target.stroke_.deviceWidth = deviceWidth_;
            target.strokeBrush_ = std::move(brush);
        }
    }

    // A Path without a fill takes the last piece itself; all other pieces follow it as Paths of their own.
    void place() {
        // Taken out first, because paint overwrites the brushes of path_ while other pieces still
        // need this one.
        xamlRef<xamlBrush> brush = std::move(path_.strokeBrush_);
        const bool keepsPiece = !path_.fill_;
        // A single piece needs no followers, so clip, transform and blending can stay on the Path.
        if (keepsPiece && pieces_.size() == 1) {
            paint(path_, std::move(pieces_.back()), std::move(brush));
            return;
        }

        // Must come before the first follower, which is inserted under the parent that path_ has
        // at that moment: the Canvas, if one was needed.
        shareEffects();
        for (size_t i = 0; i + 1 < pieces_.size(); ++i) {
            addFollower(std::move(pieces_[i]), brush);
        }
        if (keepsPiece) {
            paint(path_, std::move(pieces_.back()), std::move(brush));
        } else {
            addFollower(std::move(pieces_.back()), std::move(brush));
            path_.dropStroke();
        }
        // The brushes have changed, so the flags worked out earlier no longer fit.
        path_.renderFlags(true);
    }

    // What acts on the Path as a whole has to move to a Canvas around it and its followers.
    void shareEffects() {
        // At the root there is no parent to take followers, so a Canvas is needed even without
        // effects. Elsewhere it is made only if a clip, transform or blending would otherwise
        // reach the Path and miss its followers.
        if (!position_.atRoot() && !path_.isBlended() && !path_.hasClip() && !path_.transform()) {
            return;
        }
        xamlCanvas& canvas = position_.wrapInCanvas();
        canvas.takeEffects(path_);
    }

    void addFollower(xamlRef<xamlGeometry> piece, xamlRef<xamlBrush> brush) {
        xamlPath& follower = path_.parent()->insertAfter(path_, std::make_unique<xamlPath>());
        follower.snapsToDevicePixels_ = path_.snapsToDevicePixels_;
        // Drawing cuts to box_, so a follower without one would not show. The box of the whole
        // Path is larger than the piece needs but holds it.
        follower.box_ = path_.box_;
        if (path_.isOverlay()) {
            follower.markOverlay();
        }
        paint(follower, std::move(piece), std::move(brush));
    }

    xamlPath& path_;
    xamlStOptimize& walker_;
    xamlStOptimize::iterator& position_;
    xamlGeomDevice_t device_;
    const uint32_t deviceWidth_;
    std::vector<xamlRef<xamlGeometry>> pieces_;
};

void xamlPath::OptiFlattenCurves(xamlStOptimize& walker, xamlStOptimize::iterator& position) {
    xamlVisual& node = position.node();
    if (node.type() == xamlNodeType::Path) {
        auto& path = static_cast<xamlPath&>(node);
        // Half the width is passed so that flattening allows for the stroke's outer edge; a Path
        // without a stroke passes 0.
        const float halfWidth = path.strokeBrush_ ? path.stroke_.thickness / 2 : 0;
        if (path.geometry_) {
            path.geometry_.own()->flattenCurves(walker, position.matrix(), halfWidth);
        }
    }
    if (node.hasClip()) {
        node.clip()->flattenCurves(walker, position.matrix());
    }
}

// Converts a stroke once: the Paths it leaves behind have either no stroke brush or a nonzero
// deviceWidth, and both are turned away here if the walk meets them.
void xamlPath::OptiStrokeToFill(xamlStOptimize& walker, xamlStOptimize::iterator& position) {
    if (position.node().type() != xamlNodeType::Path) {
        return;
    }
    auto& path = static_cast<xamlPath&>(position.node());
    if (!path.strokeBrush_ || !path.geometry_ || path.stroke_.deviceWidth != 0) {
        return;
    }
    if (path.stroke_.thickness > 0) {
        StrokeConversion(path, walker, position).run();
    } else {
        // A stroke without width paints nothing. Dropping it also spares draw a Path with two
        // brushes.
        path.dropStroke();
    }
}
