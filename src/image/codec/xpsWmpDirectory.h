#pragma once

#include <array>
#include <optional>
#include <vector>

#include "common/stream/cmnStream.h"

// What printing needs of an HD Photo file's directory. Everything else in it is skipped unread, because jxrlib ends the
// process when it meets a text without its end, or a count that it does not expect.
struct xpsWmpDirectory_t {
    struct Block_t {
        uint32_t offset = 0, size = 0;
        bool liesWithin(uint64_t fileBytes) const { return offset <= fileBytes && size <= fileBytes - offset; }
    };

    uint32_t width = 0, height = 0;
    float dpiX = 0, dpiY = 0;
    std::array<uint8_t, 16> pixelFormat{};
    Block_t image, alpha, profile;

    // None when the file breaks off in its directory, or has none of an image.
    static std::optional<xpsWmpDirectory_t> Read(cmnStream& file);
    // Whether the pixels are all there.
    bool isComplete(uint64_t fileBytes) const;
    // Gives a file in memory a directory of just these entries, behind all that it has.
    void replaceIn(std::vector<uint8_t>& file) const;
};
