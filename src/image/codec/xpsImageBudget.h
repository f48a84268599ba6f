// What the images of one job may hold outside the raster pool. A header of a few bytes can ask for gigabytes, so the
// limit grows with the real size of the job. Used on the job's thread.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <memory>

class xpsImage;
class xpsImageClaim;

class xpsImageBudget {
public:
    // Of all claims together.
    uint64_t memoryLimit(const xpsImage& part);
    // Without any claim yielding.
    bool hasRoom(const xpsImage& part, uint64_t bytes) { return claimed_ + bytes <= memoryLimit(part); }
    // Lets the claim with a process that was set longest ago yield. False when there is none.
    bool freeProcess();

private:
    friend class xpsImageClaim;

    uint64_t jobSize_ = 0;
    uint64_t claimed_ = 0;
    std::list<xpsImageClaim*> yielding_;  // the one that was set longest ago first
};

// Memory, or room in the temporary folder, that an image takes outside the raster pool.
class xpsImageClaim {
public:
    xpsImageClaim() = default;
    // For what is kept only to save work. `yield` lets go of it and calls release(), when another claim needs the room.
    explicit xpsImageClaim(std::function<void()> yield) : yield_(std::move(yield)) {}
    ~xpsImageClaim() { release(); }
    xpsImageClaim(const xpsImageClaim&) = delete;
    xpsImageClaim& operator=(const xpsImageClaim&) = delete;

    // In place of what it had. Records and throws when there is no room even after all others have yielded. With
    // `hasProcess` the claim is also for a process, which freeProcess() may ask for.
    void set(const xpsImage& part, const char* function, uint64_t bytes, bool hasProcess = false);
    void release() noexcept;

private:
    friend class xpsImageBudget;

    std::function<void()> yield_;
    std::shared_ptr<xpsImageBudget> budget_;
    uint64_t bytes_ = 0;
    bool hasProcess_ = false;
    std::list<xpsImageClaim*>::iterator place_;
};
