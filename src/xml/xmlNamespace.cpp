/*
 * Interns namespace URIs, so that one URI has one entry, and one address, per table. The
 * constructor adds the standard URIs first, and an id is the entry's position in namespaces_,
 * which lets get() index directly. byUri_ finds an entry again by its text and points into the
 * same deque, so the two have to grow together.
 */
#include "xml/xmlNamespace.h"

#include "common/cmnException.h"
#include "common/cmnFormat.h"

#define XML_PRIVATE_HOST u"http://schemas.carvonel.example"

namespace {

struct Standard {
    cmnStringView prefix;
    cmnStringView uri;
};

// In the order of xmlNamespaceId_t.
constexpr Standard kStandard[] = {
    {u"xml", u"xml"},
    {u"xps", u"http://schemas.microsoft.com/xps/2005/06"},
    {u"rel", u"http://schemas.openxmlformats.org/package/2006/relationships"},
    {u"cont", u"http://schemas.openxmlformats.org/package/2006/content-types"},
    {u"psf", u"http://schemas.microsoft.com/windows/2003/08/printing/printschemaframework"},
    {u"psk", u"http://schemas.microsoft.com/windows/2003/08/printing/printschemakeywords"},
    {u"xsd", u"http://www.w3.org/2001/XMLSchema"},
    {u"xsi", u"http://www.w3.org/2001/XMLSchema-instance"},
    {u"dc", u"http://schemas.microsoft.com/xps/2005/06/discard-control"},
    {u"x", u"http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key"},
    {u"mc", u"http://schemas.openxmlformats.org/markup-compatibility/2006"},
    {u"zel", XML_PRIVATE_HOST u"/ptpc/2006/1"},
    {u"zel", XML_PRIVATE_HOST u"/xps/2006/1"},
    {u"oem", XML_PRIVATE_HOST u"/ptpc/oem/2006/1"},
};
constexpr uint32_t kStandardCount = uint32_t(xmlNamespaceId_t::StandardCount);
static_assert(std::size(kStandard) == kStandardCount);

}  // namespace

xmlNamespaceTbl::xmlNamespaceTbl() { addStandard(); }

void xmlNamespaceTbl::addStandard() {
    // Position becomes id, so the URIs here must differ from one another: a repeated one would add
    // nothing and shift the ids after it.
    for (const Standard& standard : kStandard) {
        add(standard.uri);
    }
}

const xmlNamespace* xmlNamespaceTbl::add(cmnStringView uri) {
    if (const auto known = byUri_.find(uri); known != byUri_.end()) {
        return known->second;
    }
    // A real job has a few dozen, and they stay until it ends.
    constexpr size_t kMaxBytes = 16 << 20, kEntryBytes = 128;
    // A URI of 10 characters counts as 128 + 10 * 2 = 148 bytes.
    const size_t bytes = bytes_ + kEntryBytes + uri.size() * sizeof(char16_t);
    if (bytes > kMaxBytes) {
        throw cmnException("xmlNamespaceTbl::add", "Too many namespaces; cnt: %u", count());
    }
    bytes_ = bytes;
    const xmlNamespace& added = namespaces_.emplace_back(xmlNamespace{xmlNamespaceId_t(count()), cmnString(uri)});
    // The key views the entry's own copy of the URI, not the caller's text; a deque leaves its
    // elements in place when it grows at the end.
    byUri_.emplace(added.uri, &added);
    return &added;
}

const xmlNamespace* xmlNamespaceTbl::get(xmlNamespaceId_t id) const {
    return uint32_t(id) < count() ? &namespaces_[uint32_t(id)] : nullptr;
}

cmnString xmlNamespaceTbl::standardPrefix(const xmlNamespace& ns) {
    // With 14 standard namespaces, id 16 is written as ns0002.
    return ns.index() < kStandardCount ? cmnString(kStandard[ns.index()].prefix)
                                       : cmnFormatW(u"ns%04d", ns.index() - kStandardCount);
}
