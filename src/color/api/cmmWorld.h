#pragma once

#include <optional>

#include "color/api/cmmLink.h"
#include "color/transform/cmmContext.h"

// A colour world: the transform through a list of profiles, compiled into tables and described by a device link.
// It keeps nothing of the profiles, and a copy is deep.
class cmmWorld_t {
public:
    // Fails as cmmLinkBuild and cmmXform_t do.
    cmmWorld_t(cmmProfileList_t profiles, std::span<const cmmIntent_t> intents, cmmWorldFlags flags);

    const cmmXform_t& xform() const { return xform_; }
    // Null unless the world was made with KeepChain.
    cmmFunctor* chain() { return chain_ ? &*chain_ : nullptr; }

    // The world as a profile, its table being the "A2B0" tag. Written out, it loads as a world of one profile.
    cmmProfile& deviceLink();

private:
    cmmWorld_t(cmmLinkState_t state, cmmProfileList_t profiles, cmmWorldFlags flags);

    cmmXform_t xform_;
    std::optional<cmmSequence> chain_;
    cmmProfile link_;
    bool linkHasTable_ = false;  // few worlds are ever asked for it
};

// Throws BadArgument when a buffer has fewer channels than the world reads or writes.
inline void cmmWorldApply(cmmContext_t& context, const cmmWorld_t& world, const cmmPixelBuffer_t& source,
                          cmmPixelBuffer_t& destination) {
    cmmXformApplyThreaded(context, world.xform(), source, destination);
}
