// The font scaling engine: glyph bitmaps and outlines from TrueType, OpenType, CFF and Type 1 fonts.
//
//     tvlInit -> tvlConfigure, tvlSetSymbolData -> tvlEnter -> (tvlSelectFont, tvlMakeGlyph...)... -> tvlExit
//
// A context is used by one thread at a time; contexts are independent. No call throws, and a failed one leaves
// the caches consistent. What a context caches stays within fixed budgets whatever is drawn. Its work is paid to
// the thread's cmnWorkMeter, and no glyph is made once that has run out.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "font/engine/tvlErr.h"
#include "font/engine/tvlFontRequest.h"
#include "font/engine/tvlGlyph.h"

class tvlEngine;

// Usable once tvlInit has succeeded. Destroying it frees everything, with or without tvlExit.
struct tvlContext_t {
    tvlContext_t();
    ~tvlContext_t();

    std::unique_ptr<tvlEngine> engine;
};

struct tvlConfig_t {
    uint16_t rowAlignment = 4;       // Of bitmap rows, 1 to 4 bytes.
    uint16_t evictionSize = 0xFFFF;  // A glyph of more bytes is dropped as soon as another is made.
};

// Tables that turn the codes of a symbol set into Unicode; either may be empty. They stay the caller's.
struct tvlSymbolData_t {
    std::span<const uint8_t> postScript;
    std::span<const uint8_t> trueType;
};

enum class tvlPurgeMode { Glyphs = 1, Fonts = 2, All = 3 };

// Starts afresh, dropping whatever the context held.
tvlErr tvlInit(tvlContext_t& context);
tvlErr tvlConfigure(tvlContext_t& context, const tvlConfig_t& config);
tvlErr tvlSetSymbolData(tvlContext_t& context, const tvlSymbolData_t& data = {});
tvlErr tvlEnter(tvlContext_t& context);
tvlErr tvlExit(tvlContext_t& context);

// Makes the request current and completes its defaults in place. Cheap for a request that has cached glyphs;
// the font itself is not read, so bad data shows at the first glyph.
tvlErr tvlSelectFont(tvlContext_t& context, tvlFontRequest_t& request);

// The glyph of a character code under the current request. `glyph` is set for Ok and EmptyGlyph, else null.
// A positive escapement replaces the advance of a bitmap glyph that is not cached yet.
//
// A glyph must fit the cache's 384,000 bytes. One whose bitmap does not, from about 1,750 pixels square, comes as an
// outline of straight lines.
tvlErr tvlMakeGlyph(tvlContext_t& context, uint32_t code, const tvlGlyph_t*& glyph, uint16_t escapement = 0);

tvlErr tvlGlyphMetrics(tvlContext_t& context, uint32_t code, tvlMetrics_t& metrics);

// What requests with tvlOption::SubstituteCode use in place of the character code. A bare CFF or Type 1 font
// looks the name up when one is given; the code then only identifies the glyph in the cache.
tvlErr tvlSetSubstitute(tvlContext_t& context, uint32_t code, std::string_view glyphName = {});

// Returns the number of pool bytes freed. Purging glyphs also ends the current selection.
size_t tvlPurge(tvlContext_t& context, tvlPurgeMode mode);

// Drops everything made from the request's font data (nothing else of it is read), which may then be freed.
tvlErr tvlForgetFont(tvlContext_t& context, const tvlFontRequest_t& request);
