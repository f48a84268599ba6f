/*
 * Alters fuzz inputs with regard to their format, so that changes land inside a zip member, a font
 * table or an encrypted program and not just in the wrapping. mutate seeds the generator and picks
 * a route by the target's shape. The routes take the input apart, change one piece and put it
 * back, mostly through anyhow, which may change a length, or inPlace, which keeps it. Input that
 * cannot be taken apart goes to inPlace as a whole.
 */
#include "fuzzMutator.h"

#include <algorithm>
#include <fstream>

#include "common/cmnByteView.h"
#include "font/engine/postscript/type1/tvlPsCipher.h"
#include "support/basic/testFolders.h"
#include "support/package/testZip.h"

namespace {

constexpr auto npos = std::string::npos;

struct Member {
    std::string name, data;
};

// Those at the start of an archive that are stored, with their sizes in their headers.
std::vector<Member> membersOf(std::string_view file) {
    constexpr size_t kHeaderBytes = 30;
    std::vector<Member> members;
    // The central directory behind the members has another signature, which ends the loop.
    while (file.size() >= kHeaderBytes && file.starts_with("PK\3\4")) {
        const cmnByteView header(fuzzInput(reinterpret_cast<const uint8_t*>(file.data()), kHeaderBytes));
        const size_t size = header.u32le(18), nameSize = header.u16le(26);
        const size_t start = kHeaderBytes + nameSize + header.u16le(28);
        // Bytes 6 to 9 are the flags and the method. Both are 0 for a stored member whose sizes
        // are in the header and not behind its data. The first member of another kind ends the
        // list, and those after it are not seen.
        if (header.u32le(6) != 0 || start + size > file.size()) {
            break;
        }
        members.push_back({std::string(file.substr(kHeaderBytes, nameSize)), std::string(file.substr(start, size))});
        file.remove_prefix(start + size);
    }
    return members;
}

// The markup that the target's seeds are or hold.
std::vector<std::string> modelsOf(const fuzzTarget& target) {
    std::vector<std::string> models;
    for (const fuzzBytes& seed : target.seeds()) {
        if (target.shape == fuzzShape::Markup) {
            models.push_back(testText(seed));
        }
        for (const Member& member : membersOf(fuzzText(seed))) {
            // Leaves out pictures, fonts and other binary members.
            if (member.data.starts_with('<')) {
                models.push_back(member.data);
            }
        }
    }
    return models;
}

// The entries of the target's dictionary that can stand as a value.
std::vector<std::string> wordsOf(const fuzzTarget& target) {
    std::vector<std::string> words;
    // A dictionary that does not exist gives no words, since the first getline fails.
    std::ifstream dictionary(testSourcePath("fuzz/dictionaries/" + std::string(target.name) + ".dict"));
    for (std::string line; std::getline(dictionary, line);) {
        // Named entries, comments and blank lines do not start with a quote. Entries with escapes
        // would need decoding, and angle brackets would break a value. The quotes at both ends are
        // cut off.
        if (line.starts_with('"') && line.find_first_of("\\<>") == npos) {
            words.push_back(line.substr(1, line.size() - 2));
        }
    }
    return words;
}

// Decrypts part of a text, lets `change` have it, and encrypts it again.
template <class Change>
void changeUnderCipher(std::string& text, size_t start, size_t length, uint16_t key, Change change) {
    // start must not lie beyond the text, or substr throws. A length that is too large stops at
    // the end, here and in replace.
    std::string part = text.substr(start, length);
    tvlPsCipher reader(key), writer(key);
    for (char& byte : part) {
        byte = char(reader.decrypt(uint8_t(byte)));
    }
    part = change(std::move(part));
    for (char& byte : part) {
        // Encrypting and decrypting XOR with the same key byte, so a copy of the writer can
        // produce the cipher byte. The copy is dropped because it has moved on by the plain byte,
        // while the key must follow the cipher byte; decrypting that with the writer itself does
        // so.
        byte = char(tvlPsCipher(writer).decrypt(uint8_t(byte)));
        writer.decrypt(uint8_t(byte));
    }
    text.replace(start, length, part);
}

}  // namespace

fuzzMutator::fuzzMutator(const fuzzTarget& target, Blind blind)
    : shape_(target.shape), blind_(blind), xml_(modelsOf(target), wordsOf(target)) {}

std::string fuzzMutator::mutate(std::string input, unsigned seed) {
    // Ties the choices made here to the seed and not to earlier calls.
    random_.seed(seed);
    // Markup takes this route once in 12 times, other shapes once in 4. Empty input must take it,
    // as inPlace has nothing to change there.
    if (input.empty() || below(shape_ == fuzzShape::Markup ? 12 : 4) == 0) {
        return anyhow(std::move(input));
    }
    // Another length is another device, and other settings.
    if (below(12) == 0) {
        return input.append(1 + below(4), ' ');
    }
    switch (shape_) {
        case fuzzShape::Markup: return markup(std::move(input));
        case fuzzShape::Archive: return archive(std::move(input));
        case fuzzShape::Sfnt: return sfnt(std::move(input));
        case fuzzShape::Type1: return type1(std::move(input));
        case fuzzShape::Records: break;
    }
    return inPlace(std::move(input));
}

std::string fuzzMutator::anyhow(std::string data) {
    constexpr size_t kRoom = 256;
    const size_t size = data.size();
    // The blind mutator works in the buffer and may grow the data by up to 256 bytes. It answers
    // the new size, to which the second resize cuts the buffer.
    data.resize(size + kRoom);
    data.resize(blind_(reinterpret_cast<uint8_t*>(data.data()), size, data.size()));
    return data;
}

// Everything outside a small window stays where it is. Headers and directories lie at the ends.
std::string fuzzMutator::inPlace(std::string data) {
    constexpr size_t kWindow = 48, kEnd = 300;
    if (!data.empty()) {
        const size_t near = below(std::min(data.size(), kEnd));
        // Two of the four starts lie within 300 bytes of an end, the other two anywhere. In 10,000
        // bytes, a near of 100 gives 100 and 9,899.
        const size_t starts[] = {near, data.size() - 1 - near, below(data.size()), below(data.size())};
        const size_t start = starts[below(std::size(starts))];
        const size_t length = std::min(1 + below(kWindow), data.size() - start);
        // The capacity equals the length, so nothing can grow, and the answered size is ignored.
        // Offsets stored elsewhere in the data therefore still fit.
        blind_(reinterpret_cast<uint8_t*>(&data[start]), length, length);
    }
    return data;
}

std::string fuzzMutator::markup(std::string text) {
    // The callback lets the XML mutator have a single value changed blindly while the markup
    // around it stays whole.
    return xml_.mutate(std::move(text), unsigned(random_()), [&](std::string value) { return anyhow(value); });
}

std::string fuzzMutator::archive(std::string file) {
    std::vector<Member> members = membersOf(file);
    // In one case of four the archive's own bytes are hit, headers included. Otherwise it is
    // written anew from its members, which drops any that membersOf did not reach.
    if (members.empty() || below(4) == 0) {
        return inPlace(std::move(file));
    }
    // Both are drawn independently and can be the same member; a swap or a copy of data then
    // changes nothing.
    const auto member = members.begin() + ptrdiff_t(below(members.size()));
    const auto place = members.begin() + ptrdiff_t(below(members.size()));
    switch (below(12)) {
        case 0: members.erase(member); break;
        case 1: members.insert(place, Member(*member)); break;
        case 2: std::iter_swap(member, place); break;
        case 3: member->name = anyhow(member->name); break;
        case 4: member->data = place->data; break;
        case 5: {
            const size_t cut = below(member->data.size() + 1);
            // Splits a part into two pieces, as the package format allows: 10 bytes cut at 4
            // become [0].piece with 4 and [1].last.piece with 6. The rest is taken before the
            // member is overwritten, and inserted last because insert invalidates both iterators.
            // It may land ahead of the first piece.
            const Member rest{member->name + "/[1].last.piece", member->data.substr(cut)};
            *member = {member->name + "/[0].piece", member->data.substr(0, cut)};
            members.insert(place, rest);
            break;
        }
        case 6: member->data = anyhow(member->data); break;
        // Five cases of the twelve, whatever the member holds.
        default: member->data = markup(member->data); break;
    }
    // In any other form the archive cannot be taken apart again.
    const testZipForm form = below(8) ? testZipForm{.deflate = false} : testZipForm{!below(2), !below(2), !below(2)};
    testZip zip;
    for (const auto& [name, data] : members) {
        zip.add(name, data, form);
    }
    return testText(zip.bytes());
}

// Each table is as likely as another, however small; outlines and programs are likelier.
std::string fuzzMutator::sfnt(std::string file) {
    constexpr size_t kHeaderBytes = 12, kEntryBytes = 16;
    const char* const kPrograms[] = {"glyf", "glyf", "CFF ", "CFF ", "prep", "fpgm"};
    // The low byte of the table count, which is big-endian at bytes 4 and 5. The cast keeps counts
    // above 127 from turning negative.
    const size_t count = file.size() > kHeaderBytes ? uint8_t(file[5]) : 0;
    const std::string_view directory = std::string_view(file).substr(0, kHeaderBytes + count * kEntryBytes);
    const size_t entry = count == 0 ? npos
                         : below(2) ? directory.find(kPrograms[below(std::size(kPrograms))])
                                    : kHeaderBytes + below(count) * kEntryBytes;
    // The first test also catches npos, for a table that is absent or a count of 0. It has to come
    // first, because npos + 16 would wrap around to 15 and pass the second.
    if (entry >= directory.size() || entry + kEntryBytes > directory.size()) {
        return inPlace(std::move(file));
    }
    const fuzzBytes fields = testBytes(directory.substr(entry, kEntryBytes));
    // An entry holds its table's offset at byte 8 and its length at 12. The offset is limited to
    // the file, or substr would throw; an excessive length just stops at the end. As inPlace keeps
    // the size, the other tables stay where the directory says.
    const size_t start = std::min<size_t>(cmnByteView(fields).u32(8), file.size()), size = cmnByteView(fields).u32(12);
    return file.replace(start, size, inPlace(file.substr(start, size)));
}

std::string fuzzMutator::type1(std::string file) {
    constexpr std::string_view kCipherFollows = "eexec\r\n", kCodeFollows = " RD ";
    constexpr size_t kSegmentHeaderBytes = 6;
    size_t start = file.find(kCipherFollows);
    if (start == npos || below(5) == 0) {
        return inPlace(std::move(file));
    }
    start += kCipherFollows.size();
    // A binary font file puts a segment header of 6 bytes, beginning with 0x80, before the
    // encrypted part. It is not encrypted and must be skipped. At the end of the file, file[start]
    // reads as a null character, which is allowed.
    start = std::min(start + (file[start] == '\x80' ? kSegmentHeaderBytes : 0), file.size());
    changeUnderCipher(file, start, npos, tvlPsCipher::kEexecKey, [&](std::string text) {
        // Two times in three, looks for a glyph program from a random place on. If there is none
        // behind it, the decrypted text is changed as a whole.
        const size_t code = below(3) ? text.find(kCodeFollows, below(text.size() + 1)) : npos;
        if (code == npos) {
            return below(2) ? anyhow(std::move(text)) : markup(std::move(text));
        }
        // The program's length is the number before RD: in "/A 57 RD " the search back from the
        // space after 57 finds the one before it, and 57 is read. Text that is no number gives 0,
        // which changes nothing.
        const size_t length = std::strtoul(&text[text.rfind(' ', code - 1) + 1], nullptr, 10);
        // Glyph programs are encrypted a second time, inside the outer layer. inPlace keeps their
        // length, so the number before RD stays right.
        changeUnderCipher(text, code + kCodeFollows.size(), length, tvlPsCipher::kCharStringKey,
                          [&](std::string program) { return inPlace(std::move(program)); });
        return text;
    });
    return file;
}
