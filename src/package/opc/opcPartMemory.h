// How much memory the content of one part may take. A real part that needs more than a few hundred megabytes is large
// in the archive too; one that is not was made to exhaust the machine.
#pragma once

#include "common/cmnString.h"

class opcPackage;

// What any part may take.
inline constexpr uint64_t kOpcPartMemory = uint64_t(256) << 20;

// That, or more in step with so many bytes of an archive.
uint64_t opcMemoryLimit(uint64_t storedSize);

// What a part takes in its archive: the size that it states, as far as the archive really has that much. Finding it may
// read far into the archive, so ask only about a part that needs more than kOpcPartMemory.
uint64_t opcPartStoredSize(const opcPackage& package, cmnStringView name);
