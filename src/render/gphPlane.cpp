/*
 * Fills, copies and combines the pixels of one bitmap plane, and puts off work on memory while the
 * plane's flags can express its value. A drawing call cuts its rectangle to the plane, brings the
 * memory in step with the flags through materialize, beginDrawing or beginOverwriting, and then
 * hands a surface to the kernels. fillFrom serves uniform sources and copyRect drawn ones; ropBlit
 * reduces a raster operation to a flag change, a fill or a blit. The uniform marks and the drawn
 * count are the shared state, and writeValue changes neither, so its callers must settle both.
 */
#include "render/gphPlane.h"

#include <xpsfilter/vnoConstants.h>

#include <cstring>

#include "common/cmnErrorLog.h"
#include "kernels/blit/bltRop.h"
#include "kernels/planes/cvtSamples.h"
#include "render/gphMemMgr.h"

namespace {

using Format = gphPlaneFormat_t;
using FormatFlag = gphPlaneFormatFlag;

// The value is repeated over 64 bytes so that a kernel can read a whole pixel from its start,
// whatever the number of channels.
template <class Sample>
constexpr std::array<Sample, 32> repeated(Sample sample) {
    std::array<Sample, 32> pixel{};
    pixel.fill(sample);
    return pixel;
}
constexpr auto kZeros = repeated<uint16_t>(0);
constexpr auto kOnes = repeated<uint16_t>(0xFFFF);
constexpr auto kScRgbBlack = repeated(kScRgbZero);
constexpr auto kScRgbWhite = repeated(kScRgbOne);

const uint8_t* bytesOf(const std::array<uint16_t, 32>& pixel) { return reinterpret_cast<const uint8_t*>(pixel.data()); }

const uint8_t* eraseValue(const Format& format) {
    return bytesOf(format.has(FormatFlag::EraseScRgbOne) ? kScRgbWhite
                   : format.has(FormatFlag::EraseOnes)   ? kOnes
                                                         : kZeros);
}

const uint8_t* inkValue(const Format& format) {
    return bytesOf(format.has(FormatFlag::InkScRgbZero) ? kScRgbBlack
                   : format.has(FormatFlag::InkOnes)    ? kOnes
                                                        : kZeros);
}

bool isPacked(const Format& format) { return format.bits() >= 1 && format.bits() <= 4; }
// Depths such as 5 or 12 bits fail this test, and writeValue and copyRect then leave the pixels
// alone.
bool hasKernels(const Format& format) { return isPacked(format) || (format.bits() != 0 && format.bits() % 8 == 0); }

// The result has no size and no memory, so it serves only as a source whose value is read from its
// flags.
gphPlane_t uniformPlane(bool inked) {
    gphPlane_t plane;
    inked ? plane.setInked() : plane.setErased();
    return plane;
}

template <class Action>
void forEachMargin(const cmnRect_t& bounds, const cmnRect_t& rect, Action action) {
    // With bounds 0,0,10,10 and rect 2,3,6,8 the strips are 0,0,10,3 above, 0,3,2,8 left, 6,3,10,8
    // right and 0,8,10,10 below: 80 pixels, none visited twice. A rect that misses the bounds
    // leaves the whole of them as margin.
    const cmnRect_t hole = rect.intersected(bounds);
    if (hole.isEmpty()) {
        action(bounds);
        return;
    }
    for (const cmnRect_t& margin : {cmnRect_t{bounds.left, bounds.top, bounds.right, hole.top},
                                    cmnRect_t{bounds.left, hole.top, hole.left, hole.bottom},
                                    cmnRect_t{hole.right, hole.top, bounds.right, hole.bottom},
                                    cmnRect_t{bounds.left, hole.bottom, bounds.right, bounds.bottom}}) {
        if (!margin.isEmpty()) {
            action(margin);
        }
    }
}

// Where a point that belongs to the corner of `whole` goes when only `part` is drawn.
pixPoint_t follow(pixPoint_t point, const cmnRect_t& whole, const cmnRect_t& part) {
    // If the whole starts at x = 10 and the part at 13, point x = 2 becomes 5. The sum is taken in
    // 64 bits and saturated, so extreme coordinates cannot wrap.
    return {cmnSaturate<int32_t>(int64_t(point.x) + part.left - whole.left),
            cmnSaturate<int32_t>(int64_t(point.y) + part.top - whole.top)};
}

pixCoverage_t follow(const pixCoverage_t& coverage, const cmnRect_t& whole, const cmnRect_t& part) {
    return {coverage.mask,
            follow(coverage.point, whole, part),
            {coverage.runs.rowEnds, coverage.runs.transitions, follow(coverage.runs.point, whole, part)}};
}

// The area that a plane spans when its pixel `from` is laid on the corner of `rect`.
cmnRect_t placed(const gphPlane_t& plane, pixPoint_t from, const cmnRect_t& rect) {
    // With from.x = 2 and rect.left = 10 the plane's left edge lies at 8.
    return plane.bounds().translated(int64_t(rect.left) - from.x, int64_t(rect.top) - from.y);
}

bool sameSize(const cmnRect_t& a, const cmnRect_t& b) { return a.width() == b.width() && a.height() == b.height(); }

cmnRect_t normalised(const cmnRect_t& rect) {
    return {std::min(rect.left, rect.right), std::min(rect.top, rect.bottom), std::max(rect.left, rect.right),
            std::max(rect.top, rect.bottom)};
}

// What a blit writes of the target: a stretched source is first cut to its plane, any other cuts the target.
cmnRect_t blitArea(const gphPlane_t& target, const gphPlane_t& source, const cmnRect_t& from, const cmnRect_t& to) {
    if (!from.intersects(source.bounds())) {
        return {};
    }
    const cmnRect_t area = normalised(to).intersected(target.bounds());
    // At equal sizes each target pixel has one source pixel, so the area must also end where the
    // source does.
    return sameSize(from, to) ? area.intersected(placed(source, {from.left, from.top}, to)) : area;
}

void fillPackedConstant(const pixSurface_t& surface, const cmnRect_t& rect, uint32_t sample,
                        const pixCoverage_t& coverage) {
    constexpr int32_t kTileWidth = 32;
    const int32_t bits = surface.bitsPerPixel;
    uint32_t words[4] = {};
    // Each sample goes in from its highest bit down, starting at the top of the word: 3 bits of
    // value 5 give 101101..., and 4 bits of value 3 give 0x33333333. Thirty-two pixels fill
    // exactly `bits` whole words, so the pattern repeats without a seam, and 4 words suffice for
    // the deepest packed format.
    for (int32_t bit = 0; bit < kTileWidth * bits; ++bit) {
        words[bit / 32] |= (sample >> (bits - 1 - bit % bits) & 1) << (31 - bit % 32);
    }
    const pixTile_t tile{{reinterpret_cast<const uint8_t*>(words), sizeof words}, {kTileWidth, 1}};
    planeTileFill(surface, rect, tile, {}, coverage);
}

// The pixels of a window of a run-length plane.
gphPlane_t expandRuns(const gphPlane_t& runs, const Format& format, const cmnRect_t& window) {
    // The new plane has no memory yet; blit allocates it through beginOverwriting. An unstretched
    // Copy is the one case in which blit decodes runs without calling back here, so this does not
    // recurse.
    gphPlane_t pixels;
    pixels.width = uint32_t(window.width());
    pixels.height = uint32_t(window.height());
    pixels.blit(format, runs, window, pixels.bounds(), gphRop::Copy);
    return pixels;
}

}  // namespace

void gphPlane_t::setConstant(const void* value, size_t size) {
    // The bytes are gathered in a local array first, so `value` may point into this plane's own
    // constant. Longer values are cut to 20 bytes and shorter ones padded with zeros.
    std::array<uint8_t, kConstantBytes> bytes{};
    std::memcpy(bytes.data(), value, std::min(size, kConstantBytes));
    constant = bytes;
    setUniform(gphPlaneFlag::Constant);
}

// An image hint wins over a text hint, and anything else counts as graphics. A packed format
// stores the number 1, 2 or 3 in its sample and ignores alpha.
gphPlane_t gphPlane_t::setTag(gphHints hints, const Format& format, const Format* alphaFormat,
                              const gphPlane_t* alpha) {
    enum Tag : uint8_t { Text = 1, Graphics = 2, Image = 3 };
    const Tag tag = hints & VNO_HINT_TYPE_IMAGE ? Image : hints & VNO_HINT_TYPE_TEXT ? Text : Graphics;
    uint8_t value[3] = {};
    if (isPacked(format)) {
        value[0] = tag;
    } else {
        // One channel for each kind of object, so that tags can be blended like colours.
        const bool scaled = alpha && alphaFormat && alpha->isOneValue();
        // Text sets byte 0, graphics byte 1 and image byte 2. A uniform alpha of 128 gives 255 *
        // 128 / 255 = 128; without a one-value alpha the byte is 255.
        value[tag - Text] = uint8_t(pixDiv255(0xFFu * (scaled ? *alpha->valuePtr(*alphaFormat) : 0xFF)));
    }
    gphPlane_t plane;
    plane.setConstant(value, sizeof value);
    plane.drawn = 1;
    return plane;
}

const uint8_t* gphPlane_t::valuePtr(const Format& format) const {
    // The marks are tested before the memory because a uniform plane's memory may be stale. For a
    // constant the pointer leads into this object and is valid only as long as it lives.
    return isErased() ? eraseValue(format) : isInked() ? inkValue(format) : isConstant() ? constant.data() : data;
}

gphPlane_t gphPlane_t::withPixels(const Format& format) const {
    if (!isOneValue() && data) {
        return isRunLength() ? expandRuns(*this, format, bounds()) : *this;
    }
    gphPlane_t copy = *this;
    // These flags would make materialize return early or describe memory that the copy is about to
    // give up. With data null it allocates its own, and the original's pixels stay untouched.
    copy.flags.clear(gphPlaneFlag::Borrowed | gphPlaneFlag::RunLength | gphPlaneFlag::NoStorage);
    copy.data = nullptr;
    copy.materialize(format);
    return copy;
}

void gphPlane_t::getLocalStorage(const Format& format) {
    if (data) {
        return;
    }
    const uint64_t size = format.storageSize(width, height);
    localStorage = gphAllocate(size);
    if (!localStorage) {
        cmnErrorLog::Throw(cmnErrorCategory::Image, cmnErrorCode::NoMemory, "gphBitmap::Plane_t::getLocalStorage",
                           "Unable to allocate memory for plane data; sz: %u", size);
    }
    data = localStorage.get();
    stride = format.rowBytes(width);
    flags.clear(gphPlaneFlag::Borrowed);
    // Fresh memory has unknown content, so the count must not be 0, or erase would take the memory
    // for already erased and skip it.
    drawn = 1;
    // A plane that had no value either is defined as erased, which gives its unknown memory a
    // meaning.
    if (!isOneValue()) {
        setErased();
    }
}

void gphPlane_t::materialize(const Format& format) {
    if (!isDrawable()) {
        return;
    }
    getLocalStorage(format);
    if (isErased()) {
        erase(format);
    } else if (isOneValue()) {
        // The plane is its own value here, so its marks must last until this call is done.
        writeValue(format, *this, bounds());
        // Older memory may still have a count of 0 from its last erase, which would be a false
        // promise now that another value has been written.
        drawn = std::max(drawn, 1u);
    }
    flags.clear(kUniformMarks);
}

void gphPlane_t::beginOverwriting(const Format& format, const cmnRect_t& rect) {
    getLocalStorage(format);
    // Just the margins receive the old value, since the caller replaces the rest. Erased memory
    // with a count of 0 already holds it there too. Callers check isDrawable() first.
    if (isOneValue() && !(isErased() && drawn == 0)) {
        forEachMargin(bounds(), rect, [&](const cmnRect_t& margin) { writeValue(format, *this, margin); });
    }
    // The marks go before beginDrawing, which would otherwise materialize the plane and write the
    // whole of it.
    flags.clear(kUniformMarks);
    beginDrawing(format);
}

void gphPlane_t::writeValue(const Format& format, const gphPlane_t& value, const cmnRect_t& rect, pixPoint_t phase,
                            const pixCoverage_t& coverage) {
    if (!hasKernels(format) || rect.isEmpty()) {
        return;
    }
    const uint8_t* pixel = value.valuePtr(format);
    // Constants are tested before the other one-value planes because a packed constant can mix
    // ones and zeros, while erase and ink values need a single bit. The phase matters only for the
    // packed tile in the last branch.
    if (!isPacked(format)) {
        planeFill(surface(format), rect, pixel, coverage);
    } else if (value.isConstant()) {
        fillPackedConstant(surface(format), rect, *pixel, coverage);
    } else if (value.isOneValue()) {
        planeFillBits(surface(format), rect, *pixel != 0, coverage);
    } else {
        planeTileFill(surface(format), rect, {value.rows(), value.size()}, phase, coverage);
    }
}

void gphPlane_t::erase(const Format& format) {
    if (!isDrawable()) {
        return;
    }
    if (!data) {
        setErased();
        return;
    }
    if (drawn != 0) {
        // The ends of a borrowed plane's rows may be somebody else's pixels.
        if (has(gphPlaneFlag::Borrowed) || format.has(FormatFlag::EraseScRgbOne)) {
            writeValue(format, uniformPlane(false), bounds());
        } else {
            // One repeated byte can stand for the erase value because here it is all zeros or all
            // ones. The padding at the row ends is overwritten too.
            std::memset(data, *eraseValue(format), stride * height);
        }
    }
    // This count lets later erases return early and spares beginOverwriting its margins.
    drawn = 0;
    flags.clear(kUniformMarks);
}

void gphPlane_t::eraseRect(const Format& format, const cmnRect_t& rect) { fillFrom(format, uniformPlane(false), rect); }

void gphPlane_t::fill(const Format& format, const cmnRect_t& rect) { fillFrom(format, uniformPlane(true), rect); }

void gphPlane_t::eraseOutside(const Format& format, const cmnRect_t& rect) {
    forEachMargin(bounds(), rect, [&](const cmnRect_t& margin) { eraseRect(format, margin); });
}

void gphPlane_t::fillOutside(const Format& format, const cmnRect_t& rect) {
    forEachMargin(bounds(), rect, [&](const cmnRect_t& margin) { fill(format, margin); });
}

void gphPlane_t::fillFrom(const Format& format, const gphPlane_t& source, const cmnRect_t& rect, pixPoint_t phase,
                          const pixCoverage_t& coverage) {
    const cmnRect_t area = rect.intersected(bounds());
    if (area.isEmpty() || !isDrawable() || !source.hasContent()) {
        return;
    }
    if (source.isErased()) {
        // A count of 0 proves nothing while a uniform mark is set: setInked() on freshly erased
        // memory leaves the count at 0.
        if (isErased() || (!isUniform() && drawn == 0)) {
            return;
        }
        if (area == bounds() && coverage.coversAll()) {
            erase(format);
            return;
        }
        // The pixels outside the area must keep their value, so it has to be in memory first.
        // Erasing does not raise the drawn count.
        materialize(format);
    } else if (!coverage.coversAll()) {
        // Pixels that the coverage leaves out keep their old value, so the area itself must be
        // valid too; beginOverwriting would leave it unwritten.
        beginDrawing(format);
    } else {
        beginOverwriting(format, area);
    }
    // Phase and coverage refer to the corner of the uncut rect. If its left edge is -3 and the
    // area starts at 0, phase x = 0 becomes 3 and the pattern stays in place.
    writeValue(format, source, area, follow(phase, rect, area), follow(coverage, rect, area));
}

void gphPlane_t::copyRect(const Format& format, const gphPlane_t& source, const cmnRect_t& rect, pixPoint_t from,
                          const pixCoverage_t& coverage) {
    // For a rect 10 wide at 0, from.x = 4 and a source 8 wide, the source spans -4 to 4, so
    // columns 0 to 3 are copied.
    const cmnRect_t area = rect.intersected(bounds()).intersected(placed(source, from, rect));
    if (area.isEmpty() || !isDrawable() || !source.data || !hasKernels(format)) {
        return;
    }
    coverage.coversAll() ? beginOverwriting(format, area) : beginDrawing(format);
    planeCopy(surface(format), area, source.rows(), follow(coverage, rect, area), follow(from, rect, area));
}

void gphPlane_t::setRect(const Format& format, const cmnRect_t& rect, bool inked) {
    if (inked ? isInked() : isErased()) {
        return;
    }
    // Covering the whole plane takes just a flag change, and the memory is left as it is. The
    // comparison relies on ropBlit passing a rectangle already cut to the bounds.
    if (rect == bounds()) {
        inked ? setInked() : setErased();
    } else {
        inked ? fill(format, rect) : eraseRect(format, rect);
    }
}

void gphPlane_t::ropBlit(const Format& format, const gphPlane_t& source, const cmnRect_t& from, const cmnRect_t& to,
                         gphRop rop) {
    const cmnRect_t area = normalised(to).intersected(bounds());
    if (area.isEmpty() || !source.hasContent() || !isDrawable()) {
        return;
    }
    // The operations work on bits, while the marks speak of ink and erasure, so the format decides
    // which of the two means ones.
    const bool inkIsOnes = format.has(FormatFlag::InkOnes);
    const auto isAllOnes = [&](const gphPlane_t& plane) { return inkIsOnes ? plane.isInked() : plane.isErased(); };
    const auto isAllZeros = [&](const gphPlane_t& plane) { return inkIsOnes ? plane.isErased() : plane.isInked(); };

    if (source.isErased() || source.isInked()) {
        const bool ones = isAllOnes(source);
        // And with ones, and AndNot or Or with zeros, leave D as it is. In the remaining cases the
        // result no longer depends on D: it is S, or its inverse for NotCopy and AndNot. Ones with
        // AndNot, for example, give D & ~1 = 0.
        const bool changesNothing = rop == gphRop::And ? ones : (rop == gphRop::AndNot || rop == gphRop::Or) && !ones;
        const bool inverts = rop == gphRop::NotCopy || rop == gphRop::AndNot;
        if (!changesNothing) {
            setRect(format, area, source.isInked() != inverts);
        }
    } else if (source.isUniform() && rop == gphRop::Copy) {
        fillFrom(format, source, area);
    } else if (source.isUniform()) {
        // A constant or a tile is first written out over the area. The temporary plane is no
        // longer uniform, so the second call goes on to the branches below.
        gphPlane_t pixels;
        pixels.width = uint32_t(area.width());
        pixels.height = uint32_t(area.height());
        pixels.fillFrom(format, source, pixels.bounds());
        ropBlit(format, pixels, pixels.bounds(), area, rop);
    } else if (isAllOnes(*this)) {
        // With D all ones, D | S stays ones, D & S is S and D & ~S is ~S. Turning And into Copy
        // lets blit overwrite the area without first writing the ones there.
        if (rop != gphRop::Or) {
            blit(format, source, from, to,
                 rop == gphRop::And      ? gphRop::Copy
                 : rop == gphRop::AndNot ? gphRop::NotCopy
                                         : rop);
        }
    } else if (isAllZeros(*this)) {
        // With D all zeros, And and AndNot leave zeros, and D | S is simply S.
        if (rop != gphRop::And && rop != gphRop::AndNot) {
            blit(format, source, from, to, rop == gphRop::Or ? gphRop::Copy : rop);
        }
    } else {
        blit(format, source, from, to, rop);
    }
}

void gphPlane_t::blit(const Format& format, const gphPlane_t& source, const cmnRect_t& from, const cmnRect_t& to,
                      gphRop rop) {
    const cmnRect_t area = blitArea(*this, source, from, to);
    if (area.isEmpty() || !isDrawable() || !source.data) {
        return;
    }
    const bool stretched = !sameSize(from, to);
    // The source pixel for the first pixel written, used when nothing is stretched: from.left = 0,
    // to.left = 10 and an area starting at 12 give 2.
    const pixPoint_t corner = follow(pixPoint_t{from.left, from.top}, to, area);
    const cmnRect_t window = stretched ? from.intersected(source.bounds())
                                       : cmnRect_t{0, 0, area.width(), area.height()}.translated(corner.x, corner.y);
    // A stretch keeps the uncut `to`, so that its scale does not depend on clipping. One to one,
    // window and area have been cut alike and match.
    const cmnRect_t& span = stretched ? to : area;
    const bool plainCopy = rop == gphRop::Copy && !stretched;

    if (source.isRunLength() && !plainCopy) {
        // Only the window is expanded. Its size is kept, so the second call stretches, or does
        // not, by the same ratio.
        const gphPlane_t pixels = expandRuns(source, format, window);
        blit(format, pixels, pixels.bounds(), span, rop);
    } else if (source.isRunLength()) {
        beginOverwriting(format, area);
        const gphRuns_t runs = source.runs();
        planeFillRuns1(surface(format),
                       {runs.transitions, runs.rowEnds, window.left, window.top, window.width(), window.height()},
                       area);
    } else if (plainCopy) {
        copyRect(format, source, area, corner);
    } else {
        // These operations may read the target or leave parts of it unwritten, so its old value
        // must be in memory.
        beginDrawing(format);
        pixSurface_t target = surface(format), pixels = source.surface(format);
        pixels.originX = window.left;
        pixels.originY = window.top;
        pixels.width = window.width();
        pixels.height = window.height();
        // The blit has no 3-bit form, but one to one the bits of a row can be taken singly.
        const int32_t split = format.bits() == 3 && !stretched ? 3 : 1;
        // Columns 2 to 5 at 3 bits become 6 to 15 at 1 bit. Depth, origin and width of both
        // surfaces must change together with the rectangles; with a split of 1 nothing changes.
        const auto inUnits = [split](const cmnRect_t& r) {
            return cmnRect_t{r.left * split, r.top, r.right * split, r.bottom};
        };
        for (pixSurface_t* plane : {&target, &pixels}) {
            plane->bitsPerPixel /= split;
            plane->originX *= split;
            plane->width *= split;
        }
        // The span may reach beyond the target when stretched, so the clip confines the writing to
        // the area.
        const cmnRect_t clip = inUnits(area);
        bltRop(target, pixels, inUnits(span), &clip, 1, uint32_t(rop));
    }
}
