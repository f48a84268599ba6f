// Curves into polylines, by adaptive subdivision to a tolerance in device pixels.
#pragma once

#include <optional>
#include <vector>

#include "geometry/xamlGeomData.h"

class xamlGeomScratch;

// How finely, and where, a geometry will be seen.
struct xamlGeomDevice_t {
    cmnMatrix_t toDevice;  // from the geometry's points to device pixels
    float scale = 1;       // device pixels per geometry unit in the direction of the largest stretch; above zero
    uint32_t steps = 1;    // the curve granularity
    cmnPoint_t dot;        // the least that a stroke is drawn as, in pixels of each axis; zero when it may vanish
    // The device pixels that can show the geometry. Detail far outside is left out; none keeps it everywhere.
    std::optional<cmnRectF_t> area;

    bool keepsThinStrokes() const { return dot.x > 0 && dot.y > 0; }
    // How far a step in the geometry goes on the device.
    cmnPoint_t inDots(cmnPoint_t step) const {
        const cmnPoint_t pixels = toDevice.transformVector(step);
        return {pixels.x / dot.x, pixels.y / dot.y};
    }

    // A generous surrounding of the area in geometry units, widened by `reach`; none when all may be seen.
    std::optional<cmnRectF_t> visibleBox(float reach) const;
};

// The centre form of an arc segment. The point at angle t is center + (cos t * rx, sin t * ry), turned by `rotation`.
struct xamlArcCenter_t {
    double cx, cy;
    double rx, ry;  // enlarged when the given ones cannot span the chord
    double startAngle, endAngle;
    double rotation;  // radians, like the angles
};

// An arc whose radius is zero or whose ends coincide is a line, and has no centre form.
bool xamlArcIsStraight(const xamlGeomPoint_t* points);
xamlArcCenter_t xamlArcCenter(const xamlGeomSegment_t& arc, const xamlGeomPoint_t* points);

// Raises a quadratic Bezier curve to the cubic of the same shape.
void xamlQuadToCubic(const xamlGeomPoint_t quadratic[3], xamlGeomPoint_t cubic[4]);

// Flattens one curve at a time into `out`, which then runs from the curve's start to its end, both included.
// With a half width above zero the curve is going to be stroked and gets a short edge along each end tangent, so
// that caps and joins point the right way; the operations answer whether they added those.
class xamlFlattener {
public:
    xamlFlattener(const xamlGeomDevice_t& device, float halfWidth, std::vector<xamlGeomPoint_t>& out);

    bool flattenArc(const xamlGeomSegment_t& arc, const xamlGeomPoint_t* points);
    // Four points for PolyBezier, three for PolyQuadraticBezier.
    bool flattenBezier(xamlSegmentKind kind, const xamlGeomPoint_t* points);

private:
    struct ArcWalk;

    bool flattenCubic(const xamlGeomPoint_t* points);
    void subdivideCubic(const xamlGeomPoint_t* points);
    std::optional<cmnPoint_t> tangentPoint(const cmnPoint_t& end, const cmnPoint_t& neighbour,
                                           const cmnPoint_t& tangent) const;
    bool isHidden(const cmnPoint_t& a, const cmnPoint_t& b, const cmnPoint_t& c, const cmnPoint_t& d) const;

    float scale_;
    float steps_;
    float halfWidth_;
    std::optional<cmnRectF_t> visible_;
    std::vector<xamlGeomPoint_t>& out_;
};

// The geometry with each curve replaced by a polyline segment. The result lies in scratch.output and is empty when
// nothing is left. `doublePoints` writes the inner points of Bezier curves twice.
xamlGeomView_t xamlFlattenCurves(const xamlGeomView_t& geometry, const xamlGeomDevice_t& device, float halfWidth,
                                 bool doublePoints, xamlGeomScratch& scratch);
