/*
 * Holds the tables that map part names and extensions to content types, and reads and writes them
 * as a package part. Lookups drive the reading: when neither table has an answer, a further piece
 * is parsed, and the parser calls back into beginElement and endElement, which add entries.
 * Entries can also be added directly, and writing puts out whatever the tables hold. A failure
 * while reading is final, whereas a parse that is still pending is resumed by the next call.
 */
#include "package/opc/opcContentTypes.h"

#include "config/cfgBase.h"
#include "package/opc/opcPackage.h"
#include "package/opc/opcStructure.h"
#include "xml/xmlAttributesDef.h"
#include "xml/xmlReader.h"
#include "xml/xmlWriter.h"

namespace {

constexpr const char* kBeginElement = "opcContentTypes::beginElement";
constexpr const char* kDigest = "opcContentTypes::digest";

// A row's position is the numeric value of its type, on which typeFromText and typeText both rely.
// A type with no extension gets no entry from addStandardDefaults.
struct KnownType {
    cmnStringView text;
    cmnStringView extension;  // in the packages that the system writes
};

// In the order of opcPartType_t.
constexpr KnownType kKnownTypes[] = {
    {u"application/vnd.openxmlformats-package.core-properties+xml"},
    {u"application/vnd.openxmlformats-package.digital-signature-certificate"},
    {u"application/vnd.openxmlformats-package.digital-signature-origin"},
    {u"application/vnd.openxmlformats-package.digital-signature-xmlsignature+xml"},
    {u"application/vnd.openxmlformats-package.relationships+xml", u"rels"},
    {u"application/vnd.ms-package.xps-fixeddocument+xml", u"fdoc"},
    {u"application/vnd.ms-package.xps-fixeddocumentsequence+xml", u"fdseq"},
    {u"application/vnd.ms-package.xps-fixedpage+xml", u"fpage"},
    {u"application/vnd.ms-package.xps-discard-control+xml", u"dc"},
    {u"application/vnd.ms-package.xps-documentstructure+xml"},
    {u"application/vnd.ms-opentype", u"ttf"},
    {u"application/vnd.ms-color.iccprofile", u"icc"},
    {u"image/jpeg", u"jpg"},
    {u"application/vnd.ms-package.obfuscated-opentype", u"odttf"},
    {u"image/png", u"png"},
    {u"application/vnd.ms-printing.printticket+xml", u"tkt"},
    {u"application/vnd.ms-package.xps-storefragments+xml"},
    {u"image/tiff", u"tif"},
    {u"image/vnd.ms-photo", u"wmp"},
    {u"application/vnd.ms-package.xps-resourcedictionary+xml", u"rd"},
};
// Catches a missing or surplus row, but not two rows in the wrong order.
static_assert(std::size(kKnownTypes) == size_t(opcPartType_t::Other));

// A Default or an Override.
struct Declaration {
    // An extension for a Default, a part name for an Override. It is a view; addEntry makes the
    // copy that the table keeps.
    cmnStringView key;
    cmnStringView contentType;
};

bool isToken(cmnStringView text) {
    return !text.empty() && std::ranges::all_of(text, [](char16_t c) {
        return c > u' ' && c < 0x7F && cmnStringView(u"()<>@,;:\\\"/[]?={}").find(c) == cmnStringView::npos;
    });
}

void ParseType(xmlReader& reader, cmnStringView value, Declaration& declaration) {
    const size_t slash = value.find(u'/');
    // The separators that isToken refuses include the slash, semicolon and equals sign, so neither
    // a second slash nor parameters get through: image/png passes, image/png;a=1 does not.
    if (slash == value.npos || !isToken(value.substr(0, slash)) || !isToken(value.substr(slash + 1))) {
        reader.raise(cmnErrorCategory::Markup, cmnErrorCode::Invalid, "opcContentTypes::ParseType",
                     "%ls[%u]: Malformed content type [RFC2616]; type: %ls", value);
    }
    declaration.contentType = value;
}

void ParseKey(xmlReader&, cmnStringView value, Declaration& declaration) { declaration.key = value; }

constexpr xmlAttributeDef_t<Declaration> kDefaultEntries[] = {{u"ContentType", xmlNamespaceId_t::None, 0, ParseType},
                                                              {u"Extension", xmlNamespaceId_t::None, 1, ParseKey}};
constexpr xmlAttributeDef_t<Declaration> kOverrideEntries[] = {{u"ContentType", xmlNamespaceId_t::None, 0, ParseType},
                                                               {u"PartName", xmlNamespaceId_t::None, 1, ParseKey}};
constexpr xmlAttributesDef_t<Declaration> kDefaultAttributes{kDefaultEntries, 0b11};
constexpr xmlAttributesDef_t<Declaration> kOverrideAttributes{kOverrideEntries, 0b11};

bool addEntry(auto& entries, cmnStringView key, opcPartType_t type, const char* function, const char* duplicate) {
    // The serial is the number of entries already there, so the first gets 0. insert changes
    // nothing when the key exists, in whatever case, so the earlier entry keeps its type.
    const bool added = entries.insert({cmnString(key), {type, entries.size()}}).second;
    if (!added) {
        cmnErrorLog::Record(cmnErrorCategory::Content, cmnErrorCode::Invalid, function, duplicate, key);
    }
    return added;
}

// The hash may wrap at 32 bits. It folds case because the tables do. As 33 leaves 1 when divided
// by 32, the remainder over 32 groups is that of 5381 plus the characters: png gives 5381 + 325 =
// 5706, remainder 10, and jpg gives 5702, remainder 6, so jpg is written before png.
uint32_t orderingHash(cmnStringView key) {
    uint32_t hash = 5381;
    for (const char16_t c : key) {
        hash = hash * 33 + palToLower(c);
    }
    return hash;
}

}  // namespace

opcContentTypes::opcContentTypes(opcPackage& package)
    : opcPart(u"/[Content_Types].xml", opcPartType_t::Other, package) {
    setFlag(opcPartFlags::Compress, package.settings().archiveCompressMarkup());
}

// Defined where xmlReader is a complete type, which std::unique_ptr needs in order to delete
// reader_.
opcContentTypes::~opcContentTypes() = default;

opcPartType_t opcContentTypes::typeFromText(cmnStringView contentType) {
    // When nothing matches, find stops at the end of the table, and that index equals Other.
    return opcPartType_t(std::ranges::find(kKnownTypes, contentType, &KnownType::text) - kKnownTypes);
}

cmnStringView opcContentTypes::typeText(opcPartType_t type) {
    return type < opcPartType_t::Other ? kKnownTypes[size_t(type)].text : u"Unknown";
}

bool opcContentTypes::typeLookup(cmnStringView partName, opcPartType_t& type) {
    const auto findIn = [&type](const Entries& entries, cmnStringView key) {
        const auto found = entries.find(key);
        if (found != entries.end()) {
            type = found->second.type;
        }
        return found != entries.end();
    };
    // For /a/b.png the extension is png. A name without a dot can match only an Override.
    const size_t dot = partName.rfind(u'.');
    // The tables are searched before any reading and again after each piece, the last one
    // included, because digest also answers true for the call that completes the part. After a
    // failure it answers false, which ends the loop with `type` untouched.
    do {
        if (findIn(overrides_, partName) || (dot != partName.npos && findIn(defaults_, partName.substr(dot + 1)))) {
            return true;
        }
    } while (!hasFlag(opcPartFlags::Complete) && digest());
    return false;
}

bool opcContentTypes::addOverride(opcPartType_t type, cmnStringView partName) {
    return addEntry(overrides_, partName, type, "opcContentTypes::addOverride",
                    "Content type override already exists for part; uri: %ls");
}

bool opcContentTypes::addDefault(opcPartType_t type, cmnStringView extension) {
    return addEntry(defaults_, extension, type, "opcContentTypes::addDefault",
                    "Content type default already exists for extension; ext: %ls");
}

bool opcContentTypes::addStandardDefaults() {
    // The type is worked out from the address of `known`, which therefore has to be a reference
    // into the table, not a copy. An extension that is already present ends the run, and those
    // after it are not added.
    return std::ranges::all_of(kKnownTypes, [this](const KnownType& known) {
        return known.extension.empty() || addDefault(opcPartType_t(&known - kKnownTypes), known.extension);
    });
}

bool opcContentTypes::digest() {
    if (failed_ || hasFlag(opcPartFlags::Complete)) {
        return !failed_;
    }
    // Starting from Fail makes a part that cannot be opened or advanced, and a parse that throws,
    // count as failures.
    xmlResult result = xmlResult::Fail;
    try {
        if (readerAdvance()) {
            result = reader_->parse(*this);
        }
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Package, kDigest, exception);
    }
    // A pending parse needs its reader, with its position, for the next call. Any other result is
    // final and releases it.
    if (result != xmlResult::Pending) {
        reader_.reset();
    }
    setFlag(opcPartFlags::Complete, result == xmlResult::Ok);
    failed_ = result == xmlResult::Fail;
    return !failed_;
}

// Opens the part, or moves on to its next piece.
bool opcContentTypes::readerAdvance() {
    const char* failure = "Could not open part; uri: %ls";
    // A reader kept from an earlier call means that its parse was pending, so the next piece is
    // wanted. Without one, the part has yet to be opened.
    if (reader_) {
        if (reader_->pieceNext()) {
            return true;
        }
        failure = "Cannot advance to next piece in part stream; uri: %ls";
    } else if (cmnStreamRef stream = package().archive().partOpen(name(), kOpcReadArrived)) {
        reader_ = std::make_unique<xmlReader>(name(), std::move(stream), package().namespaces());
        return true;
    }
    cmnErrorLog::Record(cmnErrorCategory::Package, cmnErrorCode::Missing, kDigest, failure, name());
    return false;
}

xmlResult opcContentTypes::beginElement(const xmlName_t& name, xmlNamespaceList, const xmlAttributes& attributes,
                                        xmlReader& reader) {
    if (!opcCheckNamespace(reader, kBeginElement, name, xmlNamespaceId_t::ContentTypes)) {
        return xmlResult::Fail;
    }
    // Just two levels are allowed: Types at the root and the entries in it. An element inside an
    // entry reaches the default case and is refused.
    switch (scope_) {
        case Scope::Document:
            scope_ = Scope::Types;
            return xmlOkIf(opcCheckRoot(reader, kBeginElement, name, attributes, u"Types"));
        case Scope::Types: return xmlOkIf(beginEntry(name, attributes, reader));
        default:
            return xmlOkIf(reader.reject(kBeginElement, "%ls[%u]: Unexpected element at scope; nm: %ls", u"Types"));
    }
}

bool opcContentTypes::beginEntry(const xmlName_t& name, const xmlAttributes& attributes, xmlReader& reader) {
    const bool isDefault = name.local == u"Default";
    if (!isDefault && name.local != u"Override") {
        return reader.reject(kBeginElement, "%ls[%u]: Unexpected element; nm: %ls", name.local);
    }
    scope_ = isDefault ? Scope::Default : Scope::Override;
    Declaration declaration;
    if (!(isDefault ? kDefaultAttributes : kOverrideAttributes).parse(reader, attributes, declaration)) {
        return false;
    }
    package().keepName(declaration.key);
    // An unrecognised content type is no error here and is stored as Other.
    const opcPartType_t type = typeFromText(declaration.contentType);
    // A repeated key, which addEntry has already logged, makes the whole part fail.
    return (isDefault ? addDefault(type, declaration.key) : addOverride(type, declaration.key)) ||
           reader.reject(cmnErrorCategory::Package, cmnErrorCode::Invalid, kBeginElement,
                         "%ls[%u]: Failed to add %ls content type", name.local);
}

xmlResult opcContentTypes::endElement(const xmlName_t& name, xmlReader& reader) {
    constexpr const char* kFunction = "opcContentTypes::endElement";
    // Has to be taken before the scope moves outwards, from an entry to Types or from Types to
    // Document.
    const cmnStringView expected = scope_ == Scope::Default    ? u"Default"
                                   : scope_ == Scope::Override ? u"Override"
                                                               : u"Types";
    scope_ = scope_ == Scope::Types ? Scope::Document : Scope::Types;
    return xmlOkIf(opcCheckNamespace(reader, kFunction, name, xmlNamespaceId_t::ContentTypes) &&
                   (name.local == expected ||
                    reader.reject(kFunction, "%ls[%u]: Expecting close for %ls element but encountered %ls", expected,
                                  name.local)));
}

bool opcContentTypes::write(opcPackage& target) {
    const opcStructurePart_t part{name(), xmlNamespaceId_t::ContentTypes, u"Types", hasFlag(opcPartFlags::Compress),
                                  false};
    return opcWriteStructurePart(target, part, [this](xmlWriter& writer) {
        // The group counts 32 and 8192 help decide the order of the entries, so changing either
        // changes the bytes written.
        return entriesWrite(writer, defaults_, u"Default", u"Extension", 32) &&
               entriesWrite(writer, overrides_, u"Override", u"PartName", 8192);
    });
}

// The order is part of the bytes written, so it must not be the container's: entries go by the remainder of their
// key's hash over `groups`, and within a group the newest is first.
bool opcContentTypes::entriesWrite(xmlWriter& writer, const Entries& entries, cmnStringView element,
                                   cmnStringView keyAttribute, size_t groups) {
    std::vector<const Entries::value_type*> ordered;
    for (const Entries::value_type& entry : entries) {
        ordered.push_back(&entry);
    }
    std::ranges::sort(ordered, {}, [groups](const Entries::value_type* entry) {
        // Complementing the serial makes an ascending sort put the newest first. Serials differ
        // within a table, so no two entries compare equal and the result does not depend on a
        // stable sort.
        return std::pair(orderingHash(entry->first) % groups, ~entry->second.serial);
    });
    return std::ranges::all_of(ordered, [&](const Entries::value_type* entry) {
        xmlAttributes attributes;
        attributes.addView({{keyAttribute}, entry->first});
        attributes.addView({{u"ContentType"}, typeText(entry->second.type)});
        return writer.emptyElement(element, writer.namespaces().get(xmlNamespaceId_t::ContentTypes), attributes);
    });
}
