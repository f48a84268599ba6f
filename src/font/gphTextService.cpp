/*
 * Stands in for GDI's font calls by driving the font engine. Registered files are copied and
 * listed by family name; a created font only records what is wanted, and the two meet in select,
 * when a glyph is drawn. The selection is kept from glyph to glyph, so whatever removes a font or
 * file must also drop it. Failures come back as false or None, with the reason in error_.
 */
#include "font/gphTextService.h"

#include "font/sfnt/cmnSfnt.h"

namespace {

cmnRect_t fromPlatform(const palRect_t& rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }

// The translation is left out, so glyphs of a run that differ only in position share a selection.
bool sameShape(const palXform_t& a, const palXform_t& b) {
    return a.m11 == b.m11 && a.m12 == b.m12 && a.m21 == b.m21 && a.m22 == b.m22;
}

// Empty when the face has no such table, so that reading it throws.
cmnByteView tableOf(cmnByteView file, const cmnSfntDirectory& directory, uint32_t tag) {
    const std::optional<cmnSfntRecord_t> record = directory.find(tag);
    // The view runs to the end of the file, not to the table's recorded length.
    return record ? file.from(record->offset) : cmnByteView();
}

cmnString familyOf(cmnByteView nameTable) {
    cmnString family;
    // Takes the first family name for the Windows platform that is not empty, in the table's own
    // order.
    for (uint32_t i = 0; i < cmnSfntName_t::count(nameTable) && family.empty(); ++i) {
        const cmnSfntName_t name = cmnSfntName_t::read(nameTable, i);
        if (name.platform == kSfntWindows && name.nameId == kSfntFamily) {
            family = name.text(nameTable);
        }
    }
    return family;
}

bool hasBoldStyle(cmnByteView head) {
    constexpr uint32_t kMacStyle = 44;
    // Bit 0 of macStyle in the 'head' table marks a bold face.
    return head.u16(kMacStyle) & 1;
}

}  // namespace

bool gphTextService::fail(palError error) {
    // Success does not clear the error, so it means something only after a failed call.
    error_ = error;
    return false;
}

palFontResource gphTextService::addFontMemResource(std::span<const uint8_t> bytes) {
    const palFontResource resource{++lastHandle_};
    std::vector<uint8_t> copy(bytes.begin(), bytes.end());
    const cmnByteView file(copy);
    decltype(faces_) found;
    try {
        // The cap keeps the 16-bit index from wrapping: with a count of 65536 the loop would never
        // end.
        const uint32_t count = std::min<uint32_t>(cmnSfntFaceCount(file), UINT16_MAX);
        for (uint16_t index = 0; index < count; ++index) {
            const cmnSfntDirectory directory(file, cmnSfntFaceOffset(file, index).value_or(UINT32_MAX));
            // A face without a usable family name is passed over, as select could not find it.
            if (cmnString family = familyOf(tableOf(file, directory, cmnTag("name"))); !family.empty()) {
                found.emplace(std::move(family),
                              Face{resource, copy, index, hasBoldStyle(tableOf(file, directory, cmnTag("head")))});
            }
        }
    } catch (const cmnRangeError&) {
        // One unreadable face turns down the whole file, including faces already found.
        found.clear();
    }
    if (found.empty()) {
        fail(kPalFileInvalid);
        return palFontResource::None;
    }
    // The faces hold spans into this buffer. Moving the vector hands over the same buffer, so they
    // stay valid; copying it here would leave them dangling.
    files_.emplace(resource, std::move(copy));
    faces_.merge(found);
    return resource;
}

bool gphTextService::removeFontMemResource(palFontResource resource) {
    const auto file = files_.find(resource);
    if (file == files_.end()) {
        return fail(kPalInvalidHandle);
    }
    // The selection goes first, so that select cannot take the engine to be set up with a font it
    // has dropped. The engine and the faces then let go of the bytes before the file is erased.
    selection_.reset();
    engine_.forgetFont(file->second.data());
    std::erase_if(faces_, [&](const auto& entry) { return entry.second.resource == resource; });
    files_.erase(file);
    return true;
}

gphTextService::Font* gphTextService::find(palFont font) {
    const auto found = std::ranges::find(fonts_, font, &Font::handle);
    return found == fonts_.end() ? nullptr : &*found;
}

palFont gphTextService::createFont(const palLogFont_t& description) {
    // Looking for None finds a place that deleteFont has freed, so the list grows only when all
    // places are in use.
    Font* const free = find(palFont::None);
    Font& font = free ? *free : fonts_.emplace_back();
    font.family = description.faceName;
    font.em = std::abs(float(description.height));
    font.wantsBold = description.weight >= palLogFont_t::kBold;
    // Each font gets a new number even in a reused place, so an old handle never matches a later
    // font.
    return font.handle = palFont{++lastHandle_};
}

bool gphTextService::deleteFont(palFont handle) {
    // None must be kept from find, which would return a free place for it.
    Font* const font = handle == palFont::None ? nullptr : find(handle);
    if (!font) {
        return fail(kPalInvalidHandle);
    }
    font->handle = palFont::None;
    if (selection_ && selection_->font == handle) {
        selection_.reset();
    }
    return true;
}

bool gphTextService::select(palFont handle, const palXform_t& world) {
    if (selection_ && selection_->font == handle && sameShape(selection_->world, world)) {
        return true;
    }
    const Font* const font = handle == palFont::None ? nullptr : find(handle);
    if (!font) {
        return fail(kPalInvalidHandle);
    }
    // lower_bound gives the first face of the family, or the next family when there is none, hence
    // the comparison.
    const auto known = faces_.lower_bound(font->family);
    if (known == faces_.end() || known->first != font->family) {
        return fail(kPalFileNotFound);
    }
    const Face& face = known->second;

    // A face that is bold already is not emboldened again.
    const bool isEmboldened = font->wantsBold && !face.isBold;
    gphFontOrder_t order{.file = face.file,
                         .faceIndex = face.index,
                         .toPixels = {world.m11, world.m12, world.m21, world.m22, 0, 0},
                         .embolden = isEmboldened ? palLogFont_t::kEmboldening : 0};
    // The em size goes into the matrix: a height of 1000 under a world scale of 0.012 makes 12
    // pixels to the em.
    order.toPixels.scale(font->em, font->em);
    const cmnMatrix_t& em = order.toPixels;
    // The engine emboldens to the right and upwards only.
    const cmnPoint_t offset = cmnPoint_t{em.m21 - em.m11, em.m22 - em.m12} * (order.embolden / 2);
    // Cleared before the engine is touched, so that if the request throws, the next call selects
    // afresh.
    selection_.reset();
    engine_.select(order.request());
    selection_ = {handle, world, offset};
    return true;
}

bool gphTextService::glyphOut(const palDib_t& dib, const palRect_t& clip, const palXform_t& world, palFont font,
                              uint16_t id) try {
    if (!select(font, world)) {
        return false;
    }
    const cmnRect_t window = fromPlatform(clip).intersected(fromPlatform(dib.bounds));
    if (window.isEmpty()) {
        return true;
    }
    const tvlGlyph_t* glyph = nullptr;
    if (const tvlErr status = engine_.makeGlyph(id, glyph); status != tvlErr::Ok) {
        // A glyph with nothing to draw counts as drawn.
        return status == tvlErr::EmptyGlyph || fail(kPalGeneralFailure);
    }
    sink_.draw(*glyph, cmnPoint_t{world.dx, world.dy} + selection_->offset, window,
               {dib.bits, dib.stride, dib.bounds.left, dib.bounds.top});
    return true;
} catch (const cmnException&) {
    // Turns the program's own exceptions into a failed call, as callers expect a result and
    // lastError.
    return fail(kPalGeneralFailure);
}
