#pragma once

#include "font/engine/truetype/hint/tvlTtOpcodes.h"
#include "support/fontdata/testSfnt.h"

// One step of a TrueType program: an instruction, or a number to push (three bytes).
struct testStep {
    testStep(int number) : bytes(testData{kPUSHW} + testWords({number})) {}
    testStep(tvlTtOpcode opcode, int flags = 0) : bytes{uint8_t(opcode + flags)} {}

    testData bytes;
};

inline testData testProgram(const std::vector<testStep>& steps) {
    testData program;
    for (const testStep& step : steps) {
        program = program + step.bytes;
    }
    return program;
}
