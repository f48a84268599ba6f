/*
 * Turns page markup into an RGB picture in memory, with an archive of plain strings behind the
 * package and a device that copies bands instead of printing them. Markup is parsed against a
 * single page part into a tree. optimize() prepares the device for the side before the passes run,
 * because they take the printable area from it, and drawing then delivers band after band into
 * `out`. The picture, media and band list are shared by successive drawings and start afresh with
 * each one, while the package, its cache and the colour manager last as long as the testPage.
 */
#include "support/page/testPage.h"

#include <fstream>

#include "common/cmnWorkMeter.h"
#include "common/stream/cmnStreamMem.h"
#include "package/opc/opcPartFactory.h"
#include "render/gphBand.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/passes/xamlPagePasses.h"
#include "xaml/xamlFactory.h"
#include "xml/xmlReader.h"
#include "xml/xmlWriter.h"

namespace {

// Copies the bytes, so the stream outlives the string it came from. parse() relies on this, as it
// passes a temporary that is gone before the reader starts.
cmnStreamRef streamOf(std::string_view bytes) {
    return std::make_shared<cmnStreamMem>(std::vector<uint8_t>(bytes.begin(), bytes.end()));
}

// Members that can be added at any time, and only read.
class MemoryArchive final : public opcArchive {
public:
    // Adding a name again replaces its bytes. Streams opened earlier keep their own copy.
    void add(cmnStringView name, std::string_view bytes) { members_[bare(name)] = bytes; }

    uint64_t knownSize() const override { return 0; }
    bool checkIntegrity() override { return true; }
    bool close() override { return true; }
    bool commentSet(cmnStringView, uint32_t) override { return false; }
    bool memberExists(Names names) override { return memberLocate(names).has_value(); }
    // The names are alternatives in order of preference: the first one that exists wins, and its
    // position in `names` is part of the answer.
    std::optional<Location> memberLocate(Names names) override {
        for (size_t index = 0; index < names.size(); ++index) {
            if (const auto found = members_.find(bare(names[index])); found != members_.end()) {
                return Location{index, found->second.size(), found->second.size()};
            }
        }
        return std::nullopt;
    }
    // `index` is assigned inside the subscript, so it changes only when a member is found.
    cmnStreamRef memberOpen(Names names, cmnStreamAccessFlags, size_t& index, uint32_t) override {
        const std::optional<Location> location = memberLocate(names);
        return location ? streamOf(members_[bare(names[index = location->index])]) : nullptr;
    }
    cmnStreamRef memberCreate(cmnStringView, bool) override { return nullptr; }
    bool memberDiscard(Names names, size_t& index) override {
        const std::optional<Location> location = memberLocate(names);
        return location && members_.erase(bare(names[index = location->index]));
    }
    std::optional<bool> memberCopy(opcArchive&, cmnStringView, cmnStringView, bool) override { return std::nullopt; }

private:
    // The test for the slash serves as the offset, 0 or 1: "/a/b" becomes "a/b", and "a/b" stays.
    // Every lookup goes through here, so both spellings reach the same member.
    static cmnString bare(cmnStringView name) { return cmnString(name.substr(name.starts_with(u'/'))); }

    std::unordered_map<cmnString, std::string> members_;
};

// The formats differ only in their id and share the BGR setup, which lets bandDeliver() read three
// bytes a pixel whatever format a band has.
gphFormat_t deviceFormat(gphFormatId id, gphSampling_t sampling) {
    gphFormat_t format = gphFormat_t::init(kGphFormatBgr, sampling);
    format.id = id;
    return format;
}

}  // namespace

size_t testPicture::count(uint32_t color) const { return size_t(std::count(pixels.begin(), pixels.end(), color)); }

// Pixels are paired by index, so the pictures should have equal widths. A shorter `other` makes
// at() throw.
size_t testPicture::differences(const testPicture& other, int tolerance) const {
    size_t different = 0;
    for (size_t i = 0; i < pixels.size(); ++i) {
        different += testColorDistance(pixels[i], other.pixels.at(i)) > tolerance;
    }
    return different;
}

// Binary mode keeps pixel bytes that equal a newline from being translated on some platforms. Each
// pixel goes out as red, green, blue, and the cast to char drops the higher bits.
void testPicture::savePpm(const std::string& path) const {
    std::ofstream file(path, std::ios::binary);
    file << "P6\n" << width << ' ' << height << "\n255\n";
    for (const uint32_t pixel : pixels) {
        file.put(char(pixel >> 16)).put(char(pixel >> 8)).put(char(pixel));
    }
}

// For 0xFF8000 and 0xF08010 the channels differ by 15, 0 and 16, so the answer is 16. The casts to
// int keep the subtraction from wrapping around.
int testColorDistance(uint32_t a, uint32_t b) {
    int distance = 0;
    for (const int shift : {0, 8, 16}) {
        distance = std::max(distance, std::abs(int(a >> shift & 0xFF) - int(b >> shift & 0xFF)));
    }
    return distance;
}

std::ostream& operator<<(std::ostream& stream, const testPicture& picture) {
    constexpr int kSketch = 64;
    for (int y = 0; y < std::min(picture.height, kSketch); ++y) {
        stream << '\n';
        for (int x = 0; x < std::min(picture.width, kSketch); ++x) {
            const uint32_t pixel = picture.at(x, y);
            // Gathers the top bit of red, green and blue into an index from 0 to 7. 0xFFFF00 gives
            // 4 + 2 = 6, a 'y'; a light grey such as 0xC0C0C0 gives 7, a '+', since only pure
            // white is drawn as a dot.
            const uint32_t primaries = (pixel >> 21 & 4) | (pixel >> 14 & 2) | (pixel >> 7 & 1);
            stream << (pixel == testPicture::kWhite ? '.' : "#bgcrmy+"[primaries]);
        }
    }
    return stream;
}

std::ostream& operator<<(std::ostream& stream, const cmnRect_t& rect) {
    return stream << cmnFormat("{%d, %d, %d, %d}", rect.left, rect.top, rect.right, rect.bottom);
}

void testPageOut::startSide(const xamlFixedPage& page, const testPageOptions& options) {
    const gphSampling_t sampling{options.dpi, options.dpi};
    media_.resolution = sampling;
    // Page units are 1/96 inch: a width of 64 at 300 dpi gives 64 * 300 / 96 = 200 pixels.
    media_.sheetWidth = cmnRound(page.width() * float(options.dpi) / 96);
    media_.sheetHeight = cmnRound(page.height() * float(options.dpi) / 96);
    media_.printable = {0, 0, media_.sheetWidth, media_.sheetHeight};
    media_.composite1 = deviceFormat(kGphFormatComposite1, sampling);
    media_.planes1 = deviceFormat(kGphFormatPlanes1, sampling);
    media_.composite2 = deviceFormat(kGphFormatComposite2, sampling);
    media_.planes2 = deviceFormat(kGphFormatPlanes2, sampling);
    answers_.caps = options.caps;
    answers_.bandHeight.rows = options.bandHeight;
    answers_.overstrikePct = options.overstrikePct;
    picture = testPicture(media_.sheetWidth, media_.sheetHeight);
    bands.clear();
}

// Copies the band to its place on the side and notes its bounds, so a test can check both the
// pixels and how the side was divided.
bool testPageOut::bandDeliver(gphBand& band) {
    const cmnRect_t rect = band.bounds();
    bands.push_back({rect, band.format().id == kGphFormatPlanes1});
    for (int y = rect.top; y < rect.bottom; ++y) {
        const uint8_t* bgr = band.plane(0).data + size_t(y - rect.top) * band.plane(0).stride;
        for (int x = rect.left; x < rect.right; ++x, bgr += 3) {
            picture.at(x, y) = uint32_t(bgr[2] << 16 | bgr[1] << 8 | bgr[0]);
        }
    }
    // Without a hook the delivery succeeds. The hook runs after the copy, so a band it rejects is
    // already in the picture.
    return !onBand || onBand() || fail(gphOutError::WriteFailure);
}

// Empty content leaves `rect` as the caller set it.
void testPageOut::trimRect(const cmnRect_t& content, cmnRect_t& rect) {
    if (!content.isEmpty()) {
        rect = content;
    }
}

bool testPageOut::colorConvert(gphProfileId, const cmnColor_t& source, gphProfileId, cmnColor_t& destination,
                               gphHints&) {
    source.convert(destination);
    return true;
}

bool testPageOut::imageConvert(const gphBitmap& source, gphBitmap& destination, gphHints&) {
    return gphBitmap::convert(source, destination);
}

gphTextureRef testPageOut::textureColor(const cmnColor_t& color, gphHints& hints, const gphFormat_t& format) {
    return std::make_shared<gphTextureStaticSolid>(format, color, hints);
}

gphTextureRef testPageOut::textureImage(const gphBitmap& image, gphHints& hints, const gphFormat_t& format) {
    return std::make_shared<gphTextureStaticImage>(format, image, hints);
}

// The order of the members matters: each is built from those above it, and destruction runs the
// other way, so the page goes before its package, and the package before the archive and cache it
// refers to.
struct testPage::Package {
    explicit Package(testPage& owner) : package(archive, owner.config, cache, namespaces, owner.log, owner.progress) {}

    MemoryArchive archive;
    xmlNamespaceTbl namespaces;
    opcPartFactory factory;
    opcPartCache cache{factory};
    opcPackage package;
    opcPart page{u"/page.fpage", opcPartType_t::FixedPage, package};
};

testPage::testPage() : package_(std::make_unique<Package>(*this)) {
    const std::pair<cmnStringView, gphProfileId> builtIn[] = {{u"@icc.srgb", kGphProfileSrgb},
                                                              {u"@icc.scrgb", kGphProfileScRgb},
                                                              {u"@icc.sgray", kGphProfileSgray},
                                                              {u"@icc.scgray", kGphProfileScGray}};
    for (const auto& [name, id] : builtIn) {
        // The cache holds the profile and the colour manager gets only its address, so these
        // entries must stay in the cache while pages are drawn.
        xpsProfile& profile = package().cache().emplace<xpsProfile>(name, package());
        profile.setFlag(opcPartFlags::BuiltIn);
        profile.idSet(id);
        colorMgr_.addProfile(&profile);
    }
}

// Defined here because the unique_ptr needs the complete Package to delete it.
testPage::~testPage() = default;

opcPackage& testPage::package() { return package_->package; }
opcPart& testPage::part() { return package_->page; }
void testPage::addMember(cmnStringView name, std::string_view bytes) { package_->archive.add(name, bytes); }

std::string testPage::Markup(std::string_view content, int width, int height) {
    return cmnFormat(R"(<FixedPage xmlns="http://schemas.microsoft.com/xps/2005/06" )"
                     R"(xmlns:x="http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key" )"
                     R"(Width="%d" Height="%d" xml:lang="en-US">%s</FixedPage>)",
                     width, height, content);
}

std::unique_ptr<xamlFixedPage> testPage::parse(std::string_view markup, bool headerOnly) {
    for (opcPart* related : part().related()) {
        related->seqReset(true);
    }
    // A second loop, so that every related part has been reset before the first one is moved on.
    for (opcPart* related : part().related()) {
        related->seqNext(true);
    }
    // The space in the pattern keeps content with a <FixedPage.Resources> element from passing for
    // a whole page.
    const bool whole = markup.find("<FixedPage ") != markup.npos;
    xmlReader reader(part().name(), streamOf(whole ? std::string(markup) : Markup(markup)), package().namespaces());
    return xamlFactory::parseFixedPage(reader, part(), headerOnly);
}

testPicture testPage::draw(std::string_view markup, const testPageOptions& options) {
    const std::unique_ptr<xamlFixedPage> page = parse(markup);
    if (!page) {
        throw cmnException("testPage::draw", "%s", log.text());
    }
    return draw(*page, options);
}

cmnRect_t testPage::optimize(xamlFixedPage& page, const testPageOptions& options) {
    out.startSide(page, options);
    // The colour manager outlives the page, so a blend profile left by an earlier one is cleared.
    colorMgr_.setProfileBlend(nullptr);
    xamlPreparePage(page);
    const cmnRectF_t content = page.bounds({}, {0, 0, page.width(), page.height()});
    // With nothing to draw the passes are skipped, and draw() returns the white picture that
    // startSide() made.
    if (content.isEmpty()) {
        return cmnRect_t::empty();
    }
    xamlPlacement_t placement{.blackText = options.blackText};
    placement.deviceTransform.scale(float(options.dpi) / 96, float(options.dpi) / 96);
    // Content is scaled to pixels and then clipped to the sheet: at 192 dpi the factor is 2, and a
    // span from 8 to 16 becomes 16 to 32.
    placement.contentRect =
        placement.deviceTransform.transformRect(content).toRect().intersected(out.media().printable);
    return xamlOptimizePage(page, {colorMgr_, config, progress}, placement);
}

testPicture testPage::draw(xamlFixedPage& page, const testPageOptions& options) {
    // Lives until the function returns, so the limit spans the passes as well as the drawing.
    const cmnWorkMeter meter({options.work});
    if (const cmnRect_t side = optimize(page, options); !side.isEmpty()) {
        xamlDrawPage(page, side, {colorMgr_, config, progress}, true);
    }
    return out.picture;
}

std::string testPage::write(xamlNode& root) {
    const auto stream = std::make_shared<cmnStreamVector>();
    xmlWriter writer(stream, cmnEncoding::Utf8, package().namespaces(), false, false);
    // close() is tried only after a successful write, and its failure counts too, so the bytes
    // returned below are those of a finished document.
    if (!xamlStWrite::Write(root, writer, part()) || !writer.close()) {
        throw cmnException("testPage::write", "%s", log.text());
    }
    return {stream->bytes().begin(), stream->bytes().end()};
}
