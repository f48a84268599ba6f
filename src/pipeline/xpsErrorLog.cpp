/*
 * Writes the messages of an error log into the first page of a template package. attach loads that
 * page, finds the Glyphs element that marks the place, lets a Typesetter add wrapped lines in a
 * new canvas after it, and finally unlinks the marker. The Typesetter takes font, size, fill and
 * origin from the marker throughout, so the marker must stay in the page until the last line is
 * set.
 */
#include "pipeline/xpsErrorLog.h"

#include "pipeline/parts/xpsDocument.h"
#include "pipeline/xpsMessage.h"
#include "pipeline/xpsPackage.h"
#include "xaml/xamlFactory.h"
#include "xaml/xamlIterator.h"

namespace {

constexpr const char* kAttach = "xpsErrorLog::attach";
constexpr size_t kMaxMessageLength = 2047;
// In ems.
constexpr float kMessageAdvance = 2;
constexpr float kLineAdvance = 1.5f;
constexpr float kIndent = 1.5f;

// Sets messages one below the other, starting where the sentinel stands.
class Typesetter {
public:
    Typesetter(xamlGlyphs& sentinel, const cmnRectF_t& contentBox)
        : sentinel_(sentinel),
          lines_(sentinel.parent()->insertAfter(sentinel, xamlFactory::newCanvas())),
          file_(sentinel.font().readAll()),
          y_(sentinel.origin().y) {
        cmnMatrix_t toPage;
        for (const xamlVisual* node = &sentinel; node; node = node->parent()) {
            toPage.multiply(node->transformUnder({}));
        }
        // This is the x at which lines must end, in the sentinel's units. A box from 0 to 700
        // under a scale of 2 becomes 350 wide; with the sentinel at x 20, lines end at 330, which
        // leaves 20 free on the right as well.
        width_ = float(toPage.invert().transformRect(contentBox).widthOuter()) - sentinel.origin().x;
        if (file_) {
            reader_.emplace(sentinel.font().name(), *file_);
        }
    }

    void add(const cmnStringA& message) {
        cmnString text = palToUtf16(message).substr(0, kMaxMessageLength);
        // A font has no glyph for a tab or a line break.
        std::ranges::replace_if(text, cmnIsSpace, u' ');
        const float em = sentinel_.emSize();
        float x = sentinel_.origin().x;
        // The first line starts at the sentinel's x and the following ones are indented. The loop
        // ends because fittingCount takes at least one character from a text that is not empty.
        for (cmnStringView rest = cmnTrim(text); !rest.empty(); x = sentinel_.origin().x + kIndent * em) {
            const size_t count = fittingCount(rest, width_ - x);
            addLine(rest.substr(0, count), x);
            y_ += kLineAdvance * em;
            rest = cmnTrim(rest.substr(count));
        }
        // At 10 units per em, lines of one message are 15 apart, and these 5 more put the next
        // message 20 below the last line.
        y_ += (kMessageAdvance - kLineAdvance) * em;
    }

private:
    // Whole words if there is room for one, and never nothing.
    size_t fittingCount(cmnStringView text, float width) const {
        // Without a readable font nothing can be measured, so the rest of the message goes on one
        // line.
        if (!reader_) {
            return text.size();
        }
        const uint32_t words = reader_->layoutText(text, width, sentinel_.emSize(), true);
        return words ? words : std::max(reader_->layoutText(text, width, sentinel_.emSize(), false), 1u);
    }

    void addLine(cmnStringView text, float x) {
        // In XAML a text that starts with a brace would be read as markup extension syntax, and a
        // leading {} escapes it. It is added after measuring because it is not drawn. The brush is
        // copied, so the sentinel keeps its own.
        const xamlBrush* const fill = sentinel_.fillBrush();
        lines_.append(xamlFactory::newGlyphsFrom((text.starts_with(u'{') ? u"{}" : u"") + cmnString(text),
                                                 sentinel_.font(), sentinel_.emSize(), fill ? xamlCopy(*fill) : nullptr,
                                                 {x, y_}));
    }

    xamlGlyphs& sentinel_;
    xamlCanvas& lines_;
    const std::optional<std::vector<uint8_t>> file_;
    std::optional<cmnOtf> reader_;
    float width_;
    float y_;
};

// Each step needs the one before it, and the first to fail is recorded under its own message.
xpsPage* loadFirstPage(xpsPackage& package) {
    xpsDocument* document = nullptr;
    xpsPage* page = nullptr;
    if (!package.digest()) {
        xpsFail(kAttach, "Failed to digest error page template");
    } else if (!package.sequence()) {
        xpsFail(kAttach, "Missing document sequence in error page template");
    } else if (!package.sequence()->documentQuery(xpsListEnd::First, document) || !document) {
        xpsFail(kAttach, "Missing document in error page template");
    } else if (!document->pageQuery(xpsListEnd::First, page) || !page) {
        xpsFail(kAttach, "Missing page in error page template");
    } else if (!page->digest() || !page->xamlLoad(false)) {
        xpsFail(kAttach, "Failed to digest and load page contents for error page template");
    } else {
        return page;
    }
    return nullptr;
}

xamlGlyphs* findSentinel(xamlFixedPage& page) {
    for (xamlNode::iterator position(page); position.current(); position.next()) {
        auto* const glyphs = dynamic_cast<xamlGlyphs*>(position.current());
        if (glyphs && glyphs->text() == u"ErrorReplaceSentinel") {
            return glyphs;
        }
    }
    return nullptr;
}

// Takes a copy of the events: reading the font may add to the log.
bool lineLayout(xamlGlyphs& sentinel, const cmnRectF_t& contentBox, std::vector<cmnErrorEvent_t> events) {
    // A failure here is an exception, which the guard in attach turns into false.
    Typesetter typesetter(sentinel, contentBox);
    for (const cmnErrorEvent_t& event : events) {
        typesetter.add(event.message);
    }
    return true;
}

}  // namespace

bool xpsErrorLog::attach(const cmnErrorLog& log, xpsPackage& errorPage) {
    return xpsGuarded(kAttach, [&] {
        xpsPage* const page = loadFirstPage(errorPage);
        if (!page) {
            return false;
        }
        // This comes before the search, so it also holds for a template whose sentinel is missing.
        errorPage.errorPageSet();
        xamlGlyphs* const sentinel = findSentinel(page->root());
        if (!sentinel) {
            return xpsFail(kAttach, "Failed to locate insertion point (ErrorReplaceSentinel) in error page template");
        }
        // The inner guard keeps an exception from skipping the unlink below, which would leave the
        // sentinel's text on the printed page.
        const bool laidOut =
            xpsGuarded(kAttach, [&] { return lineLayout(*sentinel, page->root().contentBox(), log.events()); });
        sentinel->unlink();
        return laidOut;
    });
}
