#pragma once

#include "common/cmnProgress.h"
#include "config/cfgBase.h"
#include "platform/palLog.h"
#include "platform/palPipeline.h"
#include "platform/palThread.h"

// The filter as the print pipeline drives it: one object for one job. It prints XPS data and copies any other through.
// Its own failures are recorded in a log that lasts for the call, so they reach only the host's listener.
class xpsFilter final : public IPrintPipelineFilter {
public:
    // Starts with one reference.
    xpsFilter();

    palResult QueryInterface(const palGuid_t& id, void** object) override;
    uint32_t AddRef() override { return ++references_; }
    uint32_t Release() override;

    palResult InitializeFilter(IInterFilterCommunicator* negotiation, IPrintPipelinePropertyBag* bag,
                               IPrintPipelineManagerControl* control) override;
    palResult ShutdownOperation() override;
    palResult StartOperation() override;

private:
    ~xpsFilter();

    palResult propertiesRead(IPrintPipelinePropertyBag& bag);
    bool run();
    void sourceCapture(cmnStream& source) const;
    bool print(cmnStream& source, cmnStream& destination, cfgBase& settings);

    palLog log_;
    std::atomic<uint32_t> references_ = 1;
    palComPtr<IPrintReadStream> reader_;
    palComPtr<IPrintWriteStream> writer_;
    palComPtr<IPrintPipelineManagerControl> control_;
    palComPtr<IPrintPipelinePropertyBag> bag_;
    palComPtr<IPrintPipelineProgressReport> progressReport_;
    cmnProgress progress_;
    cfgEnvironment_t environment_;
    uint32_t jobId_ = 0;
    palEvent idle_{palEvent::Reset::Manual, true};
};

// The file name for the printer data value "DebugCapture": its first integer conversion ("%d", "%04u") stands for the
// job's identifier, and every other '%' for itself.
cmnString xpsCaptureName(cmnStringView pattern, uint32_t jobId);
