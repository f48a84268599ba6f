// The outline of a dashed stroke, as many small figures in scratch.output that unite under the NonZero rule: one for
// each piece of a dash along an edge, one for each join that a dash runs through and one for each cap.
#pragma once

#include "geometry/xamlPen.h"

// Where a point lies in the pattern.
enum class xamlDashState : uint8_t { InGap, DashEnded, DashBegins, InDash, ZeroDash };

// A position in a stroke's dash pattern, in geometry units.
class xamlDashPattern_t {
public:
    explicit xamlDashPattern_t(const xamlStrokeStyle_t& style);
    // From here on, doubles the pattern as often as it takes to reach this period.
    void coarsen(double shortestPeriod);

    // The length of one round; zero when the pattern cannot be walked.
    double period() const { return period_ * scale_; }
    bool hasInk() const { return hasInk_; }

    // Back to the stroke's dash offset.
    void reset() {
        at_ = start_;
        at_.remaining *= scale_;
    }
    bool inDash() const { return at_.index % 2 == 0; }
    // The length to give a dash that starts here and is shorter than `least`. It takes no more than half of the room
    // up to the next dash. Zero for any other.
    double lengthened(double least) const;
    double remaining() const { return at_.remaining; }
    xamlDashState state() const;

    // Goes on by at most remaining(), and into the next entry when that uses this one up.
    void consume(double length);

private:
    struct Position {
        size_t index = 0;
        double remaining = 0;
        bool entered = false;  // some of the entry lies behind
    };

    double entry(size_t index) const { return double(style_.dashes[index] * style_.thickness) * scale_; }

    const xamlStrokeStyle_t& style_;
    double scale_ = 1;
    double period_ = 0;
    bool hasInk_ = false;
    Position start_, at_;
};

class xamlStrokeDash {
public:
    // The pattern has a period, and is coarsened where that is shorter than `finest` dots. `toDashes` takes the
    // geometry to where the pattern is measured.
    xamlStrokeDash(const xamlStrokeStyle_t& style, const xamlDashPattern_t& pattern, double finest,
                   const xamlGeomDevice_t& device, const cmnMatrix_t& toDashes, xamlGeomScratch& scratch);

    void strokeFigure(const xamlGeomView_t& geometry, const xamlGeomFigure_t& figure);

private:
    struct Edge {
        cmnPoint_t from, to;
        xamlStep_t step;  // its length is that in the pattern
        bool stroked = false;
        xamlDashState startState = xamlDashState::InGap, endState = xamlDashState::InGap;
    };

    void addPoint(cmnPoint_t point, bool stroked, xamlLineJoin join);
    Edge walkEdge(cmnPoint_t to, bool stroked);
    void endFigure(bool closed);

    void dashEdge(const Edge& edge, double shortest);
    cmnPoint_t cutOf(const Edge& edge) const;
    double dotAlong(const Edge& edge) const;
    double shortestDash(const Edge& edge, double dot) const;
    std::pair<double, double> visiblePart(const Edge& edge) const;
    void piece(const Edge& edge, double start, double end);
    static cmnPoint_t pointOn(const Edge& edge, double distance);

    void join(const Edge& in, const Edge& out, xamlDashState state, xamlLineJoin kind);
    void vertexCaps(const Edge& in, const Edge& out, xamlDashState state, bool figureEnds, bool figureStarts);
    void cap(xamlLineCap kind, cmnPoint_t point, cmnPoint_t facing);
    void finishPolygon(size_t first);

    const xamlStrokeStyle_t& style_;
    xamlGeomScratch& scratch_;
    xamlPen::Points& points_;
    xamlPen pen_;
    xamlDashPattern_t pattern_;
    const double finest_;
    const cmnMatrix_t& toDashes_;
    const xamlGeomDevice_t& device_;
    std::optional<cmnRectF_t> visible_;
    size_t widthCost_;  // a dash of a wide pen is few points, but crosses many rows

    cmnPoint_t current_;
    std::optional<Edge> first_;  // of the figure
    Edge last_;
    bool repeated_ = false;  // the path names current_ twice
    bool startRepeated_ = false;
};
