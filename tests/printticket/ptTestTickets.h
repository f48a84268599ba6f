/*
 * Builds tickets from in-memory markup and compares what they write by structure, not by text. A
 * test passes content to read, which wraps it as a ticket, sets the scope and digests it, then
 * hands the resulting pointer to expectWritten. That writes the ticket, parses both the result and
 * the expected markup with the same reader settings, and compares two indented outlines.
 */
#pragma once

#include <gmock/gmock.h>

#include "printticket/ptTicket.h"
#include "printticket/ptXml.h"
#include "support/basic/testFolders.h"
#include "support/job/testTicket.h"
#include "support/package/testOpenPackage.h"
#include "xml/xmlReader.h"

struct ptTicketTest : testing::Test, testOpenPackage {
    using testOpenPackage::testOpenPackage;

    // Not digested yet, so a scope can still be set first, as read does before it calls digest.
    ptTicket& unread(const std::string& markup) {
        return cache.emplace<ptTicket>(u"", package, nullptr, std::make_shared<cmnStreamMem>(testBytes(markup)));
    }

    // Null when it does not digest.
    ptTicket* read(const std::string& content, ptTicketScope scope = ptTicketScope::Job) {
        ptTicket& ticket = unread(testTicket(content));
        ticket.scopeLower(scope);
        return ticket.digest() ? &ticket : nullptr;
    }

    static std::string written(const ptTicket& ticket) {
        cmnStreamVector stream;
        EXPECT_TRUE(ticket.write(stream));
        return testText(stream.bytes());
    }

    // Whether a ticket is written with just these nodes, in this order, however the markup is spelt.
    void expectWritten(const ptTicket* ticket, const std::string& content) {
        // A null ticket ends this function here, before the dereference below, but the calling
        // test carries on.
        ASSERT_NE(ticket, nullptr) << log.text();
        EXPECT_EQ(outline(written(*ticket)), outline(testTicket(content)));
    }

private:
    std::string outline(const std::string& markup) {
        xmlReader reader(u"outline", std::make_shared<cmnStreamMem>(testBytes(markup)), namespaces, {.text = true});
        return outline(ptXmlRead(reader).value().root, 0);
    }

    // Only the namespace number and the local name count, so a different prefix for the same
    // namespace compares equal.
    static std::string outline(const ptName& name) { return cmnFormat("%d:%ls", name.ns, name.local); }
    static std::string outline(const cmnString& text) { return cmnFormat("'%ls'", text); }
    static std::string outline(int32_t number) { return cmnFormat("%d", number); }
    static std::string outline(float number) { return cmnFormat("%f", number); }

    static std::string outline(const ptNode& node, size_t depth) {
        // The type held in content picks the overload. Quotes keep the text '5' apart from the
        // integer 5.
        std::string text =
            cmnFormat("%s%ls %s %s\n", std::string(depth, ' '), kPtElementNames[size_t(node.kind)], outline(node.name),
                      std::visit([](const auto& value) { return outline(value); }, node.content));
        for (const ptNode& child : node.children) {
            text += outline(child, depth + 1);
        }
        return text;
    }
};
