/*
 * Collects pages until the cells of a grid are full, then merges them into one new page that
 * stands for a side of a sheet. The first page of a sheet chooses grid_, pagePush fills placed_
 * against it, and sheetEmit draws borders, merges and passes the sheet on. A booklet holds all
 * pages until flush, as the last goes beside the first; it sets grid_ from page 1 itself and feeds
 * pairs to the base class in folding order. The base flush has to come last there, since it drops
 * the grid.
 */
#include "pipeline/layout/xpsLayoutNUp.h"

#include "geometry/xamlPathGen.h"
#include "pipeline/layout/xpsLayoutPlacement.h"
#include "pipeline/layout/xpsLayoutTickets.h"
#include "xaml/xamlFactory.h"

namespace {

// In 1/96 inch, so 1/16 inch. Style lengths are in this unit, while the ticket gives microns.
constexpr float kCellGap = 6;
constexpr int32_t kDefaultBookletGutter = 800;  // microns
// Folded once, a sheet has two leaves, and so four pages.
constexpr size_t kPagesPerFoldedSheet = 4;

// Cells along the sheet's short and long side. Where they differ, the sheet is turned against the pages.
struct GridShape {
    // Their product is the number of pages per sheet by which gridSetup finds a shape.
    int32_t across, along;
};
// No two products are equal, so a count finds one shape at most. A count that is not among them,
// such as 1 or 10, gives no grid, and its pages go on alone.
constexpr GridShape kShapes[] = {{1, 2}, {2, 2}, {2, 3}, {2, 4}, {3, 3}, {3, 4}, {4, 4}, {5, 5}, {4, 8}};

struct FillOrder {
    // With byColumns a column is filled before the next one begins. The other two mirror the
    // position, each on its own axis.
    bool byColumns, fromRight, fromBottom;
};
// By ptNUpDirection.
constexpr FillOrder kFillOrders[] = {
    {false, false, false}, {true, false, false}, {false, true, false}, {true, true, false},
    {false, false, true},  {true, false, true},  {false, true, true},  {true, true, true},
};

// The gaps lie between cells only, not around them: an area 606 wide with two columns and a gap of
// 6 gives cells 300 wide. The order of the result is the order of filling, so sheetEmit can pair
// page and cell by index.
std::vector<cmnRectF_t> cellsOf(const cmnRectF_t& area, int32_t columns, int32_t rows, float gap, FillOrder order) {
    const float width = (area.width() - float(columns - 1) * gap) / float(columns);
    const float height = (area.height() - float(rows - 1) * gap) / float(rows);
    std::vector<cmnRectF_t> cells;
    for (int32_t i = 0; i < columns * rows; ++i) {
        // With 2 columns and 3 rows, cell 4 is at column 1, row 1 by columns, but at column 0, row
        // 2 by rows.
        const int32_t column = order.byColumns ? i / rows : i % columns;
        const int32_t row = order.byColumns ? i % rows : i / columns;
        const float left = (width + gap) * float(order.fromRight ? columns - 1 - column : column) + area.left;
        const float top = (height + gap) * float(order.fromBottom ? rows - 1 - row : row) + area.top;
        cells.push_back({left, top, left + width, top + height});
    }
    return cells;
}

// Each mark is an open line of three points through its corner, with arms that run along the edges
// towards the inside.
std::unique_ptr<xamlGeometry> cornerMarks(const cmnRectF_t& r, float arm) {
    const cmnPoint_t marks[][3] = {
        {{r.left, r.top + arm}, {r.left, r.top}, {r.left + arm, r.top}},
        {{r.right - arm, r.top}, {r.right, r.top}, {r.right, r.top + arm}},
        {{r.right, r.bottom - arm}, {r.right, r.bottom}, {r.right - arm, r.bottom}},
        {{r.left, r.bottom - arm}, {r.left, r.bottom}, {r.left + arm, r.bottom}},
    };
    xamlPathGen figures;
    for (const auto& [start, corner, end] : marks) {
        figures.newFigure(start, xamlSegmentKind::PolyLine, xamlGeomSegment_t::kStroked, 0);
        figures.newPoint(corner);
        figures.newPoint(end);
    }
    return xamlFactory::newGeometry(figures.view(), xamlFillRule::EvenOdd);
}

// A gutter of 0 counts as not given. The default comes to about 3 units.
float bookletGap(const ptBinding& binding) {
    return ptMicronsToUnits(float(binding.gutter() ? binding.gutter() : kDefaultBookletGutter));
}

// Rounds up to a multiple of four: 5 gives 8, 8 stays 8, and 0 stays 0.
size_t wholeFoldedSheets(size_t pages) {
    return (pages + kPagesPerFoldedSheet - 1) / kPagesPerFoldedSheet * kPagesPerFoldedSheet;
}

}  // namespace

xpsLayoutNUp::xpsLayoutNUp(const xpsLayoutContext_t& context)
    : xpsLayoutNUp(context, StyleOf(*context.ticket->getNUp(), context.package.settings())) {}

// With grid borders the cells touch, so that the outlines of neighbours fall on one line. The
// style is not folded here; only the booklet sets that.
xpsLayoutNUp::Style xpsLayoutNUp::StyleOf(const ptNUp& nUp, const cfgBase& settings) {
    return {
        .pagesPerSheet = nUp.pagesPerSheet(),
        .direction = nUp.direction(),
        .gap = nUp.borders() == ptNUpBorders::Grid ? 0 : kCellGap,
        .borders = nUp.borders(),
        .borderWidth = ptMicronsToUnits(float(nUp.borderWidth())),
        .borderLength = ptMicronsToUnits(float(nUp.borderLength())),
        .dashLength = ptMicronsToUnits(float(nUp.borderDashLength())),
        .ejectOnNewSize = settings.nupEjectOnNewSize(),
        .scaleMedia = settings.nupScaleMedia(),
        .singleLayout = settings.nupSingleLayout(),
    };
}

// A page that may not join the open sheet closes it first, even if cells are left. Besides a front
// cover, that is a page of another size than the one that set up the grid, if the settings ask for
// it.
bool xpsLayoutNUp::pagePush(std::unique_ptr<xpsPage> page) {
    if (grid_ && (page->hasMark(xpsPageMark::FrontCover) ||
                  (style_.ejectOnNewSize && !page->pageSize(effectiveTicket(*page)).equals(grid_->size)))) {
        if (!sheetEmit()) {
            return false;
        }
        // sheetEmit keeps the grid in a single layout, or when no page was placed, but this page
        // has to choose its own.
        grid_.reset();
    }
    // A grid that is still there is reused. If none can be made, the page goes on unchanged; no
    // others are waiting then, so the order holds.
    if (!grid_ && !(grid_ = gridSetup(*page))) {
        return passOn(std::move(page));
    }
    placed_.push_back(std::move(page));
    // The page that fills the last cell sends the sheet off: the fourth of a four-up.
    return placed_.size() < grid_->cells.size() || sheetEmit();
}

// A sheet that is only partly filled goes out with its last cells empty. The grid is dropped even
// in a single layout, so the next page sets up a new one.
bool xpsLayoutNUp::flush() {
    const bool emitted = sheetEmit();
    grid_.reset();
    return emitted && xpsLayout::flush();
}

std::optional<xpsLayoutNUp::Grid> xpsLayoutNUp::gridSetup(const xpsPage& page) {
    const auto* shape =
        std::ranges::find(kShapes, style_.pagesPerSheet, [](GridShape s) { return s.across * s.along; });
    if (shape == std::end(kShapes) || page.hasMark(xpsPageMark::FrontCover)) {
        return std::nullopt;
    }
    const ptTicket* ticket = effectiveTicket(page);
    const cmnPoint_t size = page.pageSize(ticket);
    const cfgOrientation ofPage = page.orientation(ticket);
    // Two-up puts two portrait pages side by side on a landscape sheet. Shapes with equal sides,
    // such as 2 by 2, keep the orientation of the page.
    const cfgOrientation ofSheet = shape->across == shape->along ? ofPage : cfgQuarterTurned(ofPage);

    cmnRectF_t area = xpsSheetArea(settings(), ticket, size, ofSheet);
    // Half of a stroke lies outside its outline. Moving the area in keeps that half of the
    // outermost borders inside it.
    if (const float width = style_.borderWidth; width > 0) {
        area = {area.left + width / 2, area.top + width / 2, area.right - width, area.bottom - width};
    }

    // Made from the ticket of the page itself, with only the orientation replaced.
    ptTicket* sheetTicket =
        context().package.ticketDerive(page.ticket(), cmnFormat("orientation %u", ofSheet),
                                       [&](ptTicket& derived) { derived.setPageOrientation(ofSheet); });

    // The longer count goes along the longer side: eight-up has 4 columns and 2 rows on a
    // landscape sheet, 2 columns and 4 rows on a portrait one.
    const bool wide = cfgIsLandscape(ofSheet);
    return Grid{cellsOf(area, wide ? shape->along : shape->across, wide ? shape->across : shape->along, style_.gap,
                        kFillOrders[size_t(style_.direction)]),
                size, ofPage, ofSheet, opcPartRef(sheetTicket)};
}

// With nothing placed this succeeds without a sheet, so flush may call it at any time. Otherwise
// it needs grid_, which pagePush makes sure of before it places a page.
bool xpsLayoutNUp::sheetEmit() {
    if (placed_.empty()) {
        return true;
    }
    auto sheet =
        std::make_unique<xpsPage>(grid_->size, grid_->sheetOrientation, grid_->sheetTicket.get(), context().package);
    // An integer division: if the first page of a four-up sheet has number 5, the sheet gets 5 / 4
    // + 1 = 2.
    sheet->numberSet(placed_.front()->number() / uint32_t(grid_->cells.size()) + 1);
    if (style_.folded) {
        sheet->mark(xpsPageMark::Folded);
    }
    for (size_t cell = 0; cell < placed_.size(); ++cell) {
        // A blank page uses up its cell, but gets neither content nor a border.
        if (!placed_[cell]->isBlank() && !pagePlace(*placed_[cell], grid_->cells[cell], *sheet)) {
            return false;
        }
    }
    placed_.clear();
    // The booklet relies on the grid being kept: its ticket and size come from page 1 and hold for
    // all its sheets.
    if (!style_.singleLayout) {
        grid_.reset();
    }
    return passOn(std::move(sheet));
}

bool xpsLayoutNUp::pagePlace(xpsPage& page, const cmnRectF_t& cell, xpsPage& sheet) const {
    const ptTicket* ticket = effectiveTicket(page);
    // Only a page that is oriented unlike the one that set up the grid is turned, by the angle
    // from the settings.
    const int32_t degrees = page.orientation(ticket) == grid_->pageOrientation ? 0 : settings().nupMismatchAngle();
    cmnRectF_t fitted = cell;
    if (!page.contentsTransform(fitted, ticket, degrees, style_.scaleMedia)) {
        return false;
    }
    // The border is in the sheet's coordinates, so it is added after the contents have been
    // transformed, and before the merge that takes it along.
    if (style_.borderWidth > 0) {
        borderAdd(page, cell, fitted);
    }
    return sheet.contentsMerge(page);
}

// The border width must be above 0, as the dash length is divided by it; pagePlace checks that.
void xpsLayoutNUp::borderAdd(xpsPage& page, const cmnRectF_t& cell, const cmnRectF_t& fitted) const {
    const bool corners = style_.borders == ptNUpBorders::Corner;
    const xamlColor_t black(&context().package.profile(xpsBuiltInProfile::SRgb), cmnColor_t::rgb8(0, 0, 0));
    // A dash of 12 on a stroke of 4 gives 3.
    const float dash = style_.dashLength / style_.borderWidth;  // a pattern counts in stroke widths
    const float dashes[] = {dash, dash};
    // Grid lines follow the cell, so that they meet those of the neighbours. The other kinds
    // follow the page as it was fitted into the cell.
    auto outline = corners ? cornerMarks(fitted, style_.borderLength)
                           : xamlFactory::newGeometryRect(style_.borders == ptNUpBorders::Grid ? cell : fitted);
    // An empty pattern draws a solid line. Corner marks are solid whatever the dash length.
    auto border = xamlFactory::newPath(std::move(outline), nullptr, &black, style_.borderWidth, 1, nullptr, 0,
                                       std::span(dashes, style_.dashLength > 0 && !corners ? 2 : 0));
    page.root().append(std::move(border)).markOverlay();
}

// The gutter becomes the gap between the two cells, where the fold will be. The defaults matter
// too: there are no borders, and a page of another size does not eject the sheet, which would
// break up a pair.
xpsLayoutBooklet::xpsLayoutBooklet(const xpsLayoutContext_t& context, ptZelCoverKind cover)
    : xpsLayoutNUp(
          context,
          {.pagesPerSheet = 2, .gap = bookletGap(*context.ticket->getBinding()), .singleLayout = true, .folded = true}),
      binding_(*context.ticket->getBinding()),
      cover_(cover) {}

bool xpsLayoutBooklet::pagePush(std::unique_ptr<xpsPage> page) {
    pages_.push_back(std::move(page));
    return true;
}

bool xpsLayoutBooklet::flush() {
    // Leaves the member empty, so that pages pushed after this flush start a new booklet, even if
    // this one fails.
    std::vector<std::unique_ptr<xpsPage>> pages = std::exchange(pages_, {});
    if (!pages.empty()) {
        // The last page is the first to be placed, but page 1 chooses the paper.
        grid_ = gridSetup(*pages.front());
        // All sheets share this ticket. If page 1 forces a front side and that stayed in, each
        // side would claim a front, and none could be printed on a back.
        grid_->sheetTicket = opcPartRef(xpsTicketUnforced(grid_->sheetTicket.get(), context().package));
        if (!coverImpose(pages)) {
            return false;
        }
    }
    // Runs after the cover has taken its pages, for only the rest has to fill folded sheets: 6
    // pages get 2 blanks. With no pages left it adds none, so an empty document does not touch
    // grid_.
    while (pages.size() % kPagesPerFoldedSheet != 0) {
        pages.push_back(createBlank(grid_->size, nullptr));
    }
    // Without a signature size all pages are nested in one. A size of 6 becomes 8.
    const size_t signature =
        binding_.signaturePages() > 0 ? wholeFoldedSheets(binding_.signaturePages()) : pages.size();
    // The last signature may be shorter, but is still a multiple of four: 20 pages in signatures
    // of 8 give 8, 8 and 4.
    for (size_t first = 0; first < pages.size(); first += signature) {
        if (!signatureImpose(std::span(pages).subspan(first, std::min(signature, pages.size() - first)))) {
            return false;
        }
    }
    return xpsLayoutNUp::flush();
}

// A printed cover goes around all signatures: around a booklet of the pages that are not on it. One that is printed on
// one side only gets its blank side later, so no page may be meant for that. The last pages are on the cover too, which
// never takes more sheets.
bool xpsLayoutBooklet::coverImpose(std::vector<std::unique_ptr<xpsPage>>& pages) {
    if (cover_ == ptZelCoverKind::NoCover || cover_ == ptZelCoverKind::BlankCover) {
        return true;
    }
    const bool duplex = xpsIsDuplex(context());
    // Side 0 is the front of the cover and side 1 its back. Without duplex both are taken,
    // whichever side the cover kind names.
    const size_t begin = duplex && cover_ == ptZelCoverKind::PrintBack ? 1 : 0;
    const size_t end = duplex && cover_ == ptZelCoverKind::PrintFront ? 1 : 2;
    // A cover printed on both sides takes four pages, one printed on one side two. Six pages
    // become 8 for the former, which leaves 3 to 6 inside; for the latter they stay 6, and leave 2
    // to 5.
    while (pages.size() % (2 * (end - begin)) != 0) {
        pages.push_back(createBlank(grid_->size, nullptr));
    }
    for (size_t side = begin; side < end; ++side) {
        // The rounding above ensures that there are two pages to take. Once they are gone, the
        // next round finds the next pair inwards, such as 2 and 7 after 1 and 8.
        std::unique_ptr<xpsPage> first = std::move(pages.front()), last = std::move(pages.back());
        pages.pop_back();
        pages.erase(pages.begin());
        if (!sideImpose(std::move(first), std::move(last), side == 1)) {
            return false;
        }
    }
    return true;
}

// From the outermost sheet inwards: of eight pages, 8 1, 2 7, 6 3, 4 5.
bool xpsLayoutBooklet::signatureImpose(std::span<std::unique_ptr<xpsPage>> pages) {
    // Needs a multiple of four pages, so that it ends with a back. Side 1 of eight pages takes
    // indexes 1 and 6, which are pages 2 and 7.
    for (size_t side = 0; side < pages.size() / 2; ++side) {
        if (!sideImpose(std::move(pages[side]), std::move(pages[pages.size() - 1 - side]), side % 2 == 1)) {
            return false;
        }
    }
    return true;
}

// A front has the later page on its left. A Japanese booklet opens the other way.
bool xpsLayoutBooklet::sideImpose(std::unique_ptr<xpsPage> earlier, std::unique_ptr<xpsPage> later, bool isBack) {
    // The page pushed first gets the first cell, and that is `later` after this. A front swaps
    // only in a Japanese booklet, a back only in the others.
    if (isBack != (binding_.kind() == ptBindingKind::JapaneseBooklet)) {
        std::swap(earlier, later);
    }
    // The base class is named because this class's own pagePush would only collect the pages
    // again. The second push fills the grid and emits the side.
    return xpsLayoutNUp::pagePush(std::move(later)) && xpsLayoutNUp::pagePush(std::move(earlier));
}
