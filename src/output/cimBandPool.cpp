/*
 * Keeps a list of buffers and lends the first idle one, adding a buffer only when all are out; a
 * mutex guards each call.
 */
#include "output/cimBandPool.h"

#include <algorithm>

uint8_t* cimBandPool::lend(uint64_t size) {
    const std::lock_guard lock(mutex_);
    const auto idle = std::ranges::find(buffers_, false, &Buffer_t::out);
    Buffer_t& buffer = idle != buffers_.end() ? *idle : buffers_.emplace_back();
    if (!buffer.memory.data() || buffer.memory.capacity() < size) {
        // The old memory goes before the new is allocated, so the two never exist together.
        buffer.memory = {};
        buffer.memory = gphStorage(size);
    }
    buffer.out = buffer.memory.data() != nullptr;
    return buffer.memory.data();
}

void cimBandPool::takeBack(const uint8_t* memory) {
    const std::lock_guard lock(mutex_);
    for (Buffer_t& buffer : buffers_) {
        buffer.out &= buffer.memory.data() != memory;
    }
}

void cimBandPool::trim() {
    const std::lock_guard lock(mutex_);
    std::erase_if(buffers_, [](const Buffer_t& buffer) { return !buffer.out; });
}
