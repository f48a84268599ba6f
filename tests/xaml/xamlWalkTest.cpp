/*
 * Checks the order in which xamlStOptimize visits a page and what its handlers may do to the tree
 * on the way, along with flattening, culling, marks and anchors. The fixture parses a small tree
 * whose nodes carry a number as their opacity. walk() runs the given handlers over it, and the
 * trace handler appends each visit to a string in the walker's scratch storage. Changes stay in
 * the tree, so a second walk with trace alone shows what an earlier one left behind.
 */
#include <gmock/gmock.h>

#include "support/page/testPage.h"
#include "xaml/xamlFactory.h"

namespace {

// Nodes are told apart by their opacity in hundredths; the trace also shows how far each is shifted.
void trace(xamlStOptimize& walker, xamlStOptimize::iterator& position) {
    walker.scratch<std::string>() +=
        cmnFormat("%d@%g ", cmnRound(position.node().opacity() * 100), position.matrix().dx);
}

// Rounding is needed because an opacity such as 0.01 has no exact float value, so its product with
// 100 may miss the whole number.
bool isNumber(xamlStOptimize::iterator& position, int number) {
    return cmnRound(position.node().opacity() * 100) == number;
}

// A brush with a visual, as far as the walks need one.
class Pattern final : public xamlBrush {
public:
    explicit Pattern(xamlVisualPtr content) : xamlBrush(xamlNodeType::VisualBrush), visual(std::move(content)) {}

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<Pattern>(*this); }
    // Hands the visual to whoever asks by role, which is how a walk gets into the brush and can
    // put another root in its place.
    xamlSlot* slot(xamlRole role) override { return role == xamlRole::Visual ? &visual : nullptr; }
    // The large shift makes content of the brush easy to spot in a trace: under the first Canvas
    // it becomes 2 * 1000 + 10 = 2010.
    cmnMatrix_t viewTransform() const override { return {1, 0, 0, 1, 1000, 0}; }
    void write(xamlStWrite&) override {}
    void draw(const cmnRect_t&, xamlStDraw&, gphBitmap&, const gphBitmap*, float, gphBitmap&, gphHints&) override {}

    xamlRef<xamlVisual> visual;
};

struct xamlWalk : testing::Test {
    // Each call has a fresh walker and so a fresh trace, but the same root. Handlers meet a node
    // in the order in which they are listed.
    std::string walk(std::initializer_list<xamlOptiHandler> handlers) {
        xamlStOptimize walker({page.colorMgr(), page.config, page.progress});
        for (const xamlOptiHandler handler : handlers) {
            walker.addHandler(handler);
        }
        walker.walk(*root);
        return walker.scratch<std::string>();
    }

    testPage page;
    std::unique_ptr<xamlFixedPage> root = page.parse(R"(
        <Canvas Opacity="0.03" RenderTransform="2,0,0,2,10,0">
            <Path Opacity="0.01" RenderTransform="1,0,0,1,1,0" Fill="#000000" Data="M0,0 H1 V1 Z"/>
            <Path Opacity="0.02" Fill="#000000" Data="M0,0 H1 V1 Z"/>
        </Canvas>
        <Path Opacity="0.04" Fill="#000000" Data="M0,0 H1 V1 Z"/>)");
};

}  // namespace

// The first Path is shifted by 1 inside a Canvas that doubles and adds 10, so it is met at 2 * 1 +
// 10 = 12. The Canvas follows its children, and the page, with opacity 1, comes last as 100.
TEST_F(xamlWalk, VisitsChildrenFirstUnderTheirTransforms) { EXPECT_EQ(walk({trace}), "1@12 2@10 3@10 4@0 100@0 "); }

TEST_F(xamlWalk, NodeAfterARemovedOneMeetsEveryHandler) {
    const auto removeFirst = [](xamlStOptimize&, xamlStOptimize::iterator& position) {
        if (isNumber(position, 1)) {
            position.remove();
        }
    };
    // Node 1 is traced once, as it is gone before the third handler. Node 2 must start again at
    // the first handler and so appears twice; going on from the handler that removed its
    // predecessor would skip one.
    EXPECT_EQ(walk({trace, removeFirst, trace}), "1@12 2@10 2@10 3@10 3@10 4@0 4@0 100@0 100@0 ");
}

TEST_F(xamlWalk, FollowsATransformThatMovesToAWrapper) {
    const auto wrapFirst = [](xamlStOptimize&, xamlStOptimize::iterator& position) {
        // The wrapper takes over the opacity and then counts as number 1 too, so the type check
        // keeps it from being wrapped in its turn.
        if (isNumber(position, 1) && position.node().type() == xamlNodeType::Path) {
            xamlCanvas& wrapper = position.wrapInCanvas();
            wrapper.takeEffects(position.node());
            wrapper.append(xamlFactory::newCanvas(nullptr, nullptr, 0.09f));
        }
    };
    // The new node 9 sits inside the wrapper and is met at 12, so the walk has to pick up the
    // transform the wrapper took from the Path.
    EXPECT_EQ(walk({trace, wrapFirst}), "1@12 9@12 1@12 2@10 3@10 4@0 100@0 ");
}

TEST_F(xamlWalk, EntersVisualsAndMayReplaceTheirRoots) {
    root->firstChild()->setOpacityMask(std::make_unique<Pattern>(xamlFactory::newCanvas(nullptr, nullptr, 0.07f)));
    const auto replaceInMask = [](xamlStOptimize& walker, xamlStOptimize::iterator& position) {
        if (walker.insideOpacityMask()) {
            position.replace(xamlFactory::newCanvas(nullptr, nullptr, 0.08f));
        }
    };
    // The mask is walked after the node that owns it. The replacement goes on to the next handler,
    // so trace sees 8 and not 7.
    EXPECT_EQ(walk({replaceInMask, trace}), "1@12 2@10 3@10 8@2010 4@0 100@0 ");
    // Shows that the replacement was stored in the brush and not just in the walk.
    EXPECT_EQ(walk({trace}), "1@12 2@10 3@10 8@2010 4@0 100@0 ");
}

TEST_F(xamlWalk, InvisibleContent) {
    const auto emptied = [] {
        auto canvas = xamlFactory::newCanvas(nullptr, nullptr, 0.07f);
        canvas->append(xamlFactory::newCanvas());
        return std::make_unique<Pattern>(std::move(canvas));
    };
    xamlVisual& group = *root->firstChild();
    // The determinant is 1 * 4 - 2 * 2 = 0, so the Path is squashed to a line and covers no area.
    group.firstChild()->setTransform(xamlFactory::newMatrix({1, 2, 2, 4, 0, 0}));
    // A mask that paints nothing hides its node; a visual that becomes empty stays with its brush.
    group.lastChild()->setOpacityMask(std::make_unique<Pattern>(xamlFactory::newCanvas()));
    root->lastChild()->setOpacityMask(emptied());
    walk({xamlStOptimize::OptiRemoveInvisible});
    // Both children of the first Canvas go, and the emptied Canvas with them. Node 4 stays, and so
    // does canvas 7 in its mask, although its only child was removed.
    EXPECT_EQ(walk({trace}), "4@0 7@1000 100@0 ");
}

TEST_F(xamlWalk, MarksOfATreeAndOfAGroup) {
    xamlVisual* const members[] = {root->firstChild()->lastChild(), root->lastChild()};
    for (xamlVisual* marked : {root->firstChild(), members[0], members[1]}) {
        marked->setFlagged();
    }
    // Clears the Canvas and what is below it; the mark on its sibling must survive.
    root->firstChild()->clearFlaggedTree();
    EXPECT_FALSE(root->firstChild()->isFlagged() || members[0]->isFlagged());
    EXPECT_TRUE(members[1]->isFlagged());

    auto group = xamlFactory::newAnchor(members);
    EXPECT_THAT(group->members(), testing::ElementsAreArray(members));
    members[0]->unanchor();
    EXPECT_FALSE(members[0]->isAnchored());
    EXPECT_TRUE(members[1]->isAnchored());
    // The tree owns the nodes and the anchor only ties them together, so its end has to release
    // the member that is still anchored.
    group.reset();
    EXPECT_FALSE(members[1]->isAnchored());
}

TEST_F(xamlWalk, OnlyIdleCanvasesAreFlattened) {
    root = page.parse(R"(<Canvas><Path Opacity="0.01"/><Canvas><Path Opacity="0.02"/></Canvas><Canvas Opacity="0.5"/>
                         </Canvas><Canvas Clip="M0,0 H1 V1 Z"><Path Opacity="0.03"/></Canvas>)");
    walk({xamlCanvas::OptiFlatten});
    // The two plain canvases dissolve into the page, and the empty one goes in spite of its
    // opacity, or 50 would appear. The canvas with a clip stays as the first 100; the second is
    // the page.
    EXPECT_EQ(walk({trace}), "1@0 2@0 3@0 100@0 100@0 ");
}

TEST_F(xamlWalk, CullingReachesIntoCanvases) {
    root = page.parse(R"(<Canvas Opacity="0.03"><Path Opacity="0.01" Fill="#000000" Data="M0,0 H8 V8 Z"/>
                                                <Path Opacity="0.02" Fill="#000000" Data="M30,0 H38 V8 Z"/></Canvas>
                         <Path Opacity="0.04" Fill="#000000" Data="M0,30 H8 V38 Z"/>)");
    root->bounds({}, {0, 0, 64, 64});
    root->cull({0, 0, 20, 20});
    // Node 2 starts at x 30 and node 4 at y 30, both outside the 20 by 20 area. Node 3 stays for
    // the child it still has.
    EXPECT_EQ(walk({trace}), "1@0 3@0 100@0 ");
}
