// Profiles, colour conversion and textures: by the module where it can, otherwise by the filter.
#include <cstring>

#include "common/cmnException.h"
#include "output/cimOut.h"
#include "render/color/xpsProfile.h"
#include "render/gphBitmapManaged.h"
#include "render/gphRecords.h"

namespace {

bool isDeviceSpace(gphProfileId id) { return id == kGphProfileDevice1 || id == kGphProfileDevice2; }

// The one plane format whose textures the filter can make without the module.
bool isPlainRgb(const gphFormat_t& format) {
    return format.planeCount == 1 && format.planes[0].bits() == 24 && format.colorSpace == kGphProfileSrgb;
}

// The older entries know no plane flags.
VnoBand_t* withoutFlags(gphImageRecord& image) {
    image.get()->planes[0].flags = 0;
    return image.get();
}

struct TextureFree {
    // Plane memory held by this pointer goes back through gphOut::textureFree and must not be
    // deleted in another way.
    void operator()(uint8_t* memory) const { gphOut::textureFree(memory); }
};
using TextureMemory = std::array<std::unique_ptr<uint8_t, TextureFree>, VNO_MAX_PLANES>;

// These four flags state the plane's content by themselves, so its data, stride and size mean
// nothing and must not be read.
bool hasMemory(const VnoPlane_t& plane) {
    return !(plane.flags & (VNO_PLANE_IMMEDIATE | VNO_PLANE_WHITENESS | VNO_PLANE_BLACKNESS | VNO_PLANE_ERASURE));
}

// A solid colour's memory is always a tile.
bool isTile(const VnoPlane_t& plane, bool solid) { return solid || plane.flags & VNO_PLANE_COLOR; }

// Judges a plane by what the module wrote, before a pixel of it is read. A plane without memory
// passes. An image plane with no width or height passes as empty, but a tile of that kind is
// refused, as it has nothing to repeat.
bool holdsItsPixels(const VnoPlane_t& plane, const gphPlaneFormat_t& format, bool solid) {
    if (!hasMemory(plane)) {
        return true;
    }
    const bool tile = isTile(plane, solid);
    if (plane.width == 0 || plane.height == 0) {
        return !tile;
    }
    // Packed tiles are read in whole words.
    const uint64_t rowBytes =
        tile && format.bits() < 8 ? format.rowBytes(plane.width) : (uint64_t(plane.width) * format.bits() + 7) / 8;
    // An image plane of 10 pixels at 1 bit needs (10 + 7) / 8 = 2 bytes a row, while a tile below
    // 8 bits needs what rowBytes gives for that width. Both sides must also fit a signed 32-bit
    // integer.
    return plane.data && plane.stride >= rowBytes && std::max(plane.width, plane.height) <= INT32_MAX;
}

// A texture over the planes that a module has made.
class cimTexture final : public gphTexture {
public:
    // Expects a record that adoptTexture has checked. The planes keep bare pointers into the
    // memory that memory_ now owns, so they hold as long as the texture does. The size starts at
    // zero by zero and grows to the largest plane that has memory.
    cimTexture(const gphFormat_t& format, VnoTexture_t& record, bool solid, TextureMemory& memory)
        : gphTexture(format, 0, 0), memory_(std::move(memory)) {
        constexpr uint64_t kRecordCost = 528;
        memSize_ = kRecordCost;
        origin_ = {record.x, record.y};
        for (uint32_t i = 0; i < std::min(record.planeCount, format.planeCount); ++i) {
            takePlane(planes_[i] = {.drawn = record.planes[i].drawn}, format.planes[i], record.planes[i], solid);
        }
    }

    void resize(uint32_t, uint32_t) override {
        throw cmnException(planes_[0].isUniform() ? "cimTextureSolid::resize" : "cimTextureImage::resize",
                           "Cannot resize an OCM-allocated bitmap");
    }

private:
    void takePlane(Plane_t& plane, const gphPlaneFormat_t& format, VnoPlane_t& record, bool solid) {
        // The first flag that matches decides, and a plane settled in this way adds nothing to the
        // texture's size or memory count.
        if (record.flags & VNO_PLANE_IMMEDIATE) {
            plane.setConstant(VnoPlaneImmediate(&record), VNO_IMMEDIATE_SIZE);
        } else if (record.flags & VNO_PLANE_WHITENESS) {
            plane.setErased();
        } else if (record.flags & VNO_PLANE_BLACKNESS) {
            plane.setInked();
        } else if (record.flags & VNO_PLANE_ERASURE) {
            // What erasure means depends on the format: with EraseOnes the plane ends up as
            // WHITENESS would leave it, otherwise as BLACKNESS would.
            format.has(gphPlaneFormatFlag::EraseOnes) ? plane.setErased() : plane.setInked();
        } else {
            plane.flags.set(gphPlaneFlag::Uniform, isTile(record, solid));
            plane.flags.set(gphPlaneFlag::Borrowed, record.flags & VNO_PLANE_STATIC_MEM);
            plane.data = record.data;
            plane.stride = record.stride;
            plane.width = record.width;
            plane.height = record.height;
            width_ = std::max(width_, record.width);
            height_ = std::max(height_, record.height);
            memSize_ += uint64_t(record.height) * record.stride;
            // One borrowed plane is enough to mark the whole texture as borrowing.
            borrowsMemory_ |= plane.has(gphPlaneFlag::Borrowed);
        }
    }

    TextureMemory memory_;
};

}  // namespace

bool cimOut::profileAdd(xpsProfile& profile) {
    // Without this entry the filter's own colour management keeps the profile. With it, the module
    // gets the raw bytes under the profile's id, and a profile whose bytes cannot be had fails
    // before the module is called.
    if (!table().profileAdd) {
        return cmm_.profileAdd(profile);
    }
    const auto bytes = profile.bytes();
    return bytes ? call(table().profileAdd, profile.id(), uint32_t(bytes->size()), bytes->data())
                 : fail(gphOutError::BadFile);
}

void cimOut::profileRemove(xpsProfile& profile) {
    if (table().profileRemove) {
        module_.call(table().profileRemove, profile.id());
    } else {
        cmm_.profileRemove(profile);
    }
}

bool cimOut::profileCompatible(xpsProfile& profile) {
    // A module that takes no profiles leaves this empty, and the answer is then no without a
    // query. The query brings no data back, so its status alone is the answer.
    const auto bytes = table().profileAdd ? profile.bytes() : std::nullopt;
    uint32_t size = 0;
    return bytes &&
           module_.query(VNO_QUERY_PROFILE_COMPATIBLE, bytes->data(), bytes->size(), nullptr, size) == VNO_ERR_SUCCESS;
}

bool cimOut::colorConvert(gphProfileId sourceId, const cmnColor_t& source, gphProfileId destinationId,
                          cmnColor_t& destination, gphHints& hints) {
    // The module's profile-aware entry takes precedence for every pair of spaces. Without it, the
    // two device spaces are reached by way of sRGB, and the remaining targets are left to cmm_.
    const bool converted =
        table().colorConvertCmm ? convertColorByModule(sourceId, source, destinationId, destination, hints)
        : isDeviceSpace(destinationId)
            ? convertColorToDevice(sourceId, source, destinationId == kGphProfileDevice1, destination, hints)
            : cmm_.convertColor(sourceId, source, destinationId, destination);
    return converted || fail(gphOutError::Conversion);
}

bool cimOut::convertColorByModule(gphProfileId sourceId, const cmnColor_t& source, gphProfileId destinationId,
                                  cmnColor_t& destination, gphHints& hints) {
    const VnoColor_t input = gphDescribeColor(source);
    VnoColor_t output = gphDescribeColor(destination);
    VnoHints_t pair{0, hints};
    if (!call(table().colorConvertCmm, sourceId, &input, destinationId, &output, &pair)) {
        return false;
    }
    gphTakeSamples(output, destination);
    // Alpha takes no part in the colour match and is carried over as it was. The hints are taken
    // back from the module only once the call has succeeded.
    destination.alpha = source.alpha;
    hints = pair.bits;
    return true;
}

// Works in two steps, since the older entry accepts nothing but 8-bit BGR: the source is first
// brought to sRGB, then the module turns that into the device's channels. A source already in sRGB
// needs only its samples rearranged.
bool cimOut::convertColorToDevice(gphProfileId sourceId, const cmnColor_t& source, bool firstFormat,
                                  cmnColor_t& destination, gphHints& hints) {
    cmnColor_t bgr = gphFormat_t::init(kGphFormatBgr).planes[0].colorLayout();
    if (sourceId == kGphProfileSrgb) {
        source.convert(bgr);
    } else if (!cmm_.convertColor(sourceId, source, kGphProfileSrgb, bgr)) {
        return false;
    }
    bgr.alpha = 1;
    // With no module entry for the second step, the sRGB colour itself is the result, opaque and
    // in BGR order.
    if (!table().colorConvert) {
        destination = bgr;
        return true;
    }
    cmnColor_t result;
    uint8_t hint = cimColorHint(hints);
    if (!call(table().colorConvert, formatValue(firstFormat), &hint, 1u, bgr.u8, result.u8)) {
        return false;
    }
    // The older entry does not say how many channels it wrote, so the count comes from the chosen
    // format: 32 bits per pixel make 4 channels of 8 bits. media_ must be settled by then.
    result.count = uint8_t((firstFormat ? media_.composite1 : media_.composite2).planes[0].bitsPerPixel / 8);
    result.flags = cmnColorFlag::U8;
    destination = result;
    hints = cimHintsOf(hint);
    return true;
}

bool cimOut::imageConvert(const gphBitmap& source, gphBitmap& destination, gphHints& hints) {
    const gphFormat_t& target = destination.format();
    // Equal colour spaces and alpha-only targets need no colour match, so such images go to cmm_
    // even when the module could convert images.
    const bool managed = source.format().colorSpace != target.colorSpace && !target.isAlphaOnly();
    const bool converted = managed && table().imageConvertCmm ? convertImageByModule(source, destination, hints)
                           : managed && isDeviceSpace(target.colorSpace)
                               ? convertImageToDevice(source, destination, hints)
                               : cmm_.convertImage(source, destination);
    return converted || fail(gphOutError::Conversion);
}

bool cimOut::convertImageByModule(const gphBitmap& source, gphBitmap& destination, gphHints& hints) {
    // The tags are brought over first, so that the output record can offer them to the module. The
    // hint announces them only if both records could add theirs.
    gphBitmap::convertTags(source, destination, hints);
    gphImageRecord input(source, source.format().colorSpace);
    gphImageRecord output = gphImageRecord::forWriting(destination, destination.format().colorSpace, source);
    if (input.addTags() && output.addTags()) {
        hints |= VNO_HINT_INFO_TAGS;
    }
    VnoHints_t pair{0, hints};
    return call(table().imageConvertCmm, input.get(), output.get(), &pair) &&
           gphBitmap::convert(source, destination, true);
}

bool cimOut::convertImageToDevice(const gphBitmap& source, gphBitmap& destination, gphHints hints) {
    const gphFormat_t bgrFormat = gphFormat_t::init(kGphFormatBgr, source.format().sampling);
    std::optional<gphBitmapManaged> bgr;
    // A source that is already sRGB in BGR layout is handed on directly. Anything else is first
    // converted into a scratch bitmap with the same bounds and sampling.
    if (source.format().colorSpace != kGphProfileSrgb || !source.format().planes[0].sameLayout(bgrFormat.planes[0])) {
        bgr.emplace(bgrFormat, source.bounds(), *this, kGphPriorityScratch).pin();
        if (!cmm_.convertImage(source, *bgr)) {
            return false;
        }
    }
    if (!convertBgrToDevice(bgr ? *bgr : source, destination, hints)) {
        return false;
    }
    // The older entry was given no tags, so the filter fills in the destination's here, treating
    // the content as an image.
    gphBitmap::convertTags(source, destination, VNO_HINT_TYPE_IMAGE);
    return gphBitmap::convert(source, destination, true);
}

bool cimOut::convertBgrToDevice(const gphBitmap& bgr, gphBitmap& destination, gphHints hints) {
    if (!table().imageConvert) {
        // Without the entry no colour is matched: the BGR samples are only put into the layout of
        // the destination's plane.
        return gphPlane_t::convert(bgr.plane(0), bgr.format().planes[0], destination.plane(0),
                                   destination.format().planes[0]);
    }
    constexpr uint32_t kBgrValue = 1;
    gphImageRecord input(bgr, kBgrValue);
    gphImageRecord output = gphImageRecord::forWriting(
        destination, formatValue(destination.format().colorSpace == kGphProfileDevice1), bgr);
    input.get()->planes[0].drawn = 1;
    return call(table().imageConvert, cimColorHint(hints), withoutFlags(input), withoutFlags(output));
}

// Tries the newer module entry, then the older one, then the filter's own solid texture for a
// plain RGB format, and last the base class. The first entry present decides: if its call fails,
// the result is null and no other way is tried.
gphTextureRef cimOut::textureColor(const cmnColor_t& color, gphHints& hints, const gphFormat_t& format) {
    const uint32_t value = formatValue(format.id == kGphFormatPlanes1);
    // Zeroed, so that a plane which the module leaves untouched has a null pointer and nothing to
    // free.
    VnoTexture_t record{};
    uint8_t channels[sizeof color.u8] = {};
    color.toBytes(channels);
    if (table().textureColorEx) {
        VnoColor_t input = gphDescribeColor(color);
        input.flags &= ~VNO_COLOR_REVERSE;
        VnoHints_t pair{0, hints};
        if (!call(table().textureColorEx, value, &input, &record, &pair)) {
            return nullptr;
        }
        hints = pair.bits;
    } else if (table().textureColor) {
        uint8_t hint = cimColorHint(hints);
        if (!call(table().textureColor, value, &hint, channels, &record)) {
            return nullptr;
        }
        hints = cimHintsOf(hint);
    } else if (isPlainRgb(format)) {
        return std::make_shared<gphTextureStaticSolid>(format, color, hints);
    } else {
        return gphOut::textureColor(color, hints, format);
    }
    return adoptTexture(record, format, true);
}

gphTextureRef cimOut::textureImage(const gphBitmap& image, gphHints& hints, const gphFormat_t& format) {
    // The filter's own image texture needs 24-bit pixels on both sides, in the image as well as in
    // the format. Other combinations are left to the base class.
    if (!table().textureImageEx && !table().textureImage) {
        return isPlainRgb(format) && image.format().planes[0].bits() == 24
                   ? std::make_shared<gphTextureStaticImage>(format, image, hints)
                   : gphOut::textureImage(image, hints, format);
    }
    // A module may hand the image's own memory back as STATIC_MEM, so the pixels of a uniform one go with the texture.
    struct Made_t {
        gphImageRecord input;
        gphTextureRef texture;
    };
    // It is built on the heap before the call, because the module receives pointers into this
    // record and the texture may go on using them.
    const auto made = std::make_shared<Made_t>(Made_t{{image, formatValue(format.id == kGphFormatPlanes1)}, nullptr});
    if (table().textureImageEx && made->input.addTags()) {
        hints |= VNO_HINT_INFO_TAGS;
    }
    VnoTexture_t record{};
    VnoHints_t pair{0, hints};
    uint8_t hint = cimColorHint(hints);
    if (table().textureImageEx ? call(table().textureImageEx, withoutFlags(made->input), &record, &pair)
                               : call(table().textureImage, &hint, withoutFlags(made->input), &record)) {
        made->texture = adoptTexture(record, format, false);
    }
    // The returned pointer leads to the texture but shares ownership of the whole of `made`, so
    // the input record lives until the last user of the texture lets go.
    return made->texture ? gphTextureRef(made, made->texture.get()) : nullptr;
}

// Takes ownership of the planes first and judges them afterwards, so that the memory of a refused
// texture is freed on return. Static memory stays the module's and gets no owner.
gphTextureRef cimOut::adoptTexture(VnoTexture_t& record, const gphFormat_t& format, bool solid) {
    TextureMemory memory;
    bool valid = record.planeCount <= VNO_MAX_PLANES;
    // Runs over the module's planes, not the format's, since surplus planes also have memory to
    // free. If the count is too high, the planes that fit the record are still freed.
    for (uint32_t i = 0; i < std::min<uint32_t>(record.planeCount, VNO_MAX_PLANES); ++i) {
        const VnoPlane_t& plane = record.planes[i];
        if (hasMemory(plane) && !(plane.flags & VNO_PLANE_STATIC_MEM)) {
            memory[i].reset(plane.data);
        }
        // Planes that the format lacks, or gives no bits, are not checked. A bad plane does not
        // end the loop, as the later ones still need their owners.
        valid &=
            i >= format.planeCount || format.planes[i].bits() == 0 || holdsItsPixels(plane, format.planes[i], solid);
    }
    if (!valid) {
        fail(gphOutError::InvalidParam);
        return nullptr;
    }
    return std::make_shared<cimTexture>(format, record, solid, memory);
}
