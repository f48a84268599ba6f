/*
 * Runs draw() in a nested state, at full opacity, with hints that are then dropped.
 */
#include "xaml/brush/xamlBrush.h"

#include "xaml/xamlStDraw.h"

void xamlBrush::drawAdapter(const cmnRect_t& area, xamlStDraw& state, gphBitmap& coverage, gphBitmap& target) {
    const xamlStDraw::Nested nested(state);
    gphHints hints = 0;
    draw(area, state, coverage, nullptr, 1.0f, target, hints);
}
