#include "kernels/planes/rotatePlane.h"

#include "kernels/pixBits.h"

namespace {

// A quarter turn reads down the source's columns; in blocks, the cache lines of one column serve its neighbours too.
constexpr ptrdiff_t kBlockSide = 64;

// Destination pixel (x, y) is source pixel start + x * along + y * down.
struct Turn {
    pixSize_t size;  // of the destination
    pixPoint_t start;
    pixPoint_t along;
    pixPoint_t down;
};

Turn turnOf(uint32_t angle, int32_t width, int32_t height) {
    switch (angle) {
        case 90: return {{height, width}, {0, height - 1}, {0, -1}, {1, 0}};
        case 180: return {{width, height}, {width - 1, height - 1}, {-1, 0}, {0, -1}};
        default: return {{height, width}, {width - 1, 0}, {0, 1}, {-1, 0}};
    }
}

// Writes `count` pixels from (x, y) of the destination; x is a multiple of 8.
template <int Depth>
void turnSpan(uint8_t* row, pixConstRows_t source, const Turn& turn, ptrdiff_t x, ptrdiff_t y, ptrdiff_t count) {
    const ptrdiff_t column = turn.start.x + x * turn.along.x + y * turn.down.x;
    const uint8_t* first = source.row(turn.start.y + x * turn.along.y + y * turn.down.y);
    const ptrdiff_t rowStep = turn.along.y * source.stride;
    const ptrdiff_t columnStep = turn.along.x;
    uint8_t* to = row + x * Depth / 8;
    if constexpr (Depth < 8) {
        pixPackRow<Depth>(
            to, count, [=](ptrdiff_t i) { return pixPackedAt<Depth>(first + i * rowStep, column + i * columnStep); });
    } else {
        constexpr ptrdiff_t kBytes = Depth / 8;
        for (ptrdiff_t i = 0; i < count; ++i) {
            std::memcpy(to + i * kBytes, first + i * rowStep + (column + i * columnStep) * kBytes, kBytes);
        }
    }
}

template <int Depth>
void turnPlane(pixRows_t destination, pixConstRows_t source, const Turn turn) {
    const auto [width, height] = turn.size;
    for (ptrdiff_t top = 0; top < height; top += kBlockSide) {
        for (ptrdiff_t x = 0; x < width; x += kBlockSide) {
            for (ptrdiff_t y = top; y < std::min<ptrdiff_t>(top + kBlockSide, height); ++y) {
                turnSpan<Depth>(destination.row(y), source, turn, x, y, std::min(kBlockSide, width - x));
            }
        }
    }
}

ptrdiff_t bytesOf(ptrdiff_t pixels, int depth) { return (pixels * depth + 7) / 8; }

// Completes the last unit of each packed row with zero bytes.
void padRows(pixRows_t rows, pixSize_t size, int depth, ptrdiff_t unitBytes) {
    const ptrdiff_t used = bytesOf(size.width, depth);
    const ptrdiff_t padding = (unitBytes - used % unitBytes) % unitBytes;
    for (ptrdiff_t y = 0; y < size.height; ++y) {
        std::memset(rows.row(y) + used, 0, static_cast<size_t>(padding));
    }
}

}  // namespace

void rotatePlane(const pixSurface_t& destination, const pixSurface_t& source, uint32_t angle, bool mirror, bool flip) {
    // A mirror image is a half turn written bottom-up.
    angle = (mirror ? angle + 180 : angle) % 360;
    if (angle % 90 != 0 || source.width <= 0 || source.height <= 0) {
        return;
    }
    pixRows_t rows = destination.rows();
    if (flip != mirror) {
        rows = {rows.row((angle % 180 == 0 ? source.height : source.width) - 1), -rows.stride};
    }
    pixWithConstant<1, 2, 4, 8, 16, 24, 32, 48>(source.bitsPerPixel, [&](auto depth) {
        if (angle == 0) {
            for (ptrdiff_t y = 0; y < source.height; ++y) {
                std::memcpy(rows.row(y), source.row(y), static_cast<size_t>(bytesOf(source.width, depth)));
            }
            return;
        }
        const Turn turn = turnOf(angle, source.width, source.height);
        turnPlane<depth>(rows, source.rows(), turn);
        if (depth == 2 || depth == 4) {
            padRows(rows, turn.size, depth, angle == 180 ? 4 : depth);
        }
    });
}
