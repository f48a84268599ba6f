// Planes, images and colours as the records that output modules and the colour functions read.
#pragma once

#include <xpsfilter/vnoRecords.h>

#include "render/gphBitmap.h"

// The plane's memory as it stands: see gphPlane_t::withPixels().
VnoPlane_t gphDescribePlane(const gphPlane_t& plane, const gphPlaneFormat_t& format);

// One bitmap as an image record: its colour plane, and on request its tags. Valid while the bitmap is unchanged.
class gphImageRecord {
public:
    // An image to be read.
    gphImageRecord(const gphBitmap& image, uint32_t formatValue);
    // An image whose colour plane is about to be written from `source`. What the writer leaves out stays erased.
    static gphImageRecord forWriting(gphBitmap& image, uint32_t formatValue, const gphBitmap& source);

    // Adds the tag plane as the second plane; false when the image has none.
    bool addTags();

    VnoBand_t* get() { return &record_; }

private:
    void describe(uint32_t index);

    const gphBitmap& image_;
    std::array<gphPlane_t, 2> planes_;  // keep the pixels of uniform planes alive
    VnoBand_t record_{};
};

// A colour of 8- or 16-bit samples, and the way back into one that has the record's layout.
VnoColor_t gphDescribeColor(const cmnColor_t& color);
void gphTakeSamples(const VnoColor_t& record, cmnColor_t& color);
