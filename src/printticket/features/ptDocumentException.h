// Page exceptions: something that applies to chosen pages of a document only.
#pragma once

#include "printticket/features/ptDocumentOverlay.h"
#include "printticket/features/ptLayoutFeatures.h"
#include "printticket/features/ptMedia.h"
#include "printticket/features/ptPageWatermark.h"

enum class ptExceptionUsage : uint32_t { SpecifiedPages, NotSpecifiedPages, OddPages, EvenPages };

// Its id() tells which of the four kinds it is.
class ptDocumentException : public ptElement {
public:
    uint32_t number() const { return number_; }
    bool containsPage(uint32_t page) const;

protected:
    explicit ptDocumentException(const ptSource_t& source);

    void _bind(ptTree& tree) override { pagesText_.bind(tree); }
    // The Feature with its choice of pages, followed by the children of `content`.
    ptNode _writeCommon(ptNode content = {}) const;

private:
    uint32_t number_;
    ptExceptionUsage usage_;
    ptStringParameter pagesText_;
    ptPageSet pages_;
};

// Another media type, another bin or both.
class ptMediaException final : public ptCopyable<ptMediaException, ptDocumentException> {
public:
    explicit ptMediaException(const ptSource_t& source);

    const ptSheetMedia_t& media() const { return media_; }
    std::optional<ptNode> toXml() const override;

private:
    ptSheetMedia_t media_;
};

enum class ptBlankPosition : uint32_t { BeforeExceptionPages, AfterExceptionPages };

class ptBlankException final : public ptCopyable<ptBlankException, ptDocumentException> {
public:
    explicit ptBlankException(const ptSource_t& source);

    ptBlankPosition position() const { return position_; }
    const ptSheetMedia_t& media() const { return media_; }
    std::optional<ptNode> toXml() const override;

private:
    void _bind(ptTree& tree) override;

    ptBlankPosition position_;
    ptSheetMedia_t media_;
};

// An exception whose node is also that of another feature.
template <class Content>
class ptContentException final : public ptCopyable<ptContentException<Content>, ptDocumentException> {
public:
    explicit ptContentException(const ptSource_t& source);

    const Content& content() const { return static_cast<const Content&>(*content_); }
    std::optional<ptNode> toXml() const override { return this->_writeCommon(*content_->toXml()); }

private:
    void _bind(ptTree& tree) override;

    std::shared_ptr<const ptElement> content_;
};

using ptWatermarkException = ptContentException<ptPageWatermark>;
using ptOverlayException = ptContentException<ptDocumentOverlay>;
