#include "color/api/cmmWorld.h"

#include "color/api/cmmLinkTexts.h"
#include "color/core/spaces/cmmKernels.h"

namespace {

// Where the real colours of an encoding lie; null for all over its scale.
const cmmXformBounds_t* cmmXformInputRange(const cmmLinkState_t& state) {
    constexpr float kZero = 4096 / 257.0f;
    constexpr float kOne = 12288 / 257.0f;
    static constexpr cmmXformBounds_t kScrgb = {{kZero, kZero, kZero}, {kOne, kOne, kOne}};
    static constexpr cmmXformBounds_t kXyz = {{0, 0, 0}, kCmmD50};
    static constexpr cmmXformBounds_t kYxy = {{0, 0, 0}, {kCmmXyzOne, 255, 255}};
    switch (state.inputSpace) {
        case kCmmScrgb: return state.space != kCmmScrgb ? &kScrgb : nullptr;
        case kCmmXyz: return &kXyz;
        case kCmmYxy: return &kYxy;
        default: return nullptr;
    }
}

unsigned qualityOf(cmmWorldFlags flags) {
    return (flags & cmmWorldFlag::QualityMask).bits() >> std::countr_zero(uint32_t(cmmWorldFlag::QualityMask));
}

}  // namespace

cmmWorld_t::cmmWorld_t(cmmProfileList_t profiles, std::span<const cmmIntent_t> intents, cmmWorldFlags flags)
    : cmmWorld_t(cmmLinkBuild(profiles, intents, flags), profiles, flags) {}

cmmWorld_t::cmmWorld_t(cmmLinkState_t state, cmmProfileList_t profiles, cmmWorldFlags flags)
    : xform_(state.chain, qualityOf(flags),
             flags.has(cmmWorldFlag::FullInputRange) ? nullptr : cmmXformInputRange(state)) {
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
        linkHasTable_ = true;
    }
    return link_;
}
