// Paper: its size, its type and the bin that it comes from. Each is a feature of its own for a page, and a
// sub-feature of whatever adds sheets to a document. It is written under the name that its owner gives.
#pragma once

#include "printticket/ptElement.h"
#include "printticket/ptNumber.h"

class ptMediaSize {
public:
    ptMediaSize(const ptSource_t& source, const ptNode& feature);
    explicit ptMediaSize(ptExtent_t microns);

    // Only of a sub-feature: it has no size, and the sheet takes that of the page.
    bool usesPageMediaSize() const { return usesPageMediaSize_; }
    ptExtent_t size() const { return {width_.microns(), height_.microns()}; }

    ptNode toXml(ptKey featureName) const;
    void bind(ptTree& tree);

private:
    struct Length {
        ptIntegerParameter parameter;
        int32_t value = 0;  // when there is no parameter

        uint32_t microns() const { return uint32_t(parameter.valueOr(value)); }
        void read(const ptSource_t& source, const ptNode& option, ptKey property);
        void write(ptNode& option, ptKey property) const;
    };

    ptName option_;
    bool usesPageMediaSize_ = false;
    Length width_, height_;
};

// Any option, perhaps with the device's own word or number for it.
template <class Selection>
class ptMediaOption {
public:
    // Empty for an option without a name.
    const cmnString& optionName() const { return option_.local; }
    const std::optional<Selection>& selection() const { return selection_; }
    // Options without a name are never equal.
    bool equals(const ptMediaOption& other) const {
        return !option_.empty() && option_.key() == other.option_.key() && selection_ == other.selection_;
    }

    ptNode toXml(ptKey featureName) const;
    void bind(ptTree&) {}

protected:
    explicit ptMediaOption(const ptNode& feature);
    ptMediaOption(ptKey option, Selection selection) : option_(option), selection_(std::move(selection)) {}

private:
    ptName option_;
    std::optional<Selection> selection_;
};

class ptMediaType : public ptMediaOption<cmnString> {
public:
    ptMediaType(const ptSource_t&, const ptNode& feature) : ptMediaOption(feature) {}
    explicit ptMediaType(cmnStringView name) : ptMediaOption(ptPsk(u"Plain"), cmnString(name)) {}
};

class ptInputBin : public ptMediaOption<int32_t> {
public:
    ptInputBin(const ptSource_t&, const ptNode& feature) : ptMediaOption(feature) {}
    explicit ptInputBin(int32_t index) : ptMediaOption(ptZel(u"UsePrinterSetting"), index) {}
};

// One of the three as a top-level feature.
template <class Media>
class ptMediaFeature final : public ptCopyable<ptMediaFeature<Media>> {
public:
    explicit ptMediaFeature(const ptSource_t& source) : ptMediaFeature(source.id, Media(source, source.node)) {}
    ptMediaFeature(ptFeatureId id, Media media) : ptCopyable<ptMediaFeature>(id), media_(std::move(media)) {}

    const Media& media() const { return media_; }
    std::optional<ptNode> toXml() const override { return media_.toXml(this->keyword()); }

private:
    void _bind(ptTree& tree) override { media_.bind(tree); }

    Media media_;
};

// The three as sub-features.
struct ptSheetMedia_t {
    enum SizePosition { kSizeFirst, kSizeLast };

    std::optional<ptMediaSize> size;
    std::optional<ptMediaType> type;
    std::optional<ptInputBin> bin;

    // Each takes what the source's node has.
    void readTypeAndBin(const ptSource_t& source);
    void readAll(const ptSource_t& source);
    void appendTo(ptNode& feature, SizePosition position) const;
    void bind(ptTree& tree);
};

enum class ptZelCoverKind : uint32_t { NoCover, PrintBack, PrintBoth, PrintFront, BlankCover };

// A front or back cover. Unless there is none, it has a media type and a bin.
class ptZelCover final : public ptCopyable<ptZelCover> {
public:
    explicit ptZelCover(const ptSource_t& source);

    ptZelCoverKind kind() const { return kind_; }
    const ptSheetMedia_t& media() const { return media_; }
    std::optional<ptNode> toXml() const override;

private:
    void _bind(ptTree& tree) override { media_.bind(tree); }

    ptZelCoverKind kind_;
    ptSheetMedia_t media_;
};

enum class ptInterleavesKind : uint32_t { NoInterleaves, BlankInterleaves, DuplicateInterleaves };

// Separator sheets. Unless there are none, they have a media type and a bin.
class ptDocumentInterleaves final : public ptCopyable<ptDocumentInterleaves> {
public:
    explicit ptDocumentInterleaves(const ptSource_t& source);

    ptInterleavesKind kind() const { return kind_; }
    const ptSheetMedia_t& media() const { return media_; }
    std::optional<ptNode> toXml() const override;

private:
    void _bind(ptTree& tree) override { media_.bind(tree); }

    ptInterleavesKind kind_;
    ptSheetMedia_t media_;
};
