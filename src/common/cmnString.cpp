/*
 * Writes numbers as UTF-16 text and narrows text unit by unit; cmnAppendFloat builds its whole
 * part and its decimals from cmnAppendUInt.
 */
#include "common/cmnString.h"

#include <charconv>
#include <cmath>

#include "common/cmnFormat.h"

void cmnAppendUInt(cmnString& text, uint32_t value) {
    char digits[10];
    text.append(digits, std::to_chars(digits, std::end(digits), value).ptr);
}

void cmnAppendFloat(cmnString& text, float value) {
    constexpr double kSmallest = 1e-6;
    const double v = value;
    // The negated test also sends NaN to "%g", as the casts below need a value in range.
    if (!(v >= INT32_MIN && v <= INT32_MAX) || (v != 0 && std::fabs(v) < kSmallest)) {
        text += cmnFormatW(u"%g", v);
        return;
    }
    if (v < 0) {
        text += u'-';
    }
    const double rounded = std::fabs(v) + kSmallest / 2;
    const double whole = std::floor(rounded);
    cmnAppendUInt(text, uint32_t(whole));
    if (rounded - whole > kSmallest) {
        // The leading 1 keeps the zeros after the point, and then makes way for it.
        const size_t point = text.size();
        // For 3.25 this appends 1250000 to "3"; the point replaces the 1, and trimming leaves
        // "3.25".
        cmnAppendUInt(text, uint32_t((rounded - whole + 1.0) * 1e6));
        text[point] = u'.';
        text.resize(text.find_last_not_of(u'0') + 1);
    }
}

cmnStringA cmnNarrow(cmnStringView text) { return {text.begin(), text.end()}; }
