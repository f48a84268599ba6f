#pragma once

#include "image/codec/xpsImageRowCore.h"

// HD Photo, through jxrlib. Alpha is decoded into the pixels' own channel, whether it is stored interleaved or as a
// plane. Orientation tags are ignored.
class xpsImageWmp : public xpsImageRowCore {
public:
    xpsImageWmp();

    bool isAlpha(xpsImage& part) override;

protected:
    xpsImageInfo_t queryInfo(xpsImage& part) override;
    std::unique_ptr<xpsImageRowReader> openRows(xpsImage& part, bool forAlphaCheck) override;
};
