// The stages that stand between the package and the consumer, whatever the tickets ask for.
#pragma once

#include "pipeline/layout/xpsLayout.h"
#include "pipeline/xpsCopies.h"

// The first stage: reads each page's relationships and its size, and has the override win over its ticket.
class xpsPageLoad final : public xpsLayout {
public:
    using xpsLayout::xpsLayout;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
};

// Holds a document's pages back for an output module that wants to order the sides itself.
class xpsLayoutCsmSideReorder final : public xpsLayout {
public:
    using xpsLayout::xpsLayout;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override;

private:
    xpsPageQueue pages_;
};

// Holds the first sheet back to learn whether it is the only one. Collated copies of such a document are just copies
// of that sheet, which need not be rendered again.
class xpsPageSmartCollate final : public xpsLayout {
public:
    xpsPageSmartCollate(const xpsLayoutContext_t& context, xpsCopies_t& copies) : xpsLayout(context), copies_(copies) {}
    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override;

private:
    bool fitsFirstSheet(const xpsPage& page) const;

    xpsCopies_t& copies_;
    xpsPageQueue firstSheet_;
    bool severalSheets_ = false;
};

// The last stage: gathers the sides of each sheet, gives them their device tickets, and delivers the sheet as often
// as the copies ask.
class xpsPageSink final : public xpsLayout {
public:
    xpsPageSink(const xpsLayoutContext_t& context, const xpsCopies_t& copies) : xpsLayout(context), copies_(copies) {}
    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override;

private:
    uint32_t sheetCopies(const xpsPage& front) const;
    ptTicket* deviceTicket(const xpsPage& page) const;
    ptTicket* getCopyCountTicket(ptTicket* ticket, uint32_t count);

    const xpsCopies_t& copies_;
    std::vector<std::unique_ptr<xpsPage>> sheet_;  // the front, and perhaps its back
};
