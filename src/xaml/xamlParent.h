#pragma once

#include "xaml/xamlVisual.h"

class xamlBandIndex;

// A visual that owns a list of others, in painting order: the page, a Canvas or an opacity group.
class xamlParent : public xamlVisual {
public:
    ~xamlParent() override;

    // Each of these gives back the child, now owned by this node.
    template <class T>
    T& append(std::unique_ptr<T> child) {
        return static_cast<T&>(link(std::move(child), last_, nullptr));
    }
    template <class T>
    T& insertFirst(std::unique_ptr<T> child) {
        return static_cast<T&>(link(std::move(child), nullptr, first_));
    }
    template <class T>
    T& insertAfter(xamlVisual& existing, std::unique_ptr<T> child) {
        return static_cast<T&>(link(std::move(child), &existing, existing.next_));
    }
    template <class T>
    T& insertBefore(xamlVisual& existing, std::unique_ptr<T> child) {
        return static_cast<T&>(link(std::move(child), existing.prev_, &existing));
    }
    xamlVisualPtr removeChild(xamlVisual& child);
    // Moves all children of `other` to the end of this node's.
    void adoptChildren(xamlParent& other);

    xamlResourceDictionary* resources() const;
    void setResources(xamlRef<xamlResourceDictionary> dictionary) { resources_ = std::move(dictionary); }
    xamlRef<xamlResourceDictionary> takeResources() { return std::move(resources_); }

    xamlSlot* slot(xamlRole role) override;
    void applyTransform(const cmnMatrix_t& matrix) override;
    void markOverlay() override;
    cmnRectF_t clipBox(const cmnRectF_t& rect) override;
    void cull(const cmnRectF_t& rect) override;
    void gatherExtent(const cmnRect_t& band, cmnRect_t* extent, xamlRenderFlags* flags) override;

protected:
    struct WithoutChildren {};

    explicit xamlParent(xamlNodeType type);
    xamlParent(xamlNodeType type, xamlVisualAttrs_t& attrs);
    xamlParent(const xamlParent& other);
    xamlParent(const xamlParent& other, WithoutChildren);

    xamlRenderFlags contentFlags(bool recompute) override;
    void forEachChild(const std::function<void(xamlNode&)>& visit) override;

    // The united bounds of the children; those with none are deleted.
    cmnRectF_t childBounds(const cmnMatrix_t& matrix, const cmnRectF_t& clip);
    // Draws the children that meet `area`. Outside brushes, those that no later band can reach are deleted.
    void drawChildren(const cmnRect_t& area, xamlStDraw& state, gphBitmap* coverage, gphBitmap& target);
    // The pixels of `band` under the boxes of the members of an opacity group that stand below this node.
    cmnRect_t anchoredExtent(const cmnRect_t& band);
    void writeChildren(xamlStWrite& state);

private:
    friend class xamlVisual;

    xamlVisual& link(xamlVisualPtr child, xamlVisual* prev, xamlVisual* next);
    xamlVisualPtr cut(xamlVisual& child);
    xamlBandIndex* bandIndex();
    template <class Visit>
    void forChildrenNear(const cmnRect_t& band, Visit&& visit);

    xamlVisual* first_ = nullptr;
    xamlVisual* last_ = nullptr;
    size_t childCount_ = 0;
    xamlRef<xamlResourceDictionary> resources_;
    std::unique_ptr<xamlBandIndex> bandIndex_;  // built by the first band, dropped by any change to the children
};
