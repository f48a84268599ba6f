#pragma once

#include <span>
#include <vector>

#include "kernels/pixSurface.h"
#include "xaml/xamlParent.h"

// An opacity group, made by the transparency pass as a child of the page. It holds transparent objects (its members)
// with copies of the opaque content that they lie over, draws all of that on white paper of its own, and stencils the
// result onto the band wherever a member is the topmost paint. So a band is never read back for blending.
//
// The members are nodes of the group's own subtree. One that is deleted leaves the group by itself.
class xamlAnchor final : public xamlParent {
public:
    explicit xamlAnchor(std::span<xamlVisual* const> members);
    xamlAnchor(const xamlAnchor& other);
    ~xamlAnchor() override;

    void addMembers(std::span<xamlVisual* const> members);
    void removeMember(xamlVisual& member);
    // In no particular order.
    std::span<xamlVisual* const> members() const { return members_; }
    cmnRectF_t membersBox() const;

    std::unique_ptr<xamlNode> clone() const override { return std::make_unique<xamlAnchor>(*this); }
    cmnRectF_t bounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip) override;
    cmnRectF_t clipBox(const cmnRectF_t& rect) override;
    void cull(const cmnRectF_t&) override {}
    void gatherExtent(const cmnRect_t& band, cmnRect_t* extent, xamlRenderFlags* flags) override;
    void draw(const cmnRect_t& area, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target) override;
    // The group has no element: its content is written in line, between two comments.
    void write(xamlStWrite& state) override;

private:
    void drawMembers(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage, gphBitmap& paper,
                     pixPoint_t paperOrigin);

    std::vector<xamlVisual*> members_;
    size_t membersGone_ = 0;  // since drawing last worked out the box
};
