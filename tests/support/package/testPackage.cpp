/*
 * Collects parts in memory and writes them out as a package in a ZIP archive. Calls that add parts
 * append to an ordered list of members; document() and page() also remember the index at which
 * their own members begin. bytes() then generates the content types and, for a job, the root
 * relationships, the sequence and the documents, and merges these into the list by those indexes.
 * Interleaving spreads the sequence and the documents as pieces among the members, where otherwise
 * they stand whole at the front.
 */
#include "support/package/testPackage.h"

#include <utility>

#include "common/cmnFormat.h"
#include "package/opc/opcContentTypes.h"
#include "support/basic/testFolders.h"

namespace {

constexpr const char* kXps = "http://schemas.microsoft.com/xps/2005/06";
constexpr const char* kSequence = "/Job.fdseq";
constexpr const char* kContentTypes = "/[Content_Types].xml";

// Indexes count from 0 and names from 1, so document 0 is "/Documents/1/Document.fdoc".
std::string documentName(size_t document) { return cmnFormat("/Documents/%u/Document.fdoc", document + 1); }

std::string pageName(size_t document, size_t page) {
    return cmnFormat("/Documents/%u/Pages/%u.fpage", document + 1, page + 1);
}

// Piece 0 of "/Job.fdseq" is "/Job.fdseq/[0].piece"; piece 2, if it is the last, is
// "/Job.fdseq/[2].last.piece".
std::string pieceName(std::string_view name, size_t index, bool last) {
    return cmnFormat("%s/[%u]%s.piece", name, index, last ? ".last" : "");
}

}  // namespace

std::string testPageMarkup(double width, double height, std::string_view content) {
    return cmnFormat(
        R"(<FixedPage xmlns="%s" xmlns:x="%s/resourcedictionary-key" xml:lang="en" Width="%g" Height="%g">%s</FixedPage>)",
        kXps, kXps, width, height, content);
}

std::string testRelationshipsXml(const std::vector<testRelationship>& relationships) {
    std::string xml = R"(<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">)";
    for (size_t i = 0; i < relationships.size(); ++i) {
        // The index makes each Id unique within its part, as the format requires.
        xml += cmnFormat(R"(<Relationship Id="R%u" Type="%ls" Target="%s"/>)", i, relationships[i].type,
                         relationships[i].target);
    }
    return xml + "</Relationships>";
}

testPackage& testPackage::part(std::string_view name, std::string_view data, std::optional<testZipForm> form) {
    members_.push_back({std::string(name), std::string(data), form.value_or(form_)});
    return *this;
}

testPackage& testPackage::part(std::string_view name, const std::vector<uint8_t>& data,
                               std::optional<testZipForm> form) {
    return part(name, testText(data), form);
}

testPackage& testPackage::piece(std::string_view name, uint32_t index, bool last, std::string_view data) {
    return part(pieceName(name, index, last), data);
}

testPackage& testPackage::relationships(std::string_view source, const std::vector<testRelationship>& relationships) {
    // The name is split behind its last slash: "/Job.fdseq" gives "/_rels/Job.fdseq.rels", and
    // "/", whose file name is empty, gives "/_rels/.rels".
    const size_t file = source.rfind('/') + 1;
    return part(cmnFormat("%s_rels/%s.rels", source.substr(0, file), source.substr(file)),
                testRelationshipsXml(relationships));
}

testPackage& testPackage::contentType(std::string_view name, opcPartType_t type) {
    // A second call for the same name replaces the type given first.
    overrides_[std::string(name)] = type;
    return *this;
}

testPackage& testPackage::jobTicket(std::string_view ticket) {
    ownRelationships(kSequence, {}, ticket);
    return *this;
}

testPackage& testPackage::document(std::string_view ticket) {
    // The index is taken before the ticket and the relationships are added, so that an interleaved
    // piece naming this document comes ahead of them too.
    documents_.push_back({members_.size()});
    ownRelationships(documentName(documents_.size() - 1), {}, ticket);
    return *this;
}

testPackage& testPackage::page(std::string_view markup, const std::vector<std::string>& resources,
                               std::string_view ticket) {
    if (documents_.empty()) {
        document();
    }
    std::vector<size_t>& pages = documents_.back().pageFirstMembers;
    const std::string name = pageName(documents_.size() - 1, pages.size());
    // As in document(), the index is noted before the ticket, the relationships and the page
    // itself are added. Resources are only referred to here; their data has to come from part().
    pages.push_back(members_.size());

    std::vector<testRelationship> related;
    for (const std::string& resource : resources) {
        related.push_back({kOpcRelationRequiredResource, resource});
    }
    ownRelationships(name, std::move(related), ticket);
    return part(name, markup);
}

testPackage& testPackage::rootRelationship(testRelationship relationship) {
    rootRelationships_.push_back(std::move(relationship));
    return *this;
}

testPackage& testPackage::interleaved() {
    // ownRelationships() looks at this flag while parts are being added, so documents and pages
    // added earlier would lack their empty relationships parts.
    interleaved_ = true;
    return *this;
}

// An interleaved job has a relationships part for everything, as producers write it: looking for one that is not
// there reads the whole archive.
void testPackage::ownRelationships(const std::string& owner, std::vector<testRelationship> related,
                                   std::string_view ticket) {
    if (!ticket.empty()) {
        // The name ends in ".xml" because that extension defaults to the print ticket type, as in
        // "/Job.fdseq.ticket.xml".
        related.push_back({kOpcRelationPrintTicket, owner + ".ticket.xml"});
        part(related.back().target, ticket);
    }
    if (!related.empty() || interleaved_) {
        relationships(owner, related);
    }
}

std::string testPackage::contentTypesXml() const {
    using enum opcPartType_t;
    constexpr std::pair<const char*, opcPartType_t> kDefaults[] = {{"rels", Relationships},
                                                                   {"fdseq", FixedDocumentSequence},
                                                                   {"fdoc", FixedDocument},
                                                                   {"fpage", FixedPage},
                                                                   {"dict", ResourceDictionary},
                                                                   {"dc", DiscardControl},
                                                                   {"xml", PrintTicket},
                                                                   {"ttf", Font},
                                                                   {"odttf", ObfuscatedFont},
                                                                   {"icc", IccProfile},
                                                                   {"icm", IccProfile},
                                                                   {"png", Png},
                                                                   {"jpg", Jpeg},
                                                                   {"tif", Tiff},
                                                                   {"wdp", HdPhoto}};
    const auto text = [](opcPartType_t type) {
        return type < Other ? opcContentTypes::typeText(type) : u"application/octet-stream";
    };

    std::string xml = R"(<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">)";
    for (const auto& [extension, type] : kDefaults) {
        xml += cmnFormat(R"(<Default Extension="%s" ContentType="%ls"/>)", extension, text(type));
    }
    for (const auto& [name, type] : overrides_) {
        xml += cmnFormat(R"(<Override PartName="%s" ContentType="%ls"/>)", name, text(type));
    }
    return xml + "</Types>";
}

// The package relationships, the sequence and the documents, by the index of the member that each goes before.
std::multimap<size_t, testPackage::Member> testPackage::jobStructure() const {
    std::multimap<size_t, Member> structure;
    // Writes one list part. `places` holds, for each child, the index of the member that the
    // reference to it must precede; only an interleaved job uses the values, and otherwise just
    // their number matters.
    const auto addList = [&](const std::string& name, const char* root, const char* child,
                             const std::vector<size_t>& places, const auto& childName) {
        std::string xml = cmnFormat(R"(<%s xmlns="%s">)", root, kXps);
        for (size_t i = 0; i < places.size(); ++i) {
            xml += cmnFormat(R"(<%s Source="%s"/>)", child, childName(i));
            if (interleaved_) {
                // Taking the text leaves xml empty, so each of these pieces holds one reference,
                // and the first also the opening tag.
                structure.insert({places[i], {pieceName(name, i, false), std::exchange(xml, {}), form_}});
            }
        }
        xml += cmnFormat("</%s>", root);
        // In pieces, the closing tag is a piece of its own behind the last member. With no
        // children that is piece 0, which then holds the opening tag too.
        structure.insert({interleaved_ ? members_.size() : 0,
                          {interleaved_ ? pieceName(name, places.size(), true) : name, xml, form_}});
    };

    std::vector<testRelationship> root = rootRelationships_;
    root.push_back({kOpcRelationStartPart, kSequence});
    structure.insert({0, {"/_rels/.rels", testRelationshipsXml(root), form_}});
    std::vector<size_t> places;
    for (const Document& document : documents_) {
        places.push_back(document.firstMember);
    }
    // The multimap keeps equal keys in the order of insertion, so the order of these calls counts:
    // at index 0 the root relationships come first, then the sequence, then the documents.
    addList(kSequence, "FixedDocumentSequence", "DocumentReference", places, documentName);
    for (size_t i = 0; i < documents_.size(); ++i) {
        addList(documentName(i), "FixedDocument", "PageContent", documents_[i].pageFirstMembers,
                [i](size_t page) { return pageName(i, page); });
    }
    return structure;
}

std::vector<uint8_t> testPackage::bytes() const {
    testZip zip;
    // The prefix test also finds a content types part that was added in pieces.
    if (std::ranges::none_of(members_, [](const Member& member) { return member.name.starts_with(kContentTypes); })) {
        zip.add(kContentTypes, contentTypesXml(), form_);
    }
    std::multimap<size_t, Member> ordered;
    // Without a document there is no job structure, and what rootRelationship() collected is left
    // out.
    if (!documents_.empty()) {
        ordered = jobStructure();
    }
    // Inserted after the structure, so that a member follows whatever has the same index. An
    // interleaved document with two bare pages has members 0 (its relationships), 1 and 2 (first
    // page), 3 and 4 (second page). The reference to the document goes to 0, those to the pages go
    // to 1 and 3, and both last pieces go to 5, behind everything else.
    for (size_t i = 0; i < members_.size(); ++i) {
        ordered.insert({i, members_[i]});
    }
    for (const auto& [place, member] : ordered) {
        zip.add(member.name, member.data, member.form);
    }
    return zip.bytes();
}
