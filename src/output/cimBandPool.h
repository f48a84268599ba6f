#pragma once

#include <mutex>
#include <vector>

#include "render/gphMemMgr.h"

// Band memory that is lent again and again, since fresh pages cost more than drawing into them. It holds no more
// buffers than have been out at once. Any thread may use it.
class cimBandPool {
public:
    // Null when the memory cannot be had.
    uint8_t* lend(uint64_t size);
    void takeBack(const uint8_t* memory);
    // Frees what is not out.
    void trim();

private:
    struct Buffer_t {
        gphStorage memory;
        bool out = false;
    };

    std::mutex mutex_;
    std::vector<Buffer_t> buffers_;
};
