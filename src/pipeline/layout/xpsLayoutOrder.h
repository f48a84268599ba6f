// The stages that decide which pages are fronts and backs, and in which order they leave.
#pragma once

#include "pipeline/layout/xpsLayout.h"

// Pairs pages into sheets; a front whose successor cannot share its sheet gets a blank back.
class xpsLayoutDuplex final : public xpsLayout {
public:
    using xpsLayout::xpsLayout;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override;

private:
    // Without a back, a blank one is made.
    bool sheetEmit(std::unique_ptr<xpsPage> back = nullptr);

    std::unique_ptr<xpsPage> front_;
    const ptTicket* frontTicket_ = nullptr;  // the effective one
    bool sheetPassed_ = false;
};

// Prints all fronts, has the operator turn the stack, and prints all backs, each as often as its front.
class xpsLayoutManualDuplex final : public xpsLayout {
public:
    using xpsLayout::xpsLayout;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override;

private:
    bool backsEmit();

    xpsPageQueue fronts_, backs_;
    uint32_t frontCopies_ = 1;
    bool atBack_ = false;
};

// Emits the sides of a document last to first.
class xpsLayoutReverse final : public xpsLayout {
public:
    using xpsLayout::xpsLayout;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override { return passOn(pages_) && xpsLayout::flush(); }

private:
    xpsPageQueue pages_;
};
