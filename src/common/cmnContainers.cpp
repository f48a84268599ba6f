/*
 * Draws the hash seed on the first call; C++ runs a static's initializer once, even when threads
 * race.
 */
#include "common/cmnContainers.h"

#include "platform/palSystem.h"

size_t cmnHashSeed() {
    static const size_t seed = [] {
        // With no GUID, the seed comes from the local's address alone.
        const palGuid_t random = palGuidCreate().value_or(palGuid_t{});
        return cmnHashCombine(uint64_t(random.data1) << 32 | uint64_t(random.data2) << 16 | random.data3,
                              reinterpret_cast<uintptr_t>(&random));
    }();
    return seed;
}
