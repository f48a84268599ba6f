/*
 * Turns XML bytes into Begin and End events, and builds a tree from them for cmmXmlParseTree().
 * run() loops over states: each state function consumes input through advance(), reports what it
 * found and returns the state to go on with, so nesting in the input costs no call stack. They
 * share one character of lookahead, current_, and one buffer, token_, which the next name or value
 * overwrites. Running out of input throws Stop from wherever the parser is, so a Begin can be left
 * without its End.
 */
#include "color/wcs/xml/cmmXmlParser.h"

#include "common/cmnString.h"

namespace {

using enum cmmXmlNodeType_t;
using enum cmmXmlPhase_t;

constexpr size_t kMaxDepth = 256;
constexpr size_t kMaxNodes = 1 << 20;

bool isSpace(uint8_t c) { return c >= 1 && c <= ' '; }
bool isQuote(uint8_t c) { return c == '"' || c == '\''; }

bool isNameCharacter(uint8_t c) { return cmnIsLetterOrDigit(c) || c == '_' || c == ':' || c == '-' || c == '.'; }

class cmmXmlParser_t {
public:
    cmmXmlParser_t(std::span<const uint8_t> input, const cmmXmlHandler_t& handler) : input_(input), handler_(handler) {}

    void run() {
        try {
            for (State state = prolog();;) {
                state = step(state);
            }
        } catch (const Stop&) {
            // A handler that returns true leads here as well, so DocumentEnd follows a stopped
            // parse too. Other exceptions, such as those of cmmRequire, pass through to the
            // caller.
            handler_({End, DocumentEnd, token_, wide_});
        }
    }

private:
    // The input may end at any character, and that is the normal way out.
    struct Stop {};
    enum class State { Skip, Tag, TagEnd, Attributes, Content };

    State step(State state) {
        switch (state) {
            case State::Tag: return tag();
            case State::TagEnd: return tagEnd();
            case State::Attributes: return attribute();
            case State::Content: return content();
            default: skipPast('<'); return checkedTag();
        }
    }

    // position_ counts the bytes read, and current_ is the last of them. Consuming a character
    // needs another one behind it, or Stop is thrown.
    void advance() {
        position_ += wide_ ? 2 : 1;
        if (position_ > input_.size()) {
            throw Stop();
        }
        current_ = input_[position_ - 1];
    }

    bool take(uint8_t expected) {
        const bool matches = current_ == expected;
        if (matches) {
            advance();
        }
        return matches;
    }

    // Consumes as much as matches.
    bool takeAll(std::string_view expected) {
        return std::ranges::all_of(expected, [this](char c) { return take(static_cast<uint8_t>(c)); });
    }

    template <class Predicate>
    void skipWhile(Predicate predicate) {
        while (predicate(current_)) {
            advance();
        }
    }

    template <class Predicate>
    void recordWhile(Predicate predicate) {
        while (predicate(current_)) {
            token_ += static_cast<char>(current_);
            advance();
        }
    }

    void skipTo(uint8_t end) {
        skipWhile([end](uint8_t c) { return c != end; });
    }

    void skipPast(uint8_t end) {
        skipTo(end);
        advance();
    }

    void skipPast(std::string_view end) {
        std::string recent;
        while (!recent.ends_with(end)) {
            // A window as long as `end`: the division gives 0 until it is full, then 1, which
            // drops the oldest character. Looking for "]]>" in "a]]]>", it holds "a]]", "]]]" and
            // "]]>", so overlapping marks are found.
            recent.erase(0, recent.size() / end.size());
            recent += static_cast<char>(current_);
            advance();
        }
    }

    // The event's token is a view of token_, so a handler that keeps it has to copy it.
    void report(cmmXmlPhase_t phase, cmmXmlNodeType_t type) {
        if (handler_({phase, type, token_, wide_})) {
            throw Stop();
        }
    }

    void reportName(cmmXmlNodeType_t type) {
        token_.clear();
        recordWhile(isNameCharacter);
        report(Begin, type);
    }

    bool atClosingMark() const { return current_ == '/' || (inInstruction_ && current_ == '?'); }

    State closeTag() {
        report(End, inInstruction_ ? Instruction : Element);
        inInstruction_ = false;
        return State::Skip;
    }

    // After the first "<" of 16-bit text comes a zero in either byte order, and from the byte behind that on every
    // second one is a low byte.
    State prolog() {
        skipPast('<');
        if (current_ == 0) {
            // This step of one has to come before wide_ is set, to land on a low byte. With "<" at
            // index 0 (little-endian) it goes from 1 to 2, with "<" at index 1 (big-endian) from 2
            // to 3; steps of two then stay on low bytes.
            advance();
            wide_ = true;
        }
        checkedTag();
        report(Begin, DocumentBegin);
        return State::Tag;
    }

    State checkedTag() const {
        cmmRequire(current_ >= ' ' && current_ <= '~', cmmStatus_t::XmlSyntax);
        return State::Tag;
    }

    State tag() {
        if (atClosingMark()) {
            // The name in an end tag is not compared: the End goes to whatever is open.
            skipTo('>');
            return closeTag();
        }
        if (take('!')) {
            declaration();
            return State::Skip;
        }
        if (take('?')) {
            if (!isNameCharacter(current_)) {
                skipPast('>');
                return State::Skip;
            }
            inInstruction_ = true;
        }
        return isNameCharacter(current_) ? startTag() : State::Skip;
    }

    void declaration() {
        if (take('-')) {
            // What opens no known section is skipped to the end that its first mark calls for:
            // "->" after a single dash, "]]>" after a bracket.
            take('-') ? section(Comment, '-') : skipPast("->");
        } else if (take('[')) {
            const bool isCdata = current_ == 'C';
            takeAll(isCdata ? "CDATA[" : "INCLUDE[") ? section(isCdata ? Cdata : Include, ']') : skipPast("]]>");
        } else if (current_ == 'D') {
            if (takeAll("DOCTYPE")) {
                skipDocumentType();
            }
        } else if (isNameCharacter(current_)) {
            for (bool quoted = false; quoted || current_ != '>'; advance()) {
                quoted ^= isQuote(current_);
            }
        }
    }

    void skipDocumentType() {
        skipWhile([](uint8_t c) { return isSpace(c) || isNameCharacter(c) || isQuote(c); });
        // take() gives 1 if a bracketed part opens here, else 0 and the loop does not run. Inner
        // brackets count too: in "[<![x[y]]>]" the depth goes 1, 2, 3, 2, 1, 0.
        for (size_t depth = take('['); depth > 0; advance()) {
            depth += current_ == '[';
            depth -= current_ == ']';
        }
        skipTo('>');
    }

    // The content ends at two marks and a ">".
    void section(cmmXmlNodeType_t type, uint8_t mark) {
        token_.clear();
        report(Begin, type);
        for (;;) {
            recordWhile([mark](uint8_t c) { return c != mark; });
            advance();
            const bool doubled = take(mark);
            if (doubled && take('>')) {
                break;
            }
            // Marks that do not end the section belong to its content and are put back: "a-b-->"
            // ends with the token "a-b".
            token_.append(doubled ? 2 : 1, static_cast<char>(mark));
        }
        report(End, type);
    }

    State startTag() {
        reportName(inInstruction_ ? Instruction : Element);
        if (atClosingMark()) {
            skipTo('>');
            return closeTag();
        }
        skipWhile(isSpace);
        return State::Attributes;
    }

    State attribute() {
        if (!isNameCharacter(current_)) {
            return State::TagEnd;
        }
        reportName(Attribute);
        skipWhile(isSpace);
        // Cleared before the test, so that an attribute without "=" ends with an empty value and
        // not with its own name.
        token_.clear();
        if (!take('=')) {
            report(End, Attribute);
            return State::Attributes;
        }
        skipWhile(isSpace);
        if (const uint8_t quote = current_; isQuote(quote)) {
            advance();
            recordWhile([quote](uint8_t c) { return c != quote; });
            advance();
        }
        report(End, Attribute);
        return afterValue();
    }

    State afterValue() {
        // An instruction may end at ">" without a "?". Left to tagEnd(), that ">" would count as
        // the end of a start tag, with content to follow.
        if (inInstruction_ && take('>')) {
            return closeTag();
        }
        if (atClosingMark()) {
            advance();
            skipWhile(isSpace);
            take('>');
            return closeTag();
        }
        skipWhile(isSpace);
        return State::Attributes;
    }

    State tagEnd() {
        if (take('>')) {
            return State::Content;
        }
        if (atClosingMark()) {
            advance();
            if (take('>')) {
                return closeTag();
            }
            inInstruction_ = false;
        }
        return State::Skip;
    }

    State content() {
        token_.clear();
        // White space is kept in front of text, but is not reported when "<" follows it directly:
        // " x<" gives " x", and "  <" gives no event.
        recordWhile(isSpace);
        const bool hasText = current_ != '<';
        if (hasText) {
            recordWhile([](uint8_t c) { return c != '<'; });
            report(End, Text);
        }
        advance();
        if (current_ != '/') {
            return State::Tag;
        }
        skipPast('>');
        report(End, Element);
        return hasText ? State::TagEnd : State::Content;
    }

    std::span<const uint8_t> input_;
    const cmmXmlHandler_t& handler_;
    size_t position_ = 0;
    uint8_t current_ = 0;
    bool wide_ = false;
    bool inInstruction_ = false;
    std::string token_;
};

}  // namespace

void cmmXmlParse(cmmStream& stream, const cmmXmlHandler_t& handler) {
    // The parser holds only a view of these bytes and a reference to the handler, so both have to
    // outlive run().
    const std::vector<uint8_t> input = stream.readVector<uint8_t>(stream.remaining());
    cmmXmlParser_t(input, handler).run();
}

cmmXmlElement_t cmmXmlParseTree(cmmStream& stream) {
    cmmXmlElement_t document;
    // Only the innermost open node gains nodes, so the others stay where they are.
    std::vector<cmmXmlElement_t*> open = {&document};
    size_t nodes = 0;
    const auto add = [&](const cmmXmlEvent_t& event) {
        // Attributes and texts count like elements: 1,048,576 nodes pass and the next one fails.
        cmmRequire(++nodes <= kMaxNodes, cmmStatus_t::OutOfMemory);
        auto& list = event.type == Attribute ? open.back()->attributes : open.back()->children;
        return &list.emplace_back(cmmXmlElement_t{event.type, event.wide, std::string(event.token)});
    };
    cmmXmlParse(stream, [&](const cmmXmlEvent_t& event) {
        const bool nests = event.type == Element || event.type == Instruction || event.type == Attribute;
        document.wide = event.wide;
        if (nests && event.phase == Begin) {
            // The document is on the stack too, so 256 nodes may be open below it and the 257th
            // fails. An attribute counts as one while it is open.
            cmmRequire(open.size() <= kMaxDepth, cmmStatus_t::XmlSyntax);
            open.push_back(add(event));
        } else if (nests && open.size() > 1) {
            // The End of an element carries whatever token was recorded last, perhaps the value of
            // its last attribute, so only an attribute's is kept. An End with just the document
            // open does not get here, and the document is never popped.
            open.back()->value = event.type == Attribute ? event.token : "";
            open.pop_back();
        } else if (!nests && event.phase == End) {
            add(event);
        }
        return false;
    });
    return document;
}
