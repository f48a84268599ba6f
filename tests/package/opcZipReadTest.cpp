/*
 * Tests how opcArchiveZip reads ZIP archives, with the same bytes offered through several kinds of
 * source. testZip or the zip command builds an archive, openArchive wraps its bytes, and
 * expectMembers compares lookups, sizes, content and seeks with what was put in. For damage,
 * patched changes one byte at a fixed distance from a signature. Where a testErrorLog is declared
 * first, it collects the events of the test, which then requires silence or a certain message.
 */
#include <cstdlib>

#include "archiveFixtures.h"
#include "common/stream/cmnFileStream.h"
#include "common/stream/cmnStreamBuffered.h"

using testing::HasSubstr;

namespace {

using Members = std::vector<std::pair<cmnString, std::string>>;

Members sampleMembers() {
    // What looks like a descriptor, but for other sizes.
    const std::string decoy = "ab" + std::string("PK\7\10\0\0\0\0\1\0\0\0\1\0\0\0", 16) + std::string(30, 'P');
    return {{u"a.txt", sampleData(100)}, {u"empty", ""}, {u"decoy", decoy}, {u"Long.bin", sampleData(150'000)}};
}

// The first loop asks for names with a leading slash and the second without one; both must lead to
// the same part.
void expectMembers(opcArchive& archive, const Members& members) {
    // Last to first, so that all but one have been walked past; then again, seeking.
    for (auto member = members.rbegin(); member != members.rend(); ++member) {
        EXPECT_TRUE(testReadPart(archive, u"/" + member->first) == member->second) << palToUtf8(member->first);
    }
    for (const auto& [name, data] : members) {
        uint64_t compressedSize = 0, size = 0;
        EXPECT_TRUE(archive.partSize(name, compressedSize, size));
        EXPECT_EQ(size, data.size());
        const cmnStreamRef stream = archive.partOpen(name, kOpcReadRandom);
        // The last seek goes backwards, which a kOpcReadRandom stream must support. For the 100
        // bytes of a.txt the offsets are 100, 66 and 0, and the reads give 0, 34 and 40 bytes.
        for (const size_t offset : {data.size(), data.size() / 3 * 2, size_t(0)}) {
            ASSERT_TRUE(stream->seekTo(offset));
            EXPECT_EQ(readSome(*stream, 40), data.substr(offset, 40));
        }
    }
    // A missing name is an ordinary answer and not an error: callers check afterwards that the log
    // is empty.
    EXPECT_FALSE(archive.partExists(u"/missing"));
    EXPECT_TRUE(archive.checkIntegrity());
}

// Takes the bytes by value, so the caller's archive stays sound for the next case. The last
// occurrence of the signature counts, so PK\1\2 finds the directory record of the last member. The
// signature must occur in the bytes.
std::vector<uint8_t> patched(std::vector<uint8_t> bytes, std::string_view signature, size_t offset, uint8_t value) {
    bytes.at(testText(bytes).rfind(signature) + offset) = value;
    return bytes;
}

TEST(opcZipRead, EveryFormOfMemberFromEverySource) {
    testErrorLog log;
    for (int form = 0; form < 8; ++form) {
        testZip zip;
        for (const auto& [name, data] : sampleMembers()) {
            // The three low bits of form switch the three flags, so eight rounds cover their
            // combinations. Form 5, binary 101, sets the first and the third.
            zip.add(palToUtf8(name), data, {bool(form & 1), bool(form & 2), bool(form & 4)});
        }
        for (const Source source : kAllSources) {
            SCOPED_TRACE(cmnFormat("form %d, source %d", form, source));
            // One round carries a comment of 65535 bytes, the most that the 16-bit length in the
            // end record can state. A search from the back then has to go 65557 bytes to find that
            // record.
            opcArchiveZip archive = openArchive(zip.bytes(std::string(form == 1 ? 65535 : 0, 'c')), source);
            expectMembers(archive, sampleMembers());
            EXPECT_TRUE(archive.partExists(u"/LONG.BIN"));
        }
    }
    EXPECT_EQ(log.text(), "");
}

TEST(opcZipRead, ArchivesOfAnotherTool) {
    testErrorLog log;
    const testFolder folder;
    std::string files;
    for (const auto& [name, data] : sampleMembers()) {
        files += " " + folder.write(palToUtf8(name), data);
    }
    for (const std::string options : {"-0", "-9", "-fd", "-0 -fd", "-fz", "-0 -fz"}) {
        SCOPED_TRACE(options);
        const std::string name = options + ".zip";
        // With -j zip stores bare file names, as expectMembers needs them. The quotes hold
        // together archive names with a space, such as the one for "-0 -fd".
        ASSERT_EQ(std::system(("zip -qj " + options + " '" + folder.path(name) + "'" + files).c_str()), 0);
        opcArchiveZip file(std::make_shared<cmnFileStream>(folder.widePath(name), cmnStreamAccess::Read,
                                                           cmnFileDisposition::OpenExisting),
                           opcZipMode::Read);
        expectMembers(file, sampleMembers());
        for (const Source source : {Source::Spool, Source::Forward}) {
            opcArchiveZip archive = openArchive(testReadFile(folder.path(name)), source);
            expectMembers(archive, sampleMembers());
        }
    }
    EXPECT_EQ(log.text(), "");
}

TEST(opcZipRead, MembersBeyondTheMemoryBudgetsGoToFiles) {
    testErrorLog log;
    Members members;
    testZip zip;
    for (unsigned i = 0; i < 7; ++i) {
        // Members 0, 3 and 6 have 2.5 million bytes and the others 1.8 million, 14.7 million in
        // all. Different seeds make content from the wrong member show.
        members.push_back({cmnFormatW(u"m%u", i), sampleData(i % 3 ? 1'800'000 : 2'500'000, i + 1)});
        zip.add(palToUtf8(members[i].first), members[i].second, {.descriptor = i != 3});
    }
    for (const Source source : {Source::Spool, Source::Forward, Source::ForwardRaw, Source::ForwardOwnFiles}) {
        opcArchiveZip archive = openArchive(zip.bytes(), source);
        expectMembers(archive, members);
    }
}

TEST(opcZipRead, ASpoolIsReadNoFurtherThanALookupNeeds) {
    const std::string large = sampleData(100'000);
    const testZipForm stored{.deflate = false};
    testTrickleStream spool(testZip().add("a", "1").add("b", large, stored).add("c", large, stored).bytes());
    EXPECT_TRUE(opcArchiveZip::isArchive(spool));
    opcArchiveZip archive(cmnBorrow(spool), opcZipMode::Read);

    // The last argument limits how far a lookup may go. With 0 the stream is left alone and only
    // members already met are found. The lookup of b with 1 fails, but it has made a known, so a
    // is then found with 0.
    EXPECT_FALSE(archive.partOpen(u"a", kOpcRead, 0));
    EXPECT_EQ(spool.furthest(), 0u);
    EXPECT_FALSE(archive.partOpen(u"b", kOpcRead, 1));
    EXPECT_TRUE(archive.partOpen(u"a", kOpcRead, 0));
    EXPECT_TRUE(archive.partExists(u"b"));
    // The header of b follows directly behind the tiny a. Since b is stored, reading its data as
    // well would take over 100,000 bytes.
    EXPECT_LT(spool.furthest(), 10'000u);
}

TEST(opcZipRead, TheSizeOfAFileIsKnownBeforeItIsRead) {
    const std::vector<uint8_t> job = testZip().add("a", sampleData(100'000)).bytes();
    const auto file = std::make_shared<cmnStreamMem>(job);
    const opcArchiveZip archive(std::make_shared<cmnStreamBuffered>(file, cmnStreamAccess::Read, 4096),
                                opcZipMode::Read);
    // Nothing has been looked up yet, so this size cannot come from walking the members.
    EXPECT_EQ(archive.knownSize(), job.size());
}

TEST(opcZipRead, AStatedSizeCountsOnlyAsFarAsTheArchiveHasIt) {
    constexpr size_t kSize = 300'000, kTopByteOfStatedSize = 21;
    std::vector<uint8_t> job = testZip().add("a", std::string(kSize, 'a'), {.deflate = false}).bytes();
    // Captures job by reference, so the second call reads the patched bytes. partSize is called
    // only to make the archive meet the member.
    const auto knownSizeOnceMeasured = [&] {
        opcArchiveZip archive(std::make_shared<testTrickleStream>(job), opcZipMode::Read);
        uint64_t stored = 0, size = 0;
        archive.partSize(u"a", stored, size);
        return archive.knownSize();
    };
    EXPECT_GE(knownSizeOnceMeasured(), kSize);
    // The size 300,000 is 0x000493E0 and becomes 0x700493E0, about 1.9 billion, far beyond the end
    // of the archive.
    job[kTopByteOfStatedSize] = 0x70;
    EXPECT_LE(knownSizeOnceMeasured(), job.size());
}

TEST(opcZipRead, ADeflatedStreamSeeksOnlyWithinItsBufferAndToItsEnd) {
    const std::string data = sampleData(100'000);
    for (const bool descriptor : {false, true}) {
        opcArchiveZip archive =
            openArchive(testZip().add("a", data, {.descriptor = descriptor}).add("b", "next").bytes(), Source::Spool);
        const cmnStreamRef stream = archive.partOpen(u"a", kOpcRead);
        readSome(*stream, 1000);
        // Position 900 is still in the buffer after 1000 bytes. Reading 40,000 more pushes the
        // start out of it, so seeking to 0 then fails.
        EXPECT_EQ(stream->seek(-100, cmnSeekOrigin::Current), 900);
        EXPECT_EQ(readSome(*stream, 40'000), data.substr(900, 40'000));
        EXPECT_FALSE(stream->seekTo(0));
        EXPECT_EQ(stream->seek(0, cmnSeekOrigin::End), 100'000);
        EXPECT_EQ(readSome(*stream, 1), "");
        EXPECT_EQ(testReadPart(archive, u"b"), "next");
    }
}

TEST(opcZipRead, ADiscardedMemberIsNotFoundButItsOpenStreamLives) {
    testErrorLog log;
    const std::string data = sampleData(100'000);
    for (const Source source : kAllSources) {
        for (const bool keepRecords : {false, true}) {
            opcArchiveZip archive =
                openArchive(testZip().add("a", data, {.descriptor = true}).add("b", "x").bytes(), source, keepRecords);
            // The stream must carry on alone: first its member is discarded, then the archive is
            // closed, and the remaining 99,990 bytes still come.
            const cmnStreamRef stream = archive.partOpen(u"a", kOpcRead);
            EXPECT_EQ(readSome(*stream, 10), data.substr(0, 10));
            EXPECT_TRUE(archive.partDiscard(u"a"));
            EXPECT_FALSE(archive.partOpen(u"a", kOpcRead));
            EXPECT_FALSE(archive.partDiscard(u"a"));
            // After a discard the check passes only if the records were kept or the archive is
            // Whole.
            EXPECT_EQ(archive.checkIntegrity(), keepRecords || source == Source::Whole);
            archive.close();
            EXPECT_TRUE(readSome(*stream, data.size()) == data.substr(10));
        }
    }
}

TEST(opcZipRead, Zip64ValuesInFixedPlacesBehindAnotherField) {
    // Only the compressed size is marked, but the field holds both sizes.
    const std::string header("PK\3\4\x2D\0\0\0\0\0\0\0\0\0\0\0\0\0\xFF\xFF\xFF\xFF\3\0\0\0\1\0\x19\0a", 31);
    // Behind a five-byte field of another kind, the Zip64 field holds 99 in the place of the
    // uncompressed size and then 3 for the compressed one. A reader that took the first value,
    // because only one size is marked, would look for 99 bytes where there are three.
    const std::string extra("\x99\x99\1\0x\1\0\x10\0\x63\0\0\0\0\0\0\0\3\0\0\0\0\0\0\0", 25);
    opcArchiveZip archive = openArchive(testBytes(header + extra + "abcPK\1\2"), Source::Spool);
    EXPECT_EQ(testReadPart(archive, u"a"), "abc");
}

TEST(opcZipRead, DamageMetWhileWalkingIsRecordedAndThrown) {
    const std::vector<uint8_t> good = testZip().add("a", "text").bytes();
    const std::vector<uint8_t> late = testZip().add("a", "text", {.descriptor = true}).bytes();
    // In a local header, offset 6 holds the flags, with bit 0 for encryption, and offset 8 the
    // method. Behind a one-letter name the extra fields start at 31, so the change there hides the
    // Zip64 sizes. Two bytes are less than a signature, and 20 less than the 30 of a header.
    const std::pair<std::vector<uint8_t>, const char*> cases[] = {
        {testZip().add("a", "").add("A", "").bytes(), "Duplicate archive members not allowed; nm: A"},
        {patched(good, "PK\3\4", 6, 1), "a: Archive encryption is unsupported"},
        {patched(good, "PK\3\4", 8, 12), "a: Unsupported archive compression method; mth: 12"},
        {{good.begin(), good.begin() + 2}, "Unexpected EOS while looking for signature in archive stream"},
        {{good.begin(), good.begin() + 20}, "Invalid archive data encountered"},
        {patched(testZip().add("a", "", {.zip64 = true}).bytes(), "PK\3\4", 31, 2), "Invalid archive data encountered"},
        {patched(late, "PK\7\10", 0, 'X'), "a: Failed to seek to end of archive member"},
        {patched(good, "PK\1\2", 2, 0x41), "Invalid archive data encountered"},
    };
    for (const auto& [bytes, error] : cases) {
        testErrorLog log;
        opcArchiveZip archive = openArchive(bytes, Source::Spool);
        // No case has a member z, so the lookup walks on until it meets the damage. Opening stays
        // outside, as it must not fail yet.
        EXPECT_THROW(archive.partExists(u"z"), cmnException) << error;
        EXPECT_EQ(log.events().size(), 1u);
        EXPECT_THAT(log.text(), HasSubstr(error));
    }
}

TEST(opcZipRead, ACompleteArchiveNeedsASoundDirectory) {
    const std::vector<uint8_t> good = testZip().add("a", "text").bytes();
    const std::vector<uint8_t> wide = testZip().add("a", "text", {.zip64 = true}).bytes();
    // The changes hit the member count in the end record, the encryption flag of a directory
    // record, the signature of the Zip64 locator and the member count in the Zip64 end record.
    // Unlike a spool, a Whole archive fails on opening.
    for (const std::vector<uint8_t>& bytes :
         {patched(good, "PK\5\6", 10, 2), patched(good, "PK\1\2", 8, 1), patched(wide, "PK\6\7", 0, 'X'),
          patched(wide, "PK\6\6", 32, 9), testBytes("short")}) {
        testErrorLog log;
        EXPECT_THROW(openArchive(bytes, Source::Whole), cmnException);
        EXPECT_THAT(log.text(), HasSubstr("Failed to load central directory from archive stream"));
    }
    std::string withSignature = testText(good);
    // A digital signature record may stand between the directory and the end record, and must be
    // passed over.
    withSignature.insert(withSignature.rfind("PK\5\6"), std::string("PK\5\5\3\0sig", 9));
    EXPECT_TRUE(openArchive(testBytes(withSignature), Source::Whole).partExists(u"a"));
}

TEST(opcZipRead, TheIntegrityCheckNamesTheFirstDifference) {
    // Offsets into the directory record of a, where one byte becomes zero. The member x has to
    // come first: the header offset of a first member is 0 already, and the change at 42 would do
    // nothing.
    const std::pair<size_t, const char*> cases[] = {{46, "missing from local records"},
                                                    {10, "compression method mismatch"},
                                                    {24, "data size mismatch"},
                                                    {16, "CRC mismatch"},
                                                    {6, "mismatched version"},
                                                    {13, "mismatched time stamps"},
                                                    {42, "offset mismatch"}};
    for (const auto& [offset, error] : cases) {
        testErrorLog log;
        const std::vector<uint8_t> bytes = testZip().add("x", "").add("a", "text", {.descriptor = true}).bytes();
        EXPECT_FALSE(openArchive(patched(bytes, "PK\1\2", offset, 0), Source::Spool).checkIntegrity());
        EXPECT_EQ(log.events().size(), 1u);
        EXPECT_THAT(log.text(), HasSubstr(error));
    }
}

// Answers the parts that could be read. Damage may only ever show as cmnException.
std::vector<std::string> readWhatIsThere(const std::vector<uint8_t>& bytes, Source source) {
    testErrorLog log;
    std::vector<std::string> parts;
    try {
        opcArchiveZip archive = openArchive(bytes, source);
        for (const cmnStreamAccessFlags access : {kOpcRead, kOpcReadRandom}) {
            for (const char16_t* name : {u"b", u"a", u"c", u"d"}) {
                parts.push_back(testReadPart(archive, name, access));
            }
        }
        archive.partDiscard(u"d");
        archive.checkIntegrity();
    } catch (const cmnException&) {
    }
    return parts;
}

TEST(opcZipRead, TruncatedAndMutatedArchivesReadOrFailCleanly) {
    const std::string data = sampleData(120);
    const std::vector<uint8_t> good = testZip()
                                          .add("a", data, {.deflate = false})
                                          .add("b", data, {.descriptor = true})
                                          .add("c", data, {.deflate = false, .descriptor = true, .zip64 = true})
                                          .add("d/[0].piece", data.substr(0, 50), {.zip64 = true})
                                          .add("d/[1].last.piece", data.substr(50))
                                          .bytes();
    std::mt19937 random(1);
    for (const Source source : kAllSources) {
        // Two ways of access times four names give eight; d is joined from pieces of 50 and 70
        // bytes.
        EXPECT_EQ(readWhatIsThere(good, source), std::vector(8, data));
        for (auto end = good.begin(); end != good.end(); ++end) {
            // Each also holds for an empty list, so a short archive may give nothing, but a part
            // that is given must be complete.
            EXPECT_THAT(readWhatIsThere({good.begin(), end}, source), testing::Each(data));
        }
        for (int round = 0; round < 1500; ++round) {
            std::vector<uint8_t> bytes = good;
            // At most eight bytes are overwritten, from an index no higher than size - 9, so the
            // fill stays inside. Even rounds write a random byte, odd rounds 0xFF.
            const size_t at = random() % (bytes.size() - 8);
            std::fill_n(&bytes[at], size_t(1) << random() % 4, round % 2 ? 0xFF : uint8_t(random()));
            readWhatIsThere(bytes, source);
        }
    }
}

}  // namespace
