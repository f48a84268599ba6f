// FixedPage markup, through to the bands.

#include "common/cmnFormat.h"
#include "fuzzPrint.h"
#include "support/basic/testFolders.h"
#include "support/job/testTicket.h"

namespace {

// The length of the input modulo kTicketCount picks the ticket, giving 0 to 6. Cases 1 to 4 of
// ticketFor have settings, while 0, 5 and 6 fall to the default and print with an empty ticket.
// kRecordsOverlay has a name because run tests for it too.
constexpr size_t kTicketCount = 7, kRecordsOverlay = 3;

// Layout copies, moves and culls the tree, and recording an overlay writes it back as markup.
std::string ticketFor(size_t variant, const std::string& folder) {
    switch (variant) {
        case 1: return testFeature("psk:PagePoster", "", testScored("psk:SheetsPerPage", 4));
        case 2:
            // Features are simply joined as text; run passes the result through testTicket.
            return testFeature("psk:PageOutputColor", "psk:Monochrome") +
                   testFeature("zel:PageBlackText", "zel:BlackText") +
                   testFeature("psk:PageMirrorImage", "psk:MirrorImageWidth");
        case kRecordsOverlay:
            // The overlay's name is a reference and not a value: zel:Name points to the parameter
            // zel:DocumentName, which supplies "Form", so the two must stay in the same ticket.
            // The folder is made by run.
            return testParameter("zel:DocumentName", "Form") +
                   testFeature("zel:DocumentOverlay", "zel:Create",
                               testScored("zel:Directory", folder) + testScored("zel:FileExtension", "xps") +
                                   testScoredRef("zel:Name", "zel:DocumentName"));
        case 4: return testFeature("psk:PageOrientation", "psk:Landscape") + testResolution(300);
        default: return "";
    }
}

// The input is the markup of a single page, not an archive. It is put into a package with the
// resources it names and a ticket chosen by its length, and the finished bytes go to fuzzPrint.
bool run(fuzzInput input) {
    // Built on the first call and kept for the later ones, so it has to stay unchanged from input
    // to input.
    static const testPackage resources = fuzzResources();
    std::vector<std::string> required = kFuzzResourceNames;
    // Keeps only the names that occur somewhere in the input, so that the page declares just the
    // resources it mentions. This is a plain substring search: a name inside a comment counts as
    // well, and one that the mutator has damaged drops out.
    std::erase_if(required, [&](const std::string& name) { return fuzzText(input).find(name) == name.npos; });
    // An input of 24 bytes gives 24 % 7 = 3, the overlay, and one byte more gives 4, landscape
    // with a resolution of 300. Mutations that keep the length keep the ticket.
    const size_t variant = input.size() % kTicketCount;
    // Declared at this level so that the folder, made only for the overlay variant, lasts until
    // run returns, after fuzzPrint has been given its path.
    std::optional<testFolder> overlays;
    const std::string folder = variant == kRecordsOverlay ? overlays.emplace().path() : "";

    // A page that names no resource starts from an empty package, which spares it the copy of the
    // resources. Otherwise a copy is needed, since the builder calls on the next line change job.
    testPackage job = required.empty() ? testPackage(kFuzzStored) : resources;
    job.jobTicket(testTicket(ticketFor(variant, folder))).page(fuzzText(input), required);
    // This is the same folder that the ticket names. It is empty for the other six variants.
    return fuzzPrint(job.bytes(), input.size(), folder);
}

// Numbers stand apart from the letters of path data, where the mutator can find them.
constexpr const char* kContents[] = {
    R"(<Path Fill="#FF0000" Data="F 1 M 2,2 L 60,5 h -9 v 20 C 5,5 9,60 30,40 s 5,5 9,2 Q 1,50 9,9 Z m 4,4 l 9,1 1,9"/>)",
    R"(<Path Fill="sc#0.5,0.2,0.4,1" Stroke="#000000" Data="M 9,9 A 20,10 30 1 0 40,40 a 5,5 0 0 1 9,9 z"
 RenderTransform="1,0.2,-0.2,1,3,3" Clip="M 0,0 H 50 V 50 Z" Opacity="0.5" SnapsToDevicePixels="true"/>)",
    R"(<Path Stroke="#800000FF" StrokeThickness="4" StrokeDashArray="2 1 0 1" StrokeDashOffset="1" StrokeDashCap="Round"
 StrokeStartLineCap="Triangle" StrokeEndLineCap="Square" StrokeLineJoin="Round" Data="M 5,5 L 50,9 C 60,60 0,60 9,20"/>)",
    R"(<Path Stroke="#000000" StrokeThickness="6" StrokeMiterLimit="3" StrokeLineJoin="Miter" StrokeStartLineCap="Round"
 Data="M 5,5 L 50,9 5,20 Z M 30,30 L 30,30"/><Path Stroke="#00FF00" StrokeThickness="0" StrokeLineJoin="Bevel"
 StrokeDashArray="3 3" StrokeDashCap="Square" Data="M 1,60 H 60 V 1"/>)",
    R"(<Path Fill="ContextColor /rgb.icc 1,0.2,0.4,0.6" Stroke="ContextColor /gray.icc 0.5,0.3"><Path.Data>
<PathGeometry FillRule="NonZero" Transform="1,0,0,1,2,2"><PathFigure StartPoint="3,3" IsClosed="true" IsFilled="true">
<PolyLineSegment Points="40,3 40,20" IsStroked="false"/><PolyBezierSegment Points="50,30 50,50 30,50"/>
<ArcSegment Point="9,40" Size="12,9" RotationAngle="20" IsLargeArc="false" SweepDirection="Clockwise"/>
<PolyQuadraticBezierSegment Points="0,30 9,20"/></PathFigure></PathGeometry></Path.Data></Path>)",
    R"(<Path Data="M 0,0 H 60 V 40 H 0 Z"><Path.Fill><LinearGradientBrush MappingMode="Absolute" StartPoint="9,9"
 EndPoint="30,20" SpreadMethod="Reflect" Opacity="0.9" Transform="1,0,0.3,1,0,0"><LinearGradientBrush.GradientStops>
<GradientStop Color="#FF0000" Offset="0"/><GradientStop Color="#4000FF00" Offset="0.5"/>
<GradientStop Color="sc#0,0,1" Offset="1.2"/></LinearGradientBrush.GradientStops></LinearGradientBrush></Path.Fill></Path>)",
    R"(<Path Data="M 9,9 H 50 V 50" StrokeThickness="9"><Path.Stroke><RadialGradientBrush MappingMode="Absolute"
 Center="30,30" GradientOrigin="25,28" RadiusX="20" RadiusY="12" SpreadMethod="Repeat" Transform="1,0,0,1,0,0"
 ColorInterpolationMode="ScRgbLinearInterpolation"><RadialGradientBrush.GradientStops>
<GradientStop Color="#FFFF00" Offset="0.1"/><GradientStop Color="#000080" Offset="1"/>
</RadialGradientBrush.GradientStops></RadialGradientBrush></Path.Stroke></Path>)",
    R"(<Canvas Opacity="0.7" RenderOptions.EdgeMode="Aliased"><Canvas.OpacityMask><RadialGradientBrush
 MappingMode="Absolute" Center="30,30" GradientOrigin="60,9" RadiusX="25" RadiusY="25" SpreadMethod="Pad">
<RadialGradientBrush.GradientStops><GradientStop Color="#FF000000" Offset="0"/><GradientStop Color="#00000000" Offset="1"/>
</RadialGradientBrush.GradientStops></RadialGradientBrush></Canvas.OpacityMask>
<Canvas RenderTransform="2,0,0,2,0,0" Clip="M 1,1 L 30,2 20,30 Z"><Path Fill="#008080" Data="M 0,0 H 30 V 30 H 0 Z"/>
</Canvas></Canvas>)",
    R"(<Path Data="M 0,0 H 60 V 60 H 0 Z"><Path.Fill><VisualBrush Viewbox="0,0,10,10" Viewport="2,2,15,12"
 ViewboxUnits="Absolute" ViewportUnits="Absolute" TileMode="FlipXY" Transform="0.8,0.6,-0.6,0.8,0,0" Opacity="0.8">
<VisualBrush.Visual><Canvas><Path Fill="#FF00FF" Stroke="#000000" Data="M 0,0 L 9,2 2,9 Z"/></Canvas>
</VisualBrush.Visual></VisualBrush></Path.Fill></Path>)",
    R"(<FixedPage.Resources><ResourceDictionary><MatrixTransform x:Key="m" Matrix="1,0,0,1,4,4"/>
<PathGeometry x:Key="g" Figures="M 0,0 H 40 V 40 Z"/><Path x:Key="v" Fill="#102030" Data="{StaticResource g}"/>
<VisualBrush x:Key="b" Visual="{StaticResource v}" Viewbox="0,0,40,40" Viewport="0,0,9,9" ViewboxUnits="Absolute"
 ViewportUnits="Absolute" TileMode="Tile" Transform="{StaticResource m}"/></ResourceDictionary></FixedPage.Resources>
<Path Fill="{StaticResource b}" OpacityMask="{StaticResource b}" Data="{StaticResource g}" Clip="{StaticResource g}"
 RenderTransform="{StaticResource m}"/>)",
    R"(<Canvas Name="c" FixedPage.NavigateUri="#c"><Canvas.Resources><ResourceDictionary Source="/r.dict"/>
</Canvas.Resources><Canvas.RenderTransform><MatrixTransform Matrix="0,1,-1,0,50,0"/></Canvas.RenderTransform>
<Canvas.Clip><PathGeometry Figures="M 0,0 H 40 V 40 H 0 Z"/></Canvas.Clip>
<Path Fill="{StaticResource b}" Data="{StaticResource g}"/></Canvas>)",
    R"(<Glyphs FontUri="/f.ttf" FontRenderingEmSize="14" OriginX="3" OriginY="20" Fill="#000000" UnicodeString="ABC D"
 Indices="(2:1)5,60,3,4;,40;7" StyleSimulations="BoldItalicSimulation" BidiLevel="0" RenderTransform="1,0,0,1,0,0"/>)",
    R"(<Glyphs FontUri="/c.otf#0" FontRenderingEmSize="30" OriginX="50" OriginY="30" UnicodeString="{}AB" BidiLevel="1"
 Opacity="0.6" Clip="M 0,0 H 60 V 25 H 0 Z"><Glyphs.Fill><SolidColorBrush Color="#C00000" Opacity="0.5"/></Glyphs.Fill>
</Glyphs><Glyphs FontUri="/f.ttf" FontRenderingEmSize="400" OriginX="0" OriginY="50" Indices="8;9" IsSideways="true"
 Fill="#0000FF" RenderTransform="0.6,0.8,-0.8,0.6,0,0" StyleSimulations="BoldSimulation"/>)",
    R"(<Glyphs FontUri="/f.ttf" FontRenderingEmSize="40" OriginX="3" OriginY="40" UnicodeString="CE"><Glyphs.OpacityMask>
<ImageBrush ImageSource="/a.png" Viewbox="0,0,6,6" Viewport="0,0,20,20" ViewboxUnits="Absolute" ViewportUnits="Absolute"
 TileMode="FlipY"/></Glyphs.OpacityMask><Glyphs.Fill><ImageBrush ImageSource="{ColorConvertedBitmap /i.png /rgb.icc}"
 Viewbox="1,1,5,3" Viewport="0,0,60,60" ViewboxUnits="Absolute" ViewportUnits="Absolute"/></Glyphs.Fill></Glyphs>)",
    R"(<Path Data="M 0,0 H 64 V 64 H 0 Z" FixedPage.NavigateUri="http://a/"><Path.Fill><VisualBrush Viewbox="0,0,9,9"
 Viewport="4,4,50,50" ViewboxUnits="Absolute" ViewportUnits="Absolute" TileMode="Tile"><VisualBrush.Visual>
<Glyphs FontUri="/f.ttf" FontRenderingEmSize="9" OriginX="0" OriginY="8" UnicodeString="D" Fill="#000000"/>
</VisualBrush.Visual></VisualBrush></Path.Fill></Path>)",
    R"(<Path><Path.RenderTransform><MatrixTransform Matrix="1,0,0,1,2,2"/></Path.RenderTransform><Path.Clip>
<PathGeometry Figures="M 0,0 L 60,9 30,60 Z" FillRule="EvenOdd"/></Path.Clip><Path.OpacityMask>
<SolidColorBrush Color="#80000000"/></Path.OpacityMask><Path.Fill><LinearGradientBrush MappingMode="Absolute"
 StartPoint="0,9" EndPoint="0,30" SpreadMethod="Pad"><LinearGradientBrush.Transform>
<MatrixTransform Matrix="1,0,0,1,0,0"/></LinearGradientBrush.Transform><LinearGradientBrush.GradientStops>
<GradientStop Color="ContextColor /rgb.icc 1,0.9,0.1,0.1" Offset="-0.5"/><GradientStop Color="#000000" Offset="1"/>
</LinearGradientBrush.GradientStops></LinearGradientBrush></Path.Fill><Path.Data><PathGeometry
 Figures="M 0,0 H 60 V 60 H 0 Z"><PathGeometry.Transform><MatrixTransform Matrix="1,0,0,1,0,0"/>
</PathGeometry.Transform></PathGeometry></Path.Data></Path>)",
    R"(<Path Data="M 0,0 H 60 V 60 H 0 Z"><Path.Fill><VisualBrush Viewbox="0,0,4,4" Viewport="0,0,0.5,0.5"
 ViewboxUnits="Absolute" ViewportUnits="Absolute" TileMode="FlipX"><VisualBrush.Visual>
<Path Fill="#202020" Data="M 0,0 H 3 V 3 Z"/></VisualBrush.Visual></VisualBrush></Path.Fill></Path>
<Path Data="M 0,0 H 30 V 30 Z"><Path.Fill><VisualBrush Viewbox="0,0,9,9" Viewport="4,4,20,20" ViewboxUnits="Absolute"
 ViewportUnits="Absolute" TileMode="None"><VisualBrush.Visual><Path Fill="#FFFFFF" Data="M 0,0 H 9 V 9 H 0 Z"/>
</VisualBrush.Visual></VisualBrush></Path.Fill></Path>)",
    R"(<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006" xmlns:v="urn:v">
<mc:Choice Requires="v"><v:Circle/></mc:Choice><mc:Fallback><Canvas mc:Ignorable="v" mc:ProcessContent="v:Group" v:a="1">
<v:Group><Path Fill="#808080" Data="M 0,0 H 9 V 9 Z"/></v:Group></Canvas></mc:Fallback></mc:AlternateContent>)",
};

// Seeds have to be whole pages, because run puts its input into the package as it stands. Their
// length also picks their ticket, so editing an entry of kContents can move it to another variant.
fuzzSeeds seeds() {
    // Copied to a vector so that the image brushes built at run time can follow the literals. One
    // canvas in the table looks up the keys b and g without defining them, so they can only come
    // from the /r.dict that it names as its source.
    std::vector<std::string> contents(std::begin(kContents), std::end(kContents));
    contents.push_back(fuzzImagePath("/i.png", "Transform='1,0,0,1,0,0'"));
    // The first four numbers turn the tiles without scaling them, as 0.8 * 0.8 + 0.6 * 0.6 = 1.
    // The point 10,0 goes to 8,6, and the offset of 9 moves it on to 17,6.
    contents.push_back(fuzzImagePath("/a.png", "TileMode='Tile' Transform='0.8,0.6,-0.6,0.8,9,0' Opacity='0.5'"));
    // Swaps the axes and shrinks to a tenth: the point 10,20 goes to 2,1.
    contents.push_back(fuzzImagePath("/i.jpg", "TileMode='FlipX' Transform='0,0.1,0.1,0,0,0'"));
    // Mirrors about the left edge, so x = 5 goes to -5. A viewport to the right of that edge lands
    // off the page, which is then reached only by the repeated tiles.
    contents.push_back(fuzzImagePath("/i.tif", "TileMode='FlipXY' Transform='-1,0,0,1,0,0'"));
    // Shrinks the tiles to a fiftieth, 50 units to 1, so that filling a path takes a great many of
    // them.
    contents.push_back(fuzzImagePath("/a.png", "TileMode='Tile' Transform='0.02,0,0,0.02,0,0'"));
    fuzzSeeds pages;
    for (const std::string& content : contents) {
        pages.push_back(testBytes(testPageMarkup(64, 64, content)));
    }
    return pages;
}

}  // namespace

// The shape is Markup because the input is page text, while fuzzPackage takes a ZIP file and gives
// Archive.
const fuzzTarget kFuzzPage{"page", run, seeds, fuzzShape::Markup};
