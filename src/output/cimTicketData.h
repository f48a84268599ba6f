// What a ticket says, in the forms that an output module reads. Every ticket may be null.
#pragma once

#include <xpsfilter/vnoRecords.h>

#include <deque>
#include <vector>

#include "printticket/ptTicket.h"

// Bytes for the size and pointer fields of a record.
class cimBytes {
public:
    cimBytes() = default;
    explicit cimBytes(std::vector<uint8_t> bytes) : bytes_(std::move(bytes)) {}

    uint32_t size() const { return uint32_t(bytes_.size()); }
    // Null when there are none.
    const void* data() const { return bytes_.empty() ? nullptr : bytes_.data(); }

private:
    std::vector<uint8_t> bytes_;
};

// The ticket's data for the module at this moment: texts, each with a terminator, or what their Base64 stands for.
cimBytes cimOcmData(const ptTicket* ticket, ptOcmMoment moment);

// "Plain" and bin 7 unless the ticket says otherwise. A long name is cut.
void cimMediaType(const ptTicket* ticket, char (&name)[VNO_MEDIA_NAME_SIZE]);
uint16_t cimInputBin(const ptTicket* ticket);

inline uint32_t cimCopies(const ptTicket* ticket) { return ticket ? ticket->getPageCopyCount() : 1; }
inline bool cimIsDuplex(const ptTicket* ticket) { return ticket && ticket->isDuplex(); }

// Tickets as XML. A page's ticket is asked for several times in a row, so the last few are kept.
class cimTicketXml {
public:
    // Null when the ticket cannot be written. Valid until the next call.
    const cimBytes* get(const ptTicket* ticket);

private:
    std::deque<std::pair<uint64_t, cimBytes>> recent_;  // by serial number
    cimBytes none_;
};
