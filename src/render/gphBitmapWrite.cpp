// Planes as BMP files, meant for looking at.
#include <cmath>
#include <cstring>
#include <vector>

#include "common/cmnErrorLog.h"
#include "kernels/planes/cvtSamples.h"
#include "render/gphBitmap.h"
#include "render/gphBmpFile.h"

namespace {

using Format = gphPlaneFormat_t;
using Bytes = std::vector<uint8_t>;

constexpr char kFunction[] = "gphBitmap::Plane_t::write";
// The field lists in open() have to add up to these sizes, since the offset of the raster is
// computed from them.
constexpr uint32_t kFileHeaderSize = 14, kInfoHeaderSize = 40;
constexpr uint32_t kPixelsPerMetre = 2835;

// The depth that a plane is written at; 0 when there is none for it.
uint32_t fileBits(uint32_t bits) {
    // A 3-bit sample is written in a 4-bit slot. Samples of 16 bits are cut to 8, which halves
    // both 16 and 48.
    switch (bits) {
        case 1:
        case 2:
        case 4:
        case 8:
        case 24:
        case 32: return bits;
        case 3: return 4;
        case 16:
        case 48: return bits / 2;
        default: return 0;
    }
}

// Little-endian fields, each given as {value, bytes}.
Bytes fields(std::initializer_list<std::pair<uint64_t, int>> values) {
    Bytes bytes;
    // The lowest byte goes first, so {0x0102, 2} gives 02 01. A negative value arrives converted
    // to unsigned, and its low bytes are its two's complement form.
    for (const auto& [value, size] : values) {
        for (int i = 0; i < size; ++i) {
            bytes.push_back(uint8_t(value >> 8 * i));
        }
    }
    return bytes;
}

// A grey ramp; the entries that a 3-bit sample cannot name are red.
Bytes paletteFor(uint32_t bits) {
    Bytes palette;
    const uint32_t entries = fileBits(bits) <= 8 ? 1u << fileBits(bits) : 0;
    // White is the highest value that a sample can have, so a 3-bit ramp ends at entry 7 of 16. At
    // 4 bits, entry 5 gets 5 * 255 / 15 = 85. Above 8 bits there are no entries and the loop does
    // not run.
    const uint32_t white = bits == 3 ? 7 : entries - 1;
    for (uint32_t i = 0; i < entries; ++i) {
        const auto grey = uint8_t(i <= white ? i * 255 / white : 0);
        palette.insert(palette.end(), {grey, grey, i <= white ? grey : uint8_t(255), 0});
    }
    return palette;
}

// The ITU-R BT.709 transfer function.
uint8_t scRgbToByte(uint16_t sample) {
    // The table is built once, on the first call, so pow() is not run for each sample. Samples
    // outside the range are clamped before they index it.
    static const auto table = [] {
        constexpr uint32_t kLastLinear = 4243;
        std::array<uint8_t, kScRgbOne - kScRgbZero + 1> bytes{};
        for (uint32_t i = 0; i < bytes.size(); ++i) {
            const double light = i / double(kScRgbOne - kScRgbZero);
            // 1147.5 is 4.5 * 255, the slope of the linear part near black at byte scale.
            const double value =
                i + kScRgbZero <= kLastLinear ? light * 1147.5 : (1.099 * std::pow(light, 0.45) - 0.099) * 255;
            bytes[i] = uint8_t(value + 0.5);
        }
        return bytes;
    }();
    return table[std::clamp(sample, kScRgbZero, kScRgbOne) - kScRgbZero];
}

// Each sample goes into the low three bits of a 4-bit slot, whose top bit stays 0. Input bit 4,
// the middle bit of pixel 1, goes to output bit 1 * 4 + 1 + 1 = 6. The row must be cleared first
// because bits are only ORed in.
void widenTriplets(const uint8_t* in, size_t width, uint8_t* out) {
    std::memset(out, 0, (width + 1) / 2);
    for (size_t bit = 0; bit < 3 * width; ++bit) {
        const size_t target = bit / 3 * 4 + 1 + bit % 3;
        out[target / 8] |= uint8_t((in[bit / 8] >> (7 - bit % 8) & 1) << (7 - target % 8));
    }
}

// Each colour is 255 less its ink and less black, held at 0: an ink of 100 with a black of 200
// gives -45, so 0. The fourth byte is not written and keeps the zero that append() gave it.
void cmykToBgr(const uint8_t* in, size_t width, uint8_t* out) {
    for (size_t x = 0; x < width; ++x, in += 4, out += 4) {
        for (int channel = 0; channel < 3; ++channel) {
            out[channel] = uint8_t(std::max(255 - in[2 - channel] - in[3], 0));
        }
    }
}

void encodeRow(const uint8_t* in, const Format& format, size_t width, uint8_t* out) {
    const uint32_t bits = format.bits();
    if (bits == 3) {
        widenTriplets(in, width, out);
    } else if (bits == 32) {
        cmykToBgr(in, width, out);
    } else if (bits == 16 || bits == 48) {
        const bool scRgb = bits == 48 && format.has(gphPlaneFormatFlag::ScRgb);
        for (size_t i = 0; i < width * bits / 16; ++i) {
            uint16_t sample;
            std::memcpy(&sample, in + 2 * i, sizeof sample);
            out[i] = scRgb ? scRgbToByte(sample) : uint8_t(sample >> 8);
        }
    } else {
        std::memcpy(out, in, (width * bits + 7) / 8);
    }
    // BMP stores blue first, so the first and third samples change places unless the format is
    // flagged as reversed.
    if (fileBits(bits) == 24 && !format.has(gphPlaneFormatFlag::Reversed)) {
        for (size_t x = 0; x < width; ++x) {
            std::swap(out[3 * x], out[3 * x + 2]);
        }
    }
}

}  // namespace

bool gphBmpFile::put(const Bytes& bytes, const char* message) {
    if (bytes.empty() || file_.writeAll(bytes.data(), bytes.size())) {
        return true;
    }
    cmnErrorLog::Record(cmnErrorCategory::Stream, cmnErrorCode::Io, kFunction, message, file_.error());
    return false;
}

bool gphBmpFile::open() {
    const uint32_t bits = fileBits(format_.bits());
    const Bytes palette = paletteFor(format_.bits());
    rowBytes_ = Format{{}, uint16_t(bits)}.rowBytes(uint32_t(size_.width));
    const uint64_t start = kFileHeaderSize + kInfoHeaderSize + palette.size();
    const uint64_t imageSize = rowBytes_ * uint64_t(size_.height);
    // The file size has to fit a 4-byte field, and this is checked before any file is touched.
    if (bits == 0 || start + imageSize > UINT32_MAX) {
        throw cmnException(kFunction, "No BMP file can hold the plane; bits: %u, sz: %u", format_.bits(), imageSize);
    }

    const Bytes fileHeader = fields({{'B', 1}, {'M', 1}, {start + imageSize, 4}, {0, 4}, {start, 4}});
    // The negative height marks the rows as stored from the top down, so append() can write them
    // in plane order.
    const Bytes infoHeader = fields({{kInfoHeaderSize, 4},
                                     {size_.width, 4},
                                     {-size_.height, 4},
                                     {1, 2},
                                     {bits, 2},
                                     {0, 4},
                                     {imageSize, 4},
                                     {kPixelsPerMetre, 4},
                                     {kPixelsPerMetre, 4},
                                     {palette.size() / 4, 4},
                                     {palette.size() / 4, 4}});
    // Anybody can guess the name, and may have put a link to another file there.
    palFileDelete(name_);
    if (!file_.open(name_, cmnStreamAccess::Read | cmnStreamAccess::Write, cmnFileDisposition::CreateNew)) {
        cmnErrorLog::Record(cmnErrorCategory::Stream, cmnErrorCode::CannotOpen, kFunction,
                            "Could not open file; err: %d", file_.error());
        return false;
    }
    // Removal is armed only once the file has been created here, because a failed open must not
    // delete a file that belongs to something else.
    fragment_.arm();
    return put(fileHeader, "Could not write fhdr; err: %d") && put(infoHeader, "Could not write bhdr; err: %d") &&
           put(palette, "Could not write palette; err: %d");
}

bool gphBmpFile::append(const gphPlane_t& plane, int32_t rowCount) {
    // One row serves for all of a uniform plane.
    gphPlane_t pixels = plane;
    if (plane.isOneValue()) {
        pixels.width = uint32_t(size_.width);
        pixels.height = 1;
    }
    pixels = pixels.withPixels(format_);
    const pixConstRows_t rows{pixels.data, plane.isOneValue() ? 0 : ptrdiff_t(pixels.stride)};
    // The rows of a narrow plane are written many at a time.
    constexpr size_t kWriteSize = 16 << 10;
    Bytes gathered;
    for (int32_t y = 0; y < rowCount && rowBytes_ != 0; ++y) {
        gathered.resize(gathered.size() + rowBytes_);
        encodeRow(rows.row(y), format_, size_t(size_.width), &gathered[gathered.size() - rowBytes_]);
        // Rows of 100 bytes are written after 164 of them, at 16400 bytes. The last row forces out
        // whatever is left.
        if (gathered.size() >= kWriteSize || y + 1 == rowCount) {
            if (!put(gathered, "Could not write raster; err: %d")) {
                return false;
            }
            gathered.clear();
        }
    }
    return true;
}

bool gphBmpFile::close() {
    const bool closed = file_.close();
    if (closed) {
        fragment_.dismiss();
    }
    return closed;
}

bool gphPlane_t::write(const Format& format, cmnStringView fileName, pixSize_t bitmapSize) const try {
    // A plane without storage counts as written, so it does not make gphBitmap::write() report a
    // failure.
    if (has(gphPlaneFlag::NoStorage)) {
        return true;
    }
    const pixSize_t written = isOneValue() ? bitmapSize : size();
    gphBmpFile file(fileName, format, written);
    return file.open() && file.append(*this, written.height) && file.close();
} catch (const std::exception& exception) {
    cmnErrorLog::RecordCaught(cmnErrorCategory::Stream, kFunction, exception);
    return false;
}

// A single plane takes the name as given. With colour and alpha, the alpha is written first, to a
// name ending in .alpha.bmp. Otherwise "page" gives page.0.bmp, page.1.bmp and so on, leaving out
// the numbers of planes without content. The first failure ends the call with false, and files
// already finished stay.
bool gphBitmap::write(cmnStringView baseName) const {
    const auto writePlane = [&](uint32_t index, cmnStringView name) {
        return planes_[index].write(format_.planes[index], name, {int32_t(width_), int32_t(height_)});
    };
    if (format_.planeCount == 1) {
        return writePlane(0, baseName);
    }
    if (format_.planeCount == 2 && format_.alphaPlane() == 1) {
        return writePlane(1, cmnString(baseName) + u".alpha.bmp") && writePlane(0, baseName);
    }
    for (uint32_t i = 0; i < format_.planeCount; ++i) {
        if (planes_[i].hasContent() && !writePlane(i, cmnFormatW(u"%ls.%d.bmp", baseName, i))) {
            return false;
        }
    }
    return true;
}
