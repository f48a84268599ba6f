#include "font/engine/truetype/tvlTtGlyphData.h"

#include <bit>

namespace {

using enum tvlTtComponentFlag;

// The flags of a point. Those for y are one bit above those for x.
constexpr uint8_t kOnCurve = 0x01;
constexpr uint8_t kShortX = 0x02;
constexpr uint8_t kRepeat = 0x08;
constexpr uint8_t kSameOrPositiveX = 0x10;
constexpr uint8_t kOutlineMark = 0x80;  // In a stroke font, on the first point.

cmnByteView countedBytes(cmnByteView data) { return data.sub(2, data.u16(0)); }

// Calls `visit(point, flags)` for every point, and returns the length of the flags.
template <class Visit>
size_t forEachFlag(cmnByteView data, std::span<tvlTtPoint_t> points, Visit visit) {
    size_t position = 0;
    for (size_t i = 0; i < points.size();) {
        const uint8_t flags = data.u8(position++);
        const size_t end = std::min(points.size(), i + 1 + (flags & kRepeat ? data.u8(position++) : 0));
        for (; i < end; ++i) {
            visit(points[i], flags);
        }
    }
    return position;
}

}  // namespace

tvlTtGlyphData::tvlTtGlyphData(const tvlTtFace& face, uint16_t glyph)
    : face_(face),
      glyph_(glyph),
      packed_(face.glyphFormat() == tvlTtGlyphFormat::PackedStrokes),
      reader_(face.glyphData(glyph)) {
    metric_ = face.horizontalMetric(glyph);
    const cmnByteView data = reader_.rest();
    if (data.empty()) {
        return;
    }
    if (!packed_) {
        contourCount_ = data.i16(0);
        tvlRequire(contourCount_ >= -1, tvlErr::BadContourCount);
        xMin_ = data.i16(2);
        componentsLeft_ = 1;
        reader_ = tvlTtBitReader(data.from(10));
        return;
    }
    xMin_ = metric_.bearing;
    if (reader_.read(1)) {
        contourCount_ = -1;
        componentsLeft_ = reader_.read(uint32_t(std::bit_width(face.limits().components)));
    } else {
        contourCount_ = int32_t(reader_.read(15));
    }
}

void tvlTtGlyphData::readOutline(std::vector<tvlTtPoint_t>& points, std::vector<tvlTtContour_t>& contours) {
    if (contourCount_ == 0) {
        return;
    }
    tvlRequire(contourCount_ <= face_.limits().contours, tvlErr::TooManyContours);
    const cmnByteView data = reader_.rest();
    int32_t count = 0;
    for (int32_t i = 0; i < contourCount_; ++i) {
        const int32_t end = data.u16(2 * uint32_t(i)) + 1;
        tvlRequire(end >= count && end <= face_.limits().points, tvlErr::TooManyPoints);
        if (end > count) {
            contours.push_back({count, end - count});
        }
        count = end;
    }
    const size_t instructionsAt = 2 * size_t(contourCount_);
    instructions_ = countedBytes(data.from(instructionsAt));
    const cmnByteView flags = data.from(instructionsAt + 2 + instructions_.size());
    isStrokeGlyph_ = face_.hasStrokes() && (packed_ ? !face_.isOutlineGlyph(glyph_) : !(flags.u8(0) & kOutlineMark));
    points.resize(points.size() + size_t(count));
    readPoints(flags, std::span(points).last(size_t(count)));
}

void tvlTtGlyphData::readPoints(cmnByteView data, std::span<tvlTtPoint_t> points) {
    size_t position =
        forEachFlag(data, points, [](tvlTtPoint_t& point, uint8_t flags) { point.onCurve = flags & kOnCurve; });
    for (const int axis : {0, 1}) {
        int32_t coordinate = 0;
        forEachFlag(data, points, [&](tvlTtPoint_t& point, uint8_t flags) {
            const bool sameOrPositive = flags & kSameOrPositiveX << axis;
            if (flags & kShortX << axis) {
                coordinate += (sameOrPositive ? 1 : -1) * data.u8(position++);
            } else if (!sameOrPositive) {
                coordinate += data.i16(position);
                position += 2;
            }
            (axis == 0 ? point.unscaled.x : point.unscaled.y) = coordinate;
        });
    }
}

cmnFlags<tvlTtComponentFlag> tvlTtGlyphData::readPackedFlags() {
    cmnFlags<tvlTtComponentFlag> flags = ArgumentsAreOffsets;
    flags.set(WordArguments, reader_.read(1));
    flags.set(RoundToGrid, reader_.read(1));
    if (!reader_.read(1)) {
        flags.set(TwoScales);
    } else if (reader_.read(1)) {
        flags.set(reader_.read(1) ? Matrix : OneScale);
    }
    flags.set(More, componentsLeft_ > 1);
    return flags;
}

std::optional<tvlTtComponent_t> tvlTtGlyphData::nextComponent() {
    if (componentsLeft_ == 0) {
        return std::nullopt;
    }
    tvlTtComponent_t component;
    cmnFlags<tvlTtComponentFlag>& flags = component.flags;
    flags = packed_ ? readPackedFlags() : flags.fromBits(uint16_t(reader_.read(16)));
    component.glyph = uint16_t(reader_.read(16));

    const auto argument = [&]() -> int32_t {
        if (flags.has(WordArguments)) {
            return int16_t(reader_.read(16));
        }
        return flags.has(ArgumentsAreOffsets) ? int8_t(reader_.read(8)) : uint8_t(reader_.read(8));
    };
    const auto factor = [&] { return 4 * int16_t(reader_.read(16)); };
    component.arguments = {argument(), argument()};
    if (flags.has(Matrix)) {
        component.scale = {factor(), factor(), factor(), factor()};
    } else if (flags.has(TwoScales)) {
        component.scale = {factor(), 0, 0, factor()};
    } else if (flags.has(OneScale)) {
        component.scale.xx = component.scale.yy = factor();
    }

    if (packed_) {
        flags.set(UseMyMetrics, reader_.read(1));
        flags.set(HasInstructions, !flags.has(More) && reader_.read(1));
    }
    componentsLeft_ = packed_ ? componentsLeft_ - 1 : flags.has(More);
    tvlRequire(!reader_.overran(), tvlErr::OutsideFontData);
    if (componentsLeft_ == 0 && flags.has(HasInstructions)) {
        instructions_ = countedBytes(reader_.rest());
    }
    return component;
}
