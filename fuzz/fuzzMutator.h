#pragma once

#include "fuzzXmlMutator.h"

// Changes an input inside its wrapping: a member of an archive, a table of a font, the plain text under a cipher. A
// change to the bytes of the whole mostly spoils a length, an offset or a key, and is refused at the door.
class fuzzMutator {
public:
    // libFuzzer's own: changes `size` bytes in a buffer of `capacity`, and answers their new number.
    using Blind = size_t (*)(uint8_t* data, size_t size, size_t capacity);

    fuzzMutator(const fuzzTarget& target, Blind blind);

    std::string mutate(std::string input, unsigned seed);

private:
    size_t below(size_t count) { return random_() % count; }

    std::string anyhow(std::string data);
    std::string inPlace(std::string data);
    std::string markup(std::string text);
    std::string archive(std::string file);
    std::string sfnt(std::string file);
    std::string type1(std::string file);

    const fuzzShape shape_;
    const Blind blind_;
    fuzzXmlMutator xml_;
    std::minstd_rand random_;
};
