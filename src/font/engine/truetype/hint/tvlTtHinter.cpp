/*
 * Runs a face's hinting programs and keeps the state that passes between them. The font program
 * fills font_, each new size starts size_ from a copy of that and runs the control program on it,
 * and glyph programs write to glyphMemory_, which is refilled from size_. Calls therefore go
 * runFontProgram, setSize, beginGlyph, then hint for each component. Every run draws on budget_,
 * and what it used is charged to the work meter whether it succeeds or throws.
 */
#include "font/engine/truetype/hint/tvlTtHinter.h"

#include "common/cmnWorkMeter.h"
#include "font/engine/truetype/hint/tvlTtInterpreter.h"

namespace {

// For each of 'fpgm', 'prep' and a glyph with all its components.
constexpr int64_t kBudget = 1'000'000;

// Fonts understate their needs.
size_t withSlack(uint16_t limit) { return size_t(limit) + limit / 8 + 64; }

// What black distances gain, in 26.6, because a pixel's spot is narrower than its diagonal.
int32_t blackCompensationOf(uint32_t pixelDiameter) {
    constexpr int64_t kSquareRootOfTwo = 92682;
    // All in 16.16 until the last line, which rounds to 26.6. A diameter of 32768 gives a quotient
    // of -46340 and so a gain of 45, while kTvlOne gives exactly 0.
    const int64_t diameter =
        kSquareRootOfTwo + (pixelDiameter == kTvlOne ? 0 : (239 * int64_t(pixelDiameter) - 15663020) / 169);
    return int32_t((kSquareRootOfTwo + 512 - diameter) >> 10);
}

// Whether a program has thrown a point so far from its place that the glyph is torn. Where the em is but a few pixels,
// good programs draw the letter anew, and move points by almost five.
bool isTorn(const tvlTtHintState_t& state, const tvlTtZone_t& zone) {
    // Each axis allows at least five pixels, 320 in 26.6, and more where the em, stretched by that
    // axis's ratio, is large.
    const auto limit = [&](int32_t ratio) { return std::max(tvlFixMul(state.scale.em(), ratio) >> 12, 5 * 64); };
    const tvlPoint_t furthest = {limit(state.stretch.ratio.x), limit(state.stretch.ratio.y)};
    return std::ranges::any_of(zone.outline(), [&](const tvlTtPoint_t& point) {
        // Widened first, because the difference of two 32-bit coordinates may not fit in 32 bits.
        return tvlAbs(int64_t(point.current.x) - point.scaled.x) > furthest.x ||
               tvlAbs(int64_t(point.current.y) - point.scaled.y) > furthest.y;
    });
}

// Pays for the program, however it ends.
void execute(const tvlTtHintState_t& state, cmnByteView program, tvlTtZone_t zone) {
    const int64_t before = state.budget;
    const auto pay = [&] { cmnSpend(cmnPrice::FontEntry, uint64_t(before - state.budget)); };
    try {
        tvlTtExecute(state, program, zone);
        // Checked inside the try, so that a torn glyph is paid for like any other failed program.
        // The other kinds run on scratch points, whose places mean nothing.
        tvlTtCheck(state.kind != tvlTtProgramKind::Glyph || !isTorn(state, zone));
    } catch (...) {
        pay();
        cmnSpend(cmnPrice::FontFault);
        throw;
    }
    pay();
}

uint64_t bytesIn(const tvlTtMemory_t& memory) {
    return (memory.storage.size() + memory.controlValues.size()) * sizeof(int32_t) +
           memory.twilight.size() * sizeof(tvlTtPoint_t);
}

template <class Item>
void copy(const std::vector<Item>& from, std::vector<Item>& to) {
    cmnSpend(cmnPrice::CopiedByte, from.size() * sizeof(Item));
    to = from;
}

}  // namespace

tvlTtHinter::tvlTtHinter(const tvlTtFace& face, tvlPool& pool)
    : fontProgram_(face.table("fpgm").value_or(cmnByteView())),
      controlProgram_(face.table("prep").value_or(cmnByteView())),
      controlValues_(face.table("cvt ").value_or(cmnByteView())),
      isStrokeFont_(face.hasStrokes()) {
    const tvlTtLimits_t& limits = face.limits();
    // Control values are 16 bits each; an odd last byte is ignored.
    const size_t controlValueCount = controlValues_.size() / 2;
    block_ =
        pool.take(4 * (controlValueCount + limits.storage + limits.stack) +
                      8 * (limits.functions + limits.instructionDefs) + sizeof(tvlTtPoint_t) * limits.twilightPoints,
                  tvlErr::NoFontMemory);
    // A declared depth of 256 becomes 256 + 32 + 64 = 352, and twice that is 704 slots.
    stack_.resize(2 * withSlack(limits.stack));
    font_.definitions.maxFunctions = withSlack(limits.functions);
    font_.definitions.maxInstructions = withSlack(limits.instructionDefs);
    // The slack leaves at least 64 words even if the font declares none, so the stroke words that
    // hint() writes by fixed index exist.
    font_.memory.storage.resize(withSlack(limits.storage));
    font_.memory.twilight.resize(withSlack(limits.twilightPoints));
    font_.memory.controlValues.resize(controlValueCount);
    cmnSpend(cmnPrice::CopiedByte, stack_.size() * sizeof(int32_t) + bytesIn(font_.memory));
}

void tvlTtHinter::setSize(const tvlTtScale_t& scale, uint32_t pixelDiameter) {
    // Cleared first, so that an early return or an exception from the control program leaves this
    // size unusable.
    usable_ = false;
    if (!fontProgramHeld_) {
        return;
    }
    scale_ = scale;
    blackCompensation_ = blackCompensationOf(pixelDiameter);
    // Starting again from what the font program left keeps one size's control program from
    // influencing the next. Storage and definitions carry over, while twilight points and control
    // values are replaced below.
    size_ = font_;
    cmnSpend(cmnPrice::CopiedByte, bytesIn(size_.memory));
    cmnSpend(cmnPrice::FontEntry, size_.definitions.functions.size());
    std::ranges::fill(size_.memory.twilight, tvlTtPoint_t());
    for (size_t i = 0; i < size_.memory.controlValues.size(); ++i) {
        size_.memory.controlValues[i] = scale.toPixels(controlValues_.i16(2 * i));
    }
    // runSetUp() has to come first, since it resets graphics_ and the program then sets
    // inhibitGridFit.
    usable_ = runSetUp(tvlTtProgramKind::ControlValue, controlProgram_, size_) && !graphics_.inhibitGridFit;
    // Drops the graphics state that the control program set, but not its control values or
    // storage. usable_ is settled by now and keeps the effect of inhibitGridFit.
    if (graphics_.ignoreControlProgram) {
        graphics_ = {};
    }
}

// The outcome is remembered, so the program is not run again. A tvlFailure is reported on each
// call, whereas a program fault is no error here: it leaves fontProgramHeld_ false, and setSize()
// then makes no size usable.
void tvlTtHinter::runFontProgram() {
    if (!fontProgramStatus_) {
        try {
            fontProgramHeld_ = runSetUp(tvlTtProgramKind::Font, fontProgram_, font_);
            fontProgramStatus_ = tvlErr::Ok;
        } catch (const tvlFailure& failure) {
            fontProgramStatus_ = failure.status();
        }
    }
    tvlRequire(fontProgramStatus_ == tvlErr::Ok, *fontProgramStatus_);
}

// Answers whether the program stayed within bounds.
bool tvlTtHinter::runSetUp(tvlTtProgramKind kind, cmnByteView program, Snapshot_t& state) {
    // There is no glyph yet, but some programs touch its first points all the same.
    std::array<tvlTtPoint_t, 16> scratch;
    const tvlTtStretch_t stretch(scale_.normalized());
    // Both set-up programs begin with the default graphics state and a full budget. What the
    // control program leaves in graphics_ is what glyphs start from.
    graphics_ = {};
    budget_ = kBudget;
    try {
        execute({kind, scale_, stretch, blackCompensation_, nullptr, graphics_, state.definitions, state.memory, stack_,
                 budget_},
                program, {scratch});
        return true;
    } catch (const tvlTtProgramFault&) {
        return false;
    }
}

// Called once for a glyph, not for each component: the components share this budget and see each
// other's twilight points. Needs the size to be set, since the points come from size_.
void tvlTtHinter::beginGlyph(const tvlTtPen_t& pen) {
    pen_ = pen;
    budget_ = kBudget;
    copy(size_.memory.twilight, glyphMemory_.twilight);
}

void tvlTtHinter::hint(cmnByteView program, tvlTtZone_t zone, const tvlTtStretch_t& stretch, bool isStrokeGlyph) {
    if (program.empty() && !isStrokeGlyph) {
        return;
    }
    std::vector<int32_t>& storage = glyphMemory_.storage;
    copy(size_.memory.storage, storage);
    copy(size_.memory.controlValues, glyphMemory_.controlValues);
    if (isStrokeFont_) {
        // Set for every glyph of a stroke font, even one that is not a stroke glyph; the pen
        // widths below are for stroke glyphs alone.
        storage[kTvlTtStrokeMode] = kTvlTtStrokeWordSet;
        storage[kTvlTtHintingOff] = 0;
    }
    if (isStrokeGlyph) {
        // In 26.6 and at least one pixel: a pen of 3 pixels is stored as 192, one that rounds to 0
        // as 64.
        storage[kTvlTtPenWidthX] = storage[kTvlTtPenWidthY] = 64 * std::max(pen_.pixels(), 1);
    }
    // Run in place of a missing program, because a stroke glyph has to be fitted even then.
    static constexpr uint8_t kPlainStrokeFit[] = {0xB0, 0x00, 0x7F};
    // A copy, so that what one component changes in the graphics state does not reach the next.
    tvlTtGraphicsState_t graphics = graphics_;
    execute({tvlTtProgramKind::Glyph, scale_, stretch, blackCompensation_, isStrokeFont_ ? &pen_ : nullptr, graphics,
             size_.definitions, glyphMemory_, stack_, budget_},
            program.empty() ? cmnByteView(kPlainStrokeFit) : program, zone);
}
