#pragma once

#include <string>
#include <vector>

#include "common/cmnOwnership.h"
#include "common/stream/cmnStream.h"

// A source that behaves like a spool: its end is not known in advance, reads may be short, and a test decides how
// much of it has arrived.
class testTrickleStream : public cmnStream {
public:
    struct Options {
        size_t chunk = SIZE_MAX;    // the most that one read or peek delivers
        bool seekable = true;       // else every seek is refused
        size_t arrived = SIZE_MAX;  // reads deliver nothing beyond this until arrive() is called
    };

    explicit testTrickleStream(std::vector<uint8_t> bytes) : testTrickleStream(std::move(bytes), Options()) {}
    testTrickleStream(std::vector<uint8_t> bytes, const Options& options);

    // Lets more bytes arrive. False if all had.
    bool arrive(size_t count);
    // The offset just past the last byte that was read.
    uint64_t furthest() const { return furthest_; }

    bool read(void* buffer, size_t length, size_t& got) override;
    bool peek(void* buffer, size_t length, size_t& got) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;

private:
    std::vector<uint8_t> bytes_;
    size_t chunk_;
    size_t arrived_;
    uint64_t furthest_ = 0;
};
