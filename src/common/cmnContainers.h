#pragma once

#include <unordered_map>
#include <vector>

#include "common/cmnString.h"

template <class T>
using cmnBuffer = std::vector<T>;

template <class T, class Key, class Hash = std::hash<Key>, class Equal = std::equal_to<Key>>
using cmnHash = std::unordered_map<Key, T, Hash, Equal>;

// Folds one more member of a key into its hash.
constexpr size_t cmnHashCombine(size_t seed, uint64_t value) {
    const uint64_t mixed = (seed ^ value) * 0x9E3779B97F4A7C15u;
    return size_t(mixed ^ (mixed >> 32));
}

// Hash and equality of names whose letters A to Z have no case. Both let a view find a string key.
struct cmnNoCaseHash {
    using is_transparent = void;
    size_t operator()(cmnStringView text) const { return hash(text); }
    size_t operator()(std::string_view text) const { return hash(text); }

private:
    // A job chooses these names, and under a linear hash it could easily make thousands of them collide.
    static size_t hash(auto text) {
        size_t value = text.size();
        for (const auto c : text) {
            value = cmnHashCombine(value, uint64_t(palToLower(c)));
        }
        return value;
    }
};

struct cmnNoCaseEqual {
    using is_transparent = void;
    bool operator()(cmnStringView a, cmnStringView b) const { return palEqualsNoCase(a, b); }
    bool operator()(std::string_view a, std::string_view b) const { return palEqualsNoCase(a, b); }
};

struct cmnTextHash : std::hash<cmnStringView> {
    using is_transparent = void;
};

// Tables keyed by part names, and by exact wide text.
template <class T, class Key = cmnString>
using cmnNoCaseMap = cmnHash<T, Key, cmnNoCaseHash, cmnNoCaseEqual>;
template <class T>
using cmnTextMap = cmnHash<T, cmnString, cmnTextHash, std::equal_to<>>;

// A set of small numbers. Those below 64 cost no allocation.
class cmnSet {
public:
    void set(uint32_t bit) {
        const size_t word = bit / 64;
        if (word > more_.size()) {
            more_.resize(word);
        }
        (word ? more_[word - 1] : first_) |= uint64_t(1) << bit % 64;
    }

    bool test(uint32_t bit) const {
        const size_t word = bit / 64;
        return word <= more_.size() && ((word ? more_[word - 1] : first_) >> bit % 64 & 1);
    }

private:
    uint64_t first_ = 0;
    std::vector<uint64_t> more_;
};
