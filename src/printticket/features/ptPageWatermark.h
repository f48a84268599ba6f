#pragma once

#include "common/cmnColor.h"
#include "common/cmnGeometry.h"
#include "printticket/features/ptEmbedded.h"
#include "printticket/ptContent.h"
#include "printticket/ptElement.h"

enum class ptWatermarkPlacement : uint32_t {
    Center,
    Tiled,
    Top,
    TopRight,
    Right,
    BottomRight,
    Bottom,
    BottomLeft,
    Left,
    TopLeft,
    ScaleToPage,
};

enum class ptWatermarkUsage : uint32_t { AllPages, FirstPageOnly, AllExceptFirstPage };

// A text or an image on the page. Its content is prepared and measured once, while the ticket is read.
class ptPageWatermark : public ptElement {
public:
    // Reads whichever form the node has.
    static std::unique_ptr<ptPageWatermark> create(const ptSource_t& source);

    bool isUnderlay() const { return underlay_; }
    ptWatermarkPlacement placement() const { return placement_; }
    ptWatermarkUsage usage() const { return usage_; }
    // From where the placement puts it, in whole 1/96 inch.
    cmnPoint_t offset() const;
    // From 0 to 1.
    float opacity() const;
    // The image or font, when the ticket carries it.
    cmnStringView embedded() const { return embedded_.text(); }

    // A copy that can do without the ticket.
    std::shared_ptr<const ptPageWatermark> share() const {
        return std::shared_ptr<const ptPageWatermark>(static_cast<const ptPageWatermark*>(_copy().release()));
    }
    bool apply(xpsPage& page, const ptTicket* ticket) const {
        return !content_ || content_->apply(*this, page, ticket);
    }

protected:
    explicit ptPageWatermark(const ptSource_t& source);

    void _bind(ptTree& tree) override;
    // The Feature with all that the forms share; the form's Option is its first child.
    ptNode _writeCommon(ptKey form) const;

    ptIntegerParameter transparency_;
    ptEmbedded embedded_;
    std::shared_ptr<const ptWatermarkContent> content_;

private:
    bool underlay_;
    ptWatermarkPlacement placement_;
    ptWatermarkUsage usage_;
    ptIntegerParameter originWidth_, originHeight_, offsetWidth_, offsetHeight_;
};

// When the image cannot be loaded, the feature is left untyped.
class ptPageWatermarkImage final : public ptCopyable<ptPageWatermarkImage, ptPageWatermark> {
public:
    explicit ptPageWatermarkImage(const ptSource_t& source);

    const cmnString& file() const { return *file_.get(); }
    // Factors of the image's own size.
    cmnPoint_t scale() const {
        return cmnPoint_t{float(scaleWidth_.valueOr(100)), float(scaleHeight_.valueOr(100))} * 0.01f;
    }
    std::optional<ptNode> toXml() const override;

private:
    void _bind(ptTree& tree) override;

    ptIntegerParameter scaleWidth_, scaleHeight_;
    ptStringParameter file_;
};

// An embedded font that cannot be read fails the ticket; a face that is not installed draws nothing.
class ptPageWatermarkText final : public ptCopyable<ptPageWatermarkText, ptPageWatermark> {
public:
    static constexpr cmnStringView kDefaultFace = u"Liberation Serif";

    explicit ptPageWatermarkText(const ptSource_t& source);

    cmnStringView text() const { return text_ ? cmnStringView(*text_.get()) : u" "; }
    cmnStringView face() const { return font_ ? cmnStringView(*font_.get()) : kDefaultFace; }
    int32_t fontSize() const { return fontSize_.valueOr(0) ? *fontSize_.get() : 24; }  // points
    int32_t angle() const { return angle_.valueOr(0); }                                // degrees anticlockwise
    const cmnColor_t& color() const { return color_; }                                 // sRGB
    bool isBold() const { return bold_.valueOr(0); }
    bool isItalic() const { return italic_.valueOr(0); }
    bool isOutline() const { return outline_.valueOr(0); }
    std::optional<ptNode> toXml() const override;

private:
    void _bind(ptTree& tree) override;

    ptIntegerParameter fontSize_, angle_, outline_, bold_, italic_;
    ptStringParameter fontColor_, text_, font_;
    cmnColor_t color_;
};
