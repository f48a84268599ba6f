#pragma once

#include "common/stream/cmnStream.h"
#include "package/opc/opcPart.h"

// Decides which class represents a part of each type. Readers do not call it: they ask the opcPartCache, which takes
// over the managed parts that it makes. Every operation answers null for a type it does not build or a part it
// cannot make, and none throws. For a managed type (opcIsManagedType) the part must be an opcPartManaged.
class opcPartFactory {
public:
    virtual ~opcPartFactory() = default;

    // A part stored in the package's archive. The base builds the package root and the content types.
    virtual std::unique_ptr<opcPart> create(cmnStringView name, opcPartType_t type, opcPackage& package);
    // A part whose data is the stream. The name may be empty.
    virtual std::unique_ptr<opcPart> create(cmnStringView name, cmnStreamRef stream, opcPartType_t type,
                                            opcPackage& package);
    // A new, empty part for writing.
    virtual std::unique_ptr<opcPart> createNew(opcPartType_t type, opcPackage& package);
};
