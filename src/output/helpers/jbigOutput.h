#pragma once

#include <xpsfilter/vnxJbig.h>

// Collects coded bytes in the buffers that the module's callback supplies.
class jbigOutput {
public:
    jbigOutput(VnxJBIGOutput_t callback, void* context) : callback_(callback), context_(context) {}

    void put(uint8_t byte) {
        if (used_ == capacity_) [[unlikely]] {
            exchange();
            if (!buffer_ || capacity_ == 0) {
                *this = {callback_, context_};
                failed_ = true;
                return;
            }
        }
        buffer_[used_++] = byte;
    }

    // Hands over what there is, and forgets the buffer.
    void flush() {
        if (used_ > 0) {
            exchange();
        }
        buffer_ = nullptr;
        capacity_ = 0;
    }

    void restart() { *this = {callback_, context_}; }
    // Whether bytes have been lost because the callback gave no buffer.
    bool failed() const { return failed_; }

private:
    void exchange() {
        capacity_ = used_;
        used_ = 0;
        callback_(context_, &buffer_, &capacity_);
    }

    VnxJBIGOutput_t callback_;
    void* context_;
    uint8_t* buffer_ = nullptr;
    uint32_t capacity_ = 0, used_ = 0;
    bool failed_ = false;
};
