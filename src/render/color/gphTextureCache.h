#pragma once

#include "render/color/gphLruCache.h"
#include "render/gphTexture.h"

class gphOut;

// Makes textures: in a device's plane format through the output, in any other by itself. It keeps the most recent
// solid colours in the current plane formats. Null means that the output failed.
class gphTextureCache {
public:
    // A pool of 0 bytes keeps nothing; a node limit of 0 is none.
    gphTextureCache(gphOut& out, uint64_t pool, uint32_t nodeLimit) : out_(out), pool_(pool), nodeLimit_(nodeLimit) {}

    // Flushes when either differs from before.
    void setFormats(const gphFormat_t& planes1, const gphFormat_t& planes2);
    void flush();

    gphTextureRef textureColor(gphProfileId profileId, const cmnColor_t& color, const gphFormat_t& format,
                               gphHints& hints);
    gphTextureRef textureImage(const gphBitmap& image, const gphFormat_t& format, gphHints& hints);

private:
    bool makeRoom(uint64_t bytes);

    gphOut& out_;
    uint64_t pool_;
    uint32_t nodeLimit_;
    uint64_t used_ = 0;
    gphFormat_t planes1_, planes2_;
    gphLruCache<gphTextureRef> textures_;
};
