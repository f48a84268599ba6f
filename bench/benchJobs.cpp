/*
 * Builds the packages that the benchmarks print, as XPS markup around pseudo-random text, curves
 * and pictures. A Job gathers the markup and the resource names of one page; endPage hands both to
 * the package and leaves them empty for the next page. Fonts and pictures go into the package as
 * soon as they are drawn. The generator, the picture counter and the font flag last for the whole
 * Job, so pages differ from each other while equal sizes give equal jobs.
 */
#include "benchJobs.h"

#include <algorithm>
#include <random>
#include <utility>

#include "common/cmnFormat.h"
#include "support/fontdata/testSfnt.h"
#include "support/image/testImageFiles.h"
#include "support/job/testTicket.h"

namespace {

constexpr const char* kFont = "/Resources/text.ttf";

class Job {
public:
    Job() { package_.jobTicket(testTicket(testResolution(600))); }

    // The engine yields 1 to max(), so the result lies above low and can be high itself.
    double between(double low, double high) { return low + (high - low) * double(random_()) / double(random_.max()); }
    std::string color(uint32_t alpha = 255) { return cmnFormat("#%02X%06X", alpha, uint32_t(random_() & 0xFFFFFF)); }

    void add(const std::string& markup) { markup_ += markup; }

    void addLines(int count, double top, double pitch, double em, int length) {
        // None of these characters needs escaping in a quoted attribute. The spaces at the end are
        // repeated to make gaps between words likelier.
        constexpr std::string_view kLetters = "etaoinshrdlucmfwypvbgkTAI,.     ";
        // The part is added by the first call alone, since a package cannot hold two parts of one
        // name. The resource list is emptied with each page, so there the font is named again
        // every time.
        if (!std::exchange(hasFont_, true)) {
            package_.part(kFont, testInstalledFont("truetype/dejavu/DejaVuSerif.ttf"));
        }
        resources_.push_back(kFont);
        for (int line = 0; line < count; ++line) {
            std::string text = "A";
            std::generate_n(std::back_inserter(text), length, [&] { return kLetters[random_() % kLetters.size()]; });
            add(
                cmnFormat("<Glyphs FontUri='%s' FontRenderingEmSize='%g' OriginX='72' OriginY='%g' Fill='#000000' "
                          "UnicodeString='%s'/>",
                          kFont, em, top + line * pitch, text));
        }
    }

    // Two cubics that wander around a random point.
    std::string scribble() {
        // Points stray at most 14 from a centre that is at least 60 from the edges of the 816 x
        // 1056 page, so no curve leaves it. Each cubic takes three of the six points.
        const double x = between(60, 756), y = between(60, 996);
        std::string data = cmnFormat("M%.2f,%.2f C", x, y);
        for (int i = 0; i < 6; ++i) {
            const double dx = between(-14, 14), dy = between(-14, 14);
            data += cmnFormat("%.2f,%.2f ", x + dx, y + dy);
        }
        return data;
    }

    void addCurves(int count) {
        for (int i = 0; i < count; ++i) {
            // Both are drawn in declarations, which run in order. As arguments of one call they
            // could take their random numbers in either order, and the job would depend on the
            // compiler.
            const std::string data = scribble(), paint = color();
            // The first of every three is filled and the others are stroked: of 20,000 curves,
            // 6,667 and 13,333.
            add(i % 3 == 0 ? cmnFormat("<Path Fill='%s' Data='%s'/>", paint, data)
                           : cmnFormat("<Path Stroke='%s' StrokeThickness='%.2f' StrokeLineJoin='Round' Data='%s'/>",
                                       paint, between(0.3, 1.5), data));
        }
    }

    void addTranslucentDisc(double radius) {
        // Two half circles, from the left end to the right and back, because an arc whose ends
        // coincide draws nothing. Alpha 128 is about half opaque.
        const double x = between(150, 660), y = between(150, 900);
        add(cmnFormat("<Path Fill='%s' Data='M%.2f,%.2f A%.2f,%.2f 0 1 1 %.2f,%.2f A%.2f,%.2f 0 1 1 %.2f,%.2f Z'/>",
                      color(128), x - radius, y, radius, radius, x + radius, y, radius, radius, x - radius, y));
    }

    // Smooth tones with a fine grain, as a JPEG when it is large.
    void addPicture(int width, int height, int channels, const std::string& viewport,
                    const char* transform = "1,0,0,1,0,0") {
        testRaster raster{width, height, channels, 8, std::vector<uint32_t>(size_t(width) * height * channels)};
        const auto phase = int(between(0, 448));
        auto sample = raster.samples.begin();
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                for (int c = 0; c < channels; ++c) {
                    // A triangle wave, shifted for each channel. wave is 0 to 447, so its distance
                    // from 224 is at most 224, and the sample lies between 16 and 16 + 224 + 11 =
                    // 251, within 8 bits. A phase of 448 acts as 0.
                    const int wave = (phase + 150 * c + 900 * x / width + (c + 1) * 400 * y / height) % 448;
                    *sample++ = uint32_t(16 + std::abs(wave - 224)) + random_() % 12;
                }
            }
        }
        const bool jpeg = width > 1000;
        // The counter runs on across pages, so every picture is a part of its own and none is
        // shared.
        const std::string name = cmnFormat("/Resources/%d.%s", ++pictures_, jpeg ? "jpg" : "png");
        // JPEG and PNG data is compressed already, so the part is stored as it is. Only the chosen
        // branch moves the raster.
        package_.part(name, jpeg ? testJpeg{std::move(raster)}.bytes() : testPng{std::move(raster)}.bytes(),
                      testZipForm{.deflate = false});
        resources_.push_back(name);
        // The path is a square as wide as the page is high, so that it also covers a viewport
        // meant to be turned, such as one that reaches to x = 48 + 960 = 1008. The viewport sets
        // where the picture shows.
        add(
            cmnFormat("<Path Data='M0,0 H1056 V1056 H0 Z' RenderTransform='%s'><Path.Fill><ImageBrush ImageSource='%s' "
                      "Viewbox='0,0,%d,%d' ViewboxUnits='Absolute' Viewport='%s' ViewportUnits='Absolute'/>"
                      "</Path.Fill></Path>",
                      transform, name, width, height, viewport));
    }

    void endPage(const std::string& ticket = {}) {
        // Sizes are in units of 1/96 inch: 816 / 96 * 600 = 5100 dots across, and 6600 down.
        package_.page(testPageMarkup(816, 1056, std::exchange(markup_, {})), std::exchange(resources_, {}), ticket);
    }

    template <class Draw>
    static testPackage ofPages(int count, Draw draw, const std::string& ticket = {}) {
        Job job;
        for (int page = 0; page < count; ++page) {
            draw(job);
            job.endPage(ticket);
        }
        // A member is not moved on return by itself; without the move the whole package would be
        // copied.
        return std::move(job.package_);
    }

private:
    testPackage package_;
    std::minstd_rand random_;
    std::string markup_;
    std::vector<std::string> resources_;
    int pictures_ = 0;
    bool hasFont_ = false;
};

void addStamp(Job& job) { job.addPicture(96, 96, 3, "650,60,96,96"); }

}  // namespace

testPackage benchText(int n) {
    // The last baseline is at 80 + 60 * 15 = 980, still above the page's end at 1056.
    return Job::ofPages(n, [](Job& job) { job.addLines(61, 80, 15, 13.3, 96); });
}

testPackage benchVector(int n) {
    return Job::ofPages(n, [](Job& job) { job.addCurves(20000); });
}

testPackage benchPhoto(int n) {
    return Job::ofPages(n, [](Job& job) { job.addPicture(3000, 4000, 3, "48,48,720,960"); });
}

testPackage benchSlides(int n) {
    // Later elements paint over earlier ones, so the gradient has to come first for the discs to
    // blend with it. The last line of type is at 140 + 9 * 48 = 572, clear of the picture that
    // starts at 700.
    return Job::ofPages(n, [](Job& job) {
        job.add(
            cmnFormat("<Path Data='M24,24 H792 V1032 H24 Z'><Path.Fill><LinearGradientBrush MappingMode='Absolute' "
                      "StartPoint='24,24' EndPoint='792,1032'><LinearGradientBrush.GradientStops>"
                      "<GradientStop Offset='0' Color='%s'/><GradientStop Offset='1' Color='#FFFFFF'/>"
                      "</LinearGradientBrush.GradientStops></LinearGradientBrush></Path.Fill></Path>",
                      job.color()));
        for (int i = 0; i < 12; ++i) {
            job.addTranslucentDisc(job.between(40, 120));
        }
        job.addPicture(600, 400, 4, "430,700,300,200");
        job.addLines(10, 140, 48, 28, 36);
    });
}

testPackage benchLong(int n) {
    return Job::ofPages(n, [](Job& job) {
        addStamp(job);
        job.addLines(8, 200, 15, 13.3, 60);
    });
}

testPackage benchTicketedPages(int n) {
    return Job::ofPages(n, addStamp, testTicket(testFeature("psk:PageOrientation", "psk:Portrait")));
}

testPackage benchPaths(int n) {
    return Job::ofPages(1, [n](Job& job) { job.addCurves(n); });
}

testPackage benchPoints(int n) {
    return Job::ofPages(1, [n](Job& job) {
        // The attribute stays open while the loop appends its points, and the last add closes it.
        // Nothing else may be added in between.
        job.add("<Path Stroke='#000080' StrokeThickness='0.5' Data='M408,528 L");
        double x = 408, y = 528;
        for (int i = 0; i < n; ++i) {
            // A random walk from the middle of the page, with steps of up to 3 each way, held 24
            // units inside the edges.
            x = std::clamp(x + job.between(-3, 3), 24.0, 792.0);
            y = std::clamp(y + job.between(-3, 3), 24.0, 1032.0);
            job.add(cmnFormat("%.2f,%.2f ", x, y));
        }
        job.add("'/>");
    });
}

testPackage benchTransparentObjects(int n) {
    return Job::ofPages(1, [n](Job& job) {
        for (int i = 0; i < n; ++i) {
            job.addTranslucentDisc(job.between(2, 8));
        }
    });
}

testPackage benchImageRows(int n) {
    // The viewport is fixed, so more rows mean denser pixels over the same area of paper.
    return Job::ofPages(1, [n](Job& job) { job.addPicture(4000, n, 3, "48,48,720,960"); });
}

testPackage benchTurnedImageRows(int n) {
    // The matrix maps (x, y) to (816 - y, x), a quarter turn. The viewport's corners (48, 48) and
    // (1008, 768) land on (768, 48) and (48, 1008), so the picture covers the same area as in
    // benchImageRows.
    return Job::ofPages(1, [n](Job& job) { job.addPicture(4000, n, 3, "48,48,960,720", "0,1,-1,0,816,0"); });
}
