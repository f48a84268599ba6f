#include "image/gphImage.h"

#include "common/cmnByteView.h"
#include "image/codec/xpsImageCore.h"
#include "image/gphImageClrCnvrted.h"
#include "image/gphImageTransformed.h"
#include "package/opc/opcPackage.h"
#include "render/color/gphColorMgr.h"
#include "render/color/xpsProfile.h"

namespace {

constexpr uint32_t kWholeImageLevel = 112;

struct Profile_t {
    xpsProfile* part;
    gphProfileId id;
};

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
                   gphColorMgr& colorMgr)
    : xpsImage(name, type, package),
      memMgr_(memMgr),
      colorMgr_(colorMgr),
      whole_(memMgr, kWholeImageLevel),
      window_(memMgr, kWholeImageLevel) {}

gphImage::gphImage(gphMemMgr& memMgr, cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package,
                   gphColorMgr& colorMgr)
    : xpsImage(name, std::move(stream), type, package),
      memMgr_(memMgr),
      colorMgr_(colorMgr),
      whole_(memMgr, kWholeImageLevel),
      window_(memMgr, kWholeImageLevel) {}

gphImage::~gphImage() = default;

void gphImage::setPriorities(uint32_t own, uint32_t converted) {
    whole_.setPriority(own);
    window_.setPriority(own);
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

uint32_t gphImage::release(uint32_t count) {
    const uint32_t references = xpsImage::release(count);
    if (references == 0) {
        setPriorities(kGphPriorityClass2, kGphPriorityClass2);
    }
    return references;
}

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

bool gphImage::loadDim(const cmnRectF_t& viewbox, cmnRectF_t& pixels, cmnRectF_t& clipped) {
    const cmnPoint_t dpi = header().resolution;
    const auto scaled = [](float length, float resolution) {
        return cmnIsNear(resolution, 96) ? length : length / 96 * resolution;
    };
    const cmnPoint_t corner{scaled(viewbox.left, dpi.x), scaled(viewbox.top, dpi.y)};
    pixels = {corner.x, corner.y, corner.x + scaled(viewbox.width(), dpi.x),
              corner.y + scaled(viewbox.height(), dpi.y)};
    clipped = pixels.intersected(cmnRectF_t::from(bounds()));
    return clipped == pixels;
}

xpsProfile* gphImage::loadEmbedded() {
    constexpr const char* kFunction = "gphImage::loadEmbedded";
    const std::vector<uint8_t>& bytes = header().profile;
    if (bytes.empty()) {
        return nullptr;
    }
    // A picture that was cut into strips carries the same profile in each; one part means one colour world.
    const size_t hash = std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    auto* own = dynamic_cast<xpsProfile*>(package().cache().createFromBytes(cmnFormatW(u"@icc.image.%X", hash), bytes,
                                                                            opcPartType_t::IccProfile, package()));
    uint32_t channels = 0, colorSpace = 0;
    if (!own || !own->getChannels(channels) || !own->getColorSpace(colorSpace)) {
        xpsImageThrow(cmnErrorCode::Failure, kFunction, "Failed to get component count from profile. part: %ls",
                      name());
    }
    if (channels == 0) {
        return nullptr;
    }
    xpsProfile* profile = colorSpace == cmnTag("sRGB") ? colorMgr_.profileSrgb() : own;
    if (colorMgr_.addProfile(profile) == kGphProfileNone) {
        xpsImageThrow(cmnErrorCode::Failure, kFunction, "Failed to add embedded color profile.");
    }
    return profile;
}

bool gphImage::fits(xpsProfile* profile) {
    gphProfileFacts_t facts;
    return profile && profile->getChannels(facts.channels) && profile->getColorSpace(facts.colorSpace) &&
           gphProfileFits(header().format, facts);
}

const gphFormat_t& gphImage::loadFormat() {
    if (!format_) {
        xpsProfile* embedded = loadEmbedded();
        if (!fits(embedded)) {
            assumed_ = gphAssumedProfileOf(header().format);
        }
        const Profile_t profile = assumed_ ? profileFor(*assumed_, colorMgr_) : Profile_t{embedded, embedded->id()};
        profile_ = profile.part;
        format_ = gphNativeFormat(header());
        format_->colorSpace = profile.id;
        format_->id = colorMgr_.nextFormatId();
    }
    return *format_;
}

void gphImage::syncProfile() {
    if (std::exchange(deviceSerial_, colorMgr_.deviceSerial()) != colorMgr_.deviceSerial()) {
        transformed_.clear();
        converted_.clear();
    }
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
    whole_.reset();
    window_.reset();
    palette_.reset();
}

cmnRect_t gphImage::sourceRect(const cmnRect_t& needed) {
    const cmnRect_t all = bounds();
    const uint64_t bytes = loadFormat().storageSize(uint32_t(all.right), uint32_t(all.bottom));
    // An image that has been purged once would only push out whatever took its place.
    if (bytes <= memMgr_.budget() && (!whole_.exists() || whole_.isValid() || bytes <= memMgr_.available())) {
        return all;
    }
    // On a multiple of 8 pixels, a plane of any depth starts with a whole byte.
    return cmnRect_t{needed.left & ~7, needed.top, needed.right, needed.bottom}.intersected(all);
}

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
    black.count = colors.front().count;
    black.flags = colors.front().flags.without(cmnColorFlag::ScRgb);
    for (cmnColor_t& color : colors) {
        color.flags = black.flags;
    }
    palette_ = std::make_unique<gphPalette>(1u << pixels.bitsPerChannel, format_->colorSpace);
    colors.resize(palette_->entries.size(), black);
    palette_->entries = std::move(colors);
}

void gphImage::describeDecoded(gphPlane_t& color) {
    if (format_->planes[0].has(gphPlaneFormatFlag::Indexed)) {
        if (!palette_) {
            loadPalette();
        }
        color.palette = palette_.get();
    }
    color.flags.set(gphPlaneFlag::Premultiplied, header().format.has(XPS_IMGFMT_PREMULTIPLIED));
}

// A decoder can go on, but it goes back only by starting again. When the bands make it do so, because the image is
// turned, flipped or interlaced, this takes in what the next bands will want, as far as there is room.
cmnRect_t gphImage::windowAround(const cmnRect_t& rect) {
    const cmnRect_t last = std::exchange(lastRect_, rect);
    const bool goesOn = rect.top >= last.top + last.height() / 2 && !header().format.has(XPS_IMGFMT_INTERLACED);
    const uint64_t bytes = format_->storageSize(uint32_t(rect.width()), uint32_t(rect.height()));
    const auto more = int64_t(memMgr_.budget() / 4 * 3 / std::max<uint64_t>(bytes, 1)) - 1;
    if (last.isEmpty() || goesOn || more <= 0) {
        return rect;
    }
    const auto towards = [&](int32_t from, int32_t to, int32_t length) {
        return to < from ? -more * length : more * length;
    };
    const bool sideways = std::abs(rect.left - last.left) > std::abs(rect.top - last.top);
    cmnRect_t window = rect.united(sideways ? rect.translated(towards(last.left, rect.left, rect.width()), 0)
                                            : rect.translated(0, towards(last.top, rect.top, rect.height())));
    window.left &= ~7;
    return window.intersected(bounds());
}

gphBitmapLease gphImage::loadNative(const cmnRect_t& rect) {
    loadFormat();
    if (whole_.isValid()) {
        return whole_.lease();
    }
    if (rect == bounds()) {
        return decodeInto(&whole_, rect);
    }
    if (window_.isValid() && windowRect_.contains(rect)) {
        lastRect_ = rect;
        return window_.lease();
    }
    windowRect_ = windowAround(rect);
    window_.reset();
    return decodeInto(windowRect_ == rect ? nullptr : &window_, windowRect_);
}

// Without a keeper the pixels last as long as the lease.
gphBitmapLease gphImage::decodeInto(gphImagePixels* keeper, const cmnRect_t& rect) {
    constexpr const char* kFunction = "gphImage::loadNative";
    requireMemory(kFunction, format_->storageSize(uint32_t(rect.width()), uint32_t(rect.height())));
    try {
        if (gphIsDrawable(header().format)) {
            gphBitmapLease target =
                keeper ? keeper->allocate(*format_, rect) : gphBitmapLease(new gphBitmapFeral(*format_, rect, memMgr_));
            if (decode(rect, bufferOf(*target, 0), bufferOf(*target, 1))) {
                describeDecoded(target->plane(0));
                if (keeper) {
                    keeper->setValid();
                }
                return target;
            }
        }
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Image, kFunction, exception);
    }
    if (keeper) {
        keeper->reset();
    }
    xpsImageThrow(cmnErrorCode::Failure, kFunction, "decode failed; uri: %ls", name());
}

gphImageClrCnvrted& gphImage::getClrCnvrted(const gphFormat_t& format, xpsProfile* profile, const cmnRect_t& rect) {
    syncProfile();
    // An image that is decoded band by band would otherwise leave an entry behind for each band.
    std::erase_if(converted_, [](const auto& copy) { return !copy->isConverted(); });
    for (const auto& copy : converted_) {
        if (copy->serves(format, profile, rect)) {
            return *copy;
        }
    }
    return *converted_.emplace_back(std::make_unique<gphImageClrCnvrted>(*this, format, profile, rect));
}

void gphImage::releaseTransformed(gphImageTransformed* transformed, bool cached) noexcept {
    if (!cached) {
        delete transformed;
    } else if (static_cast<gphImageTransformedCached*>(transformed)->release()) {
        std::erase_if(transformed_, [=](const auto& tile) { return tile.get() == transformed; });
    }
}
