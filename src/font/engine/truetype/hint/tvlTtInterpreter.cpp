/*
 * Runs TrueType bytecode on a stack machine that fits glyph points to the pixel grid. tvlTtExecute
 * sets up a fresh context and hands the whole program to run, which fetches opcodes one by one and
 * passes them to execute. Calls and defined instructions come back into run with another body.
 * Stack, storage, definitions and graphics settings sit in the hint state and can serve later
 * programs on it, while vectors, zones and reference points start anew with each context.
 */
#include "font/engine/truetype/hint/tvlTtInterpreter.h"

#include <utility>

#include "font/engine/truetype/hint/tvlTtOpcodes.h"

namespace {

constexpr int kMaxCallDepth = 64;
constexpr int32_t kEngineVersion = 1;
constexpr int32_t kPointSize = 1;  // The size is all in the transform.

// Maps every opcode to the first one of its instruction.
constexpr auto kInstructionOf = [] {
    // Each pair holds a first opcode and how many opcodes in a row belong to it. Opcode 0xB3 lies
    // in the eight from kPUSHB at 0xB0, so it maps to 0xB0, and its distance of 3 becomes the
    // flags in execute.
    constexpr std::pair<uint8_t, int> kFamilies[] = {
        {kSVTCA, 2},   {kSPVTCA, 2},       {kSFVTCA, 2},    {kSPVTL, 2},        {kSFVTL, 2}, {kMDAP, 2},  {kIUP, 2},
        {kSHP, 2},     {kSHC, 2},          {kSHZ, 2},       {kMSIRP, 2},        {kMIAP, 2},  {kGC, 2},    {kMD, 2},
        {kROUND, 4},   {kNROUND, 4},       {kSDPVTL, 2},    {kPUSHB, 8},        {kPUSHW, 8}, {kMDRP, 32}, {kMIRP, 32},
        {kDELTAC1, 3}, {kDeltaContour, 3}, {kDeltaEdge, 3}, {kDeltaAligned, 3},
    };
    std::array<uint8_t, 256> table = {};
    for (size_t opcode = 0; opcode < table.size(); ++opcode) {
        table[opcode] = uint8_t(opcode);
    }
    for (const auto& [first, count] : kFamilies) {
        std::fill_n(table.begin() + first, count, first);
    }
    return table;
}();

// Cuts the quotient off. Programs split numbers with DIV and MUL, and lose their way when it is rounded.
int32_t divide(int32_t a, int32_t b) { return b == 0 ? tvlFixDiv(a, b, 6) : tvlClamp(int64_t(a) * 64 / b); }

int32_t binary(uint8_t opcode, int32_t a, int32_t b) {
    switch (opcode) {
        case kLT: return a < b;
        case kLTEQ: return a <= b;
        case kGT: return a > b;
        case kGTEQ: return a >= b;
        case kEQ: return a == b;
        case kNEQ: return a != b;
        case kAND: return a && b;
        case kOR: return a || b;
        case kADD: return tvlAdd(a, b);
        case kSUB: return tvlSub(a, b);
        // Both are 26.6 numbers: 2 divided by 3 is 128 * 64 / 192 = 42, where rounding would give
        // 43.
        case kDIV: return divide(a, b);
        case kMUL: return tvlFixMul(a, b, 6);
        case kMAX: return std::max(a, b);
        default: return std::min(a, b);
    }
}

int32_t unary(uint8_t opcode, int32_t a) {
    switch (opcode) {
        // After rounding to whole pixels, bit 6 is the lowest bit of the pixel count: 100 rounds
        // to 128, which is 2 pixels, so ODD gives 0.
        case kODD: return tvlTtRound_t::toGrid()(a) >> 6 & 1;
        case kEVEN: return ~tvlTtRound_t::toGrid()(a) >> 6 & 1;
        case kNOT: return !a;
        case kABS: return a > 0 ? a : tvlSub(0, a);
        case kNEG: return tvlSub(0, a);
        case kFLOOR: return a & ~63;
        default: return tvlAdd(a, 63) & ~63;
    }
}

// Below two pixels to the em there is no grid to fit.
bool isTooSmall(const tvlTtHintState_t& state) {
    const tvlPoint_t em = state.stretch.apply({state.scale.em(), state.scale.em()});
    return state.scale.ppem() < 2 || std::min(em.x, em.y) <= kTvlOne;
}

}  // namespace

// A font program runs at any size, since the definitions it records do not depend on the size.
// When the size is too small, the other kinds return without touching a point or the state.
void tvlTtExecute(const tvlTtHintState_t& state, cmnByteView program, tvlTtZone_t glyph) {
    if (state.kind == tvlTtProgramKind::Font || !isTooSmall(state)) {
        tvlTtExecContext_t(state, glyph).run({program, 0, uint32_t(program.size())});
    }
}

tvlTtExecContext_t::tvlTtExecContext_t(const tvlTtHintState_t& state, tvlTtZone_t glyph)
    : state_(state),
      graphics_(state.graphics),
      twilightContour_{0, int32_t(state.memory.twilight.size())},
      twilight_{state.memory.twilight, {&twilightContour_, 1}},
      glyph_(glyph) {}

void tvlTtExecContext_t::run(const tvlTtDefinition_t& body) {
    tvlTtCheck(++callDepth_ <= kMaxCallDepth);
    // Taken before the loop, as is the start, because `body` may refer to an entry of the
    // instruction table, which an IDEF inside the body can move.
    const uint32_t end = body.end;
    // The body may lie in another program than the caller, as when a glyph program calls a
    // function of the font program, so code and position are swapped as a pair.
    const std::span<const uint8_t> callerCode = std::exchange(code_, body.program.bytes());
    const uint32_t callerPosition = std::exchange(position_, body.start);
    while (position_ < end) {
        // Each instruction costs at least one unit, so a backward jump cannot loop for ever.
        spend(1);
        execute(fetch());
    }
    code_ = callerCode;
    position_ = callerPosition;
    --callDepth_;
}

// The first opcode of a family picks the case, and the flags tell its members apart. Instructions
// defined with IDEF are looked up only in the default, so a definition cannot replace a built-in
// one.
inline void tvlTtExecContext_t::execute(uint8_t opcode) {
    const uint8_t instruction = kInstructionOf[opcode];
    const int flags = opcode - instruction;
    const tvlPoint_t axis = flags ? kXAxis : kYAxis;
    switch (instruction) {
        case kSVTCA: freedom_ = axis; [[fallthrough]];
        case kSPVTCA: return setProjection(axis);
        case kSFVTCA: return setVectors(projection_, axis);
        case kSPVTL:
        case kSFVTL:
        case kSDPVTL: return setVectorToLine(opcode);
        case kSPVFS: return setProjection(popVector());
        case kSFVFS: return setVectors(projection_, popVector());
        case kSFVTPV:
            freedom_ = projection_;
            freedomDotProjection_ = kUnit;
            return;
        case kGPV: push(projection_.x); return push(projection_.y);
        case kGFV: push(freedom_.x); return push(freedom_.y);

        case kSRP0: rp0_ = pop(); return;
        case kSRP1: rp1_ = pop(); return;
        case kSRP2: rp2_ = pop(); return;
        case kSZP0: zp0_ = popZone(); return;
        case kSZP1: zp1_ = popZone(); return;
        case kSZP2: zp2_ = popZone(); return;
        case kSZPS: zp0_ = zp1_ = zp2_ = popZone(); return;
        case kSLOOP: loop_ = pop(); return;
        case kSMD: graphics_.minimumDistance = pop(); return;
        case kSCVTCI: graphics_.controlValueCutIn = pop(); return;
        case kSSWCI: graphics_.singleWidthCutIn = pop(); return;
        case kSSW: graphics_.singleWidth = state_.scale.toPixels(int16_t(pop())); return;
        case kSDB: graphics_.deltaBase = uint16_t(pop()); return;
        case kSDS: graphics_.deltaShift = uint16_t(pop()); return;
        case kFLIPON:
        case kFLIPOFF: graphics_.autoFlip = opcode == kFLIPON; return;
        case kRTG: graphics_.round = tvlTtRound_t::toGrid(); return;
        case kRTHG: graphics_.round = tvlTtRound_t::toHalfGrid(); return;
        case kRTDG: graphics_.round = tvlTtRound_t::toDoubleGrid(); return;
        case kRDTG: graphics_.round = tvlTtRound_t::downToGrid(); return;
        case kRUTG: graphics_.round = tvlTtRound_t::upToGrid(); return;
        case kROFF: graphics_.round = tvlTtRound_t::off(); return;
        case kSROUND:
        case kS45ROUND: graphics_.round = tvlTtRound_t::super(pop(), opcode == kS45ROUND); return;
        case kINSTCTRL: return setInstructionControl();
        case kGETINFO: return pushInfo();

        // Drop-out control goes by size alone, and nothing has ever read the angle weight.
        case kSCANCTRL:
        case kSCANTYPE:
        case kSANGW:
        case kDEBUG:
        case kPOP: pop(); return;
        case kDUP: return push(tvlTtAt(state_.stack, depth_ - 1));
        case kCLEAR: depth_ = 0; return;
        case kDEPTH: return push(depth_);
        case kSWAP: return moveToTop(2);
        case kROLL: return moveToTop(3);
        case kMINDEX:
            if (tvlTtAt(state_.stack, depth_ - 1) != 0) {
                moveToTop(pop());
            }
            return;
        case kCINDEX: {
            const int32_t index = pop();
            tvlTtCheck(index >= 0);
            return push(tvlTtAt(state_.stack, depth_ - index));
        }
        case kNPUSHB:
        case kNPUSHW: return pushData(fetch(), opcode == kNPUSHW);
        case kPUSHB:
        case kPUSHW: return pushData(uint32_t(flags + 1), instruction == kPUSHW);

        case kIF:
            if (pop() == 0) {
                skipBranch(true);
            }
            return;
        case kELSE: return skipBranch(false);
        case kEIF: return;
        case kJMPR: return jump(pop());
        case kJROT:
        case kJROF: {
            // The condition lies above the offset, and both are popped whether or not the jump is
            // made. An offset of 1 leads to the next instruction, since jump counts from this
            // opcode.
            const bool condition = pop() != 0;
            const int32_t offset = pop();
            return jump(condition == (opcode == kJROT) ? offset : 1);
        }
        case kFDEF: return defineFunction();
        case kIDEF: return defineInstruction();
        case kCALL: return call(pop(), 1);
        case kLOOPCALL: {
            // Popped in a statement of its own, because the order in which arguments are evaluated
            // is not fixed and the function lies above the count.
            const int32_t function = pop();
            return call(function, pop());
        }
        // recordBody steps past the ENDF of a definition and leaves it out of the body, so one
        // that gets executed closes nothing.
        case kENDF:
        case kReserved: throw tvlFailure(tvlErr::BadInstruction);

        case kRS: return push(tvlTtAt(state_.memory.storage, pop()));
        case kRCVT: return push(controlValue(pop()));
        case kWCVTP: return writeControlValue();
        case kWS: {
            const int32_t value = pop();
            tvlTtAt(state_.memory.storage, pop()) = value;
            return;
        }
        case kWCVTF: {
            const int32_t units = pop();
            tvlTtAt(state_.memory.controlValues, pop()) = state_.scale.toPixels(units);
            return;
        }

        case kGC: return push(flags ? dualProject((*zp2_)[pop()].scaled) : project((*zp2_)[pop()].current));
        case kMD: return measureDistance(flags == 0);
        case kMPPEM: return push(uint16_t(currentPpem()));
        case kMPS: return push(kPointSize);
        // The two points behind the outline mark the origin and the advance width. Their scaled
        // positions are used, so moves made by the program do not show in the result.
        case kGetAdvance:
            return push(tvlSub(glyph_[glyph_.outlineCount() + 1].scaled.x, glyph_[glyph_.outlineCount()].scaled.x));

        case kLT:
        case kLTEQ:
        case kGT:
        case kGTEQ:
        case kEQ:
        case kNEQ:
        case kAND:
        case kOR:
        case kADD:
        case kSUB:
        case kDIV:
        case kMUL:
        case kMAX:
        case kMIN: {
            const int32_t second = pop();
            return push(binary(opcode, pop(), second));
        }
        case kODD:
        case kEVEN:
        case kNOT:
        case kABS:
        case kNEG:
        case kFLOOR:
        case kCEILING: return push(unary(opcode, pop()));
        case kROUND: return push(graphics_.round(pop(), compensation(opcode)));
        case kNROUND: return push(tvlTtRound_t::off()(pop(), compensation(opcode)));

        case kSCFS: return setCoordinate();
        case kMDAP: return moveDirectAbsolute(flags);
        case kMIAP: return moveIndirectAbsolute(flags);
        case kMDRP: return moveDirectRelative(opcode);
        case kMIRP: return moveIndirectRelative(opcode);
        case kMSIRP: return moveStackRelative(flags);
        case kALIGNRP: return alignToReference();
        case kALIGNPTS: return alignPoints();
        case kISECT: return intersect();
        case kSHP:
        case kSHC:
        case kSHZ: return shiftByReference(opcode);
        case kSHPIX: return shiftByPixels();
        case kIP: return interpolatePoints();
        case kIUP: return interpolateUntouched(flags);
        case kUTP: return untouch();
        case kFLIPPT: return forLoopPoints(*zp0_, [](tvlTtPoint_t& point) { point.onCurve = !point.onCurve; });
        case kFLIPRGON:
        case kFLIPRGOFF: return flipRange(opcode == kFLIPRGON);

        case kDELTAP1: return delta(0, false);
        case kDELTAP2: return delta(1, false);
        case kDELTAP3: return delta(2, false);
        case kDELTAC1: return delta(flags, true);
        case kDeltaContour: return deltaContour(flags);
        case kDeltaEdge:
        case kDeltaAligned: return deltaAligned(flags, instruction == kDeltaEdge);
        case kStrokeFit: return strokeFit();
        default: return callInstruction(opcode);
    }
}

void tvlTtExecContext_t::pushData(uint32_t count, bool words) {
    spend(count);
    for (; count > 0; --count) {
        const uint8_t first = fetch();
        // Words are stored high byte first and carry a sign: 0xFF 0xC0 becomes -64, while a single
        // byte 0xC0 becomes 192.
        push(words ? int16_t(first << 8 | fetch()) : first);
    }
}

// Steps over the next instruction with its data, and returns its opcode.
uint8_t tvlTtExecContext_t::skipInstruction() {
    spend(1);
    const uint8_t opcode = fetch();
    const uint8_t instruction = kInstructionOf[opcode];
    // Push data must be stepped over as a whole, since a data byte of 0x59 would otherwise pass
    // for an EIF and 0x2D for an ENDF.
    const uint32_t count = instruction == kNPUSHB || instruction == kNPUSHW ? fetch()
                           : instruction == kPUSHB || instruction == kPUSHW ? opcode - instruction + 1
                                                                            : 0;
    position_ += instruction == kNPUSHW || instruction == kPUSHW ? 2 * count : count;
    return opcode;
}

void tvlTtExecContext_t::skipBranch(bool stopAtElse) {
    for (int nesting = 1; nesting > 0;) {
        const uint8_t opcode = skipInstruction();
        // An inner IF must be closed by its own EIF before an ELSE counts: over IF, ELSE, EIF,
        // ELSE the nesting goes 2, 2, 1, 0 when stopping at ELSE. The position is left behind the
        // opcode that ended the skip.
        nesting += (opcode == kIF) - (opcode == kEIF || (opcode == kELSE && stopAtElse && nesting == 1));
    }
}

void tvlTtExecContext_t::jump(int32_t offset) {
    // The offset counts from the jump opcode, which fetch has already passed: with the opcode at
    // 10 the position is 11, and an offset of 3 leads to 13. The sum is made in 64 bits so that it
    // cannot overflow.
    const int64_t target = int64_t(position_) - 1 + offset;
    tvlTtCheck(target >= 0 && size_t(target) <= code_.size());
    position_ = uint32_t(target);
}

// A glyph program does not outlive its glyph, so it cannot define anything.
tvlTtDefinition_t tvlTtExecContext_t::recordBody() {
    tvlTtCheck(state_.kind != tvlTtProgramKind::Glyph);
    const uint32_t start = position_;
    while (skipInstruction() != kENDF) {
    }
    // The ENDF sits at `position_ - 1` and becomes the exclusive end. As the first ENDF closes the
    // body, definitions do not nest.
    return {code_, start, position_ - 1};
}

void tvlTtExecContext_t::defineFunction() {
    const uint32_t number = uint32_t(pop());
    tvlTtCheck(number < state_.definitions.maxFunctions);
    const tvlTtDefinition_t body = recordBody();
    std::vector<tvlTtDefinition_t>& functions = state_.definitions.functions;
    // Growing the table is paid for: with 3 functions known, number 10 costs 7 and leaves 7
    // entries without a program, which call refuses. A lower number defined later does not shrink
    // the table.
    spend(number - std::min<size_t>(number, functions.size()));
    functions.resize(std::max<size_t>(functions.size(), number + 1));
    functions[number] = body;
}

void tvlTtExecContext_t::defineInstruction() {
    const uint8_t opcode = uint8_t(pop());
    tvlTtDefinition_t body = recordBody();
    body.opcode = opcode;
    std::vector<tvlTtDefinition_t>& instructions = state_.definitions.instructions;
    // The earlier definition goes first, so replacing one still works when the table is full.
    std::erase_if(instructions, [&](const tvlTtDefinition_t& other) { return other.opcode == opcode; });
    tvlTtCheck(instructions.size() < state_.definitions.maxInstructions);
    instructions.push_back(body);
}

void tvlTtExecContext_t::call(int32_t function, int32_t times) {
    // A copy, since an FDEF inside the function may resize the table.
    const tvlTtDefinition_t body = tvlTtAt(state_.definitions.functions, function);
    tvlTtCheck(!body.program.empty());
    for (; times > 0; --times) {
        // run charges nothing for an empty body, so each round costs one unit by itself.
        spend(1);
        run(body);
    }
}

void tvlTtExecContext_t::callInstruction(uint8_t opcode) {
    const auto found = std::ranges::find(state_.definitions.instructions, opcode, &tvlTtDefinition_t::opcode);
    tvlRequire(found != state_.definitions.instructions.end(), tvlErr::BadInstruction);
    run(*found);
}

// The top of the stack has index 1.
void tvlTtExecContext_t::moveToTop(int32_t index) {
    const std::span<int32_t> top = popBlock(index);
    // Rotating by one turns a, b, c into b, c, a. The values never left the stack memory, so
    // raising the depth again brings them back. The block must not be empty here.
    std::rotate(top.begin(), top.begin() + 1, top.end());
    depth_ += index;
}

void tvlTtExecContext_t::setInstructionControl() {
    const int32_t selector = pop();
    // The value has to carry the bit of its selector: with selector 2, a value of 2 switches on
    // and 1 switches off. Both are popped in any kind of program, even where they have no effect.
    const bool value = (pop() & selector) != 0;
    if (state_.kind == tvlTtProgramKind::ControlValue && (selector == 1 || selector == 2)) {
        (selector == 1 ? graphics_.inhibitGridFit : graphics_.ignoreControlProgram) = value;
    }
}

void tvlTtExecContext_t::pushInfo() {
    // Each selector bit asks one question, and bits not tested here add nothing: selector 3 under
    // a rotated transform gives 0x101.
    const int32_t selector = pop();
    push((selector & 1 ? kEngineVersion : 0) | (selector & 2 && state_.stretch.rotated ? 0x100 : 0) |
         (selector & 4 && state_.stretch.stretched ? 0x200 : 0));
}
