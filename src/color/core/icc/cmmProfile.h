#pragma once

#include <vector>

#include "color/core/cmmSignature.h"
#include "color/core/io/cmmMd5.h"

inline constexpr cmmSignature_t kCmmIccMagic = cmnTag("acsp");
inline constexpr cmmSignature_t kCmmWcsMagic = cmnTag("wcsp");
inline constexpr cmmSignature_t kCmmPlatform = cmnTag("MSFT");
inline constexpr uint32_t kCmmVersion2 = 0x02000000;
inline constexpr uint32_t kCmmVersion4 = 0x04000000;

inline constexpr cmmSignature_t kCmmInputClass = cmnTag("scnr");
inline constexpr cmmSignature_t kCmmDisplayClass = cmnTag("mntr");
inline constexpr cmmSignature_t kCmmOutputClass = cmnTag("prtr");
inline constexpr cmmSignature_t kCmmLinkClass = cmnTag("link");
inline constexpr cmmSignature_t kCmmSpaceClass = cmnTag("spac");
inline constexpr cmmSignature_t kCmmAbstractClass = cmnTag("abst");

// The 128-byte header of an ICC profile, in host byte order.
struct cmmIccHeader_t {
    uint32_t size = 0;
    cmmSignature_t cmmType = 0;
    uint32_t version = 0;
    cmmSignature_t profileClass = 0;
    cmmSignature_t colorSpace = 0;
    cmmSignature_t pcs = 0;  // of a device link: its output space
    std::array<uint16_t, 6> date{};
    cmmSignature_t magic = kCmmIccMagic;
    cmmSignature_t platform = 0;
    uint32_t flags = 0;
    cmmSignature_t manufacturer = 0;
    uint32_t model = 0;
    std::array<uint32_t, 2> attributes{};
    cmmIntent_t intent = cmmIntent_t::Perceptual;
    std::array<int32_t, 3> illuminant{};  // s15Fixed16
    cmmSignature_t creator = 0;
    cmmDigest_t id{};
    std::array<uint8_t, 28> reserved{};

    bool operator==(const cmmIccHeader_t&) const = default;
};
static_assert(sizeof(cmmIccHeader_t) == 128);

// Throws NotAProfile unless the magic is "acsp" or "wcsp".
cmmIccHeader_t cmmIccHeaderRead(cmmStream& stream);

struct cmmTagEntry_t {
    cmmSignature_t signature = 0;
    uint32_t size = 0;
    uint32_t offset = 0;  // from the start of the profile

    bool operator==(const cmmTagEntry_t&) const = default;
};

// An ICC profile: header, tag table, and the tags' bytes as they are stored. The header's size is always the
// size that write() produces.
class cmmProfile {
public:
    cmmProfile() { _updateSize(); }

    // Both throw NotAProfile for data that is not ICC and ReadPastEnd for a profile that is cut short or whose
    // table does not fit its size. readInfo keeps only the "desc" tag.
    static cmmProfile read(cmmStream& stream);
    static cmmProfile readInfo(cmmStream& stream);
    void write(cmmStream& stream) const;

    const cmmIccHeader_t& header() const { return header_; }
    // Leaves the size alone.
    void setHeader(const cmmIccHeader_t& header);
    // Stores the digest that ICC.1 defines as the profile's identifier.
    void updateId();

    std::span<const cmmTagEntry_t> tags() const { return tags_; }
    // Null when the tag is absent or empty.
    const cmmTagEntry_t* findTag(cmmSignature_t signature) const;
    // Empty when the tag is absent; zeros stand for what lies outside the profile's data. Throws ReadPastEnd for a
    // tag that claims to be larger than the whole profile.
    std::vector<uint8_t> tagData(cmmSignature_t signature) const;

    // Adds or replaces a tag; without bytes, removes it.
    void putTag(cmmSignature_t signature, std::span<const uint8_t> bytes);
    void setTagData(size_t index, std::span<const uint8_t> bytes);
    // Points a tag, old or new, at bytes that are already there. The offset counts as before the table grows.
    void setTagEntry(cmmTagEntry_t entry);

private:
    void _readTable(cmmStream& stream);
    uint32_t _dataOffset() const;
    void _moveTags(uint32_t from, int64_t distance);
    void _releaseData(size_t index);
    void _updateSize();

    cmmIccHeader_t header_;
    std::vector<cmmTagEntry_t> tags_;
    std::vector<uint8_t> data_;  // everything behind the table
};

// The profile, without tags, that stands for one of the module's own encodings. Throws BadArgument for a space
// that fails cmmSpaceTest.
cmmProfile cmmSpaceProfileCreate(cmmSignature_t space);
