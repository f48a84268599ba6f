// Attribute values that are one of a few words. A table of them serves both reading and writing.
#pragma once

#include <span>

#include "xaml/markup/xamlStParse.h"

template <class Value>
struct xamlKeyword_t {
    cmnStringView text;
    Value value;
};

// Fails with "Unrecognized <what>; val: <text>" for any word that is not exactly in the table.
template <class Value, size_t Count>
Value xamlParseKeyword(const xamlKeyword_t<Value> (&table)[Count], const xamlStParse& state, cmnStringView text,
                       const char* function, const char* what) {
    for (const xamlKeyword_t<Value>& keyword : table) {
        if (keyword.text == text) {
            return keyword.value;
        }
    }
    state.fail(function, "Unrecognized %s; val: %ls", what, text);
}

// The value must be in the table.
template <class Value, size_t Count>
cmnString xamlKeywordText(const xamlKeyword_t<Value> (&table)[Count], Value value) {
    return cmnString(std::ranges::find(table, value, &xamlKeyword_t<Value>::value)->text);
}
