#pragma once

#include <map>

#include "platform/palFonts.h"
#include "printticket/ptContent.h"

// Prepares the overlays and watermarks of one job's tickets. Files that a ticket names are opened with the rights of
// the job's user. What cannot be loaded leaves nothing in the job's log.
class xpsContentLoader final : public ptContentLoader {
public:
    std::shared_ptr<const ptOverlayContent> prepareOverlay(cmnStringView file, cmnStringView embedded,
                                                           opcPackage& package) override;
    std::shared_ptr<const ptWatermarkContent> prepare(const ptPageWatermarkImage& watermark,
                                                      opcPackage& package) override;
    std::shared_ptr<const ptWatermarkContent> prepare(const ptPageWatermarkText& watermark,
                                                      opcPackage& package) override;

private:
    palFontCatalog installedFonts_;
    std::map<cmnString, std::weak_ptr<const ptOverlayContent>> overlayFiles_;  // by path
    bool insideOverlay_ = false;
};
