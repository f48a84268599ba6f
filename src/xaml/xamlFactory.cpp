/*
 * Turns markup or plain values into nodes. The two parse functions run xamlParser over a part and
 * cast its result to the type that the chosen mode calls for; the rest build from their arguments.
 * Matrix pointers go through newTransform(), so that canvases and brushes made here agree on when
 * there is no transform at all.
 */
#include "xaml/xamlFactory.h"

#include "xaml/markup/xamlParser.h"
#include "xaml/path/xamlGeometry.h"

std::unique_ptr<xamlFixedPage> xamlFactory::parseFixedPage(xmlReader& reader, opcPart& part, bool headerOnly,
                                                           uint64_t* bytes) {
    using enum xamlParser::Mode;
    return xamlCast<xamlFixedPage>(xamlParser::Run(reader, part, headerOnly ? PageHeader : Page, bytes));
}

std::unique_ptr<xamlResourceDictionary> xamlFactory::parseResourceDictionary(xmlReader& reader, opcPart& part,
                                                                             uint64_t* bytes) {
    return xamlCast<xamlResourceDictionary>(xamlParser::Run(reader, part, xamlParser::Mode::Dictionary, bytes));
}

xamlRef<xamlMatrix> xamlFactory::newTransform(const cmnMatrix_t* matrix) {
    // Null stands for the identity, which lets xamlNode::transformUnder() hand on the outer matrix
    // without a multiplication.
    return matrix && !matrix->identity ? newMatrix(*matrix) : nullptr;
}

std::unique_ptr<xamlAnchor> xamlFactory::newAnchor(std::span<xamlVisual* const> members) {
    return std::make_unique<xamlAnchor>(members);
}

std::unique_ptr<xamlCanvas> xamlFactory::newCanvas(const cmnMatrix_t* matrix, const cmnRectF_t* clip, float opacity) {
    auto canvas = std::make_unique<xamlCanvas>();
    canvas->setTransform(newTransform(matrix));
    // No pointer means no clip, but a rectangle that is empty still sets a clip geometry.
    if (clip) {
        canvas->setClip(std::make_unique<xamlGeometry>(*clip));
    }
    canvas->setOpacity(opacity);
    return canvas;
}

std::unique_ptr<xamlFixedPage> xamlFactory::newFixedPage(float width, float height) {
    return std::make_unique<xamlFixedPage>(width, height);
}

std::unique_ptr<xamlMatrix> xamlFactory::newMatrix(const cmnMatrix_t& matrix) {
    return std::make_unique<xamlMatrix>(matrix);
}

std::unique_ptr<xamlResourceDictionary> xamlFactory::newResourceDictionary(opcPart* part) {
    return std::make_unique<xamlResourceDictionary>(part);
}

std::unique_ptr<xamlSolidColorBrush> xamlFactory::newSolidColorBrush(const xamlColor_t& color, float opacity) {
    return std::make_unique<xamlSolidColorBrush>(color, opacity);
}

std::unique_ptr<xamlImageBrush> xamlFactory::newImageBrush(const cmnRectF_t& viewbox, const cmnRectF_t& viewport,
                                                           xpsImage& image, xpsProfile* profile, xamlTileMode tileMode,
                                                           const cmnMatrix_t* matrix, float opacity) {
    // The empty last member is the key, so unlike newVisualBrush() this makes no keyed resource.
    return std::make_unique<xamlImageBrush>(
        xamlTiledAttrs_t{viewbox, viewport, tileMode, newTransform(matrix), opacity, {}},
        xamlImageSource_t{&image, profile});
}

std::unique_ptr<xamlVisualBrush> xamlFactory::newVisualBrush(const cmnRectF_t& viewbox, const cmnRectF_t& viewport,
                                                             xamlTileMode tileMode, const cmnMatrix_t* matrix,
                                                             float opacity, std::optional<cmnStringView> key) {
    // The key goes in twice: xamlMakeNode() takes it, as it does for a parsed matrix, and the
    // attributes carry it to the brush's constructor.
    return xamlMakeNode<xamlVisualBrush>(
        key, xamlTiledAttrs_t{viewbox, viewport, tileMode, newTransform(matrix), opacity, key});
}
