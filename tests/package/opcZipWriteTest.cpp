/*
 * Tests what opcArchiveZip writes by reading it back with the same class and by running the unzip
 * command on it. Members come from memory through partStore, from another archive through
 * partCopy, or through the stream that partCreate returns. The directory is written at the end, so
 * content is judged only after close() or after the archive is destroyed. A sink that counts and
 * one of 100 bytes serve where only amounts or failures matter.
 */
#include <cstdlib>

#include "archiveFixtures.h"
#include "common/cmnByteView.h"

using testing::HasSubstr;

namespace {

bool store(opcArchive& archive, cmnStringView name, std::string_view data, bool compress) {
    cmnStreamMem source(data.data(), data.size());
    return archive.partStore(source, name, compress);
}

// Asks an independent reader: -t tests the members, -qq keeps it quiet, and only exit status 0
// counts.
bool passesUnzip(const std::vector<uint8_t>& bytes) {
    const testFolder folder;
    return std::system(("unzip -tqq " + folder.write("a.zip", testText(bytes))).c_str()) == 0;
}

// Counts bytes and keeps none.
struct NullSink : cmnStream {
    NullSink() : cmnStream(cmnStreamAccess::Write) {}
    bool write(const void*, size_t length, size_t& written) override {
        // Assigns from the right: written gets the length, and the position grows by it, which the
        // tests follow through tell().
        position_ += written = length;
        return true;
    }
};

TEST(opcZipWrite, CreatedAndCopiedMembersReadBack) {
    testErrorLog log;
    const std::string data = sampleData(100'000);
    const std::vector<uint8_t> original = testZip()
                                              .add("stored", data, {.deflate = false, .descriptor = true})
                                              .add("deflated", data, {.descriptor = true})
                                              .add("pieces/[0].piece", data.substr(0, 9))
                                              .add("pieces/[1].last.piece", data.substr(9))
                                              .bytes();
    for (const bool lateHeaders : {false, true}) {
        for (const Source source : {Source::Whole, Source::Spool, Source::Forward, Source::ForwardRaw}) {
            cmnStreamVector sink;
            opcArchiveZip from = openArchive(original, source);
            opcArchiveZip to(cmnBorrow(sink), opcZipMode::Write, opcZipOptions{.lateHeaders = lateHeaders});
            std::vector<cmnString> names;
            for (const bool compress : {true, false}) {
                // The names end in 1 or 0, the value of compress, and the size check below goes by
                // that digit. The empty members stay out of names, since they can neither equal
                // data nor get smaller.
                EXPECT_TRUE(store(to, names.emplace_back(cmnFormatW(u"/new%u", compress)), data, compress));
                EXPECT_TRUE(store(to, cmnFormatW(u"empty%u", compress), "", compress));
                for (const char16_t* name : {u"stored", u"deflated", u"pieces"}) {
                    EXPECT_TRUE(
                        to.partCopy(from, name, names.emplace_back(cmnFormatW(u"%s%u", name, compress)), compress));
                }
            }
            EXPECT_FALSE(to.partCopy(from, u"missing", u"x", true));
            ASSERT_TRUE(to.close());

            EXPECT_TRUE(passesUnzip(sink.bytes()));
            // Byte 6 of the first local header holds the flags. Bit 3, value 8, says that CRC and
            // sizes follow the data.
            EXPECT_EQ(cmnByteView(sink.bytes()).u16le(6), lateHeaders ? 8 : 0);
            opcArchiveZip back = openArchive(sink.bytes(), Source::Spool);
            for (const cmnString& name : names) {
                uint64_t compressedSize = 0, size = 0;
                EXPECT_TRUE(testReadPart(back, name) == data && back.partSize(name, compressedSize, size));
                EXPECT_EQ(compressedSize < size, name.ends_with(u'1'));
            }
            EXPECT_TRUE(back.checkIntegrity());
        }
    }
    EXPECT_EQ(log.text(), "");
}

TEST(opcZipWrite, TheCommentIsPaddedUtf16AndMustFit) {
    cmnStreamVector sink;
    {
        // There is no close(): the end record checked below is written when the archive goes out
        // of scope.
        opcArchiveZip archive(cmnBorrow(sink), opcZipMode::Write);
        EXPECT_TRUE(archive.commentSet(u"job", 256));
        EXPECT_FALSE(archive.commentSet(cmnString(32767, u'x'), 0));
    }
    // The length 256 is stored as a zero byte and then 1. The text takes five bytes up to its last
    // non-zero one, and 251 zeros fill the rest. The refused second text leaves this comment as it
    // was.
    EXPECT_EQ(testText(sink.bytes()),
              "PK\5\6" + std::string(17, '\0') + "\1" + std::string("j\0o\0b", 5) + std::string(251, '\0'));
}

TEST(opcZipWrite, ManyMembersGetZip64EndRecords) {
    cmnStreamVector sink;
    opcArchiveZip archive(cmnBorrow(sink), opcZipMode::Write);
    // A 16-bit count of 65535 refers the reader to the Zip64 records, so this is the smallest
    // number of members that needs them.
    for (unsigned i = 0; i < 65535; ++i) {
        ASSERT_TRUE(archive.partCreate(cmnFormatW(u"%u", i), false, false)->close());
    }
    ASSERT_TRUE(archive.close());
    // The tail is made of the Zip64 end record with 56 bytes, its locator with 20 and the end
    // record with 22, which is 98.
    EXPECT_EQ(testText(sink.bytes()).substr(sink.bytes().size() - 98, 4), "PK\6\6");
    EXPECT_TRUE(openArchive(sink.bytes(), Source::Whole).partExists(u"65534"));
    EXPECT_TRUE(passesUnzip(sink.bytes()));
}

TEST(opcZipWrite, ARefusedNameWritesNothing) {
    testErrorLog log;
    NullSink sink;
    opcArchiveZip from = openArchive(testZip().add("a", "text").bytes(), Source::Whole);
    opcArchiveZip to(cmnBorrow(sink), opcZipMode::Write);
    ASSERT_TRUE(store(to, u"/name", "x", true));
    const uint64_t written = sink.tell();

    // Neither case nor a leading slash tells names apart. A duplicate gives false, while a name
    // that is too long, or opening a part for reading in Write mode, throws.
    EXPECT_FALSE(to.partCreate(u"NAME", false, true));
    EXPECT_FALSE(to.partCopy(from, u"a", u"Name", true));
    EXPECT_THROW(to.partCreate(cmnString(260, u'n'), false, true), cmnException);
    EXPECT_THROW(to.partOpen(u"name", kOpcRead), cmnException);
    EXPECT_EQ(sink.tell(), written);
    EXPECT_THAT(log.text(), HasSubstr("Duplicate archive members not allowed; nm: Name"));
}

TEST(opcZipWrite, ASinkThatFillsUpFailsTheMemberAndTheArchive) {
    for (const bool lateHeaders : {false, true}) {
        cmnStreamMem sink(std::vector<uint8_t>(100), cmnStreamAccess::Write);
        opcArchiveZip archive(cmnBorrow(sink), opcZipMode::Write, opcZipOptions{.lateHeaders = lateHeaders});
        const cmnStreamRef member = archive.partCreate(u"a", false, true);
        const std::string data = sampleData(3000);
        // The write still succeeds, although the sink has room for only 100 bytes. The failure
        // shows when the member is closed, and it then fails the archive too.
        EXPECT_TRUE(member->writeAll(data.data(), data.size()));
        EXPECT_FALSE(member->close());
        EXPECT_EQ(member->error(), cmnStreamError::Io);
        EXPECT_FALSE(archive.close());
    }
}

TEST(opcZipWrite, AMemberCannotReachFourGigabytes) {
    NullSink sink;
    opcArchiveZip archive(cmnBorrow(sink), opcZipMode::Write);
    const cmnStreamRef member = archive.partCreate(u"a", false, false);
    const std::vector<uint8_t> block(1 << 20);
    size_t blocks = 0;
    while (blocks < 5000 && member->writeAll(block.data(), block.size())) {
        ++blocks;
    }
    // With 4096 blocks the member would have 4,294,967,296 bytes, one more than a 32-bit size can
    // hold, so that block is refused. The bound of 5000 ends the loop if it is not.
    EXPECT_EQ(blocks, 4095u);
    EXPECT_FALSE(archive.close());
}

}  // namespace
