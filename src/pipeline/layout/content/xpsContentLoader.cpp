/*
 * Turns the overlays and watermarks that a ticket names into content that can be applied to pages.
 * A watermark's image or font becomes a part in the job's cache, while an overlay becomes a
 * package of its own. All loading runs through quietly(), which turns a cmnException into null but
 * lets a lack of memory escape. Null therefore means that loading failed, and NoContent that there
 * is rightly nothing to draw.
 */
#include "pipeline/layout/content/xpsContentLoader.h"

#include "common/cmnErrorLog.h"
#include "common/cmnErrorWatch.h"
#include "common/cmnOwnership.h"
#include "common/stream/cmnFileStream.h"
#include "common/stream/cmnStreamMem.h"
#include "config/cfgBase.h"
#include "font/xpsFont.h"
#include "image/codec/xpsImage.h"
#include "pipeline/layout/content/xpsOverlay.h"
#include "pipeline/layout/content/xpsWatermark.h"

namespace {

constexpr uint16_t kBoldWeight = 700;

// Null when loading throws anything but a lack of memory: that must not pass for a missing file.
template <class Load>
auto quietly(Load load) -> decltype(load()) {
    cmnErrorLog silence(nullptr, 0);
    silence.activate();
    // The count also shows shortages that the loading code caught itself and reported as a null or
    // another error.
    const uint64_t shortages = cmnOutOfMemoryCount();
    decltype(load()) loaded;
    try {
        loaded = load();
    } catch (const cmnException&) {
        loaded = nullptr;
    }
    // A result is thrown away if memory ran short on the way, since it may have been built without
    // something.
    return cmnOutOfMemoryCount() == shortages ? loaded : throw std::bad_alloc();
}

cmnStreamRef userFileOpen(cmnStringView path, const opcPackage& package) {
    return std::make_shared<cmnFileStream>(path, cmnStreamAccess::Read, cmnFileDisposition::OpenExisting, 0,
                                           package.settings().securityToken());
}

// The one part that serves every ticket which names this file.
template <class Open>
opcPartManaged* partOfFile(cmnStringView prefix, cmnStringView path, opcPartType_t type, opcPackage& package,
                           Open open) {
    // Part names ignore case, and paths need not.
    const cmnString name = cmnFormatW(u"%ls%X:%ls", prefix, std::hash<cmnStringView>()(path), path);
    // Looked up before `open` is called, so a file already in the cache is not opened again. The
    // hash in the name keeps two paths apart that differ only in case.
    if (opcPartManaged* known = package.cache().find(name)) {
        return known;
    }
    cmnStreamRef data = open();
    // If opening gives null, nothing enters the cache and the next ticket tries again.
    return data ? package.cache().createFromStream(name, std::move(data), type, package) : nullptr;
}

// The face of the wanted style, else the family's plainest; null when the family is not installed.
const palFontFace_t* chooseFont(palFontCatalog& catalog, const ptPageWatermarkText& watermark) {
    const std::vector<const palFontFace_t*> faces = catalog.faces(watermark.face());
    // A face counts as bold from 700 up, so one of weight 600 matches a request for regular text.
    // If bold italic is wanted and only an upright 400 is there, the first face is taken, and the
    // glyph runs ask for the style to be simulated.
    const auto exact = std::ranges::find_if(faces, [&](const palFontFace_t* face) {
        return face->italic == watermark.isItalic() && (face->weight >= kBoldWeight) == watermark.isBold();
    });
    return exact != faces.end() ? *exact : faces.empty() ? nullptr : faces.front();
}

opcPartManaged* makeFontPart(const palFontFace_t& face, opcPackage& package) {
    return partOfFile(u"@wmtfile:", face.path, opcPartType_t::Font, package, [&]() -> cmnStreamRef {
        // The font is unwrapped into memory, where its watermark can share the bytes. An empty
        // result makes no part.
        std::vector<uint8_t> font = palFontUnwrap(palFontEmbed(face));
        return font.empty() ? nullptr : std::make_shared<cmnStreamMem>(std::move(font));
    });
}

// Succeeds without touching the page, for a watermark that is valid but has nothing to show.
class NoContent final : public ptWatermarkContent {
    bool apply(const ptPageWatermark&, xpsPage&, const ptTicket*) const override { return true; }
};

}  // namespace

std::shared_ptr<const ptOverlayContent> xpsContentLoader::prepareOverlay(cmnStringView file, cmnStringView embedded,
                                                                         opcPackage& package) {
    // The tickets of an overlay could include it again.
    if (std::exchange(insideOverlay_, true)) {
        return nullptr;
    }
    // Set up only after the test above, so a nested call that was turned away does not clear the
    // flag of the outer one.
    const cmnScopeExit leave([&] { insideOverlay_ = false; });
    return quietly([&]() -> std::shared_ptr<const ptOverlayContent> {
        if (!embedded.empty()) {
            // Embedded overlays are not remembered: each call builds a package anew.
            return std::make_shared<xpsOverlay>(std::make_shared<cmnStreamMem>(palBase64Decode(embedded)), package,
                                                true);
        }
        // The map does not keep an overlay alive. Two tickets share one as long as somebody holds
        // it; after that, or after a failed load, the lock gives null and the file is read again.
        std::weak_ptr<const ptOverlayContent>& known = overlayFiles_[cmnString(file)];
        std::shared_ptr<const ptOverlayContent> overlay = known.lock();
        if (!overlay) {
            known = overlay = std::make_shared<xpsOverlay>(userFileOpen(file, package), package, false);
        }
        return overlay;
    });
}

std::shared_ptr<const ptWatermarkContent> xpsContentLoader::prepare(const ptPageWatermarkImage& watermark,
                                                                    opcPackage& package) {
    return quietly([&] {
        constexpr opcPartType_t kType = opcPartType_t::UnknownImage;
        const cmnString& file = watermark.file();
        // The file is used only when the ticket embeds no data. The prefixes differ, so an
        // embedded image and a file of the same name remain two parts.
        auto* image = opcPartAs<xpsImage>(
            watermark.embedded().empty()
                ? partOfFile(u"@wmifile:", file, kType, package, [&] { return userFileOpen(file, package); })
                : package.cache().createFromData(u"@wmi:" + file, watermark.embedded(), kType, package));
        return image ? xpsWatermarkPrepare(*image) : nullptr;
    });
}

std::shared_ptr<const ptWatermarkContent> xpsContentLoader::prepare(const ptPageWatermarkText& watermark,
                                                                    opcPackage& package) {
    return quietly([&]() -> std::shared_ptr<const ptWatermarkContent> {
        // No text is not an error, so this must not return null.
        if (watermark.text().empty()) {
            return std::make_shared<NoContent>();
        }
        if (!watermark.embedded().empty()) {
            auto* font = opcPartAs<xpsFont>(package.cache().createFromData(
                cmnString(u"@wmt:").append(watermark.face()), watermark.embedded(), opcPartType_t::Font, package));
            // An embedded font that cannot be used is a failure, hence null.
            return font ? xpsWatermarkPrepare(watermark, *font) : nullptr;
        }
        const palFontFace_t* face = chooseFont(installedFonts_, watermark);
        auto* font = face ? opcPartAs<xpsFont>(makeFontPart(*face, package)) : nullptr;
        // Unlike with an embedded font, a family that is not installed leaves the watermark out
        // without a failure.
        return font ? xpsWatermarkPrepare(watermark, *font) : std::make_shared<NoContent>();
    });
}
