// The TrueType fonts that are installed on the machine: those at or below the host's font folders (palHost_t).
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// Of a collection, only the first face is known.
struct palFontFace_t {
    std::u16string path;
    std::vector<std::u16string> familyNames;  // one for each language
    uint16_t weight = 400;
    bool italic = false;
};

// Reads the folders when it is first asked, and remembers what it found.
class palFontCatalog {
public:
    // The faces of a family, whose name may be in any case; the plainest first. They live as long as the catalog.
    std::vector<const palFontFace_t*> faces(std::u16string_view family);

private:
    std::optional<std::vector<palFontFace_t>> faces_;
};

// What stands before a font that has been prepared for embedding in a document. The font is the last `fontDataSize`
// of `eotSize` bytes, which include this header.
struct palEmbeddedFontHeader_t {
    static constexpr uint32_t kXorEncrypted = 0x10000000;
    static constexpr uint8_t kXorKey = 0x50;

    uint32_t eotSize, fontDataSize, version, flags;
};
static_assert(sizeof(palEmbeddedFontHeader_t) == 16);

// The header and the face's whole file; empty when that cannot be read.
std::vector<uint8_t> palFontEmbed(const palFontFace_t& face);

// The font in such data; empty when the header's sizes do not fit it.
std::vector<uint8_t> palFontUnwrap(std::vector<uint8_t> embedded);
