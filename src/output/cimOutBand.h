#pragma once

#include <condition_variable>

#include "output/cimOut.h"
#include "platform/palThread.h"

// Gives each band to the module at once, on the job's thread.
class cimOutSyncBand final : public cimOut {
public:
    cimOutSyncBand(gphMemMgr& memMgr, cmnStringView modulePath, cmnStream& stream, cfgBase& settings,
                   cmnProgress& progress)
        : cimOut(memMgr, modulePath, stream, settings, progress) {}

    bool bandDeliver(gphBand& band) override;
};

// Gives each band to a worker thread, so that the module encodes one while the next is drawn. A band's failure is
// reported by every later delivery and side end. Construction throws as well when the thread cannot be started.
class cimOutAsyncBand final : public cimOut {
public:
    cimOutAsyncBand(gphMemMgr& memMgr, cmnStringView modulePath, cmnStream& stream, cfgBase& settings,
                    cmnProgress& progress);
    // Lets the worker finish its band.
    ~cimOutAsyncBand() override;

    bool bandDeliver(gphBand& band) override;
    bool sideEnd() override;
    bool close() override;
    // Asked on the worker, it is put off until the job's thread next waits for it.
    void cacheFlush(uint32_t caches) override;

private:
    void bandWorker() noexcept;
    int32_t awaitWorker();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::optional<VnoBand_t> band_;  // handed over and not yet done with
    int32_t status_ = VNO_ERR_SUCCESS;
    bool exiting_ = false;
    std::atomic<uint32_t> flushes_ = 0;
    const std::thread::id jobThread_ = std::this_thread::get_id();
    palThread worker_;
};
