#include "output/cimBandPool.h"

#include <algorithm>

#include "render/gphMemMgr.h"

uint8_t* cimBandPool::lend(uint64_t size) {
    const std::lock_guard lock(mutex_);
    const auto idle = std::ranges::find(buffers_, false, &Buffer_t::out);
    Buffer_t& buffer = idle != buffers_.end() ? *idle : buffers_.emplace_back();
    if (!buffer.memory || buffer.size < size) {
        buffer.memory.reset();
        buffer.memory = gphAllocate(size);
        buffer.size = size;
    }
    buffer.out = buffer.memory != nullptr;
    return buffer.memory.get();
}

void cimBandPool::takeBack(const uint8_t* memory) {
    const std::lock_guard lock(mutex_);
    for (Buffer_t& buffer : buffers_) {
        buffer.out &= buffer.memory.get() != memory;
    }
}

void cimBandPool::trim() {
    const std::lock_guard lock(mutex_);
    std::erase_if(buffers_, [](const Buffer_t& buffer) { return !buffer.out; });
}
