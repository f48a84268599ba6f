#pragma once

#include <optional>

#include "font/engine/core/tvlPool.h"
#include "font/engine/truetype/hint/tvlTtHintState.h"
#include "font/engine/truetype/tvlTtFace.h"

// The hinting programs of one face, and the state that they leave behind.
//
// 'fpgm' runs once and 'prep' once per size, each from what the one before left. A glyph works on a copy of that,
// so that its shape does not depend on which glyphs or sizes were made before it. Each program of a composite gets its
// own control values and storage; only the twilight zone is shared.
class tvlTtHinter {
public:
    tvlTtHinter(const tvlTtFace& face, tvlPool& pool);

    // In this order. Each throws tvlFailure when its program has an instruction that does not exist, the first on
    // every call. `pixelDiameter` is the request's.
    void runFontProgram();
    void setSize(const tvlTtScale_t& scale, uint32_t pixelDiameter);
    // False when the font turns hinting off at this size, or one of the two programs has failed.
    bool isUsable() const { return usable_; }

    void beginGlyph(const tvlTtPen_t& pen);
    // Runs the program of the glyph or of one of its components. Throws as tvlTtExecute does.
    void hint(cmnByteView program, tvlTtZone_t zone, const tvlTtStretch_t& stretch, bool isStrokeGlyph);

private:
    struct Snapshot_t {
        tvlTtDefinitions_t definitions;
        tvlTtMemory_t memory;
    };

    bool runSetUp(tvlTtProgramKind kind, cmnByteView program, Snapshot_t& state);

    cmnByteView fontProgram_, controlProgram_, controlValues_;
    bool isStrokeFont_;
    tvlPool::Block block_;
    std::vector<int32_t> stack_;

    std::optional<tvlErr> fontProgramStatus_;
    bool fontProgramHeld_ = false;
    Snapshot_t font_;

    tvlTtScale_t scale_;
    int32_t blackCompensation_ = 0;
    tvlTtGraphicsState_t graphics_;
    Snapshot_t size_;
    bool usable_ = false;

    tvlTtPen_t pen_;
    tvlTtMemory_t glyphMemory_;
    int64_t budget_ = 0;
};
