// The inside of a tag. Each function gets [begin, end) with one of ">", "/" and "?" at `end`: neither a name
// character nor white space, so scans for those need no bound.
#include <array>

#include "xml/xmlReader.h"
#include "xml/xmlSyntax.h"

namespace {

constexpr const char* kParse = "xmlReader::parse";
constexpr const char* kParseElement = "xmlReader::parseElement";

// Far beyond any real document; they bound the memory that a small deflated part can ask for.
constexpr size_t kMaxDepth = 1 << 20;
constexpr size_t kMaxAttributes = 1 << 16;
// A bad reference is quoted together with what follows it, and this bounds the message.
constexpr size_t kMaxQuotedCharacters = 2048;

// Other must be 0: the table below starts zeroed, and this class ends a name.
enum class NameClass : uint8_t { Other, Colon, Following, Starting };

constexpr auto kNameClasses = [] {
    std::array<NameClass, 128> classes{};
    for (size_t letter = 0; letter < 26; ++letter) {
        classes['a' + letter] = classes['A' + letter] = NameClass::Starting;
    }
    for (const char c : std::string_view("0123456789-.")) {
        classes[size_t(c)] = NameClass::Following;
    }
    classes['_'] = NameClass::Starting;
    classes[':'] = NameClass::Colon;
    return classes;
}();

// The bound is tested first because the table covers ASCII only; a letter such as U+00E9 is Other
// and ends a name.
NameClass nameClass(char16_t c) { return c < kNameClasses.size() ? kNameClasses[c] : NameClass::Other; }

// A reference at the start of a text: what it stands for, and its length. The length is 0 if it is malformed.
struct Reference {
    char16_t units[2] = {};
    unsigned unitCount = 0;
    size_t length = 0;
};

// Expects "&#" at the start. For `&#x41;` it starts at 3, gathers 4 and 1 to 65, finds the
// semicolon at 5 and answers length 6. `&#;` and `&#0;` both end with code point 0 and are
// malformed, as is `&#1A;`, where the decimal scan stops at A.
Reference characterReference(cmnStringView text) {
    constexpr uint32_t kBeyondUnicode = 0x110000;
    const bool hex = text.starts_with(u"&#x");
    const int base = hex ? 16 : 10;
    uint32_t codePoint = 0;
    size_t at = hex ? 3 : 2;
    for (int digit; at < text.size() && (digit = cmnHexDigit(text[at])) >= 0 && digit < base; ++at) {
        // The clamp holds however many digits follow and keeps the product within 32 bits.
        codePoint = std::min(codePoint * uint32_t(base) + uint32_t(digit), kBeyondUnicode);
    }
    Reference reference;
    if (codePoint != 0 && at < text.size() && text[at] == u';') {
        reference.unitCount = palCodePointToUtf16(codePoint, reference.units);
        reference.length = reference.unitCount ? at + 1 : 0;
    }
    return reference;
}

Reference entityReference(cmnStringView text) {
    for (const xmlEntity_t& entity : kXmlEntities) {
        if (text.starts_with(entity.reference)) {
            return {{entity.character}, 1, entity.reference.size()};
        }
    }
    return {};
}

}  // namespace

xmlResult xmlReader::startTag(xmlConsumer& consumer, char16_t* begin, char16_t* end) {
    if (scopes_.depth() == kMaxDepth) {
        return xmlOkIf(
            reject(cmnErrorCategory::Markup, cmnErrorCode::Failure, kParse, "%ls[%u]: Failed to push element scope"));
    }
    // In `<a/>` the slash is cut off by the 1 that `empty` subtracts below, which makes it the
    // delimiter at the new end.
    const bool empty = end[-1] == u'/';
    // Pushed before parsing, because xmlns attributes are mapped while they are parsed and belong
    // to this element.
    scopes_.scopePush();
    if (!parseElement(begin, end - empty)) {
        return xmlResult::Fail;
    }
    documentStarted_ = true;
    xmlResult result = consumer.beginElement(name_, declared_, attributes_, *this);
    // An empty element gets no end tag, so both callbacks come from here. The scope goes last,
    // since endElement() may still look up prefixes, and it goes even if the consumer stopped.
    if (empty) {
        if (result == xmlResult::Ok) {
            result = consumer.endElement(name_, *this);
        }
        scopes_.scopePop();
    }
    return result;
}

xmlResult xmlReader::endTag(xmlConsumer& consumer, char16_t* begin, char16_t* end) {
    if (!parseElement(begin, end)) {
        return xmlOkIf(reject(kParse, "%ls[%u]: Failed to parse element close"));
    }
    if (!declared_.empty()) {
        return xmlOkIf(reject(kParse, "%ls[%u]: Cannot introduce namespaces at element close"));
    }
    if (!attributes_.empty()) {
        return xmlOkIf(reject(kParse, "%ls[%u]: Element close cannot contain attributes"));
    }
    if (scopes_.depth() == 0) {
        return xmlOkIf(reject(kParse, "%ls[%u]: Failed to pop element scope"));
    }
    const xmlResult result = consumer.endElement(name_, *this);
    scopes_.scopePop();
    return result;
}

xmlResult xmlReader::instruction(xmlConsumer& consumer, char16_t* begin, char16_t* end) {
    // In `<?>` the character before `end` is the opening question mark, which must not serve as
    // the closing one too.
    if (begin == end || end[-1] != u'?') {
        return xmlOkIf(reject(kParse, "%ls[%u]: Malformed processing instruction"));
    }
    if (!options_.instructions) {
        return xmlResult::Ok;
    }
    // The content has to look like attributes, as in `<?xml version="1.0"?>`; `<?a b?>` fails for
    // want of an assignment.
    if (!parseElement(begin, end - 1)) {
        return xmlOkIf(reject(kParse, "%ls[%u]: Failed to parse processing instruction"));
    }
    if (!declared_.empty()) {
        return xmlOkIf(reject(kParse, "%ls[%u]: Cannot define namespaces in processing instruction"));
    }
    return consumer.instruction(name_, attributes_, *this);
}

bool xmlReader::parseElement(char16_t* begin, char16_t* end) {
    attributes_.clear();
    attributePrefixes_.clear();
    declared_.clear();

    RawName element;
    char16_t* at = skipTagSpace(begin);
    if (!_parseName(at, element) || (at != end && !xmlIsSpace(*at))) {
        return reject(kParseElement, "%ls[%u]: Failed to parse element name");
    }
    // Terminated only after the loop: a null in place of the white space behind the name would
    // stop skipTagSpace(), and the attributes would not be found.
    char16_t* const nameEnd = at;
    while ((at = skipTagSpace(at)) != end) {
        if (!parseAttribute(at, end)) {
            return false;
        }
    }
    *nameEnd = u'\0';
    return resolveNames(element);
}

bool xmlReader::parseAttribute(char16_t*& at, char16_t* end) {
    RawName name;
    if (!_parseName(at, name)) {
        return reject(kParseElement, "%ls[%u]: Failed to parse attribute name");
    }
    // In `a="1"` this is the `=` itself, so it is overwritten only after the test.
    char16_t* const nameEnd = at;
    at = skipTagSpace(at);
    if (*at != u'=') {
        return reject(kParseElement, "%ls[%u]: Missing assignment following attribute name");
    }
    *nameEnd = u'\0';
    at = skipTagSpace(at + 1);
    const char16_t quote = *at;
    if (quote != u'"' && quote != u'\'') {
        return reject(kParseElement, "%ls[%u]: Missing quote following attribute name assignment");
    }

    // The scan for the end of the tag has seen to it that the closing quote is there.
    char16_t* const value = at + 1;
    // The closing quote is sought before expansion, since a reference may stand for a quote.
    // Without a `&` the value is used as it is.
    at = xmlFind(value, end, quote, u'&');
    const bool hasReferences = *at == u'&';
    if (hasReferences) {
        at = xmlFind(at, end, quote);
    }
    size_t length = size_t(at++ - value);
    if (hasReferences && !_expandRefs(value, length)) {
        return reject(kParseElement, "%ls[%u]: Failed to expand entity references in attribute value");
    }
    value[length] = u'\0';

    if (attributes_.size() + declared_.size() == kMaxAttributes) {
        return reject(kParseElement, "%ls[%u]: Failed to add attribute to attribute array");
    }
    // `xmlns="u"` has no prefix and the local name xmlns; `xmlns:p="u"` has the prefix xmlns and
    // the local name p.
    if ((name.prefix.empty() ? name.local : name.prefix) == u"xmlns") {
        const cmnStringView uri(value, length);
        // The table knows this namespace by the URI "xml"; adding the official one would give the
        // prefix a second, different namespace.
        if (name.local == u"xml" && uri == u"http://www.w3.org/XML/1998/namespace") {
            return true;  // which is so in any case
        }
        if (const xmlNamespace* ns = scopes_.addMap(name.prefix.empty() ? u"" : name.local, uri)) {
            declared_.push_back(ns);
        }
        return true;
    }
    if (!name.prefix.empty()) {
        attributePrefixes_.emplace_back(attributes_.size(), name.prefix);
    }
    attributes_.addView({{name.local}, {value, length}});
    return true;
}

// Splits while scanning: `local` moves behind a colon when one is met. For `x:Key` it ends at 2,
// so the prefix is the one character before the colon; without a colon it stays at `begin` and the
// prefix is empty.
bool xmlReader::_parseName(char16_t*& at, RawName& name) const {
    if (const NameClass first = nameClass(*at); first != NameClass::Starting && first != NameClass::Colon) {
        return reject("xmlReader::_parseName", "%ls[%u]: Invalid starting character for XML name; '%lc'", *at);
    }
    char16_t* const begin = at;
    char16_t* local = begin;
    char16_t* end = begin;
    for (NameClass kind; (kind = nameClass(*end)) != NameClass::Other; ++end) {
        if (kind == NameClass::Colon) {
            local = end + 1;
        }
    }
    name = {{begin, local == begin ? begin : local - 1}, {local, end}};
    at = end;
    return true;
}

// Only after the whole tag: a prefix may be declared by an attribute that follows its use.
bool xmlReader::resolveNames(const RawName& element) {
    name_ = {element.local, element.prefix.empty() ? scopes_.resolve({}) : scopes_.require(element.prefix)};
    if (!name_.ns && !element.prefix.empty()) {
        return reject(kParseElement, "%ls[%u]: Failed to resolve namespace for element; nm: %ls", element.local);
    }
    // Attributes without a prefix are not in this list: unlike elements, they do not take the
    // default namespace.
    for (const auto& [index, prefix] : attributePrefixes_) {
        xmlAttribute_t& attribute = attributes_[index];
        attribute.ns = scopes_.require(prefix);
        if (!attribute.ns) {
            return reject(kParseElement, "%ls[%u]: Failed to resolve namespace for attribute; nm: %ls",
                          attribute.local);
        }
    }
    return true;
}

char16_t* xmlReader::skipTagSpace(char16_t* at) {
    for (; xmlIsSpace(*at); ++at) {
        line_ += xmlIsLineBreak(*at);
    }
    return at;
}

// Rewrites in place, which works because no reference is shorter than what it stands for: a pair
// of units takes at least the 8 characters of `&#65536;`. In `a&#66;c`, 5 characters become B, c
// moves down and the length goes from 7 to 3. On failure the text may be partly rewritten, and
// `length` is unchanged.
bool xmlReader::_expandRefs(char16_t* text, size_t& length) const {
    char16_t* const end = text + length;
    char16_t* from = xmlFind(text, end, u'&');
    char16_t* to = from;
    while (from != end) {
        const cmnStringView rest(from, end);
        const bool numeric = rest.starts_with(u"&#");
        const Reference reference = numeric ? characterReference(rest) : entityReference(rest);
        if (reference.length == 0) {
            return reject("xmlReader::_expandRefs",
                          numeric ? "%ls[%u]: Unrecognized literal code sequence; seq: '%ls'"
                                  : "%ls[%u]: Unrecognized entity reference sequence; seq: '%ls'",
                          rest.substr(0, kMaxQuotedCharacters));
        }
        to = std::copy_n(reference.units, reference.unitCount, to);
        char16_t* const plain = from + reference.length;
        // The search goes on behind the reference, so its result is not expanded again: `&#38;lt;`
        // becomes `&lt;`.
        from = xmlFind(plain, end, u'&');
        to = std::copy(plain, from, to);
    }
    length = size_t(to - text);
    return true;
}
