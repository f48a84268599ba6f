#pragma once

#include "common/cmnLimits.h"
#include "pipeline/xpsConsumer.h"
#include "render/color/gphColorMgr.h"
#include "render/gphOut.h"

class cmnProgress;
class opcPackage;

// Turns a job's pages into sheets and sides on one output: it pairs the fronts and backs of duplex sheets, decides
// which sides are blank, and has the others drawn.
//
// What it is given outlives it. It may hold a page, and its colour manager is known to profile, image and font parts:
// so call close() or reset() before the package goes, and empty the part cache before the consumer goes.
class cimConsumer final : public xpsConsumer {
public:
    cimConsumer(gphOut& out, uint32_t jobId, cfgBase& settings, gphMemMgr& memMgr, cmnProgress& progress);
    ~cimConsumer() override;

    gphColorMgr& colorMgr() { return colorMgr_; }

    bool jobBegin(std::unique_ptr<xpsDocumentSeq> sequence) override;
    bool documentBegin(std::unique_ptr<xpsDocument> document) override;
    bool deliverPage(std::unique_ptr<xpsPage> page) override;
    bool documentEnd() override;
    bool jobEnd() override;
    bool isRedrive() const override { return state_.redrive; }
    bool reset() override;
    bool close() override;

    bool notify(xpsNotice notice) override;
    bool ticketToModule(xpsPackage& package, ptTicket* documentTicket, xpsPageQueue& pages) override {
        return out_.ticketToModule(package, documentTicket, pages);
    }
    void cacheFlush(uint32_t caches) override;

    bool deferredLoad() const override { return true; }
    bool optionSideOrder() const override { return out_.optionSideOrder(); }
    bool capsSmartCollate() const override { return out_.capsSmartCollate(); }
    bool capsBit20() const override { return out_.capsBit20(); }
    bool capsManualDuplex() const override { return out_.capsManualDuplex(); }
    bool manualDuplexRevFronts() const override { return out_.manualDuplexRevFronts(); }
    bool manualDuplexRevBacks() const override { return out_.manualDuplexRevBacks(); }
    std::optional<uint32_t> manualDuplexBin() const override { return out_.manualDuplexBin(); }
    std::optional<uint32_t> tagBits() const override { return out_.tagBits(); }

private:
    struct State_t {
        bool sheetOpen = false;
        bool frontDone = false;   // of the open sheet, which waits for its back
        bool secondPass = false;  // of manual duplex: every side is a back
        bool redrive = false;
        // A blank duplex front. It waits to see whether its back is blank too, which makes the two a blank sheet.
        std::unique_ptr<xpsPage> pendingBlank;
        const ptTicket* pendingTicket = nullptr;
    };

    template <class Action>
    bool contained(const char* function, Action action);
    bool writeEpdRecord();
    bool allowsColor(const ptTicket* ticket) const;
    bool pairsSides(const xpsPage& page, const ptTicket* ticket) const;
    bool succeededOrRedrives(bool succeeded);

    void printPage(std::unique_ptr<xpsPage> page);
    cmnJobSize_t sideSize(const opcPackage& package) const;
    void preparePage(xpsPage& page, const ptTicket* ticket);
    bool drawSide(xpsPage& page, const ptTicket* ticket);
    void queryMedia(const char* function, const xpsPage& page, const ptTicket* ticket);
    void sheetBegin(const xpsPage& page, const ptTicket* ticket);
    void sheetEnd(const char* function);
    void sheetBlank(const char* function, const xpsPage& page, const ptTicket* ticket);
    void sideDone(const char* function, const xpsPage& page, const ptTicket* ticket);
    void sideBlank(std::unique_ptr<xpsPage> page, const ptTicket* ticket);

    gphOut& out_;
    uint32_t jobId_;
    cfgBase& settings_;
    cmnProgress& progress_;
    gphColorMgr colorMgr_;
    ptTicket* jobTicket_ = nullptr;
    ptTicket* documentTicket_ = nullptr;
    State_t state_;
};
