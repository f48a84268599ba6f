/*
 * Turns a linked chain of stages into a compiled transform and a device link profile that
 * describes it. The public constructor links the profiles and passes the result to the private
 * one, which compiles the transform, fills in the header and texts, and may keep the chain. The
 * link's table is left out until deviceLink is first called.
 */
#include "color/api/cmmWorld.h"

#include "color/api/cmmLinkTexts.h"

namespace {

// Where the real colours of an encoding of linear light lie; none for the others.
std::vector<cmmInputRange_t> cmmXformInputRange(const cmmLinkState_t& state, cmmWorldFlags flags) {
    // Space 0 matches none of the cases below, so FullInputRange ends in the empty list.
    const cmmSignature_t space = flags.has(cmmWorldFlag::FullInputRange) ? 0 : state.inputSpace;
    // A link from scRGB to scRGB is not narrowed, so values outside the usual range survive it.
    if (space == kCmmScrgb && state.space != kCmmScrgb) {
        return std::vector(3, cmmInputRange_t(4096, 12288));
    }
    if (space == kCmmXyz) {
        return {{0, 31595}, {0, 32768}, {0, 27030}};  // up to D50
    }
    return space == kCmmYxy ? std::vector<cmmInputRange_t>{{0, 65535}, {}, {}} : std::vector<cmmInputRange_t>();
}

unsigned qualityOf(cmmWorldFlags flags) {
    // Shifts the mask's lowest bit down to bit 0: flags of 0x3000 give quality 3, and the range is
    // 0 to 7.
    return (flags & cmmWorldFlag::QualityMask).bits() >> std::countr_zero(uint32_t(cmmWorldFlag::QualityMask));
}

}  // namespace

cmmWorld_t::cmmWorld_t(cmmProfileList_t profiles, std::span<const cmmIntent_t> intents, cmmWorldFlags flags)
    : cmmWorld_t(cmmLinkBuild(profiles, intents, flags), profiles, flags) {}

// The transform is initialised from the chain before the body runs, so the body is free to move
// the chain out at its end.
cmmWorld_t::cmmWorld_t(cmmLinkState_t state, cmmProfileList_t profiles, cmmWorldFlags flags)
    : xform_(state.chain, qualityOf(flags), cmmXformInputRange(state, flags)) {
    const cmmIccHeader_t& first = profiles.front()->header();
    link_.setHeader({.cmmType = first.cmmType,
                     .version = kCmmVersion2,
                     .profileClass = kCmmLinkClass,
                     .colorSpace = state.inputSpace,
                     .pcs = state.space,
                     .date = first.date,
                     .platform = first.platform,
                     .manufacturer = first.manufacturer,
                     .model = first.model,
                     .intent = state.intent,
                     .illuminant = first.illuminant,
                     .creator = kCmmMaker});
    cmmLinkTextsBuild(link_, profiles);
    if (flags.has(cmmWorldFlag::KeepChain)) {
        chain_ = std::move(state.chain);
    }
}

cmmProfile& cmmWorld_t::deviceLink() {
    if (!linkHasTable_) {
        cmmBufferStream table;
        xform_.write(table);
        link_.putTag(cmnTag("A2B0"), table.take());
        // Set only once the tag is in place, so a write that throws is tried again at the next
        // call.
        linkHasTable_ = true;
    }
    return link_;
}
