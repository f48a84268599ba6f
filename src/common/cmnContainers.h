#pragma once

#include <functional>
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

// Where the hash of anything that a job chooses starts. It is drawn once for the process, so that no job can be made
// whose keys collide. Nothing that is printed or written may depend on it, or on the order of a table that does.
size_t cmnHashSeed();

template <class Range, class Fold = std::identity>
size_t cmnHashOf(const Range& units, Fold fold = {}) {
    size_t value = cmnHashSeed();
    for (const auto unit : units) {
        value = cmnHashCombine(value, uint64_t(fold(unit)));
    }
    return value;
}

// Hash and equality of names whose letters A to Z have no case. Both let a view find a string key.
struct cmnNoCaseHash {
    using is_transparent = void;
    size_t operator()(cmnStringView text) const { return cmnHashOf(text, kLower); }
    size_t operator()(std::string_view text) const { return cmnHashOf(text, kLower); }

private:
    static constexpr auto kLower = [](auto c) { return palToLower(c); };
};

struct cmnNoCaseEqual {
    using is_transparent = void;
    bool operator()(cmnStringView a, cmnStringView b) const { return palEqualsNoCase(a, b); }
    bool operator()(std::string_view a, std::string_view b) const { return palEqualsNoCase(a, b); }
};

struct cmnTextHash {
    using is_transparent = void;
    size_t operator()(cmnStringView text) const { return cmnHashOf(text); }
};

// Tables keyed by part names, and by exact wide text.
template <class T, class Key = cmnString>
using cmnNoCaseMap = cmnHash<T, Key, cmnNoCaseHash, cmnNoCaseEqual>;
template <class T, class Key = cmnString>
using cmnTextMap = cmnHash<T, Key, cmnTextHash, std::equal_to<>>;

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
