#include "font/xpsFont.h"

#include "common/cmnErrorLog.h"
#include "common/stream/cmnStreamMem.h"
#include "config/cfgBase.h"
#include "font/sfnt/cmnOtf.h"
#include "font/xpsFontObfuscation.h"
#include "package/opc/opcPackage.h"
#include "platform/palSystem.h"

namespace {

constexpr const char* kDigest = "xpsFontCore::digest";
constexpr const char* kWrite = "xpsFontCoreObf::write";

template <class... Args>
bool streamFailure(const char* function, const char* format, const Args&... args) {
    cmnErrorLog::Record(cmnErrorCategory::Stream, cmnErrorCode::Io, function, format, args...);
    return false;
}

template <class... Args>
bool fontFailure(const char* function, const char* format, const Args&... args) {
    cmnErrorLog::Record(cmnErrorCategory::Font, cmnErrorCode::Failure, function, format, args...);
    return false;
}

xpsFontKey keyOf(cmnStringView partName, const char* function) {
    const std::optional<xpsFontKey> key = xpsFontKey::FromName(partName);
    if (!key) {
        cmnErrorLog::Throw(cmnErrorCategory::Package, cmnErrorCode::Invalid, function,
                           "%ls: Invalid part name for obfuscated font", partName);
    }
    return *key;
}

class xpsFontCore : public virtual opcPartManagedCore {
public:
    const cmnString* deviceFont() const { return deviceFont_; }

    opcPartType_t partType() const override { return opcPartType_t::Font; }
    cmnString nameMake(uint32_t number) const override { return cmnFormatW(u"/Font_%u.ttf", number); }

    bool digest(opcPartManaged& part) override try {
        const cfgBase& settings = part.package().settings();
        if (settings.backendKind() != cfgBackendKind::Xps ||
            (settings.deviceFontCount() == 0 && settings.deviceFontDescCount() == 0)) {
            return true;
        }
        const cmnStreamRef stream = getStream(part, kOpcReadRandom);
        if (!stream) {
            return streamFailure(kDigest, "Could not open font in archive; pName: %ls", part.name());
        }
        if (!stream->seekTo(0)) {
            return streamFailure(kDigest, "Could not seek to beginning of font stream; uri: %ls", part.name());
        }
        const cmnStreamMem file(*stream);
        if (!match(cmnOtf(part.name(), file), settings)) {
            return fontFailure(kDigest, "%ls: Could not describe font", part.name());
        }
        part.setFlag(opcPartFlags::DeviceFontMatched, deviceFont_ != nullptr);
        return true;
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Font, kDigest, exception);
        return false;
    }

private:
    // By its name if it has just one, else by its description. False when that is needed and the font has none.
    bool match(const cmnOtf& font, const cfgBase& settings) {
        const std::vector<cmnString> names =
            font.getName(uint16_t(settings.deviceFontNameId()), kSfntWindows, kSfntUcs2, kSfntEnglish);
        deviceFont_ = names.size() == 1 ? settings.deviceFontName(names.front()) : nullptr;
        if (deviceFont_ || names.empty()) {
            return true;
        }
        const std::optional<cmnOtfDescription_t> description = font.getDescription();
        if (!description) {
            return false;
        }
        const cfgDevFont* found = settings.deviceFontFind({.faceName = description->faceName,
                                                           .characterSet = description->charset,
                                                           .bold = description->bold,
                                                           .italic = description->italic,
                                                           .ignore = cfgDevFontIgnore::SymbolSet});
        deviceFont_ = found ? &found->deviceId : nullptr;
        return true;
    }

    const cmnString* deviceFont_ = nullptr;
};

class xpsFontCoreLcl final : public xpsFontCore, public opcPartManagedCoreLocal {
public:
    using opcPartManagedCoreLocal::opcPartManagedCoreLocal;
};

class xpsFontCoreObf final : public xpsFontCore {
public:
    explicit xpsFontCoreObf(cmnStringView partName) : key_(keyOf(partName, "xpsFontCoreObf::xpsFontCoreObf")) {}

    opcPartType_t partType() const override { return opcPartType_t::ObfuscatedFont; }

    cmnString nameMake(uint32_t) const override {
        const std::optional<palGuid_t> guid = palGuidCreate();
        if (!guid) {
            throw cmnException("xpsFontCoreObf::nameMake", "Could not create a GUID");
        }
        const auto& tail = guid->data4;
        return cmnFormatW(u"/%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X.odttf", guid->data1, guid->data2,
                          guid->data3, tail[0], tail[1], tail[2], tail[3], tail[4], tail[5], tail[6], tail[7]);
    }

    cmnStreamRef getStream(opcPartManaged& part, cmnStreamAccessFlags access) override {
        constexpr const char* kFunction = "xpsFontCoreObf::getStream";
        try {
            if (cmnStreamRef stored = opcPartManagedCore::getStream(part, access)) {
                return std::make_shared<xpsFontObfStream>(std::move(stored), access, key_);
            }
            streamFailure(kFunction, "Failed to get stream for part: uri: %ls", part.keyName());
        } catch (const std::exception& exception) {
            cmnErrorLog::RecordCaught(cmnErrorCategory::Font, kFunction, exception);
        }
        return nullptr;
    }

    bool write(opcPartManaged& part, opcPackage& target) override try {
        const xpsFontKey newKey = keyOf(part.name(), kWrite);
        const cmnStreamRef source = opcPartManagedCore::getStream(part, kOpcRead);
        if (!source) {
            return streamFailure(kWrite, "Failed to open source part in archive; uri: %ls", part.keyName());
        }
        const cmnStreamRef copy = target.archive().partCreate(part.name(), false, part.hasFlag(opcPartFlags::Compress));
        if (!copy) {
            return fontFailure(kWrite, "Failed to create destination part in archive; uri: %ls", part.name());
        }
        std::array<uint8_t, xpsFontKey::kCoveredBytes> head;
        if (!source->readExact(head.data(), head.size())) {
            return streamFailure(kWrite, "Failed to read initial 32bytes of data from font; uri: %ls, err: %d",
                                 part.keyName(), source->error());
        }
        key_.apply(head);
        newKey.apply(head);
        if (!copy->writeAll(head.data(), head.size())) {
            return streamFailure(kWrite, "Failed to write initial 32bytes of data to font; uri: %ls, err: %d",
                                 part.name(), copy->error());
        }
        return (copy->copyFrom(*source) && copy->close()) ||
               streamFailure(kWrite, "Failed to copy remainder of stream to destination; uri: %ls, err: %d",
                             part.name(), copy->error());
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Font, kWrite, exception);
        return false;
    }

private:
    xpsFontKey key_;  // of the name under which the part is stored
};

[[noreturn]] void refuseType(opcPartType_t type) {
    cmnErrorLog::Throw(cmnErrorCategory::Font, cmnErrorCode::Failure, "xpsFont::xpsFont", "Unhandled type; type: %d",
                       type);
}

}  // namespace

xpsFont::xpsFont(cmnStringView name, opcPartType_t type, opcPackage& package)
    : opcPartManagedShell(name, type, package) {
    switch (type) {
        case opcPartType_t::Font: coreSet(std::make_unique<xpsFontCore>()); break;
        case opcPartType_t::ObfuscatedFont: coreSet(std::make_unique<xpsFontCoreObf>(name)); break;
        default: refuseType(type);
    }
    setFlag(opcPartFlags::Compress, package.settings().archiveCompressFonts());
}

xpsFont::xpsFont(cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package)
    : opcPartManagedShell(name, type, package, std::make_unique<xpsFontCoreLcl>(std::move(stream))) {
    if (type != opcPartType_t::Font) {
        refuseType(type);
    }
    setFlag(opcPartFlags::Compress, package.settings().archiveCompressFonts());
}

const cmnString* xpsFont::deviceFont() const { return dynamic_cast<const xpsFontCore&>(*core()).deviceFont(); }

std::optional<std::vector<uint8_t>> xpsFont::readAll() {
    uint64_t size = 0;
    if (!getSize(size) || size > kMaxSize) {
        return std::nullopt;
    }
    std::vector<uint8_t> file(size);
    return readData(uint32_t(size), file.data()) ? std::optional(std::move(file)) : std::nullopt;
}
