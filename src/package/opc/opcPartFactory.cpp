/*
 * Builds just the package root and the content types; other requests get null, so a derived
 * factory has to supply the classes for them.
 */
#include "package/opc/opcPartFactory.h"

#include "common/cmnErrorWatch.h"
#include "package/opc/opcContentTypes.h"
#include "package/opc/opcRoot.h"

std::unique_ptr<opcPart> opcPartFactory::create(cmnStringView, opcPartType_t type, opcPackage& package) try {
    switch (type) {
        case opcPartType_t::Root: return std::make_unique<opcRoot>(package);
        case opcPartType_t::ContentTypes: return std::make_unique<opcContentTypes>(package);
        default: return nullptr;
    }
} catch (const std::exception&) {
    // A std::exception from an allocation or a constructor ends here, whatever its cause, and the
    // caller sees only null.
    cmnOutOfMemoryNote();
    return nullptr;
}

std::unique_ptr<opcPart> opcPartFactory::create(cmnStringView, cmnStreamRef, opcPartType_t, opcPackage&) {
    return nullptr;
}

std::unique_ptr<opcPart> opcPartFactory::createNew(opcPartType_t, opcPackage&) { return nullptr; }
