#pragma once

#include "package/opc/opcPartFactory.h"

// Makes the parts of an XPS package. It has no state.
class xpsPartFactory : public opcPartFactory {
public:
    std::unique_ptr<opcPart> create(cmnStringView name, opcPartType_t type, opcPackage& package) override;
    std::unique_ptr<opcPart> create(cmnStringView name, cmnStreamRef stream, opcPartType_t type,
                                    opcPackage& package) override;
    std::unique_ptr<opcPart> createNew(opcPartType_t type, opcPackage& package) override;
};
