#pragma once

#include <map>
#include <optional>
#include <vector>

#include "common/cmnString.h"
#include "font/gphFontEngine.h"
#include "font/gphGlyphSink.h"
#include "platform/palGdi.h"

// GDI's text service where there is no GDI, over an engine context of its own. Its pixels are the engine's.
class gphTextService final : public palGdi {
public:
    palFontResource addFontMemResource(std::span<const uint8_t> file) override;
    bool removeFontMemResource(palFontResource resource) override;
    palFont createFont(const palLogFont_t& description) override;
    bool deleteFont(palFont font) override;
    bool glyphOut(const palDib_t& dib, const palRect_t& clip, const palXform_t& world, palFont font,
                  uint16_t glyph) override;
    palError lastError() const override { return error_; }

private:
    struct Face {
        palFontResource resource;
        std::span<const uint8_t> file;
        uint16_t index;
        bool isBold;
    };
    struct Font {
        palFont handle;  // None for a free place
        cmnString family;
        float em;
        bool wantsBold;
    };
    // What the engine has been asked for, which serves all the glyphs of a run.
    struct Selection {
        palFont font;
        palXform_t world;
        cmnPoint_t offset;  // in pixels; keeps emboldened glyphs centred
    };

    bool fail(palError error);
    Font* find(palFont font);
    bool select(palFont font, const palXform_t& world);

    std::map<palFontResource, std::vector<uint8_t>> files_;
    std::multimap<cmnString, Face> faces_;  // by family; the first registered holds
    std::vector<Font> fonts_;
    uint64_t lastHandle_ = 0;
    palError error_ = kPalOk;

    gphFontEngine engine_;
    std::optional<Selection> selection_;
    gphGlyphSink sink_;
};
