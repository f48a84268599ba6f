/*
 * Draws small pages and checks the pixels, the bands handed to the output, and the node tree after
 * optimizing. Markup is parsed into a tree, optimize puts transparent objects and what lies under
 * them into groups, and draw delivers the page in bands, which the fixture's output records. Scene
 * makes random markup together with a picture computed independently, while the other tests use a
 * few shapes with known results.
 */
#include <gmock/gmock.h>

#include <array>
#include <random>

#include "support/page/testPage.h"
#include "xaml/xamlAnchor.h"
#include "xaml/xamlIterator.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Right and bottom are exclusive: {0, 0, 10, 10} covers pixels 0 to 9, so boxes that share an edge
// do not share a pixel.
std::string outline(const cmnRect_t& r) {
    return cmnFormat("M%d,%d H%d V%d H%d Z", r.left, r.top, r.right, r.bottom, r.left);
}

std::string box(const cmnRect_t& rect, uint32_t argb, const std::string& more = "") {
    return cmnFormat(R"(<Path Fill="#%08X" Data="%s" %s/>)", argb, outline(rect), more);
}

// A random page of rectangles in nested Canvases, with its picture worked out directly by source-over.
class Scene {
public:
    static constexpr int kSize = 64;

    // Markup and picture grow together from one random sequence, so a seed fixes both. The paper
    // is opaque and stays so under source-over, which is why its alpha can be left out of the
    // picture.
    Scene(uint32_t seed, int objects, int largest) : random_(seed), largest_(largest) {
        Layer paper(kSize * kSize, {1, 1, 1, 1});
        addChildren(paper, {0, 0, kSize, kSize}, objects, 0);
        for (size_t i = 0; i < paper.size(); ++i) {
            const auto channel = [&](int c) { return uint32_t(cmnRound(paper[i][c] * 255)); };
            picture.pixels[i] = channel(0) << 16 | channel(1) << 8 | channel(2);
        }
    }

    std::string markup;
    testPicture picture{kSize, kSize};

private:
    using Pixel = std::array<double, 4>;  // premultiplied, alpha last
    using Layer = std::vector<Pixel>;

    // Opacity scales the colour as well as the alpha of the upper pixel, as premultiplied values
    // require. Opaque red at 0.5 over white gives 0.5 + 0.5 = 1 for red and 0 + 0.5 = 0.5 for
    // green.
    static void over(Pixel& below, const Pixel& above, double opacity) {
        for (int c = 0; c < 4; ++c) {
            below[c] = above[c] * opacity + below[c] * (1 - above[3] * opacity);
        }
    }

    int below(int limit) { return int(random_() % uint32_t(limit)); }

    // Corners run from -4 to 59, so a box may hang over the page edge. The braces fix the order of
    // the two random calls, which keeps the scene of a seed reproducible.
    cmnRect_t anyRect(int largest) {
        const int x = below(kSize) - 4, y = below(kSize) - 4;
        return {x, y, x + 1 + below(largest), y + 1 + below(largest)};
    }

    // Canvases open only at depths 0 to 2, which ends the mutual recursion with addCanvas.
    void addChildren(Layer& layer, const cmnRect_t& clip, int count, int depth) {
        while (count-- > 0) {
            if (depth < 3 && below(6) == 0) {
                addCanvas(layer, clip, depth);
            } else {
                addBox(layer, clip);
            }
        }
    }

    void addBox(Layer& layer, const cmnRect_t& clip) {
        const cmnRect_t rect = anyRect(largest_);
        const uint32_t rgb = random_() & 0xFFFFFF, alpha = below(3) ? 255 : 40 + below(180);
        const double opacity = below(8) ? 1 : 0.6;
        markup += box(rect, alpha << 24 | rgb, cmnFormat(R"(Opacity="%g")", opacity));
        const Pixel color{(rgb >> 16) / 255.0, (rgb >> 8 & 255) / 255.0, (rgb & 255) / 255.0, 1};
        // The clip starts as the page and can only shrink on the way down, so the intersection
        // also keeps the layer index in range.
        const cmnRect_t seen = rect.intersected(clip);
        for (int y = seen.top; y < seen.bottom; ++y) {
            for (int x = seen.left; x < seen.right; ++x) {
                over(layer[y * kSize + x], color, opacity * alpha / 255);
            }
        }
    }

    // Children are painted onto a transparent layer, which is then laid down once with the canvas
    // opacity, so that this opacity does not make overlapping children show through each other.
    // Where the clip cuts them off, the layer stays zero and leaves the pixel below unchanged.
    void addCanvas(Layer& layer, const cmnRect_t& outerClip, int depth) {
        const cmnRect_t clip = below(2) ? anyRect(kSize) : cmnRect_t{1, 1, kSize - 1, kSize - 1};
        const double opacity = below(3) ? 1 : 0.7;
        markup += cmnFormat(R"(<Canvas Clip="%s" Opacity="%g">)", outline(clip), opacity);
        Layer group(layer.size(), Pixel{});
        addChildren(group, clip.intersected(outerClip), 1 + below(depth == 0 ? 24 : 4), depth + 1);
        markup += "</Canvas>";
        for (size_t i = 0; i < layer.size(); ++i) {
            over(layer[i], group[i], opacity);
        }
    }

    std::mt19937 random_;
    int largest_;
};

size_t countOf(xamlVisual& root, xamlNodeType type) {
    size_t count = 0;
    for (xamlNode::iterator position(root); position.current(); position.next()) {
        count += position.current()->type() == type;
    }
    return count;
}

std::vector<cmnRect_t> bandRects(const testPage& page) {
    std::vector<cmnRect_t> rects;
    for (const testPageOut::Band& band : page.out.bands) {
        rects.push_back(band.rect);
    }
    return rects;
}

}  // namespace

TEST(xamlTransparency, MatchesDirectSourceOverAtAnyBandHeight) {
    for (uint32_t seed = 0; seed < 120; ++seed) {
        SCOPED_TRACE(seed);
        const Scene scene(seed, 4 + int(seed % 40), seed % 3 ? 10 : 40);
        testPage page;
        page.config.collectInsetsSet(seed % 2);
        const testPicture whole = page.draw(scene.markup);
        ASSERT_EQ(whole.differences(scene.picture, 3), 0u) << whole << scene.picture;
        // Bands of 3 rows, for example, leave a last one of a single row on a page of 64. The
        // result must still equal the whole page exactly, so rounding may not depend on where a
        // band begins.
        ASSERT_EQ(page.draw(scene.markup, {.bandHeight = 1 + seed % 9}), whole);
        const uint32_t thrifty = VNO_CAPS_BAND_SKIP | VNO_CAPS_TRIM_BAND_TO_CONTENT | VNO_CAPS_HETERO_BANDING;
        ASSERT_EQ(page.draw(scene.markup, {.bandHeight = 3, .caps = thrifty}), whole);
        EXPECT_EQ(page.memMgr().used(), 0u);
    }
}

TEST(xamlTransparency, GroupsFollowOverlap) {
    const std::string backdrop = box({0, 0, 60, 60}, 0xFF00FF00), inset = box({2, 2, 4, 4}, 0xFF0000FF);
    const std::string first = box({0, 0, 10, 10}, 0x80FF0000);
    // A group takes a copy of the opaque box beneath it. Boxes that share pixel 9,9 form one
    // group, so 3 paths become 4; boxes that only touch at x = 10 form two, so 3 become 5. In the
    // third case the last box bridges the first two and joins them. With collectInsets, a box
    // wholly inside the group is moved instead of copied, which leaves 2 paths, not 3.
    const struct {
        std::string markup;
        bool collectInsets;
        size_t groups, paths;
    } cases[] = {
        {backdrop + first + box({9, 9, 20, 20}, 0x80FF0000), false, 1, 4},
        {backdrop + first + box({10, 0, 20, 10}, 0x80FF0000), false, 2, 5},
        {first + box({15, 0, 25, 10}, 0x80FF0000) + box({8, 0, 18, 10}, 0x80FF0000), false, 1, 3},
        {inset + first, false, 1, 3},
        {inset + first, true, 1, 2},
        {first + backdrop, true, 1, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.markup);
        testPage page;
        page.config.collectInsetsSet(c.collectInsets);
        const auto root = page.parse(c.markup);
        page.optimize(*root);
        EXPECT_EQ(countOf(*root, xamlNodeType::Anchor), c.groups);
        EXPECT_EQ(countOf(*root, xamlNodeType::Path), c.paths);
        EXPECT_THAT(page.write(*xamlClone(*root)), HasSubstr("Opacity Anchor Begin"));
    }
}

TEST(xamlTransparency, BackdropIsNotCopiedWithoutBound) {
    std::string markup;
    for (int i = 0; i < 1000; ++i) {
        markup += box({0, 0, 64, 64}, 0xFF0000FF);
    }
    // Dots at even coordinates never touch, so they could form 1024 groups, and a copy of the 1000
    // boxes in each would make about a million paths.
    for (int i = 0; i < 1024; ++i) {
        markup += box(cmnRect_t{0, 0, 1, 1}.translated(i % 32 * 2, i / 32 * 2), 0x80FF0000);
    }
    testPage page;
    const auto root = page.parse(markup);
    page.optimize(*root);
    EXPECT_LT(countOf(*root, xamlNodeType::Path), 100'000u);
    const testPicture picture = page.draw(markup);
    EXPECT_EQ(picture.count(0x80007F), 1024u);
    EXPECT_EQ(picture.count(0x0000FF), 3072u);
}

TEST(xamlTransparency, SolidMaskBecomesOpacity) {
    testPage page;
    const testPicture picture = page.draw(R"(<Path Fill="sc#0.5,0,0,0" Opacity="0.5" Data="M0,0 H8 V8 H0 Z">
        <Path.OpacityMask><SolidColorBrush Color="#80FFFFFF"/></Path.OpacityMask></Path>)");
    // The alphas multiply: 0.5 * 0.5 * 128 / 255 is about 0.125, and black of that strength on
    // white gives 255 - 32 = 223, or 0xDF.
    EXPECT_LE(testColorDistance(picture.at(1, 1), 0xDFDFDF), 1);
}

TEST(xamlBands, AreSkippedAndTrimmedAsTheOutputAllows) {
    const std::string markup = box({4, 2, 9, 5}, 0xFF000000) + box({20, 27, 30, 40}, 0xFF000000);
    testPage page;
    page.draw(markup, {.bandHeight = 10});
    EXPECT_EQ(page.out.bands.size(), 4u);
    page.draw(markup, {.bandHeight = 10, .caps = VNO_CAPS_BAND_SKIP | VNO_CAPS_TRIM_BAND_TO_CONTENT});
    // Trimming moves the band edges off the multiples of 10: the second box is cut at row 32, into
    // parts of 5 and 8 rows.
    EXPECT_THAT(bandRects(page),
                ElementsAre(cmnRect_t{4, 2, 9, 5}, cmnRect_t{20, 27, 30, 32}, cmnRect_t{20, 32, 30, 40}));

    // The box of this one meets the middle band, its paint does not.
    page.draw(R"(<Path Fill="#000000" Data="M0,0 H9 V5 H0 Z M0,25 H9 V30 H0 Z"/>)",
              {.bandHeight = 10, .caps = VNO_CAPS_BAND_SKIP});
    EXPECT_EQ(page.out.bands.size(), 2u);
}

TEST(xamlBands, TakeTheFormatThatTheirContentNeeds) {
    // Enough objects for the page to index them.
    std::string markup = box({0, 10, 9, 20}, 0xFF808080) + box({0, 20, 9, 30}, 0xFFFF0000);
    // The black columns hide the grey and red boxes completely, yet the hidden colours still
    // decide the format of their bands.
    for (int x = 0; x < 40; ++x) {
        markup += box({x, 0, x + 1, 40}, 0xFF000000);
    }
    const auto formats = [&](uint32_t caps) {
        testPage page;
        page.draw(markup, {.bandHeight = 10, .caps = caps});
        std::string result;
        for (const testPageOut::Band& band : page.out.bands) {
            result += band.inColorFormat ? 'C' : '-';
        }
        return result;
    };
    const uint32_t perBand = VNO_CAPS_HETERO_BANDING | VNO_CAPS_BAND_SKIP;
    EXPECT_EQ(formats(VNO_CAPS_OPT_GRAY), "CCCC");
    EXPECT_EQ(formats(perBand), "CCCC");
    // Only the first and last bands are purely black. The grey one needs colour when black and
    // white is the alternative, but not when grey is, as the next case shows.
    EXPECT_EQ(formats(perBand | VNO_CAPS_OPT_BW), "-CC-");
    EXPECT_EQ(formats(perBand | VNO_CAPS_OPT_GRAY), "--C-");
    // Without extents, all that is still to come counts.
    EXPECT_EQ(formats(VNO_CAPS_HETERO_BANDING | VNO_CAPS_OPT_GRAY), "CCC-");
}

TEST(xamlBands, ContentGoesAsItIsLeftBehind) {
    std::string rows;
    for (int y = 0; y < 60; ++y) {
        rows += box({0, y, 9, y + 1}, 0xFF000000);
    }
    testPage page;
    const auto root = page.parse(R"(<Canvas Clip="M0,0 H64 V64 H0 Z">)" + rows + "</Canvas>");
    std::vector<size_t> left;
    page.out.onBand = [&] {
        // Drawing takes nodes out of the tree it is given: by the time a band of 20 rows is
        // delivered, its 20 paths are gone.
        left.push_back(countOf(*root, xamlNodeType::Path));
        return true;
    };
    page.draw(*root, {.bandHeight = 20});
    EXPECT_THAT(left, ElementsAre(40, 20, 0));
}

TEST(xamlBands, StopAtAFailureOrACancel) {
    const auto failure = [](bool cancel) -> std::string {
        testPage page;
        page.out.onBand = [&] {
            // Cancel is set in both runs, so returning false shows that a failure of the output
            // wins over a pending cancel. In either case no second band may follow.
            page.progress.cancel();
            return cancel;
        };
        try {
            page.draw(box({0, 0, 9, 40}, 0x80000000), {.bandHeight = 10});
        } catch (const cmnException& exception) {
            EXPECT_EQ(page.out.bands.size(), 1u);
            return exception.what();
        }
        return {};
    };
    EXPECT_EQ(failure(true), "xamlNode::draw: Cancel detected");
    EXPECT_EQ(failure(false), "xamlNode::draw: Out module failed on band delivery; err: 6");
}

TEST(xamlBands, ExtremeTransformsEndInAPage) {
    for (const char* matrix : {"1e39,0,0,1e39,0,0", "1e39,1e39,-1e39,1e39,-1e39,0", "1e-30,0,0,1e-30,5,5",
                               "0,0,0,0,0,0", "1,0,0,1,3e9,-3e9", "1e9,0,0,1e-9,-1e9,3"}) {
        SCOPED_TRACE(matrix);
        const std::string open =
            cmnFormat(R"(<Canvas RenderTransform="%s" Opacity="0.5" Clip="M-9,0 L9,-9 9,99 Z">)", matrix);
        const std::string content = box({-5, -5, 5, 5}, 0x80FF0000);
        testPage page;
        // The canvases are nested, so the matrices also multiply, and 1e39 alone is beyond the
        // largest float. Whatever becomes of the red boxes, the 4 by 4 black box after them must
        // keep its 16 pixels.
        const testPicture picture =
            page.draw(open + content + open + content + "</Canvas></Canvas>" + box({60, 60, 64, 64}, 0xFF000000),
                      {.bandHeight = 16});
        EXPECT_EQ(picture.count(0), 16u);
    }
}
