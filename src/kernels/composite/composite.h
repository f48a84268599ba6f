// Source-over compositing onto one plane.
//
// At 24 bits (three 8-bit channels) and 48 bits (three scRgbFixed16 channels) the plane is colour, and alpha samples,
// opacity-mask samples and the opacity have the channels' width. At 8 and 16 bits the plane is coverage: a source
// sample is its own alpha, and sourceAlpha, destinationAlpha and premultiplied are not read. Other depths draw nothing.
//
// The six entry points compute the same formula; they differ in where coverage comes from and in the order in which
// source alpha, opacity and opacity mask are rounded together.
#pragma once

#include "common/cmnGeometry.h"
#include "kernels/pixSurface.h"

// Every view but `mask` points at the sample of the rectangle's top-left pixel, the destination included.
struct compositeArgs_t {
    int32_t bitsPerPixel = 0;
    cmnRect_t rect{};        // in the destination plane's pixels: gives the size, and
                             // the start of an aligned mask
    pixCoverageMask_t mask;  // at its own pixel (0, 0); not read by the Rect forms
    pixPoint_t maskPoint;    // MaskedAt forms: the mask pixel over the rectangle's
                             // top-left pixel

    // Solid forms read one pixel and ignore the stride. At 8 and 16 bits that value is already scaled by the opacity,
    // which they do not read; and an image form without source bits takes the opacity as its constant source.
    pixConstRows_t source;
    pixConstRows_t sourceAlpha;  // a plane, or one sample with stride 0; opaque without bits
    pixConstRows_t opacityMask;  // optional plane
    pixRows_t destination;
    pixRows_t destinationAlpha;  // optional; without it the destination counts as opaque

    uint16_t opacity = 0;  // 0..255 or 0..65535
    // Image forms only. A solid colour is premultiplied with a constant alpha and straight with an alpha plane.
    bool premultiplied = false;

    pixRunCoverage_t runs{};  // optional; narrows the coverage of any form
};

void compositeSolidRect(const compositeArgs_t& args);
void compositeSolidMasked(const compositeArgs_t& args);  // aligned mask: see pixCoverage_t::aligned
void compositeSolidMaskedAt(const compositeArgs_t& args);

void compositeImageRect(const compositeArgs_t& args);
void compositeImageMasked(const compositeArgs_t& args);
void compositeImageMaskedAt(const compositeArgs_t& args);
