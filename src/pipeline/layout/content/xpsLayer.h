#pragma once

#include "pipeline/parts/xpsPage.h"
#include "xaml/xamlFixedPage.h"

// Lays an overlay or a watermark over, or under, all that the page has so far.
inline void xpsLayerAdd(xpsPage& page, xamlVisualPtr layer, bool under) {
    layer->markOverlay();
    if (under) {
        page.root().insertFirst(std::move(layer));
    } else {
        page.root().append(std::move(layer));
    }
}
