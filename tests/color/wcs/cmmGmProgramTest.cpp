/*
 * Tests the gamut mapping programs, first their operations one by one and then whole procedures
 * read from XML. operate calls an operation directly with real values. programOf turns a
 * procedure's text into a program, and run passes one color through it, encoding before and
 * decoding after. The expected numbers can be worked out by hand, and the last test lists
 * procedures that must be refused while the program is being built, before any color is evaluated.
 */
#include "color/core/spaces/cmmCam02.h"
#include "color/wcs/gamutmap/cmmGmOperations.h"
#include "color/wcs/xml/cmmXmlParser.h"
#include "support/color/testColor.h"
#include "testWcs.h"

namespace {

using testing::ElementsAre;
using enum cmmStatus_t;

cmmGmProgram programOf(const std::string& procedure) {
    const std::vector<uint8_t> bytes = testBytes(procedure);
    cmmMemStream stream(bytes);
    return cmmGmProgram(cmmXmlParseTree(stream).children.front());
}

// In real values.
testLevels run(cmmFunctor& program, testLevels color) {
    // The program takes and returns encoded levels, where lightness 100 is 255 and a and b are
    // shifted by 128, though its own arithmetic is in real values. Encoding and evaluation both
    // work in place.
    cmmGmLabEncode(color.data(), color.data());
    program.evaluate(color, color);
    return {color[0] / 2.55f, color[1] - 128, color[2] - 128};
}

std::string call(const std::string& name, const std::string& operands = "") {
    return testFunctor("Call", "InfoText='" + name + "'", operands);
}

// Operations marked kCmmGmXDim give as many results as they have operands, so the result is sized
// from the operands for those. The id must exist, since the definition is used without a check.
testLevels operate(std::string_view id, const testLevels& operands) {
    const cmmGmFunctorDef_t* definition = cmmGmFunctorFind(id);
    testLevels result(definition->outputs == kCmmGmXDim ? operands.size() : definition->outputs);
    definition->evaluate(operands, result);
    return result;
}

// Select counts from 0 behind its index, so 1 picks 20, while -1 picks the index itself and
// anything past the end gives 0. Comparisons and logic give 0 for true and 1 for false: 2 < 2
// gives 1, and And with NAN is false because NAN is not 0. Divide keeps the divisor at least 1e-6
// from zero with its sign, so 1e-4 by -1e-7 gives -100 and not -1000.
TEST(cmmGmOperations, GiveTheirFormulas) {
    const struct {
        std::string_view id;
        testLevels operands, result;
    } kCases[] = {
        {"Select", {1, 10, 20}, {20}},
        {"Select", {-1, 10, 20}, {-1}},
        {"Select", {2, 10, 20}, {0}},
        {"Select", {1e30f, 10, 20}, {0}},
        {"Multiply", {2, 3, 4}, {24}},
        {"Divide", {1e-4f, -1e-7f}, {-100}},
        {"Max", {2, 5, 3}, {5}},
        {"Min", {2, 5, 3}, {2}},
        {"Less", {2, 2}, {1}},
        {"LessOrEqual", {2, 2}, {0}},
        {"More", {3, 2}, {0}},
        {"MoreOrEqual", {1, 2}, {1}},
        {"Or", {0, 5}, {0}},
        {"And", {0, NAN}, {1}},
        {"Gamma", {-8, 1.0f / 3}, {-2}},
        {"Clip", {-1, 7, 300}, {0, 7, 255}},
        {"Contrast", {0.75f, 0.5f, 0.25f}, {0.8034f}},
        {"Lab2Lch", {50, 0, -10}, {50, 10, 270}},
        {"Jch2Jab", {50, 10, 180}, {50, -10, 0}},
        {"sRGB2XYZ", {255, 255, 255}, {0.9642f, 1, 0.8249f}},
        {"XYZ2Lab", {0.9642f / 8, 0.125f, 0.8249f / 8}, {42, 0, 0}},
        {"XYZ2Luv", {0.9642f, 1, 0.8249f}, {100, -0.5f, -0.5f}},
        // The reference is one unit of lightness from the centre, so the weight is 1/2.
        {"ColorShift",
         {40, 10, 0, 51, 30, 90, 50, 30, 450, 60, 10, -90, 0.693147f, 0, 0, 0, 0, 0},
         {50, 7.0711f, 315, 51, 30, 90}},
        // Half the centre's chroma moves the target half way to white.
        {"ColorShift", {40, 10, 0, 0, 15, 0, 50, 30, 90, 60, 10, 180, 0, 0, 0, 0, 0, 0}, {80, 5, 180, 0, 15, 0}},
    };
    for (const auto& c : kCases) {
        EXPECT_THAT(operate(c.id, c.operands), testNear(c.result, 1e-3f)) << c.id << ", case " << &c - kCases;
    }
}

// The operands from 6, 9 and 12 hold three colors, and the second equals the color at 3. That one
// decides, so the first color becomes the target at 18, while the color at 3 passes through
// unchanged.
TEST(cmmGmOperations, PureColorTakesTheTargetOfTheDominantPrimary) {
    testLevels operands = {60, 5, 5,  70,  -50, 40, 45, 70, 40, 70, -50, 40, 25, -10, -60, 1,
                           0,  0, 66, -30, 20,  3,  0,  0,  0,  0,  0,   1,  1,  1,   0.5f};
    EXPECT_THAT(operate("PureColor", operands), testNear({66, -30, 20, 70, -50, 40}, 0.02f));
    // Now the first two of the three colors are the same, and the input must come back untouched.
    std::copy_n(&operands[6], 3, &operands[9]);
    EXPECT_THAT(operate("PureColor", operands), ElementsAre(60, 5, 5, 70, -50, 40));
}

// (L, a, b) to (a + b, L, (L - k) / 2): the lists widen in place, and the calls come before their targets.
const std::string kMixed = testProcedure(
    testElement("Parallel", testSplit(1, 2) + testFunctor("Add", "XDim='2'")) +
    testElement("Distribute", testFunctor("Select", "", testValue({2}) + testSplit(3, 3)) + testSplit(1, 1) +
                                  call("half", testFunctor("Difference", "", testSplit(1, 1) + call("k")))) +
    "<!-- the definitions, and then what drops their values again -->" + testValue({10}, "k") +
    testFunctor("Divide", "InfoText='half'", testSplit(1, 1) + testValue({2})) + testSplit(1, 0));

TEST(cmmGmProgram, ListsAndCallsGiveTheClosedFormula) {
    cmmGmProgram program = programOf(kMixed);
    // 7 + 20 is 27, the lightness 50 moves to second place, and (50 - 10) / 2 is 20.
    EXPECT_THAT(run(program, {50, 7, 20}), testNear({27, 50, 20}, 1e-4f));
    cmmGmProgram copy = program;
    copy.setValue("k", testLevels{30});
    // Setting a name the program does not have is ignored, whereas a wrong number of values for a
    // known name is refused below.
    copy.setValue("absent", testLevels{1, 2, 3});
    EXPECT_THAT(run(copy, {40, -7, 20}), testNear({13, 40, 5}, 1e-4f));
    // The input is limited before the program sees it: 400 becomes 100 and -300 becomes -128, so
    // the sum is 7 - 128 = -121. The result itself is not limited. The last value, (100 - 10) / 2
    // = 45, also shows that changing k in the copy left this program alone.
    EXPECT_THAT(run(program, {400, 7, -300}), testNear({-121, 100, 45}, 1e-4f));
    EXPECT_EQ(testStatusOf([&] { copy.setValue("k", testLevels{1, 2, 3}); }), BadArgument);
}

TEST(cmmGmProgram, ACurveTakesItsPointsFromItsOperandsAndAWatchReports) {
    // The points are pairs, (0, 10) and (100, 60), and a spline through two points is a straight
    // line, so 50 gives 35 and 20 gives 20. The curve uses up one value and the other two pass by
    // it.
    cmmGmProgram program = programOf(testProcedure(
        testFunctor("Curve", "Type='CubicSpline' XDim='1' Size='2'", testValue({0, 10, 100, 60}) + testSplit(1, 1)) +
        testFunctor("Watch", "YDim='3' Line='12'")));
    testLevels watched;
    program.setWatchHook([&](int32_t line, cmmInput_t values) { watched = {float(line), values[0], values[2]}; });
    EXPECT_THAT(run(program, {50, 1, 2}), testNear({35, 1, 2}, 1e-4f));
    EXPECT_THAT(run(program, {20, 1, 3}), testNear({20, 1, 3}, 1e-4f));
    // The hook overwrites watched on every call, so this is the second color, as it was after the
    // curve.
    EXPECT_THAT(watched, testNear({12, 20, 3}, 1e-4f));
}

TEST(cmmGmProgram, MalformedProgramsAreRefused) {
    std::string doubling = testFunctor("Add", "InfoText='0' XDim='1'");
    std::string chain;
    for (int i = 1; i < 2000; ++i) {
        const std::string name = "InfoText='" + std::to_string(i) + "'";
        // Each step calls the one before it twice, so expanding step 59 would take 2^59 copies of
        // step 0. The chain instead calls one step ahead, almost 2000 levels deep. Neither has a
        // cycle, so both must be stopped by limits on size or depth.
        doubling += i < 60 ? testFunctor("Add", name, call(std::to_string(i - 1)) + call(std::to_string(i - 1))) : "";
        chain += testFunctor("Add", name, i < 1999 ? call(std::to_string(i + 1)) : "");
    }
    const std::pair<std::string, cmmStatus_t> kCases[] = {
        {testElement("Procedure", testElement("ObjectList", "", "Type='4'")), UnresolvedReference},
        {testProcedure(testFunctor("Unknown")), UnresolvedReference},
        {testProcedure(call("deep") + testElement("Serial", testValue({1}, "deep"))), UnresolvedReference},
        {testProcedure(testFunctor("Add", "InfoText='a'", call("b")) + testFunctor("Add", "InfoText='b'", call("a"))),
         UnresolvedReference},
        {testProcedure(testFunctor("ColorShift")), BadArgument},
        {testProcedure(testFunctor("PureColor", "", testValue(testLevels(30)))), BadArgument},
        {testProcedure(testFunctor("Max")), BadArgument},
        {testProcedure(testFunctor("Curve", "Type='Bezier' XDim='1' Size='2'")), BadArgument},
        {testProcedure(testFunctor("Curve", "XDim='1' Size='1'", testValue({1, 2, 3}))), BadArgument},
        {testProcedure(testFunctor("Value", "YDim='2000000000'")), BadArgument},
        {testProcedure(testFunctor("Split", "XDim='-1'")), BadArgument},
        {testProcedure(testElement("Parallel", testSplit(2, 1) + testSplit(2, 1))), BadArgument},
        {testElement("Procedure", testElement("ObjectList", testSplit(3, 4), "Type='3'")), BadArgument},
        {testProcedure(doubling), BadArgument},
        {testProcedure(chain), BadArgument},
    };
    for (const auto& c : kCases) {
        // Only the index is printed, because the last two procedures are very long.
        EXPECT_EQ(testStatusOf([&] { programOf(c.first); }), c.second) << &c - kCases;
    }
}

}  // namespace
