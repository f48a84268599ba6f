/*
 * Turns a testRaster into the bytes of a PNG, JPEG or TIFF file held in memory. testRaster::bytes
 * packs the samples into rows for all three writers. The PNG is put together by hand around a zlib
 * stream, while libjpeg and libtiff write the other two, and their settings have to be made before
 * the first row goes in.
 */
#include "support/image/testImageFiles.h"

#include <tiffio.h>
#include <zlib.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <random>

// After <cstdio>, which it needs.
#include <jpeglib.h>

namespace {

void append(testOctets& to, const testOctets& bytes) { to.insert(to.end(), bytes.begin(), bytes.end()); }

// The length counts the data alone, without the type or the four bytes of CRC.
void appendChunk(testOctets& file, const std::string& type, const testOctets& data) {
    append(file, testBigEndian({uint32_t(data.size())}));
    file.insert(file.end(), type.begin(), type.end());
    append(file, data);
    append(file, testBigEndian({0}));
}

// Puts filter type 0 before each row, with samples of 16 bits in PNG's big-endian order. An
// interlace pass without columns or rows has no bytes, so it adds no filter bytes either.
void appendUnfiltered(testOctets& to, const testRaster& raster) {
    const testOctets rows = raster.bytes(true);
    for (auto row = rows.begin(); row != rows.end(); row += ptrdiff_t(raster.rowBytes())) {
        to.push_back(0);
        to.insert(to.end(), row, row + ptrdiff_t(raster.rowBytes()));
    }
}

}  // namespace

// Repeatable, as the seed comes from width and depth alone: rasters that differ only in height or
// channels begin with the same samples. The shift keeps the top bits, so a depth of 8 gives 0 to
// 255.
testRaster testRaster::noise(int width, int height, int channels, int depth) {
    std::mt19937 random(uint32_t(width * 31 + depth));
    testRaster raster{width, height, channels, depth, std::vector<uint32_t>(size_t(width) * height * channels)};
    for (uint32_t& sample : raster.samples) {
        sample = uint32_t(random() >> (32 - depth));
    }
    return raster;
}

testRaster testRaster::rgb(int width, int height, const std::vector<uint32_t>& pixels) {
    testRaster raster{width, height, 3, 8, {}};
    for (const uint32_t pixel : pixels) {
        raster.samples.insert(raster.samples.end(), {pixel >> 16 & 255, pixel >> 8 & 255, pixel & 255});
    }
    return raster;
}

testRaster testRaster::part(int left, int top, int right, int bottom, int stepX, int stepY) const {
    // Rounds up to match the loops below: 5 columns from 0 in steps of 2 are columns 0, 2 and 4,
    // and (5 + 1) / 2 = 3.
    testRaster result{(right - left + stepX - 1) / stepX, (bottom - top + stepY - 1) / stepY, channels, depth, {}};
    for (int y = top; y < bottom; y += stepY) {
        for (int x = left; x < right; x += stepX) {
            for (int c = 0; c < channels; ++c) {
                result.samples.push_back(at(x, y, c));
            }
        }
    }
    return result;
}

testOctets testRaster::bytes(bool bigEndian) const {
    testOctets rows(rowBytes() * height);
    const size_t perRow = size_t(width) * channels;
    for (size_t i = 0; i < samples.size(); ++i) {
        // Counted in bits from the start of the buffer. Each row begins on a whole byte, however
        // few bits the last one used.
        const size_t start = i / perRow * rowBytes() * 8 + i % perRow * depth;
        for (int bit = 0; bit < depth; ++bit) {
            // Samples that aren't whole bytes go highest bit first in either order. For the
            // others, `bit ^ 7` keeps the bits of a byte in place but puts the low byte first:
            // 0x1234 becomes 34 12, or 12 34 when big-endian.
            const size_t at = start + size_t(bigEndian || depth % 8 ? depth - 1 - bit : bit ^ 7);
            rows[at / 8] |= uint8_t((samples[i] >> bit & 1) << (7 - at % 8));
        }
    }
    return rows;
}

testOctets testBigEndian(std::initializer_list<uint32_t> words) {
    return testRaster{int(words.size()), 1, 1, 32, words}.bytes(true);
}

testOctets testDeflate(const testOctets& bytes) {
    // The bound covers the worst case. compress then sets `size` to the length it used, and the
    // buffer is cut to that.
    uLongf size = compressBound(bytes.size());
    testOctets compressed(size);
    compress(compressed.data(), &size, bytes.data(), bytes.size());
    compressed.resize(size);
    return compressed;
}

testOctets testPng::bytes() const {
    // Indexed by the number of channels, from 1 to 4, so the first entry only fills the place of
    // 0.
    constexpr uint8_t kColorTypes[] = {0, 0, 4, 2, 6};
    // Left, top and the two steps of the seven Adam7 passes, in the order in which their rows must
    // follow each other in the stream.
    constexpr int kPasses[7][4] = {{0, 0, 8, 8}, {4, 0, 8, 8}, {0, 4, 4, 8}, {2, 0, 4, 4},
                                   {0, 2, 2, 4}, {1, 0, 2, 2}, {0, 1, 1, 2}};
    testOctets file{0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
    testOctets header = testBigEndian({uint32_t(raster.width), uint32_t(raster.height)});
    append(header,
           {uint8_t(raster.depth), palette.empty() ? kColorTypes[raster.channels] : uint8_t(3), 0, 0, interlaced});
    appendChunk(file, "IHDR", header);
    if (!palette.empty()) {
        appendChunk(file, "PLTE", palette);
    }
    for (const Chunk& chunk : chunks) {
        appendChunk(file, chunk.type, chunk.data);
    }
    testOctets rows;
    if (interlaced) {
        for (const auto& [left, top, stepX, stepY] : kPasses) {
            appendUnfiltered(rows, raster.part(left, top, raster.width, raster.height, stepX, stepY));
        }
    } else {
        appendUnfiltered(rows, raster);
    }
    appendChunk(file, "IDAT", testDeflate(rows));
    appendChunk(file, "IEND", {});
    return file;
}

testOctets testJpeg::bytes() const {
    jpeg_error_mgr errors{};
    jpeg_compress_struct jpeg{};
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    unsigned char* memory = nullptr;
    unsigned long size = 0;
    // With a null pointer libjpeg allocates the buffer itself. `memory` and `size` are final only
    // after jpeg_finish_compress, and the buffer has to be freed here.
    jpeg_mem_dest(&jpeg, &memory, &size);
    jpeg.image_width = JDIMENSION(raster.width);
    jpeg.image_height = JDIMENSION(raster.height);
    jpeg.input_components = raster.channels;
    jpeg.in_color_space = raster.channels == 1 ? JCS_GRAYSCALE : raster.channels == 3 ? JCS_RGB : JCS_CMYK;
    // Needs the input colour space set above, and resets quality, density and markers, so all
    // other settings come after it.
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, 90, TRUE);
    if (ycck) {
        jpeg_set_colorspace(&jpeg, JCS_YCCK);
    }
    // Follows the colour space calls because they set this flag themselves, and would turn it on
    // for plain CMYK too.
    jpeg.write_Adobe_marker = adobe || ycck;
    jpeg.density_unit = UINT8(densityUnit);
    jpeg.X_density = UINT16(density);
    jpeg.Y_density = UINT16(densityY ? densityY : density);
    if (progressive) {
        jpeg_simple_progression(&jpeg);
    }
    jpeg.restart_in_rows = restartRows;
    jpeg_start_compress(&jpeg, TRUE);
    // libjpeg takes extra markers only between jpeg_start_compress and the first scanline.
    for (const auto& [number, data] : markers) {
        jpeg_write_marker(&jpeg, JPEG_APP0 + number, data.data(), unsigned(data.size()));
    }
    testOctets rows = raster.bytes();
    for (JSAMPROW row = rows.data(); jpeg.next_scanline < jpeg.image_height; row += raster.rowBytes()) {
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    testOctets file(memory, memory + size);
    std::free(memory);
    return file;
}

testOctets testTiff::bytes() const {
    struct File {
        testOctets bytes;
        size_t position = 0;
    } file;
    TIFF* tiff = TIFFClientOpen(
        "test", bigEndian ? "wb" : "wl", &file, [](thandle_t, void*, tmsize_t) -> tmsize_t { return 0; },
        [](thandle_t handle, void* data, tmsize_t count) {
            auto& [bytes, position] = *static_cast<File*>(handle);
            // Grows the file only when a write passes its end. libtiff also seeks back to fill in
            // offsets, and those writes must leave the rest as it is.
            bytes.resize(std::max(bytes.size(), position + size_t(count)));
            std::copy_n(static_cast<uint8_t*>(data), count, bytes.data() + position);
            position += size_t(count);
            return count;
        },
        [](thandle_t handle, toff_t offset, int whence) -> toff_t {
            auto& [bytes, position] = *static_cast<File*>(handle);
            return position = offset + (whence == SEEK_END ? bytes.size() : whence == SEEK_CUR ? position : 0);
        },
        [](thandle_t) { return 0; },
        [](thandle_t handle) -> toff_t { return static_cast<File*>(handle)->bytes.size(); }, nullptr, nullptr);
    const std::pair<uint32_t, int> fields[] = {
        {TIFFTAG_IMAGEWIDTH, raster.width},       {TIFFTAG_IMAGELENGTH, raster.height},
        {TIFFTAG_BITSPERSAMPLE, raster.depth},    {TIFFTAG_SAMPLESPERPIXEL, raster.channels},
        {TIFFTAG_PHOTOMETRIC, photometric},       {TIFFTAG_COMPRESSION, compression},
        {TIFFTAG_ROWSPERSTRIP, rowsPerStrip},     {TIFFTAG_PLANARCONFIG, planar ? 2 : 1},
        {TIFFTAG_RESOLUTIONUNIT, resolutionUnit},
    };
    // Comes before the colour map and the extra samples, because libtiff checks those against the
    // bits and samples per pixel.
    for (const auto& [tag, value] : fields) {
        TIFFSetField(tiff, tag, value);
    }
    TIFFSetField(tiff, TIFFTAG_XRESOLUTION, double(resolution));
    TIFFSetField(tiff, TIFFTAG_YRESOLUTION, double(resolution));
    if (!extraSamples.empty()) {
        TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, int(extraSamples.size()), extraSamples.data());
    }
    // Each third needs an entry for every value of a sample, 256 at a depth of 8, as libtiff takes
    // the count from the depth and not from here.
    if (const size_t count = colorMap.size() / 3) {
        TIFFSetField(tiff, TIFFTAG_COLORMAP, &colorMap[0], &colorMap[count], &colorMap[2 * count]);
    }
    if (!profile.empty()) {
        TIFFSetField(tiff, TIFFTAG_ICCPROFILE, uint32_t(profile.size()), profile.data());
    }
    for (int plane = 0; plane < (planar ? raster.channels : 1); ++plane) {
        // Made anew for each plane, since TIFFWriteScanline swaps bytes within the caller's buffer
        // when the file's byte order differs from the machine's.
        testOctets rows = raster.bytes();
        for (int y = 0; y < raster.height; ++y) {
            TIFFWriteScanline(tiff, &rows[size_t(y) * raster.rowBytes()], uint32_t(y), uint16_t(plane));
        }
    }
    // Closing writes out what is still pending, including the directory, so the bytes are complete
    // only afterwards.
    TIFFClose(tiff);
    return file.bytes;
}

testOctets testPngClaiming(testOctets file, uint32_t width, uint32_t height) {
    // The width follows 8 bytes of signature, 4 of chunk length and 4 of chunk type. The file must
    // reach at least to byte 24, and its pixel data stays as it was.
    constexpr size_t kSizeAt = 16;
    std::ranges::copy(testBigEndian({width, height}), file.begin() + kSizeAt);
    return file;
}
