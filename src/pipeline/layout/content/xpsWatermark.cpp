/*
 * Prepares image and text watermarks and draws them on pages. Applying one hands the page a
 * closure that measures the content, asks Sheet where it goes and builds the visual for it.
 * Nothing measured is kept from preparation, since each page may bring other parameters. The
 * derived classes cast the watermark to their own kind, so content may only be applied with the
 * kind that it was prepared for.
 */
#include "pipeline/layout/content/xpsWatermark.h"

#include "common/stream/cmnStreamMem.h"
#include "font/sfnt/cmnOtf.h"
#include "font/xpsFont.h"
#include "image/codec/xpsImage.h"
#include "pipeline/layout/xpsLayoutPlacement.h"
#include "pipeline/parts/xpsPage.h"
#include "pipeline/xpsMessage.h"
#include "pipeline/xpsPackage.h"
#include "xaml/xamlFactory.h"

namespace {

// There are 96 units and 72 points to the inch, so 12 points are 16 units.
constexpr float kUnitsPerPoint = 4.0f / 3;

// The page as a watermark sees it, in its own orientation.
struct Sheet {
    cmnRectF_t whole;
    cmnRectF_t imageable;  // within the margins, even of a borderless page

    Sheet(const xpsPage& page, const ptTicket* ticket) : imageable(xpsPageArea(page, ticket, false)) {
        const cmnPoint_t size = page.pageSize(ticket, true);
        whole = {0, 0, size.x, size.y};
    }

    // Edges are those of the imageable area, but the middle is that of the paper.
    cmnPoint_t corner(ptWatermarkPlacement placement, cmnPoint_t size) const {
        using enum ptWatermarkPlacement;
        // On a sheet of 800 by 1000 with margins of 20, content of 100 by 50 has its start at (20,
        // 20), its middle at (350, 475) and its end at (680, 930). Top then gives (350, 20).
        const cmnPoint_t start{imageable.left, imageable.top};
        const cmnPoint_t middle = (cmnPoint_t{whole.right, whole.bottom} - size) * 0.5f;
        const cmnPoint_t end = cmnPoint_t{imageable.right, imageable.bottom} - size;
        switch (placement) {
            // The pattern starts at the corner of the paper, not at the margin.
            case Tiled: return {};
            case TopLeft: return start;
            case Top: return {middle.x, start.y};
            case TopRight: return {end.x, start.y};
            case Right: return {end.x, middle.y};
            case BottomRight: return end;
            case Bottom: return {middle.x, end.y};
            case BottomLeft: return {start.x, end.y};
            case Left: return {start.x, middle.y};
            case Center:
            case ScaleToPage: break;
        }
        return middle;
    }

    cmnRectF_t place(const ptPageWatermark& watermark, cmnPoint_t size) const {
        // The offset comes on top of every placement; for a tiled watermark it shifts the whole
        // pattern.
        const cmnPoint_t at = corner(watermark.placement(), size) + watermark.offset();
        return {at.x, at.y, at.x + size.x, at.y + size.y};
    }
};

// Content that is drawn from one part. The watermark that it is drawn for may have other parameters than the one that
// it was loaded for: a page's ticket can restate them.
class PartWatermark : public ptWatermarkContent {
public:
    explicit PartWatermark(opcPart& part) : part_(part) {}

    bool apply(const ptPageWatermark& watermark, xpsPage& page, const ptTicket* ticket) const final {
        return xpsGuarded("ptPageWatermark::apply", [&] {
            // Holds a share of the watermark and a copy of the sheet, so it does not depend on the
            // references passed in. The content itself is held by a plain pointer and must outlive
            // it.
            const auto make = [this, own = watermark.share(), sheet = Sheet(page, ticket)](opcPart& target) {
                // The part that gets the layer must be related to the image or font that the layer
                // uses.
                target.relatedAdd(part_);
                return layerMake(*own, sheet);
            };
            // Text that is too long throws here, inside the guard, before a layer is added.
            page.layerAdd({make, layerBytes(watermark)}, watermark.isUnderlay());
            return true;
        });
    }

private:
    // Null when there is nothing to draw.
    virtual xamlVisualPtr layerMake(const ptPageWatermark& watermark, const Sheet& sheet) const = 0;
    // What the layer takes. Throws when that is too much for any job.
    virtual uint64_t layerBytes(const ptPageWatermark&) const { return 0; }

    opcPart& part_;
};

class ImageWatermark final : public PartWatermark {
public:
    ImageWatermark(xpsImage& image, cmnPoint_t ownSize) : PartWatermark(image), image_(image), ownSize_(ownSize) {}

private:
    xamlVisualPtr layerMake(const ptPageWatermark& watermark, const Sheet& sheet) const override {
        const cmnPoint_t scale = static_cast<const ptPageWatermarkImage&>(watermark).scale();
        // A negative scale counts by its amount and does not mirror the image.
        const cmnPoint_t size{std::abs(scale.x * ownSize_.x), std::abs(scale.y * ownSize_.y)};
        // Written as a negation so that a size that is not a number is turned away too.
        if (!(size.x > 0 && size.y > 0)) {
            return nullptr;
        }
        const bool tiled = watermark.placement() == ptWatermarkPlacement::Tiled;
        // The smaller ratio keeps the whole image on the paper. One of 400 by 200 on a sheet of
        // 800 by 1000 gets min(2, 5) = 2, becomes 800 by 400 and lands at (0, 300). An even scale
        // in the ticket cancels out.
        const float fit = watermark.placement() == ptWatermarkPlacement::ScaleToPage
                              ? std::min(sheet.whole.right / size.x, sheet.whole.bottom / size.y)
                              : 1;
        const cmnRectF_t viewport = sheet.place(watermark, size * fit);
        auto brush = xamlFactory::newImageBrush({0, 0, ownSize_.x, ownSize_.y}, viewport, image_, nullptr,
                                                tiled ? xamlTileMode::Tile : xamlTileMode::None);
        // A tiled brush has to cover the paper, with the viewport as a single tile; otherwise the
        // rectangle is just the image.
        return xamlFactory::newPathRect(tiled ? sheet.whole : viewport, std::move(brush), nullptr, 0,
                                        watermark.opacity());
    }

    xpsImage& image_;
    cmnPoint_t ownSize_;
};

// Watermark fonts are in memory already: their bytes are shared, not read again for each ticket.
std::shared_ptr<cmnStreamMem> bytesOf(xpsFont& font) {
    const cmnStreamRef stream = font.getStream(kOpcRead);
    if (!stream) {
        throw cmnException("ptPageWatermarkText::measure", "Failed to open font; uri: %ls", font.name());
    }
    const auto inMemory = std::dynamic_pointer_cast<cmnStreamMem>(stream);
    // A stream of another kind is copied into memory.
    return inMemory ? inMemory : std::make_shared<cmnStreamMem>(*stream);
}

class TextWatermark final : public PartWatermark {
public:
    explicit TextWatermark(xpsFont& font)
        : PartWatermark(font), font_(font), bytes_(bytesOf(font)), metrics_(font.name(), *bytes_) {}

    uint64_t layerBytes(const ptPageWatermark& watermark) const override {
        // A text of 100 characters counts as 51,200 bytes, and the longest one allowed as just
        // under 32 MB.
        constexpr size_t kLongestText = 65535, kCharacterBytes = 512;  // each may become a node
        const size_t length = static_cast<const ptPageWatermarkText&>(watermark).text().size();
        if (length > kLongestText) {
            throw cmnException("ptPageWatermarkText::measure", "Watermark text is too long; len: %u", length);
        }
        return kCharacterBytes * length;
    }

    // The text as it is laid out, in units.
    struct Line_t {
        float baseline;  // below the top of the text before it is turned
        cmnRectF_t box;  // around the turned text
    };
    Line_t measure(const ptPageWatermarkText& watermark) const {
        const cmnRectF_t ink = inkOf(watermark.text());
        const float em = emSize(watermark);
        return {std::max(-ink.top, 0.0f) * em,
                rotation(watermark).transformRect({0, 0, ink.width() * em, ink.height() * em})};
    }

private:
    static float emSize(const ptPageWatermarkText& watermark) { return float(watermark.fontSize()) * kUnitsPerPoint; }

    static cmnMatrix_t rotation(const ptPageWatermarkText& watermark) {
        // The ticket's angle runs against that of the matrix: 90 becomes 270, and 0 stays 0. Above
        // 360 the result is negative, which is the same turn.
        cmnMatrix_t matrix;
        matrix.rotate(float((360 - int64_t(watermark.angle())) % 360));
        return matrix;
    }

    // Asked for even of a face that has the style itself.
    static gphFontStrikeStyle simulation(const ptPageWatermarkText& watermark) {
        using enum gphFontStrikeStyle;
        return watermark.isBold() ? (watermark.isItalic() ? BoldItalic : Bold) : (watermark.isItalic() ? Italic : None);
    }

    // In ems.
    float advance(char16_t character) const {
        return metrics_.getAdvance(metrics_.charToGlyph(character)) / metrics_.unitsPerEm();
    }

    // In ems, from the start of the baseline, y downwards.
    cmnRectF_t inkOf(cmnStringView text) const {
        cmnRectF_t ink = cmnRectF_t::empty();
        float pen = 0;
        for (const char16_t character : text) {
            const cmnRectF_t glyph = metrics_.getGlyphBox(metrics_.charToGlyph(character));
            // Glyph boxes count upwards and the page downwards, hence the changed signs.
            ink = ink.united({pen + glyph.left, -glyph.top, pen + glyph.right, -glyph.bottom});
            // withGlyphs() steps by the same advance, so runs of single characters land where they
            // were measured.
            pen += advance(character);
        }
        return ink;
    }

    // Adds the turned text, with its box at the canvas's origin.
    xamlVisualPtr withGlyphs(const ptPageWatermarkText& watermark, const Line_t& line,
                             std::unique_ptr<xamlCanvas> canvas) const {
        const auto& package = static_cast<const xpsPackage&>(font_.package());
        const xamlColor_t color(&package.profile(xpsBuiltInProfile::SRgb), watermark.color());
        // Turning about the origin can leave the box at negative coordinates. A text of 100 by 20
        // turned by 180 degrees spans -100 to 0 and -20 to 0, and is moved by (100, 20) to start
        // at the origin.
        cmnMatrix_t matrix = rotation(watermark);
        matrix.translate(-line.box.left, -line.box.top);
        const auto newRun = watermark.isOutline() ? xamlFactory::newGlyphsStroked : xamlFactory::newGlyphs;

        const cmnStringView text = watermark.text();
        // Either one run for each character or a single one for all. Empty text gives a length of
        // 0, but then the loop is not entered.
        const size_t runLength = package.settings().splitTextWatermarks() ? 1 : text.size();
        cmnPoint_t origin{0, line.baseline};
        for (size_t first = 0; first < text.size(); first += runLength) {
            // In XAML a value that starts with a brace is read as markup, and a leading {}
            // prevents that: {A} is written as {}{A}.
            const cmnString run = cmnString(text[first] == u'{' ? u"{}" : u"").append(text.substr(first, runLength));
            canvas->append(newRun(run, font_, emSize(watermark), color, origin, watermark.opacity(),
                                  simulation(watermark), &matrix));
            // The step is along the text before it is turned; the matrix then turns every run
            // about the same point.
            origin.x += advance(text[first]) * emSize(watermark);
        }
        return canvas;
    }

    xamlVisualPtr layerMake(const ptPageWatermark& feature, const Sheet& sheet) const override {
        const auto& watermark = static_cast<const ptPageWatermarkText&>(feature);
        // Measured again, because the page's ticket can restate the text, its size and its angle.
        const Line_t line = measure(watermark);
        // A restated size has not passed the test in xpsWatermarkPrepare(), so it is tested here
        // as well.
        if (line.box.isEmpty() || watermark.fontSize() < 0) {
            return nullptr;
        }
        const cmnPoint_t size{line.box.width(), line.box.height()};
        const cmnRectF_t place = sheet.place(watermark, size);
        if (watermark.placement() == ptWatermarkPlacement::Tiled) {
            // The viewbox and the tile have the same size, so the text is not scaled.
            auto brush = xamlFactory::newVisualBrush({0, 0, size.x, size.y}, place, xamlTileMode::Tile);
            brush->setVisual(withGlyphs(watermark, line, xamlFactory::newCanvas()));
            return xamlFactory::newPathRect(sheet.whole, std::move(brush));
        }
        const cmnMatrix_t shift(1, 0, 0, 1, place.left, place.top);
        // The clip is given in the canvas's own coordinates, so the shift is undone first: with a
        // shift of (100, 50), an imageable corner at (20, 20) becomes (-80, -30).
        const cmnRectF_t clip = shift.invert().transformRect(sheet.imageable);
        return withGlyphs(watermark, line,
                          xamlFactory::newCanvas(&shift, font_.package().settings().wmZoomClip() ? &clip : nullptr));
    }

    xpsFont& font_;
    // Declared before the metrics, which are built from these bytes.
    std::shared_ptr<cmnStreamMem> bytes_;
    cmnOtf metrics_;
};

}  // namespace

std::shared_ptr<const ptWatermarkContent> xpsWatermarkPrepare(xpsImage& image) {
    cmnPoint_t size;
    // Without a size the image cannot be placed, so the result is null.
    return image.getSize96(size) ? std::make_shared<ImageWatermark>(image, size) : nullptr;
}

std::shared_ptr<const ptWatermarkContent> xpsWatermarkPrepare(const ptPageWatermarkText& watermark, xpsFont& font) {
    if (watermark.fontSize() <= 0) {
        return nullptr;
    }
    auto content = std::make_shared<TextWatermark>(font);
    // Both throw for what could not be drawn.
    content->layerBytes(watermark);
    // The result is dropped: this only makes a font that cannot be measured fail now and not on a
    // page.
    content->measure(watermark);
    return content;
}
