#pragma once

#include "image/codec/xpsImageRowCore.h"

// Grey, RGB and CMYK, through libjpeg. Data that ends early still decodes.
class xpsImageJpeg : public xpsImageRowCore {
public:
    // How many bytes a sample costs as much as. Arithmetic decoding goes on when its data has ended, so the size of the
    // file does not bound it.
    static constexpr uint64_t kArithmeticSample = 16;

    xpsImageJpeg();

    bool isAlpha(xpsImage&) override { return false; }

protected:
    xpsImageInfo_t queryInfo(xpsImage& part) override;
    std::unique_ptr<xpsImageRowReader> openRows(xpsImage& part, bool forAlphaCheck) override;
    bool scanRows(xpsImage&, uint8_t*, const xpsImageRowCallback&) override { return false; }
    bool writeImage(xpsImage&, const xpsImageInfo_t&, pixConstRows_t, pixConstRows_t) override;
};
