#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "xaml/xamlNode.h"

class xmlAttributes;

// One row of an element's attribute table (see xamlAttributes_t), and the value parsers of general use.
struct xamlAttribute_t {
    enum class Space : uint8_t { None, Xml, Key };
    enum class Use : uint8_t { Optional, Required, Ignored };

    cmnStringView name;
    Space space;
    Use use;
    void (*parse)(xamlStParse& state, cmnStringView value, void* record);

    // Value parsers. Each fails through xamlStParse::fail.
    static void ParseBoolean(xamlStParse& state, cmnStringView value, bool& out);
    static void ParseDouble(xamlStParse& state, cmnStringView value, float& out);
    static void ParseGEOne(xamlStParse& state, cmnStringView value, float& out);
    static void ParseGEZero(xamlStParse& state, cmnStringView value, float& out);
    static void ParseZeroOne(xamlStParse& state, cmnStringView value, float& out);
    static void ParseInteger(xamlStParse& state, cmnStringView value, int32_t& out);
    static void ParseLang(xamlStParse& state, cmnStringView value);
    static void ParsePoint(xamlStParse& state, cmnStringView value, cmnPoint_t& out);
    static void ParsePointGEZero(xamlStParse& state, cmnStringView value, cmnPoint_t& out);
    // "x,y,width,height", stored as corners.
    static void ParseBox(xamlStParse& state, cmnStringView value, cmnRectF_t& out);
    // A reference to a brush, or to a Canvas, Path or Glyphs.
    static void ParseRscRef(xamlStParse& state, cmnStringView value, xamlRef<xamlBrush>& out);
    static void ParseRscRefVisual(xamlStParse& state, cmnStringView value, xamlRef<xamlVisual>& out);
    // The text lives as long as the element's attributes.
    static void ParseString(xamlStParse&, cmnStringView value, std::optional<cmnStringView>& out) { out = value; }

    // Readers that take a value off the front of `text`, without leading white space, and answer false when there is
    // none. A float is always finite: what lies beyond the range becomes the largest of its sign.
    static bool _ParseFloat(cmnStringView& text, float& out);
    static bool _ParseInt(cmnStringView& text, int32_t& out);
    // Numbers with a comma, and any white space, between them.
    static bool _ParsePair(cmnStringView& text, cmnPoint_t& out);
    static bool _ParseList(cmnStringView& text, std::span<float> out);
    // A float without an exponent, and with an integer part that fits in 32 bits.
    static bool _ParsePlainFloat(cmnStringView& text, float& out);
    // Into corners; `negative` tells of a negative width or height.
    static bool _ParseBox(cmnStringView& text, cmnRectF_t& out, bool& negative);
};

constexpr bool xamlIsSpace(char16_t unit) { return unit == u' ' || (unit >= 9 && unit <= 13); }

constexpr void xamlSkipSpace(cmnStringView& text) {
    while (!text.empty() && xamlIsSpace(text.front())) {
        text.remove_prefix(1);
    }
}

constexpr cmnStringView xamlTrim(cmnStringView text) {
    xamlSkipSpace(text);
    while (!text.empty() && xamlIsSpace(text.back())) {
        text.remove_suffix(1);
    }
    return text;
}

// Takes `unit` off the front of `text` if it is there.
constexpr bool xamlSkip(cmnStringView& text, char16_t unit) {
    const bool found = text.starts_with(unit);
    text.remove_prefix(found);
    return found;
}

bool xamlMatchAttributes(std::span<const xamlAttribute_t> table, xamlStParse& state, const xmlAttributes& attributes,
                         void* record);
[[noreturn]] void xamlThrowBadAttributes(const xamlStParse& state, const char* function);

// Builds and applies the attribute table of an element whose values go into a Record:
//
//     using A = xamlAttributes_t<Record>;
//     constexpr xamlAttribute_t kTable[] = {A::Required<&Record::color, xamlColor_t::ParseColor>(u"Color"), A::Key()};
//
// A parser takes (state, value, the field). With nullptr for the field it takes (state, value, the whole record), or
// only (state, value). A table has at most 32 rows; of several missing attributes the first row's is reported.
template <class Record>
struct xamlAttributes_t {
    using Space = xamlAttribute_t::Space;
    using Use = xamlAttribute_t::Use;

    template <auto Field, auto Parser>
    static constexpr xamlAttribute_t Optional(cmnStringView name) {
        return {name, Space::None, Use::Optional, Store<Field, Parser>};
    }
    template <auto Field, auto Parser>
    static constexpr xamlAttribute_t Required(cmnStringView name) {
        return {name, Space::None, Use::Required, Store<Field, Parser>};
    }
    static constexpr xamlAttribute_t Ignored(cmnStringView name) { return {name, Space::None, Use::Ignored, nullptr}; }
    // x:Key, into Record::key.
    static constexpr xamlAttribute_t Key() {
        return {u"Key", Space::Key, Use::Optional, Store<&Record::key, xamlAttribute_t::ParseString>};
    }
    // xml:lang, checked and not kept.
    static constexpr xamlAttribute_t Lang() {
        return {u"lang", Space::Xml, Use::Optional, Store<nullptr, xamlAttribute_t::ParseLang>};
    }

    // False, with the reason recorded, for an unknown, repeated, missing or bad attribute.
    static bool parse(std::span<const xamlAttribute_t> table, xamlStParse& state, const xmlAttributes& attributes,
                      Record& record) {
        return xamlMatchAttributes(table, state, attributes, &record);
    }
    // The same into a fresh record; throws "Failed to parse element attributes" in the name of `function`.
    static Record read(std::span<const xamlAttribute_t> table, xamlStParse& state, const xmlAttributes& attributes,
                       const char* function) {
        Record record{};
        if (!parse(table, state, attributes, record)) {
            xamlThrowBadAttributes(state, function);
        }
        return record;
    }

    template <auto Field, auto Parser>
    static void Store(xamlStParse& state, cmnStringView value, [[maybe_unused]] void* record) {
        if constexpr (std::is_member_pointer_v<decltype(Field)>) {
            Parser(state, value, static_cast<Record*>(record)->*Field);
        } else if constexpr (std::is_invocable_v<decltype(Parser), xamlStParse&, cmnStringView>) {
            Parser(state, value);
        } else {
            Parser(state, value, *static_cast<Record*>(record));
        }
    }
};
