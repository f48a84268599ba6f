/*
 * Answers questions about one face's glyphs from its cmnOtf reader, in the renderer's units. Each
 * lookup runs inside guarded; glyph ids and boxes also pass through a small cache there.
 */
#include "font/gphFontFace.h"

#include "common/cmnErrorLog.h"
#include "font/gphFont.h"
#include "font/gphFontRip.h"

namespace {

constexpr const char* kBadCode = "Caught exception looking up U+%04X in %ls#%d; possible bad font";
constexpr const char* kBadGlyph = "Caught exception referencing glyphID 0x%04X in %ls#%d; possible bad font";

// Adds to a failure what was asked and of which face. The format must take the subject, the font
// name and the face index, in that order.
template <class Lookup>
auto guarded(const gphFontFace& face, const char* function, const char* format, uint16_t subject, Lookup lookup) {
    try {
        return lookup();
    } catch (const cmnException&) {
        cmnErrorLog::Throw(cmnErrorCategory::Font, cmnErrorCode::Failure, function, format, subject, face.font().name(),
                           face.index());
    }
}

}  // namespace

gphFontFace::gphFontFace(gphFont& font, uint32_t index) : font_(font), reader_(font.name(), font.file(), index) {}

gphFontFace::~gphFontFace() { font_.rip().forgetFace(*this); }

// The reader is asked only when the slot holds another key: U+0041 and U+0141 share slot 0x41 and
// displace each other. A lookup that throws leaves the slot as it was.
uint16_t gphFontFace::getGlyphID(char16_t code) const {
    const auto lookup = [&] { return glyphs_.get(code, [&] { return reader_.charToGlyph(code); }); };
    return guarded(*this, "gphFontFace::getGlyphID", kBadCode, code, lookup);
}

cmnRectF_t gphFontFace::getGlyphBox(uint16_t glyph) const {
    const auto lookup = [&] { return boxes_.get(glyph, [&] { return reader_.getGlyphBox(glyph); }); };
    const cmnRectF_t box = guarded(*this, "gphFontFace::getGlyphBox", kBadGlyph, glyph, lookup);
    // The cache keeps the box with y upwards; a top of 0.7 becomes -0.7 here.
    return {box.left, -box.top, box.right, -box.bottom};
}

cmnPoint_t gphFontFace::getGlyphOrigin(uint16_t glyph, bool sideways, bool rightToLeft) const {
    return guarded(*this, "gphFontFace::getGlyphOrigin", kBadGlyph, glyph,
                   [&] { return reader_.getGlyphOrigin(glyph, sideways, rightToLeft); });
}

float gphFontFace::getGlyphWidth(uint16_t glyph, bool sideways, bool rightToLeft) const {
    return guarded(*this, "gphFontFace::getGlyphWidth", kBadGlyph, glyph,
                   [&] { return reader_.getAdvance(glyph, sideways, rightToLeft) / reader_.unitsPerEm(); });
}
