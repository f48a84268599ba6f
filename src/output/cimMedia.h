// From a page and its ticket to a medium, and from the page to its place on that medium. Tickets may be null.
#pragma once

#include "render/gphOut.h"

// Page coordinates are in these units.
inline constexpr float kCimUnitsPerInch = 96;

// The request for a new sheet, in the page's own orientation and without OCM or ticket data.
VnoMediaRequest_t cimSheetRequest(const xpsPage& page, const ptTicket* ticket, VnoResolution_t defaultResolution);
// The same for one side of the present sheet.
VnoMediaRequest_t cimSideRequest(const xpsPage& page, const ptTicket* ticket, const gphMediaFormat_t& sheet);

// The answer of a device that has none: the medium as requested, fed portrait, in one plane of 24-bit B,G,R.
VnoMediaFormat_t cimDefaultMedia(const VnoMediaRequest_t& request);

// The medium that an answer describes. Nothing when the answer is not valid or the sheet has no usable size.
std::optional<gphMediaFormat_t> cimMediaFormat(const VnoMediaRequest_t& request, const VnoMediaFormat_t& answer,
                                               const xpsPage& page, const ptTicket* ticket);

// The sheet's size in thousandths of an inch.
std::pair<uint32_t, uint32_t> cimSheetSize(const gphMediaFormat_t& media);

// From the page's coordinates to the device pixels of one side: scaled, turned to fit the medium as it is fed, turned
// half a turn where page, ticket, duplex mode or device ask for it, and mirrored. `turnClockwise` chooses the
// direction of a quarter turn.
cmnMatrix_t cimDeviceTransform(const gphMediaFormat_t& media, const xpsPage& page, const ptTicket* ticket,
                               bool frontSide, bool turnClockwise = false);
