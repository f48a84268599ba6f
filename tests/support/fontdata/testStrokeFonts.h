// Stroke fonts of three glyphs.
#pragma once

#include "support/fontdata/testSfnt.h"

// Glyph 0 has no instructions, 1 fits its strokes and its advance, and 2 has a stream of deltas.
testSfnt testFittedStrokeFont();
// Glyph 0 is a stroke, 1 an outline, and 2 a composite of two halved copies of 1.
testSfnt testPackedStrokeFont();
