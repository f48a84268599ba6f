#pragma once

#include "output/cimBandPool.h"
#include "output/cimModule.h"
#include "output/cimTicketData.h"
#include "render/color/gphOutCmm.h"
#include "render/gphMemMgr.h"
#include "render/gphOut.h"

class cmnProgress;

// The output that stands on an output module. It words each operation for whichever entry the module has, and has a
// default or an emulation for those it lacks. A module's status becomes error() and goes no further, except that
// CANCEL cancels the job. Its two subclasses differ in how bands reach the module.
//
// The module is told the settings' printer name. What the constructor is given outlives the output; it throws when
// the module cannot be started.
class cimOut : public gphOut, public gphMemUser {
public:
    bool close() override;
    bool jobBegin(const ptTicket* ticket, uint32_t jobId, uint32_t flags) override;
    bool jobEnd() override;
    bool documentBegin(const ptTicket* ticket, bool color, uint32_t copies) override;
    bool documentEnd(const ptTicket* ticket) override;
    bool mediaQuery(const xpsPage& page, const ptTicket* ticket) override;
    bool sideMediaOverride(const xpsPage& page, const ptTicket* ticket) override;
    bool sheetBegin(const xpsPage& page, const ptTicket* ticket, uint32_t copies) override;
    bool sheetBlank(const xpsPage& page, const ptTicket* ticket, uint32_t copies) override;
    bool sheetEnd() override;
    void pageQuery() override;
    bool sideBegin(const xpsPage& page, const ptTicket* ticket, bool color, cmnRect_t& rect) override;
    bool sideBlank(const xpsPage& page, const ptTicket* ticket) override;
    bool sideEnd() override;
    bool notify(int32_t code) override;
    bool ticketToModule(xpsPackage& package, ptTicket* ticket, std::deque<std::unique_ptr<xpsPage>>& pages) override;

    // These two are the module's, and may be called on the band worker.
    bool jobDataWrite(const void* data, size_t size) override;
    virtual void cacheFlush(uint32_t caches);

    uint8_t* bandAlloc(uint64_t size, uint32_t alignmentExponent) override;
    void bandFree(uint8_t* memory) override;
    void trimRect(const cmnRect_t& content, cmnRect_t& rect) override;

    bool profileAdd(xpsProfile& profile) override;
    void profileRemove(xpsProfile& profile) override;
    bool profileCompatible(xpsProfile& profile) override;
    bool colorConvert(gphProfileId sourceId, const cmnColor_t& source, gphProfileId destinationId,
                      cmnColor_t& destination, gphHints& hints) override;
    bool imageConvert(const gphBitmap& source, gphBitmap& destination, gphHints& hints) override;
    gphTextureRef textureColor(const cmnColor_t& color, gphHints& hints, const gphFormat_t& format) override;
    gphTextureRef textureImage(const gphBitmap& image, gphHints& hints, const gphFormat_t& format) override;
    void hintsFilter(gphHints& hints) const override;

    bool hasExtEntry() const override { return table().extEntry; }
    bool extCall(const VnoTransformMatrix_t& matrix, const VnoTransformFormat_t& format,
                 const VnoTransformImage_t& source, const VnoTransformImage_t& destination,
                 const VnoTransformCoverage_t& coverage) override;

protected:
    cimOut(gphMemMgr& memMgr, cmnStringView modulePath, cmnStream& stream, cfgBase& settings, cmnProgress& progress);

    const cimModule& module() const { return module_; }
    const VnoModuleTable& table() const { return module_.table(); }
    // True for success only.
    bool mapModuleStatus(int32_t status);
    // The band as the module gets it. Its memory, which the first plane points to, is now the caller's.
    VnoBand_t takeBand(gphBand& band);

    cimBandPool bandPool_;

private:
    template <class Entry, class... Args>
    bool call(Entry entry, Args&&... args) {
        return mapModuleStatus(module_.call(entry, std::forward<Args>(args)...));
    }

    // The answer comes in as the default, for a module that does not know the query; a failure leaves it zero.
    template <class Answer>
    int32_t ask(uint32_t code, Answer& answer, const void* input = nullptr, size_t inputSize = 0) {
        Answer given{};
        uint32_t size = sizeof given;
        const int32_t status = module_.query(code, input, inputSize, &given, size);
        if (status == VNO_ERR_BADQUERY) {
            return VNO_ERR_SUCCESS;
        }
        answer = mapModuleStatus(status) ? given : Answer{};
        return status;
    }

    void setTraceLevel();
    int32_t refreshCaps();
    int32_t refreshDocumentAnswers();
    const cimBytes* ticketXml(const ptTicket* ticket);
    bool negotiateMedia(uint32_t code, VnoMediaRequest_t request, const xpsPage& page, const ptTicket* ticket);
    VnoSheet_t describeSheet(const xpsPage& page, uint32_t copies) const;
    bool announceSheet(decltype(VnoModuleTable::sheetBegin) entry, const VnoSheet_t& sheet);
    bool emulateBlankSide(const xpsPage& page, const ptTicket* ticket);
    cmnRect_t takeEdges(const cmnRect_t& trimmed, const cmnRect_t& others) const;
    void adjustRect(cmnRect_t& rect);

    uint32_t formatValue(bool first) const { return first ? media_.value1 : media_.value2; }
    bool convertColorByModule(gphProfileId sourceId, const cmnColor_t& source, gphProfileId destinationId,
                              cmnColor_t& destination, gphHints& hints);
    bool convertColorToDevice(gphProfileId sourceId, const cmnColor_t& source, bool firstFormat,
                              cmnColor_t& destination, gphHints& hints);
    bool convertImageByModule(const gphBitmap& source, gphBitmap& destination, gphHints& hints);
    bool convertImageToDevice(const gphBitmap& source, gphBitmap& destination, gphHints hints);
    bool convertBgrToDevice(const gphBitmap& bgr, gphBitmap& destination, gphHints hints);
    gphTextureRef adoptTexture(VnoTexture_t& record, const gphFormat_t& format, bool solid);

    cmnStream& stream_;
    std::mutex streamMutex_;
    cfgBase& settings_;
    cmnProgress& progress_;
    gphOutCmm cmm_;
    cimTicketXml tickets_;
    cimModule module_;  // last: the module may call helpers from its first moment to its last
};
