/*
 * Joins copies of a text; a count of 0 gives an empty string.
 */
#pragma once

#include <string>
#include <string_view>

inline std::string testRepeated(std::string_view text, size_t count) {
    std::string all;
    all.reserve(text.size() * count);
    while (count-- > 0) {
        all += text;
    }
    return all;
}
