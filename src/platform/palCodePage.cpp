/*
 * Keeps one iconv converter from UTF-16 to the chosen code page for the object's lifetime and
 * feeds it one character per call.
 */
#include "platform/palCodePage.h"

#include <iconv.h>

namespace {

const char* charsetOf(palCodePageId id) {
    switch (id) {
        case palCodePageId::ShiftJis: return "CP932";
        case palCodePageId::Gbk: return "CP936";
        case palCodePageId::Big5: return "CP950";
        case palCodePageId::Wansung: return "EUC-KR";
        case palCodePageId::MacRoman: break;
    }
    return "MACINTOSH";
}

}  // namespace

palCodePage::palCodePage(palCodePageId id) {
    const iconv_t converter = iconv_open(charsetOf(id), "UTF-16BE");
    // On failure converter_ stays null, and encode() then answers nothing for each character.
    if (converter != iconv_t(-1)) {
        converter_ = converter;
    }
}

palCodePage::~palCodePage() {
    if (converter_) {
        iconv_close(converter_);
    }
}

std::optional<uint16_t> palCodePage::encode(char16_t character) const {
    // High byte first, to match the UTF-16BE that the converter was opened with.
    char input[2] = {char(character >> 8), char(character)};
    char output[2] = {};
    char* in = input;
    char* out = output;
    size_t inLeft = sizeof input;
    size_t outLeft = sizeof output;
    if (!converter_ || iconv(converter_, &in, &inLeft, &out, &outLeft) == size_t(-1) || out == output) {
        return std::nullopt;
    }
    // A full buffer means two bytes: in Shift-JIS, U+3042 becomes 82 A0 and so 0x82A0. The casts
    // keep bytes from 0x80 up from being sign-extended.
    return outLeft == 0 ? uint16_t(uint8_t(output[0]) << 8 | uint8_t(output[1])) : uint16_t(uint8_t(output[0]));
}
