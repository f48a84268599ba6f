// Conversion between the layouts of pixels. Colour management is not done here.
#include <xpsfilter/vnoConstants.h>

#include <cstring>
#include <optional>

#include "common/cmnErrorLog.h"
#include "kernels/planes/cvtSamples.h"
#include "render/gphBitmap.h"

namespace {

using Plane = gphPlane_t;
using Format = gphPlaneFormat_t;
using enum gphPlaneFormatFlag;
using Encoding = pixSampleEncoding;

// Converts planes from one pixel layout to another, one pair of source and target at a time. The
// bitmap's convert() matches up the planes, and the plane's convert() sends uniform planes to a
// one-pixel shortcut and others to a copy, an alpha, a palette or a sample conversion. Narrow
// samples and indices go through a small table of ready pixels, wider ones through kernels. Each
// step answers false for a layout it cannot handle, and a target gets its rows only through
// targetRows(), which prepares it for overwriting.
std::optional<Encoding> encodingOf(const Format& format) {
    if (format.has(SharedExponent)) {
        return Encoding::Rgbe;
    }
    switch (format.bitsPerChannel()) {
        case 1: return Encoding::Bit;
        case 8: return Encoding::U8;
        case 16:
            return format.has(Half)    ? Encoding::F16
                   : format.has(Fixed) ? Encoding::Fx16
                   : format.has(ScRgb) ? Encoding::Sc16
                                       : Encoding::U16;
        case 32:
            return format.has(Float)   ? std::optional(Encoding::F32)
                   : format.has(Fixed) ? std::optional(Encoding::Fx32)
                                       : std::nullopt;
        default: return std::nullopt;
    }
}

// Interleaved alpha is counted among the channels, so four channels with alpha give three of
// colour.
uint32_t colorChannels(const Format& format) { return format.channels - format.hasInterleavedAlpha(); }

bool ordersDiffer(const Format& a, const Format& b) { return a.has(Reversed) != b.has(Reversed); }

// The two planes of one conversion, over the size they have in common.
struct Pair_t {
    // These are references, so a pair must not outlive its planes and formats. It is built for one
    // conversion and passed down.
    const Plane& source;
    const Format& from;
    Plane& target;
    const Format& to;

    pixSize_t size() const {
        return {int32_t(std::min(source.width, target.width)), int32_t(std::min(source.height, target.height))};
    }
    pixRows_t targetRows() const {
        // Prepares the target's memory for the common size, so it has to come before rows() is
        // read.
        target.beginOverwriting(to, {0, 0, size().width, size().height});
        return target.rows();
    }
    std::optional<cvtSource_t> samples() const {
        const auto encoding = encodingOf(from);
        if (!encoding || from.bitsPerChannel() < 8) {
            return std::nullopt;
        }
        // The whole pixel divided by one channel, so spare bits count as a sample too: 32 bits
        // with 8 per channel give 4, even if only 3 carry colour.
        return cvtSource_t{source.rows(), *encoding, from.bits() / from.bitsPerChannel()};
    }
    std::optional<cvtTarget_t> denseTarget() const {
        const auto encoding = encodingOf(to);
        // targetRows() runs only once the format is accepted, so a refusal here leaves the target
        // as it was.
        return encoding && to.extraBits == 0 ? std::optional(cvtTarget_t{targetRows(), *encoding}) : std::nullopt;
    }
};

bool isInteger(const Format& format) {
    // The limit on channels keeps pixelsOf() and convertRamp() within their fixed-size pixel
    // buffers.
    return !format.isEncoded() && format.extraBits == 0 && format.channels <= cmnColor_t::kMaxChannels &&
           (format.bitsPerChannel() == 8 || format.bitsPerChannel() == 16);
}

// The palette's entries as pixels of an integer format. Their samples are taken as they stand, whatever encoding
// their flags claim, and a grey entry goes into every channel.
pixPalette_t pixelsOf(const cmnColorPalette& palette, const Format& to) {
    pixPalette_t pixels(to.bits() / 8);
    // The flags and the channel count of the first entry stand for the whole palette, which
    // therefore must not be empty; hasUsablePalette() has to be asked first.
    const cmnColor_t& layout = palette.entries.front();
    const bool wide = !layout.flags.has(cmnColorFlag::U8);
    const bool reverse = layout.flags.has(cmnColorFlag::Reversed) != to.has(Reversed);
    const uint32_t count = std::clamp<uint32_t>(layout.count, 1, cmnColor_t::kMaxChannels);
    for (size_t index = 0; index < std::min(palette.entries.size(), pixPalette_t::kEntryCount); ++index) {
        const cmnColor_t& entry = palette.entries[index];
        cmnColor_t pixel;
        for (uint32_t channel = 0; channel < to.channels; ++channel) {
            // Channels beyond the entry's last repeat the last one, which is how grey spreads:
            // with a count of 1 this is 0 throughout. With a count of 3 and reversed order,
            // channel 0 reads sample 2.
            const uint32_t near = std::min(channel, count - 1);
            const uint32_t at = reverse ? count - 1 - near : near;
            // Multiplying by 257 widens a byte to the full 16 bits, 0x80 to 0x8080 and 255 to
            // 65535. Shifting right by 8 gives the same byte back.
            const auto sample = uint16_t(wide ? entry.u16[at] : entry.u8[at] * 257);
            if (to.bitsPerChannel() == 16) {
                pixel.u16[channel] = sample;
            } else {
                pixel.u8[channel] = uint8_t(sample >> 8);
            }
        }
        pixels.set(index, pixel.u8);
    }
    return pixels;
}

bool hasUsablePalette(const Pair_t& pair) {
    return pair.source.palette && !pair.source.palette->entries.empty() && isInteger(pair.to);
}

// Splits pixels of an index and an alpha value; the colour may go to a plane that nobody reads.
bool splitIndexed(const Pair_t& color, const pixPalette_t& pixels, const Pair_t& alpha) {
    // Alpha is prepared first, so that the colour plane is not yet begun if the alpha format is
    // refused.
    const auto alphaTarget = alpha.denseTarget();
    return alphaTarget && cvtSplitIndexed(color.source.rows(), color.from.bitsPerChannel(), pixels, color.targetRows(),
                                          *alphaTarget, color.size());
}

// Takes over the size only. The memory comes when targetRows() is called.
Plane planeLike(const Plane& plane) { return {.width = plane.width, .height = plane.height}; }

const Format& byteAlpha() {
    // Static, because a Pair_t holds its formats by reference.
    static const Format format = gphFormat_t::init(kGphFormatAlpha8).planes[0];
    return format;
}

bool convertPaletted(const Pair_t& pair) {
    if (!hasUsablePalette(pair)) {
        return false;
    }
    const pixPalette_t pixels = pixelsOf(*pair.source.palette, pair.to);
    // Splitting writes two outputs, so the alpha that is not wanted here goes to a scratch plane.
    Plane unusedAlpha = planeLike(pair.target);
    if (pair.from.hasInterleavedAlpha()
            ? splitIndexed(pair, pixels, {pair.source, pair.from, unusedAlpha, byteAlpha()})
            : cvtPalette(pair.source.rows(), pair.from.bits(), pixels, pair.targetRows(), pair.size())) {
        return true;
    }
    cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Invalid, "gphBitmap::Plane_t::convertPaletted",
                        "Illegal bitdepth for palette index: %i", pair.from.bitsPerChannel());
    return false;
}

// Spreads samples of 1, 2 or 4 bits over the whole range of every channel.
bool convertRamp(const Pair_t& pair, bool inverted) {
    if (!isInteger(pair.to) || pair.from.bits() > 4) {
        return false;
    }
    pixPalette_t pixels(pair.to.bits() / 8);
    const uint32_t top = (1u << pair.from.bits()) - 1;
    for (uint32_t value = 0; value <= top; ++value) {
        uint8_t pixel[2 * cmnColor_t::kMaxChannels];
        // Two-bit samples become 0, 85, 170 and 255. Filling whole bytes serves 16-bit channels as
        // well: 85 twice is 0x5555, exactly a third of 65535.
        std::memset(pixel, int((inverted ? top - value : value) * 255 / top), sizeof pixel);
        pixels.set(value, pixel);
    }
    return cvtPalette(pair.source.rows(), pair.from.bits(), pixels, pair.targetRows(), pair.size());
}

bool convertAlpha(const Pair_t& pair) {
    // Samples of 8 bits or more go straight to a kernel. Narrower pixels are split when they carry
    // alpha beside an index, and are spread as a ramp when they are a single value.
    if (const auto samples = pair.samples()) {
        const auto target = pair.denseTarget();
        return target && cvtAlpha(*samples, *target, pair.size());
    }
    if (pair.from.hasInterleavedAlpha()) {
        Plane unusedColor = planeLike(pair.target);
        // The colour half is thrown away, so a palette of one-byte pixels that nobody has filled
        // is enough.
        return splitIndexed({pair.source, pair.from, unusedColor, byteAlpha()}, pixPalette_t(1), pair);
    }
    if (isInteger(pair.to)) {
        return convertRamp(pair, false);
    }
    // A ramp can write integer formats only, so other targets are reached by way of bytes. The
    // second step finds 8-bit samples and takes the first branch, which ends the recursion.
    Plane bytes = planeLike(pair.source);
    return convertRamp({pair.source, pair.from, bytes, byteAlpha()}, false) &&
           convertAlpha({bytes, byteAlpha(), pair.target, pair.to});
}

// Three fields in one word, the first channel in the lowest bits.
template <class Word, class Sample>
void unpackWords(const Pair_t& pair, std::array<uint32_t, 3> fieldBits) {
    const pixRows_t rows = pair.targetRows();
    const bool reverse = ordersDiffer(pair.from, pair.to);
    for (int32_t y = 0; y < pair.size().height; ++y) {
        const uint8_t* in = pair.source.rows().row(y);
        uint8_t* out = rows.row(y);
        for (int32_t x = 0; x < pair.size().width; ++x, in += sizeof(Word), out += 3 * sizeof(Sample)) {
            Word word;
            std::memcpy(&word, in, sizeof word);
            Sample pixel[3];
            for (uint32_t channel = 0; channel < 3; ++channel) {
                const uint32_t bits = fieldBits[channel];
                // Fields are taken from the bottom of the word: with widths 5, 6 and 5, the word
                // 0xF800 gives 0, 0 and 31.
                const uint32_t field = word & ((1u << bits) - 1);
                word >>= bits;
                Sample& sample = pixel[reverse ? 2 - channel : channel];
                if constexpr (std::is_floating_point_v<Sample>) {
                    sample = float(field) / float(1u << bits);
                } else {
                    // The field's bits, repeated from the top.
                    const uint32_t high = field << (32 - bits);
                    // Repeating keeps a full field full: of 5 bits, 31 becomes 255 and 16 becomes
                    // 0x84. Four copies of 5 bits make 20, enough to fill a 16-bit sample.
                    sample = Sample((high | high >> bits | high >> 2 * bits | high >> 3 * bits) >>
                                    (32 - 8 * sizeof(Sample)));
                }
            }
            std::memcpy(out, pixel, sizeof pixel);
        }
    }
}

template <class Word>
bool convertWords(const Pair_t& pair, std::array<uint32_t, 3> fieldBits) {
    const auto encoding = encodingOf(pair.to);
    // The loop steps by one word in the source and three samples in the target, so the source
    // pixel must be exactly as wide as the word, and the target must have three channels and no
    // spare bits.
    if (pair.to.channels != 3 || pair.to.extraBits != 0 || pair.from.bits() != 8 * sizeof(Word)) {
        return false;
    }
    // Any other encoding, or none, selects no function, and the target is not begun.
    const auto unpack = encoding == Encoding::U8    ? unpackWords<Word, uint8_t>
                        : encoding == Encoding::U16 ? unpackWords<Word, uint16_t>
                        : encoding == Encoding::F32 ? unpackWords<Word, float>
                                                    : nullptr;
    if (unpack) {
        unpack(pair, fieldBits);
    }
    return unpack != nullptr;
}

bool convertSamples(const Pair_t& pair) {
    if (pair.from.has(Packed)) {
        // With three fields of 5 bits, the top bit of the 16-bit word is left out.
        return convertWords<uint16_t>(pair, {5, pair.from.bitsPerPixel == 16 ? 6u : 5u, 5});
    }
    if (pair.from.bitsPerChannel() == 10 && pair.from.channels == 3) {
        return convertWords<uint32_t>(pair, {10, 10, 10});
    }
    if (pair.from.bits() == 1) {
        // If only one side erases to ones, the ramp runs backwards, so that erased pixels stay
        // erased.
        return convertRamp(pair, pair.from.has(EraseOnes) != pair.to.has(EraseOnes));
    }
    const bool reverse = ordersDiffer(pair.from, pair.to);
    const bool keepsAlpha = pair.to.hasInterleavedAlpha();
    const auto samples = pair.samples();
    // Interleaved alpha may be dropped, but it is not made up for a source that lacks it, nor kept
    // when the channel order has to be reversed.
    if (!samples || colorChannels(pair.from) != colorChannels(pair.to) ||
        (keepsAlpha && (reverse || !pair.from.hasInterleavedAlpha()))) {
        return false;
    }
    const auto target = pair.denseTarget();
    return target && cvtSamples(*samples, *target, pair.size(), pair.to.channels, reverse);
}

bool isSameSamples(const Format& a, const Format& b) {
    // Only flags that change how the bits are read matter here. Alpha is not among them, so a
    // plain 8-bit channel can be copied straight into an 8-bit alpha plane.
    constexpr gphPlaneFormatFlags kMeaning =
        Indexed | Reversed | ScRgb | Half | Float | Fixed | SharedExponent | Packed;
    return (a.flags & kMeaning) == (b.flags & kMeaning) && a.bitsPerPixel == b.bitsPerPixel &&
           a.channels == b.channels && a.extraBits == b.extraBits;
}

bool convertPixels(const Pair_t& pair) {
    if (isSameSamples(pair.from, pair.to)) {
        pair.target.copyRect(pair.to, pair.source, pair.target.bounds());
        // Copied indices mean nothing without the palette they point into.
        pair.target.palette = pair.source.palette;
        return true;
    }
    // Comes before the palette test, so that an indexed source can give its alpha too. A 1-bit
    // target takes the alpha, not the colour, of a source that has any.
    if (pair.to.isAlphaOnly() || (pair.from.has(Alpha) && pair.to.bits() == 1)) {
        return convertAlpha(pair);
    }
    return pair.from.has(Indexed) ? convertPaletted(pair) : convertSamples(pair);
}

bool convertUniform(const Pair_t& pair) {
    // Erased and inked carry over, unless they are white and black on one side only.
    const bool sameWhite = pair.from.has(EraseOnes | EraseScRgbOne) == pair.to.has(EraseOnes | EraseScRgbOne);
    if (!pair.source.isConstant() && (sameWhite || pair.from.bits() == 1)) {
        pair.source.isInked() ? pair.target.setInked() : pair.target.setErased();
        return true;
    }
    // In the remaining cases one pixel is written out and converted like a plane of its own, and
    // its bytes become the target's constant.
    Plane pixel = pair.source, result{.width = 1, .height = 1};
    pixel.width = pixel.height = 1;
    if (!convertPixels({pixel.withPixels(pair.from), pair.from, result, pair.to}) || !result.data) {
        return false;
    }
    if (pair.to.bits() < 8) {
        // A narrow pixel lies in the top bits of its byte and is moved to the bottom before it is
        // stored: for 1 bit, 0x80 becomes 1.
        result.data[0] >>= 8 - pair.to.bits();
    }
    pair.target.setConstant(result.data, (pair.to.bits() + 7) / 8);
    return true;
}

// Interleaved colour and alpha into a plane each.
bool convertPlanar(const Pair_t& color, const Pair_t& alpha) {
    color.target.flags.set(gphPlaneFlag::Premultiplied, color.source.isPremultiplied());
    if (color.from.has(Indexed)) {
        return hasUsablePalette(color) && splitIndexed(color, pixelsOf(*color.source.palette, color.to), alpha);
    }
    const auto samples = color.samples();
    // The source pixel must hold exactly one sample more than the target's colour, such as 4 for
    // 3; that one is the alpha.
    if (!samples || samples->samplesPerPixel != color.to.channels + 1u) {
        return false;
    }
    const auto colorTarget = color.denseTarget(), alphaTarget = alpha.denseTarget();
    return colorTarget && alphaTarget &&
           cvtSplit(*samples, *colorTarget, *alphaTarget, color.size(), ordersDiffer(color.from, color.to));
}

}  // namespace

bool gphPlane_t::convert(const gphPlane_t& source, const Format& sourceFormat, gphPlane_t& target,
                         const Format& targetFormat) {
    // A target without storage wants no pixels, so passing over it counts as success and does not
    // fail the whole bitmap.
    if (target.has(gphPlaneFlag::NoStorage)) {
        return true;
    }
    if (!source.hasContent() || source.isRunLength()) {
        return false;
    }
    // The flag speaks of colour, so it is not handed on to a plane that holds only alpha.
    target.flags.set(gphPlaneFlag::Premultiplied, source.isPremultiplied() && !targetFormat.isAlphaOnly());
    const Pair_t pair{source, sourceFormat, target, targetFormat};
    return source.isOneValue() ? convertUniform(pair) : convertPixels(pair);
}

bool gphBitmap::convert(const gphBitmap& source, gphBitmap& target, bool alphaOnly) {
    const gphFormat_t &from = source.format_, &to = target.format_;
    const uint32_t sourceAlpha = from.alphaPlane(), targetAlpha = to.alphaPlane();
    const auto pairOf = [&](uint32_t sourceIndex, uint32_t index) {
        return Pair_t{source.planes_[sourceIndex], from.planes[sourceIndex], target.planes_[index], to.planes[index]};
    };
    if (!alphaOnly) {
        // Done first, because neither the split nor the loop over the planes writes tags.
        convertTags(source, target, VNO_HINT_TYPE_IMAGE);
        // One pass over interleaved pixels can fill both target planes. If the source is uniform,
        // or the alpha target has no storage, the loop below handles each target plane separately.
        const bool splits = from.planes[0].hasInterleavedAlpha() && targetAlpha > 0 && targetAlpha < to.planeCount;
        if (splits && source.planes_[0].data && !source.planes_[0].isUniform() &&
            !target.planes_[targetAlpha].has(gphPlaneFlag::NoStorage)) {
            return convertPlanar(pairOf(0, 0), pairOf(0, targetAlpha));
        }
    }

    bool converted = true;
    uint32_t nextColor = 0;
    for (uint32_t i = 0; i < to.planeCount; ++i) {
        uint32_t index = sourceAlpha;
        if (to.planes[i].isAlphaOnly()) {
            if (index == from.planeCount || !source.planes_[index].hasContent()) {
                target.planes_[i].setInked();
                continue;
            }
        } else if (alphaOnly || to.planes[i].has(Tag)) {
            continue;
        } else {
            // Colour planes are matched in order, past those that hold only alpha. If the source
            // has alpha first and colour second, the target's first colour plane takes source
            // plane 1.
            while (nextColor < from.planeCount && from.planes[nextColor].isAlphaOnly()) {
                ++nextColor;
            }
            index = nextColor++;
        }
        // A failure does not end the loop, so the other planes are still converted. The index is
        // tested first, because the source may run out of colour planes.
        converted &= index < from.planeCount &&
                     Plane_t::convert(source.planes_[index], from.planes[index], target.planes_[i], to.planes[i]);
    }
    return converted;
}

void gphBitmap::convertTags(const gphBitmap& source, gphBitmap& target, gphHints hints) {
    const uint32_t index = target.format_.tagPlane(), sourceIndex = source.format_.tagPlane();
    if (index == target.format_.planeCount) {
        return;
    }
    Plane_t& tags = target.planes_[index];
    const Format& format = target.format_.planes[index];
    // Tags are copied between equal depths only. For any other depth the whole plane gets the tag
    // of the hints instead.
    if (sourceIndex < source.format_.planeCount && source.format_.planes[sourceIndex].bits() == format.bits()) {
        tags.ropBlit(format, source.planes_[sourceIndex], tags.bounds(), tags.bounds(), gphRop::Copy);
        tags.flags.set(gphPlaneFlag::Premultiplied, source.planes_[sourceIndex].isPremultiplied());
    } else {
        tags.fillFrom(format, Plane_t::setTag(hints, format), tags.bounds());
    }
}
