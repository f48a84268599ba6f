// The number syntax of the page markup. Ordinary numbers are put together in single precision from their digits, which
// defines their values; only long or extreme ones take the general conversion.
#include <array>

#include "common/cmnNumber.h"
#include "xaml/markup/xamlAttribute.h"

namespace {

// The index is a count of fraction digits (0 to 9) or an exponent capped at 10. A float holds each
// of these powers exactly, so dividing by one rounds only once.
constexpr std::array<float, 11> kPowersOfTen{1e0f, 1e1f, 1e2f, 1e3f, 1e4f, 1e5f, 1e6f, 1e7f, 1e8f, 1e9f, 1e10f};
// Nine digits make at most 999999999, which fits in the 32 bits of Digits::fraction.
constexpr uint32_t kMaxFractionDigits = 9;
// Matches nine fraction digits. With a whole part of 32 bits, a numerator stays below about
// 4.3e18, so the sum of two still fits in int64_t.
constexpr int64_t kMaxDivisor = 1'000'000'000;

bool atDigit(cmnStringView text) { return !text.empty() && cmnIsDigit(text.front()); }

// Whether there was a minus sign.
bool takeSign(cmnStringView& text) { return !xamlSkip(text, u'+') && xamlSkip(text, u'-'); }

bool takeExponentMark(cmnStringView& text) { return xamlSkip(text, u'e') || xamlSkip(text, u'E'); }

// At least one digit, and a value that fits.
inline bool takeUnsigned(cmnStringView& text, uint32_t& out) {
    if (!atDigit(text)) {
        return false;
    }
    // 64 bits leave room for the one digit that overshoots, since the loop stops as soon as the
    // value passes UINT32_MAX. "4294967296" is thus noticed before it could wrap.
    uint64_t value = 0;
    do {
        value = value * 10 + (text.front() - u'0');
        text.remove_prefix(1);
    } while (value <= UINT32_MAX && atDigit(text));
    // Written even when the value is too large, so only the returned answer tells whether it
    // counts. The digits read are gone from the text in either case.
    out = uint32_t(value);
    return value <= UINT32_MAX;
}

// A number up to its exponent.
struct Digits {
    bool negative = false;
    uint32_t whole = 0;
    // The kept digits as one integer; ".05" gives fraction 5 with fractionDigits 2.
    uint32_t fraction = 0;
    uint32_t fractionDigits = 0;

    // Its value, if it has any, lies beyond the digits that are kept.
    bool isFractionalZero() const { return fractionDigits > 0 && (whole | fraction) == 0; }
    // Each part is rounded to a float before they are added: "2.75" is 2 + 75 / 100. Changing the
    // order of operations could change the last bit of parsed values.
    float magnitude() const { return float(whole) + float(fraction) / kPowersOfTen[fractionDigits]; }
};

// A point that no digit follows is left where it is.
inline bool takeDigits(cmnStringView& text, Digits& out) {
    out.negative = takeSign(text);
    const bool hasWhole = !text.starts_with(u'.');
    if (hasWhole && !takeUnsigned(text, out.whole)) {
        return false;
    }
    // "5." yields 5 and leaves the point in the text, while "." alone fails because there is no
    // whole part either.
    if (text.size() < 2 || text[0] != u'.' || !cmnIsDigit(text[1])) {
        return hasWhole;
    }
    // Digits after the ninth are consumed but dropped, without rounding.
    for (text.remove_prefix(1); atDigit(text); text.remove_prefix(1)) {
        if (out.fractionDigits < kMaxFractionDigits) {
            out.fraction = out.fraction * 10 + (text.front() - u'0');
            ++out.fractionDigits;
        }
    }
    return true;
}

// Expects the text after the exponent mark. False for a missing exponent or a positive one of 10
// or more, which _ParseFloat then hands to the general conversion.
bool applyExponent(cmnStringView& text, float& value) {
    const bool negative = takeSign(text);
    uint32_t exponent;
    if (!takeUnsigned(text, exponent) || (!negative && exponent >= 10)) {
        return false;
    }
    float power = kPowersOfTen[std::min(exponent, 10u)];
    // Only negative exponents get this far. The test on the power bounds the loop: for
    // "5e-4000000000" it becomes infinite after 29 steps, and 1 / power makes the value 0.
    for (; exponent > 10 && power <= FLT_MAX; --exponent) {
        power *= 10;
    }
    value *= negative ? 1 / power : power;
    return true;
}

bool convertGenerally(cmnStringView& text, float& out) {
    const cmnParsed_t<double> parsed = cmnParseDouble(text);
    // Written as a negated comparison so that NaN is refused too.
    if (parsed.length == 0 || !(parsed.value <= DBL_MAX)) {
        return false;
    }
    // Clamped before the cast, because converting a double outside the range of float is
    // undefined. A double of 1e39 becomes FLT_MAX.
    out = float(std::clamp<double>(parsed.value, -FLT_MAX, FLT_MAX));
    text.remove_prefix(parsed.length);
    return true;
}

// White space is skipped even when no comma follows, so the text may have moved on a false answer.
bool takeComma(cmnStringView& text) {
    xamlSkipSpace(text);
    const bool found = xamlSkip(text, u',');
    xamlSkipSpace(text);
    return found;
}

// An exact decimal number; the divisor is a power of ten up to kMaxDivisor, and the quotient fits in 33 bits.
struct Decimal {
    int64_t numerator = 0;
    int64_t divisor = 1;

    // Splits off the whole part first, as Digits::magnitude does, so 275/100 becomes 2 + 75 / 100.
    // Division truncates toward zero, so both parts of a negative number carry its sign.
    float toFloat() const { return float(numerator / divisor) + float(numerator % divisor) / float(divisor); }

    // Both divisors are powers of ten, so the larger is a multiple of the smaller and no digit is
    // lost: 1/10 + 25/100 becomes 10/100 + 25/100 = 35/100.
    friend Decimal operator+(Decimal a, Decimal b) {
        const int64_t common = std::max(a.divisor, b.divisor);
        return {a.numerator * (common / a.divisor) + b.numerator * (common / b.divisor), common};
    }
};

// Moves the decimal point by changing the divisor where it can: 125/100 becomes 125/10 for e1 and
// 125/1000 for e-1. The numerator must not be negative yet.
bool applyExponent(cmnStringView& text, Decimal& value) {
    xamlSkipSpace(text);
    const bool negative = takeSign(text);
    uint32_t exponent;
    if (!takeUnsigned(text, exponent) || exponent >= 9) {
        return false;
    }
    for (; exponent > 0; --exponent) {
        if (negative && value.divisor < kMaxDivisor) {
            value.divisor *= 10;
        } else if (negative) {
            // The divisor is at its limit, so the last digit of the numerator is dropped instead.
            value.numerator /= 10;
        } else if (value.divisor > 1) {
            value.divisor /= 10;
        } else if (value.numerator < kMaxDivisor / 10) {
            value.numerator *= 10;
        } else {
            return false;
        }
    }
    // Keeps the whole part within 32 bits, which operator+ and toFloat rely on.
    return value.numerator / value.divisor <= UINT32_MAX;
}

bool takeDecimal(cmnStringView& text, Decimal& out) {
    Digits digits;
    // When all kept digits are zero, as in "0.0", the value may lie in digits that were dropped,
    // so the number is refused here and the box is read as floats.
    if (!takeDigits(text, digits) || digits.isFractionalZero()) {
        return false;
    }
    // A zero fraction needs no divisor: "5.00" is stored as 5/1.
    out.divisor = digits.fraction ? int64_t(kPowersOfTen[digits.fractionDigits]) : 1;
    out.numerator = digits.whole * out.divisor + digits.fraction;
    if (takeExponentMark(text) && !applyExponent(text, out)) {
        return false;
    }
    // The sign comes last because applyExponent works on the magnitude.
    out.numerator = digits.negative ? -out.numerator : out.numerator;
    return true;
}

// Asks for a comma before each number except the first. On failure the text stays wherever reading
// stopped.
template <class Number, class Take>
bool takeList(cmnStringView& text, std::span<Number> out, Take take) {
    for (Number& number : out) {
        if ((&number != out.data() && !takeComma(text)) || !take(text, number)) {
            return false;
        }
    }
    return true;
}

}  // namespace

bool xamlAttribute_t::_ParseFloat(cmnStringView& text, float& out) {
    // Reads from a copy, so that the general conversion can start again at the sign. The caller's
    // text moves only on success.
    cmnStringView rest = text;
    Digits digits;
    if (!takeDigits(rest, digits) || digits.isFractionalZero()) {
        return convertGenerally(text, out);
    }
    float value = digits.magnitude();
    if (takeExponentMark(rest) && !applyExponent(rest, value)) {
        return convertGenerally(text, out);
    }
    out = digits.negative ? -value : value;
    text = rest;
    return true;
}

// Has no general conversion to fall back on, and leaves an exponent alone: "7e3" gives 7 with "e3"
// still in the text.
bool xamlAttribute_t::_ParsePlainFloat(cmnStringView& text, float& out) {
    Digits digits;
    if (!takeDigits(text, digits)) {
        return false;
    }
    out = digits.negative ? -digits.magnitude() : digits.magnitude();
    return true;
}

bool xamlAttribute_t::_ParseInt(cmnStringView& text, int32_t& out) {
    const bool negative = takeSign(text);
    uint32_t magnitude;
    if (!takeUnsigned(text, magnitude)) {
        return false;
    }
    const int64_t value = negative ? -int64_t(magnitude) : int64_t(magnitude);
    out = int32_t(value);
    // The narrowed value must equal the wide one, so "-2147483648" passes and "2147483648" fails.
    return out == value;
}

bool xamlAttribute_t::_ParsePair(cmnStringView& text, cmnPoint_t& out) {
    return _ParseFloat(text, out.x) && takeComma(text) && _ParseFloat(text, out.y);
}

bool xamlAttribute_t::_ParseList(cmnStringView& text, std::span<float> out) { return takeList(text, out, _ParseFloat); }

// Summed exactly where that is possible, so that boxes which meet in the markup also meet as floats.
bool xamlAttribute_t::_ParseBox(cmnStringView& text, cmnRectF_t& out, bool& negative) {
    Decimal d[4];
    // The exact way is taken only if the four numbers use up the whole text. Otherwise the box is
    // read again as floats, and whatever follows it is left for the caller.
    if (cmnStringView rest = text; takeList<Decimal>(rest, d, takeDecimal) && rest.empty()) {
        out = {d[0].toFloat(), d[1].toFloat(), (d[0] + d[2]).toFloat(), (d[1] + d[3]).toFloat()};
        negative = d[2].numerator < 0 || d[3].numerator < 0;
        text = rest;
        return true;
    }
    float f[4];
    if (!_ParseList(text, f)) {
        return false;
    }
    // Two finite floats can add up to infinity, as 3e38 + 3e38 does; the cap keeps the right and
    // bottom edges from that.
    out = {f[0], f[1], std::min(f[0] + f[2], FLT_MAX), std::min(f[1] + f[3], FLT_MAX)};
    negative = f[2] < 0 || f[3] < 0;
    return true;
}
