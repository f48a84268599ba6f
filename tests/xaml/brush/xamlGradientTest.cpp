/*
 * Draws gradient brushes on a small page and compares the pixels with the gradient formula, or
 * with a second drawing that must come out the same. brush() and path() put the markup together,
 * testPage parses and draws it, and expectGradient() checks the picture. Some tests go below the
 * markup and build a xamlGradientRamp to look at its stops and bands. Cost is checked too, by
 * differences of cmnWorkMeter::Total() around a drawing or by a work limit. Unless a test sets
 * dpi, one unit is one pixel.
 */
#include <gmock/gmock.h>

#include <functional>

#include "common/cmnWorkMeter.h"
#include "support/basic/testRepeated.h"
#include "support/page/testPage.h"
#include "xaml/brush/xamlGradientBands.h"
#include "xaml/path/xamlPath.h"

using testing::HasSubstr;

namespace {

constexpr const char* kBlackToWhite =
    R"(<GradientStop Offset="0" Color="#000000"/><GradientStop Offset="1" Color="#FFFFFF"/>)";
// Blue rises as red falls, so the blue byte divided by 255 is the gradient parameter itself, and
// green stays 0, which tells painted pixels from the white page.
constexpr const char* kRedToBlue =
    R"(<GradientStop Offset="0" Color="#FF0000"/><GradientStop Offset="1" Color="#0000FF"/>)";
// The index is the method number that spread() takes, so the order must match its cases.
constexpr const char* kSpreads[] = {"Pad", "Reflect", "Repeat"};
constexpr const char* kWholePage = R"(Data="M0,0 H64 V64 H0 Z")";

std::string brush(const char* kind, const std::string& attributes, const char* stops = kRedToBlue) {
    const std::string name = std::string(kind) + "GradientBrush";
    return "<" + name + R"( MappingMode="Absolute" )" + attributes + "><" + name + ".GradientStops>" + stops + "</" +
           name + ".GradientStops></" + name + ">";
}

std::string path(const std::string& paint, const std::string& attributes = kWholePage,
                 const std::string& role = "Fill") {
    return "<Path " + attributes + "><Path." + role + ">" + paint + "</Path." + role + "></Path>";
}

// Folds an unbounded parameter into 0 to 1. With t = 1.25, padding gives 1, repeating 0.25 and
// reflecting 0.75, since cos(1.25 pi) equals cos(0.75 pi) and acos returns the angle between 0 and
// pi.
double spread(int method, double t) {
    return method == 0   ? std::clamp(t, 0.0, 1.0)
           : method == 1 ? std::acos(std::cos(t * M_PI)) / M_PI
                         : t - std::floor(t);
}

// Every pixel of a red-to-blue gradient has a colour that the parameter takes within two pixels of it.
void expectGradient(const testPicture& picture, float pixelsPerUnit, const std::function<double(cmnPoint_t)>& blueAt) {
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            double low = 1, high = 0;
            for (int i = 0; i < 49; ++i) {
                // A grid of 7 by 7 samples, half a pixel apart: for x = 10 it runs from 9 to 12,
                // over the pixel and one pixel to either side.
                const cmnPoint_t pixel{float(x) - 1 + float(i % 7) / 2, float(y) - 1 + float(i / 7) / 2};
                const double blue = blueAt(pixel * (1 / pixelsPerUnit));
                low = std::min(low, blue);
                high = std::max(high, blue);
            }
            const uint32_t color = picture.at(x, y);
            // The white page has a green byte of 255 and the ramp has none, so green in a pixel
            // means that the page shows through.
            ASSERT_EQ(color & 0xFF00, 0u) << "unpainted: " << x << "," << y;
            // The samples miss the extremes at a jump or a turn.
            const double slack = 0.02 + (high - low) / 3;
            // Where Repeat jumps, low may be 0.05 and high 0.95; the slack is then 0.32 and any
            // blue passes. In a flat stretch it shrinks to 0.02, about 5 of 255 levels.
            ASSERT_THAT((color & 0xFF) / 255.0, testing::AllOf(testing::Ge(low - slack), testing::Le(high + slack)))
                << x << "," << y;
        }
    }
}

std::string matrixText(const cmnMatrix_t& m) {
    return cmnFormat("%g,%g,%g,%g,%g,%g", m.m11, m.m12, m.m21, m.m22, m.dx, m.dy);
}

// Offsets, and the grey values there, as the ramp has them.
std::string prepared(const std::vector<std::pair<float, uint8_t>>& greys) {
    testPage page;
    page.draw("");
    std::vector<xamlGradientStop_t> stops;
    for (const auto& [offset, grey] : greys) {
        stops.push_back({{nullptr, cmnColor_t::rgb8(grey, grey, grey)}, offset});
    }
    const xamlGradientRamp ramp(stops, xamlSpreadMethod::Pad, xamlInterpolation::SRgbLinear, page.colorMgr());
    std::string text;
    for (const xamlGradientRamp::Stop& stop : ramp.stops()) {
        // The stops are grey, so the first byte stands for the whole colour. An entry ends in a
        // blank, which is why the expected strings do too.
        text += cmnFormat("%g:%u ", stop.offset, stop.color.u8[0]);
    }
    return text;
}

}  // namespace

TEST(Gradient, StopsAreSortedThinnedAndCutToTheUnitRange) {
    // Sorted by offset, with the ends filled in from the nearest stop: grey 10 at 0 and grey 20 at
    // 1.
    EXPECT_EQ(prepared({{0.5f, 20}, {0.2f, 10}}), "0:10 0.2:10 0.5:20 1:20 ");
    // Stops outside the range give way to the colours where the ramp crosses 0 and 1, a third and
    // two thirds of the way from 0 to 100.
    EXPECT_EQ(prepared({{-1, 0}, {2, 100}}), "0:33 1:66 ");
    // Of the three stops at 0.5 the first and the last in the given order remain, as the colours
    // on either side of the jump; grey 2 has no width to show in. Sorting must therefore keep the
    // order of equal offsets.
    EXPECT_EQ(prepared({{0.5f, 1}, {1, 9}, {0.5f, 2}, {0.5f, 3}, {0, 8}}), "0:8 0.5:1 0.5:3 1:9 ");
    EXPECT_EQ(prepared({{0, 1}, {0, 2}}), "0:1 0:2 1:2 ");
    std::vector<std::pair<float, uint8_t>> many{{1, 99}};
    for (uint8_t grey = 1; grey <= 20; ++grey) {
        // Two groups of equal offsets, interleaved, make 41 stops in all, enough to bring out a
        // sort that doesn't keep equal elements in order.
        many.insert(many.end(), {{0.5f, grey}, {0, uint8_t(100 + grey)}});
    }
    EXPECT_EQ(prepared(many), "0:101 0:120 0.5:1 0.5:20 1:99 ");
    // With the whole ramp before 0, its last colour fills the range; with the whole ramp after 1,
    // as on the next line, its first.
    EXPECT_EQ(prepared({{-2, 1}, {-1, 2}}), "0:2 1:2 ");
    EXPECT_EQ(prepared({{3, 1}, {2, 2}}), "0:2 1:2 ");
    // The distance between these offsets is beyond the range of a float, so the colour must be
    // found without overflow. Seen from so far, 0 and 1 both lie in the middle, at grey 100.
    EXPECT_EQ(prepared({{-FLT_MAX, 0}, {FLT_MAX, 200}}), "0:100 1:100 ");
}

TEST(Gradient, HasNoMoreBandsThanThePageHasLevels) {
    using enum xamlInterpolation;
    const cmnColor_t black = cmnColor_t::rgb8(0, 0, 0), white = cmnColor_t::rgb8(255, 255, 255);
    // Eight-bit levels allow 256 bands from black to white or from opaque to clear, equal ends
    // need just one, and bands no narrower than 0.25 leave room for 1 / 0.25 = 4.
    const struct {
        cmnColor_t from, to;
        xamlInterpolation mode;
        double narrowest;
        size_t bands;
    } cases[] = {
        {black, white, SRgbLinear, 1e-5, 256},  {black, cmnColor_t::rgb8(0, 0, 0, 0), SRgbLinear, 1e-5, 256},
        {black, white, ScRgbLinear, 1e-5, 256}, {black, black, ScRgbLinear, 1e-5, 1},
        {black, white, SRgbLinear, 0.25, 4},
    };
    testPage page;
    page.draw(path(brush("Linear", R"(StartPoint="0,0" EndPoint="64,0")")));
    for (const auto& row : cases) {
        const xamlGradientStop_t stops[] = {{{nullptr, row.from}, 0}, {{nullptr, row.to}, 1}};
        const xamlGradientRamp ramp(stops, xamlSpreadMethod::Pad, row.mode, page.colorMgr());
        EXPECT_EQ(ramp.bands(row.narrowest).size(), row.bands) << &row - cases;
    }
}

// Far off the page, every stop of many would begin a full range of bands.
TEST(Gradient, ManyStopsAreRefusedOnlyWhenStretchedFarBeyondThePage) {
    std::string stops;
    for (int i = 0; i < 1100; ++i) {
        // Black and white in turn make 1099 full ramps side by side, about 17 to the pixel when
        // the axis is 64 units long.
        stops += cmnFormat(R"(<GradientStop Offset="%g" Color="%s"/>)", i / 1099.0, i % 2 ? "#FFFFFF" : "#000000");
    }
    const auto gradient = [&](const char* end) {
        return path(brush("Linear", cmnFormat(R"(StartPoint="0,0" EndPoint="%s,0")", end), stops.c_str()));
    };
    testPage page;
    EXPECT_EQ(page.draw(gradient("64")).inked(), 64u * 64);
    // On an axis of 1e9 units the ramps could have 256 bands apiece, 281,344 altogether, and the
    // drawing has to end in an exception instead.
    EXPECT_THAT([&] { page.draw(gradient("1e9")); },
                testing::ThrowsMessage<cmnException>(HasSubstr("too many colors")));
}

TEST(Gradient, FindsTheSameBandFromAnywhere) {
    testPage page;
    page.draw("");
    std::vector<xamlGradientStop_t> stops;
    // Three wide stretches and two of 0.00001, black and white in turn at the stops. The wide ones
    // alone can have about 3 * 256 = 768 bands, hence the lower limit of 700 below; the narrow
    // ones crowd many bands into a tiny part of the range.
    for (const float offset : {0.0f, 0.3f, 0.30001f, 0.30002f, 0.7f, 1.0f}) {
        const auto grey = uint8_t(stops.size() % 2 * 255);
        stops.push_back({{nullptr, cmnColor_t::rgb8(grey, grey, grey)}, offset});
    }
    for (const xamlSpreadMethod spread : {xamlSpreadMethod::Pad, xamlSpreadMethod::Reflect, xamlSpreadMethod::Repeat}) {
        const xamlGradientRamp ramp(stops, spread, xamlInterpolation::SRgbLinear, page.colorMgr());
        const std::vector<xamlGradientRamp::Band> expected = ramp.bands(1e-7);
        const xamlGradientBands bands(ramp, 1e-7);
        ASSERT_EQ(bands.size(), expected.size());
        ASSERT_GT(bands.size(), 700u);
        for (size_t band = 0; band < bands.size(); ++band) {
            const double begin = band > 0 ? expected[band - 1].end : 0;
            // The band given as a hint must not change the result, so the first, the right one and
            // the last are tried.
            for (const size_t near : {size_t(0), band, bands.size() - 1}) {
                // A band whose end equals its beginning contains nothing, so its starting point
                // belongs to the next: if band 5 is empty, 6 must be found.
                ASSERT_EQ(bands.find(begin, near).band, band + (expected[band].end == begin)) << band << " " << near;
            }
        }
    }
}

TEST(Gradient, AnOutlineIsPartOfTheWholeAndPaysForItsInkAlone) {
    const auto stops = [](const char* alpha) {
        return cmnFormat(R"(<GradientStop Offset="0" Color="#%sFF0000"/><GradientStop Offset="1" Color="#%s0000FF"/>)",
                         alpha, alpha);
    };
    // The second contour runs just inside the first in the opposite direction and cuts out the
    // middle, leaving a frame about one unit wide.
    const std::string whole = "M5,5 L630,9 620,620 9,610 Z", outline = whole + " M6,6 L10,609 619,619 629,10 Z";
    const testPageOptions options{.dpi = 150};
    testPage page;
    const auto draw = [&](const std::string& paint, const std::string& data, uint64_t& work) {
        const uint64_t before = cmnWorkMeter::Total();
        const testPicture picture =
            page.draw(testPage::Markup(path(paint, cmnFormat("Data='%s'", data)), 640, 640), options);
        work = cmnWorkMeter::Total() - before;
        return picture;
    };
    for (const char* alpha : {"FF", "80"}) {
        uint64_t ofColor, ofOutline, ofWhole;
        // A solid brush tells how many pixels the frame covers, independently of the gradients.
        const size_t inked = draw(cmnFormat("<SolidColorBrush Color='#%sFF0000'/>", alpha), outline, ofColor).inked();
        for (const std::string& paint :
             {brush("Linear", R"(StartPoint="0,0" EndPoint="90,70" SpreadMethod="Reflect")", stops(alpha).c_str()),
              brush("Radial", R"(Center="300,300" GradientOrigin="200,300" RadiusX="400" RadiusY="500")",
                    stops(alpha).c_str())}) {
            const testPicture all = draw(paint, whole, ofWhole), part = draw(paint, outline, ofOutline);
            EXPECT_EQ(part.inked(), inked) << paint;
            // The pictures may differ just where the whole shape has ink and the frame has none. A
            // larger count would mean that the gradient takes other colours on the frame than in
            // the full shape.
            EXPECT_EQ(part.differences(all), all.inked() - inked) << paint;
            EXPECT_LT(ofOutline, ofWhole / 4) << paint;
        }
    }
}

TEST(Gradient, TakesTurnsWithOthersAtLittleCost) {
    const std::string axis = R"(StartPoint="0,0" EndPoint="30,0" )",
                      light = R"(ColorInterpolationMode="ScRgbLinearInterpolation" )";
    // The later entries differ from the first in a single property each, so reusing a gradient
    // after an incomplete comparison would paint a neighbour's colours.
    const std::string paints[] = {
        brush("Linear", axis + light),
        brush("Linear", axis),
        brush("Linear", axis + light, kBlackToWhite),
        brush("Linear", axis + light + R"(SpreadMethod="Reflect")"),
        brush("Linear", axis + light + R"(Transform="0.5,0,0,1,0,0")"),
        brush("Linear", axis + light + R"(Opacity="0.5")"),
        brush("Linear", axis + light,
              R"(<GradientStop Offset="0" Color="#FF0000"/><GradientStop Offset="0.5" Color="#0000FF"/>)"),
    };
    testPage page;
    const testPageOptions options{.dpi = 600};
    std::string all;
    testPicture expected;
    for (const std::string& paint : paints) {
        // The strip runs from 26 to 34 and the axis ends at 30, so the end of the ramp, where the
        // spread methods part, lies inside it.
        const std::string row = path(paint, cmnFormat("Data='M26,%d h8 v1 h-8 Z'", int(&paint - paints)));
        all += row;
        const testPicture alone = page.draw(row, options);
        if (expected.pixels.empty()) {
            expected = alone;
        }
        // White is all ones, so AND puts strips from separate pictures together: 0xFFFFFF &
        // 0x800080 is 0x800080. The first picture is combined with itself, which changes nothing.
        std::ranges::transform(alone.pixels, expected.pixels, expected.pixels.begin(),
                               [](uint32_t a, uint32_t b) { return a & b; });
    }
    const uint64_t start = cmnWorkMeter::Total();
    EXPECT_EQ(page.draw(all, options).differences(expected), 0u);
    const uint64_t once = cmnWorkMeter::Total() - start;
    page.draw(testRepeated(all, 20), options);
    // Taking off start and once leaves the second drawing alone. It has 20 times the content but
    // may take less than 6 times the work, so a strip must cost under a third of what it did at
    // first.
    const uint64_t often = cmnWorkMeter::Total() - start - once;
    EXPECT_LT(often, 6 * once);
}

TEST(Gradient, LinearMatchesItsParameter) {
    const cmnPoint_t start{20, 25};
    const cmnMatrix_t transforms[] = {{}, {1, 0.3f, -0.6f, 0.9f, 12, -5}};
    int round = 0;
    for (const cmnPoint_t axis :
         {cmnPoint_t{25, 0}, {-25, 0}, {0, 25}, {0, -25}, {20, 11}, {-9, 20}, {-20, -20}, {30, -0.3f}}) {
        for (const cmnMatrix_t& transform : transforms) {
            // Since 2 and 3 have no common factor, the 16 rounds bring both transforms together
            // with all three spread methods.
            const int method = round++ % 3;
            const std::string content = path(
                brush("Linear",
                      cmnFormat(R"(StartPoint="%g,%g" EndPoint="%g,%g" SpreadMethod="%s" Transform="%s")", start.x,
                                start.y, start.x + axis.x, start.y + axis.y, kSpreads[method], matrixText(transform))));
            SCOPED_TRACE(content);
            testPage page;
            const testPicture picture = page.draw(content, {.dpi = 192});
            expectGradient(picture, 2, [&, inverse = transform.invert()](cmnPoint_t p) {
                p = inverse.transformPoint(p) - start;
                // Projection on the axis over its squared length: for the axis (20, 11) the point
                // halfway, (10, 5.5), gives 260.5 / 521 = 0.5.
                return spread(method, (p.x * axis.x + p.y * axis.y) / (axis.x * axis.x + axis.y * axis.y));
            });
            // Drawn again in bands of 5 rows, the page must not change by a pixel.
            EXPECT_EQ(page.draw(content, {.bandHeight = 5, .dpi = 192}).differences(picture), 0u);
        }
    }
}

TEST(Gradient, RadialMatchesItsParameter) {
    const cmnPoint_t radii{20, 14};
    int round = 0;
    // The origin at the centre, inside, on and outside the ellipse; the ellipse on the page and off it.
    for (const cmnPoint_t offset : {cmnPoint_t{0, 0}, {8, -5}, {-20, 0}, {12, 11.2f}, {-26, 9}}) {
        for (const cmnPoint_t center : {cmnPoint_t{33, 30}, {95, -20}}) {
            for (int method = 0; method < 3; ++method) {
                // The parity of round alternates along the three methods and is reversed for the
                // second centre, so for each offset a method is drawn once with this transform and
                // once without.
                const cmnMatrix_t transform =
                    round++ % 2 ? cmnMatrix_t() : cmnMatrix_t(0.8f, 0.5f, -0.5f, 0.9f, 20, -12);
                const cmnPoint_t origin = center + offset;
                const std::string content = path(brush(
                    "Radial",
                    cmnFormat(
                        R"(Center="%g,%g" GradientOrigin="%g,%g" RadiusX="%g" RadiusY="%g" SpreadMethod="%s" Transform="%s")",
                        center.x, center.y, origin.x, origin.y, radii.x, radii.y, kSpreads[method],
                        matrixText(transform))));
                SCOPED_TRACE(content);
                testPage page;
                const testPicture picture = page.draw(content, {.dpi = 192});
                expectGradient(picture, 2, [&, inverse = transform.invert()](cmnPoint_t p) {
                    // The least t for which p lies on the ellipse about origin - offset t with the radii times t.
                    p = inverse.transformPoint(p) - origin;
                    // Dividing by the radii turns the ellipses into circles. With P = (x, y) and G
                    // = (gx, gy), the condition is |P + G t| = t.
                    const double x = p.x / radii.x, y = p.y / radii.y, gx = offset.x / radii.x, gy = offset.y / radii.y;
                    const double along = x * gx + y * gy;
                    // The root is taken as |P|^2 over this difference, not with 1 - |G|^2 as the
                    // divisor, which is 0 when the origin lies on the ellipse. With the origin at
                    // the centre and P = (0.5, 0) it gives 0.25 / 0.5 = 0.5.
                    const double divisor = std::sqrt(along * along + (1 - gx * gx - gy * gy) * (x * x + y * y)) - along;
                    // Where no ellipse reaches p, the square root may be of a negative number. NaN
                    // fails the comparison as well, so that case also ends in the flat colour, 0
                    // for Reflect and 1 for the others.
                    return divisor > 1e-5 ? spread(method, (x * x + y * y) / divisor) : method == 1 ? 0 : 1;
                });
                EXPECT_EQ(page.draw(content, {.bandHeight = 5, .dpi = 192}).differences(picture), 0u);
            }
        }
    }
}

TEST(Gradient, TransparentBandsDoNotOverlap) {
    const char* stops = R"(<GradientStop Offset="0" Color="#80FF0000"/><GradientStop Offset="1" Color="#800000FF"/>)";
    testPage page;
    for (const std::string& paint :
         {brush("Linear", R"(StartPoint="5,9" EndPoint="50,31")", stops),
          brush("Radial", R"(Center="30,30" GradientOrigin="25,33" RadiusX="25" RadiusY="20")", stops),
          brush("Radial", R"(Center="30,30" GradientOrigin="2,3" RadiusX="12" RadiusY="15" SpreadMethod="Repeat")",
                stops)}) {
        for (const uint32_t color : page.draw(path(paint), {.dpi = 300}).pixels) {
            // Alpha 0x80 over white leaves 127 of green. Two bands on one pixel would leave about
            // 63, and a gap between bands 255.
            ASSERT_NEAR(color >> 8 & 0xFF, 127, 1) << paint;
        }
    }
}

TEST(Gradient, ServesAsStrokeMaskAndSharedResource) {
    const std::string axis = R"(StartPoint="0,0" EndPoint="64,0")";
    const char* fade = R"(<GradientStop Offset="0" Color="#00000000"/><GradientStop Offset="1" Color="#FF000000"/>)";
    testPage page;
    const testPicture frame =
        page.draw(path(brush("Linear", axis), R"(Data="M8,8 H56 V56 H8 Z" StrokeThickness="8")", "Stroke"));
    // The stroke reaches 4 units to both sides of its outline: 4 to 60 outside, 12 to 52 inside.
    EXPECT_EQ(frame.inked(), 56u * 56 - 40 * 40);
    EXPECT_LE(testColorDistance(frame.at(32, 8), 0x800080), 3);
    const testPicture masked =
        page.draw(path(brush("Linear", axis, fade), R"(Fill="#000000" Data="M7,0 H64 V64 H7 Z")", "OpacityMask"));
    // At x = 48 the mask lets 48 / 64 = 0.75 of the black through, which leaves a quarter of the
    // white, 0x40.
    EXPECT_LE(testColorDistance(masked.at(48, 9), 0x404040), 3);
    EXPECT_LE(testColorDistance(page.draw(path(brush("Linear", axis + R"( Opacity="0.5")", kBlackToWhite))).at(0, 9),
                                0x808080),
              2);

    // Each user gets the brush's transform.
    const testPicture twice = page.draw(
        "<FixedPage.Resources><ResourceDictionary>" +
        brush("Radial",
              R"(x:Key="g" Center="0,0" GradientOrigin="0,0" RadiusX="16" RadiusY="16" Transform="1,0,0,1,16,16")") +
        R"(</ResourceDictionary></FixedPage.Resources><Path Fill="{StaticResource g}" Data="M0,0 H32 V32 H0 Z"/>
           <Path Fill="{StaticResource g}" Data="M0,0 H32 V32 H0 Z" RenderTransform="1,0,0,1,32,32"/>)");
    // The brush's Transform puts the centre, where the ramp is red, at (16, 16); the
    // RenderTransform of the second path moves it on to (48, 48).
    EXPECT_EQ(twice.at(16, 16), 0xFF0000u);
    EXPECT_EQ(twice.at(48, 48), 0xFF0000u);
}

TEST(Gradient, PaintsAllOfAThinLine) {
    testPage page;
    page.config.settings().flattenThinStrokes = true;
    page.config.thinStrokeMaxSet(3);
    const std::string paint = brush("Linear", R"(StartPoint="0,0" EndPoint="64,0")");
    for (const char* data : {"M10,10.7 H19", "M10.7,10 V19", "M10.7,10.7 H19.7 V19.7 H10.7 Z"}) {
        const std::string line = cmnFormat(R"(StrokeThickness="0.1" Data="%s")", data);
        // A solid stroke serves as the measure, so the test doesn't depend on which pixels the
        // thin stroke settings choose.
        EXPECT_EQ(page.draw(path(paint, line, "Stroke")).inked(),
                  page.draw(R"(<Path Stroke="#000000" )" + line + "/>").inked())
            << data;
    }
}

TEST(Gradient, GranularityWidensTheBands) {
    testPage page;
    page.config.settings().linearGradientGranularity = 50;
    const testPicture picture = page.draw(path(brush("Linear", R"(StartPoint="0,0" EndPoint="64,0")")));
    for (int x = 1; x < 64; ++x) {
        // The ramp must fall into 16 bands of 4 pixels, with a change of colour at 4, 8 and so on
        // up to 60 and nowhere else.
        EXPECT_EQ(picture.at(x, 5) != picture.at(x - 1, 5), x % 4 == 0) << x;
    }
}

TEST(Gradient, ATransformCanBeBakedIn) {
    // A quarter turn with a stretch: (x, y) becomes (60 - y, 1.5 x - 5). RadiusX and RadiusY
    // change places in it, and 25 becomes 37.5.
    const cmnMatrix_t turned(0, 1.5f, -1, 0, 60, -5);
    const std::pair<const char*, std::string> cases[] = {
        {"Linear", R"(StartPoint="10,20" EndPoint="10,50")"},
        {"Radial", R"(Center="30,30" GradientOrigin="35,25" RadiusX="25" RadiusY="15")"},
    };
    for (const auto& [kind, attributes] : cases) {
        testPage page;
        const testPicture expected =
            page.draw(path(brush(kind, attributes + " Transform='" + matrixText(turned) + "'")));
        const auto root = page.parse(path(brush(kind, attributes)));
        // The cast is unchecked and relies on path() having made the one element on the page.
        static_cast<xamlPath&>(*root->firstChild()).fillBrush()->applyTransform(turned);
        EXPECT_EQ(page.draw(*root).differences(expected, 16), 0u) << kind;
    }
}

TEST(Gradient, DegenerateOnesAreFlat) {
    // Without length or area, Pad shows the last colour, and Repeat and Reflect the average,
    // 0x80007F. The matrix 1,1,1,1 has the determinant 0 and flattens the plane to a line. In the
    // last case the ellipse for t reaches no further right than -10 - 31 t, so it misses the page,
    // and Reflect shows the first colour.
    const std::pair<std::string, uint32_t> cases[] = {
        {brush("Linear", R"(StartPoint="5,5" EndPoint="5,5")"), 0x0000FF},
        {brush("Linear", R"(StartPoint="5,5" EndPoint="9,5" Transform="1,1,1,1,0,0" SpreadMethod="Repeat")"), 0x80007F},
        {brush("Radial", R"(Center="5,5" GradientOrigin="5,5" RadiusX="0" RadiusY="9" SpreadMethod="Reflect")"),
         0x80007F},
        {brush("Radial", R"(Center="5,5" GradientOrigin="5,5" RadiusX="9" RadiusY="9" Transform="0,0,0,0,0,0")"),
         0x0000FF},
        // The ellipses move away from the page.
        {brush("Radial", R"(Center="-50,5" GradientOrigin="-10,5" RadiusX="9" RadiusY="9" SpreadMethod="Reflect")"),
         0xFF0000},
    };
    testPage page;
    for (const auto& [paint, color] : cases) {
        EXPECT_EQ(page.draw(path(paint)).count(color), 64u * 64) << paint;
    }
}

TEST(Gradient, ExtremeNumbersEndInAPage) {
    const char* numbers[] = {"1e-30", "0.01", "31.999", "32", "1e5", "1e12", "3e38"};
    uint32_t seed = 1;
    // The fixed seed makes runs repeatable. The division takes the higher bits, as the low bits of
    // such a generator have short periods; unsigned multiplication may wrap round.
    const auto number = [&] { return numbers[(seed = seed * 1664525 + 1013904223) / 65536 % std::size(numbers)]; };
    testPage page;
    // One round in four is linear, one in five has an extreme Transform and the spread method
    // changes each time, so the combinations repeat after 60 rounds.
    for (int round = 0; round < 400; ++round) {
        const std::string common = cmnFormat(R"(SpreadMethod="%s" Transform="%s,0,0.5,1,0,0" )", kSpreads[round % 3],
                                             round % 5 ? "1" : number());
        const std::string paint =
            round % 4 == 0
                ? brush("Linear", common + cmnFormat(R"(StartPoint="-%s,%s" EndPoint="%s,%s")", number(), number(),
                                                     number(), number()))
                : brush("Radial",
                        common + cmnFormat(R"(Center="%s,32" GradientOrigin="%s,%s" RadiusX="%s" RadiusY="%s")",
                                           number(), number(), number(), number(), number()));
        ASSERT_NO_THROW(page.draw(path(paint))) << paint;
    }
}

TEST(Gradient, TakesWorkForItsPixelsHoweverLargeTheAreaAndFineThePattern) {
    for (const std::string& paint :
         {brush("Linear", R"(StartPoint="0,0" EndPoint="3e-7,1e-7" SpreadMethod="Repeat")"),
          brush("Radial", R"(Center="9,9" GradientOrigin="9,9" RadiusX="7" RadiusY="7" SpreadMethod="Repeat")")}) {
        // The tile is 1e8 units wide. The linear axis, 3.2e-7 units long, repeats some 2e8 times
        // on the page alone, and rings of 7 units more than 1e7 times across the tile.
        const std::string tile =
            path(R"(<VisualBrush TileMode="Tile" ViewboxUnits="Absolute" ViewportUnits="Absolute" Viewbox="0,0,1e8,1e8"
                                                 Viewport="0,0,1e8,1e8"><VisualBrush.Visual>)" +
                 path(paint, R"(Data="M-1e9,-1e9 H1e9 V1e9 H-1e9 Z")") + "</VisualBrush.Visual></VisualBrush>");
        testPage page;
        // The limit turns a cost that grows with the tile or with the repeats into a failure.
        EXPECT_EQ(page.draw(tile, {.work = 1'000'000'000}).inked(), 64u * 64) << paint;
    }
}

TEST(Gradient, BadMarkupGivesItsMessage) {
    const std::string axis = R"(StartPoint="0,0" EndPoint="9,0" )";
    const std::pair<std::string, const char*> cases[] = {
        {brush("Linear", axis + R"(SpreadMethod="pad")"), "Unrecognized spread method type; val: pad"},
        {brush("Linear", axis + R"(ColorInterpolationMode="Linear")"), "Unrecognized interpolation mode; val: Linear"},
        {"<LinearGradientBrush " + axis + R"(MappingMode="Relative"/>)", "Unrecognized mapping mode; val: Relative"},
        {"<LinearGradientBrush " + axis + R"(MappingMode="Absolute"/>)", "Gradient brush has no stops"},
        {brush("Linear", axis, R"(<GradientStop Offset="0"/>)"), "Failed to parse GradientStop"},
        {brush("Radial", R"(Center="0,0" GradientOrigin="0,0" RadiusX="-1" RadiusY="1")"), "less than 0.0; val: -1"},
    };
    for (const auto& [paint, message] : cases) {
        testPage page;
        EXPECT_FALSE(page.parse(path(paint)));
        EXPECT_THAT(page.log.text(), HasSubstr(message));
    }
}

TEST(Gradient, WhatIsWrittenDrawsTheSamePage) {
    const std::string content =
        path(brush(
            "Linear",
            R"(StartPoint="3,4" EndPoint="20,9" SpreadMethod="Reflect" ColorInterpolationMode="ScRgbLinearInterpolation")")) +
        path(brush(
            "Radial",
            R"(Center="30,30" GradientOrigin="25,33" RadiusX="25" RadiusY="20" Opacity="0.5" Transform="1,0,0.5,1,0,0")",
            kBlackToWhite));
    testPage page;
    EXPECT_EQ(page.draw(page.write(*page.parse(content))), page.draw(content));
}

TEST(Gradient, FillsEveryMirrorImageOfATile) {
    testPage page;
    // The viewport lies 6400 / 32 = 200 tiles to the right. That number is even, so the tile at
    // the page's origin is not mirrored, while those to its right and below it are.
    const testPicture picture = page.draw(path(
        R"(<VisualBrush TileMode="FlipXY" ViewboxUnits="Absolute" ViewportUnits="Absolute" Viewbox="0,0,32,32"
                        Viewport="6400,0,32,32"><VisualBrush.Visual>)" +
        path(brush("Linear", R"(StartPoint="0,0" EndPoint="32,32")"), R"(Data="M0,0 H32 V32 H0 Z")") +
        "</VisualBrush.Visual></VisualBrush>"));
    // In the first tile the parameter is (x + y) / 64, and the formula folds it about 32 both
    // ways: (8, 8) gives 1 - 48 / 64 = 0.25, and so does its mirror image (56, 56).
    expectGradient(picture, 1, [](cmnPoint_t p) { return 1 - (std::fabs(p.x - 32) + std::fabs(p.y - 32)) / 64; });
}
