#include "archiveFixtures.h"

namespace {

TEST(opcPieceStream, ShuffledPiecesOfTwoPartsReadAlternately) {
    testErrorLog log;
    std::mt19937 random(1);
    std::string content[2];
    std::vector<std::pair<std::string, std::string>> pieces;
    for (unsigned part = 0; part < 2; ++part) {
        for (unsigned i = 0; i < 12; ++i) {
            const std::string data = sampleData(i % 5 ? random() % 50'000 : 0, unsigned(random()));
            pieces.push_back({cmnFormat("p%u/[%u]%s.piece", part, i, i == 11 ? ".last" : ""), data});
            content[part] += data;
        }
    }
    for (const Source source : kAllSources) {
        std::ranges::shuffle(pieces, random);
        testZip zip;
        for (const auto& [name, data] : pieces) {
            zip.add(name, data, {random() % 2 == 0, random() % 2 == 0});
        }
        opcArchiveZip archive = openArchive(zip.bytes(), source);
        const cmnStreamRef streams[] = {archive.partOpen(u"/p0", kOpcRead), archive.partOpen(u"/P1", kOpcRead)};
        std::string read[2];
        for (int turn = 0; turn < 400; ++turn) {
            read[turn % 2] += readSome(*streams[turn % 2], random() % 9000);
        }
        EXPECT_TRUE(read[0] == content[0] && read[1] == content[1]);
        EXPECT_TRUE(streams[0]->atEnd());

        const cmnStreamRef seeking = archive.partOpen(u"p1", kOpcReadRandom);
        for (int turn = 0; turn < 30; ++turn) {
            const size_t offset = turn == 9 ? content[1].size() : random() % content[1].size();
            ASSERT_TRUE(seeking->seekTo(offset));
            EXPECT_TRUE(readSome(*seeking, 20'000) == content[1].substr(offset, 20'000));
        }
        EXPECT_EQ(seeking->seek(1, cmnSeekOrigin::End), -1);
        uint64_t compressedSize = 0, size = 0;
        EXPECT_TRUE(archive.partSize(u"p0", compressedSize, size) && size == content[0].size());
        EXPECT_TRUE(archive.partDiscard(u"p0"));
        EXPECT_FALSE(archive.partExists(u"p0") || archive.partExists(u"p0/[11].last.piece"));
    }
    EXPECT_EQ(log.text(), "");
}

TEST(opcPieceStream, PausesAtAPieceThatHasNotArrived) {
    testZip zip;
    zip.add("p/[0].piece", "").add("p/[1].piece", "ab").add("other", "").add("p/[2].last.piece", "cd");
    opcArchiveZip archive = openArchive(zip.bytes(), Source::Spool);
    const cmnStreamRef stream = archive.partOpen(u"p", kOpcReadArrived);
    char first = 0;
    size_t got = 0;
    EXPECT_TRUE(stream->peek(&first, 1, got) && first == 'a');
    EXPECT_EQ(readSome(*stream, 9), "ab");
    EXPECT_TRUE(stream->pieceNext(1));
    EXPECT_EQ(readSome(*stream, 9), "");
    EXPECT_FALSE(stream->atEnd());
    EXPECT_TRUE(stream->pieceNext(kOpcUnlimitedSteps));
    EXPECT_EQ(readSome(*stream, 9), "cd");
    EXPECT_TRUE(stream->atEnd());
}

TEST(opcPieceStream, AGapInTheNumberingFails) {
    opcArchiveZip archive =
        openArchive(testZip().add("p/[0].piece", "ab").add("p/[2].last.piece", "cd").bytes(), Source::Spool);
    const cmnStreamRef stream = archive.partOpen(u"p", kOpcRead);
    char buffer[4];
    uint64_t size = 0;
    EXPECT_FALSE(stream->readExact(buffer, sizeof buffer));
    EXPECT_EQ(stream->error(), cmnStreamError::Io);
    EXPECT_FALSE(archive.partSize(u"p", size, size));
}

TEST(opcPieceStream, WritesAPiecePerFlush) {
    // In a script "|" flushes and "!" marks the last piece.
    const std::pair<std::string, std::map<cmnString, std::string>> cases[] = {
        {"A|B", {{u"p/[0].piece", "A"}, {u"p/[1].piece", "B"}, {u"p/[2].last.piece", ""}}},
        {"AA||!B", {{u"p/[0].piece", "AA"}, {u"p/[1].last.piece", "B"}}},
        {"!A", {{u"p", "A"}}},
        {"", {{u"p", ""}}},
    };
    for (const auto& [script, members] : cases) {
        cmnStreamVector sink;
        opcArchiveZip archive(cmnBorrow(sink), opcZipMode::Write);
        const cmnStreamRef stream = archive.partCreate(u"/p", true, true);
        for (const char action : script) {
            if (action == '!') {
                stream->markLastPiece();
            } else {
                EXPECT_TRUE(action == '|' ? stream->flush() : stream->writeAll(&action, 1));
            }
        }
        ASSERT_TRUE(stream->close() && archive.close());

        opcArchiveZip back = openArchive(sink.bytes(), Source::Whole);
        EXPECT_EQ(sink.bytes()[sink.bytes().size() - 12], members.size()) << script;
        for (const auto& [name, data] : members) {
            const cmnStringView exactly = name;
            EXPECT_TRUE(back.memberExists({&exactly, 1})) << script;
            EXPECT_EQ(testReadPart(back, name), data);
        }
    }
}

}  // namespace
