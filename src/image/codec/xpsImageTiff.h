#pragma once

#include "image/codec/xpsImageRowCore.h"

// The first image of a file in strips, through libtiff: grey, palette, RGB or CMYK, with at most one extra sample,
// which is alpha. The library's own messages are dropped.
class xpsImageTiff : public xpsImageRowCore {
public:
    xpsImageTiff();

    bool isIndexed(xpsImage& part) override;

protected:
    xpsImageInfo_t queryInfo(xpsImage& part) override;
    std::unique_ptr<xpsImageRowReader> openRows(xpsImage& part, bool forAlphaCheck) override;
    bool writeImage(xpsImage& part, const xpsImageInfo_t& description, pixConstRows_t pixels,
                    pixConstRows_t alpha) override;
};
