// The stages that add sheets on other media.
#pragma once

#include "pipeline/layout/xpsLayoutTickets.h"
#include "printticket/features/ptMedia.h"

// Puts the first or last pages of a document on cover media, or adds a blank cover.
class xpsLayoutZelCover final : public xpsLayout {
public:
    // `end` is FrontCover or BackCover. The cover is of another kind than NoCover.
    xpsLayoutZelCover(const xpsLayoutContext_t& context, const ptZelCover& cover, xpsPageMark end)
        : xpsLayout(context), cover_(cover), end_(end) {}

    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override;

private:
    // Passes the inserted sides on that come before the first page held.
    bool insertedPass();
    bool coverEmit();
    // What is on a booklet's cover stays about the fold, and shrinks to fit smaller paper.
    void mediaChange(xpsPage& page, ptTicket* ticket) const;

    const ptZelCover& cover_;
    const xpsPageMark end_;
    xpsPageQueue held_;
    bool done_ = false;
};

// Follows every sheet but the covers with a blank one, or precedes it with a copy of itself.
class xpsLayoutInterleave final : public xpsLayout {
public:
    // The interleaves are of another kind than NoInterleaves.
    xpsLayoutInterleave(const xpsLayoutContext_t& context, const ptDocumentInterleaves& interleaves);

    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override { return sheetEmit() && xpsLayout::flush(); }

private:
    bool sheetEmit();

    const bool duplicate_;
    const ptSheetMedia_t& media_;
    xpsPageQueue sheet_;  // the front, and perhaps its back
};
