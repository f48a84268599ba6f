/*
 * Records messages in a job's log, lets xpsErrorLog::attach lay them out on a template page, and
 * reads the resulting glyphs back as text with a position. ErrorPage records and attaches in its
 * constructor, so a case has only to compare lines() and the attached flag.
 */
#include "pipeline/xpsErrorLog.h"

#include <gmock/gmock.h>

#include "pipeline/parts/xpsDocument.h"
#include "support/job/testJobRun.h"
#include "support/text/testTextPage.h"
#include "xaml/xamlFactory.h"
#include "xaml/xamlIterator.h"

namespace {

using testing::ElementsAre;
using Line = std::tuple<std::string, float, float>;

// An em of 10, so that each character is 5.86 wide; a first line holds 10 of them and the others 7.
const std::string kSentinel = testGlyphs("UnicodeString='ErrorReplaceSentinel' Fill='#000000'", 10, 20, 30);

struct ErrorPage {
    ErrorPage(const std::vector<std::string>& messages, const std::string& content = kSentinel, int width = 100)
        : run(testPackage()
                  .part("/f.ttf", testBlockFont().build())
                  .page(testPageMarkup(width, 500, content), {"/f.ttf"})) {
        for (const std::string& message : messages) {
            cmnErrorLog::Record(cmnErrorCategory::Filter, cmnErrorCode::Failure, "test", "%s", message);
        }
        attached = xpsErrorLog::attach(run.log, run.package);
    }

    // Origins are the glyphs' own, with no Canvas transform applied, and text is unescaped, so a
    // message starting with {} compares as it was recorded.
    std::vector<Line> lines() {
        xpsDocument* document = nullptr;
        xpsPage* page = nullptr;
        run.package.sequence()->documentQuery(xpsListEnd::First, document);
        document->pageQuery(xpsListEnd::First, page);
        std::vector<Line> found;
        for (xamlNode::iterator position(page->root()); position.current(); position.next()) {
            if (const auto* glyphs = dynamic_cast<xamlGlyphs*>(position.current())) {
                found.emplace_back(palToUtf8(xamlUnescaped(glyphs->text())), glyphs->origin().x, glyphs->origin().y);
            }
        }
        return found;
    }

    testJobRun run;
    bool attached = false;
};

TEST(xpsErrorLog, WrapsMessagesAtSpacesInTheSentinelsOwnCoordinates) {
    // With 20 kept free on both sides, 60 units hold 10 characters; lines from x 35 have 45, which
    // hold 7. So "{}two and" fits with 9, while "three four" needs 10 and is split. A new message
    // moves y by 20, a further line by 15.
    const std::vector<std::string> messages{" one", "{}two\tand\nthree four", "five"};
    ErrorPage plain(messages);
    EXPECT_TRUE(plain.attached);
    EXPECT_TRUE(plain.run.package.isErrorPage());
    EXPECT_THAT(plain.lines(), ElementsAre(Line{"one", 20, 30}, Line{"{}two and", 20, 50}, Line{"three", 35, 65},
                                           Line{"four", 35, 80}, Line{"five", 20, 100}));
    // Doubling both the scale and the page width leaves the same room in local units.
    EXPECT_EQ(ErrorPage(messages, "<Canvas RenderTransform='2,0,0,2,0,0'>" + kSentinel + "</Canvas>", 200).lines(),
              plain.lines());
}

TEST(xpsErrorLog, BreaksAWordThatIsWiderThanTheLine) {
    const auto lengths = [](size_t word, int width) {
        std::vector<size_t> found;
        for (const Line& line : ErrorPage({std::string(word, 'A')}, kSentinel, width).lines()) {
            found.push_back(std::get<0>(line).size());
        }
        return found;
    };
    EXPECT_THAT(lengths(20, 100), ElementsAre(10, 7, 3));
    EXPECT_EQ(lengths(300, 10), std::vector<size_t>(300, 1));
    // 3000 characters need 17580 units and would fit here, so 2047 limits the message, not the
    // line.
    EXPECT_THAT(lengths(3000, 20000), ElementsAre(2047));
}

TEST(xpsErrorLog, LeavesATemplateWithoutTheSentinelAsItIs) {
    // One extra character is enough, as the sentinel has to match exactly.
    ErrorPage page({"one"}, testGlyphs("UnicodeString='ErrorReplaceSentinel2'"));
    EXPECT_FALSE(page.attached);
    EXPECT_TRUE(page.run.package.isErrorPage());
    EXPECT_THAT(page.run.log.text(), testing::HasSubstr("Failed to locate insertion point (ErrorReplaceSentinel)"));
    EXPECT_THAT(page.lines(), ElementsAre(Line{"ErrorReplaceSentinel2", 8, 32}));
}

}  // namespace
