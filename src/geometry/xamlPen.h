// The shapes of joins and caps, which solid and dashed strokes share.
//
// For a direction d the normal is xamlNormal(d). A stroke's forward side lies along the normal and its backward side
// against it. Every shape turns through falling angles, so overlapping pieces add up under the NonZero rule.
#pragma once

#include "geometry/xamlFlattener.h"
#include "geometry/xamlGeomScratch.h"
#include "geometry/xamlStrokeStyle.h"
#include "geometry/xamlVectorMath.h"

class xamlPen {
public:
    using Points = std::vector<xamlGeomPoint_t>;

    // A corner between two unit directions.
    struct Corner {
        cmnPoint_t point, in, out;
        xamlLineJoin join;
        bool repeated;  // the path names the point twice, which cuts a miter as short as it can be
    };

    xamlPen(const xamlStrokeStyle_t& style, const xamlGeomDevice_t& device, xamlGeomScratch& scratch);

    float halfWidth() const { return halfWidth_; }
    // In which to draw the caps of a line without length.
    cmnPoint_t dotDirection() const;
    // From the path to the stroke's forward edge.
    cmnPoint_t offset(cmnPoint_t direction) const { return xamlNormal(direction) * halfWidth_; }
    float miterLength(bool repeated) const { return repeated ? halfWidth_ : style_.miterLimit * halfWidth_; }

    // Appends what lies between point + offset(facing) and point - offset(facing), without those two.
    void appendCap(Points& out, xamlLineCap cap, cmnPoint_t point, cmnPoint_t facing);

    // Appends, in the order of travel, what the outer side of the corner has between the ends of the two edges,
    // without those. `side` is 1 when that is the forward side, else -1.
    void appendJoin(Points& out, const Corner& corner, float side);

private:
    void appendArc(Points& out, cmnPoint_t center, cmnPoint_t from, cmnPoint_t to);
    void appendMiter(Points& out, const Corner& corner, float side) const;

    const xamlStrokeStyle_t& style_;
    const xamlGeomDevice_t& device_;
    xamlGeomScratch& scratch_;
    float halfWidth_;
    bool isFine_;  // a round spot of its width could fall between the dots
    const xamlRoundTable_t* round_ = nullptr;
};
