// Where a job remembers the tickets that layout has derived. The tickets belong to the part cache.
#pragma once

#include <cstdint>
#include <map>
#include <unordered_set>

class ptTicket;

using ptTicketSet = std::unordered_set<const ptTicket*>;

// A source ticket may be null. The first ticket added for a key stays; find() answers null when there is none.
template <class... Key>
class ptDerivedTickets {
public:
    void add(Key... key, ptTicket* derived) { derived_.emplace(std::tuple(key...), derived); }
    ptTicket* find(Key... key) const {
        const auto entry = derived_.find(std::tuple(key...));
        return entry == derived_.end() ? nullptr : entry->second;
    }
    // Drops what was made from tickets that are about to be deleted, and goes with them.
    void forget(const ptTicketSet& sources) {
        std::erase_if(derived_, [&](const auto& entry) { return sources.contains(std::get<0>(entry.first)); });
    }

private:
    std::map<std::tuple<Key...>, ptTicket*> derived_;
};

// By source ticket, and by source ticket and page copy count.
using ptPageTicketList = ptDerivedTickets<const ptTicket*>;
using ptPageCountList = ptDerivedTickets<const ptTicket*, uint32_t>;
