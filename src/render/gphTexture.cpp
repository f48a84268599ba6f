/*
 * Builds two kinds of texture in a given format: a single pixel of one colour, and a view that
 * shares an image's planes. Both settle the alpha plane before the tag plane, because
 * setTagPlane() hands the texture's alpha to setTag().
 */
#include "render/gphTexture.h"

namespace {

// Gives a texture whose format has a tag plane the tag of the hints.
void setTagPlane(gphBitmapStatic& texture, gphHints hints) {
    const gphFormat_t& format = texture.format();
    const uint32_t tags = format.tagPlane(), alpha = format.alphaPlane();
    if (tags < format.planeCount) {
        // Without an alpha plane both alpha arguments are null.
        const bool hasAlpha = alpha < format.planeCount;
        texture.setPlane(tags,
                         gphPlane_t::setTag(hints, format.planes[tags], hasAlpha ? &format.planes[alpha] : nullptr,
                                            hasAlpha ? &texture.plane(alpha) : nullptr));
    }
}

}  // namespace

gphTextureStaticSolid::gphTextureStaticSolid(const gphFormat_t& format, const cmnColor_t& color, gphHints hints)
    : gphTexture(format, 1, 1) {
    const uint32_t alpha = format.alphaPlane();
    // With alpha in plane 0 there is no colour plane to fill.
    if (alpha != 0) {
        planes_[0].setConstant(color.u8, format.planes[0].bitsPerPixel / 8);
    }
    if (alpha < format.planeCount) {
        const float top = format.planes[alpha].bits() == 16 ? 65535.f : 255.f;
        // Adding 0.5 rounds to the nearest step: an alpha of 0.5 gives 128 with 8 bits and 32768
        // with 16. Values above 1 are held at the top.
        const auto sample = cmnSaturate<uint16_t>(std::min(color.alpha, 1.f) * top + 0.5f);
        planes_[alpha].setConstant(&sample, sizeof sample);
    }
    setTagPlane(*this, hints);
}

gphTextureStaticImage::gphTextureStaticImage(const gphFormat_t& format, const gphBitmap& image, gphHints hints)
    : gphTexture(format, image.bounds()) {
    borrowsMemory_ = true;
    const auto share = [&](uint32_t index, uint32_t imageIndex) {
        // The plane is taken over as it is, without conversion, so its depth must match that of
        // the texture's format.
        const bool present = imageIndex < image.format().planeCount && image.plane(imageIndex).hasContent() &&
                             image.format().planes[imageIndex].bits() == format.planes[index].bits();
        if (present) {
            setPlane(index, image.plane(imageIndex));
        }
        return present;
    };
    share(0, 0);
    // Alpha of another depth, or without content, is replaced by a fully inked plane just as
    // missing alpha is.
    if (const uint32_t alpha = format.alphaPlane();
        alpha < format.planeCount && !share(alpha, image.format().alphaPlane())) {
        planes_[alpha].setInked();
    }
    if (const uint32_t tags = format.tagPlane(); tags < format.planeCount && !share(tags, image.format().tagPlane())) {
        setTagPlane(*this, hints);
    }
}
