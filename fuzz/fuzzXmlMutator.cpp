#include "fuzzXmlMutator.h"

#include <algorithm>

namespace {

constexpr auto npos = std::string_view::npos;

constexpr const char* kNumbers[] = {
    "0",     "1",      "-1",      "2",       "3",         "0.5",        "0.001",       "0.99999",    "1e-6",
    "1e-20", "1e-38",  "1e-45",   "90",      "180",       "255",        "256",         "360",        "1000",
    "-1000", "32767",  "32768",   "-32768",  "65535",     "65536",      "1e6",         "-1e6",       "8388608",
    "1e8",   "-1e9",   "1e12",    "1e19",    "-1e20",     "1e30",       "3e38",        "-3e38",      "1e39",
    "1e308", "100000", "1000000", "9999999", "268435456", "2147483647", "-2147483648", "4294967295", "4294967296"};

// Views of the text that was scanned.
struct Element {
    std::string_view name, parent, whole;
    std::vector<std::string_view> attributes;  // each with the space before it
};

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

// Lenient: the text may be the work of a mutator that knows no XML.
std::vector<Element> elementsOf(std::string_view text) {
    std::vector<Element> closed, open;
    for (size_t start = 0, end; (start = text.find('<', start)) != npos && (end = text.find('>', start)) != npos;
         start = end) {
        const std::string_view tag = text.substr(start, end + 1 - start);
        if (tag[1] == '?' || tag[1] == '!') {
            continue;
        }
        if (tag[1] != '/') {
            const size_t nameEnd = tag.find_first_of(" \n/>");
            open.push_back({tag.substr(1, nameEnd - 1), open.empty() ? "" : open.back().name, tag,
                            attributesOf(tag.substr(nameEnd))});
        }
        if (!open.empty() && (tag[1] == '/' || tag.ends_with("/>"))) {
            open.back().whole = {open.back().whole.begin(), tag.end()};
            closed.push_back(std::move(open.back()));
            open.pop_back();
        }
    }
    return closed;
}

void replace(std::string& text, std::string_view part, const std::string& replacement) {
    text.replace(size_t(part.data() - text.data()), part.size(), replacement);
}

std::string_view attributeName(std::string_view attribute) {
    attribute.remove_prefix(attribute.find_first_not_of(" \n"));
    return attribute.substr(0, attribute.find('='));
}

}  // namespace

fuzzXmlMutator::fuzzXmlMutator(const fuzzSeeds& seeds) {
    for (const fuzzBytes& seed : seeds) {
        for (const Element& element : elementsOf(fuzzText(seed))) {
            children_[std::string(element.parent)].emplace_back(element.whole);
            for (const std::string_view attribute : element.attributes) {
                attributes_[std::string(element.name)].emplace_back(attribute);
            }
        }
    }
}

std::string fuzzXmlMutator::mutate(std::string text, unsigned seed) {
    random_.seed(seed);
    const auto choice = random_() % 4;
    if (choice == 0) {
        changeAttribute(text);
    } else if (choice == 1) {
        changeElement(text);
    } else {
        changeNumber(text);
    }
    return text;
}

void fuzzXmlMutator::changeNumber(std::string& text) {
    std::vector<std::string_view> numbers;
    const std::string_view view = text;
    for (size_t start = 1; (start = view.find_first_of("-0123456789", start)) != npos;) {
        const std::string_view number = view.substr(start, view.find_first_not_of("-.0123456789e", start) - start);
        if (std::string_view(" ,;'\">(#").find(view[start - 1]) != npos) {
            numbers.push_back(number);
        }
        start += number.size();
    }
    if (!numbers.empty()) {
        replace(text, pick(numbers), random_() % 3 ? pick(kNumbers) : std::to_string(int(random_() % 120) - 20));
    }
}

void fuzzXmlMutator::changeAttribute(std::string& text) {
    const std::vector<Element> elements = elementsOf(text);
    if (elements.empty()) {
        return;
    }
    const Element& element = pick(elements);
    const auto known = attributes_.find(element.name);
    if (!element.attributes.empty() && random_() % 4 == 0) {
        replace(text, pick(element.attributes), "");
    } else if (known != attributes_.end()) {
        const std::string& added = pick(known->second);
        const auto same = std::ranges::find(element.attributes, attributeName(added), attributeName);
        replace(text, same != element.attributes.end() ? *same : element.name.substr(element.name.size()), added);
    }
}

void fuzzXmlMutator::changeElement(std::string& text) {
    const std::vector<Element> elements = elementsOf(text);
    if (elements.empty()) {
        return;
    }
    const Element& element = pick(elements);
    const auto known = children_.find(element.parent);
    const std::string self(element.whole), other = known == children_.end() ? self : pick(known->second);
    const std::string replacements[] = {"", "", other, other, other + self, self + other, self + self};
    replace(text, element.whole, pick(replacements));
}
