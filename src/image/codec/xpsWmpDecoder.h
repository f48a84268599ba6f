#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

// jxrlib's decoder in plain types. The library's header defines macros and COM types that clash with the standard
// library's and the platform layer's, so only this class's source includes it.
//
// The container is checked against the bitstream before any pixel is decoded. The library itself is not safe against
// damaged pixel data.
class xpsWmpDecoder {
public:
    static constexpr int32_t kBandRows = 16;

    // Reads exactly `count` bytes, which lie within the file. It must not throw.
    using ReadAt = std::function<bool(uint64_t position, void* buffer, size_t count)>;

    struct Header_t {
        int32_t width, height;
        float dpiX, dpiY;
        std::array<uint8_t, 16> pixelFormat;
    };

    // Null when the container or the image's header cannot be read.
    static std::unique_ptr<xpsWmpDecoder> open(uint64_t fileSize, ReadAt readAt);
    ~xpsWmpDecoder();

    Header_t header() const;
    std::vector<uint8_t> profile();

    // Gets ready to decode, once. False when the file is cut short or contradicts itself, or when its pixels are not
    // of that size.
    bool select(uint32_t bitsPerPixel);
    // Known after select(): whether there is alpha, and about how much memory the library takes from the first row on.
    bool storesAlpha() const;
    uint64_t memory() const;
    // Band after band of kBandRows from the top.
    bool copyRows(int32_t top, int32_t count, uint8_t* pixels, uint32_t stride);

private:
    struct State;

    xpsWmpDecoder();

    std::unique_ptr<State> state_;
};
