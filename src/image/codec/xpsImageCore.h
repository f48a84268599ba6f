#pragma once

#include "common/cmnErrorLog.h"
#include "image/codec/xpsImage.h"
#include "image/codec/xpsImageBudget.h"
#include "image/codec/xpsImageStream.h"

// Records and throws.
template <class... Args>
[[noreturn]] void xpsImageThrow(cmnErrorCode code, const char* function, std::string_view format, const Args&... args) {
    cmnErrorLog::Throw(cmnErrorCategory::Image, code, function, format, args...);
}

// What a file format is called, and the names that its failures are recorded under.
struct xpsImageCodec_t {
    opcPartType_t type;
    const char* extension;
    const char* noStream;  // a message that takes the part's name
    const char* queryInfo;
    const char* decode;
    const char* decodeForAlphaCheck;
    const char* encode;
    const char* getPalette;
    const char* isAlpha;
};

#define XPS_IMAGE_FUNCTIONS(Class)                                                                                     \
#Class "::queryInfo", #Class "::decode", #Class "::decodeForAlphaCheck", #Class "::encode", #Class "::getPalette", \
        #Class "::isAlpha"

// The part of an image that knows its file format. The public operations are those of xpsImage: they check their
// arguments and turn every exception into a recorded failure, so a codec fails by throwing and cleans up by RAII.
class xpsImageCore : public virtual opcPartManagedCore {
public:
    opcPartType_t partType() const override { return codec_.type; }
    cmnString nameMake(uint32_t number) const override;
    bool digest(opcPartManaged&) override { return true; }
    bool discard(opcPartManaged& part) override;

    const xpsImageInfo_t* ensureInfo(xpsImage& part);
    virtual bool isAlpha(xpsImage& part);
    virtual bool isIndexed(xpsImage&) { return false; }

    bool decode(xpsImage& part, const cmnRect_t& window, xpsImageBuffer_t pixels, const xpsImageBuffer_t& alpha);
    bool decodeSampled(xpsImage& part, const xpsImageGrid_t& grid, const cmnRect_t& rect,
                       const xpsImageBuffer_t& pixels, const xpsImageBuffer_t& alpha);
    bool decodeForAlphaCheck(xpsImage& part, const xpsImageBuffer_t& row, const xpsImageBuffer_t& alphaRow,
                             const xpsImageRowCallback& callback);
    bool encode(xpsImage& part, const xpsImageInfo_t& description, pixConstRows_t pixels, pixConstRows_t alpha);
    uint32_t paletteCount() const { return uint32_t(palette_.size()); }
    bool getPalette(xpsImage& part, std::span<cmnColor_t> entries, uint32_t& count) const;

    // Lets go of a decoder, and its stream, kept open for the next window.
    virtual void closeDecoder() noexcept {}

protected:
    explicit xpsImageCore(const xpsImageCodec_t& codec) : codec_(codec) {}

    virtual xpsImageInfo_t queryInfo(xpsImage& part) = 0;
    // The header has been read, the window lies in the image, and the buffers hold it.
    virtual bool decodeWindow(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels) = 0;
    // Likewise. As it stands, it goes down the image in windows of a few rows.
    virtual bool decodeGrid(xpsImage& part, const xpsImageGrid_t& grid, const cmnRect_t& rect,
                            const xpsImageBuffer_t& pixels);
    virtual bool scanRows(xpsImage& part, uint8_t* row, const xpsImageRowCallback& callback) = 0;
    // For a keyed format, from the pixels just decoded.
    virtual void fillAlphaPlane(const cmnRect_t&, const xpsImageBuffer_t& /*pixels*/,
                                const xpsImageBuffer_t& /*alpha*/) const {}
    virtual bool writeImage(xpsImage&, const xpsImageInfo_t&, pixConstRows_t /*pixels*/, pixConstRows_t /*alpha*/) {
        return false;
    }

    // The part's data, at its start.
    std::shared_ptr<xpsImageStream> openStream(xpsImage& part, const char* function) const;
    const xpsImageInfo_t& info() const { return *info_; }

    // The bytes of a whole row that hold the window's pixels.
    struct ByteSpan_t {
        size_t offset, count;
    };
    ByteSpan_t bytesOf(const cmnRect_t& window) const;
    // The column at the start of the first of them.
    int32_t firstColumnOf(const cmnRect_t& window) const;

    std::vector<cmnColor_t> palette_;

private:
    template <class Operation>
    bool guarded(const char* function, Operation operation);
    void addAlphaPlane(xpsImage& part, const char* function, const cmnRect_t& window, const xpsImageBuffer_t& pixels,
                       const xpsImageBuffer_t& alpha) const;

    const xpsImageCodec_t& codec_;
    std::optional<xpsImageInfo_t> info_;
    xpsImageClaim profileClaim_;
};
