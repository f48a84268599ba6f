#pragma once

#include <cstddef>
#include <functional>
#include <utility>

#include "font/engine/core/tvlFailure.h"

// A budget of bytes. Whatever the engine keeps holds a block of its pool for as long as it lives; the memory itself
// comes from ordinary containers.
class tvlPool {
public:
    static constexpr size_t kGlyphBudget = 384'000;
    static constexpr size_t kFontBudget = 1'024'000;
    static constexpr size_t kTempBudget = 384'000;

    // Gives its bytes back when it goes. The pool outlives it.
    class Block {
    public:
        Block() = default;
        Block(Block&& other) noexcept : pool_(other.pool_), size_(std::exchange(other.size_, 0)) {}
        Block& operator=(Block other) noexcept {
            std::swap(pool_, other.pool_);
            std::swap(size_, other.size_);
            return *this;
        }
        ~Block() {
            if (pool_) {
                pool_->free_ += size_;
            }
        }

    private:
        friend class tvlPool;
        Block(tvlPool& pool, size_t size) : pool_(&pool), size_(size) { pool.free_ -= size; }

        tvlPool* pool_ = nullptr;
        size_t size_ = 0;
    };

    // `evict` frees something that holds a block of this pool, or answers false when nothing more can go.
    explicit tvlPool(size_t budget, std::function<bool()> evict = {})
        : budget_(budget), free_(budget), evict_(std::move(evict)) {}
    tvlPool(const tvlPool&) = delete;
    tvlPool& operator=(const tvlPool&) = delete;

    size_t freeBytes() const { return free_; }

    // Throws `failure` when the bytes cannot be had.
    [[nodiscard]] Block take(size_t bytes, tvlErr failure) {
        tvlRequire(bytes <= budget_, failure);
        const size_t size = (bytes + kOverhead + 7) & ~size_t(7);
        while (size > free_) {
            tvlRequire(evict_ && evict_(), failure);
        }
        return Block(*this, size);
    }

private:
    static constexpr size_t kOverhead = 8;

    size_t budget_;
    size_t free_;
    std::function<bool()> evict_;
};
