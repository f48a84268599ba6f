// The fuzz targets without libFuzzer:
//
//     xpsfuzz_replay TARGET                  runs the target's seeds, and fails unless it accepts them all
//     xpsfuzz_replay TARGET FILE...          runs those inputs
//     xpsfuzz_replay TARGET --seeds FOLDER   writes the seeds
//     xpsfuzz_replay --list                  names the targets

#include <cstdio>
#include <fstream>

#include "fuzzTarget.h"
#include "support/basic/testFolders.h"

namespace {

bool seedsReplay(const fuzzTarget& target) {
    bool allAccepted = true;
    size_t index = 0;
    for (const fuzzBytes& seed : target.seeds()) {
        if (!target.run(seed)) {
            std::fprintf(stderr, "seed-%zu was refused\n", index);
            allAccepted = false;
        }
        ++index;
    }
    return allAccepted;
}

bool seedsWrite(const fuzzTarget& target, const std::string& folder) {
    size_t index = 0;
    for (const fuzzBytes& seed : target.seeds()) {
        const std::string path = folder + "/seed-" + std::to_string(index++);
        if (!(std::ofstream(path, std::ios::binary) << fuzzText(seed) << std::flush)) {
            std::perror(path.c_str());
            return false;
        }
    }
    return true;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc == 2 && argv[1] == std::string_view("--list")) {
        for (const fuzzTarget* target : fuzzTargets()) {
            std::puts(std::string(target->name).c_str());
        }
        return 0;
    }
    const fuzzTarget& target = fuzzTargetFind(argc > 1 ? argv[1] : "");
    const std::vector<std::string> arguments(argv + 2, argv + argc);
    if (arguments.empty()) {
        return seedsReplay(target) ? 0 : 1;
    }
    if (arguments.size() == 2 && arguments[0] == "--seeds") {
        return seedsWrite(target, arguments[1]) ? 0 : 1;
    }
    for (const std::string& path : arguments) {
        std::printf("%s: %s\n", path.c_str(), target.run(testReadFile(path)) ? "accepted" : "refused");
    }
    return 0;
}
