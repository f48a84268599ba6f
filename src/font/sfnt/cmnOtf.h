#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "common/cmnByteView.h"
#include "common/cmnGeometry.h"
#include "common/cmnString.h"
#include "font/sfnt/cmnCmap.h"
#include "font/sfnt/cmnSfnt.h"

class cmnCFF;
class cmnStreamMem;
class palCodePage;

// The fields of a device-font description that a font file can give.
struct cmnOtfDescription_t {
    cmnString faceName;
    cmnString charset;
    bool bold = false;
    bool italic = false;
};

// One face of a TrueType or OpenType file or collection: characters to glyph ids, and glyph metrics.
//
// It reads the caller's bytes in place; they must outlive it. A font that fails its checks is recorded in the
// active error log and thrown. Any call throws cmnException (unrecorded) where it would read beyond the file or
// needs the outline of a glyph that the font does not have. One thread at a time.
class cmnOtf {
public:
    // For a selector of getName.
    static constexpr uint16_t kAny = 0x1111;

    // `name` is for messages; `image` is the whole file. With the offset of a face's table directory given, the
    // collection header is not looked at.
    cmnOtf(cmnStringView name, cmnByteView image, uint32_t faceIndex = 0,
           std::optional<uint32_t> directoryOffset = std::nullopt);
    cmnOtf(cmnStringView name, const cmnStreamMem& stream, uint32_t faceIndex = 0);
    ~cmnOtf();

    uint32_t faceIndex() const { return faceIndex_; }
    float unitsPerEm() const { return unitsPerEm_; }
    uint16_t glyphCount() const { return glyphCount_; }

    // 0 when the character is not mapped. With `fallback`, a symbol font also answers for the printable range.
    uint16_t charToGlyph(char16_t code, bool fallback = true) const;
    // True for an empty TrueType glyph as well.
    bool hasGlyphData(uint16_t glyph) const;

    // A bound of the glyph in ems, y upwards (top > bottom): the font's box for composite and CFF glyphs, or a generous
    // one where the font states none; all zero for an empty TrueType glyph.
    cmnRectF_t getGlyphBox(uint16_t glyph) const;

    // In font units.
    float getAdvance(uint16_t glyph, bool vertical = false, bool rightToLeft = false) const;
    float getOriginX(uint16_t glyph, bool vertical, bool rightToLeft) const;
    float getVertOrigin(uint16_t glyph, bool vertical, float* descender = nullptr) const;
    // The two origins in ems.
    cmnPoint_t getGlyphOrigin(uint16_t glyph, bool vertical, bool rightToLeft) const;

    // How many leading characters stay below the width. When that is not all of them, `breakAtSpace` goes back to
    // the last white space among them, or to 0.
    uint32_t layoutText(cmnStringView text, float maxWidth, float emSize, bool breakAtSpace) const;

    // The matching strings of the naming table, in file order.
    std::vector<cmnString> getName(uint16_t nameId, uint16_t platform = kAny, uint16_t encoding = kAny,
                                   uint16_t language = kAny, uint16_t length = kAny) const;
    // Nothing without an English family name or an OS/2 table.
    std::optional<cmnOtfDescription_t> getDescription() const;
    static cmnStringView charsetName(uint16_t platform, uint16_t encoding);

private:
    class Loader;

    cmnByteView glyphData(uint16_t glyph) const;
    std::optional<uint16_t> lookup(uint16_t code) const;
    int32_t verticalOriginOf(uint16_t glyph) const;

    uint32_t faceIndex_;
    float unitsPerEm_ = 2048;
    uint16_t glyphCount_ = 0;
    bool longLoca_ = false;

    // Each runs to the end of the file: fonts misstate the lengths of their tables.
    cmnByteView head_, hhea_, name_, os2_, glyf_, loca_;
    uint32_t os2Length_ = 0;
    cmnSfntMetrics_t horizontal_;
    std::optional<cmnSfntMetrics_t> vertical_;
    std::optional<cmnByteView> vorg_;
    bool vorgSorted_ = false;

    std::optional<cmnCmap> cmap_;
    uint16_t platform_ = 0;
    uint16_t encoding_ = 11;
    std::unique_ptr<palCodePage> codePage_;
    std::unique_ptr<cmnCFF> cff_;
};
