// Package processing without a device.
#pragma once

#include <functional>

#include "common/cmnErrorWatch.h"
#include "common/cmnProgress.h"
#include "config/cfgBase.h"
#include "package/zip/opcArchiveZip.h"
#include "pipeline/parts/xpsPartFactory.h"
#include "pipeline/xpsConsumer.h"
#include "pipeline/xpsPackage.h"
#include "support/basic/testErrorLog.h"
#include "support/package/testPackage.h"

// Writes down what it is told, as in "{ ( 1 2x3 ) ( 1 ) } reset": braces for a run of the job and parentheses for a
// document. A page stands as describe() has it. "xN" follows whatever the device is asked to copy N times.
class testConsumer : public xpsConsumer {
public:
    bool jobBegin(std::unique_ptr<xpsDocumentSeq> sequence) override;
    bool documentBegin(std::unique_ptr<xpsDocument> document) override;
    bool deliverPage(std::unique_ptr<xpsPage> page) override;
    bool documentEnd() override { return note(")"); }
    bool jobEnd() override;
    bool isRedrive() const override { return redriving_; }
    bool reset() override { return note("reset"); }
    bool close() override { return note("close"); }
    bool deferredLoad() const override { return true; }
    bool capsSmartCollate() const override { return smartCollate; }

    std::string calls;
    bool smartCollate = false;
    int redrives = 0;
    // Sees each page once it is fully loaded. By default a page stands as its width.
    std::function<std::string(xpsPage&)> describe;

protected:
    bool note(const std::string& call, uint32_t copies = 1);

private:
    bool redriving_ = false;
};

// An xpsPackage with everything that it stands on, and an active error log.
struct testJobRun {
    explicit testJobRun(const testPackage& job, cfgEnvironment_t environment = {});
    explicit testJobRun(cmnStreamRef stream, opcZipMode mode = opcZipMode::Read, cfgEnvironment_t environment = {});

    testErrorLog log;
    cfgBase config;
    cmnProgress progress;
    cmnErrorMute mute{progress};
    xmlNamespaceTbl namespaces;
    xpsPartFactory factory;
    opcArchiveZip archive;
    opcPartCache cache{factory};
    xpsPackage package{archive, config, cache, namespaces, log, progress};
};
