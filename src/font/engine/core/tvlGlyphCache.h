#pragma once

#include <array>
#include <cstdint>
#include <list>

#include "font/engine/core/tvlPool.h"
#include "font/engine/tvlFontRequest.h"
#include "font/engine/tvlGlyph.h"

// A glyph and its share of the glyph pool.
struct tvlGlyphRecord_t {
    static constexpr size_t kHeaderSize = 100;

    tvlGlyph_t glyph;
    size_t size = 0;  // Of the image or the outline; 0 for an empty glyph.
    tvlPool::Block block;
};

// The glyphs made so far, by request and character code. Its pool makes room by dropping the glyphs that were
// used least recently; an instance goes with its last glyph unless it is the current one.
class tvlGlyphCache {
public:
    tvlPool& pool() { return pool_; }
    void setEvictionSize(size_t size) { evictionSize_ = size; }

    void select(const tvlFontRequest_t& request);
    // Null when nothing is selected. The calls below need a selection.
    const tvlFontRequest_t* selected() const { return current_ ? &current_->request : nullptr; }

    const tvlGlyphRecord_t* find(uint32_t code);
    const tvlGlyphRecord_t& insert(uint32_t code, tvlGlyphRecord_t record);
    // Drops the last glyph if it was above the eviction size, so that it does not push out many small ones.
    void dropOversized();

    void forget(const uint8_t* fontData);
    void clear();

private:
    struct Instance;
    struct Entry {
        tvlGlyphRecord_t record;
        uint32_t code;
        Instance* instance;
        Entry* nextInBucket;
        std::list<Entry>::iterator position = {};
    };
    struct Instance {
        tvlFontRequest_t request;
        tvlPool::Block block;
        size_t glyphCount = 0;
        std::array<Entry*, 256> buckets = {};

        Entry*& bucketOf(uint32_t code) { return buckets[code % buckets.size()]; }
    };

    void erase(Entry& entry);
    void releaseIfUnused(const Instance* instance);
    bool evictOldest();

    tvlPool pool_{tvlPool::kGlyphBudget, [this] { return evictOldest(); }};
    size_t evictionSize_ = 0xFFFF;
    // Both with the most recently used first.
    std::list<Instance> instances_;
    std::list<Entry> glyphs_;
    Instance* current_ = nullptr;
    Entry* oversized_ = nullptr;
};
