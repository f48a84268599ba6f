/*
 * Changes XML by cutting and splicing its text, without building a tree. The constructor scans the
 * models and files their elements under the role of the parent, and their attributes under the
 * name of the element. A mutation scans its input in the same way, picks one element and one kind
 * of change, and fills in from those stores. The scanned elements are views into the text, so a
 * mutation makes a single replacement there and then uses them no more.
 */
#include "fuzzXmlMutator.h"

#include <algorithm>

namespace {

constexpr auto npos = std::string_view::npos;

// Many sit at the edges of number types: 65535 and 65536 around 16 bits, 1e39 too large for a
// float but not for a double.
constexpr const char* kNumbers[] = {
    "0",     "1",      "-1",      "2",       "3",         "0.5",        "0.001",       "0.99999",    "1e-6",
    "1e-20", "1e-38",  "1e-45",   "90",      "180",       "255",        "256",         "360",        "1000",
    "-1000", "32767",  "32768",   "-32768",  "65535",     "65536",      "1e6",         "-1e6",       "8388608",
    "1e8",   "-1e9",   "1e12",    "1e19",    "-1e20",     "1e30",       "3e38",        "-3e38",      "1e39",
    "1e308", "100000", "1000000", "9999999", "268435456", "2147483647", "-2147483648", "4294967295", "4294967296"};

// Each view runs from the space before the name to the closing quote, which must be of the same
// kind as the opening one. An unclosed value ends the scan.
std::vector<std::string_view> attributesOf(std::string_view rest) {
    std::vector<std::string_view> attributes;
    for (size_t open; (open = rest.find_first_of("'\"")) != npos;) {
        const size_t close = rest.find(rest[open], open + 1);
        if (close == npos) {
            break;
        }
        attributes.push_back(rest.substr(0, close + 1));
        rest.remove_prefix(close + 1);
    }
    return attributes;
}

// The part must be a view into this very text, as its place comes from the pointers. An empty view
// makes this an insertion.
void replace(std::string& text, std::string_view part, const std::string& replacement) {
    text.replace(size_t(part.data() - text.data()), part.size(), replacement);
}

std::string_view attributeName(std::string_view attribute) {
    attribute.remove_prefix(attribute.find_first_not_of(" \n"));
    return attribute.substr(0, attribute.find('='));
}

std::string_view attributeValue(std::string_view attribute) {
    attribute.remove_suffix(1);
    return attribute.substr(attribute.find_first_of("'\"") + 1);
}

// Elements of one role take the same children. Those of a ticket differ only by their name attribute.
std::string_view roleOf(std::string_view name, const std::vector<std::string_view>& attributes) {
    constexpr std::pair<std::string_view, std::string_view> kRoles[] = {
        {".Fill", "brush"},      {".Stroke", "brush"},  {".OpacityMask", "brush"},
        {"FixedPage", "visual"}, {"Canvas", "visual"},  {".Visual", "visual"},
        {".Clip", "geometry"},   {".Data", "geometry"}, {".GradientStops", "stops"}};
    for (const auto& [ending, role] : kRoles) {
        if (name.ends_with(ending)) {
            return role;
        }
    }
    // A ticket element whose name attribute is psk:PageMediaSize has that value as its role;
    // without such an attribute the element's own name serves.
    const auto named = std::ranges::find(attributes, "name", attributeName);
    return named != attributes.end() ? attributeValue(*named) : name;
}

}  // namespace

// Views of the text that was scanned.
struct fuzzXmlMutator::Element {
    std::string_view name, role, parentRole, startTag, whole;
    std::vector<std::string_view> attributes;  // each with the space before it
};

// Lenient: the text may be the work of a mutator that knows no XML.
std::vector<fuzzXmlMutator::Element> fuzzXmlMutator::ElementsOf(std::string_view text) {
    // Elements are listed as they close, so children come before their parents. A closing tag ends
    // the innermost open element whatever its name, a stray one is ignored, and elements still
    // open at the end are left out.
    std::vector<Element> closed, open;
    for (size_t start = 0, end; (start = text.find('<', start)) != npos && (end = text.find('>', start)) != npos;
         start = end) {
        const std::string_view tag = text.substr(start, end + 1 - start);
        if (tag[1] == '?' || tag[1] == '!') {
            continue;
        }
        if (tag[1] != '/') {
            const std::string_view name = tag.substr(1, tag.find_first_of(" \n/>") - 1);
            const std::vector<std::string_view> attributes = attributesOf(tag.substr(1 + name.size()));
            open.push_back(
                {name, roleOf(name, attributes), open.empty() ? "" : open.back().role, tag, tag, attributes});
        }
        if (!open.empty() && (tag[1] == '/' || tag.ends_with("/>"))) {
            open.back().whole = {open.back().whole.begin(), tag.end()};
            closed.push_back(std::move(open.back()));
            open.pop_back();
        }
    }
    return closed;
}

fuzzXmlMutator::fuzzXmlMutator(const std::vector<std::string>& models, std::vector<std::string> words)
    : words_(std::move(words)) {
    for (const std::string& model : models) {
        for (const Element& element : ElementsOf(model)) {
            // Roots are filed under the empty role, where changeElement finds a replacement for a
            // root.
            children_[std::string(element.parentRole)].emplace_back(element.whole);
            for (const std::string_view attribute : element.attributes) {
                attributes_[std::string(element.name)].emplace_back(attribute);
            }
        }
    }
}

std::string fuzzXmlMutator::pickAmong(const Snippets& snippets, std::string_view key) {
    const auto known = snippets.find(key);
    return known != snippets.end() ? pick(known->second) : std::string();
}

std::string fuzzXmlMutator::mutate(std::string text, unsigned seed, const Change& changeBytes) {
    random_.seed(seed);
    // Of twelve values, two each go to a value, an attribute and an element, one each to a child
    // and a wrapping, and the last four to a number, which needs no scan.
    const auto choice = random_() % 12;
    const std::vector<Element> elements = choice < 8 ? ElementsOf(text) : std::vector<Element>();
    if (elements.empty()) {
        changeNumber(text);
    } else if (choice < 2) {
        changeValue(text, pick(elements), changeBytes);
    } else if (choice < 4) {
        changeAttribute(text, pick(elements));
    } else if (choice < 6) {
        changeElement(text, pick(elements));
    } else if (choice < 7) {
        addChild(text, pick(elements));
    } else {
        wrap(text, pick(elements));
    }
    return text;
}

void fuzzXmlMutator::changeNumber(std::string& text) {
    std::vector<std::string_view> numbers;
    const std::string_view view = text;
    for (size_t start = 1; (start = view.find_first_of("-0123456789", start)) != npos;) {
        const std::string_view number = view.substr(start, view.find_first_not_of("-.0123456789e", start) - start);
        // Only a number after a separator counts: in "M 10,20" both do, in "M10" none does. The
        // search starts at 1 so that there is a character before.
        if (std::string_view(" ,;'\">(#[").find(view[start - 1]) != npos) {
            numbers.push_back(number);
        }
        start += number.size();
    }
    if (!numbers.empty()) {
        // Two times in three a listed number, otherwise one from -20 to 99.
        replace(text, pick(numbers), random_() % 3 ? pick(kNumbers) : std::to_string(int(random_() % 120) - 20));
    }
}

// The text of an element that has nothing else, or the value of one of its attributes.
void fuzzXmlMutator::changeValue(std::string& text, const Element& element, const Change& changeBytes) {
    const std::string_view content = element.whole.substr(element.startTag.size());
    std::string_view value = content.substr(0, content.find('<'));
    if (value.size() < 2 && !element.attributes.empty()) {
        value = attributeValue(pick(element.attributes));
    }
    std::string changed;
    if (!words_.empty() && random_() % 2) {
        // A value with a four-character prefix, such as psk:A4, keeps it or gets one of the other
        // two before the new word. Any other value becomes the bare word.
        const std::string prefixes[] = {std::string(value.substr(0, value.find(':') + 1)), "psk:", "zel:"};
        changed = (prefixes[0].size() == prefixes[1].size() ? pick(prefixes) : "") + pick(words_);
    } else {
        changed = changeBytes(std::string(value));
        // Drops what would break the markup around the value. Where char is signed, this also
        // drops bytes from 0x80 up.
        std::erase_if(changed, [](char c) { return c < ' ' || std::string_view("<>'\"").find(c) != npos; });
    }
    replace(text, value, changed);
}

void fuzzXmlMutator::changeAttribute(std::string& text, const Element& element) {
    const std::string added = pickAmong(attributes_, element.name);
    if (!element.attributes.empty() && random_() % 4 == 0) {
        replace(text, pick(element.attributes), "");
    } else if (!added.empty()) {
        const auto same = std::ranges::find(element.attributes, attributeName(added), attributeName);
        // An attribute of the same name is replaced, as a tag may hold it only once. Otherwise the
        // empty view at the end of the name makes this an insertion, and the snippet brings its
        // own leading space.
        replace(text, same != element.attributes.end() ? *same : element.name.substr(element.name.size()), added);
    }
}

void fuzzXmlMutator::changeElement(std::string& text, const Element& element) {
    const std::string self(element.whole), other = pickAmong(children_, element.parentRole);
    // With no known sibling `other` is empty, and replacing by it removes the element.
    const std::string replacements[] = {"", other, other, other + self, self + other, self + self};
    // There is one root.
    replace(text, element.whole, element.parentRole.empty() ? other : pick(replacements));
}

// A property element takes the place of the attribute of its name.
void fuzzXmlMutator::addChild(std::string& text, const Element& element) {
    const std::string child = pickAmong(children_, element.role), name(element.name);
    std::string changed = '<' + name;
    for (const std::string_view attribute : element.attributes) {
        // If the child is Path.Fill, the Fill attribute of the Path is left out, so the property
        // is not set twice.
        if (!child.starts_with('<' + name + '.' + std::string(attributeName(attribute)) + '>')) {
            changed += attribute;
        }
    }
    // The new start tag is an open one, so an element that closed itself needs an end tag after
    // the child.
    replace(text, element.startTag,
            changed + '>' + child + (element.startTag.ends_with("/>") ? "</" + name + '>' : ""));
}

// Puts the element inside one that could stand in its place: a path in a canvas, or in the tile of a brush.
void fuzzXmlMutator::wrap(std::string& text, const Element& element) {
    constexpr int kAttempts = 8;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        // The outer snippet has the same parent role, so it fits where the element stood. It must
        // also contain an element with that parent role, whose place the wrapped one takes. After
        // eight picks without such a slot, a child is added instead.
        std::string outer = pickAmong(children_, element.parentRole);
        const std::vector<Element> inside = ElementsOf(outer);
        if (const auto slot = std::ranges::find(inside, element.parentRole, &Element::parentRole);
            slot != inside.end()) {
            replace(outer, slot->whole, std::string(element.whole));
            return replace(text, element.whole, outer);
        }
    }
    addChild(text, element);
}
