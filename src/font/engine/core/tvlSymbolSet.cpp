/*
 * Finds a symbol set by walking the entries in stored order, with their count and size read from
 * the table's header; the first match wins.
 */
#include "font/engine/core/tvlSymbolSet.h"

std::optional<tvlSymbolSet_t> tvlSymbolSet_t::find(cmnByteView table, uint16_t id) {
    constexpr size_t kHeaderSize = 8;
    if (table.size() < kHeaderSize) {
        return std::nullopt;
    }
    const size_t entrySize = table.u16(6);
    for (size_t i = 0; i < table.u16(4); ++i) {
        const cmnByteView entry = table.clipped(kHeaderSize + i * entrySize, entrySize);
        if (entry.has(0, 2) && entry.u16le(0) == id) {
            return tvlSymbolSet_t(table, entry);
        }
    }
    return std::nullopt;
}
