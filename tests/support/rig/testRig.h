// Prints jobs in surroundings that can fail. Nothing of its own allocates while a job runs.
#pragma once

#include "support/basic/testFolders.h"
#include "support/print/testPrinter.h"
#include "support/rig/testFaults.h"

// Whether XPS_EXHAUSTIVE is set in the environment, which asks for the long form of these tests.
bool testExhaustive();

struct testOutcome {
    bool succeeded = false;
    uint32_t events = 0;
    std::string firstEvent;
    std::string data;  // the printer data, then any files in the output folder

    bool claimsSuccess() const { return succeeded && events == 0; }
};

class testRig {
public:
    testRig();
    ~testRig();

    // Arms the fault for just as long as the filter runs. Adds a failure to the test when a temporary file or a part
    // of a BMP file is left behind.
    testOutcome print(const std::vector<uint8_t>& job, testFault* fault = nullptr);
    // For BMP output.
    void moduleRemove();
    // While a job runs.
    void cancel();
    uint64_t written() const { return written_; }

    testPrinter printer;
    bool throughFilter = false;  // the COM filter in place of XpsProcess; `configure` is then not used
    bool seekable = true;
    size_t readChunk = SIZE_MAX;
    uint64_t portCapacity = 1 << 20;    // later data is counted but not kept
    uint64_t cancelAfter = UINT64_MAX;  // bytes of printer data
    std::function<void(cfgSettings_t&)> configure;

private:
    class Port;
    static void Listen(void* context, const char* function, uint32_t, uint32_t, const char* message);
    std::string filesTake();

    testFolder temporary_, output_;
    std::string oldTemporary_;
    std::atomic<uint32_t> events_ = 0;
    std::atomic<uint64_t> written_ = 0;
    char firstEvent_[400] = {};
};
