/*
 * Raises cmnRangeError for a read that fails the bounds check, with its numbers.
 */
#include "common/cmnByteView.h"

void cmnByteView::throwOutOfRange(uint64_t offset, uint64_t length) const {
    throw cmnRangeError("cmnByteView", "Read past the end of the data; ofs: %u, len: %u, sz: %u", offset, length,
                        size());
}
