// What a PNG file says without its pixels being decoded.
#include "image/codec/xpsImagePng.h"

#define ZLIB_CONST
#include <zlib.h>

#include "common/cmnByteView.h"
#include "common/cmnOwnership.h"

namespace {

constexpr const char* kFunction = "xpsImagePng::queryInfo";
constexpr size_t kMaxProfileBytes = 64 << 20;
constexpr uint32_t kMaxPaletteEntries = 256;

enum ColorType : uint8_t { kGray = 0, kRgb = 2, kPalette = 3, kGrayAlpha = 4, kRgbAlpha = 6 };

// The first of each of the chunks that matter, found in one walk. A chunk of length 0 counts as absent.
class Chunks {
public:
    // `offset` is that of the data, behind the length and type fields. 0 means not found, which no
    // real chunk can have since the signature comes first.
    struct Chunk {
        uint32_t type;
        uint64_t offset = 0;
        uint32_t length = 0;
    };

    // Reads only the length and type at the head of each chunk and skips the data, which read()
    // fetches later if it is wanted. The walk ends at IEND, at the end of the stream or at a
    // failed read, and keeps what it found until then.
    explicit Chunks(cmnStream& stream) : stream_(stream) {
        constexpr uint64_t kSignatureBytes = 8, kCrcBytes = 4;
        if (!stream.sizeGet(size_) || !stream.seekTo(kSignatureBytes)) {
            cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Io, "xpsImagePng::jumpToChunk",
                                "Failed to seek to beginning");
            return;
        }
        uint8_t bytes[8];
        const cmnByteView head(bytes, sizeof bytes);
        uint64_t offset = kSignatureBytes;
        while (offset + sizeof bytes <= size_ && stream.seekTo(offset) && stream.readExact(bytes, sizeof bytes) &&
               head.u32(4) != cmnTag("IEND")) {
            offset += sizeof bytes;
            for (Chunk* chunk : {&header, &palette, &transparency, &resolution, &profile}) {
                // A first chunk of length 0 also sets the offset, so a later one of the same type
                // is not taken.
                if (chunk->type == head.u32(4) && chunk->offset == 0) {
                    *chunk = {chunk->type, offset, head.u32(0)};
                }
            }
            // IHDR has its data at 16 and a length of 13, so the next chunk starts at 16 + 13 + 4
            // = 33. The sum is 64-bit, so a length near 4 GiB cannot wrap back into the file.
            offset += head.u32(0) + kCrcBytes;
        }
    }

    // The first `count` bytes at the chunk; empty when the stream does not have them.
    std::vector<uint8_t> read(const Chunk& chunk, uint32_t count) const {
        // A count that would pass the end of the stream gives an empty vector, not a shorter one,
        // so callers need only test for empty.
        std::vector<uint8_t> bytes(chunk.offset + count <= size_ ? count : 0);
        if (!stream_.seekTo(chunk.offset) || !stream_.readExact(bytes.data(), bytes.size())) {
            bytes.clear();
        }
        return bytes;
    }
    cmnStreamError error() const { return stream_.error(); }

    Chunk header{cmnTag("IHDR")};
    Chunk palette{cmnTag("PLTE")};
    Chunk transparency{cmnTag("tRNS")};
    Chunk resolution{cmnTag("pHYs")};
    Chunk profile{cmnTag("iCCP")};

private:
    cmnStream& stream_;
    uint64_t size_ = 0;
};

xpsImageFormat_t formatOf(uint8_t colorType, uint32_t depth, const xpsImage& part) {
    const xpsImageFormatFlag gray = depth == 1 ? XPS_IMGFMT_BILEVEL : XPS_IMGFMT_GRAY;
    const auto layout = [=](xpsImageFormatFlags flags, uint32_t channels) {
        return xpsImageFormat_t{flags, channels, channels * depth, depth};
    };
    // A palette image has one channel, the index, though its flags say RGB: at depth 4 it takes 4
    // bits a pixel. RGB with alpha at depth 16 takes 4 * 16 = 64.
    switch (colorType) {
        case kGray: return layout(gray, 1);
        case kRgb: return layout(XPS_IMGFMT_RGB, 3);
        case kPalette: return layout(XPS_IMGFMT_RGB | XPS_IMGFMT_INDEXED, 1);
        case kGrayAlpha: return layout(gray | XPS_IMGFMT_ALPHA, 2);
        case kRgbAlpha: return layout(XPS_IMGFMT_RGB | XPS_IMGFMT_ALPHA, 4);
        default:
            xpsImageThrow(cmnErrorCode::Invalid, kFunction, "%ls: Unknown PNG color type: %i.", part.name(), colorType);
    }
}

xpsImageInfo_t readHeader(const Chunks& chunks, const xpsImage& part) {
    if (chunks.header.length == 0) {
        xpsImageThrow(cmnErrorCode::Invalid, kFunction, "%ls: Invalid PNG - missing IHDR chunk", part.name());
    }
    const std::vector<uint8_t> bytes = chunks.read(chunks.header, 13);
    if (bytes.empty()) {
        xpsImageThrow(cmnErrorCode::Io, kFunction, "%ls: Failed to read pixel dims, type and depth from IHDR",
                      part.name());
    }
    const cmnByteView header(bytes);
    xpsImageInfo_t info;
    info.size = {header.i32(0), header.i32(4)};
    info.format = formatOf(header.u8(9), header.u8(8), part);
    info.format.flags.set(XPS_IMGFMT_INTERLACED, header.u8(12) == 1);
    return info;
}

// Makes the format keyed, and answers the key or the palette's alpha values.
std::vector<uint8_t> readTransparency(const Chunks& chunks, xpsImageFormat_t& format, const xpsImage& part) {
    // Tested before the flag is set below: a format with an alpha channel of its own takes nothing
    // from tRNS.
    if (chunks.transparency.length == 0 || format.has(XPS_IMGFMT_ALPHA)) {
        return {};
    }
    std::vector<uint8_t> bytes =
        chunks.read(chunks.transparency, std::min(chunks.transparency.length, kMaxPaletteEntries));
    const bool indexed = format.has(XPS_IMGFMT_INDEXED);
    if (indexed && bytes.empty()) {
        xpsImageThrow(cmnErrorCode::Io, kFunction, "%ls: Failed to load PNG palette from stream; err: %d", part.name(),
                      chunks.error());
    }
    format.flags |= XPS_IMGFMT_ALPHA | XPS_IMGFMT_KEYED;
    // A grey or RGB pixel either equals the key or does not, so these are binary. A palette is so
    // only when each alpha is 0 or 255: {0, 255} is, {0, 128} is not.
    format.flags.set(XPS_IMGFMT_KEYED_BINARY,
                     !indexed || std::ranges::all_of(bytes, [](uint8_t alpha) { return alpha == 0 || alpha == 255; }));
    return bytes;
}

void readResolution(const Chunks& chunks, xpsImageInfo_t& info, const xpsImage& part) {
    constexpr uint8_t kUnitMetre = 1;
    constexpr float kMetresPerInch = 0.0254f;
    if (chunks.resolution.length == 0) {
        return;
    }
    const std::vector<uint8_t> bytes = chunks.read(chunks.resolution, 9);
    if (bytes.empty()) {
        xpsImageThrow(cmnErrorCode::Io, kFunction, "%ls: Failed to read pHYs chunk data; err: %d", part.name(),
                      chunks.error());
    }
    const cmnByteView chunk(bytes);
    // 2835 pixels per metre are 2835 * 0.0254 = 72 dpi. With an unknown unit the two numbers give
    // only the pixel's shape, so the resolution is left as it was.
    if (chunk.u8(8) == kUnitMetre) {
        info.setResolution(float(chunk.u32(0)) * kMetresPerInch, float(chunk.u32(4)) * kMetresPerInch);
    }
}

// Stops at the size that the profile's own header gives. Data that ends early gives what there is.
bool inflateProfile(cmnByteView compressed, std::vector<uint8_t>& profile) {
    constexpr size_t kBlockBytes = 8192;
    z_stream inflater{};
    if (inflateInit(&inflater) != Z_OK) {
        return false;
    }
    const cmnScopeExit end([&] { inflateEnd(&inflater); });
    inflater.next_in = compressed.data();
    inflater.avail_in = uInt(compressed.size());
    // Z_OK asks for another round with 8192 more bytes of room. Z_STREAM_END ends the loop, and so
    // does Z_BUF_ERROR, which zlib gives when it can get no further, as when the input has run
    // out.
    for (int status = Z_OK; status == Z_OK;) {
        const size_t held = profile.size();
        profile.resize(held + kBlockBytes);
        inflater.next_out = profile.data() + held;
        inflater.avail_out = kBlockBytes;
        status = inflate(&inflater, Z_SYNC_FLUSH);
        profile.resize(profile.size() - inflater.avail_out);
        if ((status != Z_OK && status != Z_STREAM_END && status != Z_BUF_ERROR) || profile.size() > kMaxProfileBytes) {
            return false;
        }
        // An ICC profile starts with its size. If that says 3144 and the first round gave 8192
        // bytes, the rest is cut off and the loop ends.
        if (profile.size() >= 4 && profile.size() >= cmnByteView(profile).u32(0)) {
            profile.resize(cmnByteView(profile).u32(0));
            break;
        }
    }
    profile.shrink_to_fit();
    return true;
}

// The chunk is a name with its terminator, the compression method, and the compressed profile.
bool loadProfile(const Chunks& chunks, std::vector<uint8_t>& profile) {
    if (chunks.profile.length == 0) {
        return true;
    }
    const std::vector<uint8_t> bytes =
        chunks.read(chunks.profile, std::min<uint32_t>(chunks.profile.length, kMaxProfileBytes));
    // With the name "icc" the terminator is at 3 and the method at 4, so the data starts at 3 + 2
    // = 5. Without a terminator the sum lies past the end and the test below fails, as it does
    // after an empty read.
    const size_t dataAt = size_t(std::ranges::find(bytes, 0) - bytes.begin()) + 2;
    return dataAt < bytes.size() && inflateProfile(cmnByteView(bytes).from(dataAt), profile);
}

}  // namespace

// The header goes first, since the format it gives decides how tRNS is read and whether a palette
// is needed. transparency_ is replaced on each call that gets that far, with nothing when there is
// no key.
xpsImageInfo_t xpsImagePng::queryInfo(xpsImage& part) {
    const cmnStreamRef stream = openStream(part, kFunction);
    const Chunks chunks(*stream);
    xpsImageInfo_t info = readHeader(chunks, part);
    transparency_ = readTransparency(chunks, info.format, part);
    if (info.format.has(XPS_IMGFMT_INDEXED)) {
        if (chunks.palette.length == 0) {
            xpsImageThrow(cmnErrorCode::Invalid, kFunction, "%ls: Invalid PNG: Paletted with no PLTE chunk",
                          part.name());
        }
        info.format.paletteCount = chunks.palette.length / 3;
    }
    readResolution(chunks, info, part);
    if (!loadProfile(chunks, info.profile)) {
        xpsImageThrow(cmnErrorCode::Failure, kFunction, "%ls: Failed to inflate profile for image", part.name());
    }
    return info;
}

bool xpsImagePng::isIndexed(xpsImage& part) {
    return ensureInfo(part) && (info().format.has(XPS_IMGFMT_INDEXED) ||
                                (info().format.has(XPS_IMGFMT_GRAY) && info().format.bitsPerChannel < 8));
}
