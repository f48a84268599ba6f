#pragma once

#include <map>
#include <random>

#include "fuzzTarget.h"

// Changes markup so that it stays well formed, which changes to its bytes hardly ever do: a number for an extreme one,
// and attributes and elements for those that the seeds have in the same places.
class fuzzXmlMutator {
public:
    explicit fuzzXmlMutator(const fuzzSeeds& seeds);

    std::string mutate(std::string text, unsigned seed);

private:
    template <class List>
    const auto& pick(const List& list) {
        return list[random_() % std::size(list)];
    }

    void changeNumber(std::string& text);
    void changeAttribute(std::string& text);
    void changeElement(std::string& text);

    // Both by the name of the element that holds them.
    std::map<std::string, std::vector<std::string>, std::less<>> attributes_, children_;
    std::minstd_rand random_;
};
