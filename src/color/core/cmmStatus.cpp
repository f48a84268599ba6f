#include "color/core/cmmStatus.h"

#include <cstdio>

cmmError::cmmError(cmmStatus_t status) : status_(status) {
    std::snprintf(text_, sizeof text_, "Color management status 0x%08x", static_cast<unsigned>(status));
}

cmmResult_t cmmStatusToResult(cmmStatus_t status) {
    struct Range {
        uint32_t first;
        uint32_t last;
        cmmResult_t result;
    };
    // The ranges take in the reserved codes between the named ones.
    constexpr Range kRanges[] = {
        {0x10200000, 0x10200000, cmmResult_t::Failure}, {0x10202000, 0x10205000, cmmResult_t::OutOfMemory},
        {0x10206000, 0x10208000, cmmResult_t::Open},    {0x10209000, 0x10209000, cmmResult_t::Created},
        {0x1020a000, 0x1020a000, cmmResult_t::Delete},  {0x1020b000, 0x1020c000, cmmResult_t::Transfer},
        {0x10400000, 0x1040a000, cmmResult_t::Profile},
    };
    const auto code = static_cast<uint32_t>(status);
    for (const Range& range : kRanges) {
        if (code >= range.first && code <= range.last) {
            return range.result;
        }
    }
    return cmmResult_t::Other;
}
