#pragma once

#include "package/zip/opcArchiveZip.h"
#include "pipeline/xpsPackage.h"
#include "printticket/ptContent.h"
#include "xaml/xamlVisual.h"

class xamlVisualBrush;
class xpsResourceDict;

// The first page of another package, parsed once for all the pages that get it. The package stays open, since its
// fonts and images are read when they are drawn; it has a part cache of its own, since its names are its own.
class xpsOverlay final : public ptOverlayContent {
public:
    // Throws when the stream holds no package with a readable first page. An `embedded` one counts against the job's
    // limits; a file of the user's has its own, and counts for what it keeps.
    xpsOverlay(cmnStreamRef stream, opcPackage& job, bool embedded);

    bool apply(xpsPage& page, const ptTicket* ticket, bool underlay, bool byReference) const override;

private:
    bool load(uint64_t& contentBytes);
    xamlVisualPtr referenceMake(opcPart& page, cmnPoint_t size) const;

    opcArchiveZip archive_;
    opcPartCache parts_;
    xpsPackage package_;
    xpsResourceDict* dictionary_ = nullptr;  // in parts_; related to the page's resources
    xamlVisualBrush* brush_ = nullptr;       // its one entry, which paints the page
    uint64_t layerBytes_ = 0;
    uint64_t fileBytes_ = 0;  // of a file of the user's, whose drawing the size of the job does not explain
};
