#pragma once

#include "image/codec/xpsImageBudget.h"
#include "pipeline/parts/xpsPartFactory.h"

class gphColorMgr;
class gphFontRip;
class gphMemMgr;

// Makes fonts and images as the renderer's own parts, which keep their faces and pixels, and leaves every other type
// to the plain factory. What it is given outlives the parts that it makes.
class cimPartFactory final : public xpsPartFactory {
public:
    cimPartFactory(gphMemMgr& memMgr, gphColorMgr& colorMgr, gphFontRip& fontRip)
        : memMgr_(memMgr), colorMgr_(colorMgr), fontRip_(fontRip) {}

    std::unique_ptr<opcPart> create(cmnStringView name, opcPartType_t type, opcPackage& package) override;
    std::unique_ptr<opcPart> create(cmnStringView name, cmnStreamRef stream, opcPartType_t type,
                                    opcPackage& package) override;

private:
    gphMemMgr& memMgr_;
    gphColorMgr& colorMgr_;
    gphFontRip& fontRip_;
    const std::shared_ptr<xpsImageBudget> imageBudget_ = std::make_shared<xpsImageBudget>();
};
