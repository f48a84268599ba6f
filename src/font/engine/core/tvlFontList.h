#pragma once

#include <list>
#include <memory>

#include "font/engine/core/tvlFontRecord.h"
#include "font/engine/core/tvlPool.h"

// The open fonts. Its pool makes room by closing those that were used least recently, never the one in use.
class tvlFontList {
public:
    const tvlPool& pool() const { return pool_; }

    // Finds or opens the font of a request, which is in use until the next call.
    tvlFontRecord_t& use(const tvlFontRequest_t& request);

    void forget(const uint8_t* fontData);
    void clear();

private:
    struct Key {
        const uint8_t* data;
        size_t length;
        uint32_t fontNumber;
        tvlFontFormat format;
        bool accessible;

        bool operator==(const Key&) const = default;
    };
    struct Entry {
        Key key;
        tvlPool::Block block;
        std::unique_ptr<tvlFontRecord_t> record;
    };

    std::unique_ptr<tvlFontRecord_t> open(const tvlFontRequest_t& request);
    bool closeOldest();

    tvlPool pool_{tvlPool::kFontBudget, [this] { return closeOldest(); }};
    std::list<Entry> entries_;  // The most recently used first.
    const Entry* inUse_ = nullptr;
};
