/*
 * Runs a whole job against a consumer. process loads the optional override ticket and digests the
 * package; processRuns repeats the job while the consumer asks for a redrive; processSeq settles
 * the job's ticket and copies; processSeqPass hands each document to an xpsDocumentRun. The
 * package also keeps the tickets derived along the way, so that the same change to the same ticket
 * yields the same object. Those caches hold plain pointers, so pageTicketsRelease must clear them
 * of a ticket before it releases it.
 */
#include "pipeline/xpsPackage.h"

#include "common/cmnByteView.h"
#include "common/cmnProgress.h"
#include "common/cmnWorkMeter.h"
#include "common/stream/cmnFileStream.h"
#include "common/stream/cmnStreamMem.h"
#include "pipeline/parts/xpsDiscard.h"
#include "pipeline/parts/xpsDocument.h"
#include "pipeline/xpsDocumentRun.h"
#include "pipeline/xpsMessage.h"
#include "printticket/features/ptDocumentOverlay.h"
#include "printticket/ptTicket.h"
#include "render/color/xpsProfile.h"

namespace {

constexpr const char* kProcess = "xpsPackage::process";
constexpr const char* kProcessSeq = "xpsPackage::processSeq";

struct BuiltInProfile {
    cmnStringView resource, partName;
    const char* label;
    gphProfileId id;
    uint32_t colorSpace;
};

// In the order of xpsBuiltInProfile.
constexpr BuiltInProfile kProfiles[] = {
    {u"sRGB.icm", u"@icc.srgb", "sRGB", kGphProfileSrgb, cmnTag("sRGB")},
    {u"scRGB.icm", u"@icc.scrgb", "scRGB", kGphProfileScRgb, cmnTag("RGBd")},
    {u"swop.icm", u"@icc.cmyk", "CMYK", kGphProfileNone, cmnTag("CMYK")},
    {u"sGray.icm", u"@icc.sgray", "sGray", kGphProfileSgray, cmnTag("GRAY")},
    {u"scGray.icm", u"@icc.scgray", "scGray", kGphProfileScGray, cmnTag("GRAY")},
};

xpsProfile* profileCreate(const BuiltInProfile& builtIn, opcPackage& package) {
    auto stream = std::make_shared<cmnStreamResource>(kPalThisModule, builtIn.resource, u"Profiles");
    // Part names in an OPC package start with a slash, so a name with @ cannot be that of a part
    // in the archive.
    auto* profile = opcPartAs<xpsProfile>(
        package.cache().createFromStream(builtIn.partName, std::move(stream), opcPartType_t::IccProfile, package));
    if (!profile) {
        cmnErrorLog::Throw(cmnErrorCategory::Package, cmnErrorCode::Failure, "xpsPackage::xpsPackage",
                           "Failed to create %s profile", builtIn.label);
    }
    profile->idSet(builtIn.id);
    profile->setFlag(opcPartFlags::BuiltIn);
    profile->setColorSpace(builtIn.colorSpace);
    return profile;
}

// Who makes the copies of the whole job.
struct JobCopies {
    uint32_t passes = 1;
    uint32_t perDocument = 1;
};

// Needs a job ticket. For 4 copies, collated ones go to the device if featureJobCollate is off,
// and otherwise become 4 passes over the job. Uncollated ones become 4 copies of each document,
// which xpsDocumentRun multiplies by the document's own count. An empty answer means that the
// documents could not be counted.
std::optional<JobCopies> jobCopiesDivide(const xpsLayoutContext_t& job, ptTicket& deviceTicket) {
    const uint32_t count = job.ticket->getJobCopyCount();
    if (count <= 1) {
        return JobCopies{};
    }
    const bool collated = job.ticket->isJobCollate();
    const bool onDevice = collated && !job.package.settings().featureJobCollate();
    // When the pipeline makes the copies, the device must be told 1, or 4 copies would come out as
    // 16.
    deviceTicket.setJobCopyCount(onDevice ? count : 1);
    if (onDevice) {
        return JobCopies{};
    }
    if (!collated) {
        return JobCopies{.perDocument = count};
    }
    if (job.consumer.capsSmartCollate()) {
        xpsDocumentSeq& sequence = *job.package.sequence();
        const std::optional<uint32_t> documents = sequence.documentCount();
        if (!documents) {
            xpsFail(kProcessSeq, "Failed to count documents in sequence; uri: %ls", sequence.name());
            return std::nullopt;
        }
        // With a single document, repeating the document gives the same output as repeating the
        // job, and copiesDivide can then still leave the copies to the device.
        if (*documents < 2) {
            return JobCopies{.perDocument = count};
        }
    }
    return JobCopies{.passes = count};
}

template <class Change, class... Key>
ptTicket* deriveOnce(ptDerivedTickets<const ptTicket*, Key...>& known, opcPackage& package, const Change& change,
                     const ptTicket* source, Key... key) {
    // Tickets are found by the address of their source and the key. The change must therefore
    // depend on nothing that the key leaves out, and a source must be forgotten before it is
    // released, or a new ticket at the same address would be given the old one's result.
    ptTicket* derived = known.find(source, key...);
    if (!derived) {
        derived = &ptTicket::derive(source, package);
        change(*derived);
        // Added only after the change has succeeded, so an exception leaves no half-changed ticket
        // to be found later.
        known.add(source, key..., derived);
    }
    return derived;
}

}  // namespace

xpsPackage::xpsPackage(opcArchive& archive, cfgBase& settings, opcPartCache& cache, xmlNamespaceTbl& namespaces,
                       cmnErrorLog& errorLog, cmnProgress& progress)
    : opcPackage(archive, settings, cache, namespaces, errorLog, progress) {
    std::ranges::transform(kProfiles, profiles_.begin(),
                           [&](const BuiltInProfile& builtIn) { return profileCreate(builtIn, *this); });
}

// The cast is unchecked, so the start part has to be a document sequence. A null start part stays
// null.
xpsDocumentSeq* xpsPackage::sequence() const { return static_cast<xpsDocumentSeq*>(root().startPart()); }

ptTicket* xpsPackage::ticketDerive(const ptTicket* source, cmnStringA what,
                                   const std::function<void(ptTicket&)>& change) {
    // The text in `what` is the whole identity of the change: two different changes under one text
    // would share the first one's ticket.
    return deriveOnce(derivedTickets_[std::move(what)], *this, change, source);
}

ptTicket* xpsPackage::ticketWithCopies(const ptTicket* source, uint32_t count) {
    return deriveOnce(
        countTickets_, *this, [count](ptTicket& derived) { derived.setPageCopyCount(count); }, source, count);
}

void xpsPackage::pageTicketUse(ptTicket& ticket) {
    ticket.pageTicketSet();
    // A set, so a ticket shared by many pages counts once towards the threshold in
    // pageTicketsRelease.
    latestPageTickets_.insert(&ticket);
}

void xpsPackage::pageTicketsRelease() {
    constexpr size_t kKept = 64;
    // The walk over all cached tickets is put off until 64 different page tickets have been used.
    if (latestPageTickets_.size() < kKept) {
        return;
    }
    // Tickets used since the last release start out as used and survive this round even without
    // references. They can go in the next one, unless they are used again or something else holds
    // them.
    ptTicketSet used = std::exchange(latestPageTickets_, {});
    std::vector<ptTicket*> tickets;
    for (opcPartManaged* part : cache().partsOf(opcPartType_t::PrintTicket)) {
        if (auto* ticket = opcPartAs<ptTicket>(part)) {
            tickets.push_back(ticket);
            // What a page's ticket carries of files stays in the cache, so it must remain accounted for.
            const bool carriesFiles =
                ticket->pageTicket() == ticket && (ticket->getPageWatermark() || ticket->getPageSourceColorProfile());
            // One referenced ticket keeps every ticket that has the same page ticket. For a ticket
            // without a page ticket this inserts null, which does no harm, as the partition keeps
            // such tickets anyway.
            if (ticket->references() > 0 || carriesFiles) {
                used.insert(ticket->pageTicket());
            }
        }
    }
    // Moves the tickets to keep to the front; `gone` is the rest. Tickets that belong to no page,
    // such as those of the job, are kept whatever their references.
    const auto gone = std::ranges::partition(
        tickets, [&](const ptTicket* ticket) { return !ticket->pageTicket() || used.contains(ticket->pageTicket()); });
    const ptTicketSet released(gone.begin(), gone.end());
    // The survivors and both tables of derived tickets drop their pointers first. Released
    // earlier, the tickets would leave dangling entries behind.
    std::for_each(tickets.begin(), gone.begin(), [&](ptTicket* ticket) { ticket->mergedForget(released); });
    for (auto& [change, derived] : derivedTickets_) {
        derived.forget(released);
    }
    countTickets_.forget(released);
    for (ptTicket* ticket : gone) {
        release(*ticket, ticket->keptBytes());
    }
}

bool xpsPackage::process(xpsConsumer& consumer) {
    const auto deliver = [&]() -> std::optional<bool> {
        // For what is done on the way to a side, such as measuring watermarks. The side itself has its own.
        const cmnWorkMeter meter(cmnLimits::kWork, [this] { return size(); });
        if (overrideTicketLoad() && !progress().cancelled() && digest() && processRuns(consumer)) {
            return consumer.reset();
        }
        return std::nullopt;
    };
    // An empty answer means that a step failed or threw, and leads to close(). A value means that
    // the job went through and reset() has answered, so even a false one does not lead to close().
    if (const std::optional<bool> reset = xpsGuarded(kProcess, deliver)) {
        return *reset;
    }
    return xpsGuarded(kProcess, [&] {
        consumer.close();
        // The answer is false in every case, since record() gives false too. The general message
        // is added only when the job was not cancelled and nothing more precise has been logged.
        return !progress().cancelled() && errorLog().events().empty() &&
               xpsMessage_t{kProcess, cmnErrorCategory::Filter, cmnErrorCode::Failure, "Processing of package failed"}
                   .record();
    });
}

bool xpsPackage::overrideTicketLoad() {
    const char16_t* path = settings().callerInfo().overrideTicket;
    // The override is optional, and without a path overrideTicket_ is left as it is.
    if (!path) {
        return true;
    }
    auto file = std::make_shared<cmnFileStream>(path, cmnStreamAccess::Read, cmnFileDisposition::OpenExisting);
    overrideTicket_ =
        opcPartAs<ptTicket>(cache().createFromStream(u"@pt.debug", std::move(file), opcPartType_t::PrintTicket, *this));
    if (!overrideTicket_) {
        return xpsFail(kProcess, "Failed to create optional print ticket; nm: %ls", path);
    }
    overrideTicket_->scopeLower(ptTicketScope::Job);
    const bool digested = overrideTicket_->digest();
    // An error page takes only the device settings from the override. If there are none, the
    // pointer becomes null and the load counts as failed.
    if (digested && isErrorPage()) {
        overrideTicket_ = overrideTicket_->deviceSettings();
    }
    return (digested && overrideTicket_) || xpsFail(kProcess, "Failed to digest debug-override ticket; nm: %ls", path);
}

bool xpsPackage::processRuns(xpsConsumer& consumer) {
    while (processSeq(consumer)) {
        // Asked after the run has ended. A redrive starts again with the job's ticket and
        // jobBegin, not in the middle of the job.
        if (!consumer.isRedrive()) {
            return true;
        }
        sequence()->rewind();
    }
    return false;
}

bool xpsPackage::processSeq(xpsConsumer& consumer) {
    xpsDocumentSeq& documents = *sequence();
    if (!documents.digest()) {
        return false;
    }
    xpsLayoutContext_t job{*this, consumer, nullptr, overrideTicket_};
    if (!ptTicket::merge(documents.ticket(), overrideTicket_, job.ticket)) {
        return xpsFail(kProcessSeq, "Failed to create a merged print ticket for seq; uri: %ls", documents.name());
    }

    // A job that creates an overlay prints nothing: it returns before the consumer has been
    // offered a ticket or sent jobBegin.
    const ptDocumentOverlay* overlay = job.ticket ? job.ticket->getDocumentOverlay() : nullptr;
    if (overlay && overlay->mode() == ptOverlayMode::Create) {
        return processOverlay(*overlay) ||
               (!progress().cancelled() && xpsFail(kProcessSeq, "Failed to create overlay; dst: %ls", overlay->name()));
    }

    ptTicket* deviceTicket = nullptr;
    std::optional<JobCopies> copies = JobCopies{};
    if (job.ticket) {
        consumer.jobTicketOffer(*job.ticket);
        deviceTicket = job.ticket->deviceFilter(settings());
        if (!deviceTicket) {
            return xpsFail(kProcessSeq, "Failed to create a filtered print ticket for seq; uri: %ls", documents.name());
        }
        // This may change the copy count in deviceTicket, so it has to come before jobBegin hands
        // that ticket over.
        copies = jobCopiesDivide(job, *deviceTicket);
    }
    if (!copies || !consumer.jobBegin(documents.cloneWithTicket(deviceTicket))) {
        return false;
    }

    bool hasPages = true;
    // hasPages starts as true to let the first pass run. A pass that printed nothing ends the
    // loop, as the others would print nothing either.
    for (uint32_t left = copies->passes; left > 0 && hasPages && !consumer.isRedrive(); --left) {
        // Of 3 passes only the third gets the discard control, because the earlier ones are
        // followed by another that needs the same parts.
        auto* discard = left == 1 ? opcPartAs<xpsDiscard>(root().discardControl()) : nullptr;
        if (!processSeqPass(job, discard, copies->perDocument, copies->passes, hasPages)) {
            return false;
        }
        documents.rewind();
    }
    return consumer.jobEnd();
}

bool xpsPackage::processSeqPass(const xpsLayoutContext_t& job, xpsDiscard* discard, uint32_t copies, uint32_t passes,
                                bool& hasPages) {
    hasPages = false;
    const xpsListEnd end = xpsLayoutChain::IsReversed(settings(), job.ticket) ? xpsListEnd::Last : xpsListEnd::First;
    for (;;) {
        std::unique_ptr<xpsDocument> document;
        // False is a failure, while true with a null document marks the end of the sequence.
        if (!sequence()->documentQuery(end, document)) {
            return !progress().cancelled() &&
                   xpsFail(kProcessSeq, "Failed to query document in sequence; uri: %ls", sequence()->name());
        }
        if (!document) {
            return true;
        }
        // The run keeps its own copy of `job`, so the ticket it merges for this document does not
        // carry over to the next.
        xpsDocumentRun run(job, *document, discard);
        if (!run.process(copies, passes)) {
            return false;
        }
        // One document with pages is enough to make further passes worthwhile.
        hasPages |= run.hasPages();
    }
}
