#pragma once

#include <deque>
#include <optional>

#include "pipeline/parts/xpsPartTicketed.h"
#include "xml/xmlConsumer.h"

class xpsListWriter;
struct xpsListKind_t;

enum class xpsListEnd { First, Last };

// What a sequence and a document have in common: markup that lists other parts. It is read only as far as a query
// needs, so that the first page prints while the rest of the job is still being spooled, and it can be written while
// children are still being added. The list owns a child until it is taken. Every false has been recorded, unless the
// job was cancelled.
class xpsPartList : public xpsPartTicketed, private xmlConsumer {
public:
    ~xpsPartList() override;

    // Reads the next stretch of the markup; the first step reads the ticket too.
    bool digest() override;
    // Forgets children and ticket, so that the part is read again for another pass over the job.
    void rewind();

    cmnString nameMake(uint32_t number) const override;
    // An incomplete list is written as pieces, and stays open until complete().
    bool write(opcPackage& target) override;
    bool complete() override;

protected:
    xpsPartList(const xpsListKind_t& kind, cmnStringView name, opcPackage& package);
    // A list without children that carries `ticket`.
    xpsPartList(const xpsPartList& other, ptTicket* ticket);

    // The child is null when the list has no more.
    bool query(xpsListEnd end, opcPart*& child);
    std::optional<uint32_t> count();
    bool add(std::unique_ptr<opcPart> child);

    template <class Child>
    bool peekAs(xpsListEnd end, Child*& child) {
        opcPart* part = nullptr;
        const bool ok = query(end, part);
        child = static_cast<Child*>(part);
        return ok;
    }

    template <class Child>
    bool takeAs(xpsListEnd end, std::unique_ptr<Child>& child) {
        opcPart* part = nullptr;
        const bool ok = query(end, part);
        child.reset(part ? static_cast<Child*>(remove(end).release()) : nullptr);
        return ok;
    }

    std::deque<std::unique_ptr<opcPart>> children_;

private:
    struct Reading;

    // Notes the name with the package; false when it has been listed before.
    virtual bool childMark(cmnStringView name) = 0;
    // The `number`th child has been read from the markup.
    virtual void childRead(opcPart& child, uint32_t number) = 0;

    xmlResult beginElement(const xmlName_t& name, xmlNamespaceList declared, const xmlAttributes& attributes,
                           xmlReader& reader) override;
    bool referenceRead(const xmlAttributes& attributes, const xmlReader& reader);
    bool isDocument() const { return type() == opcPartType_t::FixedDocument; }
    bool readingStart();
    bool readingParse();
    bool digestRelations();
    std::unique_ptr<opcPart> remove(xpsListEnd end);
    bool resourcesWrite(opcPackage& target);
    bool markupWrite(opcPackage& target);
    bool elementWrite(const opcPart& child);

    const xpsListKind_t& kind_;
    std::unique_ptr<Reading> reading_;
    std::unique_ptr<xpsListWriter> writer_;
    uint32_t childrenRead_ = 0;
};
