/*
 * Carries out the hinting instructions that nudge points or control values at single sizes, and
 * those that fit strokes to the pen. The plain and group forms turn the current ppem into a place
 * within a band of 16 sizes, look for arguments with that place, and turn their low four bits into
 * a distance. They take their arguments off the stack before deciding whether anything applies, so
 * the stack ends up the same at every size. Stroke fitting either hands the zone to a
 * tvlTtStrokeFit or reads a bit stream out of the stack slots, which works with absolute ppem
 * values instead of bands.
 */
#include "font/engine/truetype/hint/tvlTtInterpreter.h"
#include "font/engine/truetype/hint/tvlTtStrokeFit.h"

namespace {

// A delta argument holds the size, relative to the first of its band of 16, above a four-bit step.
int32_t sizeOf(int32_t argument) { return argument >> 4; }

enum StrokeSelector { kFitAdvance = 1, kFitZones = 3, kDeltaStream = 253 };

// decode() returns an index into kOperationCode, so this order and that of the table must change
// together.
enum StreamOperation { kNextPpem, kNextShift, kSkip8, kSkip16, kShiftPoint, kShiftRun, kRepeat, kEnd };

// Complete prefix codes for the values 0 to 7, each written after a leading 1.
using PrefixCode = std::array<uint8_t, 8>;
// The leading 1 keeps codes of different lengths apart, since 01 and 001 are the same number
// without it. The bits 0 and 1 build up 1, 10, 101, which is the entry at index 4, kShiftPoint.
constexpr PrefixCode kOperationCode = {0b1'110, 0b1'111, 0b1'0011, 0b1'000, 0b1'01, 0b1'10, 0b1'00101, 0b1'00100};
constexpr PrefixCode kOffsetCode = {0b1'10, 0b1'111, 0b1'011, 0b1'010, 0b1'001, 0b1'000, 0b1'1101, 0b1'1100};
constexpr PrefixCode kRepeatCode = {0b1'11, 0b1'00, 0b1'011, 0b1'1001, 0b1'1000, 0b1'0101, 0b1'0100, 0b1'101};

// Reads the low 16 bits of stack slots from the top down, each from its most significant bit.
class StackBits {
public:
    StackBits(std::span<const int32_t> stack, int32_t position) : stack_(stack), position_(position) {}

    // Position 17, for example, is bit 14 of the second slot from the top.
    int32_t bits(int count) {
        int32_t value = 0;
        for (; count > 0; --count, ++position_) {
            value = value << 1 |
                    (tvlTtAt(stack_, int32_t(stack_.size()) - 1 - position_ / 16) >> (15 - position_ % 16) & 1);
        }
        return value;
    }

    // Since the codes are complete, any sequence of bits meets an entry, after five bits at the
    // latest. That is what ends the loop.
    int32_t decode(const PrefixCode& code) {
        for (int32_t word = 1;;) {
            word = word << 1 | bits(1);
            if (const auto* found = std::ranges::find(code, word); found != code.end()) {
                return int32_t(found - code.begin());
            }
        }
    }

private:
    std::span<const int32_t> stack_;
    int32_t position_;
};

}  // namespace

// Steps 0 to 7 mean -8 to -1 and steps 8 to 15 mean 1 to 8, so no code is wasted on zero. With a
// deltaShift of 3, step 0 gives -512 >> 3 = -64, a whole pixel down, and step 8 gives 8, an eighth
// of a pixel.
int32_t tvlTtExecContext_t::deltaAmount(int32_t argument) const {
    const int32_t step = argument & 15;
    return (step < 8 ? step - 8 : step - 7) * 64 >> (graphics_.deltaShift & 31);
}

// With a deltaBase of 9, band 1 starts at 25, so 30 ppem gives 5. Only band 0 reads the base as
// signed.
int32_t tvlTtExecContext_t::deltaSize(int band) const {
    return tvlSub(currentPpem(), band == 0 ? int16_t(graphics_.deltaBase) : graphics_.deltaBase + 16 * band);
}

// The pairs are expected in ascending order of size from the deepest up; others may be missed. An exception for a
// point or a control value that does not exist is passed over, since shipped fonts have them.
void tvlTtExecContext_t::delta(int band, bool controlValues) {
    const int32_t count = pop();
    const std::span<const int32_t> slots = popBlock(2 * int64_t(count));
    const int32_t size = deltaSize(band);
    // The pairs are already off the stack here, so leaving early does not upset what follows.
    if (size < 0 || size > 15) {
        return;
    }
    size_t at = 0;
    // Steps are counted in slots and kept even, so that `at` stays on the first slot of a pair.
    // Ten pairs are probed with steps of 10 and then 4. Only pairs below the wanted size are
    // jumped over, and the loop below walks the rest.
    for (size_t step = size_t(count) & ~size_t(1); step > 2; step = step / 2 & ~size_t(1)) {
        if (sizeOf(slots[at + step]) < size) {
            at += step;
        }
    }
    // The first band cannot reach the last two phantom points.
    const size_t reach = std::min(zp0_->points.size(), band == 0 ? size_t(zp0_->outlineCount()) + 2 : SIZE_MAX);
    std::vector<int32_t>& values = state_.memory.controlValues;
    for (; at < slots.size() && sizeOf(slots[at]) <= size; at += 2) {
        // As an unsigned number a negative index becomes huge and fails the range check below.
        const uint32_t target = uint32_t(slots[at + 1]);
        if (sizeOf(slots[at]) != size || target >= (controlValues ? values.size() : reach)) {
            continue;
        }
        if (controlValues) {
            values[target] = tvlAdd(values[target], deltaAmount(slots[at]));
        } else {
            move(zp0_->points[target], deltaAmount(slots[at]));
        }
    }
}

// The shift that a counted list of arguments gives at this size.
std::optional<tvlPoint_t> tvlTtExecContext_t::popGroupDelta(int band) {
    const std::span<const int32_t> arguments = popBlock(pop());
    const int32_t size = deltaSize(band);
    // Only the first argument at or above the size counts. If it belongs to a larger size there is
    // no shift, so the list has to ascend.
    const auto found = std::ranges::find_if(arguments, [&](int32_t argument) { return sizeOf(argument) >= size; });
    if (found == arguments.end() || sizeOf(*found) != size) {
        return std::nullopt;
    }
    return along(freedom_, deltaAmount(*found));
}

// The list of contours lies above the list of deltas. Each contour is named by one of its points,
// and naming it twice shifts it twice.
void tvlTtExecContext_t::deltaContour(int band) {
    const std::span<const int32_t> named = popBlock(pop());
    const std::optional<tvlPoint_t> by = popGroupDelta(band);
    for (const int32_t index : by ? named : std::span<const int32_t>()) {
        const std::span<tvlTtPoint_t> points = zp0_->pointsOf(zp0_->contourOf(index));
        spend(points.size());
        for (tvlTtPoint_t& point : points) {
            shift(point, *by);
        }
    }
}

// Shifts the on-curve points that are level with a given one: all, or only its unbroken run of neighbours.
void tvlTtExecContext_t::deltaAligned(int band, bool edgeOnly) {
    const int32_t index = pop();
    const std::optional<tvlPoint_t> by = popGroupDelta(band);
    if (!by || !(*zp0_)[index].onCurve) {
        return;
    }
    // Levels are compared in the scaled outline, not in the current positions, so moves made
    // earlier do not change which points belong together.
    const int32_t level = project((*zp0_)[index].scaled);
    const auto isLevel = [&](const tvlTtPoint_t& point) { return point.onCurve && project(point.scaled) == level; };
    std::span<tvlTtPoint_t> points = zp0_->outline();
    spend(points.size());
    if (edgeOnly) {
        const tvlTtContour_t& contour = zp0_->contourOf(index);
        // The run grows both ways from the point but stays between the contour's first and last
        // index. If 11 to 14 are level around point 12, first becomes 11 and end 15, which makes
        // four points.
        int32_t first = index;
        int32_t end = index + 1;
        for (; first > contour.first && isLevel((*zp0_)[first - 1]); --first) {
        }
        for (; end < contour.first + contour.count && isLevel((*zp0_)[end]); ++end) {
        }
        points = zp0_->pointsOf({first, end - first});
    }
    for (tvlTtPoint_t& point : points) {
        if (isLevel(point)) {
            shift(point, *by);
        }
    }
}

void tvlTtExecContext_t::strokeFit() {
    const int32_t selector = pop();
    const std::vector<int32_t>& storage = state_.memory.storage;
    if (!inStrokeMode() || storage[kTvlTtHintingOff] & kTvlTtStrokeWordSet) {
        return;
    }
    if (selector == kDeltaStream) {
        strokeDeltaStream();
        return;
    }
    spend(8 * zp0_->points.size());
    // Pen widths are 26.6, so bit 6 is the lowest bit of the whole pixels: 3 pixels are 192, and
    // 192 >> 6 is odd.
    const auto isOdd = [&](tvlTtStrokeWord pen) { return (storage[pen] >> 6 & 1) != 0; };
    tvlTtStrokeFit fit(*zp0_, isOdd(kTvlTtPenWidthX), isOdd(kTvlTtPenWidthY));
    if (selector != kFitAdvance && selector != kFitZones) {
        fit.fitPlain();
        return;
    }
    // The zones and advance values sit at the end of the control value table. With 100 values,
    // fromEnd(8) reads number 92.
    const auto fromEnd = [&](int32_t back) { return controlValue(int32_t(state_.memory.controlValues.size()) - back); };
    const tvlTtStrokeFit::Zones zones = {
        {{fromEnd(8), fromEnd(7)}, {fromEnd(11), fromEnd(12)}, {fromEnd(10), fromEnd(9)}}};
    if (selector == kFitAdvance) {
        // The pen is null outside stroke fonts, so this relies on the inStrokeMode() test above.
        fit.fitAdvance(zones, fromEnd(5), fromEnd(6), *state_.pen);
    } else {
        fit.fitZones(zones);
    }
}

// Point shifts for many sizes, compressed into the rest of the stack. The header can name a place to start from
// for larger sizes.
void tvlTtExecContext_t::strokeDeltaStream() {
    const int32_t firstShift = pop();
    const int32_t shiftStep = pop();
    const int32_t start = pop();
    const uint16_t shortcut = uint16_t(pop());
    // A shortcut of 0x5003 means 20 ppem and 3 whole slots. If bits 9 to 12 of `start` hold 5,
    // reading begins 53 bits in, at the sixth bit of the fourth slot.
    const int32_t skippedBits = 16 * (shortcut & 0x3FF) + (start >> 9 & 15);
    const int32_t target = currentPpem();
    const bool skips = skippedBits != 0 && target >= shortcut >> 10;

    StackBits stream(popBlock(depth_), skips ? skippedBits : 0);
    int32_t ppem = skips ? shortcut >> 10 : start & 255;
    int32_t amount = firstShift;
    int32_t base = 0;
    int32_t repeat = 1;
    // Other sizes are decoded too, without moving points, because the codes vary in length and
    // cannot be jumped over. A run shorter than 8 implies that the next point stays put, so it is
    // passed over: from base 0, offset 2 and count 3 shift points 2 to 4 and leave base at 6.
    const auto shiftRun = [&](int32_t offset, int32_t count) {
        for (int32_t i = 0; i < count && ppem == target; ++i) {
            shift((*zp2_)[base + offset + i], along(freedom_, amount));
        }
        base += offset + count + (count < 8);
    };
    while (ppem <= target) {
        spend(1);
        switch (const int32_t operation = stream.decode(kOperationCode)) {
            case kNextPpem:
                ppem += std::exchange(repeat, 1);
                amount = firstShift;
                base = 0;
                break;
            case kNextShift:
                for (int32_t times = std::exchange(repeat, 1); times > 0; --times) {
                    // A shift of zero would be useless and is stepped over: from -16 in steps of 8
                    // the amounts are -16, -8, 8.
                    amount = tvlAdd(amount, shiftStep) != 0 ? tvlAdd(amount, shiftStep) : shiftStep;
                }
                base = 0;
                break;
            case kSkip8:
            case kSkip16: base += (operation == kSkip8 ? 8 : 16) * std::exchange(repeat, 1); break;
            case kShiftPoint: shiftRun(stream.decode(kOffsetCode), 1); break;
            case kShiftRun: {
                // The count comes before the offset in the stream. Reading it in a statement of
                // its own fixes that order, which the arguments of a call would not.
                const int32_t count = stream.bits(3) + 1;
                shiftRun(stream.bits(3), count);
                break;
            }
            // Gives 4 to 11, which lasts until the next operation that takes it and sets it back
            // to 1. Point shifts leave it alone.
            case kRepeat: repeat = stream.decode(kRepeatCode) + 4; break;
            default: return;
        }
    }
}
