#pragma once

#include "image/codec/xpsImageCore.h"

// HD Photo, through jxrlib. Alpha is decoded into the pixels' own channel, whether it is stored interleaved or as a
// plane. Orientation tags are ignored.
class xpsImageWmp : public xpsImageCore {
public:
    xpsImageWmp();

    bool isAlpha(xpsImage& part) override;

protected:
    xpsImageInfo_t queryInfo(xpsImage& part) override;
    bool decodeWindow(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels) override;
    bool scanRows(xpsImage& part, uint8_t* row, const xpsImageRowCallback& callback) override;
};
