// The stages that change where a page's content lands on its sheet. They hold nothing, and leave blank pages alone.
#pragma once

#include "pipeline/layout/xpsLayout.h"

// What content that is placed by the margins may take up of a side, in the side's own orientation: its imageable area,
// less what is lost if it can come to lie turned on the sheet, and as much of that as the ticket's binding leaves free,
// from where the binding shift then moves it. The ticket may be null.
cmnRectF_t xpsSheetArea(const cfgBase& settings, const ptTicket* ticket, cmnPoint_t size, cfgOrientation orientation,
                        bool obeysBorderless = true);
// The same for one page. One that is yet to be put on a side with others has its whole imageable area: that is what is
// fitted into its place there.
cmnRectF_t xpsPageArea(const xpsPage& page, const ptTicket* ticket, bool obeysBorderless = true);

class xpsLayoutScale final : public xpsLayout {
public:
    using xpsLayout::xpsLayout;
    bool pagePush(std::unique_ptr<xpsPage> page) override;

private:
    void scale(xpsPage& page, const ptTicket& ticket) const;
};

// Enlarges the imageable area of a page over a square of sheets, in reading order.
class xpsLayoutPoster final : public xpsLayout {
public:
    using xpsLayout::xpsLayout;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override;

private:
    bool afterPoster_ = false;
};

class xpsLayoutMirror final : public xpsLayout {
public:
    using xpsLayout::xpsLayout;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
};

// Keeps content out of the binding gutter: it is moved away from a left or top edge, and cut at the other two.
class xpsLayoutBindingShift final : public xpsLayout {
public:
    // The document's ticket has a binding.
    using xpsLayout::xpsLayout;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override;

private:
    bool atBack_ = false;
};
