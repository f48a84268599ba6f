// Image files, from their headers to scaled, turned and masking pixels on a page.

#include "common/cmnFormat.h"
#include "fuzzPrint.h"
#include "support/image/testImageFiles.h"

namespace {

// The size of the input picks one of five pages, so an input always meets the same page. `name` is
// both the part's name and the reference in the markup, and its extension goes with the format.
// The result is that of the print.
bool print(const std::string& name, fuzzInput input) {
    // Uses the image for its opacity only. The viewbox reaches far past the small seeds, so most
    // of the masked area lies outside their pixels.
    const std::string mask = cmnFormat(
        "<Path Fill='#0000FF' Data='M 0,0 H 20 V 20 Z'><Path.OpacityMask><ImageBrush ImageSource='%s' "
        "Viewbox='1,1,900,900' Viewport='0,0,20,20' ViewboxUnits='Absolute' ViewportUnits='Absolute'/>"
        "</Path.OpacityMask></Path>",
        name);
    // In turn: upright along with the mask, rotated with mirrored tiles, axes swapped at a tenth
    // of the size, shrunk to a fiftieth and repeated, and skewed upside down at half opacity.
    const std::string contents[] = {fuzzImagePath(name) + mask,
                                    fuzzImagePath(name, "TileMode='FlipXY' Transform='0.8,0.6,-0.6,0.8,9,0'"),
                                    fuzzImagePath(name, "Transform='0,0.1,0.1,0,4,4'"),
                                    fuzzImagePath(name, "TileMode='Tile' Transform='0.02,0,0,0.02,0,0'"),
                                    fuzzImagePath(name, "Opacity='0.5' Transform='0.2,0,0.1,-0.3,9,30'")};
    testPackage job(kFuzzStored);
    job.part(name, fuzzText(input)).page(testPageMarkup(64, 64, contents[input.size() % std::size(contents)]), {name});
    return fuzzPrint(job.bytes(), input.size());
}

// Nine pixels of one bit do not fill their second byte, and seven rows do not fill a block of
// eight, so even the smallest seeds have padding.
testRaster noise(int channels, int depth) { return testRaster::noise(9, 7, channels, depth); }

fuzzBytes grayProfile() { return fuzzBuiltInProfile("sGray.icm"); }

// Bytes that all name a filter, and more than enough of them: pixel data for whatever small header comes before it.
testPng::Chunk anyPixels() {
    fuzzBytes data(6000);
    for (size_t i = 0; i < data.size(); ++i) {
        // The remainders stay within 0 to 4, the five filters of PNG, so a row may start at any
        // offset and still find a valid one.
        data[i] = uint8_t(i % 17 % 5);
    }
    return {"IDAT", testDeflate(data)};
}

fuzzSeeds pngSeeds() {
    // The palette of the two-bit image has four entries, one for each index its pixels can hold.
    // The last two files add the data of anyPixels to their own, which leaves enough when a
    // mutation changes the header.
    const testPng files[] = {
        {.raster = noise(1, 1)},
        {.raster = noise(1, 4), .chunks = {{"tRNS", {0, 3}}}, .interlaced = true},
        {.raster = noise(1, 8),
         .chunks = {{"iCCP",
                     [] {
                         testOctets data = testDeflate(grayProfile());
                         // The chunk wants a name, its closing zero and the compression method
                         // ahead of the deflated profile: three bytes.
                         data.insert(data.begin(), {'p', 0, 0});
                         return data;
                     }()}}},
        {.raster = noise(1, 2), .palette = noise(3, 8).part(0, 0, 4, 1).bytes(), .chunks = {{"tRNS", {0, 128}}}},
        {.raster = noise(2, 16)},
        {.raster = noise(3, 8), .chunks = {{"pHYs", {0, 0, 14, 0, 0, 0, 20, 0, 1}}, {"tRNS", {0, 1, 0, 2, 0, 3}}}},
        {.raster = noise(3, 16), .chunks = {{"gAMA", testBigEndian({45455})}}},
        {.raster = noise(4, 8), .interlaced = true},
        {.raster = noise(1, 8), .chunks = {{"tRNS", {0, 1}}, anyPixels()}},
        {.raster = noise(1, 8), .palette = noise(3, 8).bytes(), .chunks = {anyPixels()}, .interlaced = true},
    };
    fuzzSeeds seeds;
    for (const testPng& file : files) {
        seeds.push_back(file.bytes());
    }
    return seeds;
}

fuzzSeeds jpegSeeds() {
    using namespace std::string_view_literals;
    // The header has to come as a string_view literal: it has zeros inside, at which a plain C
    // string would end.
    const auto marker = [](int number, std::string_view header, fuzzBytes data) {
        data.insert(data.begin(), header.begin(), header.end());
        return std::pair(number, data);
    };
    // One directory: the two resolutions and their unit.
    const fuzzBytes exif = testBigEndian({0x4D4D002A, 8, 0x0003011A, 0x00050000, 0x00010000, 0x0034011B, 0x00050000,
                                          0x00010000, 0x00340128, 0x00030000, 0x00010002, 0, 0, 150, 1});
    return {testJpeg{.raster = noise(1, 8), .markers = {marker(2, "ICC_PROFILE\0\1\1"sv, grayProfile())}}.bytes(),
            testJpeg{.raster = noise(3, 8), .densityUnit = 1, .density = 72, .restartRows = 1}.bytes(),
            testJpeg{.raster = noise(3, 8), .markers = {marker(1, "Exif\0\0"sv, exif)}}.bytes(),
            testJpeg{.raster = noise(4, 8)}.bytes()};
}

fuzzSeeds tiffSeeds() {
    // Sixteen indices of four bits need 3 * 16 = 48 entries in the colour map. Eight rows per
    // strip hold all seven rows of the JPEG-compressed file in one strip. Extra samples are
    // counted in the raster's channels: 4 is RGB with one more, 5 is CMYK with one more.
    const testTiff files[] = {
        {.raster = noise(1, 1), .photometric = 0, .compression = 4},
        {.raster = noise(1, 1), .photometric = 1, .compression = 3, .resolution = 200},
        {.raster = noise(1, 4), .photometric = 3, .colorMap = std::vector<uint16_t>(48, 0x8000)},
        {.raster = noise(1, 8), .photometric = 1, .compression = 32773, .profile = grayProfile()},
        {.raster = noise(1, 16), .photometric = 0, .bigEndian = true},
        {.raster = noise(3, 8), .compression = 5, .resolution = 40, .resolutionUnit = 3},
        {.raster = noise(3, 8), .compression = 7, .rowsPerStrip = 8},
        {.raster = noise(4, 8), .extraSamples = {1}},
        {.raster = noise(4, 16), .extraSamples = {2}},
        {.raster = noise(4, 8), .photometric = 5},
        {.raster = noise(5, 8), .photometric = 5, .extraSamples = {2}},
    };
    fuzzSeeds seeds;
    for (const testTiff& file : files) {
        seeds.push_back(file.bytes());
    }
    return seeds;
}

// The two files in the middle differ only in how the alpha channel is stored, apart from the
// colours or among them.
fuzzSeeds hdPhotoSeeds() {
    return {testWmp{.raster = noise(3, 8), .profile = grayProfile()}.bytes(),
            testWmp{noise(4, 8), 0x0F, testWmp::Alpha::Planar}.bytes(),
            testWmp{noise(4, 8), 0x0F, testWmp::Alpha::Interleaved}.bytes(), testWmp{noise(1, 1), 0x05}.bytes()};
}

}  // namespace

// print() needs a part name, which a plain target function has no room for, so each lambda
// supplies its own.
const fuzzTarget kFuzzPng{"png", [](fuzzInput input) { return print("/i.png", input); }, pngSeeds};
const fuzzTarget kFuzzJpeg{"jpeg", [](fuzzInput input) { return print("/i.jpg", input); }, jpegSeeds};
const fuzzTarget kFuzzTiff{"tiff", [](fuzzInput input) { return print("/i.tif", input); }, tiffSeeds};
const fuzzTarget kFuzzHdPhoto{"hdphoto", [](fuzzInput input) { return print("/i.wdp", input); }, hdPhotoSeeds};
