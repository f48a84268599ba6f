// The structures of the Compact Font Format, read in place. Data that is cut short throws cmnRangeError, data that
// is malformed cmnCFFError.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "common/cmnByteView.h"
#include "common/cmnWorkMeter.h"

enum class cmnCFFFault {
    OffsetSize,
    NoSuchItem,
    FdSelectFormat,
    Operands,  // too many or too few
    Limit,     // of nesting or work
    MissingEnd,
    ShortCurve,
    Store,
    Load,
    Put,
    Get,
    StackIndex,
};

class cmnCFFError : public cmnException {
public:
    explicit cmnCFFError(cmnCFFFault fault);

    cmnCFFFault fault() const { return fault_; }

private:
    cmnCFFFault fault_;
};

// An unsigned big-endian number of up to four bytes.
uint32_t cmnCFFReadOffset(cmnByteView data, uint64_t position, uint32_t size);

// The small integers that DICTs and both kinds of charstring share: `first` is 32 to 254, and `position` moves past
// the second byte when there is one.
inline int32_t cmnCFFReadSmallInt(uint8_t first, cmnByteView data, size_t& position) {
    if (first <= 246) {
        return first - 139;
    }
    const int32_t low = data.u8(position++) + 108;
    return first <= 250 ? (first - 247) * 256 + low : (251 - first) * 256 - low;
}

class cmnCFFIndex_t {
public:
    cmnCFFIndex_t() = default;
    cmnCFFIndex_t(cmnByteView cff, uint64_t position);

    uint32_t count() const { return count_; }
    cmnByteView item(uint32_t index) const;
    // Where the next structure starts.
    uint64_t end() const;

private:
    uint64_t itemStart(uint32_t index) const;

    cmnByteView cff_;
    uint64_t position_ = 0;
    uint32_t count_ = 0;
    uint32_t offsetSize_ = 0;
};

// DICT operators; the escaped ones have 12 in the high byte.
enum class cmnCFFKey : uint16_t {
    Weight = 4,
    FontBBox = 5,
    BlueValues = 6,
    OtherBlues = 7,
    StdHW = 10,
    StdVW = 11,
    Charset = 15,
    Encoding = 16,
    CharStrings = 17,
    Private = 18,
    Subrs = 19,
    DefaultWidthX = 20,
    NominalWidthX = 21,
    Type2Program = 31,
    IsFixedPitch = 0x0C01,
    ItalicAngle = 0x0C02,
    CharstringType = 0x0C06,
    FontMatrix = 0x0C07,
    StemSnapH = 0x0C0C,
    StemSnapV = 0x0C0D,
    ForceBold = 0x0C0E,
    LenIV = 0x0C10,
    SyntheticBase = 0x0C14,
    MultipleMaster = 0x0C18,
    Ros = 0x0C1E,
    FdArray = 0x0C24,
    FdSelect = 0x0C25,
    Chameleon = 0x0C27,
};

// The operand stack of DICTs and of Type 2 charstrings.
class cmnCFFStack {
public:
    size_t size() const { return size_; }
    std::span<double> values() { return {values_.data(), size_}; }
    std::span<const double> values() const { return {values_.data(), size_}; }

    void clear() { size_ = 0; }
    void push(double value) {
        if (size_ == values_.size()) {
            throw cmnCFFError(cmnCFFFault::Operands);
        }
        values_[size_++] = value;
    }
    double pop() { return take(1)[0]; }
    // Removes the top `count` values, which stay readable until the next push.
    std::span<double> take(size_t count) {
        if (count > size_) {
            throw cmnCFFError(cmnCFFFault::Operands);
        }
        size_ -= count;
        return {values_.data() + size_, count};
    }

private:
    std::array<double, 64> values_;
    size_t size_ = 0;
};

// Walks a DICT operator by operator.
class cmnCFFDict_t {
public:
    explicit cmnCFFDict_t(cmnByteView data) : data_(data) {}

    // Reads up to the next operator; nothing at the end.
    std::optional<cmnCFFKey> next();
    cmnCFFStack& operands() { return operands_; }
    bool hasReal() const { return hasReal_; }

    // For an operator that embeds a program: the bytes after it, and where to go on with the operands it left.
    cmnByteView rest() const { return data_.from(position_); }
    void resume(size_t skipped) {
        position_ += skipped;
        keepOperands_ = true;
    }

private:
    double readReal();

    cmnByteView data_;
    size_t position_ = 0;
    cmnCFFStack operands_;
    bool hasReal_ = false;
    bool keepOperands_ = false;
};

// The Font DICT of each glyph of a CID-keyed font.
class cmnCFFFdSelect {
public:
    cmnCFFFdSelect(cmnByteView cff, uint64_t position);

    uint32_t fontDictOf(uint32_t glyph) const;

private:
    uint32_t rangeStart(uint32_t index) const { return data_.u16(3 + 3 * index); }

    cmnByteView data_;
    std::optional<uint32_t> rangeCount_;
    bool sorted_ = false;
};

// Counts one operator or operand of a charstring, and pays the thread's meter for a few of them at a time.
inline void cmnCharStringStep(uint32_t& steps) {
    constexpr uint32_t kBatch = 32;
    if (steps++ % kBatch == 0) {
        cmnSpend(cmnPrice::FontEntry, 4 * kBatch);
    }
}
