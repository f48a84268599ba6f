// Makes the surroundings of a job fail, and measures what the job takes from them. This test program has its own
// operator new and system calls for the purpose.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>

enum class testCall {
    New,
    Malloc,  // by the C libraries; not seen under a sanitizer, which has its own
    File,
    Process,  // started to decode an image
    SpoolRead,
    PortWrite,
    Module,
};

// Counts the calls of one kind, on all threads, between arm() and disarm().
class testFault {
public:
    static constexpr uint64_t kNever = UINT64_MAX;

    // The call numbered `at`, from 0, fails; with `lasting`, so do all after it.
    explicit testFault(testCall kind, uint64_t at = kNever, bool lasting = false)
        : kind_(kind), at_(at), lasting_(lasting) {}
    ~testFault() { disarm(); }

    void arm();
    void disarm();
    uint64_t calls() const { return calls_; }
    bool struck() const { return calls_ > at_; }

    // Counts a call, and answers whether it is to fail.
    static bool Strikes(testCall kind);

    // Runs in the place of the failure. It must not make a call of this kind.
    std::function<void()> instead;

private:
    const testCall kind_;
    const uint64_t at_;
    const bool lasting_;
    std::atomic<uint64_t> calls_ = 0;
};

// What the process holds at a moment.
struct testHoldings {
    static testHoldings Now();

    size_t heapBlocks;  // from operator new
    size_t descriptors;
    size_t threads;
};

// The most that was held from operator new, and all that was written to files, since the object was made.
class testDemand {
public:
    testDemand();
    size_t heapBytes() const;
    uint64_t fileBytes() const;

private:
    size_t heapBefore_;
    uint64_t filesBefore_;
};

// All of the heap that is in use, the C libraries' included.
size_t testMallocBytes();
