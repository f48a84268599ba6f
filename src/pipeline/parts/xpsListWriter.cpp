/*
 * Puts a flat XML list into a part of the target package's archive. Create() opens the stream,
 * rootBegin() must come before the first element(), and finish() closes the root and swaps the
 * part's Writing flag for Written. The namespace belongs to the target package, which therefore
 * has to outlive the writer.
 */
#include "pipeline/parts/xpsListWriter.h"

#include "config/cfgBase.h"
#include "package/opc/opcPackage.h"

std::unique_ptr<xpsListWriter> xpsListWriter::Create(const opcPart& part, opcPackage& target, xmlNamespaceId_t ns,
                                                     cmnStringView root) {
    // Only a part that is already Complete can be stored whole; one still growing is created for
    // pieces.
    cmnStreamRef stream = target.archive().partCreate(part.name(), !part.hasFlag(opcPartFlags::Complete),
                                                      part.hasFlag(opcPartFlags::Compress));
    return std::unique_ptr<xpsListWriter>(stream ? new xpsListWriter(std::move(stream), target, ns, root) : nullptr);
}

xpsListWriter::xpsListWriter(cmnStreamRef stream, opcPackage& target, xmlNamespaceId_t ns, cmnStringView root)
    : writer_(std::move(stream), cmnEncoding::Utf8, target.namespaces(), target.settings().formattedXml(), false),
      ns_(target.namespaces().get(ns)),
      root_(root) {
    writer_.defaultNamespaceSet(ns_);
}

bool xpsListWriter::rootBegin() { return writer_.beginElement(root_, ns_); }

bool xpsListWriter::element(cmnStringView name, const xmlAttributes& attributes) {
    return writer_.emptyElement(name, ns_, attributes);
}

bool xpsListWriter::finish(opcPart& part, const xpsMessage_t& notFinished) {
    // The closing tag goes into the last piece, so the stream is told before that tag is written.
    writer_.stream()->markLastPiece();
    if (!writer_.endElement(root_, ns_)) {
        return notFinished.reworded("Could not write closing root element; uri: %ls").record(part.name());
    }
    if (!writer_.close()) {
        return notFinished.record(part.name());
    }
    part.clearFlag(opcPartFlags::Writing);
    part.setFlag(opcPartFlags::Written);
    return true;
}
