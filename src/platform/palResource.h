// Resources: named blocks of bytes that are built into a module and stay valid while it is loaded.
#pragma once

#include <xpsfilter/resources.h>

#include <span>

#include "platform/palError.h"

// A module's table of resources (see xpsfilter/resources.h), or kPalThisModule.
using palModule = const void*;
inline constexpr palModule kPalThisModule = nullptr;

// Type and name are texts, or numbers below 65536 cast to pointers. A name is also tried in double quotes.
palError palResourceLoadA(palModule module, const char* type, const char* name, std::span<const uint8_t>& bytes);
palError palResourceLoad(palModule module, const char16_t* type, const char16_t* name, std::span<const uint8_t>& bytes);

// Adds a table to this module's resources during static initialisation; the build's xps_resources() writes these.
class palResourceRegistration {
public:
    explicit palResourceRegistration(std::span<const VnxResource_t> resources) noexcept;

private:
    friend const VnxResource_t* palResourceFind(palModule, const char*, const char*);

    std::span<const VnxResource_t> resources_;
    const palResourceRegistration* next_;
};

// Defines the arrays `symbol` and `symbol_end` around the bytes of a file.
// clang-format off
#define PAL_EMBED_FILE(symbol, path)                                                                         \
    asm(".pushsection .rodata\n.balign 16\n" #symbol ":\n.incbin \"" path "\"\n" #symbol "_end:\n.popsection"); \
    extern "C" __attribute__((visibility("hidden"))) const uint8_t symbol[], symbol##_end[]
// clang-format on
