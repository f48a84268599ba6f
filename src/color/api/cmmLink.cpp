/*
 * Builds the chain of stages that takes a colour from the first profile's space through each
 * further profile. cmmLinkBuild walks the list as overlapping pairs, and for each one LinkBuilder
 * appends the stages from the source to its connection space and then those out to the
 * destination. The builder tracks the space and the channel count at the end of the chain, and
 * each step relies on both, so pairs must be added in order and `finish` comes last. Stages that
 * must restore something of the original colour find it in extra channels carried behind the
 * working ones.
 */
#include "color/api/cmmLink.h"

#include "color/api/cmmLinkStages.h"
#include "color/core/icc/cmmTagStages.h"
#include "color/core/spaces/cmmSpace.h"
#include "color/wcs/profile/cmmWcsLink.h"
#include "color/wcs/profile/cmmWcsTag.h"

namespace {

using enum cmmDirection_t;

// The black of version 4's perceptual reference medium; version 2 has its black at zero.
constexpr cmmXyz_t kReferenceBlack = {0.4280175f, 0.4435725f, 0.3657975f};

// A profile that merely names one of the module's own encodings.
bool isEncoding(const cmmIccHeader_t& header) {
    // Such a profile needs no tables, since converting between known spaces is enough. One of the
    // same class whose space is unknown is treated as an ordinary profile.
    return header.profileClass == kCmmSpaceClass && cmmSpaceTest(header.colorSpace);
}

// The stages that end a pair and need, behind the converted colour, a copy of what it was before.
struct Preservation {
    bool kOnly = false;
    bool neutrals = false;  // takes the colour in Lab; the others take the source's device values
    bool keepBlack = false;
    bool primaries = false;

    // Each of these stages gets a full set of source channels. CMYK with kOnly and keepBlack needs
    // 2 copies, so 4 channels grow to 12. `neutrals` is left out because addDestination makes its
    // copy later, in Lab.
    unsigned sourceCopies() const { return unsigned{kOnly} + keepBlack + primaries; }
};

class LinkBuilder {
public:
    LinkBuilder(cmmSignature_t inputSpace, cmmWorldFlags flags) : flags_(flags) {
        state_.inputSpace = state_.space = inputSpace;
    }

    // `destination` may be null. `isLast`: it will not be the source of a further pair.
    void addPair(const cmmProfile& source, const cmmProfile* destination, cmmIntent_t intent, bool isLast) {
        const cmmIccHeader_t& from = source.header();
        // The link already leads to its own output space, so it is applied alone, without stages
        // for a destination.
        if (from.profileClass == kCmmLinkClass && state_.space == from.colorSpace) {
            destination = nullptr;
        }
        // The default is resolved from the source's header first, because that value may itself be
        // out of range. Whatever lies above Absolute then becomes Perceptual, so lutTagOf can
        // count on a known intent.
        intent = intent == cmmIntent_t::Default ? from.intent : intent;
        state_.intent = intent > cmmIntent_t::Absolute ? cmmIntent_t::Perceptual : intent;

        if (destination && destination->header().profileClass == kCmmLinkClass) {
            addLinkDestination(source, *destination, isLast);
            return;
        }
        // Has to be settled before addSource, which makes the copies while the chain still holds
        // the source's device values.
        const Preservation preservation = destination ? preservationFor(from, destination->header()) : Preservation{};
        const unsigned sourceChannels = addSource(source, preservation.sourceCopies());
        if (destination) {
            addDestination(source, *destination, preservation.neutrals, isLast);
            addPreservation(preservation, {from.colorSpace, sourceChannels}, *destination);
        }
    }

    cmmLinkState_t finish() { return std::move(state_); }

private:
    Preservation preservationFor(const cmmIccHeader_t& from, const cmmIccHeader_t& to) const {
        // Both the start of the whole chain and this pair's source must be CMYK. In a chain of
        // RGB, CMYK and CMYK, the second pair therefore does not count as coming from CMYK, and
        // PreserveK keeps neutrals there instead of K.
        const bool fromCmyk = state_.inputSpace == kCmmCmyk && from.colorSpace == kCmmCmyk;
        const bool toCmyk = to.colorSpace == kCmmCmyk;
        const bool preserveK = flags_.has(cmmWorldFlag::PreserveK) && toCmyk;
        return {.kOnly = preserveK && fromCmyk,
                .neutrals = preserveK && !fromCmyk,
                .keepBlack = flags_.has(cmmWorldFlag::KeepBlack) && fromCmyk && toCmyk,
                .primaries = flags_.has(cmmWorldFlag::PurePrimaries) && cmmSpaceChannels(from.colorSpace) >= 3 &&
                             cmmSpaceChannels(to.colorSpace) >= 3};
    }

    void convertTo(cmmSignature_t space) {
        cmmSequence conversion;
        cmmSpaceConvertBuild(conversion, state_.space, space);
        // Nothing is appended when the conversion has no stages, and the recorded space then stays
        // as it was.
        if (!conversion.empty()) {
            append(std::move(conversion), space);
        }
    }

    // The channel counts of a space that the module does not know come from the tags, and so may differ.
    void append(cmmSequence stages, cmmSignature_t endSpace) {
        // `channels_` leaves out the carried copies: stages with 3 inputs fit a chain of 3 working
        // channels followed by 4 carried ones.
        cmmRequire(!started_ || stages.inputs() == channels_, cmmStatus_t::SpaceMismatch);
        start(stages.inputs());
        channels_ = stages.outputs();
        state_.space = endSpace;
        state_.chain.splice(std::move(stages));
    }

    void start(unsigned channels) {
        // Only the first call has an effect. It gives the empty chain equal inputs and outputs, so
        // that a chain can begin with a carry or consist of no stage at all.
        if (!started_) {
            state_.chain.setPorts(channels, channels);
            channels_ = channels;
            started_ = true;
        }
    }

    // Neither the space nor the channel count is updated after the stage, so it must both take and
    // give XYZ.
    void appendInXyz(cmmFunctorPtr stage) {
        convertTo(kCmmXyz);
        state_.chain.append(std::move(stage));
    }

    void carry(unsigned copies) {
        if (copies > 0) {
            // Repeats the working channels behind themselves: 4 channels with one copy become 8.
            // `channels_` stays at 4, as the copies are only passengers for the stages that
            // follow.
            state_.chain.append(cmmPassFunctor(channels_, channels_ * (1 + copies)));
        }
    }

    // The table of the intent, the perceptual one in its place, or 0.
    cmmSignature_t lutTagOf(const cmmProfile& profile, cmmDirection_t direction) const {
        const cmmSignature_t perceptual = direction == Forward ? cmnTag("A2B0") : cmnTag("B2A0");
        // Absolute shares the relative table; the white point stage in addMediaStages makes the
        // difference between them.
        const cmmIntent_t intent = state_.intent == cmmIntent_t::Absolute ? cmmIntent_t::Relative : state_.intent;
        // The tags of the intents have consecutive signatures, so adding the intent changes the
        // last character: 2 turns A2B0 into A2B2.
        const cmmSignature_t own = perceptual + static_cast<uint32_t>(intent);
        if (!hasSingleTable(profile) && profile.findTag(own)) {
            return own;
        }
        return profile.findTag(perceptual) ? perceptual : 0;
    }

    static bool hasSingleTable(const cmmProfile& profile) {
        return profile.header().profileClass == kCmmLinkClass || profile.header().profileClass == kCmmSpaceClass;
    }

    bool usesWcs(const cmmProfile& profile) const {
        // addSource, addDestination and the black adapter all ask this, which keeps them agreed on
        // whether the WCS data or the ICC tags are in use.
        return flags_.has(cmmWorldFlag::UseWcs) && !hasSingleTable(profile) && profile.findTag(kCmmWcsTag);
    }

    struct DeviceStages {
        cmmSequence stages;
        cmmSignature_t pcs;
    };

    DeviceStages deviceStages(const cmmProfile& profile, cmmDirection_t direction) const {
        const cmmIccHeader_t& header = profile.header();
        // A table takes precedence over curves, even when the profile has both.
        if (const cmmSignature_t tag = lutTagOf(profile, direction)) {
            return {cmmLutTagRead(profile, tag, direction), header.pcs};
        }
        const bool isRgb = header.colorSpace == kCmmRgb;
        // Without a table only RGB and gray can be built from curves. A device link, or a CMYK
        // profile, ends here with MissingTag.
        cmmRequire(header.profileClass != kCmmLinkClass && (isRgb || header.colorSpace == kCmmGray),
                   cmmStatus_t::MissingTag);
        cmmSequence stages;
        stages.append(isRgb ? cmmTrcRead(profile, kCmmRgbCurveTags, direction)
                            : cmmTrcRead(profile, kCmmGrayCurveTags, direction));
        // Forward, the matrix or gray stage goes to index 1, behind the curves. Inverse, it goes
        // to index 0, so that it is undone before the curves are.
        stages.insert(direction == Forward ? 1 : 0,
                      isRgb ? cmmColorantMatrixRead(profile, direction) : cmmGrayStage(header.pcs, direction));
        // The colorant matrix works in XYZ, so for RGB that is the connection space here whatever
        // the header says.
        return {std::move(stages), isRgb ? kCmmXyz : header.pcs};
    }

    // Built apart from the chain, so that addSource can still put the carried copies in front of
    // these stages.
    DeviceStages wcsSourceStages(const cmmProfile& profile) const {
        DeviceStages source{cmmSequence(), profile.header().pcs};
        cmmWcsLinkBuild(source.stages, source.pcs, profile, Forward, state_.intent);
        cmmRequire(source.stages.inputs() == cmmSpaceChannels(profile.header().colorSpace), cmmStatus_t::SpaceMismatch);
        return source;
    }

    // The gamut mapping measures the source on the chain, so these stages go straight into it.
    void addWcsDestination(const cmmProfile& profile) {
        cmmWcsLinkBuild(state_.chain, state_.space, profile, Inverse, state_.intent);
        // The stages did not pass through `append`, so the space, the channel count and the check
        // for a mismatch have to be dealt with here.
        state_.space = profile.header().colorSpace;
        channels_ = state_.chain.outputs();
        cmmRequire(channels_ == cmmSpaceChannels(state_.space), cmmStatus_t::SpaceMismatch);
    }

    // At most one of the two stages is added, since each belongs to a different intent. A missing
    // tag just means no correction, and display profiles are left out of the absolute one.
    void addMediaStages(const cmmProfile& profile, cmmDirection_t direction) {
        if (state_.intent == cmmIntent_t::Relative && flags_.has(cmmWorldFlag::BlackPointCompensation) &&
            profile.findTag(cmnTag("bkpt"))) {
            appendInXyz(cmmBlackPointStage(profile, direction));
        }
        if (state_.intent == cmmIntent_t::Absolute && profile.header().profileClass != kCmmDisplayClass &&
            profile.findTag(cmnTag("wtpt"))) {
            appendInXyz(cmmWhitePointStage(profile, direction));
        }
    }

    // Returns the channel count of the source's device space.
    unsigned addSource(const cmmProfile& source, unsigned copies) {
        const cmmIccHeader_t& header = source.header();
        if (isEncoding(header)) {
            // Starts with the channels of the space where the chain stands, which need not be the
            // profile's. The copies are made after the conversion, because they must hold values
            // in the source's own space.
            start(cmmSpaceChannels(state_.space));
            convertTo(header.colorSpace);
            carry(copies);
            return channels_;
        }
        cmmRequire(state_.space == header.colorSpace, cmmStatus_t::SpaceMismatch);
        auto [stages, pcs] = usesWcs(source) ? wcsSourceStages(source) : deviceStages(source, Forward);
        const unsigned channels = stages.inputs();
        // The order counts: `carry` needs the channel count that `start` sets, and it must copy
        // the device values before the appended stages replace them.
        start(channels);
        carry(copies);
        append(std::move(stages), pcs);
        if (!hasSingleTable(source) && !usesWcs(source)) {
            addMediaStages(source, Forward);
        }
        return channels;
    }

    // A device link continues the chain wherever that stands in the link's input space. It is applied as the source
    // of the next pair, or here when there is none.
    void addLinkDestination(const cmmProfile& source, const cmmProfile& link, bool isLast) {
        // The source is skipped when the chain already stands in the link's input space, as adding
        // it again would apply it twice.
        if (!started_ || state_.space != link.header().colorSpace) {
            addSource(source, 0);
            convertTo(link.header().colorSpace);
        }
        if (isLast) {
            addSource(link, 0);
        }
    }

    // Only tables aim at the reference medium: curves and WCS data have their black at zero in either version.
    bool hasReferenceBlack(const cmmProfile& profile, cmmDirection_t direction) const {
        return profile.header().version >= kCmmVersion4 && !usesWcs(profile) && lutTagOf(profile, direction);
    }

    void addBlackAdapter(const cmmProfile& source, const cmmProfile& destination) {
        const bool to = hasReferenceBlack(destination, Inverse);
        const bool haveVersions = source.header().version != 0 && destination.header().version != 0;
        // Acts only when exactly one side has the reference black. From a display profile with
        // curves to a version 4 profile with a table, `to` is true and the black is added; the
        // other way round it is removed. A version of zero on either side turns this off.
        if (state_.intent == cmmIntent_t::Perceptual && haveVersions && to != hasReferenceBlack(source, Forward)) {
            appendInXyz(cmmKernelStage(to ? cmmBlackPointAdd : cmmBlackPointRemove, kReferenceBlack));
        }
    }

    void addDestination(const cmmProfile& source, const cmmProfile& destination, bool carriesLab, bool isLast) {
        const cmmIccHeader_t& to = destination.header();
        // The warning stage works in Lab and comes before the destination's adjustments, so it
        // sees the colour as the source left it.
        if (flags_.has(cmmWorldFlag::GamutWarning)) {
            convertTo(kCmmLab);
            state_.chain.append(cmmGamutWarningStage(destination));
        }
        // An abstract profile has no way back: it takes effect as the source of the next pair.
        const bool isEffect = to.profileClass == kCmmAbstractClass && !isLast && !lutTagOf(destination, Inverse);
        if (isEncoding(to) || isEffect) {
            convertTo(to.colorSpace);
            return;
        }
        if (!usesWcs(destination)) {
            addBlackAdapter(source, destination);
            addMediaStages(destination, Inverse);
        }
        // Copied after the black and media adjustments but before the device stages, so the
        // neutrals stage can compare with the very colour that was asked of the destination. Lab's
        // 3 channels become 6.
        if (carriesLab) {
            convertTo(kCmmLab);
            carry(1);
        }
        if (usesWcs(destination)) {
            addWcsDestination(destination);
            return;
        }
        auto [stages, pcs] = deviceStages(destination, Inverse);
        // Which space is needed is known only once the stages have been chosen, as curves for RGB
        // take XYZ where a table takes the header's connection space.
        convertTo(pcs);
        append(std::move(stages), to.colorSpace);
    }

    // Must follow the destination's stages, as these stages correct finished device values by
    // means of the copies behind them. The primaries come last and so act on what the black stages
    // have left.
    void addPreservation(const Preservation& preservation, cmmDeviceSpace_t source, const cmmProfile& destination) {
        if (preservation.kOnly) {
            state_.chain.append(cmmPreserveKOnlyStage(destination));
        } else if (preservation.neutrals) {
            state_.chain.append(cmmPreserveNeutralsStage(destination));
        }
        if (preservation.keepBlack) {
            state_.chain.append(cmmKeepBlackStage(destination));
        }
        if (preservation.primaries) {
            state_.chain.append(cmmPurePrimariesStage(source, {state_.space, channels_}));
        }
    }

    cmmWorldFlags flags_;
    cmmLinkState_t state_;
    bool started_ = false;
    unsigned channels_ = 0;  // at the end of the chain, without the carried ones
};

}  // namespace

cmmLinkState_t cmmLinkBuild(cmmProfileList_t profiles, std::span<const cmmIntent_t> intents, cmmWorldFlags flags) {
    // Comes before the builder because `front()` needs a list that is not empty, and its profile
    // is dereferenced at once.
    cmmRequire(!profiles.empty() && std::ranges::count(profiles, nullptr) == 0, cmmStatus_t::BadArgument);
    LinkBuilder builder(profiles.front()->header().colorSpace, flags);
    // Three profiles make two pairs, with the middle one as the destination of the first and the
    // source of the second. A single profile still makes one pair, without a destination.
    const size_t pairs = std::max<size_t>(profiles.size() - 1, 1);
    for (size_t i = 0; i < pairs; ++i) {
        // When there are fewer intents than pairs, the remaining pairs use Default and so the
        // intent in their source's header.
        builder.addPair(*profiles[i], i + 1 < profiles.size() ? profiles[i + 1] : nullptr,
                        i < intents.size() ? intents[i] : cmmIntent_t::Default, i + 1 == pairs);
    }
    return builder.finish();
}
