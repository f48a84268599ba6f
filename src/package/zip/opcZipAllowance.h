#pragma once

#include "common/cmnLimits.h"

// Bounds what an archive's members may inflate to. Each may grow by a fixed ratio; whatever goes beyond that is drawn
// from one reserve for the whole archive, so that splitting the data into many members gains nothing.
class opcZipAllowance {
public:
    explicit opcZipAllowance(const cmnLimit_t& limit) : ratio_(limit.perByte), reserve_(limit.base) {}

    uint64_t reserve() const { return reserve_; }

    // Whether a member may inflate this far. `drawn` is what that member has had from the reserve.
    bool grants(uint64_t deflated, uint64_t inflated, uint64_t& drawn) {
        const uint64_t covered = std::min(inflated, std::min(deflated, inflated) * ratio_ + drawn);
        if (inflated - covered > reserve_) {
            return false;
        }
        reserve_ -= inflated - covered;
        drawn += inflated - covered;
        return true;
    }

private:
    uint64_t ratio_;
    uint64_t reserve_;
};
