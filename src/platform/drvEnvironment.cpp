/*
 * Answers look-ups by fetching the raw bytes of a value and then converting them to a text or a
 * number. The user's registry key is tried first and the printer data second, except where a
 * caller asks for the printer data alone. Internally the bytes are passed as pointers into the
 * printer or token, and null means that the value is absent; the public functions hand out copies.
 * File look-up builds on the same helpers but treats the two sources differently.
 */
#include "platform/drvEnvironment.h"

#include <cstring>

#include "platform/palText.h"

namespace {

using Bytes = std::vector<uint8_t>;
constexpr std::u16string_view kSeparators = u"\\/";

// Joins byte pairs, low byte first, up to a zero pair or the end; an odd last byte is dropped. 41
// 00 42 00 00 00 gives "AB". A value that exists but is empty gives an empty text, not nullopt.
std::optional<std::u16string> asText(const Bytes* bytes) {
    if (!bytes) {
        return std::nullopt;
    }
    std::u16string text;
    for (size_t i = 0; i + 1 < bytes->size() && ((*bytes)[i] || (*bytes)[i + 1]); i += 2) {
        text += char16_t((*bytes)[i] | (*bytes)[i + 1] << 8);
    }
    return text;
}

const Bytes* printerValue(const palPrinter* printer, std::u16string_view name) {
    return printer ? printer->data.find(name) : nullptr;
}

// The name of the key comes from the printer data alone. The first key that matches in any case
// decides, even when it lacks the value.
const Bytes* userValue(const palPrinter* printer, const palToken* token, std::u16string_view name) {
    const std::u16string key = drvPrinterStringGet(printer, u"EPD").value_or(u"");
    if (key.empty() || !token) {
        return nullptr;
    }
    for (const auto& [keyName, values] : token->registry) {
        if (palEqualsNoCase(keyName, key)) {
            return values.find(name);
        }
    }
    return nullptr;
}

const Bytes* setting(const palPrinter* printer, const palToken* token, std::u16string_view name) {
    const Bytes* bytes = userValue(printer, token, name);
    return bytes ? bytes : printerValue(printer, name);
}

bool isPath(std::u16string_view text) { return text.find_first_of(kSeparators) != text.npos; }

// Without a separator find_last_of gives npos, and npos + 1 wraps to 0, so the whole text is the
// name.
std::u16string_view fileNameOf(std::u16string_view path) { return path.substr(path.find_last_of(kSeparators) + 1); }

template <class Match>
std::optional<std::u16string> dependentFile(const palPrinter& printer, Match match) {
    const auto found = std::ranges::find_if(printer.dependentFiles, match);
    return found == printer.dependentFiles.end() ? std::nullopt : std::optional(*found);
}

}  // namespace

std::optional<Bytes> drvDataGet(const palPrinter* printer, const palToken* token, std::u16string_view name) {
    const Bytes* bytes = setting(printer, token, name);
    return bytes ? std::optional(*bytes) : std::nullopt;
}

std::optional<std::u16string> drvStringGet(const palPrinter* printer, const palToken* token, std::u16string_view name) {
    return asText(setting(printer, token, name));
}

std::optional<uint32_t> drvU32Get(const palPrinter* printer, const palToken* token, std::u16string_view name) {
    const Bytes* bytes = setting(printer, token, name);
    uint32_t value = 0;
    // Longer values are refused rather than cut off.
    if (!bytes || bytes->empty() || bytes->size() > sizeof value) {
        return std::nullopt;
    }
    // Shorter values fill the first bytes and the rest stay zero. On a little-endian machine 10 27
    // gives 0x2710, which is 10000.
    std::memcpy(&value, bytes->data(), bytes->size());
    return value;
}

std::optional<std::u16string> drvPrinterStringGet(const palPrinter* printer, std::u16string_view name) {
    return asText(printerValue(printer, name));
}

std::optional<std::u16string> drvFileLocate(const palPrinter* printer, const palToken* token, std::u16string_view name,
                                            std::u16string_view suffix) {
    if (!printer) {
        return std::nullopt;
    }
    std::optional<std::u16string> value = asText(userValue(printer, token, name));
    // A plain file name from the user stands, but a path is replaced by the printer's own value,
    // which may be a path.
    if (!value || isPath(*value)) {
        value = drvPrinterStringGet(printer, name);
    }
    if (value && isPath(*value)) {
        return value;
    }
    if (value) {
        // A plain name counts only if a dependent file bears it; otherwise the search by suffix
        // follows.
        const auto isNamed = [&](const std::u16string& path) { return palEqualsNoCase(fileNameOf(path), *value); };
        if (auto path = dependentFile(*printer, isNamed)) {
            return path;
        }
    }
    // An empty suffix finds nothing, since the search then answers with an empty range, just as
    // for a miss.
    return dependentFile(*printer, [&](const std::u16string& path) {
        return !std::ranges::search(path, suffix, palSameLetter{}).empty();
    });
}

std::optional<std::u16string> drvDataFileGet(const palPrinter* printer) {
    return printer ? std::optional(printer->dataFile) : std::nullopt;
}
