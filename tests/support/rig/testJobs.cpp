/*
 * Builds complete XPS packages in memory from generated markup, fonts, images and print tickets.
 * Two functions make fixed documents, a small and a rich one, which share the font of
 * testShapesFont; the others wrap markup or a part that the caller supplies. Parts are tied
 * together by name alone, so a name has to agree in the markup, in the part and in the list of
 * parts given with the page.
 */
#include "support/rig/testJobs.h"

#include "common/cmnFormat.h"
#include "support/fontdata/testSfnt.h"
#include "support/image/testImageFiles.h"
#include "support/job/testTicket.h"

// Glyph 0 is empty, and the character map sends 'a' to the square and 'b' to the triangle, so a
// text of "abba" draws both shapes twice.
std::vector<uint8_t> testShapesFont(size_t padding) {
    testSfnt font = testTrueType(
        {{}, testSimpleGlyph({testRectangle(0, 0, 500, 500)}), testSimpleGlyph({{{0, 0}, {250, 700}, {500, 0}}})});
    font.tables["cmap"] = testCmap({{3, 1, testSegmentMap('a', 'b', 1)}});
    // The extra table makes the file larger without touching the glyphs. It has 4 bytes even when
    // no padding is asked for.
    font.tables["pad "].resize(padding + 4);
    return font.build();
}

testPackage testSmallJob(testZipForm form, size_t fontPadding) {
    // The brush enlarges its 8 by 8 viewbox five times. In the canvas two opacities multiply: the
    // stroke's alpha of 0x80, about a half, under the canvas's 0.5 leaves about a quarter.
    const std::string content =
        testFilled(40, testImageBrush("Viewbox='0,0,8,8' Viewport='0,0,40,40'", "/image.png")) +
        "<Glyphs FontUri='/font.ttf' FontRenderingEmSize='20' OriginX='10' OriginY='70' UnicodeString='abba' "
        "Fill='#000080'/>"
        "<Canvas Opacity='0.5'><Path Fill='#FF0000' Data='M20,20 H70 V65 H20 Z'/>"
        "<Path Stroke='#8000FF00' StrokeThickness='5' Data='M5,90 C30,0 60,0 90,90'/></Canvas>";
    testPackage job(form);
    // An XPS unit is 1/96 inch, so at 120 dpi this page of 96 units is 120 pixels a side.
    job.jobTicket(testTicket(testResolution(120) + testFeature("psk:PageMirrorImage", "psk:MirrorImageWidth")))
        .part("/font.ttf", testShapesFont(fontPadding))
        .part("/image.png", testPng{testRaster::noise(8, 8, 4, 8)}.bytes())
        .page(testPageMarkup(96, 96, content), {"/font.ttf", "/image.png"});
    return job;
}

testPackage testRichJob() {
    // The element name is needed four times, for both tags of the brush and of its stops, with the
    // attributes in second place among the arguments. The stops run from opaque red to blue at
    // about half alpha.
    const auto gradient = [](const char* kind, const char* attributes) {
        return cmnFormat(
            "<%s MappingMode='Absolute' SpreadMethod='Reflect' %s><%s.GradientStops>"
            "<GradientStop Color='#FF0000' Offset='0'/><GradientStop Color='#800000FF' Offset='1'/>"
            "</%s.GradientStops></%s>",
            kind, attributes, kind, kind, kind);
    };
    // This brush sits in a part of its own, which the first page reaches through the Source of its
    // resources. Each tile enlarges a 4 by 4 viewbox to 16 by 16, and its path has an scRGB
    // colour.
    const std::string dictionary =
        "<ResourceDictionary xmlns='http://schemas.microsoft.com/xps/2005/06' "
        "xmlns:x='http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key'>"
        "<VisualBrush x:Key='tiles' TileMode='FlipXY' Viewbox='0,0,4,4' ViewboxUnits='Absolute' Viewport='0,0,16,16' "
        "ViewportUnits='Absolute'><VisualBrush.Visual><Path Fill='sc#0.5,0.1,0.9' Data='M0,0 H4 L0,3 Z'/>"
        "</VisualBrush.Visual></VisualBrush></ResourceDictionary>";
    // An opacity mask uses only the alpha of its brush, so the radial gradient fades the canvas
    // from full to about half. Dashes are measured in stroke widths: '2 1' at a thickness of 4
    // gives dashes of 8 units and gaps of 4.
    const std::string brushes =
        "<FixedPage.Resources><ResourceDictionary Source='/shared.dict'/></FixedPage.Resources>"
        "<Path Fill='{StaticResource tiles}' Data='M0,0 H96 V96 Z'/>" +
        testFilled(20, gradient("LinearGradientBrush", "StartPoint='0,0' EndPoint='12,6'")) +
        "<Canvas Clip='M0,0 L96,20 20,96 Z'><Canvas.OpacityMask>" +
        gradient("RadialGradientBrush", "Center='9,9' GradientOrigin='8,8' RadiusX='12' RadiusY='9'") +
        "</Canvas.OpacityMask><Path Stroke='#008000' StrokeThickness='4' StrokeDashArray='2 1' "
        "Data='M4,4 A9,9 0 1 1 20,20'/></Canvas>";
    // The transform of the tiled photograph is a pure rotation of about 37 degrees, as 0.8 and 0.6
    // squared add up to 1. The last Glyphs element picks the square by index at an em of 2,000:
    // 500 of 1,024 units become about 977, which reach from -900 to about 77 and so cross the
    // page's left and top edges.
    const std::string pictures =
        testFilled(90, testImageBrush(
                           "Viewbox='0,0,8,8' Viewport='0,0,30,30' TileMode='Tile' Transform='0.8,0.6,-0.6,0.8,0,0'",
                           "/photo.jpg")) +
        testFilled(50, testImageBrush("Viewbox='0,0,8,8' Viewport='0,0,50,50' Opacity='0.7'", "/cmyk.tif")) +
        "<Glyphs FontUri='/cff.ttf' FontRenderingEmSize='30' OriginX='4' OriginY='80' UnicodeString='Sg' "
        "StyleSimulations='BoldSimulation' Fill='#000000'/>"
        "<Glyphs FontUri='/font.ttf' FontRenderingEmSize='2000' OriginX='-900' OriginY='20' Indices='1' "
        "Fill='#40FF00FF'/>";
    // The feature refers to its values by parameter name, so each name has to be the same in the
    // parameter and in the reference.
    const std::string watermark =
        testParameter("psk:PageWatermarkText", "DRAFT") + testParameter("zel:PageWatermarkFont", "Liberation Sans") +
        testFeature(
            "psk:PageWatermark", "psk:Text",
            testScoredRef("psk:Text", "psk:PageWatermarkText") + testScoredRef("zel:Font", "zel:PageWatermarkFont"));
    // A ticket is XML, so a file can travel inside it only as text, here base64.
    const auto embedded = [](const std::vector<uint8_t>& file) {
        return testEmbedded(palToUtf8(palBase64Encode(file)));
    };
    const std::string logo = testParameter("zel:PageFile", "logo.png") +
                             testFeature("psk:PageWatermark", "zel:Image",
                                         testScoredRef("zel:File", "zel:PageFile",
                                                       embedded(testPng{testRaster::noise(8, 8, 3, 8)}.bytes())));
    // The overlay is a whole package of its own, which is turned into bytes and embedded in the
    // ticket of the second document.
    const testPackage form =
        testPackage().page(testPageMarkup(96, 96, "<Path Fill='#804000' Data='M96,96 H80 V80 Z'/>"));
    const std::string overlay =
        testFeature("zel:DocumentOverlay", "zel:Include", "",
                    testFeature("zel:Overlay", "", testScored("zel:File", "form.xps", embedded(form.bytes()))));
    const std::string twoUp = testNUp(2);
    const std::string copies = testParameter("psk:DocumentCopiesAllPages", 2);

    testPackage job({.descriptor = true});
    // Tickets come at three levels: duplex for the job, layout and watermarks for each document,
    // and colour for the last page. A page belongs to the document begun before it, so the order
    // of this chain matters: the first document gets two pages, enough to fill one two-up side.
    job.interleaved()
        .jobTicket(testTicket(testFeature("psk:JobDuplexAllDocumentsContiguously", "psk:TwoSidedLongEdge")))
        .document(testTicket(twoUp + logo))
        .part("/shared.dict", dictionary)
        .page(testPageMarkup(96, 96, brushes), {"/shared.dict"})
        .part("/font.ttf", testShapesFont())
        .part("/cff.ttf", testInstalledFont(kTestNimbusOtf))
        .part("/photo.jpg", testJpeg{testRaster::noise(8, 8, 3, 8)}.bytes())
        .part("/cmyk.tif", testTiff{.raster = testRaster::noise(8, 8, 4, 8), .photometric = 5}.bytes())
        .page(testPageMarkup(96, 96, pictures), {"/font.ttf", "/cff.ttf", "/photo.jpg", "/cmyk.tif"})
        .document(testTicket(copies + watermark + overlay))
        .page(testPageMarkup(96, 96, "<Path Fill='#00FFFF' Data='M0,0 H9 V9 Z'/>"), {},
              testTicket(testFeature("psk:PageOutputColor", "psk:Color")));
    return job;
}

testPackage testPageJob(const std::string& content, const std::string& ticket, double size) {
    // The ticket argument is a run of features or parameters, not a whole ticket, since it is
    // joined to the resolution inside one. At 600 dpi a size of 96 gives 600 pixels a side, and
    // 192 gives 1,200.
    return testPackage().jobTicket(testTicket(testResolution(600) + ticket)).page(testPageMarkup(size, size, content));
}

testPackage testPartJob(const std::string& name, const std::vector<uint8_t>& data, const std::string& content) {
    return testPackage().part(name, data).page(testPageMarkup(96, 96, content), {name});
}

testPackage testImageFileJob(const std::string& name, const std::vector<uint8_t>& file, const char* viewbox) {
    // The part name doubles as the image source. Whatever the viewbox selects is stretched to 9 by
    // 9 units, so the default of 8 by 8 grows by an eighth.
    return testPartJob(name, file,
                       testFilled(9, cmnFormat("<ImageBrush ImageSource='%s' Viewbox='%s' ViewboxUnits='Absolute' "
                                               "Viewport='0,0,9,9' ViewportUnits='Absolute'/>",
                                               name, viewbox)));
}
