#pragma once

#include <array>

#include "font/sfnt/cmnOtf.h"

class gphFont;

// One face of a font part, alive while the font's block is locked. Metrics are in ems, y downwards. A lookup that
// meets bad data is recorded and thrown.
class gphFontFace {
public:
    // Throws when the face is not sound.
    gphFontFace(gphFont& font, uint32_t index);
    ~gphFontFace();
    gphFontFace(const gphFontFace&) = delete;
    gphFontFace& operator=(const gphFontFace&) = delete;

    gphFont& font() const { return font_; }
    uint32_t index() const { return reader_.faceIndex(); }
    const cmnOtf& reader() const { return reader_; }

    uint16_t getGlyphID(char16_t code) const;
    cmnRectF_t getGlyphBox(uint16_t glyph) const;
    cmnPoint_t getGlyphOrigin(uint16_t glyph, bool sideways, bool rightToLeft) const;
    // Negative from right to left.
    float getGlyphWidth(uint16_t glyph, bool sideways, bool rightToLeft) const;

private:
    // The latest answer for each low byte of a key. Text asks for the same few characters over and over.
    template <class Value>
    class Recent {
    public:
        template <class Lookup>
        Value get(uint16_t key, Lookup lookup) {
            Slot_t& slot = slots_[key % slots_.size()];
            if (slot.key != key) {
                slot = {key, lookup()};
            }
            return slot.value;
        }

    private:
        struct Slot_t {
            int32_t key = -1;
            Value value{};
        };
        std::array<Slot_t, 256> slots_;
    };

    gphFont& font_;
    cmnOtf reader_;
    mutable Recent<uint16_t> glyphs_;
    mutable Recent<cmnRectF_t> boxes_;
};
