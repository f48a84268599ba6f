/*
 * Draws a group of nodes apart from the band: the children go onto a private sheet while a mask
 * notes where members leave paint, and the mask then selects the pixels that reach the target. The
 * group keeps a flat list of its members, and each member holds a pointer to the group and its own
 * index in that list, so both sides must change together. The box follows the members rather than
 * all the children. While the children draw, the shared drawing state is switched to the sheet and
 * then put back.
 */
#include "xaml/xamlAnchor.h"

#include <xpsfilter/vnoConstants.h>

#include "common/cmnException.h"
#include "common/cmnOwnership.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/xamlIterator.h"
#include "xaml/xamlStDraw.h"

namespace {

// Sets how many members may go before draw() works out the box again. With 100 left, 6 gone give
// 96 and the old box stays, while 7 give 112 and it is redone. With fewer than 16 left, a single
// loss is enough.
constexpr size_t kLargeGroup = 16;

// Makes an empty bitmap a sheet of white paper over `area`. Paper stays opaque, and the 24-bit kernels can do without
// an alpha plane that says so.
void layOutPaper(gphBitmapManaged& paper, const cmnRect_t& area) {
    if (paper.format().planes[0].bits() == 24) {
        paper.plane(paper.format().alphaPlane()).flags.set(gphPlaneFlag::NoStorage);
    }
    paper.resize(uint32_t(area.width()), uint32_t(area.height()));
    paper.setOrigin({area.left, area.top});
    paper.pin();
    paper.clear(true);
}

}  // namespace

xamlAnchor::xamlAnchor(std::span<xamlVisual* const> members) : xamlParent(xamlNodeType::Anchor) {
    // Starts empty so that growBox() in addMembers() ends with the union of the members' boxes.
    box_ = cmnRectF_t::empty();
    addMembers(members);
}

// The base copies the children, but the member list points into the other tree. Walking both
// subtrees in step finds the counterpart of each member by its position, which needs the copy to
// have the same shape and order.
xamlAnchor::xamlAnchor(const xamlAnchor& other) : xamlParent(other) {
    std::vector<xamlVisual*> members;
    iterator theirs(const_cast<xamlAnchor&>(other));
    for (iterator ours(*this); ours.current(); ours.next(), theirs.next()) {
        if (theirs.current()->isAnchored()) {
            members.push_back(ours.current());
        }
    }
    addMembers(members);
}

// Runs before the base class is destroyed, so members that die with the subtree no longer point to
// a group whose list is gone.
xamlAnchor::~xamlAnchor() {
    for (xamlVisual* member : members_) {
        member->anchor_ = nullptr;
    }
}

void xamlAnchor::addMembers(std::span<xamlVisual* const> members) {
    members_.reserve(members_.size() + members.size());
    for (xamlVisual* member : members) {
        member->anchor_ = this;
        member->memberIndex_ = uint32_t(members_.size());
        members_.push_back(member);
        growBox(member->box());
    }
}

// Fills the gap with the last member, which takes the same time for any size. Removing B from A,
// B, C, D leaves A, D, C, with D given index 1. If the member is itself the last, the two
// assignments change nothing. The box is left too large for now, and membersGone_ lets draw()
// decide when to shrink it.
void xamlAnchor::removeMember(xamlVisual& member) {
    if (member.anchor_ != this) {
        return;
    }
    members_.back()->memberIndex_ = member.memberIndex_;
    members_[member.memberIndex_] = members_.back();
    members_.pop_back();
    member.anchor_ = nullptr;
    ++membersGone_;
}

cmnRectF_t xamlAnchor::membersBox() const {
    cmnRectF_t all = cmnRectF_t::empty();
    for (const xamlVisual* member : members_) {
        all = all.united(member->box());
    }
    return all;
}

cmnRectF_t xamlAnchor::bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) {
    // Called to bring the children's own boxes up to date, which membersBox() then reads; its
    // result is not needed.
    childBounds(matrix, clip);
    return box_ = membersBox().intersected(clip);
}

cmnRectF_t xamlAnchor::clipBox(const cmnRectF_t& rect) {
    xamlParent::clipBox(rect);
    return box_ = membersBox();
}

void xamlAnchor::gatherExtent(const cmnRect_t& band, cmnRect_t* extent, xamlRenderFlags* flags) {
    // Without members nothing would reach the band, since the other content shows only beneath
    // their paint.
    if (members_.empty()) {
        return;
    }
    if (extent) {
        *extent = extent->united(anchoredExtent(band));
    }
    if (flags) {
        *flags |= renderFlags(false);
    }
}

void xamlAnchor::draw(const cmnRect_t& bandArea, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) {
    const cmnRect_t area = box_.toRectSat().intersected(bandArea);
    if (area.isEmpty() || anchoredExtent(area).isEmpty()) {
        return;
    }
    cmnSpend(cmnPrice::Clear, area);
    const xamlStDraw::Layer layer(state, area);
    gphBitmapFeral painted(state.formats().mask, target.alignedMaskRect(area));
    painted.clear(false);
    gphBitmapManaged paper(state.formats().blendAlphaTag, 0, 0, state, kGphPriorityScratch);
    layOutPaper(paper, area);

    gphHints hints = xamlContentHints(renderFlags(false));
    drawMembers(area, state, painted, paper, state.textureOrigin(target, area.left, area.top));
    // The box shrinks as members are left behind. For a large group it is not worth finding out in every band.
    if (membersGone_ * kLargeGroup > members_.size()) {
        box_ = membersBox();
        membersGone_ = 0;
    }
    // No member left paint in this area, so the sheet is dropped before a texture is made of it.
    if (!painted.isMarked()) {
        return;
    }

    cmnSpend(xamlPriceIn(paper, cmnPrice::Copy), area);
    const gphTextureRef texture = state.colorMgr().textureImage(paper, target.format(), hints);
    if (!texture) {
        throw cmnException("xamlAnchor::draw", "Failed to create anchor texture");
    }
    // Copies just the marked pixels. Opaque content on the sheet that no member covers stays out
    // of the band.
    target.stencil(painted, *texture, area);
    state.recordCoverage(*this, coverage, painted, area);
}

void xamlAnchor::drawMembers(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage, gphBitmap& paper,
                             pixPoint_t paperOrigin) {
    // Puts the state back even if a child throws. inGroup returns to false rather than to a saved
    // value, as the group is a child of the page and has no member around it.
    const cmnScopeExit restore([&state, origin = state.bandOrigin] {
        state.bandOrigin = origin;
        state.inGroup = false;
    });
    state.bandOrigin = paperOrigin;
    state.inGroup = true;
    drawChildren(area, state, &coverage, paper);
}

void xamlAnchor::write(xamlStWrite& state) {
    state.comment(u"Opacity Anchor Begin");
    writeChildren(state);
    state.comment(u"Opacity Anchor End");
}
