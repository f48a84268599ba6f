// The system's text service, as far as the GDI rasteriser uses it: fonts registered from memory, logical fonts made
// from them, and single glyphs drawn into a 1-bit bitmap. The job's set-up supplies the implementation.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "platform/palError.h"

enum class palFontResource : uint64_t { None };
enum class palFont : uint64_t { None };

struct palLogFont_t {
    static constexpr int32_t kNormal = 400;
    static constexpr int32_t kBold = 700;
    static constexpr float kEmboldening = 0.02f;  // of the em; of a face that is not bold, centred on its outline

    int32_t height = 0;  // minus the em, in world units
    int32_t weight = kNormal;
    std::u16string_view faceName;
};

// From world units to pixels: x' = x m11 + y m21 + dx, y' = x m12 + y m22 + dy, y downwards.
struct palXform_t {
    float m11 = 1, m12 = 0, m21 = 0, m22 = 1, dx = 0, dy = 0;
};

// Right and bottom are exclusive.
struct palRect_t {
    int32_t left = 0, top = 0, right = 0, bottom = 0;
};

// The caller's pixels: one bit each, the top row first, the leftmost pixel in the most significant bit.
struct palDib_t {
    uint8_t* bits = nullptr;
    ptrdiff_t stride = 0;  // a multiple of 4
    palRect_t bounds;      // the pixels that it holds
};

// One thread at a time. An operation that fails answers None or false, and lastError() says why.
class palGdi {
public:
    virtual ~palGdi() = default;

    // Copies a font file or collection, whose faces are then known by their family names.
    virtual palFontResource addFontMemResource(std::span<const uint8_t> file) = 0;
    virtual bool removeFontMemResource(palFontResource resource) = 0;

    // The family need not be known yet.
    virtual palFont createFont(const palLogFont_t& description) = 0;
    virtual bool deleteFont(palFont font) = 0;

    // Sets the pixels of one glyph, whose baseline starts at the world's origin, within `clip`; none is cleared.
    // False for a family that is not registered: no other font is substituted.
    virtual bool glyphOut(const palDib_t& dib, const palRect_t& clip, const palXform_t& world, palFont font,
                          uint16_t glyph) = 0;

    virtual palError lastError() const = 0;
};
