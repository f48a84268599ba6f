// The stages that put several pages on one side of a sheet.
#pragma once

#include "pipeline/layout/xpsLayout.h"
#include "printticket/features/ptLayoutFeatures.h"
#include "printticket/features/ptMedia.h"

// Fits pages into the cells of a grid, which the first page of each sheet sets up. A front cover stays alone.
class xpsLayoutNUp : public xpsLayout {
public:
    // The document's ticket has an N-up feature.
    explicit xpsLayoutNUp(const xpsLayoutContext_t& context);

    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override;

protected:
    // Lengths are in 1/96 inch.
    struct Style {
        int32_t pagesPerSheet = 1;
        ptNUpDirection direction = ptNUpDirection::RightBottom;
        float gap = 0;
        ptNUpBorders borders = ptNUpBorders::Off;
        float borderWidth = 0, borderLength = 0, dashLength = 0;
        bool ejectOnNewSize = false;
        bool scaleMedia = false;    // fit the whole page, not only its imageable area
        bool singleLayout = false;  // keep the first sheet's grid
        bool folded = false;
    };

    struct Grid {
        std::vector<cmnRectF_t> cells;  // in the order in which they are filled
        cmnPoint_t size;                // of the page that set it up, smaller side first
        cfgOrientation pageOrientation, sheetOrientation;
        opcPartRef<ptTicket> sheetTicket;  // held, for it may be made from the ticket of a page that is long gone
    };

    xpsLayoutNUp(const xpsLayoutContext_t& context, const Style& style) : xpsLayout(context), style_(style) {}

    // None when a page has its sheet to itself.
    std::optional<Grid> gridSetup(const xpsPage& page);

    std::optional<Grid> grid_;  // set up by the next page if there is none

private:
    static Style StyleOf(const ptNUp& nUp, const cfgBase& settings);
    bool sheetEmit();
    bool pagePlace(xpsPage& page, const cmnRectF_t& cell, xpsPage& sheet) const;
    void borderAdd(xpsPage& page, const cmnRectF_t& cell, const cmnRectF_t& fitted) const;

    const Style style_;
    xpsPageQueue placed_;
};

// Collects the whole document, and lays it out two-up in the order of folded and nested sheets.
class xpsLayoutBooklet final : public xpsLayoutNUp {
public:
    // The document's ticket has a booklet binding. `cover` is what the outermost sheet is to become.
    xpsLayoutBooklet(const xpsLayoutContext_t& context, ptZelCoverKind cover);

    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override;

private:
    bool coverImpose(std::vector<std::unique_ptr<xpsPage>>& pages);
    bool signatureImpose(std::span<std::unique_ptr<xpsPage>> pages);
    bool sideImpose(std::unique_ptr<xpsPage> earlier, std::unique_ptr<xpsPage> later, bool isBack);

    const ptBinding& binding_;
    const ptZelCoverKind cover_;
    std::vector<std::unique_ptr<xpsPage>> pages_;
};
