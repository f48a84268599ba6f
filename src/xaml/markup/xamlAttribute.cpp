/*
 * Fills a record from the attributes of an XML element, led by a table whose rows name each
 * attribute, its namespace, its use and its parse function. xamlMatchAttributes() looks up the row
 * for each attribute and lets its function write into the record, then checks that no required row
 * was left out. The value parsers further down report bad input through the parse state.
 * Exceptions that leave a parse function are logged and end the matching with false, and the
 * fields written until then stay as they are.
 */
#include "xaml/markup/xamlAttribute.h"

#include "xaml/markup/xamlStParse.h"
#include "xml/xmlAttributes.h"

namespace {

constexpr size_t kMaxPrimaryLanguageTag = 8;

xmlNamespaceId_t namespaceOf(xamlAttribute_t::Space space) {
    using enum xamlAttribute_t::Space;
    return space == Xml ? xmlNamespaceId_t::Xml : space == Key ? xmlNamespaceId_t::ResourceKey : xmlNamespaceId_t::None;
}

// Gives back false so that a caller can log and leave in one statement. `format` must take the
// part name, the line and `name`, in this order.
bool refuse(const xamlStParse& state, const char* format, cmnStringView name) {
    cmnErrorLog::Record(cmnErrorCategory::Markup, cmnErrorCode::Invalid, "xamlAttributes_t::parse", format,
                        state.partName(), state.line(), name);
    return false;
}

// Whether `read` takes all of the value but the white space around it.
template <class Read, class... Out>
bool readWhole(cmnStringView value, Read read, Out&... out) {
    // `read` takes what it understands off the front of `text`, so "1.5x" leaves "x" and fails,
    // while " 1.5 " passes. `out` may have been written even when the result is false.
    cmnStringView text = xamlTrim(value);
    return read(text, out...) && text.empty();
}

xamlSlot resolve(xamlStParse& state, cmnStringView value, xamlKind kind) {
    constexpr const char* kFunction = "xamlAttribute_t::ParseRscRef";
    // The kind goes into the lookup, so a Brush reference and a Visual reference with the same key
    // are separate requests.
    const cmnStringView key = state.referenceKey(kFunction, xamlTrim(value));
    xamlSlot found = state.lookup(key, kind);
    if (!found) {
        state.fail(kFunction, "Failed to resolved resource; nm: %ls", key);
    }
    return found;
}

}  // namespace

bool xamlMatchAttributes(std::span<const xamlAttribute_t> table, xamlStParse& state, const xmlAttributes& attributes,
                         void* record) {
    // The bit is the row's index, so a table can have at most 32 rows. `row` must be an element of
    // `table` itself, not a copy, or the pointer difference means nothing.
    const auto bitOf = [&](const xamlAttribute_t& row) { return uint32_t(1) << (&row - table.data()); };
    uint32_t seen = 0;
    for (const xmlAttribute_t& attribute : attributes) {
        // The local name alone is not enough: a row in the Key space does not match an attribute
        // of the same name without a namespace.
        const auto row = std::find_if(table.begin(), table.end(), [&](const xamlAttribute_t& candidate) {
            return candidate.name == attribute.local && namespaceOf(candidate.space) == attribute.nsId();
        });
        if (row == table.end()) {
            return refuse(state, "%ls[%u]: Unexpected attribute; nm: %ls", attribute.local);
        }
        // Comes before the bookkeeping, so the value of an ignored attribute is not parsed, and a
        // repeated one is not refused.
        if (row->use == xamlAttribute_t::Use::Ignored) {
            continue;
        }
        if (seen & bitOf(*row)) {
            return refuse(state, "%ls[%u]: Duplicate attribute; nm: %ls", attribute.local);
        }
        seen |= bitOf(*row);
        try {
            // `record` is untyped here; it must be of the type for which the rows were made.
            row->parse(state, attribute.value, record);
        } catch (const cmnException& exception) {
            // This exception brings its own message, which is logged as it is; others get a
            // general one with the attribute's name.
            cmnErrorLog::RecordCaught(cmnErrorCategory::Markup, "xamlAttributes_t::parse", exception);
            return false;
        } catch (const std::exception&) {
            return refuse(state, "%ls[%u]: Attribute parse failed; nm: %ls", attribute.local);
        }
    }
    // Absence is known only once all attributes have been seen. The third row, for instance, is
    // looked up as bit 4 in `seen`.
    for (const xamlAttribute_t& row : table) {
        if (row.use == xamlAttribute_t::Use::Required && !(seen & bitOf(row))) {
            return refuse(state, "%ls[%u]: Required attribute missing; atr: %ls", row.name);
        }
    }
    return true;
}

void xamlThrowBadAttributes(const xamlStParse& state, const char* function) {
    throw cmnException(function, "%ls[%u]: Failed to parse element attributes", state.partName(), state.line());
}

// The match is exact: "True" and " true" are refused, as the value is not trimmed here, unlike the
// numbers that go through readWhole().
void xamlAttribute_t::ParseBoolean(xamlStParse& state, cmnStringView value, bool& out) {
    out = value == u"true";
    if (!out && value != u"false") {
        state.fail("xamlAttribute_t::ParseBoolean", "Invalid boolean value; val: %ls", value);
    }
}

void xamlAttribute_t::ParseDouble(xamlStParse& state, cmnStringView value, float& out) {
    if (!readWhole(value, _ParseFloat, out)) {
        state.fail("xamlAttribute_t::ParseDouble", "Invalid numeric format; val: %ls", value);
    }
}

void xamlAttribute_t::ParseGEOne(xamlStParse& state, cmnStringView value, float& out) {
    ParseDouble(state, value, out);
    if (out < 1) {
        state.fail("xamlAttribute_t::ParseGEOne", "Double attribute value less than 1.0; val: %ls", value);
    }
}

void xamlAttribute_t::ParseGEZero(xamlStParse& state, cmnStringView value, float& out) {
    ParseDouble(state, value, out);
    if (out < 0) {
        state.fail("xamlAttribute_t::ParseGEZero", "Double attribute value less than 0.0; val: %ls", value);
    }
}

// Both ends are allowed, and a value outside is reported, not clamped: 1 passes, 1.5 does not.
void xamlAttribute_t::ParseZeroOne(xamlStParse& state, cmnStringView value, float& out) {
    ParseDouble(state, value, out);
    if (out < 0 || out > 1) {
        state.fail("xamlAttribute_t::ParseZeroOne", "Value less than 0.0 or greater than 1.0; val: %ls", value);
    }
}

void xamlAttribute_t::ParseInteger(xamlStParse& state, cmnStringView value, int32_t& out) {
    if (!readWhole(value, _ParseInt, out)) {
        state.fail("xamlAttribute_t::ParseInteger", "Invalid integer numeric format; val: %ls", value);
    }
}

// Only the part before the first hyphen is checked: for "en-US" that is "en", and what follows may
// be anything. Without a hyphen, find() gives npos and substr() takes the whole value. An empty
// value passes. Nothing is stored.
void xamlAttribute_t::ParseLang(xamlStParse& state, cmnStringView value) {
    const cmnStringView primary = value.substr(0, value.find(u'-'));
    if (primary.size() > kMaxPrimaryLanguageTag || !std::ranges::all_of(primary, cmnIsLetter)) {
        state.fail("xamlAttribute_t::ParseLang", "Invalid language code; lang: %ls", value);
    }
}

void xamlAttribute_t::ParsePoint(xamlStParse& state, cmnStringView value, cmnPoint_t& out) {
    if (!readWhole(value, _ParsePair, out)) {
        state.fail("xamlAttribute_t::ParsePoint", "Invalid point format; val: %ls", value);
    }
}

void xamlAttribute_t::ParsePointGEZero(xamlStParse& state, cmnStringView value, cmnPoint_t& out) {
    ParsePoint(state, value, out);
    if (out.x < 0 || out.y < 0) {
        state.fail("xamlAttribute_t::ParsePointGEZero", "Point values out of range; val: %ls", value);
    }
}

void xamlAttribute_t::ParseBox(xamlStParse& state, cmnStringView value, cmnRectF_t& out) {
    constexpr const char* kFunction = "xamlAttribute_t::ParseBox";
    // Kept apart from the result of _ParseBox, so that a well-formed box with a negative size gets
    // a message of its own.
    bool negative = false;
    if (!readWhole(value, _ParseBox, out, negative)) {
        state.fail(kFunction, "Invalid rectangle format; val: %ls", value);
    }
    if (negative) {
        state.fail(kFunction, "box width or height negative; val: %ls", value);
    }
}

void xamlAttribute_t::ParseRscRef(xamlStParse& state, cmnStringView value, xamlRef<xamlBrush>& out) {
    out = xamlRef<xamlBrush>(resolve(state, value, xamlKind::Brush));
}

void xamlAttribute_t::ParseRscRefVisual(xamlStParse& state, cmnStringView value, xamlRef<xamlVisual>& out) {
    out = xamlRef<xamlVisual>(resolve(state, value, xamlKind::Visual));
}
