// Jobs printed through the page consumer and a recording module. At 96 dpi a page unit is a pixel.
#pragma once

#include <gmock/gmock.h>

#include "common/stream/cmnStreamMem.h"
#include "output/cimConsumer.h"
#include "output/cimOutBand.h"
#include "support/job/testJobRun.h"
#include "support/job/testTicket.h"
#include "support/recorder/testRecorder.h"

inline std::string testBox(std::string_view color, int left, int top, int right, int bottom,
                           std::string_view more = {}) {
    return cmnFormat(R"(<Path Fill="%s" Data="M%d,%d H%d V%d H%d Z" %s/>)", color, left, top, right, bottom, left,
                     more);
}

// A page of 48 by 96.
inline std::string testPortrait(std::string_view content = {}) { return testPageMarkup(48, 96, content); }

inline const std::string kTestRedBox = testBox("#FF0000", 8, 16, 24, 40);
inline const std::string kTestDuplex = testFeature("psk:JobDuplexAllDocumentsContiguously", "psk:TwoSidedLongEdge");

// One page for each letter: x has a red box, anything else nothing.
inline testPackage testJob(std::string_view pages, std::string_view ticketContent = {}) {
    testPackage job;
    if (!ticketContent.empty()) {
        job.jobTicket(testTicket(ticketContent));
    }
    for (const char page : pages) {
        job.page(testPortrait(page == 'x' ? kTestRedBox : ""));
    }
    return job;
}

struct testPrint {
    // Throws when the output cannot be made.
    bool run(const testPackage& job) {
        testJobRun run(job, {.printerName = module.printerName()});
        run.config.settings() = settings;
        gphMemMgr memMgr(1 << 20);
        cmnStream& sink = stream ? *stream : data;
        std::unique_ptr<gphOut> out;
        if (makeOut) {
            out = makeOut(run.config);
        } else if (async) {
            out = std::make_unique<cimOutAsyncBand>(memMgr, path, sink, run.config, run.progress);
        } else {
            out = std::make_unique<cimOutSyncBand>(memMgr, path, sink, run.config, run.progress);
        }
        cimConsumer consumer(*out, 42, run.config, memMgr, run.progress);
        const bool printed = run.package.process(consumer);
        log = run.log.text();
        cancelled = run.progress.cancelled();
        settings = run.config.settings();
        return printed;
    }

    // The calls between the first document's start and the last one's end, less the bands.
    std::string sheetCalls() const {
        std::string calls = module.calls();
        calls = calls.substr(0, calls.rfind(" /doc")).substr(calls.find("doc") + 3);
        for (size_t at; (at = calls.find(" band")) != calls.npos;) {
            calls.erase(at, 5);
        }
        return calls.substr(!calls.empty());
    }

    testRecorder module;
    std::u16string path = testRecorder::Path();
    bool async = false;
    std::function<std::unique_ptr<gphOut>(cfgBase&)> makeOut;
    cfgSettings_t settings;
    cmnStreamVector data;
    cmnStream* stream = nullptr;  // in place of `data`

    std::string log;
    bool cancelled = false;
};

inline std::array<int32_t, 4> testEdges(const VnoRect_t& rect) {
    return {rect.left, rect.top, rect.right, rect.bottom};
}

inline std::array<int32_t, 4> testEdges(const testRecorder::Band& band) {
    const VnoBand_t& r = band.record;
    return {r.x, r.y, r.x + int32_t(r.width), r.y + int32_t(r.height)};
}

// A status for the nth call of one name.
inline auto testStatusAt(std::string name, int32_t status, int nth = 1) {
    return [=](const std::string& call) mutable { return call == name && --nth == 0 ? status : VNO_ERR_SUCCESS; };
}
