#include "font/engine/tvlApi.h"

#include <new>
#include <string>

#include "common/cmnWorkMeter.h"
#include "font/engine/core/tvlFontList.h"
#include "font/engine/core/tvlGlyphCache.h"
#include "font/engine/core/tvlGlyphMaker.h"

namespace {

constexpr uint32_t kMinStrokeWeight = 256;
constexpr uint32_t kMaxStrokeWeight = 8192;
constexpr uint16_t kMaxRowAlignment = 4;

// Runs one call of the interface and turns whatever it throws into a status.
template <class Call>
tvlErr guarded(Call call) {
    try {
        return call();
    } catch (const tvlFailure& failure) {
        return failure.status();
    } catch (const cmnRangeError&) {
        return tvlErr::OutsideFontData;
    } catch (const cmnException&) {
        return tvlErr::NoCacheMemory;  // the thread's cmnWorkMeter has run out
    } catch (const std::bad_alloc&) {
        return tvlErr::NoCacheMemory;
    }
}

}  // namespace

class tvlEngine {
public:
    tvlErr select(tvlFontRequest_t& request) {
        if (request.fontFormat == tvlFontFormat::None) {
            return tvlErr::FormatNotAvailable;
        }
        if (request.strokeWeight == 0) {
            request.strokeWeight = kTvlDefaultStrokeWeight;
        }
        if (request.strokeWeight < kMinStrokeWeight || request.strokeWeight > kMaxStrokeWeight) {
            return tvlErr::BadStrokeWeight;
        }
        if (!request.formatFlags.has(tvlFormatFlag::KeepFontNumber)) {
            request.fontNumber = 0;
        }
        tvlRequire(entered, tvlErr::NoCacheMemory);
        glyphs.select(request);
        return !needsTable(request) || symbolSetOf(request) ? tvlErr::Ok : tvlErr::SymbolSetNotAvailable;
    }

    const tvlGlyphRecord_t& glyphOf(uint32_t code, uint16_t escapement) {
        const tvlFontRequest_t& request = selected();
        if (request.options.has(tvlOption::SubstituteCode)) {
            code = substituteCode;
        }
        if (const tvlGlyphRecord_t* cached = glyphs.find(code)) {
            return *cached;
        }
        cmnSpend(cmnPrice::FontGlyph);
        tvlFontRecord_t& font = fonts.use(request);
        const bool turned = findGlyph(font, request, code) && request.options.has(tvlOption::Vertical);
        glyphs.dropOversized();
        return glyphs.insert(code, maker_.make({font, request, turned, escapement, rowAlignment}));
    }

    tvlMetrics_t metricsOf(uint32_t code) {
        const tvlFontRequest_t& request = selected();
        const std::optional<tvlSymbolSet_t> symbolSet = symbolSetOf(request);
        tvlRequire(!symbolSet || symbolSet->covers(code), tvlErr::CodeOutOfRange);
        tvlFontRecord_t& font = fonts.use(request);
        findGlyph(font, request, request.options.has(tvlOption::SubstituteCode) ? substituteCode : code);
        return font.glyphMetrics();
    }

    tvlGlyphCache glyphs;
    tvlFontList fonts;
    tvlSymbolData_t symbolData;
    uint32_t rowAlignment = kMaxRowAlignment;
    uint32_t substituteCode = 0;
    std::string substituteName;
    bool entered = false;

private:
    const tvlFontRequest_t& selected() const {
        tvlRequire(glyphs.selected(), tvlErr::NoFontSelected);
        return *glyphs.selected();
    }

    static bool needsTable(const tvlFontRequest_t& request) {
        const uint16_t id = request.symbolSet;
        return !tvlIsCmapSymbolSet(id) && !tvlIsDirectSymbolSet(id) && id != kTvlSymbolSetNone &&
               !request.options.has(tvlOption::SubstituteCode);
    }

    std::optional<tvlSymbolSet_t> symbolSetOf(const tvlFontRequest_t& request) const {
        const bool isPostScript = request.fontFormat == tvlFontFormat::PostScript;
        return needsTable(request)
                   ? tvlSymbolSet_t::find(isPostScript ? symbolData.postScript : symbolData.trueType, request.symbolSet)
                   : std::nullopt;
    }

    // Makes the character's glyph current in the font, and answers as tvlFontRecord_t::mapChar does.
    bool findGlyph(tvlFontRecord_t& font, const tvlFontRequest_t& request, uint32_t code) const {
        tvlCharacter_t character{.code = code, .symbolSet = symbolSetOf(request)};
        if (request.options.has(tvlOption::SubstituteCode)) {
            character.glyphName = substituteName;
        }
        font.selectCharMap(request, character);
        try {
            return font.mapChar(request, character);
        } catch (const tvlFailure&) {
            if (tvlIsDirectSymbolSet(request.symbolSet)) {
                throw;
            }
        }
        tvlRequire(request.fontFormat == tvlFontFormat::TrueType && request.options.has(tvlOption::MissingGlyph),
                   tvlErr::NoGlyph);
        character.secondAttempt = true;
        return font.mapChar(request, character);
    }

    tvlGlyphMaker maker_{glyphs.pool()};
};

tvlContext_t::tvlContext_t() = default;
tvlContext_t::~tvlContext_t() = default;

tvlErr tvlInit(tvlContext_t& context) {
    return guarded([&] {
        context.engine = std::make_unique<tvlEngine>();
        return tvlErr::Ok;
    });
}

tvlErr tvlConfigure(tvlContext_t& context, const tvlConfig_t& config) {
    if (config.rowAlignment == 0) {
        return tvlErr::AlignmentZero;
    }
    if (config.rowAlignment > kMaxRowAlignment) {
        return tvlErr::AlignmentTooLarge;
    }
    context.engine->rowAlignment = config.rowAlignment;
    context.engine->glyphs.setEvictionSize(config.evictionSize);
    return tvlErr::Ok;
}

tvlErr tvlSetSymbolData(tvlContext_t& context, const tvlSymbolData_t& data) {
    context.engine->symbolData = data;
    return tvlErr::Ok;
}

tvlErr tvlEnter(tvlContext_t& context) {
    return std::exchange(context.engine->entered, true) ? tvlErr::AlreadyEntered : tvlErr::Ok;
}

tvlErr tvlExit(tvlContext_t& context) {
    if (context.engine) {
        tvlPurge(context, tvlPurgeMode::All);
        context.engine->entered = false;
    }
    return tvlErr::Ok;
}

tvlErr tvlSelectFont(tvlContext_t& context, tvlFontRequest_t& request) {
    return guarded([&] { return context.engine->select(request); });
}

tvlErr tvlMakeGlyph(tvlContext_t& context, uint32_t code, const tvlGlyph_t*& glyph, uint16_t escapement) {
    glyph = nullptr;
    return guarded([&] {
        const tvlGlyphRecord_t& record = context.engine->glyphOf(code, escapement);
        glyph = &record.glyph;
        return record.size != 0 ? tvlErr::Ok : tvlErr::EmptyGlyph;
    });
}

tvlErr tvlGlyphMetrics(tvlContext_t& context, uint32_t code, tvlMetrics_t& metrics) {
    metrics = {};
    return guarded([&] {
        metrics = context.engine->metricsOf(code);
        return tvlErr::Ok;
    });
}

tvlErr tvlSetSubstitute(tvlContext_t& context, uint32_t code, std::string_view glyphName) {
    return guarded([&] {
        context.engine->substituteName = glyphName;
        context.engine->substituteCode = code;
        return tvlErr::Ok;
    });
}

size_t tvlPurge(tvlContext_t& context, tvlPurgeMode mode) {
    tvlEngine& engine = *context.engine;
    const auto freeBytes = [&] { return engine.glyphs.pool().freeBytes() + engine.fonts.pool().freeBytes(); };
    const size_t before = freeBytes();
    if (mode == tvlPurgeMode::Glyphs || mode == tvlPurgeMode::All) {
        engine.glyphs.clear();
    }
    if (mode == tvlPurgeMode::Fonts || mode == tvlPurgeMode::All) {
        engine.fonts.clear();
    }
    return freeBytes() - before;
}

tvlErr tvlForgetFont(tvlContext_t& context, const tvlFontRequest_t& request) {
    context.engine->glyphs.forget(request.fontData);
    context.engine->fonts.forget(request.fontData);
    return tvlErr::Ok;
}
