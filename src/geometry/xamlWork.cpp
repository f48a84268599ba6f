#include "geometry/xamlWork.h"

// A real page either covers its sheet a modest number of times or takes many bytes to describe. The first is allowed
// for in full up to a letter sheet at 600 dpi; beyond that a job could buy minutes merely by asking for a large sheet.
uint64_t xamlWork::AllowanceFor(const cmnRect_t& sheet, uint64_t jobBytes) {
    constexpr uint64_t kForAnySide = 1'000'000'000'000;
    constexpr uint64_t kPerByte = 8'000'000, kPerPixel = 40'000, kMorePerCommonPixel = 170'000;
    constexpr uint64_t kCommonPixels = 1 << 25, kLargestJob = uint64_t(1) << 40;
    const uint64_t pixels = sheet.pixelCount();
    return kForAnySide + kPerPixel * pixels + kMorePerCommonPixel * std::min(pixels, kCommonPixels) +
           kPerByte * std::min(jobBytes, kLargestJob);
}
