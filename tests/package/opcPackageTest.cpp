#include "archiveFixtures.h"

using testing::HasSubstr;
using Type = opcPartType_t;

namespace {

struct Sequence : opcPart {
    using opcPart::opcPart;
    cmnStringView relationType() const override { return kOpcRelationStartPart; }
};

struct LocalCore : opcPartManagedCoreLocal {
    using opcPartManagedCoreLocal::opcPartManagedCoreLocal;
    Type partType() const override { return Type::Png; }
    cmnString nameMake(uint32_t) const override { return u"/local.png"; }
};

struct Factory : opcPartFactory {
    std::unique_ptr<opcPart> create(cmnStringView name, Type type, opcPackage& package) override {
        if (opcIsManagedType(type)) {
            return std::make_unique<opcPartManaged>(name, type, package);
        }
        return std::make_unique<Sequence>(name, type, package);
    }
    std::unique_ptr<opcPart> create(cmnStringView name, cmnStreamRef stream, Type, opcPackage& package) override {
        return std::make_unique<opcPartManagedShell>(name, Type::Png, package, std::make_unique<LocalCore>(stream));
    }
};

Factory factory;

std::string types(const std::string& entries) {
    return "<Types xmlns='http://schemas.openxmlformats.org/package/2006/content-types'>" + entries + "</Types>";
}

std::string dataOf(opcPartManaged& part) {
    std::string data(part.getSize(), '\0');
    EXPECT_TRUE(part.readData(UINT32_MAX, data.data()));
    return data;
}

TEST(opcPart, ResolvesReferences) {
    testOpenPackage open;
    const opcPart base(u"/Documents/1/Doc.fdoc", Type::FixedDocument, open.package);
    EXPECT_EQ(palToUtf8(base.relsNameMake()), "/Documents/1/_rels/Doc.fdoc.rels");

    const std::pair<const char*, const char*> cases[] = {
        {"Pages/1.fpage", "/Documents/1/Pages/1.fpage"},
        {"../../R/f.odttf", "/R/f.odttf"},
        {"../../../f", "fails"},
        {"/a//b/./c", "/a/b/c"},
        {"\\a\\b", "/a/b"},
        {"/a.b./.../c.", "/a.b/c."},
        {"/a/b%20%61", "/a/b%20%61"},
        {"/a/b%41", "fails"},
        {"/a%2fb", "fails"},
        {"/%C3%a9", "/%C3%a9"},
        {"/%C3x", "fails"},
        {"/%C3%41", "fails"},
        {"/b[1]%zz", "/b%5B1%5D%25zz"},
        {"/a b", "fails"},
        {"/a#b", "fails"},
        {"/\xC3\xA9", "fails"},
        {"", "fails"},
    };
    for (const auto& [reference, expected] : cases) {
        cmnString name;
        EXPECT_EQ(base.resolvePartUri(palToUtf16(reference), name) ? palToUtf8(name) : "fails", expected) << reference;
    }
}

TEST(opcContentTypes, ReadsPiecesOnlyAsFarAsEachQuestionNeeds) {
    const std::string xml = types(
        "<Default Extension='PNG' ContentType='image/png'/><Override PartName='/o.png' ContentType='image/jpeg'/>"
        "<Default Extension='dir' ContentType='Image/PNG'/><Override PartName='/late' ContentType='image/tiff'/>");
    const size_t cut = xml.find("late");
    testPackage content;
    content.piece("/[Content_Types].xml", 0, false, "").piece("/[Content_Types].xml", 1, false, xml.substr(0, cut));
    content.part("/between", "").piece("/[Content_Types].xml", 2, true, xml.substr(cut));
    testOpenPackage open(std::make_shared<testTrickleStream>(content.bytes()), opcZipMode::Read);

    const auto typeOf = [&](cmnStringView name) {
        Type type{};
        return open.package.contentTypes().typeLookup(name, type) ? std::optional(type) : std::nullopt;
    };
    EXPECT_EQ(typeOf(u"/a/b.Png"), Type::Png);
    EXPECT_EQ(typeOf(u"/O.png"), Type::Jpeg);
    EXPECT_EQ(typeOf(u"/a.dir"), Type::Other);
    EXPECT_FALSE(open.archive.partOpen(u"/between", kOpcRead, 0));
    EXPECT_EQ(typeOf(u"/late"), Type::Tiff);
    EXPECT_EQ(typeOf(u"/a.dir/file"), std::nullopt);
    EXPECT_EQ(open.log.text(), "");
}

TEST(opcPackage, ALargeJobMayKeepMore) {
    constexpr uint64_t kKept = 130 << 20;
    EXPECT_THROW(testOpenPackage().package.keep(kKept), cmnException);
    testPackage large({.deflate = false});
    EXPECT_NO_THROW(testOpenPackage(large.part("/a", std::string(100'000, 'a'))).package.keep(kKept));
}

TEST(opcContentTypes, RefusesMalformedParts) {
    const std::string png = "<Default Extension='png' ContentType='image/png'";
    const std::pair<std::string, const char*> cases[] = {
        {types("<Default Extension='t' ContentType='text/plain; charset=utf-8'/>"), "Malformed content type [RFC2616]"},
        {types(png + "/><Default Extension='PNG' ContentType='a/b'/>"), "Failed to add Default content type"},
        {types("<Override ContentType='a/b'/>"), "Required attribute missing; nm: PartName"},
        {types(png + "><Override/></Default>"), "Unexpected element at scope; nm: Types"},
        {types(png + "></Override>"), "Expecting close for Default element but encountered Override"},
        {types("<Other/>"), "Unexpected element; nm: Other"},
        {"<Types/>", "Invalid element encountered; nm: Types, ns: <nul>"},
        {types("").insert(6, " a=''"), "Unexpected attribute for Types element"},
        {types("").substr(0, 20), "Unexpected EOF reading from stream"},
    };
    for (const auto& [xml, error] : cases) {
        testOpenPackage open(testPackage().part("/[Content_Types].xml", xml));
        EXPECT_FALSE(open.package.digest());
        EXPECT_THAT(open.log.text(), HasSubstr(error));
    }
}

TEST(opcRoot, FindsTheStartPartAndChecksThePackageRelationships) {
    const testRelationship start{kOpcRelationStartPart, "s.fdseq"};
    const testRelationship thumbnail{kOpcRelationThumbnail, "/t.png"};
    const testRelationship discard{kOpcRelationDiscardControl, "/d.dc"};
    const auto rels = testRelationshipsXml;
    const auto edited = [&](std::string_view from, std::string_view to) {
        std::string xml = rels({start, thumbnail});
        return xml.replace(xml.find(from), from.size(), to);
    };
    const std::pair<std::string, std::string> cases[] = {
        {rels({thumbnail, discard, {u"other", "/t.png"}, start}), ""},
        {edited("fixedrep", "FixedRep"), ""},
        {edited("R1", "r0"), ""},
        {edited("R1", "R0"), "Duplicate relationship Ids are not allowed; id: R0"},
        {edited("R1", "R 1"), "Malformed relationship Id; id: R 1"},
        {edited("Id=", "TargetMode='Internal' Id="), "Unexpected attribute; nm: TargetMode"},
        {edited("/>", "><Relationship/>"), "Unexpected element; nm: Relationship"},
        {edited("s.fdseq", "../s.fdseq"), "Could not resolve part name from referencing part"},
        {edited("s.fdseq", "s.what"), "Failed to resolve content type for referenced part; uri: /s.what"},
        {edited("s.fdseq", "s.fpage"), "[M2.14a]"},
        {edited("t.png", "t.tif"), "[M2.37a]"},
        {edited("t.png", "missing.png"), "[M2.77b]"},
        {rels({thumbnail, thumbnail}), "[M2.36a]"},
        {rels({{u"other", "/_rels/.rels"}}), "[M1.25a]"},
        {rels({start, start}), "Multiple fixed document sequences not allowed"},
        {rels({discard, discard}), "Package has existing discard control; uri: /d.dc"},
        {rels({thumbnail}), "/: Failed to retrieve a FixedDocument sequence relationship"},
        {rels({start}).substr(0, 90), "/: Cannot advance to next piece in part stream;"},
    };
    for (const auto& [xml, error] : cases) {
        testOpenPackage open(testPackage({.deflate = false}).part("/_rels/.rels", xml).part("/t.png", ""), &factory);
        open.settings.settings().obeyDiscards = true;
        EXPECT_EQ(open.package.digest(), error.empty()) << xml;
        EXPECT_THAT(open.log.text(), HasSubstr(error));
        EXPECT_TRUE(!error.empty() || open.package.root().startPart()->name() == u"/s.fdseq");
    }

    testOpenPackage ignoring(testPackage().relationships("/", {start, discard}), &factory);
    EXPECT_TRUE(ignoring.package.digest());
    EXPECT_FALSE(ignoring.package.root().discardControl());
}

TEST(opcRoot, AnInterleavedJobOpensBeforeItsPagesArrive) {
    const std::vector<uint8_t> job =
        testPackage({.deflate = false}).interleaved().page(testPageMarkup(1, 1, std::string(100'000, ' '))).bytes();
    testTrickleStream spool(job, {.arrived = 10'000});
    testOpenPackage open(cmnBorrow(spool), opcZipMode::Read, &factory);
    EXPECT_TRUE(open.package.digest()) << open.log.text();
}

TEST(opcPackage, AWrittenPackageReadsBack) {
    testOpenPackage source(testPackage().part("/old.png", "pixels"), &factory);
    opcPartManaged& image = *source.cache.lookup(u"/old.png", Type::Png, source.package);
    opcPartManaged& local = *source.cache.createFromData(u"/local.png", u"bG9jYWw=", Type::Png, source.package);
    image.nameSet(u"/new.png");
    EXPECT_EQ(source.cache.find(u"/old.png"), &image);

    cmnStreamVector sink;
    {
        testOpenPackage target(cmnBorrow(sink), opcZipMode::Write);
        opcPackage& package = target.package;
        package.root().startPartSet(factory.create(u"/R&D.seq", Type::FixedDocumentSequence, package));
        opcPart page(u"/p/1.fpage", Type::FixedPage, package), bare(u"/2.fpage", Type::FixedPage, package);
        page.relatedFirstSet(nullptr);
        page.relatedAdd(image);
        target.settings.settings().noEmptyRels = true;
        EXPECT_TRUE(package.contentTypes().addStandardDefaults());
        EXPECT_TRUE(package.contentTypes().addOverride(Type::FixedDocumentSequence, u"/R&D.seq"));
        EXPECT_TRUE(image.write(package) && image.write(package) && local.write(package));
        EXPECT_TRUE(page.relationsWrite(package) && bare.relationsWrite(package));
        EXPECT_TRUE(package.root().write(package) && package.contentTypes().write(package) && target.archive.close());
    }

    testOpenPackage back(std::make_shared<cmnStreamMem>(sink.bytes()), opcZipMode::Read, &factory);
    ASSERT_TRUE(back.package.digest()) << back.log.text();
    EXPECT_TRUE(back.package.root().startPart()->name() == u"/R&D.seq");
    EXPECT_EQ(testReadPart(back.archive, u"/new.png"), "pixels");
    EXPECT_EQ(testReadPart(back.archive, u"/local.png"), "local");
    EXPECT_FALSE(back.archive.partExists(u"/_rels/2.fpage.rels"));
    EXPECT_EQ(testReadPart(back.archive, u"/p/_rels/1.fpage.rels"),
              "\xEF\xBB\xBF<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
              "<Relationships xmlns=\"http://schemas.openxmlformats.org/package/2006/relationships\">"
              "<Relationship Target=\"/new.png\" Id=\"R1\" "
              "Type=\"http://schemas.microsoft.com/xps/2005/06/required-resource\" /></Relationships>");
}

TEST(opcPartCache, FindsPartsByNameAndType) {
    testOpenPackage open(testPackage().part("/a.png", "pixels"), &factory);
    opcPartManaged* image = open.cache.lookup(u"/a.png", Type::Png, open.package);
    EXPECT_EQ(dataOf(*image), "pixels");
    EXPECT_EQ(open.cache.lookup(u"/A.PNG", Type::Png, open.package), image);
    EXPECT_FALSE(open.cache.lookup(u"/a.png", Type::Jpeg, open.package));
    EXPECT_FALSE(open.cache.lookup(u"/p.fpage", Type::FixedPage, open.package));
    EXPECT_FALSE(open.cache.find(open.cache.emplace<opcPartManaged>(u"", Type::Png, open.package).name()));
    EXPECT_EQ(open.cache.lookup(u"a.png", Type::Png, open.package), image);
    const opcPartManaged& internal = open.cache.emplace<opcPartManaged>(u"@own", Type::Png, open.package);
    EXPECT_NE(open.cache.lookup(u"@own", Type::Png, open.package), &internal);

    auto& newer = open.cache.emplace<opcPartManaged>(u"/a.png", Type::Png, open.package);
    EXPECT_EQ(open.cache.find(u"/a.png"), &newer);
    open.cache.erase(newer);
    EXPECT_EQ(open.cache.find(u"/a.png"), image);

    EXPECT_THROW(open.cache.lookup(u"/missing.png", Type::Png, open.package)->getSize(), cmnException);
    EXPECT_THAT(open.log.text(), HasSubstr("Failed to get package part size; uri: /missing.png"));
}

TEST(opcPartCache, EmbeddedDataIsSharedOnlyWhenEqual) {
    testOpenPackage open(testPackage(), &factory);
    const auto embed = [&](cmnStringView base64, Type type) {
        return open.cache.createFromData(u"@key", base64, type, open.package);
    };
    opcPartManaged* one = embed(u"b25l", Type::Png);
    opcPartManaged* two = embed(u"dHdv", Type::Png);
    EXPECT_EQ(dataOf(*one) + dataOf(*two), "onetwo");
    EXPECT_EQ(open.cache.find(two->name()), two);
    EXPECT_EQ(embed(u"b2\r\n5l", Type::UnknownImage), one);
    EXPECT_EQ(embed(u"dHdv", Type::Png), two);
    EXPECT_FALSE(embed(u"b25l", Type::Font));
}

TEST(opcPartManaged, DiscardsAtTheLastRelease) {
    testOpenPackage open(testPackage().part("/a.png", "").part("/b.png", ""), &factory);
    const auto lookup = [&](cmnStringView name) { return open.cache.lookup(name, Type::Png, open.package); };
    EXPECT_TRUE(lookup(u"/b.png")->discardMark());
    EXPECT_FALSE(open.archive.partExists(u"/b.png"));

    opcPartManaged& missing = *lookup(u"/missing.png");
    {
        opcPart page(u"/p", Type::FixedPage, open.package);
        for (const char16_t* name : {u"/a.png", u"/a.png", u"/missing.png"}) {
            page.relatedAdd(*lookup(name));
        }
        EXPECT_EQ(lookup(u"/a.png")->references(), 1u);
        EXPECT_TRUE(lookup(u"/a.png")->discardMark() && missing.discardMark());
        EXPECT_FALSE(lookup(u"/a.png"));
        EXPECT_TRUE(open.archive.partExists(u"/a.png"));
    }
    EXPECT_FALSE(open.archive.partExists(u"/a.png"));
    EXPECT_THAT(open.log.text(), HasSubstr("Failed to discard part after last release; uri: /missing.png"));
    missing.addRef();
    EXPECT_THROW(missing.release(), cmnException);
}

TEST(opcPartCache, ClearingAPackageDeletesUsersBeforeWhatTheyUse) {
    struct Noted : opcPartManaged {
        Noted(Type type, opcPackage& package, std::vector<Type>& deleted)
            : opcPartManaged(u"/noted", type, package), deleted(deleted) {}
        ~Noted() override {
            deleted.push_back(type());
            EXPECT_EQ(references(), 0u);
        }
        std::vector<Type>& deleted;
    };
    std::vector<Type> deleted;
    testOpenPackage open(testPackage(), &factory);
    opcPartManaged* staying = open.cache.lookup(u"/a.png", Type::Png, open.package);
    {
        opcPackage other(open.archive, open.settings, open.cache, open.namespaces, open.log, open.progress);
        auto& image = open.cache.emplace<Noted>(Type::Png, other, deleted);
        auto& dictionary = open.cache.emplace<Noted>(Type::ResourceDictionary, other, deleted);
        open.cache.emplace<Noted>(Type::IccProfile, other, deleted).relatedAdd(dictionary);
        dictionary.relatedAdd(image);
        dictionary.relatedAdd(*staying);
    }
    EXPECT_THAT(deleted, testing::ElementsAre(Type::ResourceDictionary, Type::Png, Type::IccProfile));
    EXPECT_EQ(open.cache.size(), 1u);
    EXPECT_EQ(staying->references(), 0u);
}

}  // namespace
