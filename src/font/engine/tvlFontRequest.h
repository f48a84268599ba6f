#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "common/cmnFlags.h"

enum class tvlOutputType : uint8_t {
    Bitmap = 0,
    Lines = 1,       // An outline of straight lines.
    Quadratics = 2,  // Lines and quadratic curves; TrueType outlines only.
    Cubics = 3,      // Lines and cubic curves.
};

enum class tvlFontFormat : uint16_t {
    None = 0,
    PostScript = 0x1000,  // A Type 1 program or a bare CFF font set.
    TrueType = 0x2000,    // Any sfnt or collection, with TrueType or CFF outlines.
    Unknown = 0x3000,
};

enum class tvlFormatFlag : uint16_t {
    // A flex shallower than its height times 8/100 (neither flag), 16/100, 20/100 or 1 (both) sixteenths of a
    // pixel is drawn as a line.
    FlexMedium = 0x100,
    FlexCoarse = 0x200,
    KeepFontNumber = 0x400,
    Resident = 0x800,  // The font is in memory, the only way that the engine can read one.
};
CMN_FLAGS(tvlFormatFlag)

enum class tvlOption : uint32_t {
    OriginFromTopBearing = 0x1,  // Vertical writing.
    StreamedAccess = 0x2,        // Refused: fonts are read in place.
    OriginFromDescender = 0x8,   // Vertical writing.
    MissingGlyph = 0x80,         // A character without a glyph gives glyph 0 instead of failing.
    Vertical = 0x100,
    VerticalForms = 0x200,       // Substitute the glyphs of the font's 'vert' feature.
    NoHinting = 0x2000,          // TrueType outlines.
    SmallSize = 0x200000,        // Drop-out control at any size.
    SubstituteCode = 0x1000000,  // See tvlSetSubstitute.
};
CMN_FLAGS(tvlOption)

// Symbol sets, which say what a character code is. Any other value names an entry of the symbol-set tables.
constexpr uint16_t kTvlSymbolSetNone = 0x8000;
constexpr uint16_t kTvlSymbolSetFontEncoding = 0x8100;
constexpr uint16_t kTvlSymbolSetUnmapped = 0x8200;
constexpr uint16_t kTvlSymbolSetGlyphIds = 0xFF11;
constexpr uint16_t kTvlSymbolSetUcs4 = 0xFF12;
constexpr uint16_t kTvlSymbolSetExplicitCmap = 0xFF13;
constexpr uint16_t kTvlSymbolSetUnicode = 0xFFFC;

constexpr uint16_t kTvlMatrixForm = 2;
constexpr uint32_t kTvlDefaultStrokeWeight = 3277;
constexpr uint16_t kTvlNoDesignValue = 0xFFFF;

// One font at one size, transform and style. Equal requests share their cached glyphs.
//
// The defaults ask for bitmaps by glyph id from a resident sfnt, so a caller sets the data, the matrix and the em
// sizes, and adds what else it needs.
struct tvlFontRequest_t {
    // The whole font file, also for a collection. It must stay unchanged until tvlForgetFont or tvlExit.
    const uint8_t* fontData = nullptr;
    size_t fontLength = 0;
    uint16_t faceIndex = 0;

    // A point (x, y) in ems, y upwards, goes to (x xEm m00 + y yEm m10, x xEm m01 + y yEm m11) pixels. The
    // shifts give the number of fraction bits of the matrix and of the em sizes.
    int32_t xEmSize = 0;
    int32_t yEmSize = 0;
    int32_t m00 = 0;
    int32_t m01 = 0;
    int32_t m10 = 0;
    int32_t m11 = 0;
    uint16_t matrixShift = 0;
    uint16_t emSizeShift = 0;

    // In 1/16384 em. The glyph grows by this much to the right and upwards.
    uint16_t embolden = 0;

    uint16_t form = kTvlMatrixForm;
    uint16_t symbolSet = kTvlSymbolSetGlyphIds;
    tvlOutputType outputType = tvlOutputType::Bitmap;
    tvlFontFormat fontFormat = tvlFontFormat::TrueType;
    cmnFlags<tvlFormatFlag> formatFlags = tvlFormatFlag::Resident;
    cmnFlags<tvlOption> options;

    uint32_t pixelDiameter = 0x10000;  // 16.16; sets the engine compensation of TrueType hinting.
    uint32_t strokeWeight = 0;         // Stroke fonts: a 16.16 fraction of the em, 256 to 8192; 0 is the default.
    uint32_t smallSizeThreshold = 0;   // PostScript outlines: thousandths of the em per pixel; 0 is the default.
    uint32_t fontNumber = 0;

    uint8_t packedCmap = 0;     // With tvlOption::SubstituteCode: the platform in the low half, the encoding above.
    uint16_t cmapPlatform = 0;  // With kTvlSymbolSetExplicitCmap.
    uint16_t cmapEncoding = 0;

    // Multiple-master fonts: one design coordinate per axis.
    std::array<uint16_t, 4> designVector = {kTvlNoDesignValue, kTvlNoDesignValue, kTvlNoDesignValue, kTvlNoDesignValue};
    std::array<char, 65> fontName = {};  // One font of a CFF font set; empty for the first.

    bool operator==(const tvlFontRequest_t&) const = default;
};
