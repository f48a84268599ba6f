/*
 * Records the calls that a package run makes on its consumer as one line of text, and assembles
 * the objects that such a run needs. Copy counts come from the ticket of the sequence, document or
 * page, and are 1 where there is no ticket.
 */
#include "support/job/testJobRun.h"

#include "common/stream/cmnStreamMem.h"
#include "pipeline/parts/xpsDocument.h"
#include "printticket/ptTicket.h"
#include "xaml/xamlFixedPage.h"

bool testConsumer::note(const std::string& call, uint32_t copies) {
    calls += (calls.empty() ? "" : " ") + call + (copies == 1 ? "" : cmnFormat("x%u", copies));
    return true;
}

bool testConsumer::jobBegin(std::unique_ptr<xpsDocumentSeq> sequence) {
    redriving_ = false;
    return note("{", sequence->ticket() ? sequence->ticket()->getJobCopyCount() : 1);
}

bool testConsumer::documentBegin(std::unique_ptr<xpsDocument> document) {
    return note("(", document->ticket() ? document->ticket()->getDocumentCopyCount() : 1);
}

bool testConsumer::deliverPage(std::unique_ptr<xpsPage> page) {
    // The page has to load before describe or root() looks at it; a failed load returns false and
    // records nothing.
    return page->xamlLoad(false) && note(describe ? describe(*page) : cmnFormat("%g", page->root().width()),
                                         page->ticket() ? page->ticket()->getPageCopyCount() : 1);
}

bool testConsumer::jobEnd() {
    // With redrives at 2, isRedrive() is true after the first and second jobEnd() and false after
    // the third.
    redriving_ = redrives-- > 0;
    return note("}");
}

testJobRun::testJobRun(const testPackage& job, cfgEnvironment_t environment)
    : testJobRun(std::make_shared<cmnStreamMem>(job.bytes()), opcZipMode::Read, std::move(environment)) {}

testJobRun::testJobRun(cmnStreamRef stream, opcZipMode mode, cfgEnvironment_t environment)
    : config(std::move(environment)), archive(std::move(stream), mode) {}
