// Worlds made through the exported functions, and the built-in profiles.
#pragma once

#include <xpsfilter/vnoConstants.h>

#include <cstring>

#include "color/api/cmmApi.h"
#include "platform/palResource.h"
#include "support/color/testColor.h"

// Only the pointers are stored, so both strings must outlive the source, as literals do.
inline VnxDataSource_t testResource(const char* name, const char* type = "Profiles") {
    return {.kind = VNX_SOURCE_RESOURCE_A, .resourceType = type, .resourceName = name};
}

inline VnxDataSource_t testMemory(const std::vector<uint8_t>& bytes) {
    // The source points into the vector, which must stay alive and unchanged for as long as the
    // source is used.
    return {.kind = VNX_SOURCE_MEMORY, .data = bytes.data(), .size = uint32_t(bytes.size())};
}

inline cmmProfile testBuiltIn(const char* name) {
    std::span<const uint8_t> bytes;
    palResourceLoadA(kPalThisModule, "Profiles", name, bytes);
    cmmMemStream stream(bytes);
    return cmmProfile::read(stream);
}

// The stages of a list of profiles, without the error of tables.
inline cmmSequence testChain(const std::vector<cmmProfile>& profiles, cmmIntent_t intent = cmmIntent_t::Perceptual,
                             cmmWorldFlags flags = {}) {
    std::vector<const cmmProfile*> list;
    for (const cmmProfile& profile : profiles) {
        list.push_back(&profile);
    }
    // The intent is repeated so that there is one for each profile: three profiles get three equal
    // intents.
    return cmmLinkBuild(list, std::vector(list.size(), intent), flags).chain;
}

// Owns a colour context and one world made in it. The constructors do not throw on failure but
// leave the status in `result`, for the test to check.
struct testWorld {
    testWorld(const VnxDataSource_t& source, const VnxDataSource_t& destination, int32_t intent = VNX_CMMINTENT_DEFAULT,
              uint32_t flags = 0)
        : result(VnxCmmWorldCreateEx(context, &source, &destination, intent, flags, &world)) {}
    explicit testWorld(const VnxDataSource_t& link) : result(VnxCmmWorldLoad(context, &link, nullptr, &world)) {}
    // A copy would destroy the same world and context a second time.
    testWorld(const testWorld&) = delete;
    ~testWorld() {
        // The world goes first, as it was made in the context.
        VnxCmmWorldDestroy(world);
        VnxCmmDeinit(context);
    }

    // The flags are VNO_COLOR_ ones. Empty when the conversion fails.
    testLevels convert(const testLevels& samples, uint16_t inputFlags = 0, uint16_t outputFlags = 0) const {
        VnxCmmColor_t input{.channelCount = uint8_t(samples.size()), .flags = inputFlags};
        // Without a world there are no output channels to ask for.
        VnxCmmColor_t output{.channelCount = uint8_t(world ? world->outputChannels : 0), .flags = outputFlags};
        const size_t inputSize = inputFlags & VNO_COLOR_16BIT ? 2 : 1;
        const size_t outputSize = outputFlags & VNO_COLOR_16BIT ? 2 : 1;
        for (size_t c = 0; c < samples.size(); ++c) {
            const auto sample = uint16_t(samples[c]);
            // Copies the first one or two bytes of the sample, which relies on the low byte coming
            // first: 200 as an 8-bit sample is the single byte 0xC8.
            std::memcpy(input.samples + c * inputSize, &sample, inputSize);
        }
        // A status other than 0 gives a length of 0, so the loop below does not run and the result
        // is empty.
        testLevels converted(VnxCmmWorldApplyColorEx(world, &input, &output) ? 0 : output.channelCount);
        for (size_t c = 0; c < converted.size(); ++c) {
            // Starts at 0 because an 8-bit sample fills only the low byte.
            uint16_t sample = 0;
            std::memcpy(&sample, output.samples + c * outputSize, outputSize);
            converted[c] = sample;
        }
        return converted;
    }

    VnxCmmContext_t* context = VnxCmmInit();
    VnxCmmWorld_t* world = nullptr;
    // Must stay below `context` and `world`: members are initialised in the order of their
    // declaration, and the call that sets this one uses both. Placed above them, it would pass on
    // a context not yet made, and `world` would afterwards be reset to null.
    int32_t result;
};
