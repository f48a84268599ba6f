#pragma once

#include <xpsfilter/vnxCmm.h>

#include <map>

#include "render/gphBitmap.h"

class xpsProfile;

// Colour management for an output whose module does none: conversions between registered profiles, through the
// exported colour functions. Worlds are built on first use and kept until one of their profiles is removed, or
// until many others have been used since.
// Construction throws when the colour module cannot start; other failures are recorded and answered with false.
class gphOutCmm {
public:
    gphOutCmm();

    // The profile stays its owner's, and is removed before it goes.
    bool profileAdd(xpsProfile& profile);
    void profileRemove(xpsProfile& profile);

    // The result comes with its channel count and flags set.
    bool convertColor(gphProfileId sourceId, const cmnColor_t& color, gphProfileId destinationId, cmnColor_t& result);
    bool convertImage(const gphBitmap& source, gphBitmap& destination);

private:
    struct Release {
        void operator()(VnxCmmContext_t* context) const { VnxCmmDeinit(context); }
        void operator()(VnxCmmWorld_t* world) const { VnxCmmWorldDestroy(world); }
    };
    using World = std::unique_ptr<VnxCmmWorld_t, Release>;

    struct Kept_t {
        World world;
        uint64_t bytes = 0;
        uint64_t lastUse = 0;
    };

    VnxCmmWorld_t* findWorld(gphProfileId sourceId, gphProfileId destinationId, const char* caller);
    World loadKnownWorld(gphProfileId sourceId, gphProfileId destinationId);
    Kept_t buildWorld(gphProfileId sourceId, gphProfileId destinationId);
    void makeRoom(uint64_t bytes);

    std::unique_ptr<VnxCmmContext_t, Release> context_;
    std::map<gphProfileId, xpsProfile*> profiles_;
    std::map<std::pair<gphProfileId, gphProfileId>, Kept_t> worlds_;
    uint64_t uses_ = 0;
};
