/*
 * Turns a part type into an object of the class that handles it. One create() makes parts by their
 * name in the package, the other makes them around a stream that the caller gives up, and
 * createNew() starts parts that have no name yet. Each runs its choice inside xpsGuarded under the
 * one name in kCreate. Tickets made by either create() share the factory's ticketContent_.
 */
#include "pipeline/parts/xpsPartFactory.h"

#include "font/xpsFont.h"
#include "image/codec/xpsImage.h"
#include "pipeline/parts/xpsDiscard.h"
#include "pipeline/parts/xpsDocument.h"
#include "pipeline/xpsMessage.h"
#include "printticket/ptTicket.h"
#include "render/color/xpsProfile.h"
#include "xaml/xpsResourceDict.h"

namespace {

using enum opcPartType_t;
using PartPtr = std::unique_ptr<opcPart>;

constexpr const char* kCreate = "xpsPartFactory::create";

}  // namespace

// Types without a class of their own here fall through to the base factory, so this overload knows
// more types than the stream overload, which answers null for them.
PartPtr xpsPartFactory::create(cmnStringView name, opcPartType_t type, opcPackage& package) {
    const auto make = [&]() -> PartPtr {
        switch (type) {
            case FixedDocument: return std::make_unique<xpsDocument>(name, package);
            case FixedDocumentSequence: return std::make_unique<xpsDocumentSeq>(name, package);
            case FixedPage: return std::make_unique<xpsPage>(name, package);
            case DiscardControl: return std::make_unique<xpsDiscard>(name, package);
            case Font:
            case ObfuscatedFont: return std::make_unique<xpsFont>(name, type, package);
            case IccProfile: return std::make_unique<xpsProfile>(name, package);
            case PrintTicket: return std::make_unique<ptTicket>(name, package, &ticketContent_);
            case ResourceDictionary: return std::make_unique<xpsResourceDict>(name, package);
            case Jpeg:
            case Png:
            case Tiff:
            case HdPhoto: return std::make_unique<xpsImage>(name, type, package);
            default: return opcPartFactory::create(name, type, package);
        }
    };
    return xpsGuarded(kCreate, make, cmnErrorCategory::Filter);
}

PartPtr xpsPartFactory::create(cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package) {
    return xpsGuarded(kCreate, [&]() -> PartPtr {
        // `type` is the lambda's view of the by-value parameter, so a detected type replaces it
        // and the checks below see, say, Png instead of UnknownImage. Detection has to come before
        // the stream is moved into a part.
        if (type == UnknownImage) {
            type = xpsImage::TypeDetect(*stream);
            if (type == UnknownImage) {
                xpsFail(kCreate, "Unable to determine image type from stream; uri: %ls",
                        name.empty() ? u"<nul>" : name);
            }
        }
        // Images are taken out here, after detection, which is why the switch below has no image
        // cases.
        if (opcIsImageType(type)) {
            return std::make_unique<xpsImage>(name, std::move(stream), type, package);
        }
        switch (type) {
            case Font:
            case ObfuscatedFont: return std::make_unique<xpsFont>(name, std::move(stream), type, package);
            case IccProfile: return std::make_unique<xpsProfile>(name, std::move(stream), package);
            case PrintTicket: return std::make_unique<ptTicket>(name, package, &ticketContent_, std::move(stream));
            // Pages, documents and sequences cannot be made from a stream; the caller gets null
            // and nothing is recorded here.
            default: return nullptr;
        }
    });
}

PartPtr xpsPartFactory::createNew(opcPartType_t type, opcPackage& package) {
    return xpsGuarded(kCreate, [&]() -> PartPtr {
        switch (type) {
            case FixedDocument: return std::make_unique<xpsDocument>(package);
            case FixedDocumentSequence: return std::make_unique<xpsDocumentSeq>(package);
            case PrintTicket: return std::make_unique<ptTicket>(package);
            case ResourceDictionary: return std::make_unique<xpsResourceDict>(package);
            default: return nullptr;
        }
    });
}
