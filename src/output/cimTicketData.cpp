#include "output/cimTicketData.h"

#include <cstring>

#include "common/stream/cmnStreamMem.h"
#include "printticket/features/ptDeviceData.h"
#include "printticket/features/ptMedia.h"

cimBytes cimOcmData(const ptTicket* ticket, ptOcmMoment moment) {
    const ptCommandData* feature = ticket ? ticket->getOcmData(moment) : nullptr;
    if (!feature) {
        return {};
    }
    std::vector<uint8_t> bytes;
    for (const cmnString& text : feature->texts()) {
        if (!feature->isBase64()) {
            const cmnStringA narrow = palToUtf8(text);
            bytes.insert(bytes.end(), narrow.c_str(), narrow.c_str() + narrow.size() + 1);
        } else if (std::ranges::count_if(text, [](char16_t c) { return !cmnIsSpace(c); }) % 4 == 0) {
            const std::vector<uint8_t> decoded = palBase64Decode(text);
            bytes.insert(bytes.end(), decoded.begin(), decoded.end());
        }
    }
    return cimBytes(std::move(bytes));
}

void cimMediaType(const ptTicket* ticket, char (&name)[VNO_MEDIA_NAME_SIZE]) {
    const ptMediaType* type = ticket ? ticket->getPageMediaType() : nullptr;
    const cmnStringView text =
        !type ? u"Plain" : cmnStringView(type->selection() ? *type->selection() : type->optionName());
    std::memset(name, 0, sizeof name);
    palUtf16ToUtf8(text, {reinterpret_cast<uint8_t*>(name), sizeof name - 1});
}

uint16_t cimInputBin(const ptTicket* ticket) {
    constexpr int32_t kAutomaticBin = 7;
    const ptInputBin* bin = ticket ? ticket->getInputBin() : nullptr;
    return uint16_t(bin ? bin->selection().value_or(kAutomaticBin) : kAutomaticBin);
}

const cimBytes* cimTicketXml::get(const ptTicket* ticket) {
    constexpr size_t kKept = 8, kLarge = 1 << 20;
    if (!ticket) {
        return &none_;
    }
    for (const auto& [known, xml] : recent_) {
        if (known == ticket->serial()) {
            return &xml;
        }
    }
    cmnStreamVector stream;
    if (!ticket->write(stream)) {
        return nullptr;
    }
    while (recent_.size() == kKept || (!recent_.empty() && recent_.back().second.size() > kLarge)) {
        recent_.pop_front();
    }
    return &recent_.emplace_back(ticket->serial(), cimBytes({stream.bytes().begin(), stream.bytes().end()})).second;
}
