// Whole jobs through the filter, the shipped configuration and pnmout.so:
//
//     testPrinter printer;
//     const testPrintout out = printer.print(job);
//     EXPECT_EQ(out.sides().at(0).at(10, 10), 0xFF0000u) << out.events;
#pragma once

#include <functional>

#include "common/stream/cmnStream.h"
#include "platform/palCom.h"
#include "platform/palPrinter.h"
#include "support/package/testPackage.h"
#include "support/page/testPage.h"

struct IPrintPipelineFilter;

struct testPrintout {
    bool succeeded = false;
    std::string events;         // a line for each
    std::vector<uint8_t> data;  // empty when the test has given a port of its own

    // The data as a row of PPM files. Throws when it is anything else, or cut short.
    std::vector<testPicture> sides() const;
};

class testPrinter {
public:
    testPrinter();

    // Through XpsProcess, at 96 dpi unless `configure` or the ticket says otherwise.
    testPrintout print(const testPackage& job);
    testPrintout print(cmnStream& spool, cmnStream* port = nullptr);
    // Through the COM filter, with the settings as the file has them. `ready` sees the filter just before it starts,
    // and `done` comes before it is released. Throws unless the filter finishes, closes its writer and gives back every
    // reference.
    testPrintout filter(cmnStream& spool, cmnStream* port = nullptr,
                        const std::function<void(IPrintPipelineFilter&)>& ready = {},
                        const std::function<void()>& done = {});

    cmnString name = u"test";
    palPrinter printer;
    palToken user;
    // For print() only.
    std::function<void(cfgSettings_t&)> configure;
    cmnProgress progress;
};
