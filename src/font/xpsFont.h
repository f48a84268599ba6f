#pragma once

#include <optional>
#include <vector>

#include "package/opc/opcPartManaged.h"

// A font part, plain or obfuscated. Whatever reads its data gets the font file as it was before obfuscation.
// Digesting it looks for a font of the device that can stand in for it.
class xpsFont : public opcPartManagedShell {
public:
    // No real font comes near this; a small archive member can claim far more.
    static constexpr uint64_t kMaxSize = 256 << 20;

    // A part of the package's archive. Records and throws for a type that is no font, and for an obfuscated font whose
    // name is no GUID.
    xpsFont(cmnStringView name, opcPartType_t type, opcPackage& package);
    // A part over a seekable stream of the job's own, which cannot be obfuscated.
    xpsFont(cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package);

    // The name of the matching device font, in the settings' memory; null when there is none.
    const cmnString* deviceFont() const;
    // The whole font file, or nothing when it cannot be read.
    std::optional<std::vector<uint8_t>> readAll();
};
