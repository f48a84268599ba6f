/*
 * Runs Type 1 charstrings and passes what they draw to the outline. One loop decodes numbers onto
 * a stack and dispatches operators; subroutines recurse into that loop and share the stack, the
 * current point and the step count. Path operators move the current point first and then draw to
 * it in absolute units. A flex diverts moves into a list of points until it is complete, and an
 * accented character runs two further glyphs in the same interpreter, each from its own origin.
 * Malformed code ends in a failure, not in a partial result.
 */
#include "font/engine/postscript/type1/tvlPsType1CharString.h"

#include "font/engine/core/tvlFixed.h"
#include "font/engine/postscript/type1/tvlPsCipher.h"
#include "font/sfnt/cmnType2.h"

namespace {

constexpr size_t kMaxOperands = 51;
constexpr int kMaxCallDepth = 12;
constexpr int kMaxAccentDepth = 3;
// For a glyph as a whole: the count runs on through subroutines and accent components. Limits on
// depth alone would still let nested calls multiply the work.
constexpr uint32_t kMaxSteps = 200'000;

enum Operator {
    kHStem = 1,
    kVStem = 3,
    kVMoveTo = 4,
    kRLineTo = 5,
    kHLineTo = 6,
    kVLineTo = 7,
    kRRCurveTo = 8,
    kClosePath = 9,
    kCallSubr = 10,
    kReturn = 11,
    kEscape = 12,
    kHsbw = 13,
    kEndChar = 14,
    kMoveTo = 15,
    kLineTo = 16,
    kCurveTo = 17,
    kRMoveTo = 21,
    kHMoveTo = 22,
    kVHCurveTo = 30,
    kHVCurveTo = 31,
    kLongInt = 255,
};

enum EscapedOperator {
    kVStem3 = 1,
    kHStem3 = 2,
    kSeac = 6,
    kSbw = 7,
    kDiv = 12,
    kCallOtherSubr = 16,
    kSetCurrentPoint = 33
};

enum OtherSubr { kEndFlex = 0, kStartFlex = 1, kFlexPoint = 2, kReplaceHints = 3, kFirstBlend = 14, kLastBlend = 18 };

// Operators take their operands from the top of the stack and leave the rest. The results of an OtherSubr go straight
// on this stack, so `pop` has nothing to do.
class Interpreter {
public:
    Interpreter(tvlPsType1Source& source, tvlPsOutline& outline) : source_(source), outline_(outline) {}

    tvlPsWidths_t runGlyph(cmnByteView code) {
        // A glyph must end by endchar or by an accent composition. A return at the outermost level
        // is a failure.
        tvlRequire(run(code, 0), tvlErr::BadCharString);
        return widths_;
    }

private:
    int32_t pop() { return int32_t(stack_.pop()); }
    void push(int32_t value) {
        tvlRequire(stack_.size() < kMaxOperands, tvlErr::BadCharString);
        stack_.push(value);
    }
    tvlPoint_t popPoint() {
        // The y coordinate was pushed last, so it comes off first; a statement of its own fixes
        // that order.
        const int32_t y = pop();
        return {pop(), y};
    }
    template <size_t Count>
    std::array<int32_t, Count> take() {
        // In the order in which they were pushed, so that callers can name them as the charstring
        // lists them.
        std::array<int32_t, Count> operands;
        std::ranges::copy(stack_.take(Count), operands.begin());
        return operands;
    }

    // Answers whether the code ended the glyph rather than returning.
    bool run(cmnByteView code, int depth) {
        tvlRequire(depth <= kMaxCallDepth, tvlErr::BadCharString);
        for (size_t position = 0;;) {
            cmnCharStringStep(steps_);
            tvlRequire(position < code.size() && steps_ <= kMaxSteps, tvlErr::BadCharString);
            const uint8_t op = code.u8(position++);
            if (op == kLongInt) {
                push(code.i32(position));
                position += 4;
            } else if (op >= 32) {
                push(cmnCFFReadSmallInt(op, code, position));
            } else if (op == kReturn || op == kEndChar) {
                return op == kEndChar;
            } else if (op == kCallSubr) {
                // An endchar inside a subroutine ends the glyph, so the answer is passed up
                // through all the callers.
                if (run(source_.subr(pop()), depth + 1)) {
                    return true;
                }
            } else if (op != kEscape) {
                execute(op);
            } else if (const uint8_t escaped = code.u8(position++); escaped != kSeac) {
                escape(escaped);
            } else {
                compose();
                // A composition is a complete glyph, and no endchar is expected after it.
                return true;
            }
        }
    }

    void execute(uint8_t op) {
        switch (op) {
            case kHStem:
            case kVStem: {
                const auto [position, width] = take<2>();
                // Stems are given relative to the side bearing. With a bearing of 50, a stem at 10
                // of width 30 has its edges at 60 and 90.
                const int32_t from = tvlAdd(op == kVStem ? sideBearing_.x : sideBearing_.y, position);
                outline_.hints().addStem(op == kVStem, from, tvlAdd(from, width));
                break;
            }
            case kHsbw: {
                const auto [x, advance] = take<2>();
                begin({x, 0}, advance);
                break;
            }
            case kRMoveTo: moveTo(current_ + popPoint()); break;
            case kHMoveTo: moveTo(current_ + tvlPoint_t{pop(), 0}); break;
            case kVMoveTo: moveTo(current_ + tvlPoint_t{0, pop()}); break;
            // Absolute operators count from the origin of the component, which for an accent is
            // not zero.
            case kMoveTo: moveTo(origin_ + popPoint()); break;
            case kRLineTo: outline_.lineTo(step(popPoint())); break;
            case kHLineTo: outline_.lineTo(step({pop(), 0})); break;
            case kVLineTo: outline_.lineTo(step({0, pop()})); break;
            case kLineTo: outline_.lineTo(current_ = origin_ + popPoint()); break;
            case kRRCurveTo: {
                const auto d = take<6>();
                curve({d[0], d[1]}, {d[2], d[3]}, {d[4], d[5]});
                break;
            }
            case kVHCurveTo: {
                const auto d = take<4>();
                curve({0, d[0]}, {d[1], d[2]}, {d[3], 0});
                break;
            }
            case kHVCurveTo: {
                const auto d = take<4>();
                curve({d[0], 0}, {d[1], d[2]}, {0, d[3]});
                break;
            }
            case kCurveTo: {
                const tvlPoint_t end = popPoint(), second = popPoint(), first = popPoint();
                // The points are absolute, but curve() wants steps, each from the point before it.
                curve(origin_ + first - current_, second - first, end - second);
                break;
            }
            // Moving to where the pen already is closes the contour and keeps the current point,
            // from which the next relative move counts.
            case kClosePath: outline_.moveTo(current_); break;
            default: throw tvlFailure(tvlErr::BadCharString);
        }
    }

    void escape(uint8_t op) {
        switch (op) {
            case kVStem3:
            case kHStem3: {
                std::array<int32_t, 6> stems = take<6>();
                // Positions alone are shifted; the odd entries are widths.
                for (size_t i = 0; i < stems.size(); i += 2) {
                    stems[i] = tvlAdd(stems[i], op == kVStem3 ? sideBearing_.x : sideBearing_.y);
                }
                outline_.hints().addStem3(op == kVStem3, stems);
                break;
            }
            case kSbw: {
                const auto [x, y, advanceX, advanceY] = take<4>();
                begin({x, y}, advanceX);
                break;
            }
            case kDiv: {
                const auto [dividend, divisor] = take<2>();
                tvlRequire(divisor != 0, tvlErr::BadCharString);
                // Rounds to the nearest whole number, halves upwards: 7 / 2 gives 56, then 64,
                // then 4. The 64-bit product keeps large dividends from overflowing.
                push(tvlClamp((int64_t(dividend) * 16 / divisor + 8) >> 4));
                break;
            }
            case kCallOtherSubr: {
                const auto [count, number] = take<2>();
                tvlPsOtherSubr(number, uint32_t(count));
                break;
            }
            // Sets the point without telling the outline. After a flex, the coordinates are those
            // that endFlex left on the stack.
            case kSetCurrentPoint: current_ = origin_ + popPoint(); break;
            default: break;
        }
    }

    void begin(tvlPoint_t sideBearing, int32_t advance) {
        current_ = sideBearing_ = origin_ + sideBearing;
        // Components keep the widths of the composed glyph, and a restart here would wipe out the
        // base when the accent begins.
        if (accentDepth_ == 0) {
            widths_ = {sideBearing, advance};
            outline_.restart();
        }
    }

    tvlPoint_t step(tvlPoint_t by) { return current_ = current_ + by; }

    void moveTo(tvlPoint_t to) {
        current_ = to;
        // The moves within a flex mark its points. Passing them on would break the contour apart.
        if (flex_.empty()) {
            outline_.moveTo(to);
        }
    }

    void curve(tvlPoint_t first, tvlPoint_t second, tvlPoint_t third) {
        // The elements of a braced list are evaluated from left to right, so each step starts
        // where the one before it ended.
        const tvlPoint_t points[] = {step(first), step(second), step(third)};
        outline_.curveTo(points);
    }

    void tvlPsOtherSubr(int32_t number, size_t count) {
        if (number == kEndFlex) {
            endFlex();
        } else if (number >= kFirstBlend && number <= kLastBlend) {
            constexpr size_t kResults[] = {1, 2, 3, 4, 6};
            tvlRequire(!source_.weights().empty(), tvlErr::BadCharString);
            // The number chooses how many values are left: one for 14, six for 18.
            cmnType2Blend(stack_, kResults[number - kFirstBlend], source_.weights());
        } else {
            // Stems are never withdrawn: the subroutine that this leaves for callsubr only adds its own.
            stack_.take(number == kReplaceHints && count > 0 ? count - 1 : count);
        }
        // Starting a flex records the point where the pen stands; seven flex points must follow to
        // make up the eight.
        if (number == kStartFlex) {
            flex_ = {current_};
        } else if (number == kFlexPoint) {
            tvlRequire(!flex_.empty() && flex_.size() < kFlexPoints, tvlErr::BadCharString);
            flex_.push_back(current_);
        }
    }

    void endFlex() {
        const auto [height, x, y] = take<3>();
        tvlRequire(flex_.size() == kFlexPoints, tvlErr::BadCharString);
        // The last six leave out the start, which is passed separately, and the reference point,
        // which is not part of either curve.
        outline_.flex(flex_.front(), std::span(flex_).last<6>(), height);
        // An empty list lets moves reach the outline again.
        flex_.clear();
        // For the two pops and the setcurrentpoint that normally follow a flex.
        push(x);
        push(y);
    }

    void compose() {
        const auto [accentBearing, x, y, base, accent] = take<5>();
        tvlRequire(accentDepth_ < kMaxAccentDepth, tvlErr::BadCharString);
        // The depth goes up before the components run, so that their side bearing operators
        // neither restart the outline nor replace the widths.
        if (accentDepth_++ == 0) {
            outline_.restart();
        }
        // Worked out before the base is drawn, since that changes both the side bearing and the
        // origin. With a side bearing of 50, x of 120 and an accent bearing of 30, the origin is
        // at 140; the accent then adds its own bearing, and if that is 30 it starts at 170, which
        // is 50 + 120.
        const tvlPoint_t accentOrigin{tvlAdd(sideBearing_.x, tvlSub(x, accentBearing)), tvlAdd(origin_.y, y)};
        drawComponent(base, origin_);
        drawComponent(accent, accentOrigin);
        --accentDepth_;
    }

    void drawComponent(int32_t code, tvlPoint_t origin) {
        const std::optional<cmnByteView> charString = source_.standardGlyph(code);
        tvlRequire(charString.has_value(), tvlErr::NoAccentComponent);
        current_ = origin_ = origin;
        // Closes the last contour of the component before.
        outline_.moveTo(origin);
        runGlyph(*charString);
    }

    // The start, the reference point and the two curves.
    static constexpr size_t kFlexPoints = 8;

    tvlPsType1Source& source_;
    tvlPsOutline& outline_;
    cmnCFFStack stack_;
    tvlPsWidths_t widths_;
    tvlPoint_t origin_;  // Of the component being drawn.
    tvlPoint_t sideBearing_;
    tvlPoint_t current_;
    std::vector<tvlPoint_t> flex_;  // Empty outside a flex.
    int accentDepth_ = 0;
    uint32_t steps_ = 0;
};

}  // namespace

cmnByteView tvlPsCharString_t::code(int32_t lenIV) {
    // Decryption is done in place, so a second pass would destroy the code; the flag lets later
    // calls go straight to the view.
    if (lenIV >= 0 && !std::exchange(decrypted_, true)) {
        tvlPsCipher cipher(tvlPsCipher::kCharStringKey);
        for (uint8_t& byte : bytes_) {
            byte = cipher.decrypt(byte);
        }
    }
    // The leading bytes can be dropped only now, because the key for the rest depends on them.
    return cmnByteView(bytes_).clipped(uint32_t(std::max(lenIV, 0)), bytes_.size());
}

tvlPsWidths_t tvlPsRunType1(cmnByteView charString, tvlPsType1Source& source, tvlPsOutline& outline) {
    return Interpreter(source, outline).runGlyph(charString);
}
