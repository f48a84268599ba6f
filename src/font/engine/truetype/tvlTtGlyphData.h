// Decodes the records of the 'glyf' table, plain and packed.
#pragma once

#include <cstdint>
#include <vector>

#include "common/cmnFlags.h"
#include "font/engine/truetype/hint/tvlTtZone.h"
#include "font/engine/truetype/tvlTtBitReader.h"
#include "font/engine/truetype/tvlTtFace.h"
#include "font/engine/truetype/tvlTtScale.h"

enum class tvlTtComponentFlag : uint16_t {
    WordArguments = 0x0001,
    ArgumentsAreOffsets = 0x0002,
    RoundToGrid = 0x0004,
    OneScale = 0x0008,
    More = 0x0020,
    TwoScales = 0x0040,
    Matrix = 0x0080,
    HasInstructions = 0x0100,
    UseMyMetrics = 0x0200,
};
CMN_FLAGS(tvlTtComponentFlag)

struct tvlTtComponent_t {
    cmnFlags<tvlTtComponentFlag> flags;
    uint16_t glyph = 0;
    tvlPoint_t arguments;  // An offset, or a point of the composite and the component's point that lands on it.
    tvlTtMatrix_t scale;
};

// One glyph's record.
class tvlTtGlyphData {
public:
    tvlTtGlyphData(const tvlTtFace& face, uint16_t glyph);

    tvlTtMetric_t metric() const { return metric_; }
    // Where the origin lies among the points, and the left edge.
    int32_t origin() const { return xMin_ - metric_.bearing; }
    int32_t xMin() const { return xMin_; }
    bool isComposite() const { return contourCount_ == -1; }

    // A simple glyph: appends its points, unscaled, and its contours, numbered from its own first point.
    void readOutline(std::vector<tvlTtPoint_t>& points, std::vector<tvlTtContour_t>& contours);
    // A composite: nothing after the last component.
    std::optional<tvlTtComponent_t> nextComponent();

    // Known once the outline or every component has been read.
    cmnByteView instructions() const { return instructions_; }
    bool isStrokeGlyph() const { return isStrokeGlyph_; }

private:
    void readPoints(cmnByteView data, std::span<tvlTtPoint_t> points);
    cmnFlags<tvlTtComponentFlag> readPackedFlags();

    const tvlTtFace& face_;
    uint16_t glyph_;
    bool packed_;
    tvlTtMetric_t metric_;
    tvlTtBitReader reader_;
    int32_t contourCount_ = 0;
    int32_t xMin_ = 0;
    uint32_t componentsLeft_ = 0;
    cmnByteView instructions_;
    bool isStrokeGlyph_ = false;
};
