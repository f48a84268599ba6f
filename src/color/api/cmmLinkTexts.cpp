/*
 * Writes the descriptive tags of a device link from the profiles it was made of. A single profile
 * hands over its sequence and description tags; for several, a new sequence is assembled with one
 * entry per profile, and a description is joined from the first and last names. The list must not
 * be empty, as its front is read at once.
 */
#include "color/api/cmmLinkTexts.h"

#include "color/core/icc/cmmTag.h"

namespace {

constexpr cmmSignature_t kDescription = cmnTag("desc");
constexpr cmmSignature_t kSequence = cmnTag("pseq");
constexpr size_t kDescriptionTextOffset = 12;

// The size test comes first, and also covers the text length that descriptionOf reads in front of
// the text.
bool isDescription(cmnByteView tag) { return tag.size() >= kDescriptionTextOffset && tag.u32(0) == kDescription; }

std::string descriptionOf(const cmmProfile& profile) {
    const cmmTag_t bytes = profile.tagData(kDescription);
    const cmnByteView tag(bytes);
    if (!isDescription(tag)) {
        return {};
    }
    const std::string_view text = tag.clipped(kDescriptionTextOffset, tag.u32(kCmmTagHeaderSize)).text();
    // The text ends at its first NUL; without one, find gives npos and substr keeps it whole.
    return std::string(text.substr(0, text.find('\0')));
}

// Inside a sequence, descriptions stand without their type header.
void writeDescriptionBody(cmmStream& stream, cmmTag_t tag) {
    // A tag that is too short or of another type is replaced by an empty description, so that a
    // sequence entry keeps both its maker and its model part and the next entry starts where a
    // reader expects it.
    if (!isDescription(tag)) {
        tag = cmmTagDescription("");
    }
    stream.writeBytes(std::span(tag).subspan(kCmmTagHeaderSize));
}

cmmTag_t sequenceTag(cmmProfileList_t profiles) {
    cmmBufferStream stream;
    // The type signature, a reserved zero and the number of entries that follow.
    stream.write<uint32_t>(kSequence, 0, profiles.size());
    for (const cmmProfile* profile : profiles) {
        const cmmIccHeader_t& header = profile->header();
        const cmmTag_t bytes = profile->tagData(cmnTag("tech"));
        const cmnByteView technology(bytes);
        // A profile without a usable "tech" tag is entered with technology 0.
        stream.write<uint32_t>(header.manufacturer, header.model, header.attributes[0], header.attributes[1],
                               technology.has(kCmmTagHeaderSize, 4) ? technology.u32(kCmmTagHeaderSize) : 0);
        writeDescriptionBody(stream, profile->tagData(cmnTag("dmnd")));
        writeDescriptionBody(stream, profile->tagData(cmnTag("dmdd")));
    }
    return stream.take();
}

}  // namespace

void cmmLinkTextsBuild(cmmProfile& link, cmmProfileList_t profiles) {
    const cmmProfile& first = *profiles.front();
    if (profiles.size() == 1) {
        link.putTag(kSequence, first.tagData(kSequence));
        link.putTag(kDescription, first.tagData(kDescription));
    } else {
        link.putTag(kSequence, sequenceTag(profiles));
        link.putTag(kDescription, cmmTagDescription(descriptionOf(first) + " - " + descriptionOf(*profiles.back())));
    }
    link.putTag(cmnTag("cprt"), cmmTagText("No copyright claimed"));
}
