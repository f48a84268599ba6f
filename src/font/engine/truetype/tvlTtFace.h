#pragma once

#include <cstdint>
#include <optional>

#include "font/engine/core/tvlFontRecord.h"
#include "font/sfnt/cmnSfnt.h"

// The fields of 'maxp'.
struct tvlTtLimits_t {
    uint16_t glyphs = 0;
    uint16_t points = 0;
    uint16_t contours = 0;
    uint16_t twilightPoints = 0;
    uint16_t storage = 0;
    uint16_t functions = 0;
    uint16_t instructionDefs = 0;
    uint16_t stack = 0;
    uint16_t components = 0;
};

enum class tvlTtGlyphFormat {
    Plain,
    Strokes,        // Glyphs may be centre lines.
    PackedStrokes,  // Likewise, and 'loca', the metrics and the glyph headers are bit fields.
};

struct tvlTtMetric_t {
    uint16_t advance = 0;
    int16_t bearing = 0;
};

// The tables of one face, checked as far as opening needs and read in place.
class tvlTtFace {
public:
    tvlTtFace(cmnByteView file, uint32_t faceIndex);

    // Nothing when the table is absent or empty; cut short where the file is.
    std::optional<cmnByteView> table(const char (&tag)[5]) const;
    // The same, but to the end of the file, for tables whose lengths fonts are known to understate.
    std::optional<cmnByteView> openTable(const char (&tag)[5]) const;

    const tvlTtLimits_t& limits() const { return limits_; }
    uint16_t unitsPerEm() const { return unitsPerEm_; }
    int16_t descender() const { return descender_; }
    bool wantsWholePixelEm() const { return wholePixelEm_; }
    tvlTtGlyphFormat glyphFormat() const { return glyphFormat_; }
    bool hasStrokes() const { return glyphFormat_ != tvlTtGlyphFormat::Plain; }
    // An early stroke format, which opens but is not drawn.
    bool isObsolete() const { return obsolete_; }
    cmnFlags<tvlFontStyle> style() const;

    // Empty for a glyph without an outline.
    cmnByteView glyphData(uint32_t glyph) const;
    uint16_t advance(uint32_t glyph) const { return metric(horizontal_, glyph, false).advance; }
    tvlTtMetric_t horizontalMetric(uint32_t glyph) const { return metric(horizontal_, glyph, true); }
    tvlTtMetric_t verticalMetric(uint32_t glyph) const { return metric(vertical_, glyph, true); }
    // Whether 'olst' lists the glyph as one that has an outline instead of strokes.
    bool isOutlineGlyph(uint32_t glyph) const;

private:
    cmnByteView required(const char (&tag)[5]) const;
    void readHead();
    void readLimits();
    tvlTtMetric_t metric(const cmnSfntMetrics_t& metrics, uint32_t glyph, bool withBearing) const;
    uint32_t location(uint32_t index) const;
    cmnFlags<tvlFontStyle> pitchStyle() const;

    cmnByteView file_;
    cmnSfntDirectory directory_;
    cmnByteView glyf_, loca_, olst_;
    cmnSfntMetrics_t horizontal_, vertical_;
    tvlTtLimits_t limits_;
    tvlTtGlyphFormat glyphFormat_ = tvlTtGlyphFormat::Plain;
    uint16_t unitsPerEm_ = 0;
    int16_t descender_ = 0;
    bool longLoca_ = false;
    bool wholePixelEm_ = false;
    bool obsolete_ = false;
};
