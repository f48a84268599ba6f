/*
 * Turns planes, images and colours into flat records with VNO flags. An image record describes
 * plane 0 on construction and the tag plane through addTags(), each into the next free slot. The
 * records hold pointers to pixels, not the pixels themselves, so the bitmap and the image record's
 * plane copies must outlast any use of them.
 */
#include "render/gphRecords.h"

#include <cstring>

namespace {

// Takes one byte for each channel of a U8 colour and two otherwise, so four 16-bit channels give
// 8. The cap keeps a large count from running past the record's sample array.
size_t recordBytes(const cmnColor_t& color) {
    return std::min(color.count * (color.flags.has(cmnColorFlag::U8) ? size_t(1) : 2), sizeof VnoColor_t::samples);
}

}  // namespace

VnoPlane_t gphDescribePlane(const gphPlane_t& plane, const gphPlaneFormat_t& format) {
    VnoPlane_t record{};
    record.bitsPerSample = uint8_t(format.bits());
    record.flags = uint16_t((format.bitsPerChannel() == 16 ? VNO_PLANE_16BIT : 0) |
                            (format.has(gphPlaneFormatFlag::Reversed) ? VNO_PLANE_REVERSE : 0) |
                            (format.has(gphPlaneFormatFlag::Tag) ? VNO_PLANE_TAG : 0));
    record.drawn = plane.drawn;
    record.width = plane.width;
    record.height = plane.height;
    record.stride = uint32_t(plane.stride);
    record.data = plane.data;
    return record;
}

gphImageRecord::gphImageRecord(const gphBitmap& image, uint32_t formatValue) : image_(image) {
    record_.format = formatValue;
    record_.x = image.origin().x;
    record_.y = image.origin().y;
    record_.width = image.width();
    record_.height = image.height();
    describe(0);
}

gphImageRecord gphImageRecord::forWriting(gphBitmap& image, uint32_t formatValue, const gphBitmap& source) {
    gphPlane_t& plane = image.plane(0);
    // These steps come before the record is made, because the constructor copies the plane with
    // the flags and state it has by then.
    plane.erase(image.format().planes[0]);
    plane.beginDrawing(image.format().planes[0]);
    plane.flags.set(gphPlaneFlag::Premultiplied, source.plane(0).isPremultiplied());
    return {image, formatValue};
}

bool gphImageRecord::addTags() {
    const uint32_t index = image_.format().tagPlane();
    // A tag index at or beyond planeCount means that the format has no such plane.
    const bool present = index < image_.format().planeCount;
    if (present) {
        describe(index);
    }
    return present;
}

void gphImageRecord::describe(uint32_t index) {
    const gphPlaneFormat_t& format = image_.format().planes[index];
    // The constructor takes slot 0 and addTags() slot 1. There are two slots, so at() below throws
    // on a third.
    const uint32_t slot = record_.planeCount++;
    gphPlane_t plane = image_.plane(index);
    // A uniform plane gets the image's size before withPixels(), so that the record describes a
    // full plane. Only this copy changes, not the bitmap's own plane.
    if (plane.isOneValue()) {
        plane.width = image_.width();
        plane.height = image_.height();
    }
    planes_.at(slot) = plane.withPixels(format);
    record_.planes[slot] = gphDescribePlane(planes_[slot], format);
    // Replaces the value taken from the expanded copy with the state of the plane as the image has
    // it.
    record_.planes[slot].drawn = plane.isMarked();
}

VnoColor_t gphDescribeColor(const cmnColor_t& color) {
    VnoColor_t record{};
    std::memcpy(record.samples, color.u8, recordBytes(color));
    record.channelCount = color.count;
    record.flags = uint16_t((color.flags.has(cmnColorFlag::U16) ? VNO_COLOR_16BIT : 0) |
                            (color.flags.has(cmnColorFlag::Reversed) ? VNO_COLOR_REVERSE : 0));
    return record;
}

void gphTakeSamples(const VnoColor_t& record, cmnColor_t& color) {
    // The count is limited first, because recordBytes() reads it. The sample size comes from the
    // flags that `color` already has; those of the record are not consulted.
    color.count = uint8_t(std::min<unsigned>(record.channelCount, cmnColor_t::kMaxChannels));
    std::memcpy(color.u8, record.samples, recordBytes(color));
}
