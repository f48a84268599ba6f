/*
 * Stores finished glyphs under a request and a character code. An instance stands for one request
 * and has hash buckets that chain its glyphs, while a single list orders the glyphs of all
 * instances by use. select must come before find and insert, which work on the current instance.
 * Entries link to each other by address, which list splicing leaves valid.
 */
#include "font/engine/core/tvlGlyphCache.h"

#include <algorithm>

namespace {

constexpr size_t kInstanceSize = 2240;

}  // namespace

void tvlGlyphCache::select(const tvlFontRequest_t& request) {
    if (current_ && current_->request == request) {
        return;
    }
    // The exchange clears current_ before the call, since releaseIfUnused spares the current
    // instance.
    releaseIfUnused(std::exchange(current_, nullptr));
    if (const auto known = std::ranges::find(instances_, request, &Instance::request); known != instances_.end()) {
        instances_.splice(instances_.begin(), instances_, known);
    } else {
        // This comes before the new instance takes its block, so the large glyph's bytes are free
        // by then.
        dropOversized();
        instances_.push_front({request, pool_.take(kInstanceSize, tvlErr::NoCacheMemory)});
    }
    current_ = &instances_.front();
}

const tvlGlyphRecord_t* tvlGlyphCache::find(uint32_t code) {
    for (Entry* entry = current_->bucketOf(code); entry; entry = entry->nextInBucket) {
        if (entry->code == code) {
            glyphs_.splice(glyphs_.begin(), glyphs_, entry->position);
            return &entry->record;
        }
    }
    return nullptr;
}

const tvlGlyphRecord_t& tvlGlyphCache::insert(uint32_t code, tvlGlyphRecord_t record) {
    // The reference is to the bucket's head, so the new entry goes in front of the chain.
    Entry*& bucket = current_->bucketOf(code);
    glyphs_.push_front({std::move(record), code, current_, bucket});
    Entry& entry = glyphs_.front();
    entry.position = glyphs_.begin();
    bucket = &entry;
    ++current_->glyphCount;
    if (entry.record.size > evictionSize_) {
        oversized_ = &entry;
    }
    return entry.record;
}

void tvlGlyphCache::dropOversized() {
    if (oversized_) {
        erase(*oversized_);
    }
}

void tvlGlyphCache::forget(const uint8_t* fontData) {
    if (current_ && current_->request.fontData == fontData) {
        releaseIfUnused(std::exchange(current_, nullptr));
    }
    for (auto next = glyphs_.begin(); next != glyphs_.end();) {
        // The iterator moves on before erase destroys the entry it pointed to.
        if (Entry& entry = *next++; entry.instance->request.fontData == fontData) {
            erase(entry);
        }
    }
}

void tvlGlyphCache::clear() {
    glyphs_.clear();
    instances_.clear();
    current_ = nullptr;
    oversized_ = nullptr;
}

void tvlGlyphCache::erase(Entry& entry) {
    if (oversized_ == &entry) {
        oversized_ = nullptr;
    }
    // The instance is read out now because the entry is gone by the time releaseIfUnused needs it.
    Instance* instance = entry.instance;
    Entry** link = &instance->bucketOf(entry.code);
    while (*link != &entry) {
        link = &(*link)->nextInBucket;
    }
    *link = entry.nextInBucket;
    --instance->glyphCount;
    glyphs_.erase(entry.position);
    releaseIfUnused(instance);
}

void tvlGlyphCache::releaseIfUnused(const Instance* instance) {
    // The current instance stays even without glyphs, since evictions may empty it while a glyph
    // for it is being made.
    if (instance && instance != current_ && instance->glyphCount == 0) {
        instances_.remove_if([&](const Instance& other) { return &other == instance; });
    }
}

bool tvlGlyphCache::evictOldest() {
    if (glyphs_.empty()) {
        return false;
    }
    erase(glyphs_.back());
    return true;
}
