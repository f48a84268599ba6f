/*
 * Works out the slant of simulated italics once, when a rasteriser is made, and logs failed GDI
 * calls for rasterisers and strikes.
 */
#include "font/gphFontRip.h"

#include "common/cmnErrorLog.h"
#include "config/cfgBase.h"
#include "platform/palGdi.h"

gphFontRip::gphFontRip(gphMemMgr& memMgr, const cfgBase& config) : gphMemUser(memMgr) {
    constexpr float kRadiansPerDegree = 0.017453292f;
    // As y runs downwards, the negative tangent leans tops to the right: at 20 degrees, a point 10
    // above the baseline moves 3.64.
    italicShear_ = {1, 0, -std::tan(config.italicSimulationShearDegrees() * kRadiansPerDegree), 1, 0, 0};
}

void gphFontRip::recordGdiFailure(const char* function, const char* call) const noexcept {
    try {
        cmnErrorLog::Record(cmnErrorCategory::Font, cmnErrorCode::Failure, function, "%s failed; err: %d", call,
                            gdi()->lastError());
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Font, function, exception);
    }
}
