/*
 * Derives a part's memory allowance from its stored size.
 */
#include "package/opc/opcPartMemory.h"

#include "package/opc/opcPackage.h"

uint64_t opcMemoryLimit(uint64_t storedSize) {
    constexpr uint64_t kPerStoredByte = 256;
    // 2 MiB stored allow 512 MiB; capping at UINT32_MAX keeps the product from overflowing.
    return std::max(kOpcPartMemory, kPerStoredByte * std::min<uint64_t>(storedSize, UINT32_MAX));
}

uint64_t opcPartStoredSize(const opcPackage& package, cmnStringView name) {
    uint64_t stored = 0, size = 0;
    package.archive().partSize(name, stored, size);
    return std::min(stored, package.archive().knownSize());
}
