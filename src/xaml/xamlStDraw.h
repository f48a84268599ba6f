#pragma once

#include "common/cmnWorkMeter.h"
#include "render/color/gphColorMgr.h"
#include "render/gphClip.h"
#include "xaml/xamlDevice.h"
#include "xaml/xamlSt.h"
#include "xaml/xamlVisual.h"

// The state of drawing one side, or one visual of a brush into a bitmap of its own. It allocates nothing until it is
// used. The colour manager must have been set up for the page.
class xamlStDraw : public xamlSt, public gphMemUser {
public:
    // For a brush's visual, pass the outer state's depth plus one, then push a rectangle and set the band origin.
    explicit xamlStDraw(const xamlDevice_t& device, uint32_t depth = 0)
        : gphMemUser(device.colorMgr.memMgr()),
          device(device),
          clips(formats().mask),

          depth(depth) {}

    gphColorMgr& colorMgr() const { return device.colorMgr; }
    gphOut& out() const { return device.colorMgr.out(); }
    const gphPageFormats_t& formats() const { return device.colorMgr.formats(); }

    // Draws a node within `area`. The deeper it lies in groups, brushes and clips, the smaller are the strips in which
    // that is done, so that the bitmaps of all the levels together stay within a fixed size.
    void draw(xamlVisual& node, const cmnRect_t& area, gphBitmap* coverage, gphBitmap& target);

    // Where pixel (x, y) of `target` lies on the page: the origin to give a texture that is painted from there on.
    pixPoint_t textureOrigin(const gphBitmap& target, int32_t x, int32_t y) const;

    // Whether what `node` paints is taken out of the coverage instead of being added: inside an opacity group, backdrop
    // that is painted over a member shows through from the band.
    bool removesCoverage(const xamlVisual& node) const { return inGroup && !node.isAnchored(); }
    // Enters the pixels of `painted` within `rect` in `coverage`, if there is one, by that rule.
    void recordCoverage(const xamlVisual& node, gphBitmap* coverage, const gphBitmap& painted, const cmnRect_t& rect);

    // Paints a node's brush through its shape within `area`, under the clip and the node's opacity, and records the
    // coverage. `shape` is a 1-bit mask, which loses what is not painted.
    void paintMask(const xamlVisual& node, xamlBrush& brush, const cmnRect_t& area, gphBitmap& shape,
                   gphBitmap* coverage, gphBitmap& target, gphHints& hints);

    // For a scope, one more opacity group or brush around what is drawn, which may hold bitmaps of its area.
    class Layer {
    public:
        Layer(xamlStDraw& state, const cmnRect_t& area);
        ~Layer() { state_.nesting_ -= kMasksPerLayer; }
        Layer(const Layer&) = delete;
        Layer& operator=(const Layer&) = delete;

    private:
        xamlStDraw& state_;
    };

    // For a brush that draws a visual in this state: one level deeper and outside any opacity group, for a scope.
    class Nested {
    public:
        explicit Nested(xamlStDraw& state) : state_(state), inGroup_(std::exchange(state.inGroup, false)) {
            ++state.depth;
        }
        ~Nested() {
            --state_.depth;
            state_.inGroup = inGroup_;
        }
        Nested(const Nested&) = delete;
        Nested& operator=(const Nested&) = delete;

    private:
        xamlStDraw& state_;
        bool inGroup_;
    };

    // Keeps a node's clip, if it has one, on the stack for a scope, and narrows `area` to what the stack lets through.
    class Clip {
    public:
        Clip(xamlStDraw& state, const xamlVisual& node, const gphBitmap& target, cmnRect_t& area);
        ~Clip() {
            if (pushed_) {
                state_.clips.pop();
            }
            state_.nesting_ -= masked_;
        }
        Clip(const Clip&) = delete;
        Clip& operator=(const Clip&) = delete;

    private:
        xamlStDraw& state_;
        bool pushed_;
        bool masked_ = false;
    };

    const xamlDevice_t device;
    gphClip::Stack clips;
    xamlScanner scanner;
    uint32_t depth;           // of brushes; drawn content is deleted only at 0
    bool inGroup = false;     // the members and the backdrop of an opacity group are being drawn
    cmnRectF_t remaining;     // the part of the side below the band
    pixPoint_t bandOrigin{};  // where the origin of the bitmap being drawn into lies on the page

private:
    static constexpr uint32_t kMasksPerLayer = 8;

    uint64_t largestStrip() const;

    uint32_t nesting_ = 0;  // in clip masks
};

// A coverage mask on loan from the draw state for a scope, with undefined content. Brushes draw visuals in their turn,
// so several can be out at once.
class xamlScratchMask {
public:
    xamlScratchMask(xamlStDraw& state, const cmnRect_t& rect) : pool_(state.scratch<Pool>()), index_(pool_.inUse) {
        if (index_ == pool_.masks.size()) {
            pool_.masks.push_back(std::make_unique<gphBitmapFeral>(state.formats().mask, rect));
        } else {
            pool_.masks[index_]->reshape(rect);
        }
        ++pool_.inUse;
    }
    ~xamlScratchMask() { --pool_.inUse; }
    xamlScratchMask(const xamlScratchMask&) = delete;
    xamlScratchMask& operator=(const xamlScratchMask&) = delete;

    gphBitmap& operator*() const { return *pool_.masks[index_]; }
    gphBitmap* operator->() const { return &**this; }

private:
    struct Pool {
        std::vector<std::unique_ptr<gphBitmapFeral>> masks;
        size_t inUse = 0;
    };

    Pool& pool_;
    size_t index_;
};

// The opacity mask of a node, drawn through `coverage` over that bitmap's rectangle and pinned for a scope.
class xamlOpacityMask {
public:
    xamlOpacityMask(const xamlVisual& node, const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage);

    // Null when the node has none.
    const gphBitmap* bitmap() const { return bitmap_.get(); }

private:
    std::unique_ptr<gphBitmapManaged> bitmap_;
};

// `price`, unless the pixels have 16 bits a sample, for which the kernels are far slower.
cmnPrice xamlPriceIn(const gphBitmap& bitmap, cmnPrice price);
// Pays for painting through a mask, of which the empty words cost little.
void xamlSpendThrough(cmnPrice price, const gphBitmap& mask, const cmnRect_t& area);

// The VNO_HINT_INFO_ bits for content with these render flags.
gphHints xamlInfoHints(xamlRenderFlags flags);
// Those, and the VNO_HINT_TYPE_ bits of every kind of object in it.
gphHints xamlContentHints(xamlRenderFlags flags);
