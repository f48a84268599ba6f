// What hinting programs run against.
#pragma once

#include <cstdint>
#include <vector>

#include "common/cmnByteView.h"
#include "font/engine/truetype/hint/tvlTtRound.h"
#include "font/engine/truetype/hint/tvlTtZone.h"
#include "font/engine/truetype/tvlTtScale.h"

// The part of the graphics state that 'prep' hands on to glyph programs. Distances are 26.6.
struct tvlTtGraphicsState_t {
    tvlTtRound_t round = tvlTtRound_t::toGrid();
    int32_t controlValueCutIn = 68;
    int32_t singleWidthCutIn = 0;
    int32_t singleWidth = 0;
    int32_t minimumDistance = 64;
    uint16_t deltaBase = 9;
    uint16_t deltaShift = 3;
    bool autoFlip = true;
    bool inhibitGridFit = false;
    bool ignoreControlProgram = false;
};

// The body of a function or of an instruction, within the program that defined it.
struct tvlTtDefinition_t {
    cmnByteView program;
    uint32_t start = 0;
    uint32_t end = 0;
    uint8_t opcode = 0;
};

struct tvlTtDefinitions_t {
    std::vector<tvlTtDefinition_t> functions;  // By number; one that is not defined has no program.
    std::vector<tvlTtDefinition_t> instructions;
    size_t maxFunctions = 0;
    size_t maxInstructions = 0;
};

// What any program may write.
struct tvlTtMemory_t {
    std::vector<int32_t> storage;
    std::vector<int32_t> controlValues;
    std::vector<tvlTtPoint_t> twilight;
};

// The storage words through which the programs of a stroke font learn of the pen.
enum tvlTtStrokeWord { kTvlTtPenWidthX = 0, kTvlTtPenWidthY = 1, kTvlTtStrokeMode = 3, kTvlTtHintingOff = 4 };
constexpr int32_t kTvlTtStrokeWordSet = 2;

struct tvlTtPen_t {
    int32_t emPixels = 0;
    int32_t weight = 0;  // A 16.16 fraction of the em.

    int32_t pixels() const { return tvlFixMul(emPixels, weight); }
};

enum class tvlTtProgramKind { Font, ControlValue, Glyph };

// Everything that one run works with.
struct tvlTtHintState_t {
    tvlTtProgramKind kind;
    const tvlTtScale_t& scale;
    const tvlTtStretch_t& stretch;
    int32_t blackCompensation;
    const tvlTtPen_t* pen;  // Null unless the font is a stroke font.

    tvlTtGraphicsState_t& graphics;
    tvlTtDefinitions_t& definitions;
    tvlTtMemory_t& memory;
    std::span<int32_t> stack;
    int64_t& budget;  // Instructions and points left.
};
