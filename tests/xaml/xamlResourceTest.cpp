/*
 * Checks how resources in page markup are found, shared, written and released, mostly by comparing
 * pictures and written markup. A testPage parses markup into a tree, draws markup or a tree, and
 * writes a tree back, so one page can be followed along several routes. The first tests share a
 * page with nested dictionaries; the RemoteDictionary tests keep the dictionary in a part of its
 * own. Such a part must be related to the page and digested before a page that refers to it will
 * parse.
 */
#include <gmock/gmock.h>

#include "common/stream/cmnStreamMem.h"
#include "support/page/testPage.h"
#include "xaml/markup/xamlStWrite.h"
#include "xaml/xamlFactory.h"
#include "xaml/xpsResourceDict.h"
#include "xml/xmlWriter.h"

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint32_t kRgbSignature = 0x52474220;

// Holds three drawings of 256 pixels each that do not overlap: red at the origin, blue at x 20,
// and pale red at x 4, y 20. The inner ink hides the outer one within its own Canvas only, so the
// third drawing is red again.
const char* const kBusyPage = R"(
    <FixedPage.Resources><ResourceDictionary>
        <SolidColorBrush x:Key="ink" Color="#FF0000"/>
        <SolidColorBrush x:Key="veil" Color="#80000000"/>
        <SolidColorBrush x:Key="unused" Color="#00FF00"/>
        <MatrixTransform x:Key="shift" Matrix="1,0,0,1,20,0"/>
        <PathGeometry x:Key="square" Figures="M0,0 H16 V16 H0 Z"/>
    </ResourceDictionary></FixedPage.Resources>
    <Path Fill="{StaticResource ink}" Data="{StaticResource square}"/>
    <Canvas RenderTransform="{StaticResource shift}" Clip="{StaticResource square}" RenderOptions.EdgeMode="Aliased">
        <Canvas.Resources><ResourceDictionary>
            <SolidColorBrush x:Key="ink" Color="#0000FF"/>
        </ResourceDictionary></Canvas.Resources>
        <Path Fill="{StaticResourceink}" Data="M-9,0 H99 V99 H-9 Z"/>
    </Canvas>
    <Canvas Opacity="0.5" OpacityMask="{StaticResource veil}">
        <Canvas.RenderTransform><MatrixTransform Matrix="2,0,0,2,0,20"/></Canvas.RenderTransform>
        <Canvas.Clip><PathGeometry Figures="M0,0 H8 V8 H0 Z" Transform="1,0,0,1,2,0"/></Canvas.Clip>
        <Path Fill="{StaticResource ink}" Data="{StaticResource square}"/>
    </Canvas>)";

// A dictionary part is read on its own, so it has to declare the default and the x namespace
// itself.
std::string dictionaryPart(std::string_view entries) {
    return cmnFormat(R"(<ResourceDictionary xmlns="http://schemas.microsoft.com/xps/2005/06" )"
                     R"(xmlns:x="http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key">%s)"
                     "</ResourceDictionary>",
                     entries);
}

// Construction only puts the parts in place. Each test decides when to relate the dictionary to
// the page and when to digest it, because both steps change what the page accepts.
struct RemoteDictionary : testing::Test {
    RemoteDictionary() {
        profile.setColorSpace(kRgbSignature);
        page.addMember(u"/r/d.dict", dictionaryPart(R"(<SolidColorBrush x:Key="ink" Color="ContextColor p.icc 1,0,0"/>
                                                       <PathGeometry x:Key="shape" Figures="M0,0 H8 V8 H0 Z"/>)"));
    }

    const std::string source = R"(<FixedPage.Resources><ResourceDictionary Source="r/d.dict"/></FixedPage.Resources>)";
    // The shape is 8 by 8 and is doubled by the transform, so it inks 16 * 16 = 256 pixels.
    const std::string user =
        R"(<Path Fill="{StaticResource ink}" Data="{StaticResource shape}" RenderTransform="2,0,0,2,4,4"/>)";
    // Must stay above the two references below, whose initialisers put parts into the cache of
    // this page.
    testPage page;
    xpsProfile& profile = page.package().cache().emplace<xpsProfile>(u"/r/p.icc", page.package());
    xpsResourceDict& part = page.package().cache().emplace<xpsResourceDict>(u"/r/d.dict", page.package());
};

}  // namespace

TEST(xamlResources, EachUserGetsTheInnermostEntryUnchanged) {
    testPage page;
    const testPicture picture = page.draw(kBusyPage);
    EXPECT_EQ(picture.count(0xFF0000), 256u);
    EXPECT_EQ(picture.count(0x0000FF), 256u);
    EXPECT_EQ(picture.at(20, 0), 0x0000FFu);
    // Half opacity times a mask of alpha 0x80 leaves about a quarter of the red over white: 255 *
    // 0.75 is 191, or 0xBF, in green and blue. A distance of one allows for rounding.
    EXPECT_LE(testColorDistance(picture.at(4, 20), 0xFFBFBF), 1);
    // The total rules out ink outside the clips. The third clip spans x 2 to 10 and y 0 to 8 in
    // its own units, which doubles to 16 by 16 pixels.
    EXPECT_EQ(picture.inked(), 3 * 256u);
}

TEST(xamlResources, WrittenClonedAndCopiedPagesDrawTheSame) {
    testPage page;
    const testPicture expected = page.draw(kBusyPage);
    std::unique_ptr<xamlFixedPage> original = page.parse(kBusyPage);
    const std::string written = page.write(*original);
    const auto clone = xamlClone(*original);
    const auto copy = xamlCopy(*original);
    // The clone and the copy are used only after this, so neither may lean on the tree it was made
    // from.
    original.reset();

    EXPECT_EQ(page.write(*clone), written);
    // Writing is stable: parsing the written markup and writing it again gives the same text.
    EXPECT_EQ(page.write(*page.parse(written)), written);
    EXPECT_THAT(written, HasSubstr(R"(RenderOptions.EdgeMode="Aliased")"));
    // A copy differs from a clone here: its markup has no dictionaries or references left, yet it
    // must draw the same.
    EXPECT_THAT(page.write(*copy), Not(HasSubstr("Resource")));
    EXPECT_EQ(page.draw(written), expected);
    EXPECT_EQ(page.draw(page.write(*copy)), expected);
    EXPECT_EQ(page.draw(*clone), expected);
}

TEST(xamlResources, ContentOutlivesItsDictionary) {
    testPage page;
    const auto root = page.parse(kBusyPage);
    // References are resolved while parsing, so the nodes keep the brushes and geometries they
    // found even when the page's dictionary is gone.
    root->setResources(nullptr);
    EXPECT_EQ(page.draw(*root), page.draw(kBusyPage));
}

TEST(xamlResources, TrackingDropsWhatNothingUses) {
    testPage page;
    const auto root = page.parse(kBusyPage);
    xamlNode::Track used;
    root->track(used);
    // Of the five entries only "unused" has no user. The outer ink counts as used through the
    // first and the last drawing, although the middle Canvas has an ink of its own.
    EXPECT_EQ(root->resources()->size(), 4u);
    EXPECT_FALSE(root->resources()->lookup(u"unused"));
}

TEST(xamlResources, OnlyTheLastUserOfAPartNamesItAsLastRef) {
    testPage page;
    page.config.lastRefSet(true);
    xpsProfile& profile = page.addPart<xpsProfile>(u"/p.icc", page.package());
    profile.setColorSpace(kRgbSignature);
    const std::string user = R"(<Path Fill="ContextColor /p.icc 1,0,0" Data="M0,0 H8 V8 Z"/>)";
    const auto root = page.parse(user + user);
    // The page's own relationship is a use too.
    profile.seqReset();
    profile.seqNext();

    const std::string written = page.write(*root);
    const size_t mention = written.find(R"(LastRef="/p.icc")");
    ASSERT_NE(mention, written.npos) << written;
    // Behind the start of the last Path, so the second user carries the mention and the first does
    // not.
    EXPECT_GT(mention, written.rfind("<Path"));
    EXPECT_TRUE(page.parse(written)) << page.log.text();
}

TEST_F(RemoteDictionary, ServesPageAfterPageAndGivesItsReferencesBack) {
    ASSERT_TRUE(part.digest()) << page.log.text();
    // Taken after digest(), when the dictionary's own ink already refers to the profile.
    const uint32_t idle = profile.references();
    page.part().relatedAdd(part);
    // Relating the dictionary to a page also counts as a use of the profile its entries need.
    EXPECT_EQ(profile.references(), idle + 1);

    const testPicture first = page.draw(source + user);
    EXPECT_EQ(first.count(0xFF0000), 256u);
    EXPECT_EQ(page.draw(source + user), first);
    {
        const auto root = page.parse(source + user);
        EXPECT_GT(profile.useCount(), 0u);
        const std::string written = page.write(*xamlClone(*root));
        // The page wrote a relative source; it comes back absolute, and the entries stay in their
        // part instead of being repeated in the page.
        EXPECT_THAT(written, HasSubstr(R"(<ResourceDictionary Source="/r/d.dict")"));
        EXPECT_THAT(written, Not(HasSubstr("SolidColorBrush")));
    }
    // The tree that used the entries is gone by now, and the dictionary must still be whole for
    // the next page.
    EXPECT_THAT(page.write(*part.dictionary()), HasSubstr(R"(x:Key="ink")"));

    page.part().relatedRelease();
    EXPECT_EQ(part.references(), 0u);
    EXPECT_EQ(profile.references(), idle);
    // Only erasing the dictionary gives back the reference that its ink held since digest().
    page.package().cache().erase(part);
    EXPECT_EQ(profile.references(), 0u);
}

TEST_F(RemoteDictionary, IsCollectedAsAWholeAndOtherPartsOnce) {
    ASSERT_TRUE(part.digest()) << page.log.text();
    page.part().relatedAdd(part);
    xpsProfile& own = page.addPart<xpsProfile>(u"/own.icc", page.package());
    own.setColorSpace(kRgbSignature);
    const std::string ownUser = R"(<Path Fill="ContextColor /own.icc 1,0,0" Data="M0,0 H8 V8 Z"/>)";
    const auto root = page.parse(source + "<Canvas>" + ownUser + ownUser + "</Canvas>");
    part.seqReset();
    own.seqReset();

    xmlWriter writer(std::make_shared<cmnStreamVector>(), cmnEncoding::Utf8, page.package().namespaces(), false, false);
    xamlStWrite state(writer, page.config, true);
    root->collectParts(state);
    // The profile inside the dictionary is not listed, since the dictionary stands for all it
    // holds. The page's own profile has two users but appears once.
    EXPECT_THAT(state.parts(), testing::UnorderedElementsAre(&part, &own));
}

// The steps build on each other: first no relation, then a relation without digest(), then a
// digested part. Each refusal is reached only because the earlier conditions are met.
TEST_F(RemoteDictionary, Refusals) {
    const auto expectLogged = [&](const char* message) { EXPECT_THAT(page.log.text(), HasSubstr(message)); };
    EXPECT_FALSE(page.parse(source));
    expectLogged("Referenced dictionary does not have relation to page; uri: /r/d.dict");
    page.part().relatedAdd(part);
    EXPECT_FALSE(page.parse(source));
    expectLogged("Referenced remote dictionary has not been parsed");

    ASSERT_TRUE(part.digest());
    const std::string opening = R"(<Canvas.Resources><ResourceDictionary Source="/r/d.dict">)";
    EXPECT_FALSE(page.parse("<Canvas>" + opening + R"(<Canvas x:Key="k"/>)"));
    expectLogged("Cannot add local resources to a remote dictionary reference");
    // A part of this name is in the cache, but it is a profile, so finding the name alone is not
    // enough.
    EXPECT_FALSE(page.parse(R"(<FixedPage.Resources><ResourceDictionary Source="/r/p.icc"/></FixedPage.Resources>)"));
    expectLogged("Failed to find referenced dictionary part; uri: /r/p.icc");

    // The markup is left unclosed after the nested reference, because reading must stop at that
    // point anyway.
    page.addMember(u"/nested.dict", dictionaryPart(R"(<Canvas x:Key="k">)" + opening));
    EXPECT_FALSE(page.addPart<xpsResourceDict>(u"/nested.dict", page.package()).digest());
    expectLogged("Remote resource dictionaries cannot reference other remote resource dictionaries");
    EXPECT_FALSE(page.addPart<xpsResourceDict>(u"/absent.dict", page.package()).digest());
    expectLogged("Failed to locate dictionary part; uri: /absent.dict");
}
