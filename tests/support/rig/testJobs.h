// Good jobs for the surroundings to fail under.
#pragma once

#include "support/basic/testMarkup.h"
#include "support/package/testPackage.h"

// One page with text, an image, transparency and a ticket. The font is "/font.ttf" and the image "/image.png".
testPackage testSmallJob(testZipForm form = {}, size_t fontPadding = 0);
// Two interleaved documents that take most roads: layout stages, watermarks, an overlay, every kind of brush, a remote
// dictionary, JPEG and TIFF, a CFF font, CMYK and scRGB.
testPackage testRichJob();

// A TrueType font whose glyph 1 is a square, and 2 a triangle.
std::vector<uint8_t> testShapesFont(size_t padding = 0);

// One page at 600 dpi.
testPackage testPageJob(const std::string& content, const std::string& ticket = {}, double size = 96);
// One small page that uses a part, and one that shows the image in it.
testPackage testPartJob(const std::string& name, const std::vector<uint8_t>& data, const std::string& content);
testPackage testImageFileJob(const std::string& name, const std::vector<uint8_t>& file,
                             const char* viewbox = "0,0,8,8");
