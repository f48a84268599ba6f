// The ways of opening a part or a member for reading.
#pragma once

#include "common/stream/cmnStream.h"

// Front to back. A deflated member cannot seek beyond its buffer.
inline constexpr cmnStreamAccessFlags kOpcRead = cmnStreamAccess::Read;
// With free seeking. A deflated member is inflated into the backing store first.
inline constexpr cmnStreamAccessFlags kOpcReadRandom = cmnStreamAccess::Read | cmnStreamAccess::Random;
// Front to back; an interleaved part pauses after the last piece that has arrived, until pieceNext() is called.
inline constexpr cmnStreamAccessFlags kOpcReadArrived = cmnStreamAccess::Read | cmnStreamAccess::NoWalk;

// How many further members of an archive that is still arriving a lookup may walk; 0 asks only the known ones.
inline constexpr uint32_t kOpcUnlimitedSteps = 0xFFFFFFFF;
