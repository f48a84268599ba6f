#pragma once

#include <cstdint>

#include "common/cmnException.h"

// The copies of one document that the pipeline makes itself.
struct xpsCopies_t {
    uint32_t jobPasses = 1;    // the whole job is run this often
    uint32_t passes = 1;       // collated: the document is run this often
    uint32_t uncollated = 1;   // each sheet is repeated this often
    bool singleSheet = false;  // found during the first pass: the other passes have become copies of the one sheet
};

// Throws when the pipeline is to print one sheet more often than anybody can mean.
inline void xpsCopiesCheck(uint64_t runs, uint32_t repeats) {
    constexpr uint64_t kMostCopies = 100'000;
    if (runs > kMostCopies || runs * repeats > kMostCopies) {
        throw cmnException("xpsPackage::processDoc", "Too many copies; cnt: %u x %u", runs, repeats);
    }
}

// Throws when no ticket could hold the product.
inline uint32_t xpsCopyProduct(uint32_t a, uint32_t b) {
    if (uint64_t(a) * b > INT32_MAX) {
        throw cmnException("xpsPackage::processDoc", "Too many copies; cnt: %u x %u", a, b);
    }
    return a * b;
}
