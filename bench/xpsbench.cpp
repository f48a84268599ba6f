// Measures the filter against its targets for speed and memory; see README.md.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "benchHelpers.h"
#include "benchJobs.h"
#include "benchRun.h"

namespace {

struct Job_t {
    const char* name;
    testPackage (*make)(int);
    int pages;
    // A multiple of floorSeconds(), so that it follows the speed of the machine: with a floor of 5
    // ms, 6 allows 30 ms a page.
    double floors;  // the target for one page
};
// Names must differ across all three tables. When names are given, main strikes one off at the
// first row that has it, and a second row of that name would not run.
constexpr Job_t kJobs[] = {{"text", benchText, 40, 6},
                           {"vector", benchVector, 4, 400},
                           {"photo", benchPhoto, 4, 200},
                           {"slides", benchSlides, 8, 150},
                           {"long", benchLong, 1000, 2.5}};
// Applies to kJobs alone; the growth rows print their memory but are not judged by it.
constexpr double kPeakMegabytes = 100;

struct Growth_t {
    const char* name;
    testPackage (*make)(int);
    // The smaller of two sizes; the other is four times as large.
    int size;
};
// Both sizes of the row jobs, 6,000 and 24,000, are past the 5,600 at which the picture exceeds
// the memory pool, so their ratio does not straddle that change.
constexpr Growth_t kGrowths[] = {{"pages", benchTicketedPages, 2500}, {"paths", benchPaths, 20000},
                                 {"points", benchPoints, 250000},     {"transparent", benchTransparentObjects, 10000},
                                 {"rows", benchImageRows, 6000},      {"turned-rows", benchTurnedImageRows, 6000}};
// For four times the size, linear work gives a ratio of 4 and quadratic work 16.
constexpr double kGrowthLimit = 5;

struct Helper_t {
    const char* name;
    double (*measure)();
    double megapixels;
};
constexpr Helper_t kHelpers[] = {
    {"halftone", benchHalftone, 100}, {"diffusion", benchErrorDiffusion, 50}, {"jbig", benchJbig, 100}};

// The time to clear one sheet of 24-bit pixels through a band of 4 MB.
double floorSeconds() {
    std::vector<uint8_t> band(4 << 20);
    void* (*volatile const clear)(void*, int, size_t) = std::memset;  // so that no call is optimised away
    std::vector<double> times(50);
    std::ranges::generate(times, [&] {
        return benchBestTime(1, [&] {
            // A sheet is 100,980,000 bytes and a band 4,194,304, so this takes 25 passes, the last
            // of them in full.
            for (size_t done = 0; done < 5100 * 6600 * 3; done += band.size()) {
                clear(band.data(), 255, band.size());
            }
        });
    });
    std::ranges::sort(times);
    // The median, which a few disturbed runs among the 50 do not move.
    return times[times.size() / 2];
}

// Each of these prints one line and answers whether the target is met.

bool report(const Job_t& job) {
    const benchSpool spool(job.make, job.pages);
    const benchCost_t cost = spool.measure();
    // The floor is timed anew for each job, close to the job it is compared with. Elapsed time
    // counts here, not processor time.
    const double floor = floorSeconds(), page = cost.seconds / job.pages;
    std::printf(
        "%-12s %7.1f ms a page (%.1f of processor time, %.1f charged) = %.1f floors of %.2f ms (target %g), %.0f MB\n",
        job.name, page * 1000, cost.processorSeconds / job.pages * 1000, spool.charged() / job.pages * 1000,
        page / floor, floor * 1000, job.floors, cost.peakMegabytes);
    return page / floor <= job.floors && cost.peakMegabytes <= kPeakMegabytes;
}

bool report(const Growth_t& growth) {
    // This spool lasts only for the statement, while the large one is kept for charged() below.
    const benchCost_t small = benchSpool(growth.make, growth.size).measure();
    const benchSpool largeSpool(growth.make, 4 * growth.size);
    const benchCost_t large = largeSpool.measure();
    // Processor time, so that waiting does not distort the ratio.
    const double ratio = large.processorSeconds / small.processorSeconds;
    std::printf("%-12s %7d: %.2f s, %.0f MB;  %d: %.2f s (%.2f charged), %.0f MB;  %.1f times as long (target %g)\n",
                growth.name, growth.size, small.processorSeconds, small.peakMegabytes, 4 * growth.size,
                large.processorSeconds, largeSpool.charged(), large.peakMegabytes, ratio, kGrowthLimit);
    return ratio <= kGrowthLimit;
}

bool report(const Helper_t& helper) {
    const double megapixels = helper.measure();
    std::printf("%-12s %7.0f megapixels a second (target %g)\n", helper.name, megapixels, helper.megapixels);
    return megapixels >= helper.megapixels;
}

}  // namespace

int main(int count, char** arguments) try {
    std::vector<std::string_view> wanted(arguments + 1, arguments + count);
    std::string missed;
    const auto run = [&](const auto& table) {
        for (const auto& row : table) {
            // Without arguments every row runs. Otherwise erase both tests for the name and
            // removes it, so that what is left in wanted at the end matches no row.
            if ((count == 1 || std::erase(wanted, row.name) != 0) && !report(row)) {
                missed += std::string(" ") + row.name;
            }
        }
    };
    run(kJobs);
    run(kGrowths);
    // Last, because the peak memory of this process would count as that of each job started after them.
    run(kHelpers);
    // Found only after the named rows have run. It takes precedence over a missed target: the code
    // is 2 and no summary is printed, whereas a miss alone gives 1.
    if (!wanted.empty()) {
        std::fprintf(stderr, "xpsbench: no measurement is named %s\n", wanted.front().data());
        return 2;
    }
    std::printf("%s%s\n", missed.empty() ? "all targets met" : "missed:", missed.c_str());
    return missed.empty() ? 0 : 1;
} catch (const std::exception& exception) {
    std::fprintf(stderr, "xpsbench: %s\n", exception.what());
    return 2;
}
