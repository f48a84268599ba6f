// The machine and its clock.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

unsigned palProcessorCount();  // logical processors that the process may use; at least 1
unsigned palCoreCount();       // physical cores among them; at least 1
uint64_t palPhysicalMemory();  // bytes
uint64_t palTimeNow();         // seconds since 1970

inline constexpr uint64_t kPalLargePage = 2 << 20;
// Asks that a block of whole, aligned large pages get such, where the system has them. Only speed depends on it.
void palPreferLargePages(void* block, uint64_t size) noexcept;

struct palDosTime_t {
    uint16_t date, time;
};
palDosTime_t palLocalDosTime();

// While it lives, the members that are set replace the machine's own answers. For tests.
struct palSystemOverride {
    std::optional<unsigned> processors, cores;
    std::optional<uint64_t> physicalMemory, time;

    palSystemOverride();
    ~palSystemOverride();
    palSystemOverride(const palSystemOverride&) = delete;
    palSystemOverride& operator=(const palSystemOverride&) = delete;
};

struct palGuid_t {
    uint32_t data1;
    uint16_t data2, data3;
    std::array<uint8_t, 8> data4;

    friend bool operator==(const palGuid_t&, const palGuid_t&) = default;
};

// A random identifier, or none when the system has no randomness to give.
std::optional<palGuid_t> palGuidCreate();

// number x numerator / denominator, halves rounded away from zero; -1 on overflow or a zero denominator.
int32_t palMulDiv(int32_t number, int32_t numerator, int32_t denominator);
