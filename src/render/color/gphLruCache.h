#pragma once

#include <array>
#include <cstring>
#include <list>

#include "common/cmnContainers.h"
#include "render/gphFormat.h"

// A colour as a cache key, together with two numbers that say what it is wanted for.
struct gphColorKey_t {
    gphColorKey_t(const cmnColor_t& color, uint64_t purpose, uint64_t layout) {
        std::memcpy(words.data(), color.u8, std::min<size_t>(color.count * color.sampleBytes(), sizeof color.u8));
        uint32_t alpha;
        std::memcpy(&alpha, &color.alpha, sizeof alpha);
        words[4] = uint64_t(alpha) << 32 | uint64_t(color.flags.bits()) << 8 | color.count;
        words[5] = purpose;
        words[6] = layout;
    }

    struct Hash {
        size_t operator()(const gphColorKey_t& key) const { return cmnHashOf(key.words); }
    };
    friend bool operator==(const gphColorKey_t&, const gphColorKey_t&) = default;

    std::array<uint64_t, 7> words{};
};

// What the output made of colours, in the order of last use. One key may have several entries, made under different
// hints; an entry serves any request whose hints it includes.
template <class Value>
class gphLruCache {
public:
    size_t size() const { return entries_.size(); }

    // Null on a miss. Valid until the cache next changes.
    const Value* find(const gphColorKey_t& key, gphHints hints) {
        for (auto [at, end] = index_.equal_range(key); at != end; ++at) {
            if ((at->second->hints & hints) == hints) {
                entries_.splice(entries_.begin(), entries_, at->second);
                return &entries_.front().value;
            }
        }
        return nullptr;
    }

    void insert(const gphColorKey_t& key, gphHints hints, Value value) {
        // Built apart, so that a failed allocation leaves list and index in step.
        Entries fresh{{key, hints, std::move(value)}};
        index_.emplace(key, fresh.begin());
        entries_.splice(entries_.begin(), fresh);
    }

    Value takeOldest() {
        const auto oldest = std::prev(entries_.end());
        auto at = index_.equal_range(oldest->key).first;
        while (at->second != oldest) {
            ++at;
        }
        index_.erase(at);
        Value value = std::move(oldest->value);
        entries_.erase(oldest);
        return value;
    }

    void clear() {
        index_.clear();
        entries_.clear();
    }

private:
    struct Entry_t {
        gphColorKey_t key;
        gphHints hints;
        Value value;
    };
    using Entries = std::list<Entry_t>;

    Entries entries_;
    std::unordered_multimap<gphColorKey_t, typename Entries::iterator, gphColorKey_t::Hash> index_;
};
