/*
 * Answers which colour space an ICC profile part has and how many channels, and reads the whole
 * profile on request. Both questions go through _query(), which reads the 128-byte header at most
 * once and keeps the outcome in colorSpace_ and channels_; calling setColorSpace() beforehand
 * spares the reading. A channels_ other than 0 means settled, and queried_ means tried. Failures
 * in reading the header are recorded and answered with false, while bytes() answers with nothing.
 */
#include "render/color/xpsProfile.h"

#include <algorithm>

#include "common/cmnByteView.h"
#include "common/cmnErrorLog.h"
#include "render/color/gphColorMgr.h"

namespace {

constexpr char kQuery[] = "xpsProfile::_query";

class xpsProfileCore : public virtual opcPartManagedCore {
public:
    opcPartType_t partType() const override { return opcPartType_t::IccProfile; }
    cmnString nameMake(uint32_t number) const override { return cmnFormatW(u"/Profile_%u.%s", number, u"icc"); }
    bool digest(opcPartManaged&) override { return true; }
};

class xpsProfileCoreLcl final : public xpsProfileCore, public opcPartManagedCoreLocal {
public:
    using opcPartManagedCoreLocal::opcPartManagedCoreLocal;
};

// 0 for a signature that is not known.
uint32_t channelsOf(uint32_t signature) {
    constexpr uint32_t kThreeChannels[] = {cmnTag("RGB "), cmnTag("sRGB"), cmnTag("RGBd"), cmnTag("XYZ "),
                                           cmnTag("Lab "), cmnTag("Luv "), cmnTag("YCbr"), cmnTag("Yxy "),
                                           cmnTag("HSV "), cmnTag("HLS "), cmnTag("CMY "), cmnTag("Lch "),
                                           cmnTag("Lchu"), cmnTag("Jch "), cmnTag("Jab ")};
    // Shifting out the first character compares the other three, and the first may then be any hex
    // digit but 0: 3CLR gives 3, and ACLR, whose digit is found at index 9, gives 10.
    if (signature << 8 == cmnTag("nCLR") << 8) {
        const size_t digit = std::string_view("123456789ABCDEF").find(char(signature >> 24));
        return digit == std::string_view::npos ? 0 : uint32_t(digit + 1);
    }
    switch (signature) {
        case cmnTag("GRAY"): return 1;
        case cmnTag("CMYK"): return 4;
        case cmnTag("MCH6"): return 6;
        default: return std::ranges::count(kThreeChannels, signature) ? 3 : 0;
    }
}

// The header of the published sRGB IEC61966-2.1 profile, which documents embed in great numbers.
bool isPublishedSrgb(cmnByteView header) {
    // Pairs of byte offset and value. The last field ends at byte 84, so the caller must have read
    // the header that far.
    constexpr std::pair<uint32_t, uint32_t> kFields[] = {
        {0, 3144},             // size
        {4, cmnTag("Lino")},   // preferred CMM
        {8, 0x02100000},       // version
        {16, cmnTag("RGB ")},  // colour space
        {24, 1998 << 16 | 2},  // created 1998-02-09 06:49:00
        {28, 9 << 16 | 6},     //
        {32, 49 << 16 | 0},    //
        {48, cmnTag("IEC ")},  // manufacturer
        {52, cmnTag("sRGB")},  // model
        {80, cmnTag("HP  ")},  // creator
    };
    return std::ranges::all_of(kFields, [&](const auto& field) { return header.u32(field.first) == field.second; });
}

}  // namespace

xpsProfile::xpsProfile(cmnStringView name, opcPackage& package)
    : opcPartManagedShell(name, opcPartType_t::IccProfile, package, std::make_unique<xpsProfileCore>()) {}

xpsProfile::xpsProfile(cmnStringView name, cmnStreamRef stream, opcPackage& package)
    : opcPartManagedShell(name, opcPartType_t::IccProfile, package,
                          std::make_unique<xpsProfileCoreLcl>(std::move(stream))) {}

xpsProfile::~xpsProfile() {
    if (owner_) {
        owner_->removeProfile(*this);
    }
}

bool xpsProfile::getColorSpace(uint32_t& signature) {
    const bool known = _query();
    signature = colorSpace_;
    return known;
}

bool xpsProfile::getChannels(uint32_t& channels) {
    const bool known = _query();
    channels = channels_;
    return known;
}

void xpsProfile::setColorSpace(uint32_t signature) {
    const uint32_t channels = channelsOf(signature);
    // An unknown signature is kept as 0 with 3 channels. As channels_ is then not 0, _query()
    // takes the matter as settled and leaves the header alone.
    colorSpace_ = channels ? signature : 0;
    channels_ = channels ? channels : 3;
}

bool xpsProfile::_query() try {
    // The order counts. queried_ is set before the reading starts, so a failure or an exception is
    // not repeated: that call gives false, later ones give true with the fields as they stand, 0
    // if nothing was set.
    return channels_ != 0 || std::exchange(queried_, true) || readHeader();
} catch (const std::exception& exception) {
    cmnErrorLog::RecordCaught(cmnErrorCategory::Package, kQuery, exception);
    return false;
}

bool xpsProfile::readHeader() {
    uint8_t bytes[128];
    size_t got = 0;
    {
        const cmnStreamRef stream = getStream(kOpcRead);
        if (!stream) {
            cmnErrorLog::Record(cmnErrorCategory::Package, cmnErrorCode::Io, kQuery,
                                "Failed to get stream for profile; uri: %ls", name());
            return false;
        }
        if (!stream->readFully(bytes, sizeof bytes, got)) {
            cmnErrorLog::Record(cmnErrorCategory::Package, cmnErrorCode::Io, kQuery,
                                "Unable to read ICC header from profile; uri: %ls, err: %d", name(), stream->error());
            return false;
        }
    }
    const cmnByteView header(bytes, got);
    // A part under 128 bytes, or one whose size field disagrees with getSize(), leaves colour
    // space and channels at 0. That still counts as read, hence the true below.
    if (got == sizeof bytes && header.u32(0) == getSize()) {
        // The published profile has "RGB " in this field like many others, so the match over
        // several fields is what tells it apart. Both signatures give 3 channels.
        setColorSpace(isPublishedSrgb(header) ? cmnTag("sRGB") : header.u32(16));
    }
    return true;
}

std::optional<std::vector<uint8_t>> xpsProfile::bytes() {
    uint64_t size = 0;
    if (!getSize(size) || size > UINT32_MAX) {
        return std::nullopt;
    }
    // The size is the job's claim: memory is taken only for bytes that have come.
    constexpr size_t kStep = 1 << 20;
    const cmnStreamRef stream = getStream(kOpcRead);
    std::vector<uint8_t> data;
    // A profile of 2.5 MiB comes in steps of 1, 1 and 0.5 MiB. A claim of 3 GB with ten bytes
    // behind it costs one step before readExact() fails. A size of 0 skips the loop and gives an
    // empty vector, provided that the stream opened.
    while (stream && data.size() < size) {
        const size_t have = data.size();
        data.resize(std::min<size_t>(size, have + kStep));
        if (!stream->readExact(data.data() + have, data.size() - have)) {
            return std::nullopt;
        }
    }
    return stream ? std::optional(std::move(data)) : std::nullopt;
}
