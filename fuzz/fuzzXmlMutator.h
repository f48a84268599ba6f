#pragma once

#include <functional>
#include <map>
#include <random>

#include "fuzzTarget.h"

// Changes markup so that it stays well formed, which changes to its bytes hardly ever do: a number for an extreme one,
// a value for a keyword, and attributes and elements for those that the models have in places of the same kind.
class fuzzXmlMutator {
public:
    using Change = std::function<std::string(std::string)>;

    fuzzXmlMutator(const std::vector<std::string>& models, std::vector<std::string> words);

    // `changeBytes` is for the values that have a syntax of their own.
    std::string mutate(std::string text, unsigned seed, const Change& changeBytes);

private:
    struct Element;
    using Snippets = std::map<std::string, std::vector<std::string>, std::less<>>;

    static std::vector<Element> ElementsOf(std::string_view text);

    template <class List>
    const auto& pick(const List& list) {
        return list[random_() % std::size(list)];
    }
    // Empty when the models have none.
    std::string pickAmong(const Snippets& snippets, std::string_view key);

    void changeNumber(std::string& text);
    void changeValue(std::string& text, const Element& element, const Change& changeBytes);
    void changeAttribute(std::string& text, const Element& element);
    void changeElement(std::string& text, const Element& element);
    void addChild(std::string& text, const Element& element);
    void wrap(std::string& text, const Element& element);

    Snippets attributes_;  // by the name of their element
    Snippets children_;    // by the role of their parent
    std::vector<std::string> words_;
    std::minstd_rand random_;
};
