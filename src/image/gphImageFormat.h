// From what an image file says of its pixels to the renderer's own description of them.
#pragma once

#include "image/codec/xpsImageFormat.h"
#include "render/gphFormat.h"

// What pixels without a profile are taken to be.
enum class gphAssumedProfile { PageRgb, PageCmyk, ScRgb, Gray, ScGray };

struct gphProfileFacts_t {
    uint32_t channels = 0;
    uint32_t colorSpace = 0;  // an ICC signature
};

// The layout of the decoded pixels, without an id or a colour space. Grey of fewer than 8 bits counts as indexed.
gphFormat_t gphNativeFormat(const xpsImageInfo_t& info);
// Whether the renderer can convert such pixels into something that it draws.
bool gphIsDrawable(const xpsImageFormat_t& format);

gphAssumedProfile gphAssumedProfileOf(const xpsImageFormat_t& format);
// Whether a profile can describe the colours of a native plane.
bool gphProfileFits(const xpsImageFormat_t& format, gphProfileFacts_t profile);

// The palette of grey of fewer than 8 bits.
std::vector<cmnColor_t> gphGrayRamp(const xpsImageFormat_t& format);
