#pragma once

#include "common/cmnContainers.h"
#include "package/opc/opcPartManaged.h"
#include "xml/xmlConsumer.h"

class xpsListWriter;

// The DiscardControl part: it names, for a sentinel page, the resources that no page from there on needs. Marking
// those as discardable keeps a long job's memory and backing store small. It is read a piece at a time, and only
// for a page about which it has said nothing yet.
class xpsDiscard final : public opcPartManaged, private xmlConsumer {
public:
    xpsDiscard(cmnStringView name, opcPackage& package);
    ~xpsDiscard() override;

    // The job has reached this page.
    bool pageDone(const opcPart& page);
    // A target whose page has been passed already goes at the next pageDone().
    void discardAdd(const cmnString& page, cmnString target);
    // The next write() declares the parts related by then to be needed no more from this page on, and releases them.
    void sentinelPageSet(const opcPart* page) { sentinelPage_ = page; }

    bool digest() override;
    cmnString nameMake(uint32_t number) const override;
    cmnStringView relationType() const override;
    // A part being built is written as it grows, and again once it is complete.
    bool write(opcPackage& target) override;
    bool complete() override;

private:
    struct Sentinel {
        bool passed = false;
        std::vector<cmnString> targets;
    };

    xmlResult beginElement(const xmlName_t& name, xmlNamespaceList declared, const xmlAttributes& attributes,
                           xmlReader& reader) override;
    bool readingAdvance();
    bool discardApply(std::vector<cmnString>& targets);
    bool markupWrite(opcPackage& target);
    bool sentinelWrite();

    cmnTextMap<Sentinel> sentinels_;
    std::vector<cmnString> pending_;
    std::unique_ptr<xmlReader> reader_;
    std::unique_ptr<xpsListWriter> writer_;
    const opcPart* sentinelPage_ = nullptr;
};
