// Packages made in memory. A whole job:
//
//     testPackage job;
//     job.part("/Resources/a.png", pngBytes).jobTicket(ticketXml);
//     job.page(testPageMarkup(96, 96, "<Path ... />"), {"/Resources/a.png"});
//     const std::vector<uint8_t> spool = job.bytes();
//
// or any package, right or wrong, from part(), piece() and relationships() alone.
#pragma once

#include <map>
#include <optional>

#include "package/opc/opcPartType.h"
#include "package/opc/opcRelationships.h"
#include "support/package/testZip.h"

struct testRelationship {
    cmnStringView type;  // kOpcRelation...
    std::string target;
};

// A FixedPage element around `content`, with the prefix x declared for resource keys.
std::string testPageMarkup(double width, double height, std::string_view content = {});
// The markup of a relationships part.
std::string testRelationshipsXml(const std::vector<testRelationship>& relationships);

class testPackage {
public:
    // How every member is stored, unless its call says otherwise.
    explicit testPackage(testZipForm form = {}) : form_(form) {}

    // Members go into the archive in the order of these calls, after the content types.
    testPackage& part(std::string_view name, std::string_view data, std::optional<testZipForm> form = {});
    testPackage& part(std::string_view name, const std::vector<uint8_t>& data, std::optional<testZipForm> form = {});
    testPackage& piece(std::string_view name, uint32_t index, bool last, std::string_view data);
    // The relationships part of `source`; "/" is the package.
    testPackage& relationships(std::string_view source, const std::vector<testRelationship>& relationships);
    // An Override. These extensions have a Default: rels fdseq fdoc fpage dict dc xml (ticket) ttf odttf icc icm png
    // jpg tif wdp. Adding the part "/[Content_Types].xml" replaces both.
    testPackage& contentType(std::string_view name, opcPartType_t type);

    // A job. These make "/Job.fdseq", "/Documents/D/Document.fdoc", "/Documents/D/Pages/P.fpage" (D and P from 1),
    // the tickets and all relationships. The first page starts a document if there is none.
    testPackage& jobTicket(std::string_view ticket);
    testPackage& document(std::string_view ticket = {});
    testPackage& page(std::string_view markup, const std::vector<std::string>& resources = {},
                      std::string_view ticket = {});
    // One more package relationship of a job, beside that to its sequence.
    testPackage& rootRelationship(testRelationship relationship);
    // Stores the job's sequence and documents as pieces, each just before the document or page that it names.
    // Call it first.
    testPackage& interleaved();

    std::vector<uint8_t> bytes() const;

private:
    struct Member {
        std::string name, data;
        testZipForm form;
    };
    struct Document {
        size_t firstMember;
        std::vector<size_t> pageFirstMembers;
    };

    void ownRelationships(const std::string& owner, std::vector<testRelationship> related, std::string_view ticket);
    std::string contentTypesXml() const;
    std::multimap<size_t, Member> jobStructure() const;

    testZipForm form_;
    std::vector<Member> members_;
    std::map<std::string, opcPartType_t> overrides_;
    std::vector<Document> documents_;
    std::vector<testRelationship> rootRelationships_;
    bool interleaved_ = false;
};
