#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

class ptTicket;
class xpsDocument;
class xpsDocumentSeq;
class xpsPackage;
class xpsPage;

using xpsPageQueue = std::deque<std::unique_ptr<xpsPage>>;

enum class xpsNotice : int32_t { DuplexFlip = 1 };

// The device's end of package processing. One run of a job calls
//
//     jobTicketOffer  jobBegin  ( documentBegin  deliverPage...  documentEnd )...  jobEnd
//
// and is repeated while isRedrive() answers true. Then comes reset(), or close() if anything failed. An operation
// that answers false ends the job. The sequence and document handed over carry only their ticket, which stays valid
// until the package is destroyed.
class xpsConsumer {
public:
    virtual ~xpsConsumer() = default;

    // The job's ticket as read, before it is filtered for the device.
    virtual void jobTicketOffer(const ptTicket&) {}
    virtual bool jobBegin(std::unique_ptr<xpsDocumentSeq> sequence) = 0;
    virtual bool documentBegin(std::unique_ptr<xpsDocument> document) = 0;
    virtual bool deliverPage(std::unique_ptr<xpsPage> page) = 0;
    virtual bool documentEnd() = 0;
    virtual bool jobEnd() = 0;
    virtual bool isRedrive() const { return false; }
    virtual bool reset() = 0;
    virtual bool close() = 0;

    virtual bool notify(xpsNotice) { return true; }
    // Lets the device rearrange a document's pages; asked only when optionSideOrder() is true.
    virtual bool ticketToModule(xpsPackage&, ptTicket* /*documentTicket*/, xpsPageQueue&) { return false; }
    // `caches` holds VNX_CACHE_ bits.
    virtual void cacheFlush(uint32_t /*caches*/) {}

    // Whether pages may arrive with placeholders for their content, which the consumer then loads.
    virtual bool deferredLoad() const { return false; }
    virtual bool overlayByReference() const { return false; }
    virtual bool optionSideOrder() const { return false; }
    virtual bool capsSmartCollate() const { return false; }
    // Whether a duplex document of a single side may be printed one-sided.
    virtual bool capsBit20() const { return false; }
    virtual bool capsManualDuplex() const { return false; }
    virtual bool manualDuplexRevFronts() const { return false; }
    virtual bool manualDuplexRevBacks() const { return false; }
    virtual std::optional<uint32_t> manualDuplexBin() const { return std::nullopt; }
    virtual std::optional<uint32_t> tagBits() const { return std::nullopt; }
};
