#include "package/opc/opcPartMemory.h"

#include "package/opc/opcPackage.h"

uint64_t opcPartMemoryLimit(const opcPackage& package, cmnStringView name) {
    constexpr uint64_t kPerStoredByte = 256;
    uint64_t stored = 0, size = 0;
    package.archive().partSize(name, stored, size);
    return kOpcPartMemory + kPerStoredByte * std::min<uint64_t>(stored, UINT32_MAX);
}
