#pragma once

#include "render/color/gphLruCache.h"

class gphOut;

// Converts solid colours through the output, and remembers the most recent results.
class gphColorCache {
public:
    gphColorCache(gphOut& out, uint32_t nodeLimit) : out_(out), nodeLimit_(nodeLimit) {}

    // A failure is recorded.
    bool convertColor(gphProfileId sourceId, const cmnColor_t& source, gphProfileId destinationId,
                      cmnColor_t& destination, gphHints& hints);
    void flush() { colors_.clear(); }

private:
    struct Result_t {
        cmnColor_t color;
        bool askedReversed;
    };

    gphOut& out_;
    uint32_t nodeLimit_;
    gphLruCache<Result_t> colors_;
};
