/*
 * Undoes the Type 1 encryption one byte at a time; every result depends on the bytes before it, so
 * they must go through in order.
 */
#pragma once

#include <cstdint>

// The cipher of the Type 1 format.
class tvlPsCipher {
public:
    static constexpr uint16_t kEexecKey = 55665;
    static constexpr uint16_t kCharStringKey = 4330;

    explicit tvlPsCipher(uint16_t key) : key_(key) {}

    uint8_t decrypt(uint8_t cipher) {
        const uint8_t plain = uint8_t(cipher ^ key_ >> 8);
        key_ = uint16_t((uint32_t(cipher) + key_) * 52845 + 22719);
        return plain;
    }

private:
    uint16_t key_;
};
