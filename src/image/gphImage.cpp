/*
 * Supplies an image's pixels from purgeable memory and decodes them when they are not there.
 * loadFormat settles the colour profile and the layout, on which pixels, palette and copies
 * depend. loadNative then picks a source: the whole image, a window kept for the grid, a sample of
 * the whole image, or a new decode through decodeInto. syncProfile drops what was made under
 * another profile or device state, and getClrCnvrted calls it before it looks for a copy. Kept
 * pixels may have been purged since their last use, so their validity is tested before they are
 * leased.
 */
#include "image/gphImage.h"

#include "common/cmnByteView.h"
#include "image/codec/xpsImageRowCore.h"
#include "image/gphImageClrCnvrted.h"
#include "image/gphImageTransformed.h"
#include "package/opc/opcPackage.h"
#include "render/color/gphColorMgr.h"
#include "render/color/xpsProfile.h"

namespace {

constexpr uint32_t kWholeImageLevel = 112;
constexpr uint64_t kWorldPoints = 40'000, kWorldBytes = 320 << 10;
// Of the windows, and of the converted copies, of one image. They are searched for each brush in each band.
constexpr size_t kMaxKept = 32;

// On a multiple of 8 pixels, a plane of any depth starts with a whole byte.
cmnRect_t alignedWithin(const cmnRect_t& rect, const xpsImageGrid_t& grid) {
    // Clearing the low three bits rounds down, so a left edge of 13 becomes 8. The right edge
    // stays as it is.
    return cmnRect_t{rect.left & ~7, rect.top, rect.right, rect.bottom}.intersected(grid.bounds());
}

struct Profile_t {
    xpsProfile* part;
    gphProfileId id;
};

// Asks the colour manager anew at each call, so that syncProfile can notice a change of page
// profile by its id. A page without the profile in question gets sRGB.
Profile_t profileFor(gphAssumedProfile assumed, const gphColorMgr& colorMgr) {
    const auto standard = [&](gphProfileId id) { return Profile_t{colorMgr.standardProfile(id), id}; };
    const auto current = [&](xpsProfile* part) {
        return part ? Profile_t{part, part->id()} : standard(kGphProfileSrgb);
    };
    switch (assumed) {
        case gphAssumedProfile::PageRgb: return current(colorMgr.profileRgb());
        case gphAssumedProfile::PageCmyk: return current(colorMgr.profileCmyk());
        case gphAssumedProfile::ScRgb: return standard(kGphProfileScRgb);
        case gphAssumedProfile::Gray: return standard(kGphProfileSgray);
        default: return standard(kGphProfileScGray);
    }
}

}  // namespace

gphImage::gphImage(gphMemMgr& memMgr, cmnStringView name, opcPartType_t type, opcPackage& package,
                   gphColorMgr& colorMgr, std::shared_ptr<xpsImageBudget> budget)
    : xpsImage(name, type, package, std::move(budget)),
      memMgr_(memMgr),
      colorMgr_(colorMgr),
      whole_(memMgr, kWholeImageLevel) {}

gphImage::gphImage(gphMemMgr& memMgr, cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package,
                   gphColorMgr& colorMgr, std::shared_ptr<xpsImageBudget> budget)
    : xpsImage(name, std::move(stream), type, package, std::move(budget)),
      memMgr_(memMgr),
      colorMgr_(colorMgr),
      whole_(memMgr, kWholeImageLevel) {}

gphImage::~gphImage() = default;

gphImage::Window_t::Window_t(const xpsImageGrid_t& of, gphMemMgr& memMgr)
    : grid(of), pixels(memMgr, kWholeImageLevel) {}

void gphImage::setPriorities(uint32_t own, uint32_t converted) {
    whole_.setPriority(own);
    for (Window_t& window : windows_) {
        window.pixels.setPriority(own);
    }
    for (const auto& copy : converted_) {
        copy->setPriority(converted);
    }
    for (const auto& tile : transformed_) {
        tile->setPriority(own);
    }
}

uint32_t gphImage::addRef(uint32_t count) {
    const uint32_t references = xpsImage::addRef(count);
    if (references == 1) {
        setPriorities(kGphPriorityClass1, kGphPriorityClass0);
    }
    return references;
}

// The pixels are not freed here. They only move to another purge class, so an image that is used
// again soon may still find them.
uint32_t gphImage::release(uint32_t count) {
    const uint32_t references = xpsImage::release(count);
    if (references == 0) {
        setPriorities(kGphPriorityClass2, kGphPriorityClass2);
    }
    return references;
}

// Throws rather than returning nothing, so callers use the result unchecked.
const xpsImageInfo_t& gphImage::header() {
    const xpsImageInfo_t* header = info();
    if (!header) {
        xpsImageThrow(cmnErrorCode::Failure, "gphImage::loadDim", "%ls: Could not retrieve image dimensions", name());
    }
    return *header;
}

cmnRect_t gphImage::bounds() {
    const pixSize_t size = header().size;
    return {0, 0, size.width, size.height};
}

// Viewbox lengths are in 1/96 inch: at 300 dpi, 96 units become 300 pixels. A resolution close to
// 96 leaves the lengths untouched, which spares them the rounding.
bool gphImage::loadDim(const cmnRectF_t& viewbox, cmnRectF_t& pixels, cmnRectF_t& clipped) {
    const cmnPoint_t dpi = header().resolution;
    const auto scaled = [](float length, float resolution) {
        return cmnIsNear(resolution, 96) ? length : length / 96 * resolution;
    };
    const cmnPoint_t corner{scaled(viewbox.left, dpi.x), scaled(viewbox.top, dpi.y)};
    pixels = {corner.x, corner.y, corner.x + scaled(viewbox.width(), dpi.x),
              corner.y + scaled(viewbox.height(), dpi.y)};
    clipped = pixels.intersected(cmnRectF_t::from(bounds()));
    // Files round their resolution, so a Viewbox of the whole image can pass it by a sliver. Left out, that would show.
    // It is the Viewbox that says what a sliver is: a pixel of a large image is none to a small part of it.
    constexpr float kSliver = 1.0f / 2048;
    // The tolerance follows the viewbox: one 4,096 pixels wide may pass the image by 2 pixels, one
    // 512 wide by a quarter of a pixel.
    const auto dropSliver = [](float& edge, float own, float length) {
        if (std::fabs(edge - own) <= length * kSliver) {
            edge = own;
        }
    };
    if (!clipped.isEmpty()) {
        // Measured before any edge moves, so that a corrected left edge does not alter the
        // tolerance of the right one.
        const float width = pixels.width(), height = pixels.height();
        dropSliver(pixels.left, clipped.left, width);
        dropSliver(pixels.top, clipped.top, height);
        dropSliver(pixels.right, clipped.right, width);
        dropSliver(pixels.bottom, clipped.bottom, height);
    }
    // An exact comparison will do, because dropSliver copies the clipped edge into the viewbox's.
    return clipped == pixels;
}

// Gives null when there is no profile, or one without channels; loadFormat then assumes one. A
// profile whose facts cannot be read is an error instead.
xpsProfile* gphImage::loadEmbedded() {
    constexpr const char* kFunction = "gphImage::loadEmbedded";
    const std::vector<uint8_t>& bytes = header().profile;
    if (bytes.empty()) {
        return nullptr;
    }
    // A picture that was cut into strips carries the same profile in each; one part means one colour world.
    const size_t hash = std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    // The part's name comes from a hash of the bytes, so equal profiles in different images ask
    // the cache for the same name.
    auto* own = opcPartAs<xpsProfile>(package().cache().createFromBytes(cmnFormatW(u"@icc.image.%X", hash), bytes,
                                                                        opcPartType_t::IccProfile, package()));
    uint32_t channels = 0, colorSpace = 0;
    if (!own || !own->getChannels(channels) || !own->getColorSpace(colorSpace)) {
        xpsImageThrow(cmnErrorCode::Failure, kFunction, "Failed to get component count from profile. part: %ls",
                      name());
    }
    if (channels == 0) {
        return nullptr;
    }
    // A profile that calls itself sRGB is replaced by the standard one, and so needs no table of
    // its own.
    xpsProfile* profile = colorSpace == cmnTag("sRGB") ? colorMgr_.profileSrgb() : own;
    if (profile->id() == kGphProfileNone) {
        // Colour management builds a table for it, and keeps that.
        const uint64_t scale = channels > 3 ? 8 : 1;
        // Charged before addProfile does the work, and only while the profile has no id yet. With
        // four channels it comes to 320,000 points and 2.5 MiB.
        cmnSpend(cmnPrice::ProfilePoint, kWorldPoints * scale);
        worldClaim_.set(*this, kFunction, kWorldBytes * scale);
    }
    if (colorMgr_.addProfile(profile) == kGphProfileNone) {
        xpsImageThrow(cmnErrorCode::Failure, kFunction, "Failed to add embedded color profile.");
    }
    return profile;
}

// Also false for a null profile. loadFormat relies on that, and getAvgColor uses it to judge a
// brush's profile.
bool gphImage::fits(xpsProfile* profile) {
    gphProfileFacts_t facts;
    return profile && profile->getChannels(facts.channels) && profile->getColorSpace(facts.colorSpace) &&
           gphProfileFits(header().format, facts);
}

// Settled once, on the first call. If loadEmbedded throws, format_ stays empty and the next call
// tries again.
const gphFormat_t& gphImage::loadFormat() {
    if (!format_) {
        xpsProfile* embedded = loadEmbedded();
        if (!fits(embedded)) {
            assumed_ = gphAssumedProfileOf(header().format);
        }
        // Without an assumed profile, embedded has passed fits and cannot be null.
        const Profile_t profile = assumed_ ? profileFor(*assumed_, colorMgr_) : Profile_t{embedded, embedded->id()};
        profile_ = profile.part;
        format_ = gphNativeFormat(header());
        format_->colorSpace = profile.id;
        format_->id = colorMgr_.nextFormatId();
    }
    return *format_;
}

void gphImage::syncProfile() {
    // Native pixels do not depend on the device, so a new serial costs just the copies made from
    // them.
    if (std::exchange(deviceSerial_, colorMgr_.deviceSerial()) != colorMgr_.deviceSerial()) {
        transformed_.clear();
        converted_.clear();
    }
    // An image with a usable profile of its own does not follow the page. Before loadFormat has
    // run, assumed_ is empty too, and format_ is not touched.
    if (!assumed_) {
        return;
    }
    const Profile_t profile = profileFor(*assumed_, colorMgr_);
    profile_ = profile.part;
    if (profile.id == format_->colorSpace) {
        return;
    }
    format_->colorSpace = profile.id;
    format_->id = colorMgr_.nextFormatId();
    transformed_.clear();
    converted_.clear();
    // The samples would decode the same, but the kept bitmaps were allocated with the old format
    // and the palette was built for the old colour space.
    whole_.reset();
    windows_.clear();
    palette_.reset();
}

// What has been purged once would only push out whatever took its place, unless it is small.
bool gphImage::hasRoomFor(uint64_t bytes, bool wasPurged) const {
    // With a budget of 64 MB and 10 MB available, a first attempt may take 64 MB, but one after a
    // purge only 10 MB. If just 1 MB is available, up to 4 MB still pass.
    return bytes <= (wasPurged ? std::max(memMgr_.available(), memMgr_.budget() / 16) : memMgr_.budget());
}

bool gphImage::keepsWhole() {
    // Pixels that exist without being valid have been purged, which makes hasRoomFor stricter.
    return whole_.isValid() || hasRoomFor(loadFormat().storageSize(bounds()), whole_.exists());
}

uint64_t gphImage::bytesOf(const cmnRect_t& rect, uint32_t copyBits) {
    // Multiplies before it divides, so a 1-bit copy of 1,000 pixels counts as 125 bytes and not as
    // 0.
    return loadFormat().storageSize(rect) + rect.pixelCount() * copyBits / 8;
}

// A plane that the bitmap lacks gives an empty buffer, which is how decodeInto passes on that
// there is no alpha. The buffer points into the bitmap and must not outlive it.
xpsImageBuffer_t gphImage::bufferOf(const gphBitmap& bitmap, uint32_t plane) {
    if (plane >= bitmap.format().planeCount) {
        return {};
    }
    const gphPlane_t& record = bitmap.plane(plane);
    return {record.data, record.stride * record.height, record.stride};
}

// Has an entry for every index of the pixels' depth; those that the file leaves out are black.
void gphImage::loadPalette() {
    const xpsImageFormat_t& pixels = header().format;
    std::vector<cmnColor_t> colors(paletteCount());
    uint32_t count = 0;
    if (!pixels.has(XPS_IMGFMT_INDEXED)) {
        colors = gphGrayRamp(pixels);
    } else if (!getPalette(colors, count)) {
        throw cmnException("gphImage::loadPalette", "No palette");
    }
    // TIFF marks its plain 16-bit entries as scRGB.
    cmnColor_t black;
    // The filler takes its channel count from the first entry, so that the entries added below
    // have the same layout as the file's.
    black.count = colors.front().count;
    black.flags = colors.front().flags.without(cmnColorFlag::ScRgb);
    for (cmnColor_t& color : colors) {
        color.flags = black.flags;
    }
    // Four bits per channel make 16 entries. If the file has 10 colours, the resize below adds 6
    // black ones.
    palette_ = std::make_unique<gphPalette>(1u << pixels.bitsPerChannel, format_->colorSpace);
    colors.resize(palette_->entries.size(), black);
    palette_->entries = std::move(colors);
}

// Palette and premultiplication are recorded in the bitmap's plane and not in the format, so each
// new bitmap needs this after it is filled. The plane just borrows the palette, which is why
// syncProfile drops both together.
void gphImage::describeDecoded(gphPlane_t& color) {
    if (format_->planes[0].has(gphPlaneFormatFlag::Indexed)) {
        if (!palette_) {
            loadPalette();
        }
        color.palette = palette_.get();
    }
    color.flags.set(gphPlaneFlag::Premultiplied, header().format.has(XPS_IMGFMT_PREMULTIPLIED));
}

// The list runs from the window used last to the one unused longest, and a further grid beyond
// kMaxKept pushes out the one at the end. Splicing moves a window to the front without copying its
// pixels.
gphImage::Window_t& gphImage::windowOf(const xpsImageGrid_t& grid) {
    if (const auto known = std::ranges::find(windows_, grid, &Window_t::grid); known != windows_.end()) {
        windows_.splice(windows_.begin(), windows_, known);
    } else {
        if (windows_.size() == kMaxKept) {
            windows_.pop_back();
        }
        windows_.emplace_front(grid, memMgr_);
    }
    return windows_.front();
}

// A decoder can go on, but it goes back only by starting again. When the bands make it do so, because the image is
// turned, flipped, aslant or interlaced, this takes in what the next bands will want, as far as there is room. A small
// grid is taken whole, for the other brushes that show the image at that size.
cmnRect_t gphImage::windowAround(const Window_t& window, const cmnRect_t& rect) {
    const cmnRect_t all = window.grid.bounds(), &last = window.lastNeeded;
    if (const uint64_t bytes = format_->storageSize(all);
        window.grid != wholeGrid() && bytes <= memMgr_.budget() / 4 && hasRoomFor(bytes, window.pixels.exists())) {
        return all;
    }
    // On the first request there is no earlier band to tell the direction from, so nothing is
    // added.
    if (last.isEmpty()) {
        return rect;
    }
    // The source rows that this band needs again. If the last band ended at row 520 and this one
    // starts at 500, that is 20 rows; below zero, the bands do not touch. While bands move down
    // and this stays within kRecentBytes, no margin is needed.
    const int64_t overlap = window.grid.sourceOf(last).bottom - window.grid.sourceOf(rect).top;
    if (!header().format.has(XPS_IMGFMT_INTERLACED) && rect.top > last.top &&
        overlap * int64_t(header().format.rowBytes(header().size.width)) <= int64_t(xpsImageRowCore::kRecentBytes)) {
        return rect;
    }
    // On every side but those that the bands move away from.
    const auto grown = [&](int64_t by) {
        // An edge that has moved inwards stays put; others grow. When a band goes from 200..300 to
        // 100..200, the left edge moves out and is extended, while the right edge moves in and
        // stays at 200. The sum is 64 bits wide and is clamped, because the margins tried are
        // huge.
        const auto edge = [by](int32_t now, int32_t before, int64_t outwards) {
            return cmnSaturate<int32_t>(now + ((now - before) * outwards < 0 ? 0 : by * outwards));
        };
        return alignedWithin({edge(rect.left, last.left, -1), edge(rect.top, last.top, -1),
                              edge(rect.right, last.right, 1), edge(rect.bottom, last.bottom, 1)},
                             window.grid);
    };
    int64_t margin = 0;
    // Builds the largest margin that keeps the window within three quarters of the budget, from
    // the highest bit down. If 300 is the most that fits, the steps 256, 32, 8 and 4 are kept. The
    // margin stays 0 when not even one pixel more fits.
    for (int64_t step = 1 << 30; step > 0; step /= 2) {
        margin += format_->storageSize(grown(margin + step)) <= memMgr_.budget() / 4 * 3 ? step : 0;
    }
    return grown(margin);
}

gphBitmapLease gphImage::loadNative(const xpsImageGrid_t& grid, const cmnRect_t& needed) {
    const cmnRect_t rect = alignedWithin(needed, grid);
    // A request for all pixels goes into whole_ even without room for it, and decodeInto then
    // claims the excess. keepsWhole is called first in any case, as it also loads the format that
    // the steps below use unchecked.
    if (const bool keeps = keepsWhole(); grid == wholeGrid() && (keeps || rect == bounds())) {
        return whole_.isValid() ? whole_.lease() : decodeInto(&whole_, grid, bounds());
    }
    Window_t& window = windowOf(grid);
    if (window.pixels.isValid() && window.rect.contains(rect)) {
        window.lastNeeded = rect;
        return window.pixels.lease();
    }
    // Sampling pays while the whole image is there or has not been tried. Once purged, it would
    // have to be decoded in full again for a mere sample.
    if (keepsWhole() && (whole_.isValid() || !whole_.exists())) {
        return sampleWhole(grid, rect);
    }
    const cmnRect_t around = windowAround(window, rect);
    // Must follow windowAround, which reads the previous value to tell which way the bands move.
    window.lastNeeded = rect;
    // With nothing gained around the band, the pixels last just as long as the lease, unless they
    // are the complete grid and there is room to keep that.
    if (around == rect && (rect != grid.bounds() || !hasRoomFor(format_->storageSize(rect), false))) {
        return decodeInto(nullptr, grid, rect);
    }
    // May change ahead of the decode, because the rectangle counts only while the pixels are
    // valid, and a failed decode leaves them reset.
    window.rect = around;
    window.pixels.reset();
    return decodeInto(&window.pixels, grid, around);
}

gphBitmapLease gphImage::sampleWhole(const xpsImageGrid_t& grid, const cmnRect_t& rect) {
    // Does not lead back here: a request for all pixels returns from the first branch of
    // loadNative.
    const gphBitmapLease whole = loadNative(bounds());
    gphBitmapLease target(new gphBitmapFeral(*format_, rect, memMgr_));
    for (uint32_t i = 0; i < format_->planeCount; ++i) {
        // Works out the columns once for a plane, then applies them to each row. Target rows count
        // from the top of rect, source rows from the top of the image.
        const xpsImageSampler sample(grid.columns, rect.left, rect.right, format_->planes[i].bits());
        cmnSpend(cmnPrice::Byte, sample.bytes() * uint64_t(rect.height()));
        for (int32_t y = rect.top; y < rect.bottom; ++y) {
            sample(target->plane(i).rows().row(y - rect.top), whole->plane(i).rows().row(grid.rows.at(y)));
        }
    }
    describeDecoded(target->plane(0));
    return target;
}

// Without a keeper the pixels last as long as the lease.
gphBitmapLease gphImage::decodeInto(gphImagePixels* keeper, const xpsImageGrid_t& grid, const cmnRect_t& rect) {
    constexpr const char* kFunction = "gphImage::loadNative";
    const uint64_t bytes = format_->storageSize(rect);
    // An image that went beyond the pool stays only until another is decoded.
    memMgr_.makeRoom(0);
    xpsImageClaim claim;
    // Pixels that the pool can hold cost no claim. Those without a keeper, or larger than the
    // budget, are claimed in full until this function ends.
    claim.set(*this, kFunction, keeper && bytes <= memMgr_.budget() ? 0 : bytes);
    try {
        if (gphIsDrawable(header().format)) {
            cmnSpend(cmnPrice::CopiedByte, bytes);
            gphBitmapLease target =
                keeper ? keeper->allocate(*format_, rect) : gphBitmapLease(new gphBitmapFeral(*format_, rect, memMgr_));
            const xpsImageBuffer_t color = bufferOf(*target, 0), alpha = bufferOf(*target, 1);
            if (grid == wholeGrid() ? decode(rect, color, alpha) : decodeSampled(grid, rect, color, alpha)) {
                describeDecoded(target->plane(0));
                if (keeper) {
                    // Set only after the decoder has succeeded, so that half-filled pixels are
                    // never leased from the keeper.
                    keeper->setValid();
                }
                return target;
            }
        }
    } catch (const std::exception& exception) {
        // An exception, a decoder that returns false and a format that cannot be drawn all end in
        // the same error below, after the keeper has been reset.
        cmnErrorLog::RecordCaught(cmnErrorCategory::Image, kFunction, exception);
    }
    if (keeper) {
        keeper->reset();
    }
    xpsImageThrow(cmnErrorCode::Failure, kFunction, "decode failed; uri: %ls", name());
}

gphImageClrCnvrted& gphImage::getClrCnvrted(const gphFormat_t& format, xpsProfile* profile, const xpsImageGrid_t& grid,
                                            const cmnRect_t& needed) {
    // Comes before the search, since it may empty the list.
    syncProfile();
    // An image that is decoded band by band would otherwise leave an entry behind for each band.
    copyWasPurged_ |= std::erase_if(converted_, [](const auto& copy) { return !copy->isConverted(); }) > 0;
    for (const auto& copy : converted_) {
        if (copy->serves(format, profile, grid, needed)) {
            return *copy;
        }
    }
    // Drops the copy made first, whether or not it was used lately, and has hasRoomFor judge later
    // whole copies more strictly.
    if (converted_.size() == kMaxKept) {
        converted_.erase(converted_.begin());
        copyWasPurged_ = true;
    }
    // A copy of the whole image is made only if the native pixels are kept whole as well;
    // otherwise it covers just the aligned band. The new entry is still unconverted, and if the
    // caller leaves it so, the next call removes it.
    const bool whole = grid == wholeGrid() && keepsWhole() && hasRoomFor(format.storageSize(bounds()), copyWasPurged_);
    return *converted_.emplace_back(std::make_unique<gphImageClrCnvrted>(
        *this, format, profile, grid, whole ? bounds() : alignedWithin(needed, grid)));
}

// An uncached image belongs to its reference and is deleted here. A cached one belongs to
// transformed_ and goes when its release() returns true. The cast is unchecked, so the flag must
// match the object.
void gphImage::releaseTransformed(gphImageTransformed* transformed, bool cached) noexcept {
    if (!cached) {
        delete transformed;
    } else if (static_cast<gphImageTransformedCached*>(transformed)->release()) {
        std::erase_if(transformed_, [=](const auto& tile) { return tile.get() == transformed; });
    }
}
