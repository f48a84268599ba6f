#pragma once

#include "render/gphBitmap.h"

// A colour or an image made ready to be stencilled or composited into bitmaps of one format. Its user sets the
// origin before each use. The texture cache may share it; otherwise it goes with its last handle, which must not
// outlive the output, nor, when it borrows memory, the image it was made from.
class gphTexture : public gphBitmapStatic {
public:
    // What it counts for in the texture pool.
    uint64_t memSize() const { return memSize_; }
    bool borrowsMemory() const { return borrowsMemory_; }

protected:
    using gphBitmapStatic::gphBitmapStatic;

    uint64_t memSize_ = 0;
    bool borrowsMemory_ = false;
};

using gphTextureRef = std::shared_ptr<gphTexture>;

// Constant planes: the colour (already in the format's layout), its alpha and the tag of the hints.
class gphTextureStaticSolid final : public gphTexture {
public:
    gphTextureStaticSolid(const gphFormat_t& format, const cmnColor_t& color, gphHints hints);
};

// A view of an image's planes, with opaque alpha and the tag of the hints where the image has none.
class gphTextureStaticImage final : public gphTexture {
public:
    gphTextureStaticImage(const gphFormat_t& format, const gphBitmap& image, gphHints hints);
};
