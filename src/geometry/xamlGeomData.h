// Figure data: the one flat form in which every shape is built, flattened, stroked, rasterised and written.
//
// Figures index segments and segments index points. A segment starts at the last point of the segment before it, so
// each point is stored once, and closing is a flag: the edge back to the start point is implied.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "common/cmnGeometry.h"

using xamlGeomPoint_t = cmnPoint_t;

enum class xamlFillRule : uint8_t { EvenOdd = 1, NonZero = 2 };

enum class xamlSegmentKind : uint8_t {
    Arc = 1,                  // start, size (rx, ry), end
    PolyBezier = 2,           // start, then control, control, end for each curve
    PolyLine = 3,             // start, then one point for each line
    PolyQuadraticBezier = 4,  // start, then control, end for each curve
};

// How many points each line or curve adds to a segment of this kind.
constexpr uint32_t xamlPointsPerPiece(xamlSegmentKind kind) {
    return kind == xamlSegmentKind::PolyLine ? 1 : kind == xamlSegmentKind::PolyBezier ? 3 : 2;
}

struct xamlGeomFigure_t {
    enum Flag : uint32_t { kClosed = 1, kFilled = 2 };

    uint32_t flags = 0;
    uint32_t firstSegment = 0;
    uint32_t segmentCount = 0;

    bool isClosed() const { return (flags & kClosed) != 0; }
    bool isFilled() const { return (flags & kFilled) != 0; }
};

struct xamlGeomSegment_t {
    enum Flag : uint8_t {
        kStroked = 0x01,
        kLargeArc = 0x02,
        kClockwise = 0x04,
        kFromArc = 0x08,     // a polyline that replaced an arc
        kFromBezier = 0x10,  // a polyline that replaced one Bezier curve: its inner points always join round
        kTangents = 0x20,    // the flattener added points on the curve's end tangents
    };

    xamlSegmentKind kind = xamlSegmentKind::PolyLine;
    uint8_t flags = 0;
    uint32_t firstPoint = 0;
    uint32_t count = 0;  // points, the start point included; an arc keeps its rotation here instead

    bool has(Flag flag) const { return (flags & flag) != 0; }
    bool isStroked() const { return has(kStroked); }
    bool isArc() const { return kind == xamlSegmentKind::Arc; }
    uint32_t pointCount() const { return isArc() ? 3 : count; }

    // The RotationAngle of an arc, in degrees.
    float rotation() const { return std::bit_cast<float>(count); }
    void setRotation(float degrees) { count = std::bit_cast<uint32_t>(degrees); }
};

// What filling a geometry comes to.
enum class xamlShapeKind : uint8_t { Empty = 0, Rectangle = 1, General = 2 };

// Figure data that belongs to someone else. The indexes are trusted: only this program's own builders write them.
struct xamlGeomView_t {
    std::span<const xamlGeomFigure_t> figures;
    std::span<const xamlGeomSegment_t> segments;
    std::span<const xamlGeomPoint_t> points;

    bool empty() const { return figures.empty() || segments.empty() || points.empty(); }
    size_t bytes() const { return figures.size_bytes() + segments.size_bytes() + points.size_bytes(); }

    std::span<const xamlGeomSegment_t> segmentsOf(const xamlGeomFigure_t& figure) const {
        return segments.subspan(figure.firstSegment, figure.segmentCount);
    }
    std::span<const xamlGeomPoint_t> pointsOf(const xamlGeomSegment_t& segment) const {
        return points.subspan(segment.firstPoint, segment.pointCount());
    }
    // From the start point to the end of the last segment; empty for a figure without segments.
    std::span<const xamlGeomPoint_t> pointsOf(const xamlGeomFigure_t& figure) const {
        if (figure.segmentCount == 0) {
            return {};
        }
        const uint32_t first = segments[figure.firstSegment].firstPoint;
        const xamlGeomSegment_t& last = segments[figure.firstSegment + figure.segmentCount - 1];
        return points.subspan(first, last.firstPoint + last.pointCount() - first);
    }

    bool hasArcs() const;
    bool hasBeziers() const;
    bool hasCurves() const { return hasArcs() || hasBeziers(); }

    // Every figure is filled and every segment stroked, which is all that the abbreviated syntax can say.
    bool isAbbrExpressible() const;

    // Whether the fill is nothing, one axis-aligned rectangle or anything else.
    xamlShapeKind isRectangle() const;

    // One polyline rectangle, filled or not, whose sides are axis-aligned and longer than zero under the matrix.
    bool isRectUnder(const cmnMatrix_t& matrix) const;

    // The first four points of a geometry of four or five, rounded to pixels; for any other, the whole plane.
    cmnRect_t rectBounds() const;
};

// Figure data in one heap block of its own.
class xamlGeomData_t {
public:
    xamlGeomData_t() = default;
    explicit xamlGeomData_t(const xamlGeomView_t& source);
    // One closed, filled and stroked figure for each rectangle.
    explicit xamlGeomData_t(std::span<const cmnRectF_t> rectangles);
    // One figure of one stroked polyline.
    xamlGeomData_t(std::span<const xamlGeomPoint_t> polyline, uint32_t figureFlags);

    xamlGeomData_t(const xamlGeomData_t& other) : xamlGeomData_t(other.view()) {}
    xamlGeomData_t(xamlGeomData_t&& other) noexcept { swap(other); }
    xamlGeomData_t& operator=(xamlGeomData_t other) noexcept {
        swap(other);
        return *this;
    }

    xamlGeomView_t view() const {
        return {{figures(), figureCount_}, {segments(), segmentCount_}, {points(), pointCount_}};
    }
    bool empty() const { return figureCount_ == 0; }

    // Bakes the matrix into the points. Arcs get the size, rotation and sweep of their image.
    void transform(const cmnMatrix_t& matrix);

private:
    void allocate(size_t figureCount, size_t segmentCount, size_t pointCount);
    void swap(xamlGeomData_t& other) noexcept;

    xamlGeomFigure_t* figures() const { return reinterpret_cast<xamlGeomFigure_t*>(block_.get()); }
    xamlGeomSegment_t* segments() const { return reinterpret_cast<xamlGeomSegment_t*>(figures() + figureCount_); }
    xamlGeomPoint_t* points() const { return reinterpret_cast<xamlGeomPoint_t*>(segments() + segmentCount_); }

    std::unique_ptr<std::byte[]> block_;
    uint32_t figureCount_ = 0;
    uint32_t segmentCount_ = 0;
    uint32_t pointCount_ = 0;
};
