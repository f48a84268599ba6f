/*
 * Splits a Type 1 program into tokens and hands out the binary data between them. Characters climb
 * through layers: raw bytes, then optional hexadecimal decoding, then optional decryption, then
 * one character of push-back, and the token readers sit on top. The cipher depends on every byte
 * it has seen, so once encryption has started, skipping too must go through the same path. The
 * reader starts in clear text and changes over once, when the caller reports that it has met the
 * encrypted part.
 */
#include "font/engine/postscript/type1/tvlPsReader.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "common/cmnMath.h"
#include "common/cmnNumber.h"

namespace {

constexpr uint8_t kSegmentMarker = 0x80;
constexpr size_t kSegmentHeaderSize = 6;
constexpr size_t kEexecPadding = 4;
constexpr size_t kMaxTokenLength = 1024;

// The test for a negative value keeps the end marker from being taken for a character.
bool isAmong(int c, std::string_view set) { return c >= 0 && set.find(char(c)) != set.npos; }
bool isSpace(int c) { return c == 0 || isAmong(c, " \t\r\n\x04\x1A"); }
bool isDelimiter(int c) { return isAmong(c, "()<>[]{}/%"); }
int hexValue(int c) { return c < 0 ? -1 : cmnHexDigit(char32_t(c)); }

void append(std::string& text, int c) {
    // An overlong token is cut, but the caller still consumes it to its end and so stays in step
    // with the data.
    if (text.size() < kMaxTokenLength) {
        text += char(c);
    }
}

std::optional<uint64_t> parseDigits(std::string_view text, int base) {
    uint64_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
    // The digits must fill the whole text: an empty text, a stray character or a value beyond 64
    // bits gives nothing.
    return error == std::errc() && end == text.data() + text.size() ? std::optional(value) : std::nullopt;
}

// A sign, then decimal digits or base#digits.
std::optional<double> tvlPsParseInt(std::string_view text) {
    // "16#FF" gives 255 and "-8#17" gives -15. A base that is malformed or outside 2 to 36 gives
    // nothing, and a value too large for 32 bits is held at the limit.
    const bool negative = text.starts_with('-');
    text.remove_prefix(negative || text.starts_with('+'));
    uint64_t base = 10;
    if (const size_t mark = text.find('#'); mark != text.npos) {
        base = parseDigits(text.substr(0, mark), 10).value_or(0);
        text.remove_prefix(mark + 1);
    }
    const std::optional<uint64_t> value = base >= 2 && base <= 36 ? parseDigits(text, int(base)) : std::nullopt;
    return value ? std::optional<double>((negative ? -1 : 1) * cmnSaturate<int32_t>(*value)) : std::nullopt;
}

tvlPsToken_t classify(std::string word) {
    if (const std::optional<double> integer = tvlPsParseInt(word)) {
        return {tvlPsTokenKind::Integer, std::move(word), *integer};
    }
    const cmnParsed_t<double> real = cmnParseDouble(std::string_view(word));
    // A number must take up the whole word, so "12abc" is a name.
    return {real.length == word.size() ? tvlPsTokenKind::Real : tvlPsTokenKind::Name, std::move(word), real.value};
}

}  // namespace

tvlPsReader::tvlPsReader(cmnByteView data) : data_(data), isSegmented_(!data.empty() && data.u8(0) == kSegmentMarker) {
    position_ = isSegmented_ ? std::min(kSegmentHeaderSize, data.size()) : 0;
}

int tvlPsReader::nextHexByte() {
    int value = 0;
    for (int digits = 0; digits < 2;) {
        const int c = nextRaw();
        if (c == kEnd || c == 0xFF) {
            // Moving to the end of the data makes every later read end as well.
            position_ = data_.size();
            return kEnd;
        }
        // Other characters, such as line ends, are passed over, even between the two digits of a
        // byte.
        if (hexValue(c) >= 0) {
            value = value << 4 | hexValue(c);
            ++digits;
        }
    }
    return value;
}

int tvlPsReader::next() {
    // A character pushed back is already decrypted. Sending it through the cipher again would
    // spoil the key for what follows.
    if (pushedBack_) {
        return *std::exchange(pushedBack_, std::nullopt);
    }
    const int c = isHex_ ? nextHexByte() : nextRaw();
    return c != kEnd && cipher_ ? cipher_->decrypt(uint8_t(c)) : c;
}

// The format keeps the first encrypted byte from being a blank, so that any line end may come before it.
void tvlPsReader::startEexec() {
    // A delimiter pushed back after the name was read as clear text, but it is the first encrypted
    // byte and has to be read again as such.
    if (std::exchange(pushedBack_, std::nullopt)) {
        --position_;
    }
    while (position_ < data_.size() && cmnIsSpace(data_.u8(position_))) {
        ++position_;
    }
    if (isSegmented_) {
        // The encrypted part is a segment of its own, with its own header.
        position_ = std::min(position_ + kSegmentHeaderSize, data_.size());
    } else {
        isHex_ = std::ranges::all_of(data_.clipped(position_, 5), [](uint8_t c) { return hexValue(c) >= 0; });
    }
    cipher_.emplace(tvlPsCipher::kEexecKey);
    // The padding carries no text, but it must pass through the cipher to bring the key to the
    // right state.
    skipBytes(kEexecPadding);
}

std::vector<uint8_t> tvlPsReader::readBytes(size_t count) {
    std::vector<uint8_t> bytes(count);
    std::ranges::generate(bytes, [this] { return uint8_t(next()); });
    return bytes;
}

void tvlPsReader::skipBytes(size_t count) {
    while (count-- > 0 && next() != kEnd) {
    }
}

int tvlPsReader::nextSignificant() {
    for (bool inComment = false;;) {
        const int c = next();
        // The line end that closes a comment is itself a blank, so the loop goes on to the next
        // character.
        inComment = c == '%' || (inComment && c != '\r' && c != '\n');
        if (c == kEnd || !(inComment || isSpace(c))) {
            return c;
        }
    }
}

tvlPsToken_t tvlPsReader::nextToken() {
    switch (const int c = nextSignificant()) {
        case kEnd:
        case ')':
        case '>': return {};
        case '(': return readString();
        case '<': return readHexString();
        case '[':
        case ']': return {tvlPsTokenKind::Bracket, {char(c)}};
        case '{':
        case '}':
            // The depth changes before the token is returned: after "{" the caller is already
            // inside the procedure, and after the matching "}" it is outside again.
            procedureDepth_ += c == '{' ? 1 : -1;
            return procedureDepth_ >= 0 ? tvlPsToken_t{tvlPsTokenKind::Brace, {char(c)}} : tvlPsToken_t();
        case '/': return {tvlPsTokenKind::Name, readWord(next())};
        default: return classify(readWord(c));
    }
}

bool tvlPsReader::skipPast(std::string_view name) {
    while (const tvlPsToken_t token = nextToken()) {
        if (token.is(name)) {
            return true;
        }
    }
    return false;
}

// The one blank that ends a word is used up with it: binary data may follow.
std::string tvlPsReader::readWord(int c) {
    std::string word;
    for (; c != kEnd && !isSpace(c) && !isDelimiter(c); c = next()) {
        append(word, c);
    }
    // A delimiter belongs to the next token, so it is kept.
    if (isDelimiter(c)) {
        pushedBack_ = c;
    }
    return word;
}

// The character that a backslash and what follows it stand for; kEnd when they stand for none.
int tvlPsReader::readEscape() {
    int c = next();
    if (isAmong(c, "bfnrt")) {
        return "\b\f\n\r\t"[std::string_view("bfnrt").find(char(c))];
    }
    if (!isAmong(c, "01234567")) {
        // A backslash before a line feed joins two lines and adds nothing to the string.
        return c == '\n' ? kEnd : c;
    }
    int value = 0;
    for (int digits = 0; digits < 3 && isAmong(c, "01234567"); ++digits, c = next()) {
        value = value * 8 + (c - '0');
    }
    // The loop has read one character too many, perhaps the parenthesis that closes the string. In
    // "\101)" the digits give 65 and ")" is put back.
    pushedBack_ = c;
    return value;
}

tvlPsToken_t tvlPsReader::readString() {
    std::string text;
    for (int64_t depth = 1;;) {
        const int c = next();
        // Escaped parentheses are consumed by readEscape and never counted here. Balanced inner
        // ones are counted and kept in the text.
        depth += (c == '(') - (c == ')');
        if (c == kEnd || depth == 0) {
            return {c == kEnd ? tvlPsTokenKind::End : tvlPsTokenKind::String, text};
        }
        if (const int character = c == '\\' ? readEscape() : c; character != kEnd) {
            append(text, character);
        }
    }
}

tvlPsToken_t tvlPsReader::readHexString() {
    std::string text;
    std::optional<int> high;
    for (int c = next(); c != '>'; c = next()) {
        if (isSpace(c)) {
            continue;
        }
        // The end of the data also lands here, so an unclosed string gives no token.
        if (hexValue(c) < 0) {
            return {};
        }
        if (high) {
            append(text, *high | hexValue(c));
        }
        high = high ? std::nullopt : std::optional(hexValue(c) << 4);
    }
    // A missing last digit counts as 0: "<4>" is the byte 0x40.
    if (high) {
        append(text, *high);
    }
    return {tvlPsTokenKind::String, text};
}
