#pragma once

#include <cstdint>
#include <optional>

// The legacy code pages through which old fonts are addressed.
enum class palCodePageId : uint32_t {
    ShiftJis = 932,
    Gbk = 936,
    Big5 = 950,
    MacRoman = 10000,
    Wansung = 20949,
};

// Converts single characters to one code page. Used by one thread at a time.
class palCodePage {
public:
    explicit palCodePage(palCodePageId id);
    ~palCodePage();
    palCodePage(const palCodePage&) = delete;
    palCodePage& operator=(const palCodePage&) = delete;

    // The character's one or two bytes as a number, the lead byte high. Nothing when the code page lacks the
    // character, or the system the code page.
    std::optional<uint16_t> encode(char16_t character) const;

private:
    void* converter_ = nullptr;
};
