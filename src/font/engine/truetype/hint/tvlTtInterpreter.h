/*
 * Holds the state of one program run and the small operations that the instructions are made of.
 * Values go through a stack and a budget that live in the hint state, while vectors, zone pointers
 * and reference points belong to the context and begin at fixed defaults. Distances are measured
 * along the projection vector and points are moved along the freedom vector, so code that changes
 * either has to keep freedomDotProjection_ in step. A context serves one program and everything
 * that program calls.
 */
#pragma once

#include <cstdint>
#include <optional>

#include "font/engine/truetype/hint/tvlTtHintState.h"

// Runs one TrueType program over a zone. Throws tvlFailure for an instruction that does not exist, and
// tvlTtProgramFault when the program breaks a bound; nothing is rolled back.
void tvlTtExecute(const tvlTtHintState_t& state, cmnByteView program, tvlTtZone_t glyph);

// The machine behind tvlTtExecute. Its instructions are spread over the files of this folder by topic.
class tvlTtExecContext_t {
public:
    tvlTtExecContext_t(const tvlTtHintState_t& state, tvlTtZone_t glyph);
    // A copy would keep zone pointers, and a twilight contour, that lead into the old object.
    tvlTtExecContext_t(const tvlTtExecContext_t&) = delete;
    tvlTtExecContext_t& operator=(const tvlTtExecContext_t&) = delete;

    void run(const tvlTtDefinition_t& body);

private:
    static constexpr int32_t kUnit = 0x4000;  // of the 2.14 vectors
    static constexpr tvlPoint_t kXAxis = {kUnit, 0};
    static constexpr tvlPoint_t kYAxis = {0, kUnit};

    // The stack and the budget.
    void push(int32_t value) { tvlTtAt(state_.stack, depth_++) = value; }
    int32_t pop() { return tvlTtAt(state_.stack, --depth_); }
    // The deepest first; valid until the next push.
    std::span<int32_t> popBlock(int64_t count) {
        tvlTtCheck(count >= 0 && count <= depth_);
        spend(size_t(count));
        depth_ -= int32_t(count);
        return state_.stack.subspan(size_t(depth_), size_t(count));
    }
    // The budget may reach 0 but not fall below it. It lies in the state, so nested calls draw on
    // the same amount.
    void spend(size_t work) { tvlTtCheck((state_.budget -= int64_t(work)) >= 0); }
    // Calls `visit` with each of the points that the loop count asks for.
    template <class Visit>
    void forLoopPoints(const tvlTtZone_t& zone, Visit visit) {
        // Points are popped from the top down. A count of 0 or less visits none, and the count is
        // back at 1 afterwards in either case.
        for (; loop_ > 0; --loop_) {
            spend(1);
            visit(zone[pop()]);
        }
        loop_ = 1;
    }

    // Decoding and flow: tvlTtInterpreter.cpp.
    uint8_t fetch() { return tvlTtAt(code_, int32_t(position_++)); }
    void execute(uint8_t opcode);
    void pushData(uint32_t count, bool words);
    uint8_t skipInstruction();
    void skipBranch(bool stopAtElse);
    void jump(int32_t offset);
    tvlTtDefinition_t recordBody();
    void defineFunction();
    void defineInstruction();
    void call(int32_t function, int32_t times);
    void callInstruction(uint8_t opcode);
    void moveToTop(int32_t index);
    void setInstructionControl();
    void pushInfo();

    // Vectors and measures: tvlTtVectors.cpp.
    static int32_t dot(tvlPoint_t a, tvlPoint_t unit) {
        // On an axis the coordinate is taken as it is, which is exact; other directions need two
        // 2.14 products.
        return unit == kXAxis   ? a.x
               : unit == kYAxis ? a.y
                                : tvlAdd(tvlFixMul(a.x, unit.x, 14), tvlFixMul(a.y, unit.y, 14));
    }
    static tvlPoint_t along(tvlPoint_t unit, int32_t distance) {
        return {tvlFixMul(unit.x, distance, 14), tvlFixMul(unit.y, distance, 14)};
    }
    int32_t project(tvlPoint_t a) const { return dot(a, projection_); }
    int32_t dualProject(tvlPoint_t a) const { return dot(a, dualProjection_); }
    void setVectors(tvlPoint_t projection, tvlPoint_t freedom);
    void setProjection(tvlPoint_t projection);
    void setVectorToLine(uint8_t opcode);
    tvlPoint_t popVector();
    tvlTtZone_t* popZone();
    // Zones are told apart by address, which is why the zone pointers must lead to the members and
    // not to copies.
    bool isTwilight(const tvlTtZone_t* zone) const { return zone == &twilight_; }
    bool inStrokeMode() const;
    int32_t projectionRatio() const;
    int32_t stretched(int32_t value) const {
        return state_.stretch.identity ? value : tvlFixMul(value, projectionRatio());
    }
    int32_t currentPpem() const { return stretched(state_.scale.ppem()); }
    int32_t controlValue(int32_t index) const;
    void writeControlValue();
    int32_t compensation(uint8_t opcode) const;
    int32_t outlineDistance(const tvlTtPoint_t& a, const tvlTtPoint_t& b) const;
    void measureDistance(bool current);

    // Moving points: tvlTtPointOps.cpp.
    tvlPoint_t displacement(int32_t distance) const;
    void shift(tvlTtPoint_t& point, tvlPoint_t by) const;
    void move(tvlTtPoint_t& point, int32_t distance) const { shift(point, displacement(distance)); }
    void setCoordinate();
    void moveDirectAbsolute(bool round);
    void moveIndirectAbsolute(bool round);
    int32_t singleWidthOr(int32_t distance) const;
    int32_t fitDistance(uint8_t opcode, int32_t distance, bool negative) const;
    void placeRelative(int32_t index, int32_t distance, bool setRp0);
    void moveDirectRelative(uint8_t opcode);
    void moveIndirectRelative(uint8_t opcode);
    void moveStackRelative(bool setRp0);
    void alignToReference();
    void alignPoints();
    void intersect();
    void shiftByReference(uint8_t opcode);
    void shiftByPixels();
    void interpolatePoints();
    void interpolateUntouched(bool inX);
    void untouch();
    void flipRange(bool onCurve);

    // Exceptions at single sizes, and the instructions of stroke fonts: tvlTtDeltas.cpp.
    int32_t deltaAmount(int32_t argument) const;
    int32_t deltaSize(int band) const;
    void delta(int band, bool controlValues);
    std::optional<tvlPoint_t> popGroupDelta(int band);
    void deltaContour(int band);
    void deltaAligned(int band, bool edgeOnly);
    void strokeFit();
    void strokeDeltaStream();

    const tvlTtHintState_t& state_;
    // Refers to the settings in the state, so changes such as the rounding mode outlast the
    // context.
    tvlTtGraphicsState_t& graphics_;
    tvlTtContour_t twilightContour_;
    tvlTtZone_t twilight_, glyph_;
    tvlTtZone_t *zp0_ = &glyph_, *zp1_ = &glyph_, *zp2_ = &glyph_;
    int32_t rp0_ = 0, rp1_ = 0, rp2_ = 0;
    int32_t loop_ = 1;
    tvlPoint_t projection_ = kXAxis, dualProjection_ = kXAxis, freedom_ = kXAxis;
    // The dot product of the freedom and projection vectors in 2.14, which displacement divides
    // by. It is 1.0 at first, as both lie on the x axis.
    int32_t freedomDotProjection_ = kUnit;
    // The number of live values and at the same time the index of the next free slot.
    int32_t depth_ = 0;

    std::span<const uint8_t> code_;
    // An index into the whole of `code_` and not into the body being run, so jumps can leave the
    // body.
    uint32_t position_ = 0;
    int callDepth_ = 0;
};
