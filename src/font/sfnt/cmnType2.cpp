#include "font/sfnt/cmnType2.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "common/cmnMath.h"

namespace {

// The format allows ten levels.
constexpr int kMaxDepth = 16;
constexpr uint32_t kMaxSteps = 200'000;
constexpr double kDefaultFlexHeight = 50;

enum Operator : uint8_t {
    kHStem = 1,
    kVStem = 3,
    kVMoveTo = 4,
    kRLineTo = 5,
    kHLineTo = 6,
    kVLineTo = 7,
    kRRCurveTo = 8,
    kCallSubr = 10,
    kReturn = 11,
    kEscape = 12,
    kEndChar = 14,
    kBlend = 16,
    kHStemHm = 18,
    kHintMask = 19,
    kCntrMask = 20,
    kRMoveTo = 21,
    kHMoveTo = 22,
    kVStemHm = 23,
    kRCurveLine = 24,
    kRLineCurve = 25,
    kVVCurveTo = 26,
    kHHCurveTo = 27,
    kShortInt = 28,
    kCallGSubr = 29,
    kVHCurveTo = 30,
    kHVCurveTo = 31,
    kFixed = 255,
};

enum EscapedOperator : uint8_t {
    kAnd = 3,
    kOr = 4,
    kNot = 5,
    kStore = 8,
    kAbs = 9,
    kAdd = 10,
    kSub = 11,
    kDiv = 12,
    kLoad = 13,
    kNeg = 14,
    kEq = 15,
    kDrop = 18,
    kPut = 20,
    kGet = 21,
    kIfElse = 22,
    kRandom = 23,
    kMul = 24,
    kSqrt = 26,
    kDup = 27,
    kExch = 28,
    kIndex = 29,
    kRoll = 30,
    kHFlex = 34,
    kFlex = 35,
    kHFlex1 = 36,
    kFlex1 = 37,
};

double binary(uint8_t op, double a, double b) {
    switch (op) {
        case kAnd: return a != 0 && b != 0;
        case kOr: return a != 0 || b != 0;
        case kEq: return a == b;
        case kAdd: return a + b;
        case kSub: return a - b;
        case kMul: return a * b;
        default: return b != 0 ? a / b : 0;
    }
}

// The part of `values` that two operands designate.
std::span<double> slice(std::span<double> values, double first, double count, cmnCFFFault fault) {
    if (!(first >= 0 && count >= 0 && first + count <= double(values.size()))) {
        throw cmnCFFError(fault);
    }
    return values.subspan(size_t(first), size_t(count));
}

}  // namespace

void cmnType2Blend(cmnCFFStack& stack, size_t count, std::span<const double> weights) {
    const std::span<double> operands = stack.take(count * weights.size());
    size_t delta = count;
    for (size_t i = 0; i < count; ++i) {
        double value = operands[i];
        for (const double weight : weights.subspan(1)) {
            value += weight * operands[delta++];
        }
        stack.push(cmnRound(value));
    }
}

std::optional<double> cmnType2::runGlyph(cmnByteView charString, cmnType2Point_t origin) {
    isGlyph_ = true;
    origin_ = current_ = origin;
    run(charString, 0);
    return width_;
}

size_t cmnType2::runProgram(cmnByteView program) { return run(program, 0); }

size_t cmnType2::run(cmnByteView code, int depth) {
    size_t position = 0;
    while (!ended_) {
        if (position >= code.size()) {
            if (font_.needsEnd) {
                throw cmnCFFError(cmnCFFFault::MissingEnd);
            }
            break;
        }
        cmnCharStringStep(steps_);
        if (steps_ > kMaxSteps) {
            throw cmnCFFError(cmnCFFFault::Limit);
        }
        const uint8_t op = code.u8(position++);
        switch (op) {
            case kShortInt:
                stack_.push(code.i16(position));
                position += 2;
                break;
            case kFixed: {
                const double value = code.i32(position) / 65536.0;
                stack_.push(font_.wholeOperands && isGlyph_ ? std::trunc(value) : value);
                position += 4;
                break;
            }
            case kHStem:
            case kHStemHm: stems(false); break;
            case kVStem:
            case kVStemHm: stems(true); break;
            case kHintMask:
            case kCntrMask: {
                stems(true);
                const cmnByteView mask = code.sub(position, (stemCount_ + 7) / 8);
                client_.hintMask(mask);
                position += mask.size();
                break;
            }
            case kRMoveTo:
            case kHMoveTo:
            case kVMoveTo: move(op); break;
            case kCallSubr: callSubr(font_.localSubrs, depth); break;
            case kCallGSubr: callSubr(font_.globalSubrs, depth); break;
            case kReturn: return position;
            case kEndChar: endChar(); break;
            case kEscape: escape(code.u8(position++)); break;
            case kBlend:
                if (registers_.masterCount != 0) {
                    cmnType2Blend(stack_, cmnSaturate<uint16_t>(stack_.pop()),
                                  std::span(registers_.weights).first(registers_.masterCount));
                }
                break;
            default:
                if (op >= 32) {
                    stack_.push(cmnCFFReadSmallInt(op, code, position));
                } else {
                    draw(op);
                }
        }
    }
    return position;
}

void cmnType2::callSubr(const cmnCFFIndex_t& subrs, int depth) {
    if (depth == kMaxDepth) {
        throw cmnCFFError(cmnCFFFault::Limit);
    }
    const int32_t bias = font_.biased ? subrBias(subrs.count()) : 0;
    run(subrs.item(uint32_t(cmnSaturate<int32_t>(stack_.pop() + bias))), depth + 1);
}

// Empties the stack and returns what it held, less the extra first operand, which is the width when this is the
// first operator of the glyph that can have one.
cmnType2::Operands cmnType2::takeWidth(bool present) {
    const Operands operands = stack_.take(stack_.size());
    if (!std::exchange(widthSettled_, true) && present) {
        width_ = operands[0];
    }
    return operands.subspan(present);
}

void cmnType2::stems(bool vertical) {
    const Operands operands = takeWidth(stack_.size() % 2 != 0);
    double edge = vertical ? origin_.x : origin_.y;
    for (size_t i = 0; i < operands.size(); i += 2) {
        const double from = edge + operands[i];
        edge = from + operands[i + 1];
        client_.stem(vertical, from, edge);
        ++stemCount_;
    }
}

void cmnType2::endChar() {
    ended_ = true;
    if (isGlyph_) {
        const Operands operands = takeWidth(stack_.size() == 1 || stack_.size() == 5);
        if (!operands.empty()) {
            client_.compose(current_, operands);
        }
    }
}

void cmnType2::move(uint8_t op) {
    const double dy = op == kHMoveTo ? 0 : stack_.pop();
    const double dx = op == kVMoveTo ? 0 : stack_.pop();
    takeWidth(stack_.size() != 0);
    client_.moveTo(step(dx, dy));
}

cmnType2Point_t cmnType2::step(double dx, double dy) {
    current_ = {current_.x + dx, current_.y + dy};
    return current_;
}

void cmnType2::draw(uint8_t op) {
    const Operands operands = stack_.take(stack_.size());
    switch (op) {
        case kRLineTo: lines(operands, 0); break;
        case kRRCurveTo: curves(operands, 0); break;
        case kRCurveLine: lines(curves(operands, 2), 0); break;
        case kRLineCurve: curves(lines(operands, 6), 0); break;
        case kHHCurveTo:
        case kVVCurveTo: parallelCurves(operands, op == kVVCurveTo); break;
        case kHVCurveTo:
        case kVHCurveTo: alternatingCurves(operands, op == kVHCurveTo); break;
        case kHLineTo:
        case kVLineTo: {
            bool vertical = op == kVLineTo;
            for (const double distance : operands) {
                client_.lineTo(vertical ? step(0, distance) : step(distance, 0));
                vertical = !vertical;
            }
            break;
        }
        default: break;
    }
}

// These two draw while more than `keep` operands are left, and return the rest.
cmnType2::Operands cmnType2::lines(Operands operands, size_t keep) {
    for (; operands.size() >= keep + 2; operands = operands.subspan(2)) {
        client_.lineTo(step(operands[0], operands[1]));
    }
    return operands;
}

cmnType2::Operands cmnType2::curves(Operands operands, size_t keep) {
    for (; operands.size() >= keep + 6; operands = operands.subspan(6)) {
        curve(operands[0], operands[1], operands[2], operands[3], operands[4], operands[5]);
    }
    return operands;
}

void cmnType2::curve(double dx1, double dy1, double dx2, double dy2, double dx3, double dy3) {
    const cmnType2Point_t points[] = {step(dx1, dy1), step(dx2, dy2), step(dx3, dy3)};
    client_.curveTo(points);
}

void cmnType2::parallelCurves(Operands d, bool vertical) {
    double across = 0;
    if (d.size() % 2 != 0) {
        across = d[0];
        d = d.subspan(1);
    }
    for (; d.size() >= 4; d = d.subspan(4), across = 0) {
        if (vertical) {
            curve(across, d[0], d[1], d[2], 0, d[3]);
        } else {
            curve(d[0], across, d[1], d[2], d[3], 0);
        }
    }
}

void cmnType2::alternatingCurves(Operands d, bool vertical) {
    do {
        if (d.size() < 4) {
            throw cmnCFFError(cmnCFFFault::ShortCurve);
        }
        const bool endsAslant = d.size() == 5;
        const double across = endsAslant ? d[4] : 0;
        if (vertical) {
            curve(0, d[0], d[1], d[2], d[3], across);
        } else {
            curve(d[0], 0, d[1], d[2], across, d[3]);
        }
        d = d.subspan(4 + endsAslant);
        vertical = !vertical;
    } while (!d.empty());
}

void cmnType2::flex(uint8_t op) {
    constexpr size_t kOperandCounts[] = {7, 13, 9, 11};
    const Operands d = stack_.take(kOperandCounts[op - kHFlex]);
    std::array<double, 12> deltas = {};
    if (op == kHFlex) {
        deltas = {d[0], 0, d[1], d[2], d[3], 0, d[4], 0, d[5], -d[2], d[6], 0};
    } else if (op == kHFlex1) {
        deltas = {d[0], d[1], d[2], d[3], d[4], 0, d[5], 0, d[6], d[7], d[8], -(d[1] + d[3] + d[7])};
    } else if (op == kFlex) {
        std::copy_n(d.begin(), 12, deltas.begin());
    } else {
        std::copy_n(d.begin(), 10, deltas.begin());
        const double dx = d[0] + d[2] + d[4] + d[6] + d[8];
        const double dy = d[1] + d[3] + d[5] + d[7] + d[9];
        const bool horizontal = std::abs(dx) > std::abs(dy);
        deltas[10] = horizontal ? d[10] : -dx;
        deltas[11] = horizontal ? -dy : d[10];
    }
    const cmnType2Point_t start = current_;
    cmnType2Point_t points[6];
    for (size_t i = 0; i < 6; ++i) {
        points[i] = step(deltas[2 * i], deltas[2 * i + 1]);
    }
    client_.flex(start, points, op == kFlex ? d[12] : kDefaultFlexHeight);
    stack_.clear();
}

// Results are 16.16 numbers, which also keeps them finite.
void cmnType2::pushResult(double value) { stack_.push(cmnRound(value * 65536) / 65536.0); }

void cmnType2::escape(uint8_t op) {
    switch (op) {
        case kAnd:
        case kOr:
        case kEq:
        case kAdd:
        case kSub:
        case kMul:
        case kDiv: {
            const Operands operands = stack_.take(2);
            pushResult(binary(op, operands[0], operands[1]));
            break;
        }
        case kNot: stack_.push(stack_.pop() == 0); break;
        case kAbs: stack_.push(std::abs(stack_.pop())); break;
        case kNeg: stack_.push(-stack_.pop()); break;
        case kSqrt: {
            const double value = stack_.pop();
            pushResult(value > 0 ? std::sqrt(value) : value);
            break;
        }
        case kRandom: stack_.push(1); break;
        case kIfElse: {
            const Operands operands = stack_.take(4);
            stack_.push(operands[operands[2] <= operands[3] ? 0 : 1]);
            break;
        }
        case kDrop: stack_.pop(); break;
        case kDup:
        case kIndex: {
            const double below = op == kDup ? 0 : std::max(0.0, std::trunc(stack_.pop()));
            stack_.push(slice(stack_.values(), double(stack_.size()) - 1 - below, 1, cmnCFFFault::StackIndex)[0]);
            break;
        }
        case kExch: {
            const double top = stack_.pop();
            const double second = stack_.pop();
            stack_.push(top);
            stack_.push(second);
            break;
        }
        case kRoll: roll(); break;
        case kPut: {
            const Operands operands = stack_.take(2);
            slice(registers_.buildCharArray, operands[1], 1, cmnCFFFault::Put)[0] = operands[0];
            break;
        }
        case kGet: stack_.push(slice(registers_.buildCharArray, stack_.pop(), 1, cmnCFFFault::Get)[0]); break;
        case kStore:
        case kLoad: transfer(op == kStore); break;
        case kHFlex:
        case kFlex:
        case kHFlex1:
        case kFlex1: flex(op); break;
        default: stack_.clear();
    }
}

void cmnType2::roll() {
    const int32_t amount = cmnSaturate<int32_t>(stack_.pop());
    const int32_t count = cmnSaturate<int32_t>(stack_.pop());
    const std::span<double> top = slice(stack_.values(), double(stack_.size()) - count, count, cmnCFFFault::StackIndex);
    if (count > 0) {
        std::rotate(top.begin(), top.end() - cmnFloorMod(amount, count), top.end());
    }
}

// store: register, index, array position, count. load: register, array position, count.
void cmnType2::transfer(bool store) {
    const cmnCFFFault fault = store ? cmnCFFFault::Store : cmnCFFFault::Load;
    const double count = stack_.pop();
    const std::span<double> array = slice(registers_.buildCharArray, stack_.pop(), count, fault);
    const double index = store ? stack_.pop() : 0;
    const std::span<double> all[] = {registers_.weights, registers_.normalizedDesign, registers_.userDesign};
    const uint32_t number = uint32_t(cmnSaturate<int32_t>(stack_.pop()));
    if (number >= std::size(all)) {
        throw cmnCFFError(fault);
    }
    const std::span<double> items = slice(all[number], index, count, fault);
    std::ranges::copy(store ? array : items, (store ? items : array).begin());
}
