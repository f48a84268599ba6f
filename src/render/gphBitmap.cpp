/*
 * Lays out a bitmap's planes in one block of memory, clears and fills them, and finds where there
 * is ink. Rectangles come in page coordinates, which local() turns into plane pixels. _layout() is
 * the hinge: given null it measures, given memory it also places the planes, so an owner calls it
 * before and after allocating. gphBitmapFeral holds its own block, if need be from a store of
 * spares, while gphBitmapStatic describes planes it has borrowed. The ink searches look at the
 * first plane alone and work in runs or whole words, so their rectangles may take in clear pixels.
 */
#include "render/gphBitmap.h"
#include "kernels/pixBits.h"

#include <cstring>

#include "common/cmnErrorLog.h"
#include "render/gphPlaneScale.h"

namespace {

// A page rectangle in the pixels of the bitmap's planes.
cmnRect_t local(const gphBitmap& bitmap, const cmnRect_t& rect) {
    // Negated in 64 bits, since the lowest int32_t has no positive counterpart.
    return rect.translated(-int64_t(bitmap.origin().x), -int64_t(bitmap.origin().y));
}

// rowEnds[y] is the running count of transitions up to and including row y, so a row's own begin
// where the row before ended. Transitions alternate between the start and the end of a run. The
// result spans the first to the last run of a row, gaps included.
cmnRect_t runsInk(const gphPlane_t& plane, const cmnRect_t& window) {
    const gphRuns_t runs = plane.runs();
    cmnRect_t ink = cmnRect_t::empty();
    for (int32_t y = window.top; y < window.bottom; ++y) {
        const uint32_t begin = y ? runs.rowEnds[y - 1] : 0;
        const uint32_t count = runs.rowEnds[y] - begin;
        const uint16_t* row = runs.transitions + begin;
        if (count == 0 || row[0] >= plane.width) {
            continue;
        }
        // A last transition on its own opens a run to the right edge, unless it is that edge.
        const bool open = count % 2 && row[count - 1] < plane.width;
        // At width 100, the transitions 10, 20, 30 leave a run open and give 10 to 100. With 10,
        // 20, 100 the last is the edge itself and is passed over, which gives 10 to 20. A single
        // transition at the edge was skipped above, so the index cannot fall below 0.
        ink = ink.united({row[0], y, open ? int32_t(plane.width) : row[count - 1 - count % 2], y + 1});
    }
    return ink.intersected(window);
}

// The words of one row that lie in `window`.
struct Words {
    const uint8_t* row;
    int32_t width, first, end;

    // Rounds outwards to whole words of 32 pixels: a window from 40 to 70 gives words 1 and 2,
    // which cover pixels 32 to 96.
    Words(const gphPlane_t& plane, const cmnRect_t& window, int32_t y)
        : row(plane.rows().row(y)),
          width(int32_t(plane.width)),
          first(window.left / 32),
          end(int32_t((int64_t(window.right) + 31) / 32)) {}

    // The word must begin before the row's end, so that rest is 1 to 32 and the shift stays below
    // 32. The swap brings the leftmost pixels to the high bits: at width 70, word 2 holds 6
    // pixels, and the shift by 26 drops the others.
    bool isBlank(int32_t word) const {
        // What follows the last pixel of a row is undefined.
        const int rest = std::min(width - word * 32, 32);
        return __builtin_bswap32(pixLoad<uint32_t>(row, word)) >> (32 - rest) == 0;
    }
    int32_t firstInked() const {
        int32_t word = first;
        while (word < end && isBlank(word)) {
            ++word;
        }
        return word;
    }
};

// Closes in on each row from both ends and does not look at the words between. Ink outside the
// window counts if it shares a word with it, so the answer can be up to a word too generous before
// it is cut to the window.
cmnRect_t wordsInk(const gphPlane_t& plane, const cmnRect_t& window) {
    cmnRect_t ink = cmnRect_t::empty();
    for (int32_t y = window.top; y < window.bottom; ++y) {
        const Words words(plane, window, y);
        const int32_t from = words.firstInked();
        int32_t to = words.end;
        while (from < to && words.isBlank(to - 1)) {
            --to;
        }
        if (from < to) {
            ink = ink.united({from * 32, y, cmnSaturate<int32_t>(int64_t(to) * 32), y + 1});
        }
    }
    return ink.intersected(window);
}

// Colour under no alpha is never shown, but it is resampled, averaged and converted like any other.
void clearColor(gphPlane_t& plane, const gphPlaneFormat_t& format) {
    if (format.has(gphPlaneFormatFlag::InkOnes)) {
        plane.erase(format);
    } else {
        plane.fill(format, plane.bounds());
    }
}

}  // namespace

// Sets format and place only. The planes have no dimensions or memory until a derived class calls
// _layout().
gphBitmap::gphBitmap(const gphFormat_t& format, const cmnRect_t& rect) : format_(format) { setRect(rect); }

// A rectangle turned inside out becomes an empty one. The planes keep their old measures until the
// next _layout().
void gphBitmap::setRect(const cmnRect_t& rect) {
    origin_ = {rect.left, rect.top};
    width_ = uint32_t(std::max(rect.width(), 0));
    height_ = uint32_t(std::max(rect.height(), 0));
}

// Returns the bytes needed and, when memory is given, points the planes into it one after another.
// Both passes must see the same format, dimensions and flags, or the planes would not fit the
// block that was measured.
uint64_t gphBitmap::_layout(uint8_t* memory) {
    uint64_t total = 0;
    for (uint32_t i = 0; i < format_.planeCount; ++i) {
        Plane_t& plane = planes_[i];
        const gphPlaneFormat_t& format = format_.planes[i];
        using enum gphPlaneFlag;
        // Keeps the flags that decide the layout and drops the rest, such as Borrowed. A constant
        // plane stays constant; another may stay run-length or without storage.
        plane.flags &= plane.isConstant() ? Uniform | Constant | NoStorage : RunLength | NoStorage;
        plane.drawn = 1;
        plane.width = width_;
        plane.height = height_;
        if (format.sampling != format_.sampling) {
            // Worked out from the page rectangle and not from the width alone, because the
            // position can decide how many samples are touched.
            const cmnRect_t samples = gphPlaneScale(format.sampling, format_.sampling)(bounds());
            plane.width = uint32_t(samples.width());
            plane.height = uint32_t(samples.height());
        }
        plane.localStorage.reset();
        plane.data = nullptr;
        if (plane.has(NoStorage)) {
            continue;
        }
        if (memory) {
            plane.data = memory + total;
        }
        if (plane.isRunLength()) {
            // For runs, stride is the number of transitions and is left as declareRuns() set it.
            // Row ends take 4 bytes and transitions 2, rounded up to whole words: 10 rows with 7
            // transitions need 4 * (10 + 4) = 56 bytes.
            total += sizeof(uint32_t) * (uint64_t(plane.height) + (plane.stride + 1) / 2);
        } else {
            plane.stride = format.rowBytes(plane.width);
            total = gphAddSizes(total, format.storageSize(plane.width, plane.height));
        }
    }
    return total;
}

// Must come before _layout(), which takes the size of the runs from stride; copyRuns() must come
// after it, when data is set.
void gphBitmap::declareRuns(const gphRuns_t& runs) {
    for (Plane_t& plane : planes()) {
        plane.flags = gphPlaneFlag::RunLength;
        plane.stride = runs.count;
    }
}

void gphBitmap::copyRuns(const gphRuns_t& runs) {
    for (Plane_t& plane : planes()) {
        // Row ends first and the transitions right behind them, the arrangement for which
        // _layout() reserved the space.
        auto* rowEnds = reinterpret_cast<uint32_t*>(plane.data);
        std::copy_n(runs.rowEnds, plane.height, rowEnds);
        std::copy_n(runs.transitions, runs.count, reinterpret_cast<uint16_t*>(rowEnds + plane.height));
    }
}

void gphBitmap::setConstant(uint32_t index, const void* value, size_t size) { planes_[index].setConstant(value, size); }

bool gphBitmap::isErased() const { return std::ranges::all_of(planes(), &Plane_t::isErased); }

bool gphBitmap::isFull() const { return std::ranges::all_of(planes(), &Plane_t::isInked); }

bool gphBitmap::isMarked() const { return std::ranges::any_of(planes(), &Plane_t::isMarked); }

void gphBitmap::setFull() { std::ranges::for_each(planes(), &Plane_t::setInked); }

cmnRect_t gphBitmap::inkBounds(const cmnRect_t& rect) const {
    const cmnRect_t area = rect.intersected(bounds());
    if (area.isEmpty()) {
        return cmnRect_t::empty();
    }
    const Plane_t& plane = planes_[0];
    if (plane.isErased()) {
        return cmnRect_t::empty();
    }
    // Without pixels to scan, the whole area stands for the ink. The erased case has to be ruled
    // out first, since an erased plane may be uniform too.
    if (plane.isUniform() || !plane.data) {
        return area;
    }
    const cmnRect_t ink = (plane.isRunLength() ? runsInk : wordsInk)(plane, local(*this, area));
    return ink.isEmpty() ? cmnRect_t::empty() : ink.translated(origin_.x, origin_.y);
}

// Finds the first stretch of ink in a row, so that a wide gap need not be painted. It scans the
// top row of the window alone, so `row` should be one pixel high. Planes that cannot be scanned by
// words get the answer of inkBounds().
cmnRect_t gphBitmap::firstInk(const cmnRect_t& row) const {
    constexpr int32_t kGap = 8;  // words, which take no longer to paint than another run
    const cmnRect_t window = local(*this, row.intersected(bounds()));
    const Plane_t& plane = planes_[0];
    if (window.isEmpty() || plane.isUniform() || plane.isRunLength() || !plane.data) {
        return inkBounds(row);
    }
    const Words words(plane, window, window.top);
    const int32_t from = words.firstInked();
    int32_t to = from;
    // `to` is the end of the ink so far. With ink in words 2, 5 and 20, word 5 moves it to 6, the
    // search gives up after word 14, and the result is pixels 64 to 192. Up to 8 blank words are
    // bridged; 9 end the stretch.
    for (int32_t word = from; word < words.end && word <= to + kGap; ++word) {
        to = words.isBlank(word) ? to : word + 1;
    }
    return from == to ? cmnRect_t::empty()
                      : cmnRect_t{from * 32, window.top, cmnSaturate<int32_t>(int64_t(to) * 32), window.bottom}
                            .intersected(window)
                            .translated(origin_.x, origin_.y);
}

// An estimate from above: a word with any bit set counts as 32 pixels. Two such words in an area
// of 40 pixels make 64, which is cut to 40. Planes that cannot be scanned count as fully inked.
uint64_t gphBitmap::inkedPixels(const cmnRect_t& rect) const {
    const cmnRect_t area = rect.intersected(bounds());
    const Plane_t& plane = planes_[0];
    if (area.isEmpty() || !plane.isMarked()) {
        return 0;
    }
    if (plane.isUniform() || plane.isRunLength() || !plane.data) {
        return area.pixelCount();
    }
    const cmnRect_t inside = local(*this, area);
    const auto first = size_t(inside.left) / 32, end = (size_t(inside.right) + 31) / 32;
    uint64_t words = 0;
    for (int32_t y = inside.top; y < inside.bottom; ++y) {
        const uint8_t* const row = plane.rows().row(y);
        for (size_t i = first; i < end; ++i) {
            words += pixLoad<uint32_t>(row, ptrdiff_t(i)) != 0;
        }
    }
    return std::min(32 * words, area.pixelCount());
}

void gphBitmap::clear(bool opaque) {
    // A format without alpha cannot be transparent, so it is cleared as opaque whatever was asked.
    opaque = opaque || !format_.hasAlpha();
    for (uint32_t i = 0; i < format_.planeCount; ++i) {
        Plane_t& plane = planes_[i];
        const gphPlaneFormat_t& format = format_.planes[i];
        if (opaque && format.has(gphPlaneFormatFlag::Alpha)) {
            plane.fill(format, plane.bounds());
        } else if (opaque || format.has(gphPlaneFormatFlag::Alpha | gphPlaneFormatFlag::Tag)) {
            plane.erase(format);
        } else {
            clearColor(plane, format);
        }
        if (format_.id == kGphFormatMask) {
            // The mark lets inkBounds() answer for a cleared mask without scanning it.
            plane.setErased();
        }
    }
}

void gphBitmap::clearOutside(const cmnRect_t& rect, bool opaque) {
    opaque = opaque || !format_.hasAlpha();
    const cmnRect_t hole = local(*this, rect);
    for (uint32_t i = 0; i < format_.planeCount; ++i) {
        const gphPlaneFormat_t& format = format_.planes[i];
        const bool alpha = format.has(gphPlaneFormatFlag::Alpha);
        if (opaque && alpha) {
            // Opaque means alpha filled and the other planes erased outside the hole. Otherwise
            // alpha alone is erased there, and colour and tags keep their values.
            planes_[i].fillOutside(format, hole);
        } else if (opaque || alpha) {
            planes_[i].eraseOutside(format, hole);
        }
    }
}

void gphBitmap::fillRect(const cmnRect_t& rect) {
    for (uint32_t i = 0; i < format_.planeCount; ++i) {
        planes_[i].fill(format_.planes[i], local(*this, rect));
    }
}

void gphBitmap::ropBlit(const gphBitmap& source, const cmnRect_t& from, const cmnRect_t& to, gphRop rop) {
    for (uint32_t i = 0; i < std::min(format_.planeCount, source.format_.planeCount); ++i) {
        // Planes are paired by index, and a pair of different depths is passed over silently.
        // Planes that one side has beyond the other are left alone as well.
        if (format_.planes[i].bits() == source.format_.planes[i].bits()) {
            planes_[i].ropBlit(format_.planes[i], source.planes_[i], local(source, from), local(*this, to), rop);
        }
    }
}

gphBitmapFeral::gphBitmapFeral(const gphFormat_t& format, const cmnRect_t& rect, bool allocate)
    : gphBitmap(format, rect) {
    if (allocate) {
        alloc();
        return;
    }
    _layout(nullptr);
    // A mask without memory counts as empty from the start, so isErased() can be asked before
    // anything is allocated.
    if (format.id == kGphFormatMask) {
        std::ranges::for_each(planes(), &Plane_t::setErased);
    }
}

gphBitmapFeral::gphBitmapFeral(const gphFormat_t& format, uint32_t width, uint32_t height, bool allocate)
    : gphBitmapFeral(format, rectOfSize(width, height), allocate) {}

gphBitmapFeral::gphBitmapFeral(const gphFormat_t& format, const cmnRect_t& rect, const gphRuns_t& runs)
    : gphBitmap(format, rect) {
    // The three steps depend on each other: the count gives the size, the size gives the memory,
    // and the memory takes the runs.
    declareRuns(runs);
    alloc();
    copyRuns(runs);
}

gphBitmapFeral::gphBitmapFeral(const gphFormat_t& format, const cmnRect_t& rect, gphMemMgr& spares)
    : gphBitmap(format, rect), spares_(&spares) {
    alloc();
}

gphBitmapFeral::~gphBitmapFeral() {
    // The block goes back to the manager it was obtained from, which must therefore outlive the
    // bitmap.
    if (spares_) {
        spares_->retire(std::move(block_));
    }
}

void gphBitmapFeral::alloc() {
    const uint64_t size = _layout(nullptr);
    // A block that is large enough is used again, whatever it still contains. Otherwise the old
    // one is let go before the new one is obtained, so that the two are not held at once.
    if (!block_.data() || size > block_.capacity()) {
        block_ = {};
        block_ = spares_ ? spares_->obtain(size) : gphStorage(size);
        if (!block_.data()) {
            cmnErrorLog::Throw(cmnErrorCategory::Image, cmnErrorCode::NoMemory, "gphBitmapFeral::alloc",
                               "could not allocate %u bytes", size);
        }
    }
    _layout(block_.data());
}

void gphBitmapFeral::resize(uint32_t width, uint32_t height) {
    // The same size keeps the content; another goes through reshape(), which does not carry it
    // over.
    if (width != width_ || height != height_) {
        reshape(rectOfSize(width, height).translated(origin_.x, origin_.y));
    }
}

void gphBitmapFeral::reshape(const cmnRect_t& rect) {
    setRect(rect);
    for (Plane_t& plane : planes()) {
        // Run-length and constant marks must go before alloc(). _layout() would keep them, and
        // would read a run-length plane's stride as a count of transitions.
        plane.flags &= gphPlaneFlag::NoStorage;
    }
    alloc();
}

gphBitmapStatic::gphBitmapStatic(const gphFormat_t& format, const cmnRect_t& rect, std::span<const Plane_t> planes)
    : gphBitmap(format, rect) {
    // Gives planes that the caller did not supply their dimensions, with no data; supplied ones
    // then replace the result entirely. Both kinds are marked as borrowed.
    _layout(nullptr);
    for (uint32_t i = 0; i < format.planeCount; ++i) {
        if (i < planes.size()) {
            planes_[i] = planes[i];
        }
        planes_[i].flags.set(gphPlaneFlag::Borrowed);
    }
}

gphBitmapStatic::gphBitmapStatic(const gphFormat_t& format, uint32_t width, uint32_t height,
                                 std::span<const Plane_t> planes)
    : gphBitmapStatic(format, rectOfSize(width, height), planes) {}

// A window into another bitmap: rows still step by the stride of the whole, and the whole's memory
// must outlive the window. The rectangle is cut to the whole, so the window may be smaller than
// asked for.
gphBitmapStatic::gphBitmapStatic(const gphBitmap& whole, const cmnRect_t& rect)
    : gphBitmapStatic(whole.format(), rect.intersected(whole.bounds()), whole.planes()) {
    const cmnRect_t part = local(whole, bounds());
    for (uint32_t i = 0; i < format_.planeCount; ++i) {
        Plane_t& plane = planes_[i];
        // A repeating tile keeps its own dimensions, which are those of the pattern and not of the
        // bitmap.
        if (plane.isUniform() && !plane.isOneValue()) {
            continue;
        }
        plane.width = width_;
        plane.height = height_;
        if (plane.data && !part.isEmpty()) {
            // The left edge should fall on a whole byte, as the division rounds down: at 1 bit per
            // pixel, 16 pixels move the start by 2 bytes.
            plane.data += size_t(part.top) * plane.stride + size_t(part.left) * format_.planes[i].bits() / 8;
        }
    }
}

void gphBitmapStatic::setPlane(uint32_t index, const Plane_t& plane) {
    planes_[index] = plane;
    planes_[index].flags.set(gphPlaneFlag::Borrowed);
}

// Changes the dimensions alone. Data and stride stay, so the borrowed memory must cover the new
// size.
void gphBitmapStatic::resize(uint32_t width, uint32_t height) {
    width_ = width;
    height_ = height;
    for (Plane_t& plane : planes()) {
        plane.width = width;
        plane.height = height;
    }
}
