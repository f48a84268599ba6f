/*
 * Draws solid values, copies and repeating tiles into a rectangle of one plane, limited by an
 * optional mask or list of runs. For whole-byte depths the wide kernels take what columns they can
 * from the left, and mask groups or runs finish the rest. Packed depths mostly go through
 * writePackedAt, which asks a source functor for left-aligned fields of up to 64 bits, so a
 * constant, another plane and a tile share one loop. Offsets inside the loops count from the
 * rectangle's top-left pixel.
 */
#include "kernels/planes/planeOps.h"

#include "kernels/planes/planeFillMasked.h"

#include <array>

#include "kernels/pixRuns.h"
#include "kernels/pixWide.h"

namespace {

pixRows_t rowsFrom(const pixSurface_t& plane, int32_t top) { return {plane.row(top), plane.stride}; }

// Moves the origin of both the mask and the runs past columns that a wide kernel has finished;
// moving just one would shift the coverage against the pixels.
pixCoverage_t fromColumn(pixCoverage_t coverage, int32_t column) {
    coverage.point.x += column;
    coverage.runs.point.x += column;
    return coverage;
}

// Sets or clears the bits from begin up to, but not including, end. The span must not be empty: 8
// to 8 would still write a whole byte. Begin 3 and end 13 give first 0, last 1, head 0x1F and a
// tail whose low byte is 0xF8, so five bits change in each byte.
void fillBitSpan(uint8_t* row, ptrdiff_t begin, ptrdiff_t end, bool ones) {
    const uint8_t value = ones ? 0xFF : 0x00;
    const auto merge = [value](uint8_t& byte, uint32_t select) { byte ^= (byte ^ value) & select; };
    const ptrdiff_t first = begin >> 3;
    const ptrdiff_t last = (end - 1) >> 3;
    const uint32_t head = 0xFFu >> (begin & 7);
    const uint32_t tail = 0xFFu << (-end & 7);
    if (first == last) {
        merge(row[first], head & tail);
        return;
    }
    merge(row[first], head);
    if (last - first > 1) {
        std::memset(row + first + 1, value, static_cast<size_t>(last - first - 1));
    }
    merge(row[last], tail);
}

// For each mask byte, its bits repeated Depth times each.
template <int Depth>
constexpr std::array<uint32_t, 256> kWidened = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t byte = 0; byte < 256; ++byte) {
        for (int bit = 0; bit < 8; ++bit) {
            table[byte] |= (byte >> bit & 1) * ((1u << Depth) - 1) << bit * Depth;
        }
    }
    return table;
}();

// The whole mask bytes whose pixels fit one field.
template <int Depth>
constexpr int kFieldPixels = kPixFieldBits / Depth / 8 * 8;

// Stretches a left-aligned mask from one bit to Depth bits per pixel, one table lookup for each
// mask byte. At depth 2 a top byte of 0x81 becomes 0xC003, shifted by 64 - 16 = 48 into the top 16
// bits.
template <int Depth>
uint64_t widenMask(uint64_t mask) {
    if constexpr (Depth == 1) {
        return mask;
    } else {
        uint64_t wide = 0;
        for (int i = 0; i < kFieldPixels<Depth> / 8; ++i) {
            wide |= uint64_t{kWidened<Depth>[mask >> (56 - 8 * i) & 0xFF]} << (64 - 8 * Depth * (i + 1));
        }
        return wide;
    }
}

// The one loop for packed planes. sourceRow(y) gives a function (bit, count) -> field, counted from the rectangle's
// top-left pixel.
template <int Depth, class SourceRow>
void writePackedAt(pixRows_t rows, ptrdiff_t left, pixSize_t size, pixCoverage_t coverage, SourceRow sourceRow) {
    if (coverage.runs.rowEnds) {
        pixForEachRun(coverage, size, [&](ptrdiff_t x, ptrdiff_t y, ptrdiff_t count) {
            const auto source = sourceRow(y);
            for (const ptrdiff_t end = x + count; x < end; x += kFieldPixels<Depth>) {
                const int bits = static_cast<int>(std::min<ptrdiff_t>(end - x, kFieldPixels<Depth>)) * Depth;
                pixField((left + x) * Depth, bits).combine(rows.row(y), source(x * Depth, bits), pixOpCopy{});
            }
        });
        return;
    }
    for (ptrdiff_t y = 0; y < size.height; ++y) {
        const auto source = sourceRow(y);
        for (ptrdiff_t x = 0; x < size.width; x += kFieldPixels<Depth>) {
            const int pixels = static_cast<int>(std::min<ptrdiff_t>(size.width - x, kFieldPixels<Depth>));
            uint64_t select = ~uint64_t{0};
            if (coverage.mask.bits) {
                select = pixField(coverage.point.x + x, pixels).load(coverage.mask.row(coverage.point.y + y));
                // A field without a covered pixel is skipped before the source is asked for its
                // bits.
                if (select == 0) {
                    continue;
                }
                select = widenMask<Depth>(select);
            }
            pixField((left + x) * Depth, pixels * Depth)
                .combine(rows.row(y), source(x * Depth, pixels * Depth), pixOpCopy{}, select);
        }
    }
}

template <class SourceRow>
void writePacked(const pixSurface_t& plane, const cmnRect_t& rect, const pixCoverage_t& coverage, SourceRow sourceRow) {
    pixWithConstant<1, 2, 3, 4>(plane.bitsPerPixel, [&](auto depth) {
        writePackedAt<depth>(rowsFrom(plane, rect.top), rect.left, pixSizeOf(rect), coverage, sourceRow);
    });
}

// pixWideCopy returns how many columns from the left it has finished, and the runs cover the
// others. Their x counts from the first unfinished column, hence `done + x` in the byte offset.
void copyCovered(pixRows_t to, pixConstRows_t from, ptrdiff_t pixelBytes, pixSize_t size,
                 const pixCoverage_t& coverage) {
    const int32_t done = pixWideCopy(to, pixelBytes, size, coverage, from);
    pixForEachRun(fromColumn(coverage, done), {size.width - done, size.height},
                  [=](ptrdiff_t x, ptrdiff_t y, ptrdiff_t count) {
                      const ptrdiff_t at = (done + x) * pixelBytes;
                      std::memcpy(to.row(y) + at, from.row(y) + at, static_cast<size_t>(count * pixelBytes));
                  });
}

// One row of a tile as an endless string of bits.
class TileStream {
public:
    // A period of up to 32 bits fits the row's first word and is doubled until it fills 64 bits:
    // 24 bits become 48, and a shift by 48 fills the rest. Each shift is a multiple of the period,
    // so the copies line up.
    TileStream(const uint8_t* words, ptrdiff_t period, ptrdiff_t phase)
        : words_(words), period_(period), phase_(phase) {
        if (period <= 32) {
            repeated_ = word(0) & pixTopBits(static_cast<int>(period));
            for (ptrdiff_t filled = period; filled < 64; filled *= 2) {
                repeated_ |= repeated_ >> filled;
            }
            // The largest multiple of the period below 64. Counting from 63 keeps the right shift
            // in operator() between 1 and 63; a period of 32 read at 0 would otherwise shift by
            // 64, which is undefined.
            wholePeriods_ = 63 / period * period;
        }
    }

    // Bits after the first `count` may hold more of the pattern. phase_ + bit must not be
    // negative, since % would keep the sign.
    uint64_t operator()(ptrdiff_t bit, int count) const {
        ptrdiff_t at = (phase_ + bit) % period_;
        if (period_ <= 32) {
            // The first term runs out after 64 - at bits, and the second continues from a period
            // boundary. With period 24 and at 5 it is shifted by 43, and 5 + 43 = 48 begins a
            // period. Where the terms overlap, they agree.
            return repeated_ << at | repeated_ >> (wholePeriods_ - at);
        }
        uint64_t field = 0;
        for (int filled = 0; filled < count;) {
            // A piece ends at the edge of the word or of the tile, whichever comes first. With
            // period 40 and at 36, min(28, 4) takes 4 bits, and reading goes on at bit 0.
            const int taken = static_cast<int>(std::min(32 - (at & 31), period_ - at));
            field |= (word(at >> 5) << (at & 31) & pixTopBits(taken)) >> filled;
            filled += taken;
            at = at + taken == period_ ? 0 : at + taken;
        }
        return field;
    }

private:
    // In the upper half, the word's bit 31, which is its leftmost, becomes bit 63 of a field.
    uint64_t word(ptrdiff_t index) const { return uint64_t{pixLoad<uint32_t>(words_, index)} << 32; }

    const uint8_t* words_;
    ptrdiff_t period_;
    ptrdiff_t phase_;
    uint64_t repeated_ = 0;  // a narrow tile, repeated over the word
    ptrdiff_t wholePeriods_ = 0;
};

template <ptrdiff_t PixelBytes>
void fillThroughMask(pixRows_t rows, pixSize_t size, const void* value, const pixCoverage_t& coverage) {
    const planeMaskedFiller<PixelBytes> filler(static_cast<const uint8_t*>(value));
    for (ptrdiff_t y = 0; y < size.height; ++y) {
        filler.fillRow(rows.row(y), coverage.mask.row(coverage.point.y + y), coverage.point.x, size.width);
    }
}

}  // namespace

void planeFill(const pixSurface_t& destination, const cmnRect_t& rect, const void* value,
               const pixCoverage_t& coverage) {
    pixSize_t size = pixSizeOf(rect);
    const ptrdiff_t pixelBytes = destination.bitsPerPixel / 8;
    if (size.width == 0 || pixelBytes <= 0) {
        return;
    }
    pixRows_t rows{destination.row(rect.top) + rect.left * pixelBytes, destination.stride};
    const int32_t done = pixWideFill(rows, pixelBytes, size, coverage, static_cast<const uint8_t*>(value));
    // The coverage, the row pointer and the width must move past the finished columns together, or
    // the mask would no longer match the pixels.
    const pixCoverage_t rest = fromColumn(coverage, done);
    rows.bits += done * pixelBytes;
    size.width -= done;
    if (coverage.mask.bits && !coverage.runs.rowEnds) {
        switch (pixelBytes) {
            case 1: return fillThroughMask<1>(rows, size, value, rest);
            case 3: return fillThroughMask<3>(rows, size, value, rest);
            case 4: return fillThroughMask<4>(rows, size, value, rest);
            default: break;
        }
    }
    if (pixRunFiller::supports(pixelBytes)) {
        const pixRunFiller filler(static_cast<const uint8_t*>(value), pixelBytes);
        pixForEachRun(rest, size, [&](ptrdiff_t x, ptrdiff_t y, ptrdiff_t count) {
            filler.fill(rows.row(y) + x * pixelBytes, count * pixelBytes);
        });
        return;
    }
    pixForEachRun(rest, size, [&](ptrdiff_t x, ptrdiff_t y, ptrdiff_t count) {
        for (ptrdiff_t i = x; i < x + count; ++i) {
            std::memcpy(rows.row(y) + i * pixelBytes, value, static_cast<size_t>(pixelBytes));
        }
    });
}

void planeFillBits(const pixSurface_t& destination, const cmnRect_t& rect, bool ones, const pixCoverage_t& coverage) {
    const ptrdiff_t depth = destination.bitsPerPixel;
    if (pixSizeOf(rect).width == 0 || depth <= 0) {
        return;
    }
    if (coverage.mask.bits && !coverage.runs.rowEnds) {
        const uint64_t value = ones ? ~uint64_t{0} : 0;
        writePacked(destination, rect, coverage,
                    [value](ptrdiff_t) { return [value](ptrdiff_t, int) { return value; }; });
        return;
    }
    const pixRows_t rows = rowsFrom(destination, rect.top);
    pixForEachRun(coverage, pixSizeOf(rect), [=, left = rect.left](ptrdiff_t x, ptrdiff_t y, ptrdiff_t count) {
        fillBitSpan(rows.row(y), (left + x) * depth, (left + x + count) * depth, ones);
    });
}

void planeCopy(const pixSurface_t& destination, const cmnRect_t& rect, pixConstRows_t source,
               const pixCoverage_t& coverage, pixPoint_t sourcePoint) {
    const pixSize_t size = pixSizeOf(rect);
    const ptrdiff_t depth = destination.bitsPerPixel;
    if (size.width == 0 || depth <= 0) {
        return;
    }
    const pixRows_t to = rowsFrom(destination, rect.top);
    const pixConstRows_t from{source.row(sourcePoint.y), source.stride};
    const ptrdiff_t toBit = rect.left * depth;
    const ptrdiff_t fromBit = sourcePoint.x * depth;
    if (coverage.coversAll()) {
        pixCombineRows(to, toBit, from, fromBit, size.width * depth, size.height, pixOpCopy{});
    } else if (depth < 8) {
        writePacked(destination, rect, coverage, [=](ptrdiff_t y) {
            return [=](ptrdiff_t bit, int count) { return pixField(fromBit + bit, count).load(from.row(y)); };
        });
    } else {
        copyCovered({to.bits + (toBit >> 3), to.stride}, {from.bits + (fromBit >> 3), from.stride}, depth >> 3, size,
                    coverage);
    }
}

void planeTileFill(const pixSurface_t& destination, const cmnRect_t& rect, const pixTile_t& tile, pixPoint_t phase,
                   const pixCoverage_t& coverage) {
    if (pixSizeOf(rect).width == 0 || tile.size.width <= 0 || tile.size.height <= 0) {
        return;
    }
    const ptrdiff_t depth = destination.bitsPerPixel;
    // The floor modulo keeps the phase from being negative, as TileStream needs: -3 in a tile 8
    // pixels wide becomes 5, which is bit 10 at depth 2.
    const ptrdiff_t firstBit = cmnFloorMod<ptrdiff_t>(phase.x, tile.size.width) * depth;
    writePacked(destination, rect, coverage, [&](ptrdiff_t y) {
        return TileStream(tile.rows.row(cmnFloorMod<ptrdiff_t>(phase.y + y, tile.size.height)), tile.size.width * depth,
                          firstBit);
    });
}

// Bytes after the last whole word of the stride stay as they are, and a second call restores the
// plane.
void planeSwapBytes32(const pixSurface_t& surface) {
    const ptrdiff_t words = surface.stride / 4;
    for (ptrdiff_t y = 0; y < surface.height; ++y) {
        uint8_t* row = surface.row(y);
        for (ptrdiff_t i = 0; i < words; ++i) {
            pixStore<uint32_t>(row, i, __builtin_bswap32(pixLoad<uint32_t>(row, i)));
        }
    }
}

// Clears the common part of each row, then sets its covered runs. Positions stay in the run mask's
// coordinates, and `shift` is added just for writing.
void planeFillRuns1(const pixSurface_t& destination, const pixRunMask_t& runs, const cmnRect_t& rect) {
    const pixSize_t size = pixSizeOf(rect);
    const ptrdiff_t left = runs.x0;
    const ptrdiff_t right = left + std::min(size.width, runs.width);
    const ptrdiff_t shift = rect.left - left;
    for (ptrdiff_t y = 0; left < right && y < std::min(size.height, runs.height); ++y) {
        uint8_t* row = destination.row(rect.top + y);
        fillBitSpan(row, left + shift, right + shift, false);
        const ptrdiff_t runRow = runs.y0 + y;
        const size_t end = runs.rowEnds[runRow];
        // Transitions are read in pairs from where the previous row stopped. The loop may stop at
        // a start past the right edge because it relies on their ascending order.
        for (size_t i = runRow == 0 ? 0 : runs.rowEnds[runRow - 1]; i < end && runs.transitions[i] < right; i += 2) {
            // With x0 at 10, a run from 5 to 12 is cut to 10 to 12 and sets the pixels rect.left
            // and rect.left + 1.
            const ptrdiff_t from = std::max<ptrdiff_t>(runs.transitions[i], left);
            const ptrdiff_t to = i + 1 < end ? std::min<ptrdiff_t>(runs.transitions[i + 1], right) : from;
            if (from < to) {
                fillBitSpan(row, from + shift, to + shift, true);
            }
        }
    }
}
