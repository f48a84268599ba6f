#pragma once

#include "pipeline/parts/xpsPage.h"
#include "pipeline/parts/xpsPartList.h"

class ptDocumentPageRanges;

// A FixedDocument. Its package must be an xpsPackage. See xpsPartList for how it is read and written.
class xpsDocument final : public xpsPartList {
public:
    xpsDocument(cmnStringView name, opcPackage& package);
    // A new, empty document for writing.
    explicit xpsDocument(opcPackage& package) : xpsDocument(u"@doc", package) {}

    // A document without pages that carries `ticket`.
    std::unique_ptr<xpsDocument> cloneWithTicket(ptTicket* ticket) const;

    // The page is null when there are no more. The first form leaves it in the document, the second takes it out.
    bool pageQuery(xpsListEnd end, xpsPage*& page) { return peekAs(end, page); }
    bool pageQuery(xpsListEnd end, std::unique_ptr<xpsPage>& page) { return takeAs(end, page); }
    // Each reads the document to its end.
    std::optional<uint32_t> pageCount() { return count(); }
    bool pagesFilter(const ptDocumentPageRanges& ranges);

    bool pageAdd(std::unique_ptr<xpsPage> page) { return add(std::move(page)); }

private:
    xpsDocument(const xpsDocument& other, ptTicket* ticket) : xpsPartList(other, ticket) {}

    bool childMark(cmnStringView name) override;
    void childRead(opcPart& child, uint32_t number) override;
};

// A FixedDocumentSequence, the start part of a package, which must be an xpsPackage.
class xpsDocumentSeq final : public xpsPartList {
public:
    xpsDocumentSeq(cmnStringView name, opcPackage& package);
    // A new, empty sequence for writing.
    explicit xpsDocumentSeq(opcPackage& package) : xpsDocumentSeq(u"@seq", package) {}

    // A sequence without documents that carries `ticket`.
    std::unique_ptr<xpsDocumentSeq> cloneWithTicket(ptTicket* ticket) const;

    // As for the pages of a document.
    bool documentQuery(xpsListEnd end, xpsDocument*& document) { return peekAs(end, document); }
    bool documentQuery(xpsListEnd end, std::unique_ptr<xpsDocument>& document) { return takeAs(end, document); }
    std::optional<uint32_t> documentCount() { return count(); }
    bool documentAdd(std::unique_ptr<xpsDocument> document) { return add(std::move(document)); }

    cmnStringView relationType() const override;

private:
    xpsDocumentSeq(const xpsDocumentSeq& other, ptTicket* ticket) : xpsPartList(other, ticket) {}

    bool childMark(cmnStringView name) override;
    void childRead(opcPart& child, uint32_t number) override;
};
