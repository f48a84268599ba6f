// Takes page markup through the parser, the page passes and the band loop into an RGB picture in memory:
//
//     testPage page;
//     const testPicture picture = page.draw(R"(<Path Fill="#FF0000" Data="M0,0 H8 V8 H0 Z"/>)", {.bandHeight = 3});
//     EXPECT_EQ(picture.at(4, 4), 0xFF0000u);
#pragma once

#include <iosfwd>
#include <string>
#include <vector>

#include "common/cmnProgress.h"
#include "config/cfgBase.h"
#include "package/opc/opcPackage.h"
#include "render/color/gphColorMgr.h"
#include "render/gphOut.h"
#include "support/basic/testErrorLog.h"
#include "xaml/xamlFixedPage.h"

// Pixels as 0xRRGGBB, row by row.
struct testPicture {
    static constexpr uint32_t kWhite = 0xFFFFFF;

    int width = 0, height = 0;
    std::vector<uint32_t> pixels;

    testPicture() = default;
    testPicture(int w, int h) : width(w), height(h), pixels(size_t(w) * h, kWhite) {}

    uint32_t at(int x, int y) const { return pixels.at(size_t(y) * width + x); }
    uint32_t& at(int x, int y) { return pixels.at(size_t(y) * width + x); }
    size_t count(uint32_t color) const;
    size_t inked() const { return pixels.size() - count(kWhite); }
    // The pixels in which some channel differs by more than `tolerance`.
    size_t differences(const testPicture& other, int tolerance = 0) const;
    void savePpm(const std::string& path) const;

    bool operator==(const testPicture&) const = default;
};

// The largest difference between two colours in any channel.
int testColorDistance(uint32_t a, uint32_t b);
// For failure messages: a sketch of the picture's top-left corner.
std::ostream& operator<<(std::ostream& stream, const testPicture& picture);
std::ostream& operator<<(std::ostream& stream, const cmnRect_t& rect);

struct testPageOptions {
    uint32_t bandHeight = 0;  // 0 gives one band, within the settings' band memory
    int32_t dpi = 96;
    uint32_t caps = 0;  // VNO_CAPS_
    bool blackText = false;
    std::optional<float> overstrikePct;
    uint64_t work = UINT64_MAX;  // the limit of a cmnWorkMeter
};

// An sRGB device without colour management: other colour spaces are only re-encoded.
class testPageOut final : public gphOut {
public:
    struct Band {
        cmnRect_t rect;
        bool inColorFormat;
    };

    void startSide(const xamlFixedPage& page, const testPageOptions& options);

    bool bandDeliver(gphBand& band) override;
    void trimRect(const cmnRect_t& content, cmnRect_t& rect) override;
    bool profileAdd(xpsProfile&) override { return true; }
    bool colorConvert(gphProfileId, const cmnColor_t& source, gphProfileId, cmnColor_t& destination,
                      gphHints&) override;
    bool imageConvert(const gphBitmap& source, gphBitmap& destination, gphHints&) override;
    gphTextureRef textureColor(const cmnColor_t& color, gphHints& hints, const gphFormat_t& format) override;
    gphTextureRef textureImage(const gphBitmap& image, gphHints& hints, const gphFormat_t& format) override;

    testPicture picture;
    std::vector<Band> bands;
    // Called for each band once it has been copied; false fails the delivery.
    std::function<bool()> onBand;
};

// A package with one page part, "/page.fpage", and a device for it. Page trees must not outlive it.
class testPage {
public:
    testPage();
    ~testPage();

    // A whole FixedPage around `content`; the prefix x is declared.
    static std::string Markup(std::string_view content, int width = 64, int height = 64);

    // `markup` is a whole FixedPage, or else the content of one of 64 by 64. Null when it is refused: see `log`.
    std::unique_ptr<xamlFixedPage> parse(std::string_view markup, bool headerOnly = false);
    // These throw when the page is refused or fails. Drawing uses the tree up.
    testPicture draw(std::string_view markup, const testPageOptions& options = {});
    testPicture draw(xamlFixedPage& page, const testPageOptions& options = {});
    // The passes alone; answers the pixels that the side covers.
    cmnRect_t optimize(xamlFixedPage& page, const testPageOptions& options = {});
    std::string write(xamlNode& root);

    opcPackage& package();
    opcPart& part();
    // Stores a member in the package's archive, for a part to read.
    void addMember(cmnStringView name, std::string_view bytes);
    // Puts a new part into the cache, and relates the page to it.
    template <class Part, class... Args>
    Part& addPart(Args&&... args) {
        Part& added = package().cache().emplace<Part>(std::forward<Args>(args)...);
        part().relatedAdd(added);
        return added;
    }
    gphMemMgr& memMgr() { return memMgr_; }
    gphColorMgr& colorMgr() { return colorMgr_; }

    testErrorLog log;
    cfgBase config;
    cmnProgress progress;
    testPageOut out;

private:
    struct Package;

    gphMemMgr memMgr_{64 << 20};
    gphColorMgr colorMgr_{config, out, memMgr_};
    std::unique_ptr<Package> package_;
};
