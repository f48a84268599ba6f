/*
 * Hands drawn bands to the module's band entry, either on the calling thread or on a worker, so
 * that the job's thread can draw on meanwhile. The worker has one band at a time: band_ holds it
 * under mutex_, and changed_ signals both its arrival and its completion. Its status therefore
 * surfaces only at the next bandDeliver() or at sideEnd(). Cache flushes asked for on the worker
 * are gathered and carried out by awaitWorker().
 */
#include "output/cimOutBand.h"

#include "common/cmnErrorLog.h"

bool cimOutSyncBand::bandDeliver(gphBand& band) {
    if (!table().band) {
        return succeed();
    }
    const VnoBand_t record = takeBand(band);
    const int32_t status = module().call(table().band, &record);
    // Memory that the module lent went back to it with the band.
    bandPool_.takeBack(record.planes[0].data);
    return mapModuleStatus(status);
}

cimOutAsyncBand::cimOutAsyncBand(gphMemMgr& memMgr, cmnStringView modulePath, cmnStream& stream, cfgBase& settings,
                                 cmnProgress& progress)
    : cimOut(memMgr, modulePath, stream, settings, progress), worker_([this] { bandWorker(); }) {}

cimOutAsyncBand::~cimOutAsyncBand() {
    {
        const std::lock_guard lock(mutex_);
        exiting_ = true;
    }
    changed_.notify_all();
    worker_.join();
}

void cimOutAsyncBand::bandWorker() noexcept {
    // What fails here reaches the job's log as the band's status; this one is for the stream below to record in.
    cmnErrorLog log;
    log.activate();
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [this] { return band_ || exiting_; });
        // Only band_ is tested, so a band still waiting is delivered before the worker exits.
        if (!band_) {
            return;
        }
        const VnoBand_t band = *band_;
        // band_ stays set while the lock is open, which keeps awaitWorker() waiting until the
        // module is done.
        lock.unlock();
        const int32_t status = module().call(table().band, &band);
        cimOut::bandFree(band.planes[0].data);
        lock.lock();
        status_ = status;
        band_.reset();
        changed_.notify_all();
    }
}

// Answers the status of the last band.
int32_t cimOutAsyncBand::awaitWorker() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return !band_; });
    const int32_t status = status_;
    lock.unlock();
    if (const uint32_t caches = flushes_.exchange(0)) {
        cimOut::cacheFlush(caches);
    }
    return status;
}

bool cimOutAsyncBand::bandDeliver(gphBand& band) {
    if (!table().band) {
        return succeed();
    }
    if (!mapModuleStatus(awaitWorker())) {
        return false;
    }
    const VnoBand_t record = takeBand(band);
    {
        const std::lock_guard lock(mutex_);
        band_ = record;
    }
    changed_.notify_all();
    return true;
}

bool cimOutAsyncBand::sideEnd() { return mapModuleStatus(awaitWorker()) && cimOut::sideEnd(); }

bool cimOutAsyncBand::close() {
    // The module must not be ended while the worker is still inside its band entry.
    awaitWorker();
    return cimOut::close();
}

void cimOutAsyncBand::cacheFlush(uint32_t caches) {
    if (std::this_thread::get_id() != jobThread_) {
        flushes_ |= caches;
    } else {
        cimOut::cacheFlush(caches);
    }
}
