/*
 * Lets a test open an image from bytes, draw it without a real device and compare the pixels as
 * numbers. testImageJob::open puts the image in the package's cache, request describes a drawing
 * of it, and draw has it transformed through create and copies the result into testImagePixels,
 * which then stands alone. The device behind it is testImageOut, which records the colour
 * conversions asked of it and can be told to fail them.
 */
#pragma once

#include <gmock/gmock.h>

#include "geometry/xamlScanner.h"
#include "image/gphImageTransformed.h"
#include "render/color/gphColorMgr.h"
#include "render/color/xpsProfile.h"
#include "render/gphOut.h"
#include "support/image/testImageFiles.h"
#include "support/package/testOpenPackage.h"

// A device whose colour management only re-encodes, and spreads grey over the channels.
struct testImageOut : gphOut {
    bool profileAdd(xpsProfile&) override { return true; }
    bool imageConvert(const gphBitmap& source, gphBitmap& destination, gphHints&) override {
        // Noted before converts is looked at, so a refused conversion counts too.
        sourceSpaces.push_back(source.format().colorSpace);
        gphFormat_t format = source.format();
        gphBitmapStatic view(format, source.bounds(), source.planes());
        if (format.planes[0].channels != 1 || format.planes[0].bits() != 8) {
            return converts && gphBitmap::convert(view, destination);
        }
        // Grey samples are converted as indices into a ramp: 0x80 picks entry 128, which is
        // 0x808080. The ramp must live until convert returns, since the plane holds just its
        // address.
        gphPalette ramp(256, kGphProfileSrgb);
        for (int i = 0; i < 256; ++i) {
            ramp.entries[size_t(i)] = cmnColor_t::rgb8(uint8_t(i), uint8_t(i), uint8_t(i));
        }
        format.planes[0].flags = gphPlaneFormatFlag::Indexed;
        view.plane(0).palette = &ramp;
        return converts && gphBitmap::convert(gphBitmapStatic(format, source.bounds(), view.planes()), destination);
    }

    bool converts = true;
    std::vector<gphProfileId> sourceSpaces;  // one for each conversion
};

// The pixels of a transformed image as 0xAARRGGBB, or kUncovered.
struct testImagePixels {
    static constexpr int64_t kUncovered = -1;

    explicit testImagePixels(gphImageTransformed& image) : area(image.area()) {
        const gphFormat_t& format = image.bitmap().format();
        for (size_t y = 0; y < image.bitmap().height(); ++y) {
            for (size_t x = 0; x < image.bitmap().width(); ++x) {
                const auto byte = [&](const gphBitmap& bitmap, uint32_t index, size_t offset) -> int64_t {
                    const gphPlane_t& plane = bitmap.plane(index);
                    // A plane of one value is not read by rows; it stands for 0 or 255 throughout.
                    return plane.isOneValue() ? plane.isInked() * 255 : plane.rows().row(ptrdiff_t(y))[offset];
                };
                const auto color = [&](size_t c) { return byte(image.bitmap(), 0, x * 3 + c); };
                const int64_t alpha = format.hasAlpha() ? byte(image.bitmap(), 1, x) : 0;
                // Coverage has one bit a pixel, highest bit first: x = 10 is bit 5 of byte 1.
                const bool covered = byte(image.coverage(), 0, x / 8) >> (7 - x % 8) & 1;
                // In 64 bits an alpha of 255 does not reach the sign, so no colour can equal
                // kUncovered.
                values.push_back(covered ? alpha << 24 | color(0) << 16 | color(1) << 8 | color(2) : kUncovered);
            }
        }
    }

    // Takes device positions. In an area that starts at (-1,-1) and is 5 wide, (0,0) is value 1 *
    // 5 + 1 = 6. An x outside the area can land in a neighbouring row instead of throwing.
    int64_t at(int x, int y) const { return values.at(size_t((y - area.top) * area.width() + x - area.left)); }

    cmnRect_t area;
    std::vector<int64_t> values;
};

// The only parts that an image asks for are the profiles that it carries.
struct testProfileFactory : opcPartFactory {
    using opcPartFactory::create;
    std::unique_ptr<opcPart> create(cmnStringView name, cmnStreamRef stream, opcPartType_t,
                                    opcPackage& package) override {
        return std::make_unique<xpsProfile>(name, std::move(stream), package);
    }
};

// All that images stand on. They are 96 dpi, and are drawn in a device's own RGB unless told otherwise.
template <class Out = testImageOut>
struct testImageJob {
    explicit testImageJob(uint64_t budget = 64 << 20) : memMgr(budget) {}

    gphImage& open(const testOctets& file) {
        const auto stream = std::make_shared<cmnStreamMem>(file);
        const opcPartType_t type = xpsImage::TypeDetect(*stream);
        return job.cache.emplace<gphImage>(memMgr, u"/i", stream, type, job.package, colorMgr);
    }

    void setMethod(cfgResample method) { config.settings().upscaleMethod = config.settings().downscaleMethod = method; }

    // The whole image on a viewport of its own size.
    static gphImageRequest_t request(gphImage& image, const cmnMatrix_t& matrix = {}, gphFormatId id = kGphFormatRgb) {
        gphFormat_t format = gphFormat_t::init(id);
        format.colorSpace = kGphProfileDevice1;
        const cmnRectF_t box = cmnRectF_t::from(image.bounds());
        // The clip is wide enough to leave small drawings whole; a test further out, say at x =
        // 69000, must set its own.
        return {box, box, matrix, format, {-9999, -9999, 9999, 9999}};
    }

    gphImageTransformedRef create(gphImage& image, const gphImageRequest_t& wanted) {
        return gphImageTransformed::create(image, wanted, context);
    }

    testImagePixels draw(gphImage& image, const gphImageRequest_t& wanted) {
        const gphImageTransformedRef transformed = create(image, wanted);
        // When create gives nothing, the log's text tells the test why.
        if (!transformed) {
            throw std::runtime_error(job.log.text());
        }
        return testImagePixels(*transformed);
    }

    // The order matters, as members are built downwards and destroyed upwards: colorMgr takes the
    // three above it, and the images in job go before the two managers they were given.
    cfgBase config;
    Out out;
    gphMemMgr memMgr;
    gphColorMgr colorMgr{config, out, memMgr};
    testProfileFactory factory;
    testOpenPackage job{testPackage(), &factory};
    xamlScanner scanner;
    gphHints hints = 0;
    gphImageContext_t context{out, config, scanner, hints};
};
