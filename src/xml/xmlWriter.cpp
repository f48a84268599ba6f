/*
 * Builds XML text in pending_ piece by piece; emit() passes it to the encoder as UTF-16 and
 * empties it. A start tag stays without its closing bracket until a later operation shows whether
 * the element has content. beginElement() opens a scope in map_ and endElement() drops it, so the
 * calls must nest, and an element's names are built while the scope with their prefixes is open.
 */
#include "xml/xmlWriter.h"

#include <utility>

#include "common/cmnErrorLog.h"
#include "xml/xmlSyntax.h"

namespace {

constexpr size_t kEncodedBufferBytes = 4096;
constexpr size_t kMaxIndent = 16;
constexpr char16_t kByteOrderMark = 0xFEFF;

void appendEscaped(cmnString& out, cmnStringView text) {
    const char16_t* const end = text.data() + text.size();
    for (const char16_t* from = text.data();;) {
        // Apart from the carriage return, a character sought here needs an entry in kXmlEntities,
        // as the lookup below is dereferenced unchecked. For a&b the run a is copied, &amp; is
        // added and the search resumes at b.
        const char16_t* special = xmlFind(from, end, u'&', u'<', u'>', u'"', u'\'', u'\r');
        out.append(from, size_t(special - from));
        if (special == end) {
            return;
        }
        // Raw, a carriage return would be read as a line feed, or be lost before one.
        out += *special == u'\r' ? cmnStringView(u"&#13;")
                                 : std::ranges::find(kXmlEntities, *special, &xmlEntity_t::character)->reference;
        from = special + 1;
    }
}

void appendValue(cmnString& out, cmnStringView value) {
    out += u"=\"";
    appendEscaped(out, value);
    out += u'"';
}

}  // namespace

xmlWriter::xmlWriter(cmnStreamRef stream, cmnEncoding encoding, const xmlNamespaceTbl& namespaces, bool formatted,
                     bool byteOrderMark)
    : target_(std::move(stream)), namespaces_(namespaces), map_(namespaces), formatted_(formatted) {
    if (encoding == cmnEncoding::Utf8) {
        encoder_ = std::make_shared<cmnTranscodeUTF8>(target_, cmnStreamAccess::Write, kEncodedBufferBytes);
    } else if (encoding == cmnEncoding::Utf16) {
        encoder_ = std::make_shared<cmnTranscodeUTF16>(target_, cmnStreamAccess::Write, kEncodedBufferBytes);
    } else {
        throw cmnException("xmlWriter::xmlWriter", "Invalid encoding; uCode: %u", encoding);
    }
    if (byteOrderMark && !encoder_->writeAll(&kByteOrderMark, sizeof kByteOrderMark)) {
        throw cmnException("xmlWriter::xmlWriter", "Failed to write byte order mark for encoding; code: %u", encoding);
    }
}

xmlWriter::~xmlWriter() {
    // An exception that left the destructor would end the program, so it is recorded instead. The
    // answer of close() is dropped here; a caller who needs it calls close() first.
    try {
        close();
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Xml, "xmlWriter::~xmlWriter", exception);
    }
}

bool xmlWriter::declaration() {
    if (encoder_) {
        pending_ += cmnFormatW(u"<?xml version=\"1.0\" encoding=\"%ls\"?>\n", encoder_->encodingName());
    }
    return emit();
}

bool xmlWriter::beginElement(cmnStringView local, const xmlNamespace* ns, xmlNamespaceList declare,
                             const xmlAttributes& attributes) {
    closeStartTag(formatted_);
    // Taken before the push, the depth is that of the parent; endElement() subtracts one to get
    // the same figure.
    indent(map_.depth());
    map_.scopePush();

    declarations_.clear();
    // Prefixes must be in map_ before the names below are built. A namespace met again in a later
    // step is already declared by then and adds nothing.
    for (const xmlNamespace* wanted : declare) {
        declareIfNew(wanted);
    }
    declareIfNew(ns);
    for (const xmlAttribute_t& attribute : attributes) {
        declareIfNew(attribute.ns);
    }

    pending_ += u'<';
    xmlName_t{local, ns}.qnameBuild(pending_, map_);
    pending_ += declarations_;
    for (const xmlAttribute_t& attribute : attributes) {
        pending_ += u' ';
        attribute.qnameBuild(pending_, map_);
        appendValue(pending_, attribute.value);
    }
    startTagOpen_ = true;
    return emit();
}

bool xmlWriter::endElement(cmnStringView local, const xmlNamespace* ns) {
    if (std::exchange(startTagOpen_, false)) {
        pending_ += u" />";
    } else {
        // Tabs before the end tag would become part of the text, so after text() the end tag
        // follows directly.
        if (!std::exchange(hasText_, false)) {
            indent(std::max<size_t>(map_.depth(), 1) - 1);
        }
        pending_ += u"</";
        xmlName_t{local, ns}.qnameBuild(pending_, map_);
        pending_ += u'>';
    }
    if (formatted_) {
        pending_ += u'\n';
    }
    map_.scopePop();
    return emit();
}

bool xmlWriter::text(cmnStringView characters) {
    closeStartTag(false);
    pending_ += characters;
    hasText_ = true;
    return emit();
}

bool xmlWriter::textEscaped(cmnStringView characters) {
    cmnString escaped;
    appendEscaped(escaped, characters);
    return text(escaped);
}

bool xmlWriter::comment(cmnStringView characters) {
    closeStartTag(formatted_);
    indent(map_.depth());
    pending_ += u"<!-- ";
    // a--b comes out as a- -b. The opening ends in a space, so pending_.back() has a character to
    // read and a leading hyphen passes unchanged.
    for (const char16_t c : characters) {
        // Two hyphens in a row would end the comment.
        if (c == u'-' && pending_.back() == u'-') {
            pending_ += u' ';
        }
        pending_ += c;
    }
    pending_ += u" -->\n";
    return emit();
}

bool xmlWriter::flush() {
    closeStartTag(formatted_);
    return emit() && encoder_->flush();
}

bool xmlWriter::close() {
    if (!encoder_) {
        return true;
    }
    const cmnStreamRef target = std::move(target_);
    // The encoder is destroyed at the end of this statement, so a stream reference it holds no
    // longer counts when use_count() is read below. With the member already null, later calls
    // return at once, even if closing throws.
    const bool written = std::exchange(encoder_, nullptr)->close();
    return (target.use_count() != 1 || target->close()) && written;
}

void xmlWriter::declareIfNew(const xmlNamespace* ns) {
    if (!ns || map_.isDeclared(*ns)) {
        return;
    }
    cmnString prefix = ns == defaultNamespace_ ? cmnString() : xmlNamespaceTbl::standardPrefix(*ns);
    // The two private namespaces share their customary prefix; the second one in scope gets a numbered one.
    for (const xmlNamespaceId_t id : {xmlNamespaceId_t::PrivateTicket, xmlNamespaceId_t::PrivateXps}) {
        if (!prefix.empty() && map_.prefix(namespaces_.get(id)) == prefix) {
            cmnAppendUInt(prefix, ns->index());
        }
    }
    declarations_.append(prefix.empty() ? u" xmlns" : u" xmlns:").append(prefix);
    appendValue(declarations_, ns->uri);
    // Comes last because the prefix is moved away. The entry belongs to the scope that
    // beginElement() pushed, so it ends with that element.
    map_.addMap(std::move(prefix), *ns);
}

void xmlWriter::closeStartTag(bool breakLine) {
    if (std::exchange(startTagOpen_, false)) {
        pending_ += breakLine ? u">\n" : u">";
    }
}

void xmlWriter::indent(size_t depth) {
    if (formatted_) {
        pending_.append(std::min(depth, kMaxIndent), u'\t');
    }
}

bool xmlWriter::emit() {
    const bool written = encoder_ && encoder_->writeAll(pending_.data(), pending_.size() * sizeof(char16_t));
    // Cleared after a refusal too, so refused text is not sent again with the next operation.
    pending_.clear();
    return written;
}
