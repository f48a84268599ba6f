// An append-only writer of figure data. Its owner keeps it from shape to shape, so that building allocates nothing
// once the arrays have grown; view() is valid until the next change.
#pragma once

#include <vector>

#include "geometry/xamlGeomData.h"

class xamlPathGen {
public:
    void clear() {
        figures.clear();
        segments.clear();
        points.clear();
    }

    // Opens a figure that has only its start point so far.
    void beginFigure(const xamlGeomPoint_t& start, uint32_t figureFlags) {
        figures.push_back({figureFlags, static_cast<uint32_t>(segments.size()), 0});
        points.push_back(start);
    }

    // Takes the open figure back when it got no segment.
    void endFigure() {
        if (figures.back().segmentCount != 0) {
            return;
        }
        figures.pop_back();
        points.pop_back();
    }

    // Opens a figure together with its first segment.
    void newFigure(const xamlGeomPoint_t& start, xamlSegmentKind kind, uint8_t segmentFlags, uint32_t figureFlags) {
        beginFigure(start, figureFlags);
        newSegment(kind, segmentFlags);
    }

    // Opens a segment of the last figure at the last point.
    xamlGeomSegment_t& newSegment(xamlSegmentKind kind, uint8_t flags) {
        const uint32_t count = kind == xamlSegmentKind::Arc ? 0 : 1;
        segments.push_back({kind, flags, static_cast<uint32_t>(points.size() - 1), count});
        ++figures.back().segmentCount;
        return segments.back();
    }

    // Extends the last segment, which is no arc.
    void newPoint(const xamlGeomPoint_t& point) {
        points.push_back(point);
        ++segments.back().count;
    }

    // Adds a whole arc segment to the last figure.
    void newArc(const xamlGeomPoint_t& size, float rotation, uint8_t flags, const xamlGeomPoint_t& end) {
        newSegment(xamlSegmentKind::Arc, flags).setRotation(rotation);
        points.push_back(size);
        points.push_back(end);
    }

    // Makes the points from index `first` on, which the caller appended itself, one figure of one polyline.
    void adoptPolyline(size_t first, uint8_t segmentFlags, uint32_t figureFlags) {
        figures.push_back({figureFlags, static_cast<uint32_t>(segments.size()), 1});
        segments.push_back({xamlSegmentKind::PolyLine, segmentFlags, static_cast<uint32_t>(first),
                            static_cast<uint32_t>(points.size() - first)});
    }

    xamlGeomView_t view() const { return {figures, segments, points}; }

    std::vector<xamlGeomFigure_t> figures;
    std::vector<xamlGeomSegment_t> segments;
    std::vector<xamlGeomPoint_t> points;
};
