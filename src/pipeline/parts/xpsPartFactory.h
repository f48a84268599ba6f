/*
 * Declares the factory through which parts are made from a name, from a stream or from nothing.
 */
#pragma once

#include "package/opc/opcPartFactory.h"
#include "pipeline/layout/content/xpsContentLoader.h"

// Makes the parts of one job's packages.
class xpsPartFactory : public opcPartFactory {
public:
    std::unique_ptr<opcPart> create(cmnStringView name, opcPartType_t type, opcPackage& package) override;
    std::unique_ptr<opcPart> create(cmnStringView name, cmnStreamRef stream, opcPartType_t type,
                                    opcPackage& package) override;
    std::unique_ptr<opcPart> createNew(opcPartType_t type, opcPackage& package) override;

private:
    // Passed by address to tickets made by either create(), but not to those of createNew().
    xpsContentLoader ticketContent_;
};
