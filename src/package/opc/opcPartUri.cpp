// How references between parts become part names.
#include <optional>

#include "common/cmnFormat.h"
#include "package/opc/opcPart.h"

namespace {

bool isSegmentCharacter(char16_t c) {
    return cmnIsLetterOrDigit(c) || cmnStringView(u"!$&'()*+,-.:;=@_~").find(c) != cmnStringView::npos;
}

// The byte that a text starting with "%" and two hexadecimal digits stands for.
std::optional<unsigned> escapedByte(cmnStringView text) {
    if (text.size() < 3 || text[0] != u'%' || cmnHexDigit(text[1]) < 0 || cmnHexDigit(text[2]) < 0) {
        return std::nullopt;
    }
    return unsigned(cmnHexDigit(text[1]) * 16 + cmnHexDigit(text[2]));
}

// Follows the escaped bytes of a reference, which must be UTF-8 and must not disguise a separator or a capital.
bool acceptEscaped(unsigned byte, int& continuations) {
    if (continuations > 0) {
        --continuations;
        return (byte & 0xC0) == 0x80;
    }
    continuations = (byte & 0xE0) == 0xC0 ? 1 : (byte & 0xF0) == 0xE0 ? 2 : (byte & 0xF8) == 0xF0 ? 3 : 0;
    return byte != '/' && byte != '\\' && !(byte >= 'A' && byte <= 'Z');
}

// Escapes stay as they are written; names are compared with them.
bool normalize(cmnStringView reference, cmnString& path) {
    int continuations = 0;
    for (size_t at = 0; at < reference.size(); ++at) {
        const char16_t c = reference[at];
        if (const std::optional<unsigned> byte = escapedByte(reference.substr(at))) {
            if (!acceptEscaped(*byte, continuations)) {
                return false;
            }
            path += reference.substr(at, 3);
            at += 2;
        } else if (continuations > 0) {
            return false;
        } else if (c == u'/' || c == u'\\') {
            path += u'/';
        } else if (c == u'%' || c == u'[' || c == u']') {
            path += cmnFormatW(u"%%%02X", unsigned(c));
        } else if (isSegmentCharacter(c)) {
            path += c;
        } else {
            return false;
        }
    }
    return !path.empty();
}

bool leaveFolder(cmnString& folder) {
    const size_t parent = folder.size() < 2 ? folder.npos : folder.rfind(u'/', folder.size() - 2);
    if (parent == folder.npos) {
        return false;
    }
    folder.resize(parent + 1);
    return true;
}

cmnStringView folderOf(cmnStringView name) { return name.substr(0, name.rfind(u'/') + 1); }

}  // namespace

cmnString opcPart::relsNameMake() const {
    const cmnStringView folder = folderOf(name_);
    return cmnString(folder).append(u"_rels/").append(name_, folder.size()).append(u".rels");
}

bool opcPart::resolvePartUri(cmnStringView reference, cmnString& out) const {
    // A long folder name would be copied into every name that is resolved from it.
    constexpr size_t kMaxLength = 2048;
    cmnString path;
    if (std::max(reference.size(), folderOf(name_).size()) > kMaxLength || !normalize(reference, path)) {
        out.clear();
        return false;
    }
    out = path.starts_with(u'/') ? u"/" : folderOf(name_);
    for (cmnStringView rest = path; !rest.empty();) {
        const size_t slash = rest.find(u'/');
        const bool last = slash == rest.npos;
        cmnStringView segment = rest.substr(0, slash);
        rest.remove_prefix(last ? rest.size() : slash + 1);

        if (segment == u"..") {
            if (!leaveFolder(out)) {
                return false;
            }
        } else if (last) {
            out += segment == u"." ? u"" : segment;
        } else if (segment = segment.substr(0, segment.find_last_not_of(u'.') + 1); !segment.empty()) {
            out.append(segment).push_back(u'/');
        }
    }
    return true;
}
