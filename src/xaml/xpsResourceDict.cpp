/*
 * Reads, writes and counts a dictionary that is a package part of its own. digest() parses it from
 * the archive, while a new one starts complete and is filled in memory until write(). Throughout,
 * each related part holds as many references on this dictionary's behalf as the dictionary has
 * itself, and the counting methods must change both sides together.
 */
#include "xaml/xpsResourceDict.h"

#include "common/cmnErrorLog.h"
#include "config/cfgBase.h"
#include "package/opc/opcPackage.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/xamlFactory.h"
#include "xml/xmlReader.h"
#include "xml/xmlWriter.h"

namespace {

// Passes over null entries in the list. The visitor must not add or remove related parts, as the
// list is being iterated.
template <class Visit>
void forRelated(const opcPart& part, Visit&& visit) {
    for (opcPart* related : part.related()) {
        if (related) {
            visit(*related);
        }
    }
}

}  // namespace

xpsResourceDict::xpsResourceDict(cmnStringView name, opcPackage& package)
    : opcPartManaged(name, opcPartType_t::ResourceDictionary, package) {}

xpsResourceDict::xpsResourceDict(opcPackage& package) : xpsResourceDict(u"@dct", package) {
    // Complete makes digest() return at once instead of looking in the archive for a part that is
    // not there.
    setFlag(opcPartFlags::Complete | opcPartFlags::SizeKnown | opcPartFlags::Nameless);
    dictionary_ = xamlFactory::newResourceDictionary(this);
}

xpsResourceDict::~xpsResourceDict() {
    // The markup goes first, while the parts it names are still referenced.
    dictionary_.reset();
    forRelated(*this, [&](opcPart& part) { part.releaseQuietly(references()); });
}

bool xpsResourceDict::digest() {
    constexpr const char* kFunction = "xpsResourceDict::digest";
    if (hasFlag(opcPartFlags::Complete)) {
        return true;
    }
    try {
        cmnStreamRef stream = package().archive().partOpen(keyName(), kOpcRead);
        if (!stream) {
            cmnErrorLog::Record(cmnErrorCategory::Package, cmnErrorCode::Io, kFunction,
                                "Failed to locate dictionary part; uri: %ls", name());
            return false;
        }
        xmlReader reader(name(), std::move(stream), package().namespaces());
        uint64_t bytes = 0;
        // Held in a local until keep() has returned, so an exception from either call leaves
        // dictionary_ as it was.
        auto parsed = xamlFactory::parseResourceDictionary(reader, *this, &bytes);
        package().keep(bytes);
        dictionary_ = std::move(parsed);
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Package, kFunction, exception);
    }
    // Also reached after a caught exception. The result then rests on dictionary_ alone: if it is
    // null, Complete stays off and a later call tries again.
    forRelated(*this, [](opcPart& part) { part.seqReset(); });
    setFlag(opcPartFlags::Complete, bool(dictionary_));
    return bool(dictionary_);
}

bool xpsResourceDict::write(opcPackage& target) {
    if (hasFlag(opcPartFlags::Written)) {
        return true;
    }
    try {
        // Without a dictionary no part is created in the target, and the answer is false.
        cmnStreamRef stream = dictionary_ ? target.archive().partCreate(name(), false, true) : nullptr;
        if (!stream) {
            return false;
        }
        xmlWriter writer(std::move(stream), cmnEncoding::Utf8, target.namespaces(), target.settings().formattedXml(),
                         false);
        // Written is set only when close() succeeds as well; close() is skipped if Write() fails.
        setFlag(opcPartFlags::Written, xamlStWrite::Write(*dictionary_, writer, *this) && writer.close());
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Package, "xpsResourceDict::write", exception);
    }
    return hasFlag(opcPartFlags::Written);
}

cmnString xpsResourceDict::nameMake(uint32_t number) const { return cmnFormatW(u"/ResourceDict_%u.rd", number); }

uint32_t xpsResourceDict::addRef(uint32_t count) {
    forRelated(*this, [=](opcPart& part) { part.addRef(count); });
    return opcPartManaged::addRef(count);
}

uint32_t xpsResourceDict::release(uint32_t count) {
    // Capped before it is passed on, so the related parts lose no more than this part does: with 2
    // references, release(5) takes 2 from each.
    count = std::min(count, references());
    forRelated(*this, [=](opcPart& part) { part.releaseQuietly(count); });
    return opcPartManaged::release(count);
}

void xpsResourceDict::seqReset(bool deep) {
    opcPartManaged::seqReset(false);
    if (deep) {
        forRelated(*this, [](opcPart& part) { part.seqReset(); });
    }
}

uint32_t xpsResourceDict::seqNext(bool deep) {
    if (deep) {
        forRelated(*this, [](opcPart& part) { part.seqNext(); });
    }
    // The base is told not to go deep because the loop above has already advanced the related
    // parts.
    return opcPartManaged::seqNext(false);
}

bool xpsResourceDict::relatedAdd(opcPart& part) {
    const size_t known = related().size();
    if (!opcPartManaged::relatedAdd(part)) {
        return false;
    }
    // Only a part that made the list grow is new. With 3 references here it receives 3; adding it
    // again gives it none.
    if (related().size() > known) {
        part.addRef(references());
    }
    return true;
}

void xpsResourceDict::relatedRelease() {
    // Returns the references while related() still lists the parts.
    forRelated(*this, [&](opcPart& part) { part.releaseQuietly(references()); });
    opcPartManaged::relatedRelease();
}
