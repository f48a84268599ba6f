// Every operation is bitwise on pixels in the destination's format, so format and operation are independent: a sampler
// brings one source row to the destination's format and width, and a combiner, which knows no depth, applies it.
#include "kernels/blit/bltRop.h"

#include <cstdlib>
#include <functional>
#include <span>

#include "kernels/pixBits.h"

namespace {

using Columns = std::span<const int32_t>;
using Sampler = void (*)(uint8_t* out, const uint8_t* row, Columns columns, const uint8_t* palette);
using Combiner = void (*)(pixRows_t destination, ptrdiff_t to, pixConstRows_t source, ptrdiff_t from, ptrdiff_t count,
                          ptrdiff_t height);

// Writes from bit 0 of `out`, whatever the destination's bit offset; the combiner does the
// shifting. The unused palette keeps the signature common to the samplers.
template <int Bits>
void samplePacked(uint8_t* out, const uint8_t* row, Columns columns, const uint8_t*) {
    pixPackRow<Bits>(out, std::ssize(columns),
                     [=](ptrdiff_t i) { return pixPackedAt<Bits>(row, columns[static_cast<size_t>(i)]); });
}

// The first Bytes bytes of source pixels of Pitch bytes.
template <ptrdiff_t Bytes, ptrdiff_t Pitch = Bytes>
void sampleBytes(uint8_t* out, const uint8_t* row, Columns columns, const uint8_t*) {
    // The columns run either upwards or, when mirrored, downwards, so the rightmost one is at an
    // end of the list. The list must not be empty; draw() returns early for empty areas.
    const int32_t rightmost = std::max(columns.front(), columns.back());
    const auto copy = [&](Columns some, auto bytes) {
#pragma GCC unroll 4
        for (const int32_t column : some) {
            std::memcpy(out, row + column * Pitch, bytes);
            out += Bytes;
        }
    };
    // One move of a power of two is quicker than two, wherever neither row ends with the pixel.
    const auto isRightmost = [=](int32_t column) { return column == rightmost; };
    const auto first = std::find_if_not(columns.begin(), columns.end() - 1, isRightmost);
    // Three-byte pixels are moved as four bytes. The spare byte written is overwritten by the next
    // pixel, so the last output pixel must be exact; the spare byte read could lie past the row,
    // so the rightmost column must be too. For columns 0 0 1 1 2 2 the first four moves are wide;
    // for 2 2 1 1 0 0 the middle three are.
    const auto end = std::partition_point(first, columns.end() - 1, std::not_fn(isRightmost));
    copy({columns.begin(), first}, std::integral_constant<size_t, Bytes>{});
    copy({first, end}, std::integral_constant<size_t, std::bit_ceil(size_t{Bytes})>{});
    copy({end, columns.end()}, std::integral_constant<size_t, Bytes>{});
}

// Palette entries are copied as they are, `Bytes` apart, which relies on samplerFor having
// compared their size with the destination's depth.
template <int IndexBits, size_t Bytes>
void sampleIndexed(uint8_t* out, const uint8_t* row, Columns columns, const uint8_t* palette) {
    for (const int32_t column : columns) {
        std::memcpy(out, palette + pixPackedAt<IndexBits>(row, column) * Bytes, Bytes);
        out += Bytes;
    }
}

// Expands three 5-bit fields, lowest first, to a byte each, and ignores bit 15. The division
// rounds down: 31 becomes 255, and 16 becomes 4080 / 31 = 131.
void sampleWiden555(uint8_t* out, const uint8_t* row, Columns columns, const uint8_t*) {
    for (const int32_t column : columns) {
        const uint32_t pixel = pixLoad<uint16_t>(row, column);
        for (int shift = 0; shift < 15; shift += 5) {
            *out++ = static_cast<uint8_t>((pixel >> shift & 31) * 255 / 31);
        }
    }
}

// A palette on a surface of more than 8 bits per pixel is ignored.
bool isIndexed(const pixSurface_t& source) { return source.palette && source.bitsPerPixel <= 8; }

// Null for a pair of formats that is not supported.
Sampler samplerFor(const pixSurface_t& source, int32_t depth) {
    Sampler sampler = nullptr;
    if (isIndexed(source)) {
        // Colours are not converted here: the palette has to be in the destination's pixel size
        // already.
        if (source.palette->pixelBytes() * 8 != static_cast<size_t>(depth)) {
            return nullptr;
        }
        // An index size or depth outside these lists leaves the sampler null, and nothing is
        // drawn.
        pixWithConstant<1, 2, 4, 8>(source.bitsPerPixel, [&](auto indexBits) {
            pixWithConstant<8, 16, 24, 32, 48>(
                depth, [&](auto bits) { sampler = sampleIndexed<decltype(indexBits)::value, bits / 8>; });
        });
    } else if (source.bitsPerPixel == depth) {
        pixWithConstant<1, 2, 4>(depth, [&](auto bits) { sampler = samplePacked<bits>; });
        pixWithConstant<8, 16, 24, 32, 48>(depth, [&](auto bits) { sampler = sampleBytes<bits / 8>; });
    } else if (depth == 24 && source.bitsPerPixel == 16) {
        sampler = sampleWiden555;
    } else if (depth == 24 && source.bitsPerPixel == 32) {
        // Copies the first three bytes of each four-byte pixel and drops the fourth.
        sampler = sampleBytes<3, 4>;
    }
    return sampler;
}

// Positions and `count` are in bits, which is what lets one combiner serve all depths.
template <class Op>
void combine(pixRows_t destination, ptrdiff_t to, pixConstRows_t source, ptrdiff_t from, ptrdiff_t count,
             ptrdiff_t height) {
    pixCombineRows(destination, to, source, from, count, height, Op{});
}

template <bltRopCode Code>
struct Rop {
    // d is the destination and s the source, up to 64 bits of pixels at a time. The default case
    // is NOTCOPY, the one remaining code that combinerFor passes.
    uint64_t operator()(uint64_t d, uint64_t s) const {
        switch (Code) {
            case BLT_ROP_ANDNOT: return d & ~s;
            case BLT_ROP_XOR: return d ^ s;
            case BLT_ROP_AND: return d & s;
            case BLT_ROP_OR: return d | s;
            default: return ~s;
        }
    }
};

Combiner combinerFor(uint32_t code) {
    // Any code that is not in the list below acts as a plain copy.
    Combiner combiner = combine<pixOpCopy>;
    pixWithConstant<BLT_ROP_OR, BLT_ROP_AND, BLT_ROP_ANDNOT, BLT_ROP_XOR, BLT_ROP_NOTCOPY>(
        code, [&](auto known) { combiner = combine<Rop<known>>; });
    return combiner;
}

// floor(d * extent / span) for d = first, first + 1, ... with one division in all.
class Stepper {
public:
    // `span` must be positive, and `first` and `extent` not negative. Starting at `first` gives
    // the value that stepping there from 0 would give. With extent 3 and span 5 the values are 0,
    // 0, 1, 1, 2.
    Stepper(int64_t first, int64_t extent, int64_t span)
        : span_(span),
          whole_(extent / span),
          fraction_(extent % span),
          value_(first * extent / span),
          error_(first * extent % span) {}

    int64_t value() const { return value_; }

    void advance() {
        // error_ is the remainder, and stays below span_. As fraction_ does too, one subtraction
        // is enough.
        error_ += fraction_;
        const bool carry = error_ >= span_;
        error_ -= carry ? span_ : 0;
        value_ += whole_ + carry;
    }

private:
    int64_t span_;
    int64_t whole_;
    int64_t fraction_;
    int64_t value_;
    int64_t error_;
};

// Holds what is common to the clips of one call: the rectangle in normal order, its direction as
// two flags, and the chosen sampler and combiner. Each draw() cuts out an Area and takes either
// the direct path or the sampled one.
class Blit {
public:
    Blit(const pixSurface_t& destination, const pixSurface_t& source, const cmnRect_t& rect, Sampler sampler,
         Combiner combiner)
        : destination_(destination),
          source_(source),
          rect_{std::min(rect.left, rect.right), std::min(rect.top, rect.bottom), std::max(rect.left, rect.right),
                std::max(rect.top, rect.bottom)},
          mirror_(rect.right < rect.left),
          flip_(rect.bottom < rect.top),
          sampler_(sampler),
          combiner_(combiner) {}

    const cmnRect_t& rect() const { return rect_; }

    void draw(const cmnRect_t& clip) const {
        const int64_t left = std::max(clip.left, rect_.left);
        const int64_t top = std::max(clip.top, rect_.top);
        const int64_t right = std::min(clip.right, rect_.right);
        const int64_t bottom = std::min(clip.bottom, rect_.bottom);
        // Also catches an empty rectangle, so the spans that the steppers divide by are positive
        // from here on.
        if (left >= right || top >= bottom) {
            return;
        }
        // A flipped area starts at its lowest row and walks up with a negative stride, so the
        // source rows are read in rising order either way. Its offsetY then counts the rows
        // clipped off at the bottom: with rect_.bottom 10 and a clip that ends at 8, it is 2.
        const int64_t firstRow = (flip_ ? bottom - 1 : top) - destination_.originY;
        const Area area{{destination_.row(firstRow), flip_ ? -destination_.stride : destination_.stride},
                        (left - destination_.originX) * depth(),
                        left - rect_.left,
                        flip_ ? rect_.bottom - bottom : top - rect_.top,
                        right - left,
                        bottom - top};
        // With equal width and format, the source bits can go straight to the combiner. Flipping
        // does not matter here, since the area's stride has taken care of it.
        if (!mirror_ && !isIndexed(source_) && source_.bitsPerPixel == depth() && source_.width == spanX()) {
            drawSameWidth(area);
        } else {
            drawSampled(area);
        }
    }

private:
    // A clipped part of the rectangle, its rows in the order of the source's.
    struct Area {
        pixRows_t rows;
        int64_t firstBit;
        int64_t offsetX;  // of its first pixel and row within the rectangle
        int64_t offsetY;
        int64_t width;
        int64_t height;
    };

    int64_t depth() const { return destination_.bitsPerPixel; }
    int64_t spanX() const { return int64_t{rect_.right} - rect_.left; }
    int64_t spanY() const { return int64_t{rect_.bottom} - rect_.top; }
    // The height may be negative, and only its size counts for scaling.
    int64_t sourceHeight() const { return std::abs(int64_t{source_.height}); }

    // Calls fn(rows, height, sourceRow) for each group of destination rows that show the same source row.
    template <class Fn>
    void forEachSourceRow(const Area& area, Fn fn) const {
        Stepper rows(area.offsetY, sourceHeight(), spanY());
        for (int64_t y = 0; y < area.height;) {
            const int64_t first = y;
            const int64_t sourceRow = rows.value();
            // Runs at least once, as the first row always matches. When enlarging, a group spans
            // several rows; when shrinking, it is one row, and the source rows stepped over are
            // not read.
            for (; y < area.height && rows.value() == sourceRow; ++y) {
                rows.advance();
            }
            fn(pixRows_t{area.rows.row(first), area.rows.stride}, y - first, source_.row(source_.originY + sourceRow));
        }
    }

    void drawSameWidth(const Area& area) const {
        const int64_t from = (source_.originX + area.offsetX) * depth();
        const int64_t bits = area.width * depth();
        // Without vertical scaling one call covers all rows, each with its own source row.
        if (sourceHeight() == spanY()) {
            const pixConstRows_t rows{source_.row(source_.originY + area.offsetY), source_.stride};
            combiner_(area.rows, area.firstBit, rows, from, bits, area.height);
            return;
        }
        forEachSourceRow(area, [&](pixRows_t rows, int64_t height, const uint8_t* row) {
            // A source stride of 0 makes the combiner use the same row for the whole group.
            combiner_(rows, area.firstBit, {row, 0}, from, bits, height);
        });
    }

    std::vector<int32_t> mapColumns(const Area& area) const {
        std::vector<int32_t> columns(static_cast<size_t>(area.width));
        // One list serves all rows of the area. The stepper starts at the clipped offset, and
        // originX turns its values into columns of the source's rows.
        Stepper stepper(area.offsetX, source_.width, spanX());
        for (int32_t& column : columns) {
            column = static_cast<int32_t>(source_.originX + stepper.value());
            stepper.advance();
        }
        if (mirror_) {
            std::reverse(columns.begin(), columns.end());
        }
        return columns;
    }

    void drawSampled(const Area& area) const {
        const std::vector<int32_t> columns = mapColumns(area);
        const uint8_t* palette = isIndexed(source_) ? source_.palette->entry(0) : nullptr;
        const int64_t bits = area.width * depth();
        // A copy of whole bytes needs no scratch row: the group's first row serves as one for the others.
        const bool inPlace = combiner_ == combine<pixOpCopy> && depth() >= 8;
        // Rounded up to whole bytes: ten 1-bit pixels take two.
        std::vector<uint8_t> scratch(inPlace ? 0 : static_cast<size_t>((bits + 7) / 8));
        forEachSourceRow(area, [&](pixRows_t rows, int64_t height, const uint8_t* row) {
            // Sampling straight into the destination needs byte-aligned pixels. At depths of 8 or
            // more, firstBit is a multiple of 8, so the division loses nothing.
            uint8_t* sampled = inPlace ? rows.bits + area.firstBit / 8 : scratch.data();
            sampler_(sampled, row, columns, palette);
            // In place, the first row is finished once it is sampled, and a group of one row needs
            // no combiner. Otherwise all rows are still to be combined from the scratch row.
            const int64_t done = inPlace ? 1 : 0;
            if (height > done) {
                combiner_({rows.row(done), rows.stride}, area.firstBit, {sampled, 0}, 0, bits, height - done);
            }
        });
    }

    // References, not copies: both surfaces must outlive the object.
    const pixSurface_t& destination_;
    const pixSurface_t& source_;
    cmnRect_t rect_;
    bool mirror_;
    bool flip_;
    Sampler sampler_;
    Combiner combiner_;
};

}  // namespace

// Sampler and combiner are chosen once, before the clips. Where clips overlap, the operation is
// applied again, which shows with XOR.
void bltRop(const pixSurface_t& destination, const pixSurface_t& source, const cmnRect_t& rect, const cmnRect_t* clips,
            int32_t clipCount, uint32_t code) {
    const Sampler sampler = samplerFor(source, destination.bitsPerPixel);
    // An unsupported pair of formats or a negative source width draws nothing, and the caller is
    // not told.
    if (!sampler || source.width < 0) {
        return;
    }
    const Blit blit(destination, source, rect, sampler, combinerFor(code));
    for (int32_t i = 0; i < clipCount; ++i) {
        // A caller may pass the rectangle itself as its clip. When it is mirrored or flipped its
        // edges are reversed, and intersecting with it would leave nothing, so the ordered
        // rectangle takes its place.
        blit.draw(&clips[i] == &rect ? blit.rect() : clips[i]);
    }
}
