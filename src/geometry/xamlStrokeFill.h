// The outline of a solid stroke. Each unbroken stroked run of a figure becomes one polygon in scratch.output: start
// cap, forward side, end cap, backward side. Inner joins make small loops, which the NonZero rule covers.
#pragma once

#include "geometry/xamlPen.h"

class xamlStrokeFill {
public:
    xamlStrokeFill(const xamlStrokeStyle_t& style, const xamlGeomDevice_t& device, xamlGeomScratch& scratch);

    void strokeFigure(const xamlGeomView_t& geometry, const xamlGeomFigure_t& figure);

private:
    struct Side {
        xamlPen::Points& points;
        float sign;
        float innerReach = 0;  // how much of the edge being walked the last inner join has used up
    };

    void strokeDot(cmnPoint_t point, bool closed);
    void strokeThereAndBack(cmnPoint_t from, cmnPoint_t to);
    void strokeSegment(const xamlGeomSegment_t& segment, std::span<const cmnPoint_t> points);
    void closeFigure(std::span<const cmnPoint_t> points, bool firstStroked);

    void lineTo(cmnPoint_t point, xamlLineJoin join);
    void openRun(xamlLineCap cap, cmnPoint_t direction);
    void endRun(xamlLineCap cap);
    void finishRun();
    void payForPoints();
    void cap(xamlLineCap cap, cmnPoint_t facing);

    void join(const xamlPen::Corner& corner, const xamlStep_t& next, bool closing);
    void turnBack(const xamlPen::Corner& corner, bool closing);
    void outerJoin(Side& side, const xamlPen::Corner& corner, bool closing);
    void innerJoin(Side& side, const xamlStep_t& next);

    const xamlStrokeStyle_t& style_;
    xamlGeomScratch& scratch_;
    xamlPen pen_;
    Side forward_, backward_;

    bool inRun_ = false;
    size_t runStart_ = 0;
    size_t paidPoints_ = 0;  // of both sides
    xamlLineCap nextStartCap_ = xamlLineCap::Flat;
    cmnPoint_t previous_, current_;
    xamlStep_t arriving_;  // from previous_ to current_
    bool repeated_ = false;
};
