/*
 * Lets the module decide in which order, on which faces and on which media a document's pages are
 * printed. Each listed page is described by an entry, the module answers with a list of entries,
 * and the page queue is rebuilt from that list. An entry may repeat a page, leave it out, change
 * its medium or ask for a blank. In duplex the place in the new queue decides the face, even for a
 * front and odd for a back, and blanks are added to keep this true.
 */
#include "output/cimSideOrder.h"

#include <cstring>
#include <map>

#include "output/cimMedia.h"
#include "output/cimModule.h"
#include "output/cimTicketData.h"
#include "pipeline/layout/xpsLayoutTickets.h"
#include "pipeline/parts/xpsPage.h"

namespace {

using Entry = VnoSideOrderEntry_t;
using Entries = std::vector<Entry>;

// What an entry says of its medium: bin, copies, width, height and type.
using Medium = std::tuple<uint16_t, uint32_t, uint32_t, uint32_t, cmnStringA>;

// The type's text may fill its array without a closing null, so the reading stops before the last
// byte.
Medium mediumOf(const Entry& entry) {
    return {entry.inputBin, entry.copies, entry.mediaWidth, entry.mediaHeight,
            cmnStringA(entry.mediaType, strnlen(entry.mediaType, sizeof entry.mediaType - 1))};
}

// The module's answer; the list itself when it gives none, and nothing when its count exceeds what it wrote.
std::optional<Entries> askModule(const cimModule& module, const Entries& entries, size_t pageCount, bool duplex) {
    const VnoSideOrder_t head{uint32_t(entries.size()), uint32_t(duplex ? pageCount / 2 : pageCount)};
    // Has room for every page, though dropped blanks have no entry: with 6 pages and 4 entries the
    // last two places stay zero. The module can thus add sides without a second call.
    std::vector<uint8_t> record(sizeof head + pageCount * sizeof(Entry));
    std::memcpy(record.data(), &head, sizeof head);
    std::ranges::copy(std::as_bytes(std::span(entries)), reinterpret_cast<std::byte*>(record.data() + sizeof head));

    std::vector<uint8_t> answer;
    uint32_t size = 0;
    // Each try begins with a fresh copy of the question in the answer buffer. `size` goes in as
    // the buffer's size, and the second try grows the buffer to the size that the module left
    // there.
    const auto ask = [&] {
        answer = record;
        answer.resize(std::max<size_t>(size, record.size()));
        size = uint32_t(answer.size());
        return module.query(VNO_QUERY_SIDE_ORDER, record.data(), record.size(), answer.data(), size);
    };
    int32_t status = ask();
    if (status == VNO_ERR_BUFTOOSMALL) {
        status = ask();
    }
    if (status != VNO_ERR_SUCCESS) {
        return entries;
    }
    VnoSideOrder_t answered;
    std::memcpy(&answered, answer.data(), sizeof answered);
    // Checked before the count is used to allocate or copy. The 64-bit product keeps a huge count
    // from wrapping round to a small one.
    if (sizeof answered + uint64_t(answered.entryCount) * sizeof(Entry) > answer.size()) {
        return std::nullopt;
    }
    Entries result(answered.entryCount);
    std::copy_n(answer.data() + sizeof answered, result.size() * sizeof(Entry),
                reinterpret_cast<uint8_t*>(result.data()));
    return result;
}

class SideOrder {
public:
    SideOrder(xpsPackage& package, ptTicket* documentTicket, xpsPageQueue& result)
        : package_(package), documentTicket_(documentTicket), duplex_(cimIsDuplex(documentTicket)), result_(result) {}

    bool run(const cimModule& module, xpsPageQueue pages) {
        using enum xpsPageMark;
        for (size_t position = 0; position < pages.size(); ++position) {
            const xpsPage& page = *pages[position];
            // Plain blanks are dropped here, as the module may ask for its own. They still count
            // as positions, so the page at position 3 is a back even if the one at position 1 was
            // dropped.
            const bool listed = !page.isBlank() || page.hasMark(FrontCover | BackCover | Interleave);
            if (listed && !describe(std::move(pages[position]), position % 2 == 1)) {
                return false;
            }
        }
        const auto answer = askModule(module, entries_, pages.size(), duplex_);
        // Must come before the first pageFor, which relies on valid indexes and on complete use
        // counts.
        if (!answer || !countUses(*answer)) {
            return false;
        }
        for (const Entry& entry : *answer) {
            append(entry.flags & VNO_SIDE_BLANK ? blankFor(entry) : pageFor(entry), entry.flags);
        }
        // An odd number of sides leaves the last sheet without a back, so a blank completes it.
        if (duplex_ && isAtBack()) {
            appendBlankLike(*result_.back());
        }
        return true;
    }

private:
    struct Source_t {
        std::unique_ptr<xpsPage> page;
        // The listings in the answer that are still to be served.
        uint32_t uses = 0;
    };

    bool describe(std::unique_ptr<xpsPage> page, bool back) {
        ptTicket* ticket = nullptr;
        if (!ptTicket::merge(documentTicket_, page->ticket(), ticket)) {
            return false;
        }
        // The module chooses the faces now.
        if (ticket && ticket->isPageForceFrontSide()) {
            page->ticketSet(xpsTicketUnforced(page->ticket(), package_));
        }
        const cmnPoint_t size = page->pageSize(ticket);
        // Sizes are given in thousandths of an inch, so a width of 8.5 inches becomes 8500. In
        // simplex every page is a front, whatever its position.
        Entry entry{.flags = duplex_ && back ? VNO_SIDE_BACK : VNO_SIDE_FRONT,
                    .mediaWidth = cmnSaturate<uint32_t>(size.x / kCimUnitsPerInch * 1000),
                    .mediaHeight = cmnSaturate<uint32_t>(size.y / kCimUnitsPerInch * 1000),
                    .inputBin = cimInputBin(ticket),
                    .copies = cimCopies(ticket),
                    .index = uint32_t(entries_.size())};
        cimMediaType(ticket, entry.mediaType);
        entries_.push_back(entry);
        sources_.push_back({std::move(page)});
        return true;
    }

    bool countUses(const Entries& answer) {
        for (const Entry& entry : answer) {
            // A blank refers to no page, so its index is not looked at.
            if (entry.flags & VNO_SIDE_BLANK) {
                continue;
            }
            if (entry.index >= sources_.size()) {
                return false;
            }
            ++sources_[entry.index].uses;
        }
        return true;
    }

    // A copy of `base` on the entry's medium, shared by all that have the same `owner`.
    ptTicket* ticketFor(const Entry& entry, const ptTicket* owner, const ptTicket* base) {
        const Medium medium = mediumOf(entry);
        // A reference into the map, so that the assignment below also stores the ticket for the
        // next entry with this owner and medium.
        ptTicket*& ticket = derived_[{owner, medium}];
        if (!ticket) {
            const auto& [bin, copies, width, height, type] = medium;
            const cmnStringA what = cmnFormat("medium %u %u %u %u %s", bin, copies, width, height, type);
            ticket = package_.ticketDerive(base, what, [&](ptTicket& derived) {
                derived.setPageMediaTypeName(palToUtf16(std::get<cmnStringA>(medium)));
                derived.setPageInputBinId(int16_t(entry.inputBin));
                derived.setPageMediaSizeExtent(cmnSaturate<int32_t>(entry.mediaWidth),
                                               cmnSaturate<int32_t>(entry.mediaHeight));
                derived.setPageCopyCount(entry.copies);
            });
        }
        return ticket;
    }

    // The page itself goes with its last listing.
    std::unique_ptr<xpsPage> pageFor(const Entry& entry) {
        Source_t& source = sources_[entry.index];
        // A page listed three times is copied twice and then moved out itself. One that the module
        // left out has no uses and is never taken.
        std::unique_ptr<xpsPage> page = --source.uses == 0 ? std::move(source.page) : source.page->copy();
        // An entry that came back with its medium unchanged keeps the page's own ticket.
        if (mediumOf(entry) != mediumOf(entries_[entry.index])) {
            page->ticketSet(ticketFor(entry, page->ticket(), page->ticket()));
        }
        return page;
    }

    std::unique_ptr<xpsPage> blankFor(const Entry& entry) {
        // With no owner, blanks on the same medium share one ticket. It is based on the side
        // before the first of them, or on nothing if that blank opens the document.
        ptTicket* ticket = ticketFor(entry, nullptr, result_.empty() ? nullptr : result_.back()->ticket());
        return makeBlank(cmnPoint_t{float(entry.mediaWidth), float(entry.mediaHeight)} * (kCimUnitsPerInch / 1000),
                         ticket);
    }

    std::unique_ptr<xpsPage> makeBlank(cmnPoint_t size, ptTicket* ticket) {
        auto page = std::make_unique<xpsPage>(size, cfgOrientation::Portrait, ticket, package_);
        page->mark(xpsPageMark::Blank);
        return page;
    }

    // Tells where the next side will land: after 3 sides it is position 3, a back.
    bool isAtBack() const { return result_.size() % 2 == 1; }

    void appendBlankLike(const xpsPage& page) { result_.push_back(makeBlank(page.pageSize(nullptr), page.ticket())); }

    // A blank that fills a face shares its sheet's medium.
    void append(std::unique_ptr<xpsPage> page, uint32_t faces) {
        // Example: with one side queued, an entry for a front first gets a blank as that sheet's
        // back and then lands at position 2. An entry that names neither face takes the next
        // place.
        if (duplex_ && faces & (isAtBack() ? VNO_SIDE_FRONT : VNO_SIDE_BACK)) {
            appendBlankLike(isAtBack() ? *result_.back() : *page);
        }
        result_.push_back(std::move(page));
    }

    xpsPackage& package_;
    ptTicket* documentTicket_;
    bool duplex_;
    xpsPageQueue& result_;
    // Grows in step with sources_, so an entry's index fits both lists.
    Entries entries_;
    std::vector<Source_t> sources_;  // by entry
    std::map<std::pair<const ptTicket*, Medium>, ptTicket*> derived_;
};

}  // namespace

bool cimOrderSides(const cimModule& module, xpsPackage& package, ptTicket* documentTicket, xpsPageQueue& pages) {
    // The queue is emptied into the argument while SideOrder refills the same object by reference.
    // If it fails, the queue stays empty and the pages are gone.
    return pages.empty() || SideOrder(package, documentTicket, pages).run(module, std::exchange(pages, {}));
}
