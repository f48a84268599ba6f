/*
 * Runs small TrueType programs on a five-point outline and checks the number each leaves on the
 * stack, the points it moves or the fault it raises. A Machine holds the settings, points and
 * memory that tvlTtExecute works on, while the stack, budget, graphics state and definitions are
 * made anew for each run. Storage, control values and moved points therefore carry over from one
 * run of a Machine to the next. The tables of cases build a fresh Machine for each program. The
 * last two tests give the Machine a pen and drive kStrokeFit.
 */
#include "font/engine/truetype/hint/tvlTtInterpreter.h"

#include "support/fontdata/testProgram.h"
#include "testEngine.h"

namespace {

using Program = std::vector<testStep>;
using Points = std::vector<tvlPoint_t>;

// The second value of a step selects the variant of its instruction; here 0 turns both vectors to
// the y axis.
const testStep kAlongY(kSVTCA, 0);
// Raises a failure unless a program defines it with kIDEF. Adding 0 to an opcode, as some cases
// do, makes it a number to push and not a step to run.
constexpr tvlTtOpcode kUndefined = tvlTtOpcode(0x93);

// At 16 pixels to an em of 1,024 units, where a unit is 1/64 pixel.
struct Machine {
    explicit Machine(const std::vector<Points>& outline = {{{95, 0}, {95, 200}, {150, 260}, {205, 200}, {205, 0}}}) {
        for (const Points& contour : outline) {
            // Has to come before the points are added, as the size reached so far is the index of
            // the contour's first point.
            contours.push_back({int32_t(points.size()), int32_t(contour.size())});
            for (const tvlPoint_t point : contour) {
                points.push_back({point, point, point, true});
            }
        }
        // These four points belong to no contour. After the default outline they are points 5 to
        // 8, and the 600 between the first two is the advance.
        for (const int32_t x : {0, 600, 0, 95}) {
            points.push_back({{x, 0}, {x, 0}, {x, 0}});
        }
    }

    void run(const Program& steps) {
        const testData program = testProgram(steps);
        const tvlTtScale_t scale(matrix, 1024, false);
        const tvlTtStretch_t stretch(scale.normalized());
        tvlTtGraphicsState_t graphics;
        // Functions 0 to 3 and a single instruction can be defined; StopsAtItsBounds goes just
        // past these numbers.
        tvlTtDefinitions_t definitions{.maxFunctions = 4, .maxInstructions = 1};
        std::vector<int32_t> stack(32);
        int64_t budget = 10'000;
        tvlTtExecute(
            {kind, scale, stretch, compensation, pen ? &*pen : nullptr, graphics, definitions, memory, stack, budget},
            program, {points, contours});
    }

    // Saves the top of the stack in word 7 of storage, which outlives the run: with v on top, 7
    // and kSWAP put the index below v, as kWS wants them. This needs eight words of storage, so it
    // does not go together with withPen, which leaves five.
    int32_t result(Program steps) {
        steps.insert(steps.end(), {7, kSWAP, kWS});
        run(steps);
        return memory.storage[7];
    }

    // The points that have moved.
    std::string moves(const Program& steps) {
        // Compares with the scaled positions and not with those before the run, so a Machine that
        // is used again also lists its earlier moves.
        run(steps);
        std::string text;
        for (size_t i = 0; i < points.size(); ++i) {
            if (points[i].current != points[i].scaled) {
                text += cmnFormat("%u:%d,%d ", i, points[i].current.x, points[i].current.y);
            }
        }
        return text;
    }

    Machine& withPen(int32_t pixels) {
        pen = {16, kTvlDefaultStrokeWeight};
        // The first two words hold the width of the pen in 1/64 pixel, 128 for 2 pixels.
        memory.storage = {64 * pixels, 64 * pixels, 0, kTvlTtStrokeWordSet, 0};
        return *this;
    }

    tvlTtProgramKind kind = tvlTtProgramKind::ControlValue;
    tvlTtMatrix_t matrix{16 << 16, 0, 0, 16 << 16};
    int32_t compensation = 0;
    std::optional<tvlTtPen_t> pen;
    // Twelve twilight points are three more than the nine of the glyph zone, so that an index of
    // 11 is valid in one zone only.
    tvlTtMemory_t memory{std::vector<int32_t>(8), {100, 128, 400}, std::vector<tvlTtPoint_t>(12)};
    std::vector<tvlTtPoint_t> points;
    std::vector<tvlTtContour_t> contours;
};

// Quotients are cut toward zero, 101 * 64 / 192 = 33.67 giving 33, while products round, -96 * 33
// / 64 = -49.5 giving -50. kODD and kEVEN round to whole pixels even after kROFF, so 95 counts as
// 1 and 96 as 2. With 0x98, kSROUND has a period of 128, a phase of 32 and a threshold of 64: 100
// - 32 + 64 = 132 is cut to 128, and the phase makes it 160.
TEST(tvlTtInterpreter, Computes) {
    // The branch that is skipped holds a pushed word made of the bytes of kEIF and kELSE, which
    // must be passed over as data. A kLOOPCALL count of -1 runs nothing, so 1 doubled once and
    // then four times stays at 32. In kDELTAC1, 0x7F applies at 9 + 7 = 16 pixels to the em and
    // adds eight steps of 8, taking 128 to 192, while 0x8F waits for 17 pixels.
    const std::pair<Program, int32_t> kCases[] = {
        {{7, 9, kSUB}, -2},
        {{100, 192, kDIV}, 33},
        {{101, 192, kDIV}, 33},
        {{-101, 192, kDIV}, -33},
        {{0, 0, kDIV}, -INT32_MAX},
        {{-96, 33, kMUL}, -50},
        {{-1, kFLOOR}, -64},
        {{1, kCEILING}, 64},
        {{kROFF, 95, kODD, 96, kEVEN, kAND}, 1},
        {{3, 4, kLT, 4, 4, kGT, kSUB}, 1},
        {{-3, 2, kMAX, kNEG, -1, kMIN, kABS}, 2},
        {{1, 2, 3, kROLL}, 1},
        {{1, 2, 3, 3, kCINDEX, kDEPTH, kADD}, 5},
        {{1, 2, 3, 2, kMINDEX, kPOP}, 3},
        {{5, 0, kMINDEX, kDEPTH}, 2},

        {{31, kROUND}, 0},
        {{-32, kROUND}, -64},
        {{kRTHG, 0, kROUND}, 32},
        {{kRTHG, -1, kROUND}, -32},
        {{kRTDG, 47, kROUND}, 32},
        {{kRDTG, -127, kROUND}, -64},
        {{kRUTG, 65, kROUND}, 128},
        {{0x98, kSROUND, 100, kROUND}, 160},
        {{0x71, kSROUND, 10, kROUND}, 48},
        {{0x44, kS45ROUND, 100, kROUND}, 91},

        {{0, kIF, kEIF << 8 | kELSE, 1, kIF, kELSE, kEIF, kELSE, 2, kEIF}, 2},
        {{1, kIF, 3, kELSE, 4, kEIF}, 3},
        {{5, 2, kJMPR, kNEG, 1, kJMPR}, 5},
        {{5, 2, 0, kJROT, kNEG, 2, 0, kJROF, kABS}, -5},
        {{3, kFDEF, kDUP, kADD, kENDF, 1, 3, kCALL, 4, 3, kLOOPCALL, -1, 3, kLOOPCALL}, 32},
        {{kUndefined + 0, kIDEF, 11, kENDF, kUndefined}, 11},
        {{kGetAdvance + 0, kIDEF, 11, kENDF, kGetAdvance}, 600},

        {{2, 77, kWS, 2, kRS}, 77},
        {{0, 512, kWCVTF, 0, kRCVT}, 512},
        {{0x7F, 1, 0x8F, 1, 2, kDELTAC1, 1, kRCVT}, 192},
        {{kMPPEM, kMPS, kADD}, 17},
        {{7, kGETINFO}, 1},
        {{0, 0, kSPVTL, kGPV, kPOP}, 0x4000},
        {{2, 1, kSPVTL, kGPV}, 12078},
        {{1, 0, {kSFVTL, 1}, kGFV, kPOP}, -0x4000},
        {{0x2000, 0x2000, kSPVFS, 3, kGC}, 286},
        {{4, 64, kSHPIX, 4, 0, kMD, 4, 0, {kMD, 1}, kSUB}, 64},
        // In the twilight zone, beyond the last point of the glyph zone.
        {{0, kSZPS, 0, 0, {kMIAP, 1}, 11, 1, kMIRP, 11, kGC}, 256},
        {{0, kSZPS, 1, 2, kMIAP, 1, 0, {kMD, 1}}, 400},
    };
    // The message gives the index in the table, as the programs have no names.
    for (const auto& c : kCases) {
        EXPECT_EQ(Machine().result(c.first), c.second) << "case " << &c - kCases;
    }
}

TEST(tvlTtInterpreter, SeesTheTransform) {
    Machine machine;
    // Control values are kept at the larger of the two scales. Along x, 400 is therefore read as
    // 200, and 70 written along x is read as 140 along y. The write replaces value 2, so the plain
    // read has to come first.
    machine.matrix = {8 << 16, 0, 0, 16 << 16};
    EXPECT_EQ(machine.result({kMPPEM}), 8);
    EXPECT_EQ(machine.result({2, kRCVT}), 200);
    EXPECT_EQ(machine.result({2, 70, kWCVTP, kAlongY, 2, kRCVT}), 140);
    machine.matrix = {16 << 16, 0, 0, 7 << 16};
    // Scaled by 7 / 16 the 1 would round to 0, and a program that keeps flags among its control
    // values would lose it.
    EXPECT_EQ(machine.result({2, 1, kWCVTP, kAlongY, 2, kRCVT}), 1) << "a flag";
    EXPECT_EQ(machine.result({6, kGETINFO}), 0x200);
    machine.matrix = {16 << 16, 16 << 16, -16 << 16, 16 << 16};
    EXPECT_EQ(machine.result({6, kGETINFO, kMPPEM, kADD}), 0x100 + 32);
    machine.matrix = {1 << 16, 0, 0, 16 << 16};
    EXPECT_EQ(machine.moves({0, 64, kSHPIX}), "");

    Machine inky;
    inky.compensation = 10;
    // Variant 1 moves away from zero, -5 - 10, and variant 2 toward it, where 5 - 10 stops at 0
    // instead of changing sign.
    EXPECT_EQ(inky.result({-5, {kNROUND, 1}}), -15);
    EXPECT_EQ(inky.result({5, {kNROUND, 2}}), 0);
}

// Few positions lie on the grid, so that rounding shows: kMDAP takes point 0 from 95 to 64, and
// kMDRP adds the distance of 110, rounded to 128, for 192. With 0x04, kMIRP uses a control value
// only if it is close to the measured distance: 128 replaces 110, but 400 does not. Without that
// flag 95 + 400 = 495 stands.
TEST(tvlTtInterpreter, MovesPoints) {
    // A loop count of 0 lasts for one instruction, so the first kSHPIX moves nothing and the
    // second moves point 0 by 5. If both reference points of kIP start at the same x, the point
    // takes over the shift of the first, -10. With the freedom vector at right angles to the
    // projection, kSCFS moves by the plain difference, 100 - 95 = 5. A kSDS of 35 acts as 3,
    // making a step of 64 / 8 = 8.
    const std::pair<Program, const char*> kCases[] = {
        {{0, {kMDAP, 1}, 4, {kMDRP, 0x04}}, "0:64,0 4:192,0 "},
        {{1, {kMDRP, 0x08}}, "1:159,200 "},
        {{130, kSSW, 30, kSSWCI, 4, kMDRP}, "4:225,0 "},
        {{4, 1, {kMIRP, 0x04}}, "4:223,0 "},
        {{4, 2, {kMIRP, 0x04}, 3, 2, kMIRP}, "3:495,200 4:223,0 "},
        {{4, kSRP0, 0, 1, kMIRP, kFLIPOFF, 1, 1, kMIRP}, "0:77,0 1:333,200 "},
        {{0, 1, {kMIAP, 1}, 1, 2, {kMIAP, 1}}, "0:128,0 1:64,200 "},
        {{4, 50, {kMSIRP, 1}, 3, kALIGNRP}, "3:145,200 4:145,0 "},
        {{0, 2, kALIGNPTS}, "0:122,0 2:122,260 "},
        {{2, 0, 3, 1, 4, kISECT}, "2:150,100 "},
        {{2, 0, 1, 4, 3, kISECT}, "2:150,100 "},
        {{0, 0, 1, 1, 3, kISECT}, "0:95,200 "},
        {{2, 1, kSFVTL, 2, 205, kSCFS}, "2:205,320 "},
        {{kSFVTCA, 0, 100, kSCFS}, "0:95,5 "},
        {{0, {kMDAP, 1}, 1, 3, 2, kSLOOP, {kSHP, 1}}, "0:64,0 1:64,200 3:174,200 "},
        {{0, {kMDAP, 1}, 1, {kSHZ, 1}}, "0:64,0 1:64,200 2:119,260 3:174,200 4:174,0 "},
        {{0, 0, kSLOOP, 64, kSHPIX, 5, kSHPIX}, "0:100,0 "},
        {{4, 110, kSHPIX, 4, kSRP2, 2, kIP}, "2:205,260 4:315,0 "},
        {{0, -10, kSHPIX, 1, kSRP2, 2, kIP}, "0:85,0 2:140,260 "},
        {{1, {kMDAP, 1}, 3, 19, kSHPIX, {kIUP, 1}}, "0:64,0 1:64,200 2:144,260 3:224,200 4:224,0 "},
        {{kAlongY, 2, 4, kSHPIX, kIUP, {kIUP, 1}}, "0:95,4 1:95,204 2:150,264 3:205,204 4:205,4 "},
        {{2, 4, kSHPIX, 2, kUTP, {kIUP, 1}}, "2:154,260 "},

        {{0x6F, 0, 0x7F, 1, 0x70, 2, 0x7F, 7, 0x7F, 99, 5, kDELTAP1}, "1:159,200 2:86,260 "},
        {{0x8F, 0, 0x7F, 1, 2, kDELTAP1}, ""},
        {{0, kSDB, 35, kSDS, 0x08, 7, 1, kDELTAP2}, "7:8,0 "},
        {{0x68, 0x78, 2, 3, 1, kDeltaContour}, "0:103,0 1:103,200 2:158,260 3:213,200 4:213,0 "},
        {{0x68, 1, 3, 1, kDeltaContour}, ""},
        {{0x78, 1, 4, kDeltaEdge}, "3:213,200 4:213,0 "},
        {{kAlongY, 0x78, 1, 1, kDeltaEdge}, "1:95,208 "},
        {{kAlongY, 0x78, 1, 1, kDeltaAligned}, "1:95,208 3:205,208 "},
        {{1, kFLIPPT, 0x78, 1, 1, kDeltaAligned}, ""},
        {{0, kStrokeFit}, ""},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(Machine().moves(c.first), c.second) << "case " << &c - kCases;
    }
}

TEST(tvlTtInterpreter, StopsAtItsBounds) {
    // Word 8, control value 3, point 9, contour 1 and function 4 are each one past the last in
    // Machine. The jumps backward end by filling the stack or using up the budget. Calling an
    // empty function 30,000 times must exceed the budget of 10,000, so a call has to cost
    // something even if its body does nothing.
    const Program kCases[] = {
        {kPOP},
        {1, kDUP, -4, kJMPR},
        {-3, kJMPR},
        {100, kJMPR},
        {8, kRS},
        {3, 0, kWCVTP},
        {9, kMDAP},
        {9, 0, kMIRP},
        {2, kSZP0},
        {1, kSHC},
        {5, kDELTAP1},
        {0, kIF},
        {kNPUSHB},
        {0, kFDEF},
        {4, kFDEF, kENDF},
        {1, kFDEF, kENDF, 0, kCALL},
        {0, kFDEF, 0, kCALL, kENDF, 0, kCALL},
        {0, kFDEF, kENDF, 30000, 0, kLOOPCALL},
        {0x91, kIDEF, kENDF, 0x92, kIDEF, kENDF},
    };
    for (const Program& program : kCases) {
        EXPECT_THROW(Machine().run(program), tvlTtProgramFault) << "case " << &program - kCases;
    }
    Machine glyph;
    // Functions can be defined in the ControlValue program, the default here, but not in that of a
    // glyph.
    glyph.kind = tvlTtProgramKind::Glyph;
    EXPECT_THROW(glyph.run({0, kFDEF, kENDF}), tvlTtProgramFault);
    for (const tvlTtOpcode opcode : {kENDF, kReserved, kUndefined}) {
        EXPECT_THROW(Machine().run({opcode}), tvlFailure);
    }
}

TEST(tvlTtStrokeFit, SnapsCentreLinesForThePen) {
    const std::vector<Points> strokes = {{{100, 10}, {100, 300}, {150, 250}, {200, 10}}};
    // An odd pen has its centre line on pixel centres, 96 being 1.5 pixels, and an even one on
    // pixel edges, 128 being 2, so that the ink fills whole pixels.
    EXPECT_EQ(Machine(strokes).withPen(1).moves({0, kStrokeFit}), "0:96,32 1:96,288 2:160,244 3:224,32 ");
    EXPECT_EQ(Machine(strokes).withPen(2).moves({0, kStrokeFit}), "0:128,0 1:128,320 2:160,265 3:192,0 ");

    // The x-height would round to a pixel below the cap height, and is pushed down.
    Machine zoned({{{100, 0}, {100, 380}}, {{164, -5}, {164, 300}, {290, 300}, {290, -5}}});
    zoned.memory.controlValues = {390, 380, 300, 310, 0, -10, 0, 0, 0, 0, 0, 0};
    // Works on a copy, since the next check needs the points of zoned where they were. The cap
    // height of 380 goes to 384, and 300 ends at 256 instead of 320.
    EXPECT_EQ(Machine(zoned).withPen(2).moves({3, kStrokeFit}),
              "0:128,0 1:128,384 2:192,0 3:192,256 4:320,256 5:320,0 ");
    // The bearings of 100 and 310 and the width of 190 are rounded one by one.
    EXPECT_THAT(zoned.withPen(2).moves({1, kStrokeFit}), testing::EndsWith("5:320,0 7:640,0 "));
}

TEST(tvlTtStrokeFit, ReadsTheDeltaStream) {
    const auto movesOf = [](const char* bits, int start, int shortcut = 0) {
        // The extra zero byte completes the last word when the bits fill an odd number of bytes.
        const testData stream = testBits(bits) + testData(1);
        Program program;
        // Pushes the last word first, which leaves the start of the stream nearest the top, right
        // below the operands.
        for (size_t word = stream.size() / 2; word-- > 0;) {
            program.push_back(cmnByteView(stream).i16(2 * word));
        }
        program.insert(program.end(), {shortcut, start, 8, -8, 253, kStrokeFit, 0, kDEPTH, kSHPIX});
        return Machine().withPen(1).moves(program);
    };
    // The last SHPIX shows by 1 that the stack was emptied. A shift passes over 0.
    EXPECT_EQ(movesOf("01 111, 111, 10 001 011, 00100", 16), "0:96,0 1:87,200 3:213,200 4:213,0 ");
    EXPECT_EQ(movesOf("01 111, 00101 11, 110, 01 011, 110", 12), "0:96,0 2:142,260 ");
    EXPECT_EQ(movesOf("01 111, 110", 17), "0:96,0 ");
    EXPECT_EQ(movesOf("0010000000000000 000, 01 001, 00100", 3 << 9, 16 << 10 | 1), "0:96,0 4:197,0 ");
}

}  // namespace
