#pragma once

#include "image/codec/xpsImageRowCore.h"

// The header is read here, the pixels by libpng: as stored, with no expansion and no gamma, and whatever the CRCs
// say. A tRNS chunk makes the format keyed.
class xpsImagePng : public xpsImageRowCore {
public:
    xpsImagePng();

    bool isIndexed(xpsImage& part) override;

protected:
    xpsImageInfo_t queryInfo(xpsImage& part) override;
    std::unique_ptr<xpsImageRowReader> openRows(xpsImage& part, bool forAlphaCheck) override;
    bool decodeWindow(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels) override;
    bool decodeGrid(xpsImage& part, const xpsImageGrid_t& grid, const cmnRect_t& rect,
                    const xpsImageBuffer_t& pixels) override;
    void fillAlphaPlane(const cmnRect_t& window, const xpsImageBuffer_t& pixels,
                        const xpsImageBuffer_t& alpha) const override;
    bool writeImage(xpsImage& part, const xpsImageInfo_t& description, pixConstRows_t pixels,
                    pixConstRows_t alpha) override;

private:
    static const xpsImageCodec_t kCodec;

    std::vector<uint8_t> transparency_;  // the data of the tRNS chunk
};
