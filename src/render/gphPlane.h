#pragma once

#include <array>
#include <memory>

#include "common/cmnGeometry.h"
#include "common/cmnString.h"
#include "kernels/planes/planeOps.h"
#include "render/gphFormat.h"

enum class gphPlaneFlag : uint32_t {
    // One value stands for every pixel: Erased, Inked or Constant. Alone it marks memory as a tile that repeats
    // (in word order below 8 bits; only its first pixel counts from 8 bits up).
    Uniform = 0x1,
    Borrowed = 0x2,  // the memory is somebody else's
    Erased = 0x4,
    Inked = 0x8,
    Constant = 0x20,
    RunLength = 0x40,
    Premultiplied = 0x80,
    NoStorage = 0x100,  // left out of the layout, of clearing and of drawing; an alpha plane then counts as opaque
};
CMN_FLAGS(gphPlaneFlag)

// Bitwise, on the destination D and the source S.
enum class gphRop : uint32_t {
    Copy = 0xCC,
    NotCopy = 0x33,
    And = 0x88,
    AndNot = 0x22,  // D & ~S
    Or = 0xEE,
};

// A run-length coded 1-bit plane: the x positions at which each row switches coverage on and off in turn.
struct gphRuns_t {
    const uint32_t* rowEnds = nullptr;  // for each row, the number of transitions up to and including it
    const uint16_t* transitions = nullptr;
    uint32_t count = 0;  // of transitions
};

// One plane of a bitmap, known to its users as gphBitmap::Plane_t. A copy of the record is a view of the same pixels.
//
// A plane is uniform (its memory, if it has any, need not hold its value), or its memory counts. Either way a drawn
// count of 0 promises that the memory holds the erase value everywhere. The operations keep both promises and stay
// inside the plane; whoever writes to the memory directly calls beginDrawing() first. Rectangles are in the plane's
// own pixels, and each operation is told the plane's format.
struct gphPlane_t {
    static constexpr size_t kConstantBytes = 20;
    using Format = gphPlaneFormat_t;

    cmnFlags<gphPlaneFlag> flags;
    uint32_t drawn = 0;
    uint8_t* data = nullptr;  // run-length: the row ends, then the transitions
    size_t stride = 0;        // run-length: the number of transitions
    uint32_t width = 0, height = 0;
    const gphPalette* palette = nullptr;
    std::array<uint8_t, kConstantBytes> constant{};  // one pixel; below 8 bits, in the low bits of the first byte
    std::shared_ptr<uint8_t[]> localStorage;         // see getLocalStorage()

    // ---- State ----

    bool has(cmnFlags<gphPlaneFlag> any) const { return flags.has(any); }
    bool isUniform() const { return has(gphPlaneFlag::Uniform); }
    bool isErased() const { return has(gphPlaneFlag::Erased); }
    bool isInked() const { return has(gphPlaneFlag::Inked); }
    bool isConstant() const { return has(gphPlaneFlag::Constant); }
    bool isRunLength() const { return has(gphPlaneFlag::RunLength); }
    bool isPremultiplied() const { return has(gphPlaneFlag::Premultiplied); }
    // Erased, inked or constant.
    bool isOneValue() const { return has(gphPlaneFlag::Erased | gphPlaneFlag::Inked | gphPlaneFlag::Constant); }
    // Whether it can be read at all.
    bool hasContent() const { return !has(gphPlaneFlag::NoStorage) && (isOneValue() || data); }
    bool isMarked() const { return !isErased() && (isOneValue() || drawn != 0); }

    // These change the flags only.
    void setErased() { setUniform(gphPlaneFlag::Erased); }
    void setInked() { setUniform(gphPlaneFlag::Inked); }
    void setConstant(const void* value, size_t size);

    // A constant plane with the tag of the hinted kind of object. A 24-bit tag is premultiplied by a uniform alpha.
    static gphPlane_t setTag(gphHints hints, const Format& format, const Format* alphaFormat = nullptr,
                             const gphPlane_t* alpha = nullptr);

    // ---- Pixels ----

    cmnRect_t bounds() const { return {0, 0, int32_t(width), int32_t(height)}; }
    pixRows_t rows() const { return {data, ptrdiff_t(stride)}; }
    pixSize_t size() const { return {int32_t(width), int32_t(height)}; }
    pixSurface_t surface(const Format& format) const {
        return {data, ptrdiff_t(stride), 0, 0, int32_t(width), int32_t(height), int32_t(format.bits())};
    }
    gphRuns_t runs() const {
        const auto* rowEnds = reinterpret_cast<const uint32_t*>(data);
        return {rowEnds, reinterpret_cast<const uint16_t*>(rowEnds + height), uint32_t(stride)};
    }
    // The bytes of the pixel that stands for a uniform plane; otherwise the memory.
    const uint8_t* valuePtr(const Format& format) const;

    // This plane, or where it is uniform or run-length, a copy whose memory holds every pixel.
    gphPlane_t withPixels(const Format& format) const;
    // This alpha plane, or where its depth differs, a copy with samples of 8 or 16 bits.
    gphPlane_t asAlpha(const Format& format, uint32_t bits) const;

    // Makes the memory hold the plane's value and drops the uniform marks.
    void materialize(const Format& format);
    // materialize(), and counts the plane as drawn into.
    void beginDrawing(const Format& format) {
        if (isUniform() || !data) {
            materialize(format);
        }
        drawn += drawn != UINT32_MAX;
    }

    // The same for one who is about to write every pixel of the rectangle.
    void beginOverwriting(const Format& format, const cmnRect_t& rect);

    // ---- Drawing ----

    void erase(const Format& format);
    void eraseRect(const Format& format, const cmnRect_t& rect);
    void fill(const Format& format, const cmnRect_t& rect);  // with ink
    void eraseOutside(const Format& format, const cmnRect_t& rect);
    void fillOutside(const Format& format, const cmnRect_t& rect);

    // Writes a uniform source, wherever the coverage (which must span the rectangle) is set. Pixel `phase` of a tile
    // falls on the rectangle's top-left pixel.
    void fillFrom(const Format& format, const gphPlane_t& source, const cmnRect_t& rect, pixPoint_t phase = {},
                  const pixCoverage_t& coverage = {});
    // Likewise for a drawn source, whose pixel `from` falls on the rectangle's top-left pixel.
    void copyRect(const Format& format, const gphPlane_t& source, const cmnRect_t& rect, pixPoint_t from = {},
                  const pixCoverage_t& coverage = {});

    // Combines a rectangle of a plane of the same format into this one, stretched when the sizes differ, and mirrored
    // when `to` is reversed. Works on the flags alone where it can. Nothing is drawn into a run-length plane.
    void ropBlit(const Format& format, const gphPlane_t& source, const cmnRect_t& from, const cmnRect_t& to,
                 gphRop rop);
    // The same for a source whose memory counts.
    void blit(const Format& format, const gphPlane_t& source, const cmnRect_t& from, const cmnRect_t& to, gphRop rop);

    // ---- Conversion and alpha ----

    // Converts depth, encoding and channel order, without colour management, over the size that both planes have.
    // False when there is no converter for the pair.
    static bool convert(const gphPlane_t& source, const Format& sourceFormat, gphPlane_t& target,
                        const Format& targetFormat);
    // Whether every alpha sample (the last channel) is fully transparent or fully opaque, and whether all are opaque.
    bool scanAlpha(const Format& format, bool& allOpaque) const;
    void preMultiply(const Format& format, const gphPlane_t& alpha, const Format& alphaFormat);

    // Writes a BMP file; a uniform plane at `bitmapSize`. A failure is recorded.
    bool write(const Format& format, cmnStringView fileName, pixSize_t bitmapSize) const;

private:
    static constexpr cmnFlags<gphPlaneFlag> kUniformMarks =
        gphPlaneFlag::Uniform | gphPlaneFlag::Erased | gphPlaneFlag::Inked | gphPlaneFlag::Constant;

    void setUniform(gphPlaneFlag value) { flags = flags.without(kUniformMarks) | gphPlaneFlag::Uniform | value; }
    bool isDrawable() const { return !has(gphPlaneFlag::NoStorage | gphPlaneFlag::RunLength); }
    // Gives a plane without memory some of its own, with unknown content; its value stays in its flags.
    void getLocalStorage(const Format& format);
    void writeValue(const Format& format, const gphPlane_t& value, const cmnRect_t& rect, pixPoint_t phase = {},
                    const pixCoverage_t& coverage = {});
    void setRect(const Format& format, const cmnRect_t& rect, bool inked);
};
