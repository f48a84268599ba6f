/*
 * Lists installed fonts and wraps or unwraps a font for embedding. The catalog's first lookup
 * walks the host's folders recursively; each regular file is mapped, and FontFile reads its
 * big-endian tables in place. A file that cannot be mapped or is not TrueType is skipped, so one
 * bad file does not end the walk. FontFile is a mere view, so whatever outlives the mapping is
 * copied into the palFontFace_t.
 */
#include "platform/palFonts.h"

#include <cstring>
#include <filesystem>
#include <tuple>
#include <utility>

#include "platform/palFile.h"
#include "platform/palHost.h"
#include "platform/palText.h"

namespace {

constexpr uint32_t kEotVersion = 0x00010000;
constexpr uint32_t kFamilyNameId = 1;
constexpr uint32_t kPlatformUnicode = 0, kPlatformWindows = 3;
constexpr uint32_t kMacStyleBold = 0x1, kMacStyleItalic = 0x2;

// Just enough of the font format to list a face. Whatever lies beyond the end of the file reads as zero.
class FontFile {
public:
    // A collection holds the offset of its first face at byte 12; a single font's directory starts
    // at 0. This initialiser reads through bytes_, which must therefore stay declared before
    // directory_.
    explicit FontFile(std::span<const uint8_t> bytes) : bytes_(bytes), directory_(hasTag(0, "ttcf") ? u32(12) : 0) {}

    // Offsets are 64 bits wide, so sums of the file's 32-bit offsets cannot wrap round and pass
    // the bounds check.
    uint32_t u16(uint64_t offset) const {
        return offset + 2 <= bytes_.size() ? bytes_[offset] << 8 | bytes_[offset + 1] : 0;
    }
    uint32_t u32(uint64_t offset) const { return u16(offset) << 16 | u16(offset + 2); }

    // Requiring "glyf" keeps out fonts without TrueType outlines.
    bool isTrueType() const { return (u32(directory_) == 0x00010000 || hasTag(directory_, "true")) && table("glyf"); }

    // Where a table starts; 0 when there is none.
    uint64_t table(const char* tag) const {
        // Records of 16 bytes follow a 12-byte header, each with its tag first and the table's
        // offset at byte 8. The count has 16 bits, so a damaged file costs at most 65535 rounds.
        for (uint64_t i = 0; i < u16(directory_ + 4); ++i) {
            if (const uint64_t record = directory_ + 12 + 16 * i; hasTag(record, tag)) {
                return u32(record + 8);
            }
        }
        return 0;
    }

    std::vector<std::u16string> names(uint32_t nameId) const {
        std::vector<std::u16string> found;
        const uint64_t start = table("name");
        for (uint64_t i = 0; start && i < u16(start + 2); ++i) {
            const uint64_t record = start + 6 + 12 * i;
            // Both accepted platforms store UTF-16, which the loop below relies on; other
            // platforms' names may be in 8-bit encodings.
            if (u16(record + 6) == nameId && (u16(record) == kPlatformUnicode || u16(record) == kPlatformWindows)) {
                // The record's own offset counts from the string storage, whose place the table's
                // header gives. Lengths are in bytes: 10 yields 5 units.
                uint64_t offset = start + u16(start + 4) + u16(record + 10);
                for (char16_t& unit : found.emplace_back(u16(record + 8) / 2, u'\0')) {
                    unit = char16_t(u16(std::exchange(offset, offset + 2)));
                }
            }
        }
        return found;
    }

private:
    bool hasTag(uint64_t offset, const char* tag) const {
        return offset + 4 <= bytes_.size() && std::memcmp(&bytes_[offset], tag, 4) == 0;
    }

    std::span<const uint8_t> bytes_;
    uint64_t directory_;
};

std::optional<palFontFace_t> describe(const std::string& path) {
    palFileMap_t map;
    if (palFileOpenMapped(path, kPalOpenRead, 0, map) != kPalOk) {
        return std::nullopt;
    }
    const FontFile font(map.bytes());
    if (!font.isTrueType()) {
        return std::nullopt;
    }
    const uint32_t style = font.u16(font.table("head") + 44);
    const uint64_t os2 = font.table("OS/2");
    // Without an "OS/2" table the bold bit of "head" has to decide between 700 and 400.
    const uint32_t weight = os2 ? font.u16(os2 + 4) : style & kMacStyleBold ? 700 : 400;
    return palFontFace_t{palToUtf16(path), font.names(kFamilyNameId), uint16_t(weight), (style & kMacStyleItalic) != 0};
}

// Not with the standard directory iterators: libstdc++'s end the process when memory runs out.
void addFaces(const std::string& folder, std::vector<palFontFace_t>& faces) {
    namespace fs = std::filesystem;
    for (const std::string& name : palFolderList(folder)) {
        const std::string path = folder + '/' + name;
        std::error_code ignored;
        // The link itself is examined here, so linked folders are not entered and a link to a
        // parent cannot cause endless recursion. The test below follows links, so linked font
        // files are still listed.
        if (fs::is_directory(fs::symlink_status(path, ignored))) {
            addFaces(path, faces);
        } else if (auto face = fs::is_regular_file(path, ignored) ? describe(path) : std::nullopt) {
            faces.push_back(std::move(*face));
        }
    }
}

std::vector<palFontFace_t> installedFaces() {
    std::vector<palFontFace_t> faces;
    for (const std::string& folder : palHostGet().fontFolders) {
        addFaces(folder, faces);
    }
    // Upright comes before italic, then the weight nearest 400: 500 (distance 100) precedes 700
    // (distance 300). The path settles ties such as 300 and 500, which keeps the order independent
    // of the walk.
    std::ranges::sort(faces, {}, [](const palFontFace_t& face) {
        return std::tuple(face.italic, std::abs(face.weight - 400), std::u16string_view(face.path));
    });
    return faces;
}

}  // namespace

std::vector<const palFontFace_t*> palFontCatalog::faces(std::u16string_view family) {
    // An empty list counts as read, so a machine without fonts is not searched again. The vector
    // is not changed afterwards, which keeps the returned pointers valid.
    if (!faces_) {
        faces_ = installedFaces();
    }
    std::vector<const palFontFace_t*> members;
    for (const palFontFace_t& face : *faces_) {
        if (std::ranges::any_of(face.familyNames, [&](const auto& name) { return palEqualsNoCase(name, family); })) {
            members.push_back(&face);
        }
    }
    return members;
}

std::vector<uint8_t> palFontEmbed(const palFontFace_t& face) {
    constexpr size_t kHeaderSize = sizeof(palEmbeddedFontHeader_t);
    palFileMap_t map;
    // The limit keeps header plus file within the 32-bit eotSize: a file of 1000 bytes gives 1016.
    if (palFileOpenMapped(palToUtf8(face.path), kPalOpenRead, 0, map) != kPalOk ||
        map.bytes().size() > UINT32_MAX - kHeaderSize) {
        return {};
    }
    const auto size = uint32_t(map.bytes().size());
    const palEmbeddedFontHeader_t header{uint32_t(kHeaderSize + size), size, kEotVersion, 0};
    std::vector<uint8_t> embedded(header.eotSize);
    std::memcpy(embedded.data(), &header, kHeaderSize);
    std::ranges::copy(map.bytes(), embedded.begin() + kHeaderSize);
    return embedded;
}

std::vector<uint8_t> palFontUnwrap(std::vector<uint8_t> embedded) {
    palEmbeddedFontHeader_t header;
    if (embedded.size() < sizeof header) {
        return {};
    }
    std::memcpy(&header, embedded.data(), sizeof header);
    // Together these give fontDataSize <= eotSize <= size, without which the iterator arithmetic
    // below would leave the vector.
    if (header.fontDataSize > header.eotSize || header.eotSize > embedded.size()) {
        return {};
    }
    // Drops what follows the embedded data, then all that precedes the font. With 1100 bytes,
    // eotSize 1016 and fontDataSize 1000, the vector shrinks to 1016 and loses its first 16.
    embedded.resize(header.eotSize);
    embedded.erase(embedded.begin(), embedded.end() - header.fontDataSize);
    if (header.flags & header.kXorEncrypted) {
        for (uint8_t& byte : embedded) {
            byte ^= header.kXorKey;
        }
    }
    return embedded;
}
