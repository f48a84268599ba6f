// Helpers for tests of the colour management module.
#pragma once

#include <gmock/gmock.h>

#include <optional>

#include "color/core/icc/cmmProfile.h"
#include "color/core/stages/cmmFunctor.h"

using testLevels = std::vector<float>;

inline testLevels testEvaluate(cmmFunctor& functor, const testLevels& input) {
    testLevels output(functor.outputs());
    functor.evaluate(input, output);
    return output;
}

inline auto testNear(const testLevels& expected, float tolerance) {
    return testing::Pointwise(testing::FloatNear(tolerance), expected);
}

// The status that an operation fails with; none when it succeeds.
template <class Operation>
std::optional<cmmStatus_t> testStatusOf(Operation&& operation) {
    try {
        operation();
        return std::nullopt;
    } catch (const cmmError& error) {
        return error.status();
    }
}

// The bytes that an object's write() produces.
template <class Object>
std::vector<uint8_t> testWritten(const Object& object) {
    cmmBufferStream stream;
    object.write(stream);
    return stream.take();
}
