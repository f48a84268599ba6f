// What the two file readers share: the value syntaxes, and tables that say which attribute goes into which setting.
#pragma once

#include <optional>
#include <span>

#include "config/cfgSettings.h"
#include "xml/xmlConsumer.h"

// Reads a whole file, or up to the consumer's Stop. Throws under `context` when it is malformed or rejected.
void cfgFileParse(cmnStringView path, xmlConsumer& consumer, bool withText, const char* context);

std::optional<cmnStringView> cfgAttribute(const xmlAttributes& attributes, cmnStringView name);
bool cfgIsEnabled(const xmlAttributes& attributes);
bool cfgIsPageGroup(const xmlAttributes& attributes);

// Syntaxes. Each takes the whole text, and answers none for one that is invalid. Integers may be octal or hexadecimal.
std::optional<uint32_t> cfgUnsigned(cmnStringView text);
std::optional<uint32_t> cfgKilobytes(cmnStringView text);  // answers bytes
std::optional<int32_t> cfgSigned(cmnStringView text);
std::optional<double> cfgNumber(cmnStringView text);  // may be infinite
std::optional<float> cfgReal(cmnStringView text);

// A word whose value is its position in a list.
template <const auto& kWords>
std::optional<size_t> cfgWord(cmnStringView text) {
    const auto* word = std::ranges::find(kWords, text);
    return word == std::end(kWords) ? std::nullopt : std::optional<size_t>(word - kWords);
}

inline constexpr cmnStringView kCfgBlendSpaces[] = {u"sRGB", u"scRGB"};
inline constexpr cmnStringView kCfgInterleaves[] = {u"Before", u"After"};
inline constexpr cmnStringView kCfgRasterizers[] = {u"TOVL", u"GDI"};
inline constexpr cmnStringView kCfgResamplers[] = {u"NearestNeighbor", u"Bilinear", u"Bicubic"};
inline constexpr cmnStringView kCfgResourceMgmts[] = {u"None", u"PageGroup", u"Global"};

// Puts an attribute's text into the settings; false rejects the file.
using cfgStore = bool (*)(cfgSettings_t& settings, cmnStringView text);

template <auto kField, auto kSyntax>
bool cfgValue(cfgSettings_t& settings, cmnStringView text) {
    const auto value = kSyntax(text);
    if (value) {
        settings.*kField = std::remove_reference_t<decltype(settings.*kField)>(*value);
    }
    return value.has_value();
}

// "true" sets the switch; nothing clears it.
template <bool cfgSettings_t::*kField>
bool cfgSwitch(cfgSettings_t& settings, cmnStringView text) {
    settings.*kField |= text == u"true";
    return true;
}

template <auto kField, auto kValue>
bool cfgConstant(cfgSettings_t& settings, cmnStringView) {
    settings.*kField = kValue;
    return true;
}

bool cfgImageTargetsRead(cfgImageTargets_t& targets, cmnStringView list);

template <cfgImageFormat kSource>
bool cfgImageTargets(cfgSettings_t& settings, cmnStringView list) {
    return cfgImageTargetsRead(settings.imageTargets[size_t(kSource)], list);
}

// One attribute of one entry of a group. What a group and an entry are is the reader's affair.
struct cfgKey_t {
    enum Presence { kOptional, kRequired };

    cmnStringView entry;      // empty: every entry of the group
    cmnStringView attribute;  // empty: the entry itself
    cfgStore store;           // null: the value does not matter
    Presence presence = kOptional;
    bool (*when)(const xmlAttributes&) = nullptr;  // otherwise the key is passed over
};

using cfgKeys = std::span<const cfgKey_t>;

// Applies the entry's keys in order; false when one is missing or invalid.
bool cfgKeysApply(cfgKeys keys, cmnStringView entry, const xmlAttributes& attributes, cfgSettings_t& settings);

// The PrintTicket features, which both kinds of file name alike.
cfgKeys cfgFeatureKeys();

// Of the memory schemes of a file, takes each that suits this machine at least as well as those before it.
class cfgSchemeChoice {
public:
    // False when the element is invalid. With kRequired it must have every attribute.
    bool offer(const xmlAttributes& attributes, cfgKey_t::Presence presence, cfgSettings_t& settings);

private:
    uint32_t takenKilobytes_ = 0;
};
