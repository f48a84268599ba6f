// What the images of one job may take on the source side: decoding, sampling, converting. A header of a few bytes can
// ask for gigabytes, and a brush of a few bytes can ask for them again, so whoever is about to do such work pays first.
// Both limits grow with the real size of the job. Used on the job's thread.
#pragma once

#include <functional>
#include <list>
#include <memory>

#include "common/cmnAllowance.h"

class xpsImage;
class xpsImageClaim;

class xpsImageBudget {
public:
    xpsImageBudget();

    // Each page has a share of its own, since a real job may show one image on any number of pages. What goes beyond
    // that is drawn from one reserve for the whole job.
    void pageBegin() { spentOnPage_ = 0; }
    // Throws when it is not there. A unit is about a nanosecond of a current processor.
    void spend(const xpsImage& part, uint64_t work);
    // Of all claims together.
    uint64_t memoryLimit(const xpsImage& part);
    // Without any claim yielding.
    bool hasRoom(const xpsImage& part, uint64_t bytes) { return claimed_ + bytes <= memoryLimit(part); }

private:
    friend class xpsImageClaim;

    uint64_t jobSize_ = 0;
    uint64_t spentOnPage_ = 0;
    cmnAllowance reserve_;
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

    // In place of what it had. Records and throws when there is no room even after all others have yielded.
    void set(const xpsImage& part, const char* function, uint64_t bytes);
    void release() noexcept;

private:
    std::function<void()> yield_;
    std::shared_ptr<xpsImageBudget> budget_;
    uint64_t bytes_ = 0;
    std::list<xpsImageClaim*>::iterator place_;
};
