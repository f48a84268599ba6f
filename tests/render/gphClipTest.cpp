/*
 * Tests the clip stack against a simple model of it. Each push adds a random rectangle, mask or
 * path and returns a function telling which pixels that shape covers; the test keeps these
 * functions in a list that grows and shrinks with the stack. After each step, a pixel of the band
 * must be inside the top clip exactly when every function in the list accepts it.
 */
#include "render/gphClip.h"

#include <gtest/gtest.h>

#include <functional>

#include "geometry/xamlPathGen.h"
#include "testPixels.h"

namespace {

using Region = std::function<bool(int32_t x, int32_t y)>;

void addBox(xamlPathGen& figures, const cmnRect_t& box) {
    const cmnRectF_t r = cmnRectF_t::from(box);
    const size_t first = figures.points.size();
    figures.points.insert(figures.points.end(),
                          {{r.left, r.top}, {r.right, r.top}, {r.right, r.bottom}, {r.left, r.bottom}});
    figures.adoptPolyline(first, 0, xamlGeomFigure_t::kFilled);
}

Region pushRandom(testRandom& random, gphClip::Stack& stack, xamlScanner& scanner, const gphBitmap& target) {
    const cmnRect_t a = random.rect(), b = random.rect();
    const int32_t kind = random.between(0, 3);
    if (kind == 0) {
        stack.pushRect(a);
        return [a](int32_t x, int32_t y) { return testInside(a, x, y); };
    }
    if (kind == 1) {
        const std::shared_ptr mask = random.mask(a);
        stack.pushMask(*mask);
        // Capturing the pointer keeps the mask alive for as long as its region is listed.
        return [a, mask](int32_t x, int32_t y) { return testInside(a, x, y) && testPixel(*mask, 0, x, y); };
    }
    const bool rectangle = kind == 2;
    xamlPathGen figures;
    addBox(figures, a);
    // A rectangle gets an empty second box, which adds no area to the path.
    addBox(figures, rectangle ? cmnRect_t{} : b);
    // Goes in as the whole target and must come back equal to the rectangle of the new top clip.
    cmnRect_t rect = target.bounds();
    stack.push({figures.view(), xamlFillRule::EvenOdd, cmnRectF_t::from(rectangle ? a : a.united(b)), rectangle},
               scanner, target, rect);
    EXPECT_EQ(rect, stack.top().rect);
    // The mask is dereferenced only for a path of two boxes with something left to show.
    if (!rectangle && !rect.isEmpty()) {
        EXPECT_TRUE(target.isMaskAligned(*stack.top().mask, rect));
    }
    // Under the even-odd rule a pixel in both boxes is outside, hence the inequality instead of an
    // or.
    return [=](int32_t x, int32_t y) { return testInside(a, x, y) != (!rectangle && testInside(b, x, y)); };
}

}  // namespace

TEST(gphClip, PushesAndPopsEqualSetIntersection) {
    const gphFormat_t format = gphFormat_t::init(kGphFormatMask);
    const gphBitmapFeral band(format, {-45, -5, 145, 13}, false);
    gphClip::Stack stack(format);
    // This base clip has no entry in regions, so the pops below must leave it in place.
    stack.pushRect(band.bounds());
    xamlScanner scanner;
    testRandom random;
    std::vector<Region> regions;
    for (int step = 0; step < 1500; ++step) {
        // The deeper the stack, the likelier a pop. With no regions a draw of 0 or more never
        // pops, which protects the base clip; with five, a draw of at most 4 always does.
        if (random.between(0, 4) < int32_t(regions.size())) {
            stack.pop();
            regions.pop_back();
        } else {
            regions.push_back(pushRandom(random, stack, scanner, band));
        }
        const gphClip& top = stack.top();
        for (int32_t y = band.bounds().top; y < band.bounds().bottom; ++y) {
            for (int32_t x = band.bounds().left; x < band.bounds().right; ++x) {
                // Without a mask the whole rectangle is visible. With no regions all_of is true,
                // matching the base clip.
                ASSERT_EQ(testInside(top.rect, x, y) && (!top.mask || testPixel(*top.mask, 0, x, y)),
                          std::ranges::all_of(regions, [&](const Region& region) { return region(x, y); }))
                    << "step " << step << " at " << x << ", " << y;
            }
        }
    }
}
