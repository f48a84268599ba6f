// The features that decide which pages share a sheet, and how.
#pragma once

#include "printticket/ptTicket.h"

enum class ptBindingKind : uint32_t {
    None,
    Bale,
    BindBottom,
    BindLeft,
    BindRight,
    BindTop,
    Booklet,
    EdgeStitchBottom,
    EdgeStitchLeft,
    EdgeStitchRight,
    EdgeStitchTop,
    Fold,
    JogOffset,
    Trim,
    JapaneseBooklet,
};

class ptBinding final : public ptCopyable<ptBinding> {
public:
    explicit ptBinding(const ptSource_t& source);

    ptBindingKind kind() const { return kind_; }
    bool isBooklet() const { return kind_ == ptBindingKind::Booklet || kind_ == ptBindingKind::JapaneseBooklet; }
    bool isBound() const { return kind_ >= ptBindingKind::BindBottom && kind_ <= ptBindingKind::BindTop; }
    bool isStitched() const {
        return kind_ >= ptBindingKind::EdgeStitchBottom && kind_ <= ptBindingKind::EdgeStitchTop;
    }
    bool isEdgeBinding() const { return isBound() || isStitched(); }

    int32_t gutter() const { return gutter_.valueOr(0); }  // microns
    void setGutter(int32_t microns) { gutter_.set(microns); }
    int32_t signaturePages() const { return signaturePages_.valueOr(0); }

    // cfgBase::paperMargins, less the gutter along the bound edge.
    cmnRectF_t applyGutter(const cfgBase& settings, cmnPoint_t size, cfgOrientation orientation, bool backSide,
                           bool turn, bool borderless) const;

    std::optional<ptNode> toXml() const override;

private:
    void _bind(ptTree& tree) override { ptBindAll(tree, gutter_, signaturePages_); }

    ptBindingKind kind_;
    ptIntegerParameter gutter_, signaturePages_;
};

class ptDuplex final : public ptCopyable<ptDuplex> {
public:
    explicit ptDuplex(const ptSource_t& source);

    ptDuplexKind kind() const { return kind_; }
    bool isManual() const { return manual_; }
    std::optional<ptNode> toXml() const override;

private:
    ptDuplexKind kind_;
    bool manual_ = false;
};

// The way that consecutive pages run, then the way that their lines do.
enum class ptNUpDirection : uint32_t {
    RightBottom,
    BottomRight,
    LeftBottom,
    BottomLeft,
    RightTop,
    TopRight,
    LeftTop,
    TopLeft,
};

enum class ptNUpBorders : uint32_t { On, Off, Grid, Corner };

class ptNUp final : public ptCopyable<ptNUp> {
public:
    explicit ptNUp(const ptSource_t& source);

    int32_t pagesPerSheet() const { return pagesPerSheet_; }
    ptNUpDirection direction() const { return direction_; }
    ptNUpBorders borders() const { return borders_; }
    // In microns: 0 when the ticket has no such parameter, and a default when the parameter is 0.
    int32_t borderWidth() const;
    int32_t borderLength() const;
    int32_t borderDashLength() const;

    std::optional<ptNode> toXml() const override;

private:
    void _bind(ptTree& tree) override { ptBindAll(tree, borderWidth_, borderLength_, borderDashLength_); }

    int32_t pagesPerSheet_;
    ptNUpDirection direction_;
    ptNUpBorders borders_;
    ptIntegerParameter borderWidth_, borderLength_, borderDashLength_;
};

// A set of page numbers, shared between its copies.
class ptPageSet {
public:
    struct Range_t {
        uint32_t first, last;
    };

    // In any order. They may overlap; one that runs backwards is empty.
    explicit ptPageSet(std::vector<Range_t> ranges = {});
    bool contains(uint32_t page) const;

private:
    std::shared_ptr<const std::vector<Range_t>> ranges_;  // by first page, each reaching as far as any before it
};

class ptDocumentPageRanges final : public ptCopyable<ptDocumentPageRanges> {
public:
    explicit ptDocumentPageRanges(const ptSource_t& source);

    // Reads a list such as "1-3, 7". Throws cmnException for anything else.
    static ptPageSet parseRanges(cmnStringView text);
    bool contains(uint32_t page) const { return pages_.contains(page); }
    std::optional<ptNode> toXml() const override { return std::nullopt; }

private:
    void _bind(ptTree& tree) override { text_.bind(tree); }

    ptStringParameter text_;
    ptPageSet pages_;
};
