/*
 * Sorts new parts by type, whether they come by name alone or with a stream: images become
 * gphImage, fonts become gphFont, and the base factory makes the rest. The images of one factory
 * share a single budget.
 */
#include "output/cimPartFactory.h"

#include "font/gphFont.h"
#include "image/gphImage.h"
#include "pipeline/xpsMessage.h"

namespace {

using PartPtr = std::unique_ptr<opcPart>;

constexpr const char* kCreate = "cimPartFactory::create";

}  // namespace

PartPtr cimPartFactory::create(cmnStringView name, opcPartType_t type, opcPackage& package) {
    return xpsGuarded(kCreate, [&]() -> PartPtr {
        if (opcIsImageType(type)) {
            return std::make_unique<gphImage>(memMgr_, name, type, package, colorMgr_, imageBudget_);
        }
        if (opcIsFontType(type)) {
            return std::make_unique<gphFont>(fontRip_, name, type, package);
        }
        return xpsPartFactory::create(name, type, package);
    });
}

PartPtr cimPartFactory::create(cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package) {
    // The content decides when the type is not known. This must come before the stream is moved
    // into a part, and content that is not recognised gives null instead of a part.
    if (type == opcPartType_t::UnknownImage) {
        type = xpsImage::TypeDetect(*stream);
        if (type == opcPartType_t::UnknownImage) {
            return nullptr;
        }
    }
    return xpsGuarded(kCreate, [&]() -> PartPtr {
        if (opcIsImageType(type)) {
            return std::make_unique<gphImage>(memMgr_, name, std::move(stream), type, package, colorMgr_, imageBudget_);
        }
        if (opcIsFontType(type)) {
            return std::make_unique<gphFont>(fontRip_, name, std::move(stream), type, package);
        }
        return xpsPartFactory::create(name, std::move(stream), type, package);
    });
}
