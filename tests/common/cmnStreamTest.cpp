/*
 * Runs the stream classes against plain byte vectors that serve as the model of what a stream
 * should hold. ShortStream usually lies at the bottom of a stack and moves only a few bytes a
 * call, which forces the layers above to repeat their calls and to cope with pieces cut anywhere.
 * The random tests mix seeks, reads, peeks and writes from fixed seeds; the others check single
 * promises, such as when a failed write is reported, what remains after an abort, and how text is
 * converted when its characters are split.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <functional>
#include <random>

#include "common/cmnException.h"
#include "common/cmnOwnership.h"
#include "common/stream/cmnStreamAtomicWrite.h"
#include "common/stream/cmnStreamMem.h"
#include "common/stream/cmnStreamShadow.h"
#include "common/stream/cmnTranscode.h"
#include "support/basic/testFolders.h"

namespace {

using Bytes = std::vector<uint8_t>;
using enum cmnStreamAccess;

// Moves at most `step` bytes a call, does not know its size, and takes no more than `capacity` bytes.
struct ShortStream final : cmnStream {
    // Fills and rewinds the inner stream directly, so the seek counter starts at zero.
    explicit ShortStream(size_t most, const Bytes& content = {}) : cmnStream(Read | Write), step(most) {
        inner.writeAll(content.data(), content.size());
        inner.seekTo(0);
    }
    // Reaching the end is not a failure: the call still returns true, and the End state follows
    // from having got nothing. A later read that gets bytes clears it again.
    bool read(void* buffer, size_t length, size_t& got) override {
        inner.read(buffer, std::min(length, step), got);
        state_.set(cmnStreamState::End, got == 0);
        return true;
    }
    bool write(const void* buffer, size_t length, size_t& written) override {
        // Once the position reaches the capacity the length becomes 0, so the writer sees no
        // progress. The position must not lie beyond the capacity, or the unsigned difference
        // would wrap to a huge number.
        return inner.write(buffer, std::min({length, step, capacity - size_t(inner.tell())}), written);
    }
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override {
        // Counted so that a test can tell a seek served from a buffer from one passed down.
        ++seeks;
        return inner.seek(offset, origin);
    }
    uint64_t tell() const override { return inner.tell(); }

    cmnStreamVector inner;
    size_t step, capacity = SIZE_MAX;
    int seeks = 0;
};

Bytes noise(size_t size, std::mt19937& random) {
    Bytes bytes(size);
    std::ranges::generate(bytes, [&] { return uint8_t(random()); });
    return bytes;
}

// Seeks to `target` from a random origin.
void seekSomehow(cmnStream& stream, size_t target, size_t size, std::mt19937& random) {
    const auto origin = cmnSeekOrigin(random() % 3);
    // The subtraction below may wrap, being unsigned, but the cast turns it back into a negative
    // offset: target 7 from base 10 gives -3.
    const uint64_t base = origin == cmnSeekOrigin::Start ? 0 : origin == cmnSeekOrigin::End ? size : stream.tell();
    ASSERT_EQ(stream.seek(int64_t(target - base), origin), int64_t(target));
}

// The small default size makes the random operations cross buffer borders often.
cmnStreamRef buffered(cmnStreamRef link, cmnStreamAccess access, size_t size = 32) {
    return std::make_shared<cmnStreamBuffered>(std::move(link), access, size);
}

TEST(cmnStream, RandomReadsAgreeWithAVector) {
    std::mt19937 random(1);
    const Bytes content = noise(700, random);
    const testFolder folder;
    folder.write("file", testText(content));
    const VnxResource_t module[] = {{"Type", "name", content.data(), content.size()}, {}};
    const auto shared = std::make_shared<cmnStreamMem>(content);
    ShortStream drained(9, content);

    // Seven ways to serve the same 700 bytes. Two of them shadow one shared stream, so they also
    // show that the position of one does not disturb the other.
    const cmnStreamRef stacks[] = {
        std::make_shared<cmnStreamMem>(drained),
        std::make_shared<cmnStreamResource>(module, u"name", u"Type"),
        std::make_shared<cmnFileStream>(folder.widePath("file"), Read, cmnFileDisposition::OpenExisting),
        buffered(std::make_shared<ShortStream>(5, content), Read),
        buffered(buffered(std::make_shared<ShortStream>(3, content), Read, 50), Read),
        std::make_shared<cmnStreamShadow>(shared),
        buffered(std::make_shared<cmnStreamShadow>(shared), Read),
    };
    std::vector<size_t> positions(std::size(stacks));
    for (int round = 0; round < 20000; ++round) {
        // Operations jump between the stacks, hence a separate position for each.
        const size_t which = random() % std::size(stacks);
        SCOPED_TRACE(which);
        cmnStream& stream = *stacks[which];
        size_t& position = positions[which];
        const unsigned operation = random() % 4;
        if (operation == 0) {
            // Half of the seeks go anywhere, the end at 700 included. The rest stay close: from
            // 100 they reach 91 to 108, which often falls just inside or just outside a buffer.
            position = random() % 2 ? random() % 701
                                    : std::min<size_t>(700, std::max<size_t>(position, 9) - 9 + random() % 18);
            seekSomehow(stream, position, content.size(), random);
            continue;
        }
        const bool peeking = operation == 1;
        // Peeks ask for at most 32 bytes, the size of the smallest buffers here, while reads go up
        // to 89 and so span several fills.
        Bytes bytes(random() % (peeking ? 33 : 90));
        size_t got = 0;
        ASSERT_TRUE(peeking ? stream.peek(bytes.data(), bytes.size(), got)
                            : stream.read(bytes.data(), bytes.size(), got));
        // A short count is accepted only at the end of the content, even above links that give 3
        // or 5 bytes a call.
        ASSERT_EQ(got, std::min(bytes.size(), content.size() - position));
        ASSERT_TRUE(std::equal(bytes.data(), bytes.data() + got, content.data() + position));
        position += peeking ? 0 : got;
        ASSERT_EQ(stream.tell(), position);
    }
}

TEST(cmnStream, RandomWritesAgreeWithAVector) {
    const std::function<cmnStreamRef(cmnStreamRef)> stacks[] = {
        [](cmnStreamRef link) { return buffered(link, Write); },
        [](cmnStreamRef link) { return buffered(std::make_shared<cmnStreamShadow>(link), Write); },
        [](cmnStreamRef link) { return std::make_shared<cmnStreamAtomicWrite>(link); },
        [](cmnStreamRef link) { return buffered(std::make_shared<cmnStreamAtomicWrite>(link), Write); },
    };
    std::mt19937 random(2);
    for (const auto& stack : stacks) {
        const auto link = std::make_shared<ShortStream>(7);
        const cmnStreamRef stream = stack(link);
        Bytes model;
        for (size_t round = 0, position = 0; round < 500; ++round) {
            if (random() % 4 == 0) {
                // The end itself is allowed but nothing after it, so writing never leaves a gap.
                position = random() % (model.size() + 1);
                seekSomehow(*stream, position, model.size(), random);
            }
            const Bytes bytes = noise(random() % 70, random);
            ASSERT_TRUE(stream->writeAll(bytes.data(), bytes.size()));
            // Writing inside the content overwrites and keeps the length; only what passes the end
            // makes it grow.
            model.resize(std::max(model.size(), position + bytes.size()));
            std::ranges::copy(bytes, model.data() + position);
            position += bytes.size();
            ASSERT_EQ(stream->tell(), position);
        }
        // The layers may hold data back until they are closed, so the link is compared only
        // afterwards.
        ASSERT_TRUE(stream->close());
        EXPECT_EQ(link->inner.bytes(), model);
    }
}

TEST(cmnStream, ALinkThatTakesNoMoreFailsTheWriter) {
    const Bytes data(20, 'x');
    const auto full = [] {
        auto link = std::make_shared<ShortStream>(4);
        link->capacity = 10;
        return link;
    };
    for (const cmnStreamRef& stream : {buffered(full(), Write), cmnStreamRef(new cmnStreamAtomicWrite(full()))}) {
        // Twenty bytes for a link that takes ten are still accepted, because they are held in
        // memory first. The failure appears on closing, so a caller has to check that result.
        ASSERT_TRUE(stream->writeAll(data.data(), data.size()));
        EXPECT_FALSE(stream->close());
        EXPECT_EQ(stream->error(), cmnStreamError::Io);
    }
    cmnStreamMem source(data);
    EXPECT_FALSE(cmnStreamVector().copyFrom(source, 0, 0));
    EXPECT_FALSE(full()->copyFrom(source));
    // The copies above have moved the source, so it is rewound first.
    source.seekTo(0);
    cmnStreamVector destination;
    // Asking for 21 of 20 bytes fails, but the bytes that exist are still copied.
    EXPECT_FALSE(destination.copyFrom(source, 21));
    EXPECT_EQ(destination.bytes(), data);
}

TEST(cmnStreamBuffered, Seeks) {
    const auto link = std::make_shared<ShortStream>(100, testBytes("0123456789"));
    const cmnStreamRef stream = buffered(link, Read);
    char c[10];
    ASSERT_TRUE(stream->readExact(c, 10));
    EXPECT_TRUE(stream->atEnd());
    // All ten bytes are still in the buffer, so going back to 7 must not reach the link.
    EXPECT_EQ(stream->seek(-3, cmnSeekOrigin::Current), 7);
    EXPECT_EQ(link->seeks, 0);

    // A refused seek must leave the position alone: the next byte read is the one at 7.
    EXPECT_EQ(stream->seek(99, cmnSeekOrigin::Start), -1);
    ASSERT_TRUE(stream->readExact(c, 1));
    EXPECT_EQ(c[0], '7');
    // Moving back from the end must also clear the end state.
    EXPECT_EQ(stream->seek(-9, cmnSeekOrigin::End), 1);
    EXPECT_FALSE(stream->atEnd());
}

TEST(cmnStreamLinked, RefusesALinkWithoutCommonAccess) {
    // The memory stream can only be read and the buffer asks for writing, so no access remains in
    // common and the constructor throws.
    EXPECT_THAT([] { buffered(std::make_shared<cmnStreamMem>(Bytes()), Write); },
                testing::ThrowsMessage<cmnException>(testing::EndsWith("Incompatible access modes; lam: 1, acm: 2")));
}

TEST(cmnStreamAtomicWrite, AnAbortedStreamLeavesTheTargetAlone) {
    cmnStreamVector target;
    {
        cmnStreamAtomicWrite stream(cmnBorrow(target));
        ASSERT_TRUE(stream.writeAll("abc", 3));
        // The inner scope ends the stream's life before the check, so its destructor must not
        // deliver the bytes either.
        stream.abort();
    }
    EXPECT_TRUE(target.bytes().empty());
}

TEST(cmnFileStream, ReopensWhereItWasWithoutTruncating) {
    const testFolder folder;
    // Create discards the old content once, on this first opening. When hold opens the file again,
    // it must keep "ab" and continue at offset 2, or the result would not be "abcd".
    cmnFileStream file(palToUtf16(folder.write("f", "old content")), Write, cmnFileDisposition::Create);
    ASSERT_TRUE(file.writeAll("ab", 2) && file.unhold());
    EXPECT_FALSE(file.writeAll("x", 1));
    ASSERT_TRUE(file.hold() && file.writeAll("cd", 2) && file.close());
    EXPECT_EQ(testText(testReadFile(folder.path("f"))), "abcd");
}

TEST(cmnFileTempStream, IsPrivateAndGoesWithTheStream) {
    namespace fs = std::filesystem;
    // The temporary lives until the whole expression is done, so the name is already absent while
    // the stream is still open.
    EXPECT_FALSE(fs::exists(palToUtf8(cmnFileTempStream().nameGet())));
    fs::path path;
    {
        const cmnFileTempStream file(cmnFileTempStream::Kind::Named);
        path = palToUtf8(file.nameGet());
        EXPECT_THAT(path.filename().string(), testing::MatchesRegex("zl[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}.tmp"));
        // Nobody but the owner may read or write the file while it exists.
        EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    }
    EXPECT_FALSE(fs::exists(path));
}

// The same text in both encodings, with characters of one to four bytes. Those of four bytes
// become two units in UTF-16, so a split can fall inside a character on either side.
constexpr std::string_view kUtf8 = "aé€\U0001F600b\U0001F601\U0001F602ééz€€€ and a run of plain ASCII after them";
constexpr cmnStringView kUtf16 = u"aé€\U0001F600b\U0001F601\U0001F602ééz€€€ and a run of plain ASCII after them";

TEST(cmnTranscodeUTF8, ReadsRightWhereverTheBytesAreSplit) {
    for (size_t bufferSize = 16; bufferSize < 50; ++bufferSize) {
        for (const size_t units : {2, 3, 100}) {
            // The link gives one byte a call, so each longer character arrives in pieces, and the
            // varying buffer size moves the point where the buffer runs out.
            cmnTranscodeUTF8 stream(std::make_shared<ShortStream>(1, testBytes("\xEF\xBB\xBF" + std::string(kUtf8))),
                                    Read, bufferSize);
            ASSERT_TRUE(stream.bomSkip());
            cmnString text, chunk(units, 0);
            size_t peeked = 0;
            ASSERT_TRUE(stream.peek(chunk.data(), units * 2, peeked));
            // A peek may give less than was asked, but at least three units, or as many as wanted
            // if fewer: 4 bytes for two units, 6 for a hundred.
            EXPECT_GE(peeked, 2 * std::min<size_t>(units, 3));
            EXPECT_EQ(chunk.substr(0, peeked / 2), kUtf16.substr(0, peeked / 2));
            for (size_t got = 0; stream.read(chunk.data(), units * 2, got) && got > 0;) {
                text.append(chunk, 0, got / 2);
            }
            EXPECT_EQ(text, kUtf16) << bufferSize << " " << units;
        }
    }
}

TEST(cmnTranscodeUTF8, WritesRightWhereverTheUnitsAreSplit) {
    // Adds two unpaired surrogates, one before an ordinary letter and one at the very end. Each
    // must become U+FFFD, the last of them only on closing, as its partner could still have come
    // until then.
    const cmnString text = cmnString(kUtf16) + cmnString{0xD800, u'x', 0xD800};
    for (size_t split = 0; split <= text.size(); ++split) {
        const auto link = std::make_shared<ShortStream>(3);
        cmnTranscodeUTF8 stream(link, Write, 16);
        // When the split falls between the halves of a pair, the first half has to wait for the
        // next call.
        ASSERT_TRUE(stream.writeAll(text.data(), split * 2));
        ASSERT_TRUE(stream.writeAll(text.data() + split, (text.size() - split) * 2) && stream.close());
        EXPECT_EQ(testText(link->inner.bytes()), std::string(kUtf8) + "\uFFFDx\uFFFD") << split;
    }
}

TEST(cmnTranscode, Sniffs) {
    // Besides the byte order marks, '<' followed by a zero byte counts as UTF-16. Bytes that
    // decide nothing give Unknown, while an empty stream gives no answer at all.
    const std::pair<Bytes, std::optional<cmnEncoding>> cases[] = {
        {{0xEF, 0xBB, 0xBF}, cmnEncoding::Utf8},
        {{0xFF, 0xFE}, cmnEncoding::Utf16},
        {{'<', 0, '?'}, cmnEncoding::Utf16},
        {{'<', '?', 'x'}, cmnEncoding::Unknown},
        {{0, '<', 0}, cmnEncoding::Unknown},
        {{'<'}, cmnEncoding::Unknown},
        {{}, std::nullopt},
    };
    for (const auto& [bytes, expected] : cases) {
        cmnStreamMem stream(bytes);
        EXPECT_EQ(cmnTranscode::encodingSniff(stream), expected);
    }
}

}  // namespace
