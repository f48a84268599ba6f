// The stages that add watermarks and overlays, and those that treat chosen pages differently. They hold nothing
// but a cover's front until its back comes.
// An exception stage serves all the exceptions of its kind in the document's ticket, in their order.
#pragma once

#include "pipeline/layout/xpsLayout.h"
#include "printticket/features/ptDocumentException.h"

class xpsLayoutWatermark final : public xpsLayout {
public:
    // With `beforeScaling`, a page that is yet to be scaled gets its watermark where it belongs on that page.
    xpsLayoutWatermark(const xpsLayoutContext_t& context, bool beforeScaling)
        : xpsLayout(context), beforeScaling_(beforeScaling) {}
    bool pagePush(std::unique_ptr<xpsPage> page) override;

private:
    const bool beforeScaling_;
};

class xpsLayoutOverlay final : public xpsLayout {
public:
    using xpsLayout::xpsLayout;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
    bool flush() override;

private:
    uint32_t sides_ = 0;  // blank ones count too
};

template <class Exception>
class xpsLayoutException : public xpsLayout {
public:
    // The document has a ticket.
    explicit xpsLayoutException(const xpsLayoutContext_t& context) : xpsLayout(context) {
        for (const auto& exception : context.ticket->exceptions()) {
            if (const auto* ours = dynamic_cast<const Exception*>(exception.get())) {
                rules_.push_back(ours);
            }
        }
    }

protected:
    std::vector<const Exception*> rules_;
};

class xpsLayoutMediaException final : public xpsLayoutException<ptMediaException> {
public:
    using xpsLayoutException::xpsLayoutException;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
};

// A sheet stays on its side of the page in reading order, also when the document is then printed in reverse.
class xpsLayoutBlankException final : public xpsLayoutException<ptBlankException> {
public:
    using xpsLayoutException::xpsLayoutException;
    bool pagePush(std::unique_ptr<xpsPage> page) override;

private:
    xpsPageQueue blankSheet(const xpsPage& page, const ptBlankException& rule) const;

    xpsPageQueue before_, sheet_, after_;
};

class xpsLayoutWatermarkException final : public xpsLayoutException<ptWatermarkException> {
public:
    using xpsLayoutException::xpsLayoutException;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
};

class xpsLayoutOverlayException final : public xpsLayoutException<ptOverlayException> {
public:
    using xpsLayoutException::xpsLayoutException;
    bool pagePush(std::unique_ptr<xpsPage> page) override;
};
