#pragma once

#include <cstdint>

#include "common/cmnByteView.h"

// Reads fields of up to 32 bits, most significant bit first. Beyond the end every bit is 0.
class tvlTtBitReader {
public:
    explicit tvlTtBitReader(cmnByteView data, uint64_t position = 0) : data_(data), position_(position) {}

    uint32_t read(uint32_t count) {
        uint32_t value = 0;
        for (; count > 0; --count, ++position_) {
            const uint32_t byte = position_ / 8 < data_.size() ? data_.u8(position_ / 8) : 0;
            value = value << 1 | (byte >> (7 - position_ % 8) & 1);
        }
        return value;
    }

    bool overran() const { return position_ > 8 * uint64_t(data_.size()); }
    // From the next byte boundary.
    cmnByteView rest() const { return data_.from((position_ + 7) / 8); }

private:
    cmnByteView data_;
    uint64_t position_;
};
