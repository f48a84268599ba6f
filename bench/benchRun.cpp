/*
 * Measures jobs in child processes and takes their processor time and peak memory from what the
 * system reports when each child ends. A benchSpool writes its job to a file once; print then
 * starts xpsprint on that file, and measure repeats this. charged runs the filter in a forked
 * child instead, and gets the result back through a file, because a child's memory is a copy. A
 * failure in a child reaches the caller as an exception.
 */
#include "benchRun.h"

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <stdexcept>

#include "common/cmnWorkMeter.h"
#include "common/stream/cmnFileStream.h"
#include "support/print/testPrinter.h"

namespace {

constexpr const char* kJobName = "job.xps";

rusage inChild(const std::function<void()>& work) {
    // Text still buffered at the fork would be in both processes and come out twice.
    std::fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        try {
            work();
        } catch (const std::exception& exception) {
            std::fprintf(stderr, "%s\n", exception.what());
            _exit(1);
        }
        // _exit does not flush stdio, so what the work printed is flushed first.
        std::fflush(stdout);
        _exit(0);
    }
    int status = 0;
    rusage usage{};
    // The status is compared whole, so a child killed by a signal fails as one with an exit code
    // does.
    if (child < 0 || wait4(child, &status, 0, &usage) < 0 || status != 0) {
        throw std::runtime_error("a child process failed");
    }
    return usage;
}

double secondsOf(timeval time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; }

}  // namespace

double benchBestTime(int runs, const std::function<void()>& work) {
    // The first run always beats this; with no runs it is the answer.
    double best = INFINITY;
    for (int run = 0; run < runs; ++run) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

benchSpool::benchSpool(testPackage (*make)(int), int size) {
    // Made apart, because the peak memory of this process counts as that of each program it starts.
    inChild([&] { folder_.write(kJobName, testText(make(size).bytes())); });
}

benchCost_t benchSpool::print(const std::string& output) const {
    const std::string program = testBinPath("xpsprint"), module = testBinPath("pnmout.so"),
                      job = folder_.path(kJobName);
    // execl returns only when it fails. The exception then ends the child with code 1, and inChild
    // throws in the parent.
    const auto start = [&] {
        execl(program.c_str(), "xpsprint", job.c_str(), "--module", module.c_str(), "-o", output.c_str(), nullptr);
        throw std::runtime_error("cannot start " + program);
    };
    rusage usage{};
    const double seconds = benchBestTime(1, [&] { usage = inChild(start); });
    // Linux gives ru_maxrss in kilobytes. The elapsed seconds include the fork and the start of
    // the program.
    return {seconds, secondsOf(usage.ru_utime) + secondsOf(usage.ru_stime), double(usage.ru_maxrss) / 1024};
}

double benchSpool::charged() const {
    struct Nowhere final : cmnStream {
        Nowhere() : cmnStream(cmnStreamAccess::Write) {}
        // Claims that everything was written, so the filter runs to its end without the cost of
        // output.
        bool write(const void*, size_t length, size_t& written) override {
            written = length;
            return true;
        }
    };
    const std::string answer = folder_.path("work");
    inChild([&] {
        cmnFileStream job(palToUtf16(folder_.path(kJobName)).c_str(), cmnStreamAccess::Read,
                          cmnFileDisposition::OpenExisting);
        Nowhere port;
        if (!testPrinter().filter(job, &port).succeeded) {
            throw std::runtime_error("the job does not print");
        }
        // The temporary stream closes at the end of this statement, so the number is in the file
        // before the child leaves through _exit.
        std::ofstream(answer) << double(cmnWorkMeter::Total()) / double(cmnLimits::kSecond);
    });
    double seconds = 0;
    std::ifstream(answer) >> seconds;
    return seconds;
}

benchCost_t benchSpool::measure() const {
    // Times begin at infinity because the least is kept, memory at 0 because the most is. Each
    // field is picked by itself, so they may stem from different runs.
    benchCost_t best{INFINITY, INFINITY, 0};
    for (int run = 0; run < 3; ++run) {
        const benchCost_t cost = print("/dev/null");
        best = {std::min(best.seconds, cost.seconds), std::min(best.processorSeconds, cost.processorSeconds),
                std::max(best.peakMegabytes, cost.peakMegabytes)};
    }
    return best;
}
