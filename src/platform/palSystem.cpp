/*
 * Answers questions about the machine, the clock and random identifiers from Linux system calls.
 * The processor, core, memory and time queries first ask overridden(), which reads gOverride, the
 * pointer that a living palSystemOverride sets and its destructor clears. palLocalDosTime builds
 * on palTimeNow, so an overridden time reaches it too.
 */
#include "platform/palSystem.h"

#include <sched.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <set>
#include <string>
#include <utility>

namespace {

// Holds one override, not a stack: a second one replaces the first, and destroying either leaves
// none in force. Just the pointer is atomic, so set the members before other threads ask.
std::atomic<const palSystemOverride*> gOverride = nullptr;

template <class T>
std::optional<T> overridden(std::optional<T> palSystemOverride::*member) {
    const palSystemOverride* values = gOverride;
    return values ? values->*member : std::nullopt;
}

cpu_set_t usableProcessors() {
    cpu_set_t set;
    CPU_ZERO(&set);
    ::sched_getaffinity(0, sizeof set, &set);
    return set;
}

// Processors that share a core list the same siblings.
unsigned countCores() {
    const cpu_set_t usable = usableProcessors();
    std::set<std::string> cores;
    for (int cpu = 0; cpu < CPU_SETSIZE; ++cpu) {
        if (CPU_ISSET(cpu, &usable)) {
            // The processor's own number stays in place when the file cannot be read, so that
            // processor then counts as a core of its own. Processors 0 and 4 that both read "0,4"
            // add one entry.
            std::string siblings = std::to_string(cpu);
            std::ifstream("/sys/devices/system/cpu/cpu" + siblings + "/topology/thread_siblings_list") >> siblings;
            cores.insert(siblings);
        }
    }
    return unsigned(cores.size());
}

}  // namespace

palSystemOverride::palSystemOverride() { gOverride = this; }
palSystemOverride::~palSystemOverride() { gOverride = nullptr; }

unsigned palProcessorCount() {
    const cpu_set_t usable = usableProcessors();
    return std::max(1u, overridden(&palSystemOverride::processors).value_or(CPU_COUNT(&usable)));
}

unsigned palCoreCount() {
    // Counted once, on the first call; later changes of the affinity mask do not show here, while
    // the override is looked up on each call.
    static const unsigned cores = countCores();
    return std::max(1u, overridden(&palSystemOverride::cores).value_or(cores));
}

uint64_t palPhysicalMemory() {
    return overridden(&palSystemOverride::physicalMemory)
        .value_or(uint64_t(::sysconf(_SC_PHYS_PAGES)) * uint64_t(::sysconf(_SC_PAGESIZE)));
}

uint64_t palTimeNow() { return overridden(&palSystemOverride::time).value_or(std::time(nullptr)); }

void palPreferLargePages(void* block, uint64_t size) noexcept { madvise(block, size, MADV_HUGEPAGE); }

palDosTime_t palLocalDosTime() {
    const auto now = std::time_t(palTimeNow());
    std::tm local{};
    ::localtime_r(&now, &local);
    // tm_year counts from 1900 and the DOS year from 1980; earlier years are clamped to 1980. 5
    // March 2024 gives 44 << 9 | 3 << 5 | 5 = 0x5865. Seconds are halved to fit five bits.
    return {uint16_t(std::max(local.tm_year - 80, 0) << 9 | (local.tm_mon + 1) << 5 | local.tm_mday),
            uint16_t(local.tm_hour << 11 | local.tm_min << 5 | local.tm_sec / 2)};
}

std::optional<palGuid_t> palGuidCreate() {
    palGuid_t guid{};
    if (::getrandom(&guid, sizeof guid, 0) != sizeof guid) {
        return std::nullopt;
    }
    // The version and variant bits of a random identifier (RFC 4122).
    guid.data3 = uint16_t((guid.data3 & 0x0FFF) | 0x4000);
    guid.data4[0] = uint8_t((guid.data4[0] & 0x3F) | 0x80);
    return guid;
}

int32_t palMulDiv(int32_t number, int32_t numerator, int32_t denominator) {
    if (denominator == 0) {
        return -1;
    }
    const int64_t product = int64_t(number) * numerator;
    const int64_t divisor = std::abs(int64_t(denominator));
    // Adding half the divisor before the truncating division rounds halves up in magnitude: 7 x 1
    // / 2 gives (7 + 1) / 2 = 4, and -7 gives -4 once the sign is put back.
    const int64_t magnitude = (std::abs(product) + divisor / 2) / divisor;
    const int64_t result = (product < 0) != (denominator < 0) ? -magnitude : magnitude;
    return std::in_range<int32_t>(result) ? int32_t(result) : -1;
}
