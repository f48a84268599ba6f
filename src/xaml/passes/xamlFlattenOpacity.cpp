// The transparency pass. It sees the page as a list of objects in painting order: Paths, Glyphs and blended Canvases,
// under any number of Canvases that only clip. Going backwards, each transparent object that is still loose founds a
// group with all the transparent ones that are linked to it by overlap. The group takes the founder's place in the
// painting order, and gets whatever opaque content lies under its members.
#include <algorithm>

#include "xaml/brush/xamlBrush.h"
#include "xaml/passes/xamlBoxTree.h"
#include "xaml/passes/xamlPagePasses.h"
#include "xaml/path/xamlGeometry.h"
#include "xaml/xamlAnchor.h"
#include "xaml/xamlCanvas.h"
#include "xaml/xamlIterator.h"

namespace {

// Many small groups over much backdrop copy it over and over. Beyond this much copying, in the units of weightOf(), the
// transparent objects that are left go into one group. That is slower to draw, but gives the same pixels.
constexpr uint64_t kCopyAllowance = 1'000'000;
constexpr uint64_t kVisualWeight = 32;

// Roughly the memory of a node, in points.
uint64_t weightOf(xamlVisual& node, bool withChildren = true) {
    uint64_t weight = kVisualWeight;
    for (const xamlRole role : {xamlRole::Data, xamlRole::Clip}) {
        if (const xamlSlot* geometry = node.slot(role); geometry && *geometry) {
            weight += static_cast<const xamlGeometry*>(geometry->node())->data().points.size();
        }
    }
    node.forEachBrush([&](xamlRef<xamlBrush>& brush) {
        if (xamlRef<xamlVisual>* visual = brush->visualSlot(); visual && *visual) {
            weight += weightOf(**visual);
        }
    });
    for (xamlVisual* child = node.firstChild(); child && withChildren; child = child->nextSibling()) {
        weight += weightOf(*child);
    }
    return weight;
}

bool onlyClips(const xamlVisual& node) { return node.type() == xamlNodeType::Canvas && !node.isBlended(); }

bool isTransparent(xamlVisual& node) { return node.renderFlags(false).has(xamlRender::Transparency); }

bool hasImageFill(xamlVisual& node) {
    const xamlNode* fill = node.type() == xamlNodeType::Path ? node.slot(xamlRole::Fill)->node() : nullptr;
    return fill && fill->type() == xamlNodeType::ImageBrush;
}

void listObjects(const xamlVisual& parent, std::vector<xamlVisual*>& objects) {
    for (xamlVisual* child = parent.firstChild(); child; child = child->nextSibling()) {
        if (onlyClips(*child)) {
            listObjects(*child, objects);
        } else {
            objects.push_back(child);
        }
    }
}

std::vector<cmnRectF_t> boxesOf(std::span<xamlVisual* const> nodes) {
    std::vector<cmnRectF_t> boxes(nodes.size());
    std::transform(nodes.begin(), nodes.end(), boxes.begin(), [](const xamlVisual* node) { return node->box(); });
    return boxes;
}

class TransparencyPass {
public:
    TransparencyPass(xamlFixedPage& page, std::vector<xamlVisual*> objects, bool collectInsets)
        : page_(page),
          objects_(std::move(objects)),
          opaque_(boxesOf(objects_)),
          transparent_(opaque_),
          collectInsets_(collectInsets) {
        for (uint32_t object = 0; object < objects_.size(); ++object) {
            (isTransparent(*objects_[object]) ? transparent_ : opaque_).put(object);
        }
    }

    void run() {
        for (auto object = uint32_t(objects_.size()); object-- > 0;) {
            if (transparent_.has(object)) {
                foundGroup(object);
            } else if (opaque_.has(object)) {
                opaque_.take(object);
            }
        }
    }

private:
    // A Canvas of the page, and its likeness in the group being filled.
    struct Mirror {
        const xamlParent* original;
        xamlParent* likeness;
    };

    void foundGroup(uint32_t founder) {
        std::vector<uint32_t> content = takeLinked(founder);
        std::vector<xamlVisual*> members;
        for (const uint32_t member : content) {
            members.push_back(objects_[member]);
        }
        for (const xamlVisual* member : members) {
            opaque_.takeOverlapping(member->box(), content);
        }
        std::sort(content.begin(), content.end());

        xamlVisual& top = splitAfter(*objects_[founder]);
        fillGroup(page_.insertAfter(top, std::make_unique<xamlAnchor>(members)), content);
    }

    std::vector<uint32_t> takeLinked(uint32_t founder) {
        transparent_.take(founder);
        std::vector<uint32_t> linked{founder};
        if (copied_ > kCopyAllowance) {
            transparent_.takeOverlapping(kXamlWholePlane, linked);
        }
        for (size_t next = 0; next < linked.size(); ++next) {
            transparent_.takeOverlapping(objects_[linked[next]]->box(), linked);
        }
        return linked;
    }

    std::unique_ptr<xamlCanvas> likenessOf(xamlParent& canvas) {
        copied_ += weightOf(canvas, false);
        return static_cast<const xamlCanvas&>(canvas).cloneEmpty();
    }

    // Moves all that is painted after `node` out of its top-level ancestor, and answers that ancestor.
    xamlVisual& splitAfter(xamlVisual& node) {
        std::unique_ptr<xamlCanvas> rest;
        xamlVisual* step = &node;
        for (; step->parent() != &page_; step = step->parent()) {
            if (!rest && !step->nextSibling()) {
                continue;
            }
            std::unique_ptr<xamlCanvas> outer = likenessOf(*step->parent());
            if (rest) {
                outer->append(std::move(rest));
            }
            while (xamlVisual* later = step->nextSibling()) {
                outer->append(later->unlink());
            }
            rest = std::move(outer);
        }
        if (rest) {
            page_.insertAfter(*step, std::move(rest));
        }
        return *step;
    }

    // Members and insets are moved into the group; other backdrop is copied, and stays available to earlier groups.
    void fillGroup(xamlAnchor& group, std::span<const uint32_t> content) {
        xamlBoxTree members(boxesOf(group.members()));
        for (uint32_t member = 0; member < group.members().size(); ++member) {
            members.put(member);
        }
        std::vector<xamlVisual*> insets;
        mirrors_.assign(1, {&page_, &group});
        for (const uint32_t object : content) {
            xamlVisual& node = *objects_[object];
            xamlParent& place = mirrorOf(*node.parent());
            if (node.isAnchored()) {
                place.append(node.unlink());
            } else if ((collectInsets_ || hasImageFill(node)) && members.anyContains(node.box())) {
                insets.push_back(&place.append(node.unlink()));
            } else {
                copied_ += weightOf(node);
                place.append(xamlClone(node));
                opaque_.put(object);
            }
        }
        group.addMembers(insets);
    }

    // Objects come in painting order, so a Canvas that has been left is never met again.
    xamlParent& mirrorOf(xamlParent& original) {
        const auto known = std::find_if(mirrors_.rbegin(), mirrors_.rend(),
                                        [&](const Mirror& mirror) { return mirror.original == &original; });
        if (known != mirrors_.rend()) {
            mirrors_.erase(known.base(), mirrors_.end());
        } else {
            xamlParent& outer = mirrorOf(*original.parent());
            mirrors_.push_back({&original, &outer.append(likenessOf(original))});
        }
        return *mirrors_.back().likeness;
    }

    xamlFixedPage& page_;
    std::vector<xamlVisual*> objects_;
    xamlBoxTree opaque_;       // the objects that are painted before the place the pass has reached,
    xamlBoxTree transparent_;  // and are in no group yet
    bool collectInsets_;
    std::vector<Mirror> mirrors_;  // from the page down
    uint64_t copied_ = 0;
};

void deleteEmptyCanvases(xamlFixedPage& page) {
    for (xamlNode::iterator position(page); position.current() != &page;) {
        xamlVisual& node = *position.current();
        position.next();
        if (onlyClips(node) && !node.firstChild()) {
            node.unlink();
        }
    }
}

}  // namespace

void xamlFlattenOpacity(xamlFixedPage& page, bool collectInsets) {
    std::vector<xamlVisual*> objects;
    listObjects(page, objects);
    TransparencyPass(page, std::move(objects), collectInsets).run();
    deleteEmptyCanvases(page);
    page.clipBox(page.box());
    page.renderFlags(true);
}
