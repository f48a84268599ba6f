#pragma once

#include <cstdint>

// What a part holds. The values below Other are those of the content types that the system recognises.
enum class opcPartType_t : uint32_t {
    CoreProperties,
    SignatureCertificate,
    SignatureOrigin,
    XmlSignature,
    Relationships,
    FixedDocument,
    FixedDocumentSequence,
    FixedPage,
    DiscardControl,
    DocumentStructure,
    Font,
    IccProfile,
    Jpeg,
    ObfuscatedFont,
    Png,
    PrintTicket,
    StoryFragments,
    Tiff,
    HdPhoto,
    ResourceDictionary,
    Other,
    Root,          // the package relationships
    ContentTypes,  // the content-types part
    UnknownImage   // an image whose format is still to be detected from its data
};

constexpr bool opcIsImageType(opcPartType_t type) {
    using enum opcPartType_t;
    return type == Jpeg || type == Png || type == Tiff || type == HdPhoto;
}

constexpr bool opcIsFontType(opcPartType_t type) {
    return type == opcPartType_t::Font || type == opcPartType_t::ObfuscatedFont;
}

// Parts of these types are opcPartManaged: shared between pages and owned by the part cache.
constexpr bool opcIsManagedType(opcPartType_t type) {
    using enum opcPartType_t;
    return opcIsImageType(type) || opcIsFontType(type) || type == DiscardControl || type == IccProfile ||
           type == PrintTicket || type == ResourceDictionary;
}
