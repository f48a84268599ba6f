#pragma once

#include <span>

#include "xaml/brush/xamlSolidColorBrush.h"
#include "xaml/xamlAnchor.h"
#include "xaml/xamlCanvas.h"
#include "xaml/xamlFixedPage.h"
#include "xaml/xamlMatrix.h"
#include "xaml/xamlResourceDictionary.h"

class xmlReader;

// Makes nodes, from markup or from values. It has no state.
class xamlFactory {
public:
    // Each answers null, with the reason in the job's log, for bad markup. With `headerOnly` reading stops after the
    // FixedPage start tag.
    static std::unique_ptr<xamlFixedPage> parseFixedPage(xmlReader& reader, opcPart& part, bool headerOnly = false);
    static std::unique_ptr<xamlResourceDictionary> parseResourceDictionary(xmlReader& reader, opcPart& part);

    // A matrix argument that is null or the identity gives no transform.
    static xamlRef<xamlMatrix> newTransform(const cmnMatrix_t* matrix);

    static std::unique_ptr<xamlAnchor> newAnchor(std::span<xamlVisual* const> members);
    static std::unique_ptr<xamlCanvas> newCanvas(const cmnMatrix_t* matrix = nullptr, const cmnRectF_t* clip = nullptr,
                                                 float opacity = 1);
    static std::unique_ptr<xamlFixedPage> newFixedPage(float width, float height);
    static std::unique_ptr<xamlMatrix> newMatrix(const cmnMatrix_t& matrix);
    // Local when `part` is null.
    static std::unique_ptr<xamlResourceDictionary> newResourceDictionary(opcPart* part = nullptr);
    static std::unique_ptr<xamlSolidColorBrush> newSolidColorBrush(const xamlColor_t& color, float opacity = 1);
};
