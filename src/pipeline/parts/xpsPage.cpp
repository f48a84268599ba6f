/*
 * Holds one fixed page as a tree of XAML nodes and takes it from the archive, through layout, to
 * the output. digest() must first bring in the relationships and the ticket. A deferred xamlLoad()
 * then reads the page with a placeholder for its content, so layout can merge, scale and wrap
 * pages before their markup is held in memory. A later full xamlLoad() replaces the placeholders,
 * drops resources that nothing refers to and makes the contents Final. The members that measure or
 * rearrange the page use root_ directly and need a loaded page.
 */
#include "pipeline/parts/xpsPage.h"

#include "common/cmnProgress.h"
#include "package/opc/opcPackage.h"
#include "pipeline/parts/xpsRelationsReader.h"
#include "pipeline/xpsMessage.h"
#include "printticket/features/ptMedia.h"
#include "printticket/ptTicket.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/xamlFactory.h"
#include "xaml/xamlIterator.h"
#include "xml/xmlWriter.h"

namespace {

constexpr const char* kLoad = "xpsPage::xamlLoad";

// Two features agree when both are absent, or both present and equal.
template <class Feature>
bool agree(const ptTicket* a, const ptTicket* b, const Feature* (ptTicket::*get)() const) {
    const Feature* first = a ? (a->*get)() : nullptr;
    const Feature* second = b ? (b->*get)() : nullptr;
    return first && second ? first->equals(*second) : first == second;
}

// The resources go along with the children, because the markup of the children can refer to them
// by key.
void contentMove(xamlParent& from, xamlParent& to) {
    to.adoptChildren(from);
    to.setResources(from.takeResources());
}

}  // namespace

xpsPage::xpsPage(cmnStringView name, opcPackage& package) : xpsPartTicketed(name, opcPartType_t::FixedPage, package) {}

xpsPage::xpsPage(cmnPoint_t size, cfgOrientation orientation, ptTicket* ticket, opcPackage& package)
    : xpsPage({}, package) {
    // The size is expected upright: 816 by 1056 becomes 1056 by 816 for a landscape page.
    if (cfgIsLandscape(orientation)) {
        std::swap(size.x, size.y);
    }
    root_ = xamlFactory::newFixedPage(size.x, size.y);
    // A page made here has no markup to read, so digest() and xamlLoad() both have to return at
    // once.
    contents_ = Contents::Final;
    setFlag(opcPartFlags::Complete);
    ticketSet(ticket);
}

// The tree is copied node by node, so changes to one page do not reach the other. A page that is
// not loaded yet has no tree to copy.
xpsPage::xpsPage(const xpsPage& other)
    : xpsPartTicketed(other),
      root_(other.root_ ? xamlCopy(*other.root_) : nullptr),
      contents_(other.contents_),
      marks_(other.marks_) {}

xpsPage::~xpsPage() = default;

std::unique_ptr<xpsPage> xpsPage::copy() const { return std::unique_ptr<xpsPage>(new xpsPage(*this)); }

cmnString xpsPage::nameMake(uint32_t number) const { return cmnFormatW(u"/FixedPage_%u.%s", number, u"fpage"); }

bool xpsPage::digest() {
    if (hasFlag(opcPartFlags::Complete)) {
        return true;
    }
    constexpr const char* kFunction = "xpsPage::digest";
    const auto digestAll = [&] {
        return digestRelations() &&
               (!ticket() || ticket()->digest() ||
                xpsFail(kFunction, "%ls: Failed to digest print ticket; uri: %ls", name(), ticket()->name())) &&
               std::ranges::all_of(related(), [](opcPart* part) { return !part || part->digest(); });
    };
    // A cancelled job ends here with false and no message. Complete is reached only after the
    // relations, the ticket and the related parts have all been digested, in that order, since the
    // relations supply the other two.
    return !package().progress().cancelled() && xpsGuarded(kFunction, digestAll) && complete();
}

bool xpsPage::digestRelations() {
    // A page for which no reader is opened counts as one without relationships, not as a failure.
    const auto relations = xpsRelationsReader::Open(*this, kOpcReadRandom);
    return !relations || relations->readAll();
}

bool xpsPage::xamlLoad(bool deferred) {
    // A full load is still needed after a deferred one, but a deferred load after either kind has
    // nothing to do.
    if (contents_ == Contents::Final || (deferred && contents_ == Contents::Deferred)) {
        return true;
    }
    return xpsGuarded(kLoad, [&] {
        if (!hasFlag(opcPartFlags::Complete)) {
            throw cmnException(kLoad, "Page relationships must be digested before contents can be loaded; uri: %ls",
                               name());
        }
        // The counting has to start before any markup is parsed, since the parser adds its
        // references to these counts.
        if (!deferred) {
            resourcesCountStart();
        }
        if (contents_ == Contents::Unread) {
            root_ = parse(deferred, "Factory failed to parse page markup; uri: %ls");
        } else {
            placeholdersResolve();
        }
        // The placeholder carries the part name, so the content can still be found after layout
        // has moved the node into another page's tree.
        if (deferred) {
            root_->append(std::make_unique<xamlFixedPageDeferred>(name()));
        } else {
            // Unused parts can be told only now, when the markup of all merged pages has been
            // parsed into this tree.
            resourcesDropUnused();
        }
        contents_ = deferred ? Contents::Deferred : Contents::Final;
        return true;
    });
}

std::unique_ptr<xamlFixedPage> xpsPage::parse(bool deferred, const char* failure) {
    cmnStreamRef stream = package().archive().partOpen(name(), kOpcRead);
    if (!stream) {
        cmnErrorLog::Throw(cmnErrorCategory::Package, cmnErrorCode::Io, kLoad,
                           "Could not open page markup part; uri: %ls", name());
    }
    xmlReader reader(name(), std::move(stream), package().namespaces());
    // contentBytes_ is handed over by address, and placeholdersResolve() checks it against the
    // limit before each placeholder.
    std::unique_ptr<xamlFixedPage> page = xamlFactory::parseFixedPage(reader, *this, deferred, &contentBytes_);
    if (!page) {
        throw cmnException(kLoad, failure, name());
    }
    return page;
}

void xpsPage::placeholdersResolve() {
    // References in the markup are relative to the part that it comes from, so the page takes each part's name in turn.
    const cmnString ownName = name();
    for (xamlNode::iterator position(*root_); xamlVisual* node = position.current();) {
        // The iterator moves on first, because resolving the placeholder unlinks the node it
        // stands on.
        position.next();
        if (node->type() != xamlNodeType::FixedPageDeferred) {
            continue;
        }
        // Each part is bounded by itself, but layout puts hundreds on one side.
        if (contentBytes_ > cmnLimits::kSideContent.of(package().size())) {
            throw cmnException(kLoad, "The pages and layers of one side hold too much content for the size of the job");
        }
        auto& placeholder = static_cast<xamlFixedPageDeferred&>(*node);
        placeholder.layer() ? layerResolve(placeholder) : placeholderResolve(placeholder);
    }
    nameSet(ownName);
}

void xpsPage::placeholderResolve(xamlFixedPageDeferred& placeholder) {
    // parse() opens the part that name() gives, so this selects the markup to read as well as the
    // base for its references.
    nameSet(placeholder.partName());
    const std::unique_ptr<xamlFixedPage> content = parse(false, "Parse of page markup failed; uri: %ls");
    xamlParent& parent = *placeholder.parent();
    // A placeholder without siblings lets the content go straight into the parent. Otherwise a
    // canvas takes its place, which keeps the drawing order among the siblings and gives the
    // resources a scope of their own.
    const bool alone = !placeholder.prevSibling() && !placeholder.nextSibling();
    contentMove(*content, alone ? parent : parent.insertBefore(placeholder, xamlFactory::newCanvas()));
    placeholder.unlink();
}

void xpsPage::layerResolve(xamlFixedPageDeferred& placeholder) {
    contentBytes_ += placeholder.layer()->bytes;
    // A layer may turn out to have nothing to show; then just its placeholder goes.
    if (xamlVisualPtr layer = placeholder.layer()->make(*this)) {
        layer->markOverlay();
        placeholder.parent()->insertBefore(placeholder, std::move(layer));
    }
    placeholder.unlink();
}

void xpsPage::layerAdd(xamlFixedPageDeferred::Layer_t layer, bool under) {
    constexpr uint32_t kMaxLayers = 32;
    // The count goes up before the test, so 32 layers pass and the next one throws.
    if (++layers_ > kMaxLayers) {
        throw cmnException("xpsPage::layerAdd", "Too many watermarks and overlays on one page; uri: %ls", name());
    }
    auto placeholder = std::make_unique<xamlFixedPageDeferred>(std::move(layer));
    // Later children are drawn over earlier ones, so the first place is beneath the page's content
    // and the last is on top.
    if (under) {
        root_->insertFirst(std::move(placeholder));
    } else {
        root_->append(std::move(placeholder));
    }
    // This applies to a page that was Final too, as the next full xamlLoad() would otherwise
    // return without making the layer.
    contents_ = Contents::Deferred;
}

// Every related part starts with one use, and the parser adds one for each reference in the markup.
void xpsPage::resourcesCountStart() {
    // All resets come before the first use is counted. In a single loop, a reset could wipe the
    // use just given to a part that the list reaches twice.
    for (opcPart* part : related()) {
        if (part) {
            part->seqReset(true);
        }
    }
    for (opcPart* part : related()) {
        if (part) {
            part->seqNext(true);
        }
    }
}

void xpsPage::resourcesDropUnused() {
    for (size_t i = 1; i < related().size(); ++i) {
        if (opcPart* part = related()[i]) {
            // One use comes from resourcesCountStart(), so a part with one reference in the markup
            // has 2 and stays, while a part with 1 was never referred to. The count must be read
            // before seqReset().
            const bool used = part->useCount() > 1;
            part->seqReset();
            if (!used) {
                relatedDrop(i);
            }
        }
    }
}

cmnPoint_t xpsPage::pageSize(const ptTicket* ticket, bool oriented) const {
    const std::optional<ptExtent_t> media = ticket ? ticket->getPageMediaSize() : std::nullopt;
    cmnPoint_t size = media ? cmnPoint_t{ptMicronsToUnits(float(media->width)), ptMicronsToUnits(float(media->height))}
                            : cmnPoint_t{root_->width(), root_->height()};
    const bool landscape = oriented && cfgIsLandscape(orientation(ticket));
    // Unless `oriented` is set, the result is upright: 1056 by 816 becomes 816 by 1056. With it, a
    // landscape page gets the longer side as its width, whichever way round the ticket states the
    // media.
    if ((size.x > size.y) != landscape) {
        std::swap(size.x, size.y);
    }
    return size;
}

cfgOrientation xpsPage::orientation(const ptTicket* ticket) const {
    const bool landscape = root_->height() < root_->width();
    const std::optional<cfgOrientation> stated = ticket ? ticket->getPageOrientation() : std::nullopt;
    if (!stated) {
        return landscape ? cfgOrientation::Landscape : cfgOrientation::Portrait;
    }
    // Portrait on paper that is wider than high is landscape on the same paper the other way round. Many tickets mean
    // the latter by either name, so the page's own shape decides.
    const std::optional<ptExtent_t> media = ticket->getPageMediaSize();
    const bool isWide = media && media->width > media->height;
    // With media 297 wide and 210 high and Portrait stated, a page wider than high gets the
    // quarter turn, while an upright page keeps Portrait.
    return isWide && landscape != cfgIsLandscape(*stated) ? cfgQuarterTurned(*stated) : *stated;
}

cmnRectF_t xpsPage::imageableArea(const ptTicket* ticket, bool turn) const {
    return package().settings().paperMargins(pageSize(ticket), orientation(ticket), turn,
                                             ticket && ticket->isPageBorderless());
}

bool xpsPage::mediaMatches(const ptTicket* ticket, cmnPoint_t size, const ptTicket* other) const {
    // The size is that of this page under `ticket`; `other` supplies only the bin and the media
    // type to compare.
    return pageSize(ticket).equals(size) && agree(ticket, other, &ptTicket::getInputBin) &&
           agree(ticket, other, &ptTicket::getPageMediaType);
}

bool xpsPage::contentsMerge(xpsPage& source) {
    constexpr const char* kFunction = "xpsPage::contentsMerge";
    return xpsGuarded(kFunction, [&] {
        // The relationships are copied first, so a failure leaves the source's tree where it was.
        if (!relatedCopy(source, opcPartType_t::PrintTicket)) {
            return xpsFail(kFunction, "Failed to copy relationships from source page; uri: %ls", source.name());
        }
        // Resources of the source get a canvas of their own, where their keys cannot clash with
        // those of this page or of one merged earlier.
        if (source.root_->resources()) {
            contentMove(*source.root_, root_->append(xamlFactory::newCanvas()));
        } else {
            root_->adoptChildren(*source.root_);
        }
        // The source's placeholders are now in this tree, so this page has to resolve them.
        if (source.contents_ == Contents::Deferred) {
            contents_ = Contents::Deferred;
        }
        return true;
    });
}

bool xpsPage::contentsTransform(cmnRectF_t& cell, const ptTicket* ticket, int32_t degrees, bool wholePage) {
    const cmnPoint_t size = pageSize(ticket, true);
    const cmnRectF_t content = wholePage ? cmnRectF_t{0, 0, size.x, size.y} : imageableArea(ticket, true);
    cmnMatrix_t matrix;
    matrix.rotate(float(degrees));
    const cmnRectF_t box = matrix.transformRect(content);
    // A page without area has nothing to show; any finite scale will do for it.
    const float scale = box.isEmpty() ? 1 : std::min(cell.width() / box.width(), cell.height() / box.height());
    const float left = cell.left + (cell.width() - box.width() * scale) * 0.5f;
    const float top = cell.top + (cell.height() - box.height() * scale) * 0.5f;
    cell = {left, top, left + box.width() * scale, top + box.height() * scale};
    matrix.scale(scale, scale);
    // Rotation can move the box to negative coordinates, so its scaled corner is subtracted: with
    // box.left at -1000 and a scale of 0.4, the content moves right by 400 more than `left`.
    matrix.translate(left - box.left * scale, top - box.top * scale);
    return xpsGuarded("xpsPage::contentsTransform", [&] {
        contentsWrap(matrix, content);
        return true;
    });
}

void xpsPage::contentsWrap(const cmnMatrix_t& transform, const std::optional<cmnRectF_t>& clip) {
    std::unique_ptr<xamlCanvas> canvas = xamlFactory::newCanvas(&transform, clip ? &*clip : nullptr);
    // The children move before the canvas is appended, or it would be among the children it
    // adopts.
    canvas->adoptChildren(*root_);
    root_->append(std::move(canvas));
}

bool xpsPage::write(opcPackage& target) {
    const auto fail = [&](const char* format) { return xpsFail("xpsPage::write", format, name()); };
    // This succeeds without writing when the setting names the other place, so the resources are
    // not written twice.
    const auto resourcesAt = [&](cfgInterleave place) {
        return target.settings().interleaveOrder() != place || resourcesWrite(target) ||
               fail("Failed to write resources for page; uri: %ls");
    };
    const bool written = (relationsWrite(target) || fail("Failed to write page relations part; uri: %ls")) &&
                         resourcesAt(cfgInterleave::Before) &&
                         (xamlWrite(target) || fail("Failed to write page markup; uri: %ls")) &&
                         resourcesAt(cfgInterleave::After);
    // The result is stored either way, so a failed write also clears an earlier Written.
    setFlag(opcPartFlags::Written, written);
    return written;
}

bool xpsPage::resourcesWrite(opcPackage& target) {
    return std::ranges::all_of(related(), [&](opcPart* part) {
        return !part || part->write(target) ||
               xpsFail("xpsPage::resourcesWrite", "Could not write resource for page to archive; uri: %ls, rscuri: %ls",
                       name(), part->name());
    });
}

bool xpsPage::xamlWrite(opcPackage& target) {
    constexpr const char* kFunction = "xpsPage::xamlWrite";
    return xpsGuarded(kFunction, [&] {
        // The false asks for a part stored whole rather than in pieces, as xpsListWriter::Create()
        // does for a Complete part.
        cmnStreamRef stream = target.archive().partCreate(name(), false, hasFlag(opcPartFlags::Compress));
        if (!stream) {
            return xpsFail(kFunction, "Could not create pieced page part; uri: %ls", name());
        }
        xmlWriter writer(std::move(stream), cmnEncoding::Utf8, target.namespaces(), target.settings().formattedXml(),
                         false);
        // Success also depends on close(), since ending the stream can fail after all the markup
        // was accepted.
        return xamlStWrite::Write(*root_, writer, *this) && writer.close();
    });
}
