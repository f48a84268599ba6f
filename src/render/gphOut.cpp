/*
 * Supplies the base device's heap memory and its refusals, and turns the stored answers of a
 * device into optional wishes. A wish is worked out from answers_ at each call, so a changed
 * answer shows at once. Conversions and textures are refused with Unsupported until a derived
 * class overrides them.
 */
#include "render/gphOut.h"

#include <cstdlib>

#include "render/gphMemMgr.h"

namespace {

std::optional<uint32_t> when(bool answered, uint32_t value) { return answered ? std::optional(value) : std::nullopt; }

std::optional<uint32_t> whenNotZero(bool answered, uint32_t value) { return when(answered && value != 0, value); }

}  // namespace

// The caller owns the result and returns it through bandFree(), whose delete[] matches this
// allocation. Success leaves error() as it was.
uint8_t* gphOut::bandAlloc(uint64_t size, uint32_t /*alignmentExponent*/) {
    uint8_t* memory = gphAllocate(size).release();
    if (!memory) {
        fail(gphOutError::OutOfMemory);
    }
    return memory;
}

void gphOut::bandFree(uint8_t* memory) { delete[] memory; }

bool gphOut::colorConvert(gphProfileId, const cmnColor_t&, gphProfileId, cmnColor_t&, gphHints&) {
    return fail(gphOutError::Unsupported);
}

bool gphOut::imageConvert(const gphBitmap&, gphBitmap&, gphHints&) { return fail(gphOutError::Unsupported); }

gphTextureRef gphOut::textureColor(const cmnColor_t&, gphHints&, const gphFormat_t&) {
    fail(gphOutError::Unsupported);
    return nullptr;
}

gphTextureRef gphOut::textureImage(const gphBitmap&, gphHints&, const gphFormat_t&) {
    fail(gphOutError::Unsupported);
    return nullptr;
}

// Pairs with textureFree(); bandFree() must not be given this memory.
void* gphOut::textureAlloc(size_t size) { return std::malloc(size); }

void gphOut::textureFree(void* memory) { std::free(memory); }

// Shares `rows` with bandHeightMultiple(), and the flag decides which one answers. With 64 rows
// and the flag set, this is empty and the other gives 64.
std::optional<uint32_t> gphOut::bandHeight() const {
    return whenNotZero(!(answers_.bandHeight.flags & VNO_BAND_HEIGHT_MULTIPLE), answers_.bandHeight.rows);
}

std::optional<uint32_t> gphOut::bandHeightMultiple() const {
    return whenNotZero(answers_.bandHeight.flags & VNO_BAND_HEIGHT_MULTIPLE, answers_.bandHeight.rows);
}

std::optional<uint32_t> gphOut::bandSizeMax() const { return whenNotZero(true, answers_.bandSizeMax); }

std::optional<uint32_t> gphOut::brushScaleDpi() const {
    // The stored value starts at 300, so the option alone yields 300; the pen's starts at 0 and
    // yields nothing.
    return whenNotZero(wants(VNO_OPTION_BRUSH_SCALE), answers_.brushScaleDpi);
}

std::optional<uint32_t> gphOut::penScaleDpi() const {
    return whenNotZero(wants(VNO_OPTION_PEN_SCALE), answers_.penScaleDpi);
}

std::optional<uint32_t> gphOut::thinlineWidth() const {
    // A width of 0 is passed on as a real answer.
    return when(wants(VNO_OPTION_THINLINE_HINTS), answers_.thinlineWidth);
}

std::optional<uint32_t> gphOut::manualDuplexBin() const {
    return when(answers_.manualDuplex.flags & VNO_MANUAL_DUPLEX_BIN, answers_.manualDuplex.bin);
}

std::optional<uint32_t> gphOut::tagBits() const {
    // The first match wins: with both TAG2 and TAG24 set the answer is 2. The final 0 becomes an
    // empty result.
    return whenNotZero(true, wants(VNO_OPTION_TAG2)    ? 2
                             : wants(VNO_OPTION_TAG4)  ? 4
                             : wants(VNO_OPTION_TAG24) ? 24
                                                       : 0);
}

std::optional<cmnRect_t> gphOut::trimAlignment() const {
    return can(VNO_CAPS_TRIM_ALIGN) ? std::optional(answers_.alignedTrim) : std::nullopt;
}
