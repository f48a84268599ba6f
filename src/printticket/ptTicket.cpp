// The ticket as a part: reading, copying and writing.
#include "printticket/ptTicket.h"

#include <atomic>
#include <deque>

#include "common/cmnOwnership.h"
#include "common/cmnProgress.h"
#include "package/opc/opcPackage.h"
#include "package/opc/opcRelationships.h"
#include "printticket/features/ptDocumentException.h"
#include "printticket/ptFeatureTable.h"
#include "printticket/ptXml.h"
#include "xml/xmlReader.h"
#include "xml/xmlWriter.h"

namespace {

// Only the local name is compared, whatever its namespace. "JobName" passes for a job ticket
// alone, "DocumentName" for a job or document ticket, "PageCopies" for all three.
bool isInScope(const ptNode& node, ptTicketScope scope) {
    const cmnString& name = node.name.local;
    return scope == ptTicketScope::Job || name.starts_with(u"Page") ||
           (scope == ptTicketScope::Document && name.starts_with(u"Document"));
}

// An Option without a name may give one in a ScoredProperty. False when that is no QName.
bool nameOptions(ptNode& node) {
    if (node.kind == ptNodeType::Option && node.name.empty()) {
        if (const ptNode* property = node.scoredPropertyChild(ptPsk(u"OptionName"))) {
            const ptName* name = property->value<ptName>();
            if (!name) {
                return false;
            }
            // The name is copied first, since `name` points into the property that the erase
            // destroys. The pointer difference gives that property's index among the children.
            node.name = *name;
            node.children.erase(node.children.begin() + (property - node.children.data()));
        }
    }
    // Stops at the first failure, which leaves earlier nodes renamed; _read() then gives up the
    // whole ticket.
    return std::ranges::all_of(node.children, nameOptions);
}

// Takes over ownership with an unchecked cast, so the element must come from an exception's row or
// be the clone of an exception.
std::unique_ptr<ptDocumentException> asException(std::unique_ptr<ptElement> element) {
    return std::unique_ptr<ptDocumentException>(static_cast<ptDocumentException*>(element.release()));
}

}  // namespace

ptTicket::ptTicket(cmnStringView name, opcPackage& package, ptContentLoader* loader, cmnStreamRef stream)
    : opcPartManaged(name, opcPartType_t::PrintTicket, package), loader_(loader), stream_(std::move(stream)) {}

ptTicket::ptTicket(opcPackage& package) : ptTicket({}, package) {
    using enum xmlNamespaceId_t;
    namespaces_ = {Xsd, Xsi, Psf, Psk, PrivateTicket};
    nameSet(u"@pt");
    // There is no part to read, so digest() must find the ticket complete: it then answers true
    // without opening the archive.
    setFlag(opcPartFlags::Complete);
}

// The copy gets a serial number of its own and starts without loader, stream, merged tickets or
// device ticket. Its features are cloned against its own tree, not the other's. pageTicket_ still
// points to the page's original.
ptTicket::ptTicket(const ptTicket& other)
    : opcPartManaged(other),
      scope_(other.scope_),
      pageTicket_(other.pageTicket_),
      namespaces_(other.namespaces_),
      tree_(other.tree_),
      withheld_(other.withheld_) {
    _featuresInherit(other, [](ptFeatureId) { return false; });
}

ptTicket::~ptTicket() = default;

// Counts up from 1, so 0 is never handed out. The counter is atomic because tickets can be made on
// several threads.
uint64_t ptTicket::_nextSerial() {
    static std::atomic<uint64_t> last = 0;
    return ++last;
}

std::unique_ptr<opcPart> ptTicket::clone() const { return std::unique_ptr<opcPart>(new ptTicket(*this)); }

ptTicket& ptTicket::derive(const ptTicket* source, opcPackage& package) {
    return _enter(source ? source->clone() : std::make_unique<ptTicket>(package));
}

// Charges the package for the ticket, its places in the tree, its namespaces and its typed
// features, then hands it to the cache. The reference stays good because only the ownership moves,
// not the object. Empty slots count 0.
ptTicket& ptTicket::_enter(std::unique_ptr<opcPart> part) {
    auto& ticket = static_cast<ptTicket&>(*part);
    size_t bytes = sizeof(ptTicket) + ticket.tree_.places() * ptTree::kPlaceBytes +
                   ticket.namespaces_.size() * sizeof(xmlNamespaceId_t);
    const auto add = [&](const auto& element) { bytes += element ? element->bytes() : 0; };
    std::ranges::for_each(ticket.features_, add);
    std::ranges::for_each(ticket.exceptions_, add);
    ticket.package().keep(bytes);
    ticket.keptBytes_ = bytes;
    ticket.package().cache().adopt(std::move(part));
    return ticket;
}

// The exceptions come as a whole or not at all.
void ptTicket::_featuresInherit(const ptTicket& parent, const std::function<bool(ptFeatureId)>& isHidden) {
    // What this ticket already has wins. `isHidden` is asked only about features that the parent
    // has and this ticket lacks, and never about exceptions: one exception here keeps out all of
    // the parent's.
    for (size_t id = 0; id < kPtFeatureCount; ++id) {
        if (parent.features_[id] && !features_[id] && !isHidden(ptFeatureId(id))) {
            features_[id] = parent.features_[id]->clone(tree_);
        }
    }
    if (exceptions_.empty()) {
        for (const auto& exception : parent.exceptions_) {
            exceptions_.push_back(asException(exception->clone(tree_)));
        }
    }
}

void ptTicket::_namespacesAdd(std::span<const xmlNamespaceId_t> more) {
    // The writer declares each once, however often it is listed.
    if (!std::ranges::equal(namespaces_, more)) {
        namespaces_.insert(namespaces_.end(), more.begin(), more.end());
    }
}

// The scope is tested at each call because scopeLower() may come after pageTicketSet(). A page's
// ticket that also turns out to serve a document then answers null.
const ptTicket* ptTicket::pageTicket() const {
    return pageTicket_ && pageTicket_->scope_ == ptTicketScope::Page ? pageTicket_ : nullptr;
}

cmnString ptTicket::nameMake(uint32_t number) const { return cmnFormatW(u"/PrintTicket_%u.%s", number, "tkt"); }

cmnStringView ptTicket::relationType() const { return kOpcRelationPrintTicket; }

bool ptTicket::digest() {
    if (hasFlag(opcPartFlags::Complete)) {
        return !readFailed_;
    }
    // A cancelled job returns before the flag is set, so this is not remembered as the answer. A
    // ticket with a stream of its own is read even then.
    if (!stream_ && package().progress().cancelled()) {
        return false;
    }
    setFlag(opcPartFlags::Complete);
    // Failure is assumed until the reading has succeeded, so that an exception leaves the right
    // answer for later calls.
    readFailed_ = true;
    const uint64_t keptBefore = package().kept();
    // Runs on failure too, so keptBytes_ covers whatever was charged before the reading stopped.
    const cmnScopeExit account = [&] { keptBytes_ = package().kept() - keptBefore; };
    try {
        cmnStreamRef stream = stream_ ? std::move(stream_) : package().archive().partOpen(keyName(), kOpcRead);
        readFailed_ = !stream || !_read(std::move(stream));
    } catch (const cmnException&) {
        return false;
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Package, "ptTicket::digest", exception);
        return false;
    }
    return !readFailed_;
}

bool ptTicket::_read(cmnStreamRef stream) {
    xmlReader reader(name(), std::move(stream), package().namespaces(), {.text = true});
    std::optional<ptMarkup_t> markup = ptXmlRead(reader, &package());
    if (!markup) {
        return false;
    }
    namespaces_ = std::move(markup->namespaces);
    namespaces_.push_back(xmlNamespaceId_t::PrivateTicket);
    for (ptNode& node : markup->root.children) {
        // Nodes out of scope go before their options are looked at, so a bad OptionName in one of
        // them does not fail the ticket.
        if (!isInScope(node, scope_)) {
            continue;
        }
        if (!nameOptions(node)) {
            return false;
        }
        // From here on the node is const, which is why its options had to be named first.
        tree_.append(std::make_shared<const ptNode>(std::move(node)));
    }
    return tree_.resolve() && _typeFeatures();
}

bool ptTicket::_typeFeatures() {
    // Whatever is given up lives to the end, since it may be the last holder of a parameter that is still to come.
    std::vector<ptTree::Handle> consumed;
    std::vector<std::unique_ptr<ptElement>> replaced;

    // A node without a row stays in the tree and is written back as it stands. So does one whose
    // reader throws kForeign; any other ptException fails the ticket.
    for (size_t place = 0; place < tree_.places(); ++place) {
        const ptNode& node = *tree_.at(place);
        uint32_t number = 0;
        const ptFeatureRow_t* row = ptFeatureRowOf(node, number);
        if (!row) {
            continue;
        }
        // Any number of features can refer to one long parameter, and each makes something of its own of it.
        constexpr size_t kFeatureBytes = 256, kCharacterBytes = 2, kReadingFactor = 4;
        // A node with a text size of 100 gives 256 + 2 * 100 = 456 bytes, which the element is
        // told below. If its parameters have 50 characters, another 4 * 2 * 50 = 400 are charged,
        // 856 in all. This comes before read(), so the charge precedes the work.
        const size_t bytes = kFeatureBytes + kCharacterBytes * node.textSize();
        package().keep(bytes + kReadingFactor * kCharacterBytes * tree_.parameterText(place));

        std::unique_ptr<ptElement> element;
        try {
            element = row->read({row->id, number, node, place, tree_, package(), loader_});
        } catch (const ptException& exception) {
            if (exception.code() == ptException::kForeign) {
                continue;
            }
            return false;
        }
        element->bytesSet(bytes);
        // Takes the node out of the tree; otherwise write() would put it out twice, once as a node
        // and once from the typed feature.
        consumed.push_back(tree_.hold(place));
        _relateProfiles(*element);
        if (ptIsException(row->id)) {
            exceptions_.push_back(asException(std::move(element)));
        } else {
            // When a feature is repeated the last one wins, and the earlier one is kept until the
            // loop is done. Exceptions all stay, in order.
            replaced.push_back(std::exchange(_slot(row->id), std::move(element)));
        }
    }
    // An overlay that is too much for the job has not been allowed to say so.
    package().keep(sizeof(ptTicket) + namespaces_.size() * sizeof(xmlNamespaceId_t));
    return true;
}

// Profiles travel with the ticket. One that is missing is reported by whoever comes to need it.
void ptTicket::_relateProfiles(const ptElement& feature) {
    opcPartCache& cache = package().cache();
    // Null, empty and absent names are passed over. Those that are related here get written along
    // with the ticket by write(opcPackage&).
    for (const cmnString* uri : feature.profileUris()) {
        if (uri && !uri->empty() && package().archive().partExists(*uri)) {
            if (opcPart* profile = cache.lookup(*uri, opcPartType_t::IccProfile, package())) {
                relatedAdd(*profile);
            }
        }
    }
}

bool ptTicket::write(cmnStream& stream) const {
    try {
        std::vector<const ptNode*> nodes;
        for (size_t place = 0; place < tree_.places(); ++place) {
            if (const ptNode* node = tree_.at(place)) {
                nodes.push_back(node);
            }
        }
        // A deque, because `nodes` keeps pointers to its elements: growing at the end does not
        // move them, as it would in a vector.
        std::deque<ptNode> typed;
        const auto add = [&](const auto& element) {
            if (std::optional<ptNode> node = element ? element->toXml() : std::nullopt) {
                nodes.push_back(&typed.emplace_back(std::move(*node)));
            }
        };
        std::ranges::for_each(features_, add);
        std::ranges::for_each(exceptions_, add);

        const cmnStreamRef target = cmnBorrow(stream);
        xmlWriter writer(target, cmnEncoding::Utf8, package().namespaces(), package().settings().formattedXml(), true);
        return ptXmlWrite(writer, namespaces_, nodes) && writer.close();
    } catch (const std::exception&) {
        return false;
    }
}

bool ptTicket::write(opcPackage& target) {
    if (!hasFlag(opcPartFlags::Written)) {
        // Set before the work, so that a second call does not create the part again but repeats
        // the first outcome. writeFailed_ starts as true for the same reason as in digest().
        setFlag(opcPartFlags::Written);
        writeFailed_ = true;
        const cmnStreamRef stream = target.archive().partCreate(name(), false, hasFlag(opcPartFlags::Compress));
        writeFailed_ = !stream || !write(*stream) || !stream->close();
    }
    // Related parts are written only if the ticket itself was, and the first that fails ends the
    // round.
    writeFailed_ =
        writeFailed_ || std::ranges::any_of(related(), [&](opcPart* part) { return part && !part->write(target); });
    return !writeFailed_;
}
