#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "font/sfnt/cmnCFFData.h"

struct cmnType2Point_t {
    double x = 0, y = 0;
};

// What a charstring draws, in absolute font units. A client overrides what it wants to hear of.
class cmnType2Client {
public:
    virtual ~cmnType2Client() = default;

    virtual void moveTo(cmnType2Point_t) {}
    virtual void lineTo(cmnType2Point_t) {}
    virtual void curveTo(std::span<const cmnType2Point_t, 3>) {}
    // Two curves that may become a line when shallower than `height` hundredths of a pixel.
    virtual void flex(cmnType2Point_t /*start*/, std::span<const cmnType2Point_t, 6> curves, double /*height*/) {
        curveTo(curves.first<3>());
        curveTo(curves.last<3>());
    }
    virtual void stem(bool /*vertical*/, double /*from*/, double /*to*/) {}
    // One bit for each stem so far, the first in the most significant bit.
    virtual void hintMask(cmnByteView) {}
    // The operands of an endchar that has more than a width: adx, ady, bchar, achar when it is well formed.
    virtual void compose(cmnType2Point_t /*current*/, std::span<const double> /*operands*/) {}
};

// The storage of a font, which outlasts a run. Only multiple-master fonts have masters.
struct cmnType2Registers_t {
    uint32_t masterCount = 0;
    std::array<double, 16> weights = {};
    std::array<double, 4> normalizedDesign = {};
    std::array<double, 4> userDesign = {};
    std::vector<double> buildCharArray;
};

// Replaces `count` values and their deltas for the other masters, on top of the stack, by the rounded blends.
void cmnType2Blend(cmnCFFStack& stack, size_t count, std::span<const double> weights);

struct cmnType2Font_t {
    cmnCFFIndex_t globalSubrs;
    cmnCFFIndex_t localSubrs;
    bool biased = true;
    bool wholeOperands = false;  // 16.16 operands lose their fractions.
    bool needsEnd = false;       // Running out of bytes is an error rather than a return.
};

// Runs Type 2 charstrings within bounds on the stack, on nesting and on work. Throws cmnCFFError or cmnRangeError.
// One object serves one run.
class cmnType2 {
public:
    cmnType2(const cmnType2Font_t& font, cmnType2Registers_t& registers, cmnType2Client& client, cmnCFFStack& stack)
        : font_(font), registers_(registers), client_(client), stack_(stack) {}

    // Returns the glyph's width relative to nominalWidthX, when it states one.
    std::optional<double> runGlyph(cmnByteView charString, cmnType2Point_t origin = {});
    // A program that computes and leaves its results on the stack. Returns the number of bytes that it used.
    size_t runProgram(cmnByteView program);

    static int32_t subrBias(uint32_t count) { return count < 1240 ? 107 : count < 33900 ? 1131 : 32768; }

private:
    using Operands = std::span<const double>;

    size_t run(cmnByteView code, int depth);
    void callSubr(const cmnCFFIndex_t& subrs, int depth);
    Operands takeWidth(bool present);
    void stems(bool vertical);
    void endChar();
    void move(uint8_t op);
    void draw(uint8_t op);
    cmnType2Point_t step(double dx, double dy);
    Operands lines(Operands operands, size_t keep);
    Operands curves(Operands operands, size_t keep);
    void curve(double dx1, double dy1, double dx2, double dy2, double dx3, double dy3);
    void parallelCurves(Operands operands, bool vertical);
    void alternatingCurves(Operands operands, bool vertical);
    void flex(uint8_t op);
    void escape(uint8_t op);
    void pushResult(double value);
    void transfer(bool store);
    void roll();

    const cmnType2Font_t& font_;
    cmnType2Registers_t& registers_;
    cmnType2Client& client_;
    cmnCFFStack& stack_;
    cmnType2Point_t origin_, current_;
    std::optional<double> width_;
    uint32_t stemCount_ = 0;
    uint32_t steps_ = 0;
    bool widthSettled_ = false;
    bool isGlyph_ = false;
    bool ended_ = false;
};
