/*
 * Works out which part of a sheet content may use, and wraps the contents of pages in transforms
 * that bring them there. xpsSheetArea is the common base: it takes the margins and allows for
 * turned sides, mirror images and the binding gutter. Scaling and posters fit content into its
 * result, and the binding shift then moves it out of the gutter. The poster and binding stages
 * remember something about the page before, so pages must come in printing order, with a flush to
 * start afresh.
 */
#include "pipeline/layout/xpsLayoutPlacement.h"

#include "pipeline/layout/xpsLayoutTickets.h"
#include "printticket/features/ptLayoutFeatures.h"
#include "printticket/features/ptPageFeatures.h"
#include "xaml/xamlFixedPage.h"

namespace {

constexpr float kUnitsPerInch = 96;

cmnRectF_t scaled(const cmnRectF_t& r, cmnPoint_t by) {
    return {r.left * by.x, r.top * by.y, r.right * by.x, r.bottom * by.y};
}

cmnRectF_t rectOf(cmnPoint_t size) { return {0, 0, size.x, size.y}; }

// Each edge to the nearest device pixel.
cmnRectF_t snapped(const cmnRectF_t& rect, cmnPoint_t dpi) {
    // Empty stays empty, so that callers can still test for it after snapping.
    if (rect.isEmpty()) {
        return cmnRectF_t::empty();
    }
    // At 600 dpi an edge at 10.1 is at pixel 63.125; it goes to 63, which is 10.08.
    const cmnRect_t pixels = scaled(rect, {dpi.x / kUnitsPerInch, dpi.y / kUnitsPerInch}).toRectRound();
    return scaled(cmnRectF_t::from(pixels), {kUnitsPerInch / dpi.x, kUnitsPerInch / dpi.y});
}

// The part of the page that is to fill the target.
cmnRectF_t sourceBox(const xpsPage& page, ptScalingKind kind, const cmnRectF_t& target, cmnPoint_t dpi) {
    // The null ticket asks for the measures of the page without those of the ticket, to which the
    // target belongs. Kinds without a box of their own take the target as source, which makes
    // their fit 1.
    switch (kind) {
        case ptScalingKind::FitBleedToImageable: return snapped(page.root().bleedBox(), dpi);
        case ptScalingKind::FitContentToImageable: return snapped(page.root().contentBox(), dpi);
        case ptScalingKind::FitImageableToImageable: return snapped(page.imageableArea(nullptr, true), dpi);
        case ptScalingKind::FitMediaToImageable:
        case ptScalingKind::FitMediaToMedia: return rectOf(page.pageSize(nullptr, true));
        default: return target;
    }
}

// From the target's top left corner to that of content of this size.
cmnPoint_t alignmentShift(ptScalingAlignment alignment, const cmnRectF_t& target, cmnPoint_t content) {
    using enum ptScalingAlignment;
    // What content leaves free: 600 in a target of 800 leaves 200, so it moves by 100 to the
    // centre and by 200 to the right. The room is negative if a custom scale makes the content
    // larger; centred, it then overhangs on both sides.
    const cmnPoint_t room{target.width() - content.x, target.height() - content.y};
    const float outerRoom = float(target.heightOuter()) - content.y;
    switch (alignment) {
        case BottomCenter: return {room.x / 2, room.y};
        case BottomLeft: return {0, outerRoom};
        case BottomRight: return room;
        case Center: return room * 0.5f;
        case LeftCenter: return {0, outerRoom / 2};
        case RightCenter: return {room.x, room.y / 2};
        case TopCenter: return {room.x / 2, 0};
        case TopRight: return {room.x, 0};
        case TopLeft: break;
    }
    return {};
}

// Whether the bound edge is on the other side of a back. It is not when the sheet is turned over along a line that
// crosses that edge.
bool changesSides(const ptBinding& binding, const ptTicket& ticket, cfgOrientation orientation) {
    // Any kind but left and right counts as a binding at a horizontal edge.
    const bool upright = binding.kind() == ptBindingKind::BindLeft || binding.kind() == ptBindingKind::BindRight;
    // Turning about the long edge is about an upright line in portrait, and about a level one in
    // landscape. So a left binding changes sides on a portrait long-edge back, but stays on a
    // landscape one.
    const bool aboutUpright = (ticket.getDuplex() == ptDuplexKind::TwoSidedLongEdge) != cfgIsLandscape(orientation);
    return upright == aboutUpright;
}

// Whether a side may come to lie upside down on the sheet, whose margins stay where they are. Which backs do depends on
// the feed, and that the output module chooses only when the sheet begins. The fold of a booklet has to be in the
// middle either way.
bool mayLieTurned(const ptTicket* ticket, cfgOrientation orientation) {
    return ticket &&
           (ticket->isDuplex() || ticket->isDocumentBooklet() || ticket->isPageRotate180() ||
            orientation == cfgOrientation::ReversePortrait || orientation == cfgOrientation::ReverseLandscape);
}

// Sheets along each side; 0 for a count that is no poster.
int32_t posterSide(const ptTicket* ticket) {
    // Nine sheets give 3. No ticket, no poster, or a count such as 6 gives 0.
    const ptPagePoster* poster = ticket ? ticket->getPagePoster() : nullptr;
    for (const int32_t side : {2, 3, 4, 5}) {
        if (poster && poster->sheetsPerPage() == side * side) {
            return side;
        }
    }
    return 0;
}

}  // namespace

cmnRectF_t xpsSheetArea(const cfgBase& settings, const ptTicket* ticket, cmnPoint_t size, cfgOrientation orientation,
                        bool obeysBorderless) {
    const bool borderless = obeysBorderless && ticket && ticket->isPageBorderless();
    const cmnRectF_t area = settings.paperMargins(size, orientation, true, borderless);
    // The size has its smaller side first, so landscape swaps the two.
    const cmnPoint_t sheet = cfgIsLandscape(orientation) ? cmnPoint_t{size.y, size.x} : size;
    // A half turn swaps both pairs of edges, a mirror one.
    const cmnRectF_t turned = area.intersected(cfgHalfTurnArea(area, sheet));
    // Intersecting with the turned area applies the larger of two opposite margins to both: 10 and
    // 30 become 30 and 30.
    const bool mayTurn = mayLieTurned(ticket, orientation);
    const ptMirror mirror = ticket ? ticket->getPageMirrorImage() : ptMirror::None;
    // A mirror image by width swaps left and right only, so the other axis keeps its own margins
    // unless the side may also lie turned.
    const cmnRectF_t& across = mayTurn || mirror == ptMirror::Width ? turned : area;
    const cmnRectF_t& along = mayTurn || mirror == ptMirror::Height ? turned : area;
    const cmnRectF_t safe{across.left, along.top, across.right, along.bottom};
    const ptBinding* binding = ticket ? ticket->getBinding() : nullptr;
    if (!binding) {
        return safe;
    }
    const cmnRectF_t free = binding->applyGutter(settings, size, orientation, false, true, borderless);
    // Only the extent of the gutter counts here, not the edge it is at: the content starts at the
    // margin, and the binding shift moves it later.
    const cmnPoint_t gutter{area.width() - free.width(), area.height() - free.height()};
    // A mirror image starts from the other edge.
    const bool mirrors = settings.featureMirrorImage();
    const cmnPoint_t start{mirrors && mirror == ptMirror::Width ? gutter.x : 0,
                           mirrors && mirror == ptMirror::Height ? gutter.y : 0};
    // With a safe area from 10 to 790 and a gutter of 40, content gets 10 to 750. If it will be
    // mirrored by width it gets 50 to 790, which on a sheet 800 wide comes to lie at 10 to 750.
    return {safe.left + start.x, safe.top + start.y, safe.right - gutter.x + start.x, safe.bottom - gutter.y + start.y};
}

cmnRectF_t xpsPageArea(const xpsPage& page, const ptTicket* ticket, bool obeysBorderless) {
    const cfgBase& settings = page.package().settings();
    const cmnPoint_t size = page.pageSize(ticket);
    const cfgOrientation orientation = page.orientation(ticket);
    const ptNUp* nUp = ticket && settings.featureNUp() ? ticket->getNUp() : nullptr;
    // For these pages gridSetup takes gutter and turning into account for the whole sheet. Taking
    // them off here as well would count them twice.
    if ((nUp && nUp->pagesPerSheet() > 1) || (ticket && settings.featureBooklet() && ticket->isDocumentBooklet())) {
        return settings.paperMargins(size, orientation, true, obeysBorderless && ticket->isPageBorderless());
    }
    return xpsSheetArea(settings, ticket, size, orientation, obeysBorderless);
}

bool xpsLayoutScale::pagePush(std::unique_ptr<xpsPage> page) {
    // A blank page is treated as one without a ticket, and passes unchanged.
    const ptTicket* ticket = page->isBlank() ? nullptr : effectiveTicket(*page);
    if (ticket && ticket->getPageScaling() && ticket->getPageScaling()->kind() != ptScalingKind::None) {
        scale(*page, *ticket);
    }
    return passOn(std::move(page));
}

void xpsLayoutScale::scale(xpsPage& page, const ptTicket& ticket) const {
    const ptPageScaling& scaling = *ticket.getPageScaling();
    const ptScalingKind kind = scaling.kind();
    const ptResolution_t stated = ticket.getPageResolution().value_or(ptResolution_t{});
    // Both values must be above 0, as they become divisors. Otherwise 96 dpi stands in, and
    // snapping goes to whole units.
    const bool hasResolution = stated.x > 0 && stated.y > 0;
    const cmnPoint_t dpi =
        hasResolution ? cmnPoint_t{float(stated.x), float(stated.y)} : cmnPoint_t{kUnitsPerInch, kUnitsPerInch};
    const cmnPoint_t sheet = page.pageSize(&ticket, true);

    cmnRectF_t target = rectOf(sheet);
    // Fitting media to media uses the whole sheet, margins included.
    if (kind != ptScalingKind::FitMediaToMedia) {
        // The target gives up one device pixel at each edge, 0.16 units at 600 dpi. Without a
        // stated resolution it gives up nothing.
        const float inset = hasResolution ? kUnitsPerInch / dpi.x : 0;
        const cmnRectF_t area = snapped(xpsPageArea(page, &ticket), dpi);
        target = {area.left + inset, area.top + inset, area.right - inset, area.bottom - inset};
    }
    const cmnRectF_t source = sourceBox(page, kind, target, dpi);
    // An empty box has no usable ratio, and would lead to a division by zero. The page then keeps
    // its contents and its size.
    if (target.isEmpty() || source.isEmpty()) {
        return;
    }

    // The smaller ratio keeps the whole source inside: 400 by 800 in a target of 800 by 800 gives
    // 1, not 2.
    const float fit = std::min(target.width() / source.width(), target.height() / source.height());
    const bool custom = kind == ptScalingKind::Custom || kind == ptScalingKind::CustomSquare;
    // Custom scales are percentages, and may differ between the axes: 150 gives 1.5.
    const cmnPoint_t factor =
        custom ? cmnPoint_t{float(scaling.scale().x), float(scaling.scale().y)} * 0.01f : cmnPoint_t{fit, fit};
    const cmnPoint_t offset{ptMicronsToUnits(float(scaling.offset().x)), ptMicronsToUnits(float(scaling.offset().y))};
    // Scaling is about the page's origin, so the scaled corner of the source is taken off before
    // the target's is added. With a source at 20, a factor of 2 and a target at 10 the shift is
    // -30, and the corner lands at 40 - 30 = 10.
    const cmnPoint_t shift =
        offset - cmnPoint_t{source.left * factor.x, source.top * factor.y} +
        alignmentShift(scaling.alignment(), target, {source.width() * factor.x, source.height() * factor.y}) +
        cmnPoint_t{target.left, target.top};
    page.contentsWrap({factor.x, 0, 0, factor.y, shift.x, shift.y});
    // The contents are now laid out for the ticket's sheet, so the page takes its size.
    page.root().setSize(sheet.x, sheet.y);
}

bool xpsLayoutPoster::pagePush(std::unique_ptr<xpsPage> page) {
    const ptTicket* ticket = page->isBlank() ? nullptr : effectiveTicket(*page);
    const int32_t side = posterSide(ticket);
    // A poster's sheets are put up side by side: no page belongs on their backs. A blank side that follows one either
    // is its back or starts a new sheet itself.
    const bool afterPoster = std::exchange(afterPoster_, side != 0);
    // Both the poster and the page after it are forced to a front. The duplex stage then pairs
    // neither with the page before it, and gives the front it holds a blank back.
    if (xpsIsDuplex(context()) && !page->isBlank() && (afterPoster || side != 0)) {
        page->ticketSet(context().package.ticketDerive(page->ticket(), "front: ForceFrontSide",
                                                       [](ptTicket& forced) { forced.setPageForceFrontSide(true); }));
    }
    if (side == 0) {
        return passOn(std::move(page));
    }
    // The page may have another size than the sheet its ticket asks for; the tiles are sheets.
    const cmnPoint_t sheet = page->pageSize(ticket, true);
    page->root().setSize(sheet.x, sheet.y);
    const cmnRectF_t area = page->imageableArea(ticket, true);
    const cmnRectF_t target = xpsSheetArea(settings(), ticket, page->pageSize(ticket), page->orientation(ticket));
    // Where a gutter or turned margins leave less room, each sheet shows its share smaller, and may overlap the next.
    const float fit = area.isEmpty() || target.isEmpty()
                          ? 1
                          : std::min(target.width() / area.width(), target.height() / area.height());
    // Each tile shows a share of 1 / side per axis: 3 sheets a side enlarge by 3, or by 2.7 if the
    // fit is 0.9.
    const float factor = float(side) * fit;

    for (int32_t index = 0; index < side * side; ++index) {
        // The last tile takes the page itself, which saves a copy. Nothing may use the page after
        // that.
        std::unique_ptr<xpsPage> tile = index + 1 < side * side ? page->copy() : std::move(page);
        // For side 2, fit 1 and an area 780 wide at 10, the second column shifts by 10 - 20 - 780
        // = -790. The middle of the area, at 400, then lands at 800 - 790 = 10, where the target
        // begins.
        tile->contentsWrap({factor, 0, 0, factor,
                            target.left - area.left * factor - float(index % side) * float(area.widthOuter()) * fit,
                            target.top - area.top * factor - float(index / side) * float(area.heightOuter()) * fit},
                           area);
        if (!passOn(std::move(tile))) {
            return false;
        }
    }
    return true;
}

bool xpsLayoutPoster::flush() {
    // The first page after a flush has no poster before it, and must not be forced to a front.
    afterPoster_ = false;
    return xpsLayout::flush();
}

bool xpsLayoutMirror::pagePush(std::unique_ptr<xpsPage> page) {
    const ptTicket* ticket = page->isBlank() ? nullptr : effectiveTicket(*page);
    if (ticket && ticket->getPageMirrorImage() != ptMirror::None) {
        const cmnPoint_t size = page->pageSize(ticket, true);
        // Flipping about the origin alone would put the contents off the sheet. The shift by its
        // size brings them back: on a width of 800, 50 goes to 750.
        page->contentsWrap(ticket->getPageMirrorImage() == ptMirror::Width ? cmnMatrix_t(-1, 0, 0, 1, size.x, 0)
                                                                           : cmnMatrix_t(1, 0, 0, -1, 0, size.y));
    }
    return passOn(std::move(page));
}

bool xpsLayoutBindingShift::pagePush(std::unique_ptr<xpsPage> page) {
    const ptTicket& ticket = *effectiveTicket(*page);
    // A back needs a front before it, a duplex ticket and no forced front side. Blank pages are
    // counted too, or the pages after them would be taken for the wrong side.
    const bool back = atBack_ && ticket.isDuplex() && !ticket.isPageForceFrontSide();
    atBack_ = !back;
    if (!page->isBlank()) {
        const ptBinding& binding = *context().ticket->getBinding();
        const cfgOrientation orientation = page->orientation(&ticket);
        const cmnRectF_t area = page->imageableArea(&ticket, true);
        // The gutter goes to the opposite edge on a back that is turned over along the bound edge.
        const cmnRectF_t free =
            binding.applyGutter(settings(), page->pageSize(&ticket), orientation,
                                back && changesSides(binding, ticket, orientation), true, ticket.isPageBorderless());
        // Nothing may enter the gutter. What the margins take off at the other edges depends on how the side will lie.
        const cmnPoint_t whole = page->pageSize(&ticket, true);
        // With a left margin of 10 and a gutter of 40, free begins at 50: the content moves by 40,
        // and the cut at its old margin lands at 50. A gutter at the right or bottom moves
        // nothing, and the cut is at the edge of the free area.
        page->contentsWrap({1, 0, 0, 1, free.left - area.left, free.top - area.top},
                           cmnRectF_t{free.left > area.left ? area.left : 0, free.top > area.top ? area.top : 0,
                                      free.right < area.right ? free.right : whole.x,
                                      free.bottom < area.bottom ? free.bottom : whole.y});
    }
    return passOn(std::move(page));
}

bool xpsLayoutBindingShift::flush() {
    // The next page begins a new sheet, so it is a front.
    atBack_ = false;
    return xpsLayout::flush();
}
