// Timing: of code in this process, and of jobs, which xpsprint prints through pnmout.so in a process of its own.
#pragma once

#include <functional>

#include "support/basic/testFolders.h"
#include "support/package/testPackage.h"

// The shortest of some runs, in seconds.
double benchBestTime(int runs, const std::function<void()>& work);

struct benchCost_t {
    double seconds, processorSeconds;
    double peakMegabytes;
};

// A job in a temporary file. Printing throws when it fails.
class benchSpool {
public:
    benchSpool(testPackage (*make)(int), int size);

    benchCost_t print(const std::string& output) const;
    // The best of three, with the output thrown away.
    benchCost_t measure() const;
    // The seconds that the filter charges for printing it; see common/cmnWorkMeter.h.
    double charged() const;

private:
    testFolder folder_;
};
