// How much memory the content of one part may take. A real part that needs more than a few hundred megabytes is large
// in the archive too; one that is not was made to exhaust the machine.
#pragma once

#include "common/cmnString.h"

class opcPackage;

// What any part may take.
inline constexpr uint64_t kOpcPartMemory = uint64_t(256) << 20;

// That, and more in step with the part's size in the archive. Finding the size may read far into the archive, so ask
// only about a part that needs more than kOpcPartMemory.
uint64_t opcPartMemoryLimit(const opcPackage& package, cmnStringView name);
