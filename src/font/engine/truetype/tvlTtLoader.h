#pragma once

#include <cstdint>
#include <vector>

#include "font/engine/truetype/hint/tvlTtHinter.h"
#include "font/engine/truetype/tvlTtGlyphData.h"

// Assembles, scales and hints one glyph.
//
// Every glyph, component or not, is hinted upright in its own stretched space and then carried into that of its
// parent; the outermost one is given the rest of the transform.
class tvlTtLoader {
public:
    // Without a hinter the glyph is only scaled. Throws tvlTtProgramFault when one of its programs does.
    tvlTtLoader(const tvlTtFace& face, const tvlTtScale_t& scale, tvlTtHinter* hinter, uint16_t glyph);

    // The current positions are final; the phantom points are the last four.
    tvlTtZone_t zone() { return {points_, contours_}; }
    bool isStrokeGlyph() const { return isStrokeGlyph_; }

private:
    // Where a glyph's points and contours begin, and the space that they are in.
    struct Level_t {
        size_t firstPoint;
        size_t firstContour;
        tvlTtMatrix_t transform;
        tvlTtStretch_t stretch;
        int depth;
    };

    Level_t levelFor(const tvlTtMatrix_t& transform, int depth) const;
    tvlTtZone_t zoneOf(const Level_t& level);
    void load(uint16_t glyph, const Level_t& level);
    void loadSimple(tvlTtGlyphData& data, const Level_t& level);
    void loadComposite(tvlTtGlyphData& data, const Level_t& level);
    void place(const tvlTtComponent_t& component, const Level_t& child, const Level_t& parent);
    void appendPhantoms(const tvlTtGlyphData& data);
    void scalePoints(std::span<tvlTtPoint_t> points, const Level_t& level, bool stretchLast) const;
    void fitOrigin(std::span<tvlTtPoint_t> points, uint16_t advance, const Level_t& level) const;

    const tvlTtFace& face_;
    const tvlTtScale_t& scale_;
    tvlTtHinter* hinter_;
    std::vector<tvlTtPoint_t> points_;
    std::vector<tvlTtContour_t> contours_;
    int componentCount_ = 0;
    bool isStrokeGlyph_ = false;
};
