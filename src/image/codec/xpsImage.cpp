/*
 * Puts the common image-part interface over one codec core per file format. The constructor picks
 * the core from the part type, and for a part that comes with its own stream wraps it in Local, so
 * that the data is read from there. From then on the object holds little itself: header questions
 * go through info() to the core's cached header, and pixel, palette and encoding calls are handed
 * to the core along with this part. The budget is shared by pointer and limits what cores may
 * claim, with sourceSize() as the measure it grows by. TypeDetect needs no image and can be used
 * to find the type that the constructors ask for.
 */
#include "image/codec/xpsImage.h"

#include "config/cfgBase.h"
#include "image/codec/xpsImageBudget.h"
#include "image/codec/xpsImageJpeg.h"
#include "image/codec/xpsImagePng.h"
#include "image/codec/xpsImageTiff.h"
#include "image/codec/xpsImageWmp.h"
#include "package/opc/opcPackage.h"

using namespace std::string_view_literals;

namespace {

// Makes the bare core fit the same template parameter as Local, so that makeCore needs only one
// switch for both constructors.
template <class Core>
using Archived = Core;

// The same core over a caller's stream.
template <class Core>
class Local final : public Core, public opcPartManagedCoreLocal {
public:
    explicit Local(cmnStreamRef stream) : opcPartManagedCoreLocal(std::move(stream)) {}

    // Closes the decoder first, as xpsImageCore::discard does, because a decoder kept open also
    // keeps its stream. It then goes on to the stream-backed base instead of the plain
    // opcPartManagedCore.
    bool discard(opcPartManaged& part) override {
        Core::closeDecoder();
        return opcPartManagedCoreLocal::discard(part);
    }
};

// Either returns a core or throws with `refusal`, which must have a place for the type, so the
// constructors never pass on a null core.
template <template <class> class Form, class... Args>
std::unique_ptr<opcPartManagedCore> makeCore(opcPartType_t type, std::string_view refusal, Args... args) {
    switch (type) {
        case opcPartType_t::Jpeg: return std::make_unique<Form<xpsImageJpeg>>(args...);
        case opcPartType_t::Png: return std::make_unique<Form<xpsImagePng>>(args...);
        case opcPartType_t::Tiff: return std::make_unique<Form<xpsImageTiff>>(args...);
        case opcPartType_t::HdPhoto: return std::make_unique<Form<xpsImageWmp>>(args...);
        default: xpsImageThrow(cmnErrorCode::Invalid, "xpsImage::xpsImage", refusal, type);
    }
}

// '?' stands for any byte.
constexpr struct {
    // The sv suffix keeps the zero bytes inside a pattern: "II*\0"sv is four bytes long, where a
    // plain C string would end after three.
    std::string_view pattern;
    opcPartType_t type;
} kSignatures[] = {
    {"\xFF\xD8\xFF\xE0??JFIF\0?"sv, opcPartType_t::Jpeg},
    {"\xFF\xD8\xFF\xE1??Exif\0?"sv, opcPartType_t::Jpeg},
    {"\x89PNG\r\n\x1A\n"sv, opcPartType_t::Png},
    {"II*\0"sv, opcPartType_t::Tiff},
    {"MM\0*"sv, opcPartType_t::Tiff},
    {"II\xBC?"sv, opcPartType_t::HdPhoto},
};

// Shared by the header getters. `get` may be a member pointer or a function of the header; without
// a header, `out` keeps its old value.
template <class T, class Get>
bool answer(const xpsImageInfo_t* info, T& out, Get get) {
    if (info) {
        out = std::invoke(get, *info);
    }
    return info != nullptr;
}

// Keeps budget_ from ever being null, which xpsImageClaim::set relies on when it dereferences it.
std::shared_ptr<xpsImageBudget> orOwn(std::shared_ptr<xpsImageBudget> budget) {
    return budget ? std::move(budget) : std::make_shared<xpsImageBudget>();
}

}  // namespace

xpsImage::xpsImage(cmnStringView name, opcPartType_t type, opcPackage& package, std::shared_ptr<xpsImageBudget> budget)
    : opcPartManagedShell(name, type, package, makeCore<Archived>(type, "Invalid image type; type: %d")),
      budget_(orOwn(std::move(budget))) {
    setFlag(opcPartFlags::Compress, package.settings().archiveCompressImages());
}

// The stream is copied into the core, not moved, because the body still has to ask it for its
// size.
xpsImage::xpsImage(cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package,
                   std::shared_ptr<xpsImageBudget> budget)
    : opcPartManagedShell(name, type, package, makeCore<Local>(type, "Invalid image type; type %d", stream)),
      budget_(orOwn(std::move(budget))) {
    setFlag(opcPartFlags::Compress, package.settings().archiveCompressImages());
    uint64_t size = 0;
    // Set even when the size is unknown or 0. An engaged value tells sourceSize() that the data
    // did not come from the archive, so it does not look for the part there.
    localSize_ = stream && stream->sizeGet(size) ? size : 0;
}

opcPartType_t xpsImage::TypeDetect(cmnStream& stream) {
    constexpr const char* kFunction = "xpsImage::TypeDetect";
    try {
        // Twelve bytes are as many as the longest patterns have, the two for JPEG.
        char head[12];
        size_t got = 0;
        if (stream.seek(0, cmnSeekOrigin::Start) != 0 || !stream.readFully(head, sizeof head, got)) {
            // After a failed seek or read nothing in `head` may be compared. With 0 bytes no
            // pattern fits, and the search ends in the recorded failure.
            got = 0;
        }
        for (const auto& [pattern, type] : kSignatures) {
            // The length test keeps a pattern from being compared with bytes that were not read:
            // with 4 bytes only the TIFF and HD Photo patterns can match.
            if (got >= pattern.size() && std::equal(pattern.begin(), pattern.end(), head,
                                                    [](char want, char have) { return want == '?' || want == have; })) {
                return type;
            }
        }
        cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Invalid, kFunction, "Unrecognized image format");
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Image, kFunction, exception);
    }
    return opcPartType_t::UnknownImage;
}

// The cores derive virtually from opcPartManagedCore, and static_cast cannot lead down from a
// virtual base.
xpsImageCore* xpsImage::core() const { return dynamic_cast<xpsImageCore*>(opcPartManagedShell::core()); }

// Closes the decoder when this call gives up the last references: with 2 left and a count of 2 it
// does, with 3 left it does not. The test must come before the base call, which changes the
// number.
uint32_t xpsImage::release(uint32_t count) {
    if (references() <= count) {
        core()->closeDecoder();
    }
    return opcPartManagedShell::release(count);
}

const xpsImageInfo_t* xpsImage::info() { return core()->ensureInfo(*this); }

bool xpsImage::getDimensions(pixSize_t& size) { return answer(info(), size, &xpsImageInfo_t::size); }

// Pixels divided by dots per inch give inches: 600 pixels at 300 dpi are 2 inches, so 192.
bool xpsImage::getSize96(cmnPoint_t& size) {
    return answer(info(), size, [](const xpsImageInfo_t& header) {
        return cmnPoint_t{float(header.size.width) / header.resolution.x * 96,
                          float(header.size.height) / header.resolution.y * 96};
    });
}

bool xpsImage::getResolution(cmnPoint_t& dpi) { return answer(info(), dpi, &xpsImageInfo_t::resolution); }

bool xpsImage::getPixelFormat(xpsImageFormat_t& format) { return answer(info(), format, &xpsImageInfo_t::format); }

// The narrowing loses nothing, since the core accepts no header whose buffer size exceeds
// UINT32_MAX.
bool xpsImage::getBufferSize(uint32_t& size) {
    return answer(info(), size, [](const xpsImageInfo_t& header) { return uint32_t(header.bufferSize()); });
}

// With a readable header but no profile, `profile` is set to the empty span and the answer is
// still false.
bool xpsImage::getEmbeddedProfile(std::span<const uint8_t>& profile) {
    return answer(info(), profile, &xpsImageInfo_t::profile) && !profile.empty();
}

// An unreadable header counts as not having the flag, whereas isAlpha() can throw in that case.
bool xpsImage::hasFormat(xpsImageFormatFlag flag) {
    const xpsImageInfo_t* header = info();
    return header && header->format.has(flag);
}

bool xpsImage::isAlpha() { return core()->isAlpha(*this); }

bool xpsImage::isIndexed() { return core()->isIndexed(*this); }

bool xpsImage::decode(const cmnRect_t& window, const xpsImageBuffer_t& pixels, const xpsImageBuffer_t& alpha) {
    return core()->decode(*this, window, pixels, alpha);
}

bool xpsImage::decodeSampled(const xpsImageGrid_t& grid, const cmnRect_t& rect, const xpsImageBuffer_t& pixels,
                             const xpsImageBuffer_t& alpha) {
    return core()->decodeSampled(*this, grid, rect, pixels, alpha);
}

bool xpsImage::decodeForAlphaCheck(const xpsImageBuffer_t& row, const xpsImageBuffer_t& alphaRow,
                                   const xpsImageRowCallback& callback) {
    return core()->decodeForAlphaCheck(*this, row, alphaRow, callback);
}

uint32_t xpsImage::paletteCount() const { return core()->paletteCount(); }

bool xpsImage::getPalette(std::span<cmnColor_t> entries, uint32_t& count) {
    return core()->getPalette(*this, entries, count);
}

bool xpsImage::encode(const xpsImageInfo_t& description, pixConstRows_t pixels, pixConstRows_t alpha) {
    return core()->encode(*this, description, pixels, alpha);
}

uint64_t xpsImage::sourceSize() const {
    if (!localSize_) {
        // To find the size of a part, an archive that still arrives is read to the part's end, which its known size
        // then includes. The part's own sizes are only claims.
        uint64_t stored = 0, size = 0;
        package().archive().partSize(keyName(), stored, size);
    }
    // The larger of the two counts: a 5 MB stream in a package whose archive is known to have 20
    // MB gives 20 MB. For an archived part localSize() is 0.
    return std::max(localSize(), package().archive().knownSize());
}
