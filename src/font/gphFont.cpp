/*
 * Keeps a font part's bytes in a purgeable block and hands out its faces. requiredSize sizes the
 * block, counting the faces the first time, and onLock fills it; a FaceRef pins it and has faceAt
 * build the face it wants. For drawing through GDI, getLogfontName also renames the faces inside
 * the block and registers it. onUnlock undoes all of this except the face count, which the next
 * load uses again.
 */
#include "font/gphFont.h"

#include <cstring>
#include <unordered_map>

#include "common/cmnErrorLog.h"
#include "common/cmnOwnership.h"
#include "common/cmnWorkMeter.h"
#include "font/gphFontRename.h"
#include "font/gphFontRip.h"
#include "package/opc/opcPackage.h"
#include "platform/palSystem.h"

namespace {

constexpr uint32_t kPriority = 128;
constexpr uint32_t kCollectionHeaderSize = 12;
// The largest real collections have a few hundred.
constexpr uint32_t kMaxFaces = 4096;

// Rounds up to a multiple of four, 1001 to 1004, so that a name table added behind the file starts
// on a word.
constexpr uint64_t roundedToWords(uint64_t size) { return (size + 3) & ~uint64_t(3); }

[[noreturn]] void throwUnreadable(const gphFont& font) {
    throw cmnException("gphFont::loadNotify", "Could not load font; uri: %ls", font.name());
}

// The 16 bytes of the GUID and two zeros make 24 characters, 28 with the prefix. The length must
// not vary, since gphFontRename lays out its strings for names of kGphFamilyNameLength.
cmnString uniqueFamilyName() {
    const std::optional<palGuid_t> guid = palGuidCreate();
    if (!guid) {
        throw cmnException("gphFont::_makeCopy", "Could not create a GUID");
    }
    // Whole groups of three bytes, so that there is no padding.
    std::array<uint8_t, 18> bytes{};
    std::memcpy(bytes.data(), &*guid, sizeof *guid);
    return u"VnFt" + palBase64Encode(bytes, "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+_");
}

}  // namespace

// The earlier pin state is noted first, so that a nested reference leaves the unpinning to the
// outer one. If faceAt throws, the destructor does not run, and the scope exit undoes the pin
// instead.
gphFont::FaceRef::FaceRef(gphFont& font, uint32_t index) : font_(font), wasPinned_(font.isPinned()) {
    font.pin();
    cmnScopeExit failed([this] { unrefFace(); });
    face_ = &font.faceAt(index);
    failed.dismiss();
}

void gphFont::FaceRef::unrefFace() {
    if (!wasPinned_) {
        font_.unpin();
    }
}

gphFont::gphFont(gphFontRip& rip, cmnStringView name, opcPartType_t type, opcPackage& package)
    : gphMemBlk(rip, 0, kPriority), xpsFont(name, type, package), rip_(rip) {}

gphFont::gphFont(gphFontRip& rip, cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package)
    : gphMemBlk(rip, 0, kPriority), xpsFont(name, std::move(stream), type, package), rip_(rip) {}

// Purged here, while the faces and the registration that onUnlock works on still exist.
gphFont::~gphFont() { purge(); }

void gphFont::enumFaces() {
    const uint64_t partSize = getSize();
    std::array<uint8_t, kCollectionHeaderSize> bytes{};
    // A part under 12 bytes is not read here: the header stays zero and it counts as a single
    // face.
    if (partSize > kMaxSize || (partSize >= bytes.size() && !readData(bytes.size(), bytes.data()))) {
        throwUnreadable(*this);
    }
    const cmnByteView header(bytes);
    uint32_t count = 1;
    if (cmnSfntIsCollection(header)) {
        count = cmnSfntFaceCount(header);
        // Testing the limit first keeps 4 * count from overflowing. Three faces need 12 + 12 = 24
        // bytes.
        if (count > kMaxFaces || kCollectionHeaderSize + 4 * count > partSize) {
            cmnErrorLog::Throw(cmnErrorCategory::Font, cmnErrorCode::Invalid, "gphFont::enumFaces",
                               "%ls: [M2.39]: Invalid font collection; numFonts: %u", name(), count);
        }
    }
    package().keep(uint64_t(count) * sizeof(gphFontFace));
    faces_.resize(count);
}

uint64_t gphFont::requiredSize() {
    if (faces_.empty()) {
        enumFaces();
    }
    // With room for names, a 1001-byte file of two faces takes 1004 bytes and two name tables.
    return rip_.wantsPlainFont() ? getSize() : roundedToWords(getSize()) + faces_.size() * kGphNameTableSize;
}

void gphFont::onLock() {
    const auto length = uint32_t(getSize());
    cmnSpend(cmnPrice::Byte, length);
    if (!readData(length, data())) {
        throwUnreadable(*this);
    }
    // Clears the padding and the room for name tables. writeNameTable need not fill a table to its
    // end, yet the checksum covers all of it.
    std::memset(data() + length, 0, size() - length);
}

void gphFont::onUnlock() {
    for (std::unique_ptr<gphFontFace>& face : faces_) {
        face.reset();
    }
    if (registration_ == palFontResource::None) {
        return;
    }
    // Whatever the answer, the next load makes another copy under other names.
    if (!rip_.gdi()->removeFontMemResource(std::exchange(registration_, palFontResource::None))) {
        rip_.recordGdiFailure("gphFont::unloadNotify", "RemoveFontMemResourceEx");
    }
}

const gphFontFace& gphFont::faceAt(uint32_t index) {
    if (index >= faces_.size()) {
        cmnErrorLog::Throw(cmnErrorCategory::Content, cmnErrorCode::Failure, "gphFont::refFace",
                           "[M2.38]: face reference %ls#%d invalid; %d faces", name(), index, faces_.size());
    }
    if (!faces_[index]) {
        faces_[index] = std::make_unique<gphFontFace>(*this, index);
    }
    return *faces_[index];
}

const cmnString& gphFont::getLogfontName(uint32_t index) {
    const FaceRef pinned = refFace(index);
    // After a refusal registration_ is still None, so the next call renames and registers again.
    if (registration_ == palFontResource::None) {
        _makeCopy();
        registration_ = rip_.gdi()->addFontMemResource(file().bytes());
        if (registration_ == palFontResource::None) {
            rip_.recordGdiFailure("gphFont::getLogfontName", "AddFontMemResourceEx");
        }
    }
    return familyNames_[index];
}

void gphFont::_makeCopy() {
    const std::span<uint8_t> block(data(), size());
    const auto fileSize = size_t(getSize());
    std::unordered_map<uint32_t, uint32_t> faceByDirectory;
    familyNames_.clear();
    try {
        for (uint32_t face = 0; face < faces_.size(); ++face) {
            // Faces may share a directory, whose name record can point to only one table. The
            // later ones therefore take the first one's name, and their own table room stays
            // unused.
            const uint32_t directory = cmnSfntFaceOffset(file(), face).value_or(UINT32_MAX);
            const auto [first, isNew] = faceByDirectory.emplace(directory, face);
            familyNames_.push_back(isNew ? uniqueFamilyName() : familyNames_[first->second]);
            if (isNew) {
                gphFontRename(block, fileSize, directory, uint32_t(roundedToWords(fileSize)) + face * kGphNameTableSize,
                              familyNames_.back());
            }
        }
    } catch (const cmnRangeError&) {
        cmnErrorLog::Throw(cmnErrorCategory::Font, cmnErrorCode::Invalid, "gphFont::_makeCopy",
                           "%ls: [M2.39]: Invalid font; table offset beyond the end of the file", name());
    }
}
