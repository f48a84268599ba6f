#pragma once

#include "config/cfgBase.h"
#include "pipeline/parts/xpsPartTicketed.h"
#include "xaml/xamlFixedPage.h"

// What the layout stages tell the device about a page.
enum class xpsPageMark : uint32_t {
    Blank = 0x2000,  // nothing to draw; stages that change content pass it on untouched
    FrontCover = 0x4000,
    BackCover = 0x8000,
    Interleave = 0x10000,
    LoneFront = 0x40000,  // a duplex document's only side, which the device may print one-sided
    Folded = 0x80000,     // a booklet's side: its sheet turns over about the fold, whatever edge the ticket names
};
CMN_FLAGS(xpsPageMark)

// One FixedPage with its ticket, its resources and its node tree. It has one owner at a time.
//
// A page is loaded in two steps. The deferred load reads only the FixedPage element and puts a placeholder in for the
// content, so that layout can move and combine pages cheaply; the full load replaces every placeholder just before
// drawing. Sizes are in 1/96 inch. Operations that answer a bool throw nothing and have recorded why they failed.
class xpsPage final : public xpsPartTicketed {
public:
    // A page of the package's archive.
    xpsPage(cmnStringView name, opcPackage& package);
    // An empty page, complete as it is. `size` is turned for a landscape orientation.
    xpsPage(cmnPoint_t size, cfgOrientation orientation, ptTicket* ticket, opcPackage& package);
    ~xpsPage() override;

    // An independent page with the same marks, and number 0.
    std::unique_ptr<xpsPage> copy() const;
    std::unique_ptr<opcPart> clone() const override { return copy(); }

    // Counts from 1 within its document; 0 for a page that layout has made.
    uint32_t number() const { return number_; }
    void numberSet(uint32_t number) { number_ = number; }
    bool hasMark(cmnFlags<xpsPageMark> anyOf) const { return marks_.has(anyOf); }
    void mark(cmnFlags<xpsPageMark> marks) { marks_.set(marks); }
    bool isBlank() const { return hasMark(xpsPageMark::Blank); }
    bool isCover() const { return hasMark(xpsPageMark::FrontCover | xpsPageMark::BackCover); }

    // Reads the relationships and digests every part that they name.
    bool digest() override;
    // Needs digest().
    bool xamlLoad(bool deferred);
    // Everything below needs a load.
    xamlFixedPage& root() const { return *root_; }

    // About what the content takes after the full load.
    uint64_t contentBytes() const { return contentBytes_; }

    // The ticket's media size, else the page's own; the smaller side first unless `oriented`.
    cmnPoint_t pageSize(const ptTicket* ticket, bool oriented = false) const;
    // The ticket's orientation, else that of the page's own shape.
    cfgOrientation orientation(const ptTicket* ticket) const;
    // See cfgBase::paperMargins.
    cmnRectF_t imageableArea(const ptTicket* ticket, bool turn) const;
    // Whether this page under `ticket` can share a sheet with one of `size` under `other`.
    bool mediaMatches(const ptTicket* ticket, cmnPoint_t size, const ptTicket* other) const;

    // Moves another page's content behind this page's, and takes on its resources.
    bool contentsMerge(xpsPage& source);
    // Fits the whole page or its imageable area, turned by `degrees`, into the middle of `cell`, which becomes
    // the place that it takes up.
    bool contentsTransform(cmnRectF_t& cell, const ptTicket* ticket, int32_t degrees, bool wholePage);
    // Lays an overlay or a watermark over, or under, all that the page has so far. It is made by the full load, so that
    // pages that wait for their turn stay small. Throws when the page has unreasonably many.
    void layerAdd(xamlFixedPageDeferred::Layer_t layer, bool under);
    // Puts all content into one new Canvas.
    void contentsWrap(const cmnMatrix_t& transform, const std::optional<cmnRectF_t>& clip = std::nullopt);

    cmnString nameMake(uint32_t number) const override;
    bool write(opcPackage& target) override;

private:
    enum class Contents { Unread, Deferred, Final };

    xpsPage(const xpsPage& other);

    bool digestRelations();
    std::unique_ptr<xamlFixedPage> parse(bool deferred, const char* failure);
    void placeholdersResolve();
    void placeholderResolve(xamlFixedPageDeferred& placeholder);
    void layerResolve(xamlFixedPageDeferred& placeholder);
    void resourcesCountStart();
    void resourcesDropUnused();
    bool resourcesWrite(opcPackage& target);
    bool xamlWrite(opcPackage& target);

    std::unique_ptr<xamlFixedPage> root_;
    Contents contents_ = Contents::Unread;
    uint64_t contentBytes_ = 0;
    uint32_t layers_ = 0;
    uint32_t number_ = 0;
    cmnFlags<xpsPageMark> marks_;
};
