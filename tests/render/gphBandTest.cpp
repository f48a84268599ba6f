/*
 * Checks how a band divides an area into strips of rows, and how much memory it asks for on the
 * way. The stub output supplies the device's limits through its answers, records each requested
 * size and can refuse. The tests walk a band with first and next until these report that it is
 * done, adding up the rows seen, or force resize to fail and compare the log.
 */
#include "render/gphBand.h"

#include <gmock/gmock.h>

#include "config/cfgBase.h"
#include "render/gphOut.h"
#include "support/basic/testErrorLog.h"

namespace {

struct Out : gphOut {
    using gphOut::answers_;
    uint8_t* bandAlloc(uint64_t size, uint32_t alignment) override {
        // Recorded before the refusal is decided, so a refused request is listed too.
        requests.push_back(size);
        return refuses ? nullptr : gphOut::bandAlloc(size, alignment);
    }
    std::vector<uint64_t> requests;
    bool refuses = false;
};

const gphFormat_t kColor = gphFormat_t::init(kGphFormatBgr), kGray = gphFormat_t::init(kGphFormatGray);

}  // namespace

TEST(gphBand, RowsFollowTheBudgetAndTheDevice) {
    // A row takes 300 bytes.
    const struct {
        // Both are in bytes, and a deviceLimit of 0 sets no limit. 6000 / 300 gives 20 rows, and a
        // limit of 3000 cuts that to 10. A budget of 1 still yields 8 rows.
        uint32_t budget, deviceLimit;
        // A plain height such as 3 is taken as it is, up to the rows there are. A multiple rounds
        // the budget's 20 rows down to 16, but a multiple of 32 gives 32 rows although that
        // exceeds the budget. A multiple of 0 changes nothing.
        VnoBandHeight_t height;
        int32_t sideRows;
        std::vector<uint32_t> bands;
    } cases[] = {
        {6000, 0, {}, 45, {20, 20, 5}},
        {6000, 3000, {}, 25, {10, 10, 5}},
        {1, 0, {}, 17, {8, 8, 1}},
        {6000, 0, {0, 3}, 7, {3, 3, 1}},
        {6000, 0, {VNO_BAND_HEIGHT_MULTIPLE, 16}, 33, {16, 16, 1}},
        {6000, 0, {VNO_BAND_HEIGHT_MULTIPLE, 32}, 33, {32, 1}},
        {6000, 0, {VNO_BAND_HEIGHT_MULTIPLE, 0}, 21, {20, 1}},
        {6000, 0, {0, UINT32_MAX}, 7, {7}},
        {6000, 0, {}, 0, {}},
    };
    for (const auto& c : cases) {
        cfgBase config;
        config.settings().memBand = c.budget;
        Out out;
        out.answers_ = {.caps = VNO_CAPS_TRIM_ALIGN, .bandHeight = c.height, .bandSizeMax = c.deviceLimit};
        // 110 - 10 is 100 pixels, at three bytes in the larger of the two formats. The area starts
        // at row -3, so the bottom is shifted too, to leave sideRows rows.
        gphBand band(kGray, kColor, {10, -3, 110, c.sideRows - 3}, config, out);
        std::vector<uint32_t> bands;
        cmnRect_t rect;
        int32_t top = -3;
        // Both calls return true once no band is left, so an area without rows never enters the
        // loop.
        for (bool done = band.first(rect); !done; done = band.next(rect)) {
            EXPECT_EQ(rect, band.bounds());
            // The exchange yields the previous bottom and stores this one, so a gap or an overlap
            // between bands fails.
            EXPECT_EQ(rect.top, std::exchange(top, rect.bottom));
            bands.size() % 2 ? band.useRenderFormat() : band.useOutputFormat();
            band.clear(false);
            bands.push_back(band.height());
        }
        EXPECT_EQ(bands, c.bands) << &c - cases;
        // One request serves the whole walk, sized for the first band: 300 * 20 = 6000 bytes in
        // the first case. An empty area requests nothing.
        EXPECT_EQ(out.requests, c.bands.empty() ? std::vector<uint64_t>{} : std::vector<uint64_t>{300 * c.bands[0]});
    }
}

TEST(gphBand, PlanesOfALowerResolutionLoseNoRows) {
    gphFormat_t format = gphFormat_t::init(kGphFormatPlanes1, {600, 600});
    format.addPlane(gphPlaneFormatFlag::InkOnes, 8);
    // A third of the resolution each way, so the 30 by 60 area holds 10 by 20 pixels of this
    // plane.
    format.addPlane(gphPlaneFormatFlag::InkOnes, 8).sampling = {200, 200};
    format.flags.set(gphFormatFlag::MixedSampling);
    const cfgBase config;
    // Heights of 1, 4 and 5 don't divide evenly by the three fine rows behind a coarse one.
    // Rounding each band by itself would lose or repeat coarse rows, and the sum would miss 20.
    for (const uint32_t rows : {0, 1, 4, 5, 6}) {
        Out out;
        out.answers_ = {.bandHeight = {0, rows}};
        gphBand band(format, format, {0, 0, 30, 60}, config, out);
        cmnRect_t rect;
        uint32_t coarse = 0;
        for (bool done = band.first(rect); !done; done = band.next(rect)) {
            const gphPlane_t& last = band.plane(1);
            coarse += last.height;
            // The end of the last plane, measured from the start of the first, has to lie within
            // the memory requested.
            EXPECT_LE(size_t(last.data - band.plane(0).data) + last.stride * last.height, out.requests.at(0));
            EXPECT_EQ(last.width, 10u);
        }
        EXPECT_EQ(coarse, 20u) << rows;
    }
}

TEST(gphBand, FailuresAreRecordedAndThrown) {
    testErrorLog log;
    const cfgBase config;
    Out out;
    gphBand band(kColor, kGray, {0, 0, 10, 4}, config, out);
    // The constructor's rectangle sets the maximum of 10 by 4, so 11 is too wide. The later resize
    // to 10 by 4 fits and gets as far as the allocation, which the stub refuses.
    EXPECT_THROW(band.resize(11, 4), cmnException);
    out.refuses = true;
    EXPECT_THROW(band.resize(10, 4), cmnException);
    EXPECT_EQ(log.text(),
              "gphBand::resize: Cannot resize band beyond maximum dimensions; max:(10,4), dim(11,4)\n"
              "gphBand::resize: Output module failed to allocate band memory; err: 0\n");
}
