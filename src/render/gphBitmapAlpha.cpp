// Reading alpha, and multiplying colour by it.
#include <cstring>

#include "common/cmnErrorLog.h"
#include "kernels/planes/alphaOps.h"
#include "render/gphBitmap.h"

namespace {

using Plane = gphPlane_t;
using Format = gphPlaneFormat_t;
using enum gphPlaneFormatFlag;

// Reads the alpha of planes at several depths, and multiplies or divides colour by it. Scanning
// sends each sample through one pixel loop, with a classifier chosen by format, and stops at the
// first partly transparent pixel. Multiplying, dividing and averaging bring alpha to the colour's
// depth with asAlpha() and leave the samples to kernels, while erased and inked planes are settled
// from their flags. The Premultiplied flag of the colour plane ties the steps together: it keeps
// colour from being multiplied twice, and undoing clears it.
enum class Opacity { Transparent, Partial, Opaque };

Opacity opacityOf(bool transparent, bool opaque) {
    return opaque ? Opacity::Opaque : transparent ? Opacity::Transparent : Opacity::Partial;
}

// `classify` gets a row and the position in it, in bits, of an alpha sample.
template <class Classify>
bool scanPixels(const Plane& plane, const Format& format, bool& allOpaque, Classify classify) {
    // Alpha is the last channel of a pixel: with four channels of 8 bits, the first sample is at
    // bit 24 and the next at bit 56.
    const size_t first = size_t(format.channels - 1) * format.bitsPerChannel();
    allOpaque = true;
    for (uint32_t y = 0; y < plane.height; ++y) {
        const uint8_t* row = plane.rows().row(y);
        for (size_t x = 0, bit = first; x < plane.width; ++x, bit += format.bits()) {
            const Opacity opacity = classify(row, bit);
            allOpaque &= opacity == Opacity::Opaque;
            if (opacity == Opacity::Partial) {
                // allOpaque is already false at this point. A fully transparent pixel clears it
                // too, but does not end the scan.
                return false;
            }
        }
    }
    // A plane without pixels ends here as well, with allOpaque still true.
    return true;
}

template <class Sample, class Classify>
bool scanSamples(const Plane& plane, const Format& format, bool& allOpaque, Classify classify) {
    return scanPixels(plane, format, allOpaque, [&](const uint8_t* row, size_t bit) {
        Sample sample;
        // Copied, because the address of a sample need not be aligned for its type.
        std::memcpy(&sample, row + bit / 8, sizeof sample);
        return classify(sample);
    });
}

template <class Sample>
bool scanIntegers(const Plane& plane, const Format& format, bool& allOpaque, Sample one) {
    // Values above one count as opaque. Negative values of the signed formats pass neither test
    // and so are partial.
    return scanSamples<Sample>(plane, format, allOpaque, [one](Sample v) { return opacityOf(v == 0, v >= one); });
}

// Planes flagged as alpha are turned away too, so preMultAlpha() can pass every plane of a bitmap
// without multiplying alpha by itself.
bool hasAlphaKernels(const Format& format) {
    return !format.isEncoded() && !format.has(Indexed | Alpha) && format.extraBits == 0 &&
           (format.bitsPerChannel() == 8 || format.bitsPerChannel() == 16);
}

alphaColourPlane_t colourPlane(Plane& plane, const Format& format, const Plane& alpha) {
    // Has to come before rows() is read, since a plane that was only a flag or a constant gets its
    // memory here.
    plane.beginDrawing(format);
    // A uniform alpha holds everywhere, so it sets no limit to the size. Otherwise only pixels
    // that both planes have are touched.
    const Plane& limit = alpha.isUniform() ? plane : alpha;
    return {plane.rows(),
            {int32_t(std::min(plane.width, limit.width)), int32_t(std::min(plane.height, limit.height))},
            format.has(ScRgb)              ? pixSampleEncoding::Sc16
            : format.bitsPerChannel() == 8 ? pixSampleEncoding::U8
                                           : pixSampleEncoding::U16,
            format.channels};
}

pixConstRows_t alphaRows(const Plane& alpha) {
    return alpha.isConstant() ? pixConstRows_t{alpha.constant.data(), 0} : alpha.rows();
}

}  // namespace

gphPlane_t gphPlane_t::asAlpha(const Format& format, uint32_t bits) const {
    if (format.bits() == bits && !format.isEncoded()) {
        return *this;
    }
    gphPlane_t result{.width = width, .height = height};
    if (!convert(*this, format, result, {Alpha | InkOnes, uint16_t(bits), 1})) {
        // Alpha that cannot be converted counts as opaque.
        result.setInked();
    }
    return result;
}

bool gphPlane_t::scanAlpha(const Format& format, bool& allOpaque) const {
    if (isConstant()) {
        // One pixel stands for the whole plane. It is written out as real samples, so that the
        // second call can read its value.
        gphPlane_t pixel = *this;
        pixel.width = pixel.height = 1;
        return pixel.withPixels(format).scanAlpha(format, allOpaque);
    }
    if (isOneValue() || !hasContent()) {
        // Only an erased plane is transparent here; one without content counts as opaque.
        allOpaque = !isErased();
        return true;
    }
    const uint32_t bits = format.bitsPerChannel();
    if (bits == 32 && format.has(Float)) {
        return scanSamples<float>(*this, format, allOpaque,
                                  [](float v) { return opacityOf(cmnIsNear(v, 0), cmnIsNear(v, 1)); });
    }
    if (bits == 32) {
        return scanIntegers<int32_t>(*this, format, allOpaque, kFx32One);
    }
    if (bits == 16 && format.has(Half | Fixed)) {
        // Positive half floats order as their bit patterns do.
        return scanIntegers<int16_t>(*this, format, allOpaque, format.has(Half) ? kF16One : kFx16One);
    }
    if (bits == 16) {
        return scanIntegers<uint16_t>(*this, format, allOpaque, 0xFFFF);
    }
    if (bits == 8) {
        return scanIntegers<uint8_t>(*this, format, allOpaque, 0xFF);
    }
    if (bits != 1 && bits != 2 && bits != 4) {
        // A depth that cannot be read is reported as partly transparent, the answer that promises
        // nothing.
        return allOpaque = false;
    }
    return scanPixels(*this, format, allOpaque, [bits, top = (1u << bits) - 1](const uint8_t* row, size_t bit) {
        // The first pixel of a byte lies in its highest bits. For 2-bit samples at bit 10, byte 1
        // is shifted right by 4 and masked with 3.
        const uint32_t sample = row[bit / 8] >> (8 - bits - bit % 8) & top;
        return opacityOf(sample == 0, sample == top);
    });
}

void gphPlane_t::preMultiply(const Format& format, const gphPlane_t& alpha, const Format& alphaFormat) {
    if (isPremultiplied() || !hasAlphaKernels(format)) {
        return;
    }
    // Set even if no sample changes: under inked alpha the factor is one, so the colour is
    // premultiplied as it stands.
    flags.set(gphPlaneFlag::Premultiplied);
    if (alpha.isErased()) {
        erase(format);
    } else if (alpha.isConstant()) {
        // A constant alpha is read once, at 16 bits, and becomes a factor from 0 to 1: 32768 gives
        // about 0.5.
        uint16_t sample;
        std::memcpy(&sample, alpha.asAlpha(alphaFormat, 16).constant.data(), sizeof sample);
        alphaPreMultConst(colourPlane(*this, format, alpha), float(sample) / 65535.f);
    } else if (alpha.hasContent() && !alpha.isInked()) {
        const gphPlane_t samples = alpha.asAlpha(alphaFormat, format.bitsPerChannel());
        if (!samples.isInked()) {
            alphaPreMult(colourPlane(*this, format, samples), samples.rows());
        }
    }
}

void gphBitmap::preMultAlpha() {
    const uint32_t alpha = format_.alphaPlane();
    // Without an alpha plane its index equals the plane count, and the loop does not run.
    for (uint32_t i = 0; i < format_.planeCount && alpha < format_.planeCount; ++i) {
        planes_[i].preMultiply(format_.planes[i], planes_[alpha], format_.planes[alpha]);
    }
}

void gphBitmap::undoPreMultAlpha() {
    const uint32_t index = format_.alphaPlane();
    // Works on plane 0 only, and only when alpha has a later plane of its own. The Premultiplied
    // flag is not tested, so the caller must know that the colour is multiplied; a second call
    // would divide again.
    if (index == 0 || index == format_.planeCount) {
        return;
    }
    const Plane_t& alpha = planes_[index];
    if (alpha.isInked() || alpha.isErased() || !alpha.hasContent()) {
        return;
    }
    const Format& format = format_.planes[0];
    if (hasAlphaKernels(format)) {
        const Plane_t samples = alpha.asAlpha(format_.planes[index], format.bitsPerChannel());
        if (!samples.isInked()) {
            alphaUndoPreMult(colourPlane(planes_[0], format, samples), alphaRows(samples));
        }
    } else {
        cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Unsupported, "gphBitmap::undoPreMultAlpha",
                            "Unsupported bit depth: %i.", format.bits());
    }
    planes_[0].flags.clear(gphPlaneFlag::Premultiplied);
}

cmnColor_t gphBitmap::averageColor(const Plane_t* mask) const {
    // Stays without memory when there is no mask or the mask is fully inked; the size then comes
    // from the plane alone.
    const Plane_t coverage =
        mask && !mask->isInked() ? mask->withPixels(gphFormat_t::init(kGphFormatMask).planes[0]) : Plane_t();
    // Both passes write their means here, so the mean alpha must be read from the first element
    // before the colour pass replaces it.
    std::array<uint32_t, cmnColor_t::kMaxChannels> means{};
    // Answers the covered fraction.
    const auto average = [&](const Plane_t& plane, uint32_t channels, uint32_t sampleBits) {
        const Plane_t& limit = coverage.data ? coverage : plane;
        const pixSize_t size{int32_t(std::min(plane.width, limit.width)),
                             int32_t(std::min(plane.height, limit.height))};
        return planeSumMasked(plane.rows(), sampleBits, coverage.rows(), size, std::span(means).first(channels));
    };

    const Format& format = format_.planes[0];
    cmnColor_t color = format.colorLayout();
    const uint32_t sampleBits = format.bitsPerChannel() == 16 ? 16 : 8;
    const float sampleMax = float((1u << sampleBits) - 1);
    float alpha = 1, covered = 1;
    if (const uint32_t index = format_.alphaPlane();
        index < format_.planeCount && format_.planes[index].isAlphaOnly() && planes_[index].hasContent()) {
        const Format alphaFormat{Alpha | InkOnes, uint16_t(sampleBits), 1};
        covered =
            average(planes_[index].asAlpha(format_.planes[index], sampleBits).withPixels(alphaFormat), 1, sampleBits);
        alpha = float(means[0]) / sampleMax;
    }
    if (hasAlphaKernels(format) && format.channels <= means.size()) {
        covered = average(planes_[0].withPixels(format), format.channels, sampleBits);
        const float black = format.has(ScRgb) ? kScRgbZero : 0;
        for (uint32_t channel = 0; channel < format.channels; ++channel) {
            // Divides the distance from the format's black by the mean alpha. At 8 bits with black
            // at 0, a mean of 51 under alpha 0.2 becomes 255. Where alpha is 0 the answer is
            // black.
            const float straight = alpha > 0 ? (float(means[channel]) - black) / alpha + black : black;
            // The division can overshoot the range of a sample, and casting an out-of-range float
            // to an integer is undefined.
            const float sample = std::clamp(straight, 0.f, sampleMax);
            if (sampleBits == 16) {
                color.u16[channel] = uint16_t(sample);
            } else {
                color.u8[channel] = uint8_t(sample);
            }
        }
    }
    // With a mean alpha of 0.8, a covered fraction of 0.3 counts as 0.5 and gives 0.4, while 0.75
    // gives 0.6.
    color.alpha = covered > 0 ? std::max(covered, 0.5f) * alpha : 0;
    return color;
}
