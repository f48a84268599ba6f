/*
 * Hands out textures for solid colours and images. A device plane format goes through the output,
 * and its packed tiles are byte-swapped before the texture is stored or returned; another format
 * gets a static texture on the spot. Solid colours in the two current plane formats are kept, with
 * used_ counting their bytes against pool_, while images are made afresh.
 */
#include "render/color/gphTextureCache.h"

#include "render/gphOut.h"

namespace {

// The kernels read a packed tile a word at a time. Memory that stays the module's is its to order.
void putTilesInWordOrder(gphTexture& texture) {
    for (uint32_t i = 0; i < texture.format().planeCount; ++i) {
        const gphPlane_t& plane = texture.plane(i);
        const gphPlaneFormat_t& format = texture.format().planes[i];
        if (format.bits() < 8 && plane.isUniform() && !plane.isOneValue() && !plane.has(gphPlaneFlag::Borrowed)) {
            planeSwapBytes32(plane.surface(format));
        }
    }
}

}  // namespace

void gphTextureCache::setFormats(const gphFormat_t& planes1, const gphFormat_t& planes2) {
    // A key holds a format's id and not its planes, so what was stored under the old formats has
    // to go before the new ones become current.
    if (planes1 != planes1_ || planes2 != planes2_) {
        flush();
        planes1_ = planes1;
        planes2_ = planes2;
    }
}

void gphTextureCache::flush() {
    textures_.clear();
    used_ = 0;
}

gphTextureRef gphTextureCache::textureColor(gphProfileId profileId, const cmnColor_t& color, const gphFormat_t& format,
                                            gphHints& hints) {
    if (!format.isDevicePlanes()) {
        return std::make_shared<gphTextureStaticSolid>(format, color, hints);
    }
    const bool cacheable = pool_ != 0 && (format == planes1_ || format == planes2_);
    const gphColorKey_t key(color, profileId, format.id);
    if (const gphTextureRef* cached = cacheable ? textures_.find(key, hints) : nullptr) {
        return *cached;
    }

    // The output may rewrite hints. What was asked for is added back afterwards, so the entry is
    // stored under both.
    const gphHints asked = hints;
    gphTextureRef texture = out_.textureColor(color, hints, format);
    if (!texture) {
        return nullptr;
    }
    hints |= asked;
    putTilesInWordOrder(*texture);
    // One without memory of its own is quicker made again than looked up among thousands.
    if (cacheable && texture->memSize() != 0 && !texture->borrowsMemory() && makeRoom(texture->memSize())) {
        textures_.insert(key, hints, texture);
        used_ += texture->memSize();
    }
    return texture;
}

gphTextureRef gphTextureCache::textureImage(const gphBitmap& image, const gphFormat_t& format, gphHints& hints) {
    if (!format.isDevicePlanes()) {
        return std::make_shared<gphTextureStaticImage>(format, image, hints);
    }
    gphTextureRef texture = out_.textureImage(image, hints, format);
    if (texture) {
        putTilesInWordOrder(*texture);
    }
    return texture;
}

bool gphTextureCache::makeRoom(uint64_t bytes) {
    if (bytes > pool_) {
        return false;
    }
    // Ends at the latest with an empty cache, where used_ is 0 and bytes fits. With a pool of 100,
    // 70 used and 40 wanted, dropping a texture of 20 leaves 50 free, which is enough.
    while (pool_ - used_ < bytes || (nodeLimit_ != 0 && textures_.size() >= nodeLimit_)) {
        used_ -= textures_.takeOldest()->memSize();
    }
    return true;
}
