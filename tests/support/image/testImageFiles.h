// Image files, written without the codecs that they are meant to test:
//
//     const testOctets file = testPng{testRaster::rgb(2, 1, {0xFF0000, 0x0000FF})}.bytes();
#pragma once

#include <cstdint>
#include <string>
#include <vector>

using testOctets = std::vector<uint8_t>;

// Interleaved samples.
struct testRaster {
    int width = 0, height = 0;
    int channels = 1;
    int depth = 8;  // bits per sample, up to 32
    std::vector<uint32_t> samples;

    static testRaster noise(int width, int height, int channels, int depth);
    // 0xRRGGBB, row by row.
    static testRaster rgb(int width, int height, const std::vector<uint32_t>& pixels);

    uint32_t at(int x, int y, int channel = 0) const { return samples.at(size_t(y * width + x) * channels + channel); }
    uint32_t& at(int x, int y, int channel = 0) { return samples.at(size_t(y * width + x) * channels + channel); }
    // Every `stepX`th pixel from `left`, and likewise the rows.
    testRaster part(int left, int top, int right, int bottom, int stepX = 1, int stepY = 1) const;

    size_t rowBytes() const { return (size_t(width) * channels * depth + 7) / 8; }
    // Rows without padding, as the codecs deliver them unless `bigEndian`.
    testOctets bytes(bool bigEndian = false) const;
};

testOctets testBigEndian(std::initializer_list<uint32_t> words);
testOctets testDeflate(const testOctets& bytes);

struct testPng {
    struct Chunk {
        std::string type;
        testOctets data;
    };

    testRaster raster;          // grey, grey and alpha, RGB or RGBA by its channels; indices when there is a palette
    testOctets palette;         // red, green, blue
    std::vector<Chunk> chunks;  // before the pixels
    bool interlaced = false;

    // The CRCs are all 0.
    testOctets bytes() const;
};

// The file with another size in its header.
testOctets testPngClaiming(testOctets file, uint32_t width, uint32_t height);

struct testJpeg {
    testRaster raster;                                // grey, RGB or CMYK
    std::vector<std::pair<int, testOctets>> markers;  // APPn number and data
    int densityUnit = 0;
    int density = 1;
    bool ycck = false;
    int restartRows = 0;
    bool adobe = false;  // mark CMYK as inverted, without inverting it
    int densityY = 0;    // 0: as `density`
    bool progressive = false;

    testOctets bytes() const;
};

struct testTiff {
    testRaster raster;
    int photometric = 2;
    int compression = 1;
    int rowsPerStrip = 3;
    std::vector<uint16_t> extraSamples;
    std::vector<uint16_t> colorMap;  // all reds, then all greens, then all blues
    float resolution = 0;
    int resolutionUnit = 2;
    bool planar = false;
    bool bigEndian = false;
    testOctets profile;

    testOctets bytes() const;
};

// Lossless, as far as the pixel format allows.
struct testWmp {
    enum class Alpha { None = 0, Planar = 2, Interleaved = 3 };

    testRaster raster;
    uint8_t pixelFormat = 0x0D;  // the last byte of its GUID
    Alpha alpha = Alpha::None;
    testOctets profile;

    testOctets bytes() const;
};
