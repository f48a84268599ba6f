#pragma once

#include <array>

#include "output/helpers/jbigOutput.h"

// The adaptive arithmetic coder of ITU-T T.82, with the registers that the recommendation names.
class jbigCoder {
public:
    static constexpr uint8_t kEscape = 0xFF;

    explicit jbigCoder(jbigOutput& output) : output_(output) {}

    // Forgets what the contexts have learnt.
    void contextsReset() { contexts_.fill({kStates[0].lpsSize, 0, 0}); }
    void stripeBegin();
    void stripeEnd();

    void encode(uint32_t context, uint32_t pixel) {
        Context& estimate = contexts_[context];
        a_ -= estimate.lpsSize;
        if (pixel != estimate.mps || a_ < kHalf) {
            adapt(estimate, pixel);
        }
    }

    // Codes `count` white pixels in an all-white neighbourhood at once, if that takes no more than a subtraction.
    bool tryEncodeWhite(uint32_t count) {
        const uint32_t total = contexts_[0].lpsSize * count;
        if (contexts_[0].mps != 0 || a_ < kHalf + total) {
            return false;
        }
        a_ -= total;
        return true;
    }

private:
    static constexpr uint32_t kHalf = 0x8000;

    struct State {
        uint16_t lpsSize;
        uint8_t nextLps, nextMps;
        bool switchMps = false;
    };
    struct Context {
        uint16_t lpsSize;
        uint8_t state, mps;
    };
    static const std::array<State, 113> kStates;

    void adapt(Context& estimate, uint32_t pixel);
    void byteOut();
    void heldBytesOut(bool carry);
    void stuffed(uint8_t byte);

    jbigOutput& output_;
    std::array<Context, 1024> contexts_{};
    uint32_t a_ = 0, c_ = 0, ct_ = 0;
    uint64_t sc_ = 0;  // 0xFF bytes that wait, behind the buffered one, for a possible carry
    uint8_t buffer_ = 0;
    bool buffered_ = false;
};
