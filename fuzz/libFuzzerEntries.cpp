// xpsfuzz --target=NAME [libFuzzer's arguments]

#include <algorithm>
#include <ctime>
#include <optional>

#include "fuzzMutator.h"

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

namespace {

const fuzzTarget* gTarget = nullptr;
std::optional<fuzzMutator> gMutator;
bool gSeedsHaveRun = false;

}  // namespace

// The defaults spend much of each small job on fresh pages of memory and on the stacks of allocations.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options() {
    return "quarantine_size_mb=16:malloc_context_size=6:allocator_release_to_os_interval_ms=-1";
}

extern "C" [[gnu::visibility("default")]] const char* __ubsan_default_options() { return "print_stacktrace=1"; }

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    // libFuzzer passes over arguments that start with two dashes.
    constexpr std::string_view kOption = "--target=";
    std::string_view name;
    for (const std::string_view argument : std::span(*argv, size_t(*argc))) {
        if (argument.starts_with(kOption)) {
            name = argument.substr(kOption.size());
        }
    }
    gTarget = &fuzzTargetFind(name);
    gMutator.emplace(*gTarget, LLVMFuzzerMutate);
    return 0;
}

// A mutant that is slow, such as an image of millions of pixels, is tried but not kept: it would breed more of its
// kind.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr std::clock_t kSlow = CLOCKS_PER_SEC / 8;
    constexpr int kKeep = 0, kDiscard = -1;
    const std::clock_t start = std::clock();
    gTarget->run({data, size});
    return gSeedsHaveRun && std::clock() - start > kSlow ? kDiscard : kKeep;
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
    gSeedsHaveRun = true;
    const std::string mutant = gMutator->mutate(std::string(fuzzText({data, size})), seed);
    if (mutant.empty() || mutant.size() > maxSize) {
        return LLVMFuzzerMutate(data, size, maxSize);
    }
    std::ranges::copy(mutant, data);
    return mutant.size();
}
