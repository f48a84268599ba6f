// A monochrome laser printer's module, made of nothing but the exported helpers.

#include <gtest/gtest.h>

#include "support/bilevel/testBilevel.h"
#include "support/image/testImageFiles.h"
#include "support/print/testPrinter.h"
#include "support/recorder/testRecorder.h"

namespace {

struct Laser : testRecorder {
    static constexpr uint32_t kSize = 96;

    Laser() {
        media = [this](VnoMediaFormat_t& answer) { answer.format1 = answer.format2 = format; };
        customize = [](VnoModuleTable& table) {
            table.textureColor = [](void* context, uint32_t, uint8_t*, const uint8_t* gray, VnoTexture_t* texture) {
                auto& self = static_cast<Laser&>(Of(context));
                return self.helpers->VnxHalftoneTextureColor(self.halftone, self.helperContext, gray, texture);
            };
            table.textureImage = [](void* context, uint8_t*, const VnoBand_t* image, VnoTexture_t* texture) {
                auto& self = static_cast<Laser&>(Of(context));
                return self.helpers->VnxHalftoneTextureImage(self.halftone, self.helperContext, image, texture);
            };
        };
        onCall = [this](const std::string& call) {
            return call == "job" ? screensLoad() : call == "/side" ? sideSend() : VNO_ERR_SUCCESS;
        };
        format.planes[0].flags = VNO_FORMAT_PLANE_WHITE_HI;
    }
    ~Laser() { VnxHalftoneDestroy(halftone); }

    int32_t screensLoad() {
        const std::vector<uint8_t> set = testScreenSet({testOrderedDither(VNX_HTID_GRAY)});
        const VnxResource_t resources[] = {{"Screens", "dither", set.data(), set.size()}, {}};
        const VnxDataSource_t source{VNX_SOURCE_RESOURCE, resources, 0, "Screens", "dither"};
        const VnxHalftoneChannel_t channel{VNX_HTID_GRAY, 1};
        halftone = helpers->VnxHalftoneCreate();
        return helpers->VnxHalftoneLoad(halftone, &source, &format, 1, &channel);
    }

    int32_t sideSend() {
        const auto send = [](void* context, uint8_t** bytes, uint32_t* size) {
            auto& self = *static_cast<Laser*>(context);
            self.helpers->VnxJobDataWrite(self.helperContext, self.buffer, *size);
            *bytes = self.buffer;
            *size = sizeof self.buffer;
        };
        VnxJBIGEncoder_t* encoder = helpers->VnxJBIGEncoderInit(kSize, VNX_JBIGFLAG_DEFAULT, send, this);
        const VnxJBIGSize_t size{kSize, kSize};
        helpers->VnxJBIGImageBegin(encoder, &size, 32);
        for (uint32_t y = 0; y < kSize; ++y) {
            uint8_t line[kSize / 8] = {};
            for (uint32_t x = 0; x < kSize; ++x) {
                line[x / 8] |= uint8_t((sides.back().pixel(int32_t(x), int32_t(y)) == 0u) << (7 - x % 8));
            }
            helpers->VnxJBIGImageBandAdd(encoder, line, 1, sizeof line);
        }
        const int32_t result = helpers->VnxJBIGImageEnd(encoder);
        helpers->VnxJBIGEncoderDeinit(encoder);
        return result;
    }

    VnoRasterFormat_t format = testRasterFormat(1, VNO_FORMAT_SGRAY | VNO_FORMAT_WHITE_HI, 8, 1, 1);
    VnxHalftone_t* halftone = nullptr;
    uint8_t buffer[64] = {};
};

TEST(BilevelJob, AColourAndAnImageComeOutHalftonedAndCoded) {
    testPackage job;
    job.part("/halves.png", testPng{testRaster::rgb(2, 1, {0x404040, 0xC0C0C0})}.bytes());
    job.page(testPageMarkup(96, 96, R"(
        <Path Fill="#808080" Data="M5,3 H90 V40 H5 Z"/>
        <Path Data="M11,50 H81 V90 H11 Z"><Path.Fill>
            <ImageBrush ImageSource="/halves.png" Viewbox="0,0,2,1" Viewport="11,50,70,40" ViewboxUnits="Absolute"
                        ViewportUnits="Absolute"/>
        </Path.Fill></Path>)"),
             {"/halves.png"});
    Laser module;
    testPrinter printer;
    printer.name = module.printerName();
    printer.printer.data.setString(u"Ocm", testRecorder::Path());
    const testPrintout out = printer.print(job);
    ASSERT_EQ(out.events, "");

    const testBilevelImage_t page = testJbigDecode(out.data);
    const testScreen_t screen = testOrderedDither(0);
    for (int y = 0; y < 96; ++y) {
        for (int x = 0; x < 96; ++x) {
            const auto inside = [&](const cmnRect_t& rect) { return rect.contains({x, y, x + 1, y + 1}); };
            const int gray = inside({5, 3, 90, 40})     ? 128
                             : inside({11, 50, 46, 90}) ? 64
                             : inside({46, 50, 81, 90}) ? 192
                                                        : 255;
            ASSERT_EQ(page.at(x, y), gray < screen.thresholds[y % 8 * 8 + x % 8]) << x << "," << y;
        }
    }
}

}  // namespace
