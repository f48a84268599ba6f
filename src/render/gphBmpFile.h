#pragma once

#include <vector>

#include "common/stream/cmnFileStream.h"
#include "platform/palFileRemoval.h"
#include "render/gphPlane.h"

// A BMP file that is written from the top down, some rows at a time. Unless close() succeeds, it is deleted with the
// object. Failures are recorded and answer false; an image that no BMP file can hold throws.
class gphBmpFile {
public:
    gphBmpFile(cmnStringView name, const gphPlaneFormat_t& format, pixSize_t size)
        : name_(name), format_(format), size_(size), fragment_(name) {}

    bool open();
    // The first rows of a plane in the file's format and of its width.
    bool append(const gphPlane_t& plane, int32_t rowCount);
    bool close();

private:
    bool put(const std::vector<uint8_t>& bytes, const char* message);

    cmnString name_;
    gphPlaneFormat_t format_;
    pixSize_t size_;
    palFileRemoval fragment_;
    cmnFileStream file_;
    size_t rowBytes_ = 0;  // in the file
};
