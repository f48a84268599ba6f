// Overlays and watermarks are only data here. What they draw is made, and put on pages, by the job pipeline.
#pragma once

#include <memory>

#include "common/cmnString.h"

class opcPackage;
class ptPageWatermark;
class ptPageWatermarkImage;
class ptPageWatermarkText;
class ptTicket;
class xpsPage;

// The prepared content of one feature, shared by all its copies. Each apply() adds it to a page, whose effective
// ticket may be null, and answers false when that fails.
class ptWatermarkContent {
public:
    virtual ~ptWatermarkContent() = default;
    virtual bool apply(const ptPageWatermark& watermark, xpsPage& page, const ptTicket* ticket) const = 0;
};

class ptOverlayContent {
public:
    virtual ~ptOverlayContent() = default;
    virtual bool apply(xpsPage& page, const ptTicket* ticket, bool underlay, bool byReference) const = 0;
};

// Prepares content while a ticket of `package` is read. Each operation answers null when it cannot.
class ptContentLoader {
public:
    // From the Base64 text unless that is empty, else from the file.
    virtual std::shared_ptr<const ptOverlayContent> prepareOverlay(cmnStringView file, cmnStringView embedded,
                                                                   opcPackage& package) = 0;
    virtual std::shared_ptr<const ptWatermarkContent> prepare(const ptPageWatermarkImage& watermark,
                                                              opcPackage& package) = 0;
    virtual std::shared_ptr<const ptWatermarkContent> prepare(const ptPageWatermarkText& watermark,
                                                              opcPackage& package) = 0;

protected:
    ~ptContentLoader() = default;
};
