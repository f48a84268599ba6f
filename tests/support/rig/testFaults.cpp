/*
 * Stands between the program and its heap and system calls, so that a test can make a chosen call
 * fail and measure what a job uses. The replacements for operator new, malloc and the system calls
 * ask testFault::Strikes whether to fail, and otherwise pass the call on to the real one. On the
 * way they keep running totals of blocks, heap bytes and bytes written, which testHoldings and
 * testDemand read. All this state is atomic and belongs to the process, so calls on every thread
 * count, and one fault at most is armed at a time.
 */
#include "support/rig/testFaults.h"

#include <execinfo.h>
#include <malloc.h>
#include <sys/types.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <new>

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#define TEST_SANITIZED 1
#elif defined(__has_feature)
#define TEST_SANITIZED (__has_feature(address_sanitizer) || __has_feature(thread_sanitizer))
#else
#define TEST_SANITIZED 0
#endif

// This is glibc's own allocator under its internal name, which stays reachable when malloc is
// defined below.
extern "C" void* __libc_malloc(size_t size) noexcept;

namespace {

std::atomic<testFault*> gArmed = nullptr;
std::atomic<size_t> gBlocks = 0, gHeap = 0, gHeapPeak = 0;
std::atomic<uint64_t> gWritten = 0;

// Without a sanitizer, operator new goes past the malloc below, so that one allocation is not
// counted both as New and as Malloc. Under a sanitizer the block must come from the sanitizer's
// malloc, because release() hands it to the matching free.
constexpr auto plainMalloc = TEST_SANITIZED ? std::malloc : __libc_malloc;

void* allocate(size_t size) {
    // Whatever asks for this much has failed its test; the machine need not suffer for it.
    constexpr size_t kMostHeld = size_t(3) << 30;
    if (testFault::Strikes(testCall::New)) {
        return nullptr;
    }
    // Capping the size keeps the sum from wrapping: a request for SIZE_MAX adds 3 GiB and is then
    // refused, since even with nothing held `wanted` is not below the limit. The peak rises for a
    // refused request too, so testDemand shows it.
    const size_t wanted = gHeap + std::min(size, kMostHeld);
    if (wanted > gHeapPeak) {
        gHeapPeak = wanted;
    }
    void* block = wanted < kMostHeld ? plainMalloc(size) : nullptr;
    gBlocks += block != nullptr;
    // The usable size is counted, not the size asked for, because release() can find the same
    // number again from the block alone. For null it is 0.
    gHeap += malloc_usable_size(block);
    return block;
}

void release(void* block) {
    gBlocks -= block != nullptr;
    gHeap -= malloc_usable_size(block);
    std::free(block);
}

bool refuses(testCall kind, int error) {
    const bool strikes = testFault::Strikes(kind);
    if (strikes) {
        errno = error;
    }
    return strikes;
}

// Listing /proc/self/fd opens a descriptor that is itself listed. It is there in every count, so
// it cancels out when two holdings are compared.
size_t entriesOf(const char* folder) { return size_t(std::distance(std::filesystem::directory_iterator(folder), {})); }

}  // namespace

void testFault::arm() { gArmed = this; }

void testFault::disarm() {
    testFault* self = this;
    // Clears the pointer only if this fault is still the armed one, so the destructor of another
    // fault leaves it alone. The exchange writes what it found into its first argument, hence the
    // local copy.
    gArmed.compare_exchange_strong(self, nullptr);
}

bool testFault::Strikes(testCall kind) {
    testFault* const fault = gArmed;
    if (!fault || fault->kind_ != kind) {
        return false;
    }
    // The increment gives each thread its own number. With `at_` 2, calls 0 and 1 pass and call 2
    // fails; with `lasting_`, 3 and later fail as well.
    const uint64_t call = fault->calls_++;
    // Here the call itself goes ahead after `instead` has run. With `lasting_`, the calls after it
    // still fail.
    if (call == fault->at_ && fault->instead) {
        fault->instead();
        return false;
    }
    return fault->lasting_ ? call >= fault->at_ : call == fault->at_;
}

// The braces evaluate from left to right, so the blocks are read before the folder listings
// allocate any of their own.
testHoldings testHoldings::Now() { return {gBlocks, entriesOf("/proc/self/fd"), entriesOf("/proc/self/task")}; }

// Brings the peak down to what is held now. A second object therefore restarts the measurement of
// the first.
testDemand::testDemand() : heapBefore_(gHeapPeak = gHeap.load()), filesBefore_(gWritten) {}
size_t testDemand::heapBytes() const { return gHeapPeak - heapBefore_; }
uint64_t testDemand::fileBytes() const { return gWritten - filesBefore_; }

void* operator new(size_t size) {
    void* block = allocate(size);
    return block ? block : throw std::bad_alloc();
}
void* operator new[](size_t size) { return operator new(size); }
void* operator new(size_t size, const std::nothrow_t&) noexcept { return allocate(size); }
void* operator new[](size_t size, const std::nothrow_t&) noexcept { return allocate(size); }
void operator delete(void* block) noexcept { release(block); }
void operator delete[](void* block) noexcept { release(block); }
void operator delete(void* block, size_t) noexcept { release(block); }
void operator delete[](void* block, size_t) noexcept { release(block); }

extern "C" {

// These names follow the linker's --wrap option: a call to openat is bound to __wrap_openat, and
// __real_openat is bound to the original.
int __real_openat(int folder, const char* name, int flags, ...);
ssize_t __real_read(int descriptor, void* buffer, size_t length);
ssize_t __real_write(int descriptor, const void* buffer, size_t length);
off_t __real_lseek(int descriptor, off_t offset, int origin);
int __real_close(int descriptor);
pid_t __real_fork();

int __wrap_openat(int folder, const char* name, int flags, mode_t mode) {
    return refuses(testCall::File, EMFILE) ? -1 : __real_openat(folder, name, flags, mode);
}

ssize_t __wrap_read(int descriptor, void* buffer, size_t length) {
    return refuses(testCall::File, EIO) ? -1 : __real_read(descriptor, buffer, length);
}

ssize_t __wrap_write(int descriptor, const void* buffer, size_t length) {
    // Counts the length asked for, before the fault is consulted, so a refused write is included.
    gWritten += length;
    return refuses(testCall::File, ENOSPC) ? -1 : __real_write(descriptor, buffer, length);
}

off_t __wrap_lseek(int descriptor, off_t offset, int origin) {
    return refuses(testCall::File, EIO) ? -1 : __real_lseek(descriptor, offset, origin);
}

// A close that fails has still let go of the descriptor.
int __wrap_close(int descriptor) {
    const int result = __real_close(descriptor);
    return refuses(testCall::File, EIO) ? -1 : result;
}

pid_t __wrap_fork() { return refuses(testCall::Process, EAGAIN) ? -1 : __real_fork(); }

#if TEST_SANITIZED
size_t __sanitizer_get_current_allocated_bytes();
#else
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* block, size_t size);

#pragma GCC visibility push(default)
// Default visibility lets shared libraries bind to these definitions. There is no need to replace
// free, because the blocks still come from glibc's heap.
void* malloc(size_t size) noexcept { return refuses(testCall::Malloc, ENOMEM) ? nullptr : __libc_malloc(size); }

void* calloc(size_t count, size_t size) noexcept {
    return refuses(testCall::Malloc, ENOMEM) ? nullptr : __libc_calloc(count, size);
}

void* realloc(void* block, size_t size) noexcept {
    return refuses(testCall::Malloc, ENOMEM) ? nullptr : __libc_realloc(block, size);
}
#pragma GCC visibility pop
#endif

}  // extern "C"

size_t testMallocBytes() {
#if TEST_SANITIZED
    return __sanitizer_get_current_allocated_bytes();
#else
    const struct mallinfo2 heap = mallinfo2();
    // The first figure leaves out blocks that were mapped on their own, which the second adds.
    return heap.uordblks + heap.hblkhd;
#endif
}
