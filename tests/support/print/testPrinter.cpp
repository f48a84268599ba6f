/*
 * Runs whole print jobs in the test's own process and collects the outcome, the logged events and
 * the output. print() calls XpsProcess with settings it can adjust, while filter() takes the COM
 * route through a hostPipeline and checks the protocol afterwards. Both go through observed(),
 * which directs the listener's messages to the current job.
 */
#include "support/print/testPrinter.h"

#include <cstdio>

#include "common/cmnOwnership.h"
#include "common/stream/cmnStreamMem.h"
#include "config/cfgLoad.h"
#include "host/pipeline/hostPipeline.h"
#include "support/basic/testFolders.h"
#include "support/package/testTrickleStream.h"

namespace {

// One for each thread: a message raised on a thread that is not inside observed() finds null and
// is dropped.
thread_local std::string* tEvents = nullptr;

void listen(void*, const char* function, uint32_t, uint32_t, const char* message) {
    if (tEvents) {
        *tEvents += cmnFormat("%s: %s\n", function, message);
    }
}

// With a port given, the output goes there and `data` stays empty. The pointer to the local
// printout is cleared on leaving, even when `run` throws.
template <class Run>
testPrintout observed(cmnStream* port, Run run) {
    testPrintout printout;
    cmnStreamVector data;
    tEvents = &printout.events;
    const cmnScopeExit stopListening = [] { tEvents = nullptr; };
    printout.succeeded = run(port ? *port : data);
    printout.data = data.bytes();
    return printout;
}

}  // namespace

std::vector<testPicture> testPrintout::sides() const {
    std::vector<testPicture> pictures;
    for (size_t at = 0; at < data.size();) {
        const std::string header(data.data() + at, data.data() + std::min(at + 40, data.size()));
        int width = 0, height = 0, length = 0;
        // %n is not counted in the result, so `length` still being 0 reveals a missing 255.
        if (std::sscanf(header.c_str(), "P6 %d %d 255%n", &width, &height, &length) != 2 || length == 0) {
            throw std::runtime_error("not a PPM file");
        }
        // One whitespace byte ends the header: "P6 64 64 255" has 12 characters, so pixels start
        // at 13.
        at += size_t(length) + 1;
        for (uint32_t& pixel : pictures.emplace_back(width, height).pixels) {
            pixel = uint32_t(data.at(at + 2) | data[at + 1] << 8 | data[at] << 16);
            at += 3;
        }
    }
    return pictures;
}

testPrinter::testPrinter() {
    palHostSet({.listener = listen});
    printer.data.setString(u"Ocm", palToUtf16(testBinPath("pnmout.so")));
    printer.data.setString(u"cfgConfig", palToUtf16(testBinPath("CFG.XML")));
}

testPrintout testPrinter::print(const testPackage& job) {
    testTrickleStream spool(job.bytes());
    return print(spool);
}

testPrintout testPrinter::print(cmnStream& spool, cmnStream* port) {
    const std::unique_ptr<cfgBase> settings = cfgLoadForPrinter({name, &printer, &user});
    // Set before `configure` runs, so that it can choose another resolution.
    settings->settings().resolutionX = settings->settings().resolutionY = 96;
    if (configure) {
        configure(settings->settings());
    }
    return observed(port,
                    [&](cmnStream& data) { return XpsProcess(&spool, &data, 1, settings.get(), nullptr, &progress); });
}

testPrintout testPrinter::filter(cmnStream& spool, cmnStream* port,
                                 const std::function<void(IPrintPipelineFilter&)>& ready,
                                 const std::function<void()>& done) {
    return observed(port, [&](cmnStream& data) {
        hostPipeline pipeline({spool, data, &printer, &user, 7, name});
        palComPtr<IPrintPipelineFilter> object;
        object.receive(
            [](void** out) { return DllGetClassObject(&kXpsFilterClassId, &IPrintPipelineFilter::kId, out); });
        if (!object || palFailed(pipeline.initialize(*object.get()))) {
            throw std::runtime_error("the filter did not start");
        }
        if (ready) {
            ready(*object.get());
        }
        const palResult result = object->StartOperation();
        if (done) {
            done();
        }
        // Released before the checks, since references the filter still holds would otherwise be
        // counted. A failed job must meet the same conditions.
        object = {};
        if (!pipeline.finished() || !pipeline.writerClosed() || pipeline.shutdownReason() != result ||
            pipeline.references() != 0) {
            throw std::runtime_error("the filter broke the pipeline's protocol");
        }
        return !palFailed(result);
    });
}
