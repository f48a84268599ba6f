#include "font/gphFontRip.h"

#include "common/cmnErrorLog.h"
#include "config/cfgBase.h"
#include "platform/palGdi.h"
#include "render/gphOut.h"

gphFontRip::gphFontRip(gphMemMgr& memMgr, const cfgBase& config, const gphOut* out) : gphMemUser(memMgr) {
    constexpr float kRadiansPerDegree = 0.017453292f;
    const float percent = out && out->overstrikePct() ? *out->overstrikePct() : config.boldSimulationEmPercent();
    emboldening_.fraction = percent > 0 ? std::min(percent, 100.f) * 0.01f : 0;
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
