/*
 * Path markup is parsed, refused, written back and drawn here, and the results are compared as
 * text or as pictures. Most tests go through one helper that turns content into either the written
 * markup or a "refused: " string holding the log, so success and failure are checked the same way.
 * One test draws both the original and the rewritten markup and compares the pictures. The last
 * test starts from a parsed path instead, hands it to the factory and compares what the new paths
 * look like when written.
 */
#include <gmock/gmock.h>

#include "support/page/testPage.h"
#include "xaml/path/xamlPath.h"
#include "xaml/xamlFactory.h"

using testing::HasSubstr;

namespace {

// The content of a page, as it is written back.
std::string rewritten(const std::string& content) {
    // A new page for each call keeps the log limited to messages about this content. The result is
    // a plain string, so nothing refers to the page or the tree after they are gone.
    testPage page;
    const auto tree = page.parse(content);
    if (!tree) {
        return "refused: " + page.log.text();
    }
    return page.write(*tree);
}

// The figure starts at 1,2, which is why a geometry made from it is written back with "M 1,2".
// Extra attributes go inside the PathFigure start tag, segments between the tags.
std::string longHand(const std::string& segments, const std::string& figure = "") {
    return R"(<Path Fill="#000000"><Path.Data><PathGeometry><PathFigure StartPoint="1,2" )" + figure + ">" + segments +
           "</PathFigure></PathGeometry></Path.Data></Path>";
}

}  // namespace

TEST(PathMarkup, AbbreviatedSyntaxIsWrittenBackInAbsoluteCommands) {
    // Relative points add to the current point: m1,1 l1,0 0,1 h-2 v.5 runs 1,1 then 2,1 then 2,2
    // then 0,2 then 0,2.5. Z returns to the start of the figure, so l 0,20 gives 1,21, and m 1,1
    // after "M 6,6 Z" gives 7,7. Figures without segments vanish. S mirrors the last control point
    // of a preceding cubic, 2,1 about 2,2 giving 2,3, but after L it uses the current point, 5,5.
    // Fill rule 0 is the default and is not written.
    const std::pair<const char*, const char*> cases[] = {
        {"M 0,0 H 10 V 10 L 0,10 z", "M 0,0 L 10,0 10,10 0,10 Z"},
        {" m1,1l1,0 0,1h-2v.5 ", "M 1,1 L 2,1 2,2 0,2 0,2.5"},
        {"M 1,1 L 10,0 10,10 Z l 0,20 M 5,5 M 6,6 Z m 1,1 L 1e1 , -2",
         "M 1,1 L 10,0 10,10 Z M 1,1 L 1,21 M 7,7 L 10,-2"},
        {"F1 M 0,0 L 1,1", "F1 M 0,0 L 1,1"},
        {"F 0M 0,0 L 1,1", "M 0,0 L 1,1"},
        {"M 0,0 c 1,0 2,1 2,2 s 1,2 2,2 L 5,5 S 6,6 7,5", "M 0,0 C 1,0 2,1 2,2 2,3 3,4 4,4 L 5,5 C 5,5 6,6 7,5"},
        {"M 1,1 q 1,1 2,0 1,1 2,0", "M 1,1 Q 2,2 3,1 4,2 5,1"},
        {"M 1,1 a 5,4 30 1 0 9,9 2,2 0 0 1 1,1", "M 1,1 A 5,4 30 1 0 10,10 A 2,2 0 0 1 11,11"},
    };
    for (const auto& [data, expected] : cases) {
        // The quotes on both sides are part of the expected text, so the whole attribute value
        // must match, not just a piece of it.
        EXPECT_THAT(rewritten(cmnFormat(R"(<Path Data="%s"/>)", data)), HasSubstr(cmnFormat(R"(Data="%s")", expected)));
    }
    // With its one figure dropped for having no segments, the path has nothing left to draw and
    // the element itself is not written.
    EXPECT_THAT(rewritten(R"(<Path Data="M 5,5 Z"/>)"), testing::Not(HasSubstr("Path")));
}

TEST(PathMarkup, BadMarkupGivesItsMessage) {
    const auto data = [](const char* text) { return cmnFormat(R"(<Path Data="%s"/>)", text); };
    // The message tells where parsing stopped. A second pair after M is not taken as an implied
    // line, so "M 10,10 20,20" reports its 2 as a command, and a comma after a complete point
    // makes the next point of L fail. Dash arrays are separated by spaces and must hold pairs. A
    // Figures attribute may neither carry a fill rule nor stand beside PathFigure elements.
    const std::pair<std::string, const char*> cases[] = {
        {data(""), "First figure in geometry must begin with a move command"},
        {data("F2 M 0,0"), "Unrecognized fill rule; val: 2"},
        {data("F M 0,0"), "Unrecognized integer format for fill rule"},
        {data("M 1 1"), "Failed to parse point following Move command"},
        {data("M 10,10 20,20"), "Unrecognized command; cmd: 2"},
        {data("M 0,0 T 1,1"), "Unrecognized command; cmd: T"},
        {data("M 0,0 L 1,1, 2,2"), "Failed to parse point following Line command"},
        {data("M 0,0 V"), "Failed to parse value following Vertical command"},
        {data("M 0,0 C 1,1 2,2"), "Failed to parse points following Cubic command"},
        {data("M 0,0 A -5,5 0 0 0 1,1"), "Arc size cannot be negative: sz: (-5,5)"},
        {data("M 0,0 A 5,5 0 2 0 1,1"), "Unrecognized large Arc value; val: 2"},
        {data("M 0,0 A 5,5 0 0 x 1,1"), "Failed to parse Arc sweep direction"},
        {data("{StaticResource none}"), "Failed to resolve named geometry; nm: none"},
        {data("{none}"), "Invalid resource reference format; ref: {none}"},
        {R"(<Path StrokeDashArray="1"/>)", "Dash array must have even number of entries; cnt: 1"},
        {R"(<Path StrokeDashArray="1,2"/>)", "Bad dash array format; val: 1,2"},
        {R"(<Path StrokeLineJoin="round"/>)", "Unrecognized line join type; val: round"},
        {R"(<Path StrokeDashCap="Butt"/>)", "Unrecognized cap type; val: Butt"},
        {R"(<Path x:Key="k"/>)", "Path cannot have a Key outside a resource dictionary [M4.1]"},
        {R"(<Path><Path.Data><PathGeometry FillRule="nonzero"/></Path.Data></Path>)",
         "Unrecognized fill rule; val: nonzero"},
        {R"(<Path><Path.Data><PathGeometry Figures="F1 M0,0"/></Path.Data></Path>)",
         "Abbreviated geometry cannot specify fill rule"},
        {R"(<Path><Path.Data><PathGeometry Figures="M0,0 L1,1"><PathFigure StartPoint="0,0"/></PathGeometry></Path.Data></Path>)",
         "Geometry already has figure data"},
        {longHand(R"(<PolyLineSegment Points="1 2"/>)"), "Bad point format; val: 1 2"},
        {longHand(R"(<ArcSegment Point="1,1" Size="1,1" RotationAngle="0" IsLargeArc="true" SweepDirection="Left"/>)"),
         "Unrecognized sweep direction; val: Left"},
    };
    for (const auto& [markup, message] : cases) {
        // "refused" shows that parsing gave no tree. The "]: " before the message and the line
        // break after it pin the message at both ends, so a longer or shorter wording fails.
        EXPECT_THAT(rewritten(markup),
                    testing::AllOf(testing::StartsWith("refused"), HasSubstr(cmnFormat("]: %s\n", message))));
    }
}

// Cubic curves take points in threes and quadratic ones in twos. Of the five points the first
// three make one curve and 4,4 and 5,5 are dropped; the lone 6,6 makes no curve, so the line runs
// on from 3,3 to 7,7.
TEST(PathMarkup, SurplusCurvePointsAreDropped) {
    EXPECT_THAT(rewritten(longHand(R"(<PolyBezierSegment Points="1,1 2,2 3,3 4,4 5,5"/>
                                      <PolyQuadraticBezierSegment Points="6,6"/><PolyLineSegment Points="7,7"/>)")),
                HasSubstr(R"(Data="M 1,2 C 1,1 2,2 3,3 L 7,7")"));
}

TEST(PathMarkup, OnlyWhatDiffersFromTheDefaultsIsWritten) {
    // The dash cap and dash offset are not defaults, but with an empty dash array there are no
    // dashes for them to act on, so they go too. The name is not kept either. The pattern leaves
    // open how the colour is spelled and how the tag ends.
    EXPECT_THAT(rewritten(R"(<Path Data="M0,0 L1,1" Stroke="#FF000000" StrokeThickness="1" StrokeMiterLimit="10"
                             StrokeDashCap="Round" StrokeDashOffset="2" StrokeDashArray="" Opacity="1" Name="n"/>)"),
                testing::ContainsRegex(R"(<Path Data="M 0,0 L 1,1" Stroke="#[0-9A-Fa-f]+" ?/?>)"));
}

TEST(PathMarkup, WhatIsWrittenDrawsTheSamePage) {
    const std::string content = R"(
        <FixedPage.Resources><ResourceDictionary>
          <PathGeometry x:Key="star" FillRule="NonZero" Figures="M10,0 L16,20 0,7 20,7 4,20 Z"/>
          <SolidColorBrush x:Key="half" Color="#80000000"/>
        </ResourceDictionary></FixedPage.Resources>
        <Path Data="{StaticResource star}" Fill="#0000FF" OpacityMask="{StaticResource half}"/>
        <Path Data="F1 M10,0 L16,20 0,7 20,7 4,20 Z" Fill="#00FF00" RenderTransform="1,0,0,1,22,0" Clip="M0,0 L30,0 0,30 Z"/>
        <Path Data="M0,0 H64 V64 H0 Z" Fill="#FF00FF" Clip="M5,5"/>
        <Path Data="M46,4 L60,10 46,16" Stroke="#FF0000" StrokeThickness="4" StrokeMiterLimit="1.5" Opacity="0.5"
              StrokeStartLineCap="Triangle" StrokeEndLineCap="Square" SnapsToDevicePixels="true"/>
        <Path Fill="#FFFF00" Stroke="#000000" StrokeThickness="2" StrokeLineJoin="Bevel" StrokeDashArray="3 2"
              StrokeDashOffset="1" StrokeDashCap="Round">
          <Path.OpacityMask><SolidColorBrush Color="#C0000000"/></Path.OpacityMask>
          <Path.Data><PathGeometry Transform="1,0,0,1,0,26">
            <PathFigure StartPoint="4,4" IsClosed="true">
              <PolyLineSegment Points="20,2" IsStroked="false"/>
              <ArcSegment Point="30,20" Size="12,8" RotationAngle="20" IsLargeArc="true" SweepDirection="Clockwise"/>
              <PolyBezierSegment Points="20,35 10,10 6,30"/>
            </PathFigure>
            <PathFigure StartPoint="0,0"/>
            <PathFigure StartPoint="45,5" IsFilled="false"><PolyQuadraticBezierSegment Points="70,15 45,30"/></PathFigure>
          </PathGeometry></Path.Data>
        </Path>)";
    testPage page;
    const testPicture original = page.draw(content);
    // Two blank pictures would be equal, so the original must first show a fair amount of ink.
    EXPECT_GT(original.inked(), 900u);
    const std::string written = rewritten(content);
    EXPECT_EQ(page.draw(written), original) << written;
    // Written markup is a fixed point: parsing and writing it once more must change nothing.
    EXPECT_EQ(rewritten(written), written);
}

TEST(xamlFactory, PathsGetWhatTheirCreatorsPromise) {
    testPage page;
    const auto root = page.parse(R"(<Path Data="M 0,0 L 8,0 8,8 Z" Fill="#00FF00" Stroke="#0000FF" Opacity="0.5"
        StrokeThickness="3" StrokeDashArray="1 2" SnapsToDevicePixels="true"/>)");
    // The reference points into the tree held by root, which therefore has to live as long as the
    // source is used.
    const auto& source = static_cast<xamlPath&>(*root->firstChild());
    const xamlColor_t red{nullptr, cmnColor_t::rgb8(255, 0, 0)}, blue{nullptr, cmnColor_t::rgb8(0, 0, 255)};
    const cmnMatrix_t matrix(2, 0, 0, 1, 5, 0);
    const float dashes[] = {4, 5};
    // Rectangles are given by their edges, left, top, right and bottom: {3, 0, 4, 1} becomes the
    // figure from 3,0 to 4,1, one unit wide.
    const cmnRectF_t rects[] = {{0, 0, 1, 2}, {3, 0, 4, 1}};
    // Both copies keep opacity and pixel snapping but neither brush; the flag decides whether the
    // geometry comes along. Paths made from a source keep its opacity, and show its stroke
    // thickness and dashes just where a stroke brush is passed. "M 0,0 L 5,5" marks the cases
    // whose geometry starts out empty.
    const std::pair<std::unique_ptr<xamlPath>, const char*> cases[] = {
        {xamlFactory::newPathCopy(source, true),
         R"(Data="M 0,0 L 8,0 8,8 Z" Opacity="0.5" SnapsToDevicePixels="true")"},
        {xamlFactory::newPathCopy(source, false), R"(Data="M 0,0 L 5,5" Opacity="0.5" SnapsToDevicePixels="true")"},
        {xamlFactory::newPathFrom(source, source.geometry(), nullptr, source.strokeBrush()),
         R"(Data="M 0,0 L 8,0 8,8 Z" Opacity="0.5" Stroke="#0000FF" StrokeThickness="3" StrokeDashArray="1 2")"},
        {xamlFactory::newPathFrom(source, nullptr, source.fillBrush(), nullptr),
         R"(Data="M 0,0 L 5,5" Fill="#00FF00" Opacity="0.5")"},
        {xamlFactory::newPathRectFull({1, 2, 4, 7}, &red, &blue, 2, 0.25f, &matrix, 1, dashes),
         R"(Data="M 1,2 L 4,2 4,7 1,7 Z" Fill="#FF0000" RenderTransform="2,0,0,1,5,0" Opacity="0.25" Stroke="#0000FF" )"
         R"(StrokeThickness="2" StrokeDashOffset="1" StrokeDashArray="4 5")"},
        {xamlFactory::newPath(xamlFactory::newGeometryRects(rects, xamlFillRule::NonZero), &red),
         R"(Data="F1 M 0,0 L 1,0 1,2 0,2 Z M 3,0 L 4,0 4,1 3,1 Z" Fill="#FF0000")"},
        {xamlFactory::newPath(xamlFactory::newGeometryEmpty(), &red), R"(Data="M 0,0 L 5,5" Fill="#FF0000")"},
    };
    const auto line = page.parse(R"(<Path Data="M 0,0 L 5,5"/>)");
    for (const auto& [path, expected] : cases) {
        if (path->geometry()->empty()) {  // would not be written
            // Lending the empty geometry this line's data makes the path's other attributes
            // visible in the output.
            path->geometry()->setData(static_cast<xamlPath&>(*line->firstChild()).geometry()->data());
        }
        // The end of the namespace declaration and the closing " />" enclose the expected text, so
        // an additional attribute or a different order fails the comparison.
        EXPECT_THAT(page.write(*path), HasSubstr(cmnFormat("xps/2005/06\" %s />", expected)));
    }
}
