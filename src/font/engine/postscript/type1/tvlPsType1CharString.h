#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "font/engine/core/tvlPool.h"
#include "font/engine/postscript/tvlPsFont.h"

// A copy of a charstring or subroutine, decrypted when it is first needed.
class tvlPsCharString_t {
public:
    tvlPsCharString_t() = default;
    explicit tvlPsCharString_t(std::vector<uint8_t> encrypted, tvlPool::Block block = {})
        : bytes_(std::move(encrypted)), block_(std::move(block)) {}

    // Without its `lenIV` leading bytes. A negative lenIV says that it is not encrypted at all.
    cmnByteView code(int32_t lenIV);

private:
    std::vector<uint8_t> bytes_;
    tvlPool::Block block_;
    bool decrypted_ = false;
};

// What a Type 1 charstring can ask of its font. Code comes decrypted, and stays valid until the glyph is drawn.
class tvlPsType1Source {
public:
    virtual cmnByteView subr(int32_t number) = 0;
    // The glyph of a code of StandardEncoding.
    virtual std::optional<cmnByteView> standardGlyph(int32_t code) = 0;
    // Empty unless the font has masters.
    virtual std::span<const double> weights() const = 0;

protected:
    ~tvlPsType1Source() = default;
};

// Draws a glyph, within bounds on the stack, on nesting and on work.
tvlPsWidths_t tvlPsRunType1(cmnByteView charString, tvlPsType1Source& source, tvlPsOutline& outline);
