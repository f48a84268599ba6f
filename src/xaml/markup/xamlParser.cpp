/*
 * Builds a tree of nodes from the XML events of a page or a resource dictionary. Run sends the
 * reader through a namespace filter into beginElement and endElement, which work on open_, a stack
 * with one entry for each element not yet closed. At a start tag, admit checks the element against
 * its table row and open builds it; at the end tag, close finishes it and hands its node to the
 * parent. The element functions share state_ with the parser, above all the top node, the
 * dictionaries in scope and the running cost, so the order of steps in open and close matters.
 */
#include "xaml/markup/xamlParser.h"

#include "package/opc/opcMarkup.h"
#include "xaml/brush/xamlBrush.h"
#include "xaml/path/xamlGeometry.h"
#include "xaml/xamlFixedPage.h"
#include "xaml/xamlResourceDictionary.h"
#include "xml/xmlReader.h"

namespace {

constexpr const char* kBegin = "xamlFactory::beginElement";
constexpr const char* kEnd = "xamlFactory::endElement";

// Roughly what an element, and a character of its attributes, come to in memory.
constexpr uint64_t kElementBytes = 256;
constexpr uint64_t kCharacterBytes = 2;
// A character of these can stand for a glyph.
constexpr cmnStringView kGlyphAttributes[] = {u"UnicodeString", u"Indices"};
constexpr uint64_t kGlyphBytes = 32;

// The part name and the line are passed ahead of args, so every format has to begin with
// specifiers for these two.
template <class... Args>
[[noreturn]] void failAtEnd(const xamlStParse& state, const char* format, const Args&... args) {
    cmnErrorLog::Throw(cmnErrorCategory::Markup, cmnErrorCode::Invalid, kEnd, format, state.partName(), state.line(),
                       args...);
}

// Zero without an active log; guarded then sees no change and goes on to RecordCaught.
size_t eventCount() {
    const cmnErrorLog* log = cmnErrorLog::Active();
    return log ? log->events().size() : 0;
}

// Turns the failures of one tag into the reader's answer.
template <class Action>
xmlResult guarded(const xamlStParse& state, const char* function, Action&& action) {
    // Comparing the count before and after shows whether the failure was already recorded on its
    // way here.
    const size_t eventsBefore = eventCount();
    try {
        return action();
    } catch (const cmnException& exception) {
        // A bad attribute has been recorded in its own words, and the element adds nothing to them.
        if (eventCount() == eventsBefore) {
            cmnErrorLog::RecordCaught(cmnErrorCategory::Markup, function, exception);
        }
    } catch (const std::exception&) {
        // For exceptions other than cmnException, such as a failed allocation; the record names
        // only the place.
        cmnErrorLog::Record(cmnErrorCategory::Markup, cmnErrorCode::Invalid, function, "%ls[%u]: Parse exception",
                            state.partName(), state.line());
    }
    return xmlResult::Fail;
}

// The table would refuse children of these elements anyway, as they have neither content nor
// property elements. Checking them first gives a message that names the parent.
bool takesNoChildren(const xamlElement_t& element) {
    return element.kind == xamlKind::Segment || element.kind == xamlKind::Stop || element.kind == xamlKind::Matrix ||
           element.type == xamlNodeType::SolidColorBrush;
}

// Stands in for the content field, which holds a single kind, while a dictionary accepts several.
// A dictionary directly inside a dictionary is refused.
bool canBeResource(xamlKind kind) {
    return kind == xamlKind::Visual || kind == xamlKind::Brush || kind == xamlKind::Geometry ||
           kind == xamlKind::Matrix;
}

}  // namespace

xamlParser::xamlParser(xmlReader& reader, opcPart& part, Mode mode)
    : state_(part, reader, mode != Mode::Dictionary), mode_(mode) {}

// Returns null on failure, after recording it. The cost is added to *bytes rather than stored, and
// only on success, so a caller can sum several parts.
std::unique_ptr<xamlNode> xamlParser::Run(xmlReader& reader, opcPart& part, Mode mode, uint64_t* bytes) {
    const bool isPage = mode != Mode::Dictionary;
    const char* function = isPage ? "xamlFactory::parseFixedPage" : "xamlFactory::parseResourceDictionary";
    try {
        using enum xmlNamespaceId_t;
        xamlParser parser(reader, part, mode);
        opcMarkup filter({Xml, Xps, ResourceKey, MarkupCompatibility}, parser);
        // root_ is set when the outermost element closes, or at its start tag in PageHeader mode,
        // so an unclosed root leaves it empty.
        if (reader.parseAll(filter) && parser.root_) {
            if (bytes) {
                *bytes += parser.state_.content_.taken();
            }
            return std::move(parser.root_);
        }
        cmnErrorLog::Record(cmnErrorCategory::Markup, cmnErrorCode::Invalid, function,
                            "%ls: Missing %s element, or element not closed", parser.state_.partName(),
                            isPage ? "FixedPage" : "ResourceDictionary");
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Markup, function, exception);
    }
    return nullptr;
}

xmlResult xamlParser::beginElement(const xmlName_t& name, xmlNamespaceList, const xmlAttributes& attributes,
                                   xmlReader&) {
    return guarded(state_, kBegin, [&] {
        // admit runs before anything is built, so a refused element changes neither the tree nor
        // the cost.
        open(admit(name, attributes), attributes);
        if (mode_ != Mode::PageHeader) {
            return xmlResult::Ok;
        }
        // The first element can only be the page here, so its node is complete as soon as its
        // attributes are read. Stop ends the reading without waiting for an end tag.
        root_ = std::move(open_.back().built);
        return xmlResult::Stop;
    });
}

xmlResult xamlParser::endElement(const xmlName_t& name, xmlReader&) {
    return guarded(state_, kEnd, [&] {
        if (name.nsId() != xmlNamespaceId_t::Xps) {
            failAtEnd(state_, "%ls(%u): Unexpected namespace for element: ns: %ls, nm: %ls", name.nsUri(), name.local);
        }
        if (open_.empty()) {
            failAtEnd(state_, "%ls(%u): Unexpected closing element; nm: %ls", name.local);
        }
        // close pops whatever is on top of the stack, so the names have to be compared before it
        // runs.
        if (const cmnStringView expected = open_.back().element->name; name.local != expected) {
            failAtEnd(state_, "%ls(%u): Expecting %ls element end, but encountered %ls", expected, name.local);
        }
        close();
        return xmlResult::Ok;
    });
}

// The element of that name, if it may begin here.
const xamlElement_t& xamlParser::admit(const xmlName_t& name, const xmlAttributes& attributes) {
    if (name.nsId() != xmlNamespaceId_t::Xps) {
        state_.fail(kBegin, "Unrecognized namespace for element; ns: %ls, nm: %ls", name.nsUri(), name.local);
    }
    if (!open_.empty() && takesNoChildren(*open_.back().element)) {
        state_.fail(kBegin, "%ls cannot have a subelement; nm: %ls", open_.back().element->name, name.local);
    }
    // A shared dictionary belongs to another part, so entries in this markup must not be added to
    // it.
    if (!open_.empty() && open_.back().dictionary.isShared()) {
        state_.fail(kBegin, "Cannot add local resources to a remote dictionary reference");
    }
    const xamlElement_t* element = xamlFindElement(name.local);
    if (!element || !mayStandHere(*element)) {
        state_.fail(kBegin, "Unexpected element; nm: %ls", name.local);
    }

    // Property elements do not count as content: a Path may have both Path.Fill and Path.Data,
    // while each of those takes a single child.
    const bool isProperty = element->kind == xamlKind::Property;
    if (isProperty) {
        admitProperty(*element);
    } else if (!open_.empty() && std::exchange(open_.back().hasContent, true) && open_.back().element->role) {
        // Only a parent with a role is limited to one child, since that child fills a slot.
        // hasContent is set for other parents too, and close reads it to find empty property
        // elements.
        state_.fail(kBegin, "%ls cannot have more than one subelement; nm: %ls", open_.back().element->name,
                    name.local);
    }
    // Applies to the outermost dictionary of a dictionary part. One inside a Resources property
    // may have attributes, which go to xamlResourceDictionary::Parse.
    if ((isProperty || (open_.empty() && mode_ == Mode::Dictionary)) && !attributes.empty()) {
        state_.fail(kBegin, "Unexpected element attributes; nm: %ls", name.local);
    }
    return *element;
}

bool xamlParser::mayStandHere(const xamlElement_t& element) const {
    if (open_.empty()) {
        // Testing root_ refuses a second outermost element after the first has closed.
        return !root_ && element.kind == (mode_ == Mode::Dictionary ? xamlKind::Dictionary : xamlKind::Page);
    }
    const xamlElement_t& outer = *open_.back().element;
    if (element.kind == xamlKind::Property) {
        return element.owner == outer.type;
    }
    // An empty content equals no kind, so elements without it take property elements at most.
    return outer.kind == xamlKind::Dictionary ? canBeResource(element.kind) : element.kind == outer.content;
}

// Needs an open owner, which mayStandHere guarantees: with nothing open it refuses property
// elements.
void xamlParser::admitProperty(const xamlElement_t& element) {
    Open& owner = open_.back();
    // A filled slot counts as a repeat, whatever filled it. A list of stops has no slot, so the
    // flag is tested and set in one step.
    if (element.role ? bool(*owner.node->slot(*element.role)) : std::exchange(owner.hasStops, true)) {
        state_.fail(kBegin, "%ls already contains %ls property", owner.element->name, element.name);
    }
}

void xamlParser::open(const xamlElement_t& element, const xmlAttributes& attributes) {
    // Saves the values that close needs to measure this element alone and to restore its
    // surroundings. The node starts as the parent's, which is right for properties, figures,
    // segments and stops, as they make none.
    Open opened{.element = &element,
                .node = state_.topNode_,
                .bytesBefore = state_.content_.taken(),
                .deepestBefore = state_.deepest_,
                .scopeSize = state_.scope_.size()};
    uint64_t bytes = kElementBytes;
    for (const xmlAttribute_t& attribute : attributes) {
        const bool mayBeGlyphs =
            element.type == xamlNodeType::Glyphs && std::ranges::count(kGlyphAttributes, attribute.local);
        // For Glyphs with a UnicodeString of 10 characters and a Fill of 7, the charge is 256 + 10
        // * 32 + 7 * 2 = 590 bytes.
        bytes += (mayBeGlyphs ? kGlyphBytes : kCharacterBytes) * attribute.value.size();
    }
    // deepest_ restarts at this element's own depth so that it measures only this subtree;
    // settleCost merges the saved value back in.
    state_.deepest_ = ++state_.depth_;
    state_.charge({.bytes = bytes});

    // Must run while topNode_ is still the parent's node and open_.back() is still the parent:
    // begin functions add to the one, and build looks at the other.
    build(opened, attributes);
    if (xamlNode* node = opened.built ? opened.built.get() : opened.dictionary.node()) {
        state_.topNode_ = opened.node = node;
    }
    // The dictionary enters the scope before its entries are opened. It stays there after its own
    // end tag, until the visual around it closes.
    if (element.kind == xamlKind::Dictionary) {
        state_.scope_.push_back(static_cast<const xamlResourceDictionary*>(opened.node));
    }
    open_.push_back(std::move(opened));
}

void xamlParser::build(Open& opened, const xmlAttributes& attributes) {
    const xamlElement_t& element = *opened.element;
    if (element.parse) {
        // The stack cannot be empty here, since only pages and dictionaries may stand outermost
        // and neither has a parse function. The last argument tells whether the parent is a
        // dictionary.
        opened.built = element.parse(state_, attributes, open_.back().element->kind == xamlKind::Dictionary);
    } else if (element.begin) {
        element.begin(state_, attributes);
    } else if (element.kind == xamlKind::Page) {
        opened.built = std::make_unique<xamlFixedPage>(state_, attributes);
    } else if (element.kind == xamlKind::Dictionary && open_.empty()) {
        opened.built = std::make_unique<xamlResourceDictionary>(&state_.part());
    } else if (element.kind == xamlKind::Dictionary) {
        // The result may be a dictionary shared with others, so it is kept in a holder of its own
        // and not in built. Property elements match no branch and build nothing.
        opened.dictionary = xamlResourceDictionary::Parse(state_, attributes);
    }
}

void xamlParser::close() {
    // Popped first, so that from here on open_.back() is the parent.
    Open closed = std::move(open_.back());
    open_.pop_back();
    const xamlElement_t& element = *closed.element;
    // A Resources property may be empty; any other, a list of stops included, needs at least one
    // child.
    if (element.kind == xamlKind::Property && !closed.hasContent && element.role != xamlRole::Resources) {
        state_.fail(kEnd, "%ls must have a subelement", element.name);
    }
    if (element.end) {
        // Runs before topNode_ goes back to the parent, because end functions work on the
        // element's own node.
        element.end(state_);
    }
    // Comes after end, so that anything charged there is included, and before attach, which moves
    // the node out of closed.
    settleCost(closed);
    if (element.kind == xamlKind::Visual) {
        // Drops the dictionaries added inside this visual, so its resources are not visible to the
        // siblings that follow.
        state_.scope_.resize(closed.scopeSize);
    }
    if (open_.empty()) {
        root_ = std::move(closed.built);
        return;
    }
    state_.topNode_ = open_.back().node;
    if (closed.built || closed.dictionary) {
        attach(closed);
    }
}

void xamlParser::settleCost(const Open& closed) {
    if (closed.element->kind == xamlKind::Brush) {
        // A brush that repeats its content is charged for each further copy: a subtree of 1000
        // bytes with 4 copies adds 3000. Brushes nested inside have already added theirs, so the
        // factors multiply.
        const uint32_t copies = static_cast<const xamlBrush*>(closed.node)->visualCopies();
        state_.charge({.bytes = (state_.content_.taken() - closed.bytesBefore) * (copies - 1)});
    }
    // Lowered before the height is taken, so that the element counts itself: at depth 3 with the
    // deepest descendant at 5, the height is 5 - 2 = 3.
    --state_.depth_;
    if (const xamlResource* resource = closed.built ? closed.built->resource() : nullptr) {
        // Large shapes are shared by many, and take far less than their text.
        const uint64_t bytes = closed.element->kind == xamlKind::Geometry
                                   ? kElementBytes + static_cast<const xamlGeometry*>(closed.node)->data().bytes()
                                   : state_.content_.taken() - closed.bytesBefore;
        resource->cost = {bytes, state_.deepest_ - state_.depth_};
    }
    // The parent must see the deepest of all its children, not just of the last one closed.
    state_.deepest_ = std::max(state_.deepest_, closed.deepestBefore);
}

// Expects the parent on top of the stack and either built or dictionary set in closed.
void xamlParser::attach(Open& closed) {
    const Open& outer = open_.back();
    if (outer.element->role) {
        *outer.node->slot(*outer.element->role) =
            closed.built ? xamlSlot(std::move(closed.built)) : std::move(closed.dictionary);
    } else if (outer.element->kind != xamlKind::Dictionary) {
        // Only a page or a canvas gets here, because other nodes are built inside a property with
        // a role or inside a dictionary.
        static_cast<xamlParent*>(outer.node)->append(xamlCast<xamlVisual>(std::move(closed.built)));
    } else if (!static_cast<xamlResourceDictionary*>(outer.node)->add(std::move(closed.built))) {
        // The two formats differ only in the brackets around the line; both take the part name and
        // line that failAtEnd passes.
        failAtEnd(state_, closed.element->kind == xamlKind::Visual ? "%ls(%u): Failed to add resource to dictionary"
                                                                   : "%ls[%u]: Failed to add resource to dictionary");
    }
}
