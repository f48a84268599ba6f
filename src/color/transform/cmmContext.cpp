/*
 * Splits image and array conversions over worker threads. Both entry points check their arguments
 * first, then ask the context for a pool, and make a plain call on the calling thread when they
 * get none. With a pool, each worker works out its own share from its index.
 */
#include "color/transform/cmmContext.h"

#include <system_error>

#include "color/transform/cmmPool.h"
#include "platform/palSystem.h"

namespace {

constexpr unsigned kMaxWorkers = 8;
// Below this, waking the workers costs more than it saves.
constexpr uint64_t kMinThreadedPixels = 51200;

// Whether no slice of rows can overwrite what another still has to read.
bool rowsAreIndependent(const cmmPixelBuffer_t& source, const cmmPixelBuffer_t& destination) {
    const auto from = reinterpret_cast<uintptr_t>(source.pixels());
    const auto to = reinterpret_cast<uintptr_t>(destination.pixels());
    // With one layout for both, each row is written only over itself.
    if (from == to) {
        return source.pixelBytes() == destination.pixelBytes() && source.rowBytes() == destination.rowBytes() &&
               source.rows() == destination.rows();
    }
    // The lower buffer must end by where the higher begins: 600 bytes at 1000 and a start at 1600
    // just pass.
    return from > to ? destination.byteCount() <= from - to : source.byteCount() <= to - from;
}

// Equal shares, the last taking the remainder too.
template <class Count>
std::pair<Count, Count> shareOf(Count total, unsigned worker, unsigned workers) {
    // Ten rows over four workers give 2, 2, 2 and 4.
    const Count first = total / workers * worker;
    return {first, worker + 1 == workers ? total - first : total / workers};
}

}  // namespace

// Defined here, where cmmPool_t is complete, as the unique_ptr members need.
cmmContext_t::cmmContext_t() = default;
cmmContext_t::~cmmContext_t() = default;

cmmPool_t* cmmContext_t::_pool(std::unique_ptr<cmmPool_t>& pool) {
    if (workers_ == 0) {
        workers_ = std::min(palCoreCount(), kMaxWorkers);
    }
    if (workers_ > 1 && !pool) {
        try {
            pool = std::make_unique<cmmPool_t>(workers_);
        } catch (const std::system_error&) {
            // Remembered, so neither pool is tried again, and one that already exists is no longer
            // handed out.
            workers_ = 1;
        }
    }
    return workers_ > 1 ? pool.get() : nullptr;
}

void cmmXformApplyThreaded(cmmContext_t& context, const cmmXform_t& xform, const cmmPixelBuffer_t& source,
                           cmmPixelBuffer_t& destination) {
    xform.checkBuffers(source, destination);
    const bool large = uint64_t{source.width()} * source.rows() >= kMinThreadedPixels;
    cmmPool_t* pool = large && rowsAreIndependent(source, destination) ? context.imagePool() : nullptr;
    if (!pool) {
        xform.applyImage(source, destination);
        return;
    }
    pool->run([&](unsigned worker) {
        const auto [first, rows] = shareOf(std::min(source.rows(), destination.rows()), worker, pool->size());
        cmmPixelBuffer_t slice = destination.slice(first, rows);
        xform.applyImage(source.slice(first, rows), slice);
    });
}

void cmmArrayApplyThreaded(cmmContext_t& context, cmmFunctor& functor, cmmArrayDesc_t<const float> from,
                           cmmArrayDesc_t<float> to) {
    cmmFunctorCheckArrays(functor, from, to);
    // In place with unequal channel counts, results can land in another worker's share: going from
    // 3 to 4 channels puts element 3 at values 12 to 15, over element 4.
    cmmPool_t* pool = from.data != to.data || from.channels == to.channels ? context.arrayPool() : nullptr;
    if (!pool) {
        cmmFunctorApplyArray(functor, from, to);
        return;
    }
    pool->run([&](unsigned worker) {
        const auto [first, count] = shareOf(from.count, worker, pool->size());
        // evaluate may write to the functor's own scratch memory, so sharing one object would mix
        // the workers' results.
        cmmFunctorApplyArray(*functor.clone(), from.slice(first, count), to.slice(first, count));
    });
}
