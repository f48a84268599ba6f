#include "color/wcs/profile/cmmWcsTag.h"

#include "color/wcs/models/cmmDisplayModel.h"
#include "color/wcs/profile/cmmWcsProfile.h"

namespace {

// The tag's header of 8 bytes and five slots of 8, an offset and a size each: 8 + 5 * 8 = 48. The
// short form has three slots and so ends at 32.
constexpr uint32_t kLongHeaderSize = 48;

void cmmWcsDescTag(const cmmWcsProfile_t& document, cmmProfile& profile) {
    if (document.description) {
        profile.putTag(cmnTag("desc"), cmmTagDescription(*document.description));
    }
}

void cmmWcsAuthorTag(const cmmWcsProfile_t& document, cmmProfile& profile) {
    if (document.author) {
        profile.putTag(cmnTag("cprt"), cmmTagText(*document.author));
    }
}

// A printer's are the ends of its device range, any other device's its brightest and darkest sample.
void cmmWcsWhiteBlackTags(const cmmDeviceModel_t& device, cmmProfile& profile) {
    // These point into the device's samples; null means that no sample has qualified yet.
    const float* white = nullptr;
    const float* black = nullptr;
    for (size_t i = 0; i < device.samples.count(); ++i) {
        const cmmInput_t values = device.samples.inputArray()[i];
        const float* xyz = device.samples.outputArray()[i].data();
        const auto allAre = [&](float level) { return std::ranges::count(values, level) == std::ssize(values); };
        if (device.isPrinter()) {
            // Only a sample with exactly these levels in all channels counts, and the last such
            // sample wins.
            white = allAre(device.subtractive ? 0 : 255) ? xyz : white;
            black = allAre(device.subtractive ? 255 : 0) ? xyz : black;
        } else if (!cmmIsToneEntry(values)) {
            // Compares Y. The test is strict, so the first of equally bright samples stays, and
            // one with no light at all cannot become the white.
            white = xyz[1] > (white ? white[1] : 0) ? xyz : white;
            black = xyz[1] < (black ? black[1] : 255) ? xyz : black;
        }
    }
    constexpr cmmXyz_t kNoLight{};
    // Without a matching sample the white is D50 and the black has no light.
    profile.putTag(cmnTag("wtpt"), cmmTagEncodedXyz(white ? white : kCmmD50.data()));
    profile.putTag(cmnTag("bkpt"), cmmTagEncodedXyz(black ? black : kNoLight.data()));
}

cmmWcsSlot_t slotOf(const cmmWcsProfile_t& document) {
    if (std::holds_alternative<cmmGamutMapModel_t>(document.model)) {
        // The intent comes from the document's baseline: "HueMap" gives Saturation and so the
        // saturation slot.
        return cmmWcsGamutMapSlot(document.header.intent);
    }
    return std::holds_alternative<cmmDeviceModel_t>(document.model) ? kCmmWcsDevice : kCmmWcsAppearance;
}

// Copies only these fields; the others, such as the intent, stay the profile's.
void adoptDeviceHeader(cmmIccHeader_t& header, const cmmIccHeader_t& device) {
    header.version = device.version;
    header.profileClass = device.profileClass;
    header.colorSpace = device.colorSpace;
    header.pcs = device.pcs;
    header.platform = device.platform;
    header.illuminant = device.illuminant;
    header.creator = device.creator;
}

}  // namespace

// Both storing a document and building a link choose the slot here, so a change to the mapping
// would make links miss gamut maps in stored profiles.
cmmWcsSlot_t cmmWcsGamutMapSlot(cmmIntent_t intent) {
    switch (intent) {
        case cmmIntent_t::Relative:
        case cmmIntent_t::Absolute: return kCmmWcsColorimetricGamutMap;
        case cmmIntent_t::Saturation: return kCmmWcsSaturationGamutMap;
        default: return kCmmWcsDefaultGamutMap;
    }
}

cmmWcsDocuments_t cmmWcsTagRead(std::span<const uint8_t> tag) {
    cmmMemStream stream(tag);
    // The size is tested first, so a tag too short for a header is not read.
    cmmRequire(tag.size() >= kCmmTagHeaderSize && stream.read<uint32_t>() == cmnTag("MS10"), cmmStatus_t::NoWcsData);
    stream.seek(kCmmTagHeaderSize);
    cmmWcsDocuments_t documents;
    // The short form shows in a document that starts where the long form's header would go on.
    bool isShort = tag.size() < kLongHeaderSize;
    // The first three slots are read in either form. A first document at offset 32 lies below 48
    // and marks the short form, so the loop stops after the third slot; going on would take the
    // document's text for offsets and sizes.
    for (unsigned slot = 0; slot <= kCmmWcsDefaultGamutMap || (!isShort && slot < kCmmWcsSlotCount); ++slot) {
        // Read in a statement of its own, because the order in which a call's arguments are
        // evaluated is not fixed.
        const auto offset = stream.read<uint32_t>();
        const cmnByteView document = cmnByteView(tag).clipped(offset, stream.read<uint32_t>());
        documents[slot].assign(document.begin(), document.end());
        // An offset of 0 belongs to an absent document and says nothing about the form.
        isShort = isShort || (slot <= kCmmWcsDefaultGamutMap && offset != 0 && offset < kLongHeaderSize);
    }
    return documents;
}

cmmProfile cmmWcsProfileLoad(cmmStream& stream, cmmProfile profile) {
    // The bytes are kept, as the tag stores the document itself and not the parsed model.
    std::vector<uint8_t> bytes = stream.readVector<uint8_t>(stream.remaining());
    cmmMemStream text(bytes);
    const cmmWcsProfile_t document = cmmWcsProfileRead(text);
    const auto* device = std::get_if<cmmDeviceModel_t>(&document.model);

    // Has to be asked before putTag below, which adds the tag.
    const bool isFirst = !profile.findTag(kCmmWcsTag);
    cmmWcsDocuments_t documents = isFirst ? cmmWcsDocuments_t() : cmmWcsTagRead(profile.tagData(kCmmWcsTag));
    documents[slotOf(document)] = std::move(bytes);
    profile.putTag(kCmmWcsTag, cmmTagWcs(documents));

    cmmIccHeader_t header = profile.header();
    if (device) {
        adoptDeviceHeader(header, document.header);
    }
    if (isFirst) {
        cmmWcsDescTag(document, profile);
        cmmWcsAuthorTag(document, profile);
    } else {
        // The range starts right after the device slot, so it relies on the device being first in
        // cmmWcsSlot_t. With a device alone the connection space is XYZ; any further document
        // makes it Jab.
        const bool onlyDevice = std::all_of(documents.begin() + kCmmWcsAppearance, documents.end(), std::ranges::empty);
        header.pcs = onlyDevice ? kCmmXyz : kCmmJab;
    }
    profile.setHeader(header);

    if (device) {
        cmmWcsWhiteBlackTags(*device, profile);
        if (header.profileClass == kCmmDisplayClass) {
            cmmDisplayIccTagsWrite(*device, profile);
        }
    }
    return profile;
}

cmmProfile cmmWcsInIccLoad(cmmStream& stream) {
    // The document's bytes are not stored, so this profile has no kCmmWcsTag.
    const cmmWcsProfile_t document = cmmWcsProfileRead(stream, cmmWcsExtent_t::HeaderOnly);
    cmmProfile profile;
    profile.setHeader(document.header);
    cmmWcsDescTag(document, profile);
    return profile;
}
