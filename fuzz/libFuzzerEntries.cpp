// xpsfuzz --target=NAME [libFuzzer's arguments]

#include <algorithm>
#include <optional>

#include "fuzzTarget.h"
#include "fuzzXmlMutator.h"

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

namespace {

const fuzzTarget* gTarget = nullptr;
std::optional<fuzzXmlMutator> gMutator;

}  // namespace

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
    if (gTarget->isXml) {
        gMutator.emplace(gTarget->seeds());
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    gTarget->run({data, size});
    return 0;
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
    if (gMutator && seed % 5 != 0) {
        const std::string mutant = gMutator->mutate(std::string(fuzzText({data, size})), seed);
        if (mutant.size() <= maxSize) {
            std::ranges::copy(mutant, data);
            return mutant.size();
        }
    }
    return LLVMFuzzerMutate(data, size, maxSize);
}
