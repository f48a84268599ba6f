// Reading and writing bitmaps one pixel at a time, without the kernels.
#pragma once

#include <random>
#include <vector>

#include "render/gphBitmap.h"
#include "support/basic/testLoad.h"

// The count must stay below 64, as a shift by the full width is undefined. Three bits give 7.
inline uint64_t testAllOnes(uint32_t bits) { return (uint64_t(1) << bits) - 1; }

// Takes x and y within the plane, not the page. The states are asked about first, because a plane
// in one of them does not keep its pixels as rows; only what is left over is read from memory.
inline uint64_t testPixel(const gphPlane_t& plane, const gphPlaneFormat_t& format, int32_t x, int32_t y) {
    using enum gphPlaneFormatFlag;
    constexpr uint64_t kEachChannel = 0x0001'0001'0001;
    const uint32_t bits = format.bits();
    if (plane.isErased()) {
        // The multiplication repeats the value in three 16-bit channels: 12288 is 0x3000, so the
        // pixel is 0x3000'3000'3000. Anything above those 48 bits stays zero.
        return format.has(EraseScRgbOne) ? 12288 * kEachChannel : format.has(EraseOnes) ? testAllOnes(bits) : 0;
    }
    if (plane.isInked()) {
        return format.has(InkScRgbZero) ? 4096 * kEachChannel : format.has(InkOnes) ? testAllOnes(bits) : 0;
    }
    if (plane.isConstant()) {
        // Pixels of less than 8 bits are loaded as a whole byte and cut down to their low bits, so
        // a 1-bit plane yields bit 0 of its constant.
        return testLoad(plane.constant.data(), std::max(bits, 8u), 0) & testAllOnes(bits);
    }
    if (plane.isRunLength()) {
        const gphRuns_t runs = plane.runs();
        // Each transition flips the colour, starting from 0, and a row begins where the row above
        // ended. With transitions at 2, 5 and 8, x = 1 has passed none and gives 0, x = 2 gives 1,
        // and x = 5 has passed two and gives 0 again.
        return std::count_if(runs.transitions + (y ? runs.rowEnds[y - 1] : 0), runs.transitions + runs.rowEnds[y],
                             [x](uint16_t at) { return at <= x; }) %
               2;
    }
    return testLoad(plane.rows().row(y), bits, x);
}

// In page pixels.
inline uint64_t testPixel(const gphBitmap& bitmap, uint32_t plane, int32_t x, int32_t y) {
    return testPixel(bitmap.plane(plane), bitmap.format().planes[plane], x - bitmap.origin().x, y - bitmap.origin().y);
}

// Goes row by row in plane coordinates, so pixel x, y is found at index y * width + x.
inline std::vector<uint64_t> testPixels(const gphBitmap& bitmap, uint32_t index = 0) {
    const gphPlane_t& plane = bitmap.plane(index);
    std::vector<uint64_t> pixels;
    for (int32_t y = 0; y < int32_t(plane.height); ++y) {
        for (int32_t x = 0; x < int32_t(plane.width); ++x) {
            pixels.push_back(testPixel(plane, bitmap.format().planes[index], x, y));
        }
    }
    return pixels;
}

inline bool testInside(const cmnRect_t& rect, int32_t x, int32_t y) { return rect.contains({x, y, x + 1, y + 1}); }

inline gphFormat_t testFormat(gphPlaneFormatFlags flags, uint32_t bits, uint32_t channels = 1, uint32_t extraBits = 0) {
    gphFormat_t format = gphFormat_t::init(99);
    format.colorSpace = kGphProfileSrgb;
    format.addPlane(flags, bits, channels).extraBits = uint8_t(extraBits);
    return format;
}

// Bitmaps in every state that a plane can be in.
class testRandom {
public:
    // Both ends are included, and low must not exceed high.
    int32_t between(int32_t low, int32_t high) { return std::uniform_int_distribution(low, high)(engine_); }

    // Never empty, and often partly at negative coordinates, so that origins other than zero get
    // used.
    cmnRect_t rect() {
        const int32_t left = between(-40, 30), top = between(-4, 3);
        return {left, top, left + between(1, 110), top + between(1, 9)};
    }

    void scribble(gphBitmap& bitmap) {
        for (uint32_t i = 0; i < bitmap.format().planeCount; ++i) {
            const pixSurface_t surface = bitmap.beginDrawing(i);
            // Covers the whole stride, so the padding behind each row holds noise as well.
            std::generate_n(surface.bits, surface.stride * surface.height, [&] { return uint8_t(engine_()); });
        }
    }

    std::unique_ptr<gphBitmap> bitmap(const gphFormat_t& format, const cmnRect_t& rect) {
        const bool hasMemory = between(0, 4) != 0;
        auto bitmap = std::make_unique<gphBitmapFeral>(format, rect, hasMemory);
        if (hasMemory) {
            scribble(*bitmap);
        }
        for (gphPlane_t& plane : bitmap->planes()) {
            const uint64_t value = uint64_t(engine_()) << 32 | engine_();
            // Without memory there are no rows to fall back on, so one of the three states is
            // always set. With memory, draws 3 to 6 leave the noise in place.
            switch (between(0, hasMemory ? 6 : 2)) {
                case 0: plane.setErased(); break;
                case 1: plane.setInked(); break;
                case 2: plane.setConstant(&value, sizeof value); break;
            }
        }
        return bitmap;
    }

    // One mask in four is made of runs. The rectangle needs at least one row, because the last row
    // end is read as the total.
    std::unique_ptr<gphBitmap> mask(const cmnRect_t& rect) {
        const gphFormat_t format = gphFormat_t::init(kGphFormatMask);
        if (between(0, 3) != 0) {
            return bitmap(format, rect);
        }
        std::vector<uint32_t> rowEnds;
        std::vector<uint16_t> transitions;
        for (int32_t y = rect.top; y < rect.bottom; ++y) {
            // Transitions rise strictly and stay below the width, which is then added to close the
            // row. In a row 50 wide, a start at 10 and steps of 25 and 30 give 10, 35 and 50, so
            // pixels 10 to 34 are set.
            for (int32_t x = between(0, 40); x < rect.width(); x += between(1, 40)) {
                transitions.push_back(uint16_t(x));
            }
            transitions.push_back(uint16_t(rect.width()));
            rowEnds.push_back(uint32_t(transitions.size()));
        }
        return std::make_unique<gphBitmapFeral>(format, rect,
                                                gphRuns_t{rowEnds.data(), transitions.data(), rowEnds.back()});
    }

private:
    // A fixed seed, so each new object starts the same sequence.
    std::mt19937 engine_{20240607};
};
