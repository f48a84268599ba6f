/*
 * Checks that the renderer's part factory turns image bytes into gphImage parts, whether they come
 * from the archive or from a stream, and that bytes of no known image format give null and a log
 * line.
 */
#include "output/cimPartFactory.h"

#include <gmock/gmock.h>

#include "font/gphFontRipTovl.h"
#include "image/gphImage.h"
#include "render/color/gphColorMgr.h"
#include "render/gphOut.h"
#include "support/image/testImageFiles.h"
#include "support/package/testOpenPackage.h"

namespace {

using enum opcPartType_t;

TEST(cimPartFactory, MakesTheRenderersImagesFromTheArchiveAndFromStreams) {
    struct Device : gphOut {
    } out;
    const cfgBase settings;
    gphMemMgr memMgr(1 << 20);
    gphColorMgr colorMgr(settings, out, memMgr);
    gphFontRipTovl fontRip(memMgr, settings, out);
    cimPartFactory factory(memMgr, colorMgr, fontRip);
    const testOctets file = testTiff{testRaster::rgb(1, 1, {0x123456})}.bytes();
    testOpenPackage job(testPackage().part("/a.tif", file), &factory);
    const auto fromStream = [&](const testOctets& bytes) {
        return job.cache.createFromStream(u"", std::make_shared<cmnStreamMem>(bytes), UnknownImage, job.package);
    };

    // Both ways in get the same TIFF, first with its type given and then with the type left to
    // detection.
    for (opcPart* part : {job.cache.lookup(u"/a.tif", Tiff, job.package), fromStream(file)}) {
        auto* image = dynamic_cast<gphImage*>(part);
        ASSERT_NE(image, nullptr);
        EXPECT_EQ(image->type(), Tiff);
        // The one pixel is 0x123456, so the third byte of the plane is its blue.
        EXPECT_EQ(image->loadNative(image->bounds())->plane(0).data[2], 0x56);
    }
    EXPECT_EQ(fromStream({1, 2, 3, 4}), nullptr);
    EXPECT_EQ(job.log.text(), "xpsImage::TypeDetect: Unrecognized image format\n");

    EXPECT_EQ(xpsPartFactory().create(u"", std::make_shared<cmnStreamMem>(testOctets(4)), UnknownImage, job.package),
              nullptr);
    EXPECT_THAT(job.log.text(), testing::HasSubstr("Unable to determine image type from stream; uri: <nul>"));
}

}  // namespace
