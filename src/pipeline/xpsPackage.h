#pragma once

#include <array>
#include <map>
#include <unordered_set>

#include "package/opc/opcPackage.h"
#include "printticket/ptTicketLists.h"

class ptDocumentOverlay;
class ptTicket;
class xpsConsumer;
class xpsDiscard;

class xpsDocumentSeq;
class xpsPage;
class xpsProfile;
struct xpsLayoutContext_t;

enum class xpsBuiltInProfile { SRgb, ScRgb, Cmyk, SGray, ScGray };

// An XPS package that can print itself: it walks its documents, decides which copies it makes and which it leaves
// to the device, and sends every page through the layout stages to a consumer.
class xpsPackage : public opcPackage {
public:
    // The cache's factory must be an xpsPartFactory. Throws when a built-in profile cannot be made.
    xpsPackage(opcArchive& archive, cfgBase& settings, opcPartCache& cache, xmlNamespaceTbl& namespaces,
               cmnErrorLog& errorLog, cmnProgress& progress);

    // Prints the job, as often as the consumer asks. Never throws; a failure leaves an event unless it was a cancel.
    bool process(xpsConsumer& consumer);

    // Null until digest() has succeeded.
    xpsDocumentSeq* sequence() const;
    xpsProfile& profile(xpsBuiltInProfile which) const { return *profiles_[size_t(which)]; }

    // Takes the first page out of the first document, fully loaded; null on failure. Needs digest().
    std::unique_ptr<xpsPage> firstPageLoad();

    // A copy of `source`, which may be null, with a change that `what` describes in full. It is made once in a job,
    // however many pages, documents and copies need it, and so must not be changed again.
    ptTicket* ticketDerive(const ptTicket* source, cmnStringA what, const std::function<void(ptTicket&)>& change);
    // The same for a page's copy count.
    ptTicket* ticketWithCopies(const ptTicket* source, uint32_t count);

    // Notes that a page has come with this ticket of its own.
    void pageTicketUse(ptTicket& ticket);
    // Deletes the tickets of pages that have been delivered, and all that was made from them, except for the latest:
    // the next page may well have the same. Call between pages, when only pages refer to such tickets.
    void pageTicketsRelease();

    bool isErrorPage() const { return errorPage_; }
    void errorPageSet() { errorPage_ = true; }

    // Each notes that the markup refers to a part, and answers false if it has done so before.
    bool documentMark(cmnStringView name) { return documents_.emplace(name).second; }
    bool pageMark(cmnStringView name) { return pages_.emplace(name).second; }

private:
    using Register = std::unordered_set<cmnString, cmnNoCaseHash, cmnNoCaseEqual>;

    bool overrideTicketLoad();
    bool processRuns(xpsConsumer& consumer);
    bool processSeq(xpsConsumer& consumer);
    bool processOverlay(const ptDocumentOverlay& overlay);
    bool processSeqPass(const xpsLayoutContext_t& job, xpsDiscard* discard, uint32_t copies, uint32_t passes,
                        bool& hasPages);

    std::array<xpsProfile*, 5> profiles_{};  // the cache owns these, and the ticket
    ptTicket* overrideTicket_ = nullptr;
    std::map<cmnStringA, ptPageTicketList> derivedTickets_;  // by change
    ptPageCountList countTickets_;
    ptTicketSet latestPageTickets_;
    Register documents_, pages_;
    bool errorPage_ = false;
};
