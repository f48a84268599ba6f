/*
 * Checks the byte streams, the file helpers and the pixel buffer by exact bytes, values and error
 * codes. The stream tests make several calls on one object, so an expectation depends on the
 * position that earlier calls left, including calls that failed. The last test joins the two
 * halves: a pixel buffer is written to bytes, read back from them, and then refused as those bytes
 * are damaged step by step.
 */
#include "color/core/cmmPixelBuffer.h"
#include "color/core/io/cmmFile.h"
#include "common/cmnFormat.h"
#include "support/basic/testFolders.h"
#include "support/color/testColor.h"

namespace {

using testing::ElementsAre;
using enum cmmStatus_t;

std::string hex(const cmmDigest_t& digest) {
    std::string text;
    for (const uint8_t byte : digest) {
        text += cmnFormat("%02x", unsigned{byte});
    }
    return text;
}

TEST(cmmMd5, GivesTheVectorsOfRfc1321) {
    const std::pair<std::string_view, std::string_view> kVectors[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"a", "0cc175b9c0f1b6a831c399e269772661"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {"message digest", "f96b697d7cb7938d525a2f31aaf161d0"},
        {"abcdefghijklmnopqrstuvwxyz", "c3fcd3d76192e4007dfb496cca67e13b"},
        {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789", "d174ab98d277d9f5a5611c2c9f419d9f"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
         "57edf4a22be3c955ac49da2e2107b67a"},
    };
    for (const auto& [message, digest] : kVectors) {
        cmmMd5Stream stream;
        // A digest is taken between the two halves of the text, so asking for one must not finish
        // or disturb the running hash.
        stream.writeText(message.substr(0, message.size() / 2));
        stream.digest();
        stream.writeText(message.substr(message.size() / 2));
        EXPECT_EQ(hex(stream.digest()), digest) << message;
    }
}

TEST(cmmStream, MemoryIsBigEndianAndBounded) {
    std::array<uint8_t, 10> bytes{};
    cmmMemStream stream = cmmMemStream::writable(bytes);
    stream.write<uint16_t>(0x0102);
    stream.write<float>(1.0f);
    // Six of the ten bytes are used, so five more do not fit. The refused write must leave the
    // last four at zero, not fill them partly.
    EXPECT_EQ(testStatusOf([&] { stream.writeText("12345"); }), WritePastEnd);
    EXPECT_THAT(bytes, ElementsAre(1, 2, 0x3f, 0x80, 0, 0, 0, 0, 0, 0));

    std::array<uint8_t, 4> buffer;
    stream.seek(2, cmmWhence_t::BackFromEnd);
    // Two bytes remain for a read of four. The failure must not move the position, because
    // readSome then still gets both.
    EXPECT_EQ(testStatusOf([&] { stream.read<uint32_t>(); }), ReadPastEnd);
    EXPECT_EQ(stream.readSome(buffer), 2u);
    EXPECT_EQ(testStatusOf([&] { stream.readSome(buffer); }), ReadPastEnd);
    stream.setBase(2);
    stream.seek(0);
    EXPECT_EQ(stream.read<float>(), 1.0f);
    // 2^62 elements of four bytes make 2^64 bytes, which wraps to 0 in 64 bits, so a bound check
    // on the plain product would let this through.
    EXPECT_EQ(testStatusOf([&] { stream.readVector<uint32_t>(uint64_t{1} << 62); }), ReadPastEnd);
}

TEST(cmmStream, AWindowEndsWithItsLengthOrItsParent) {
    const std::vector<uint8_t> bytes = testBytes("0123456789");
    cmmMemStream parent(bytes);
    cmmSubStream inside(parent, 2, 5);
    cmmSubStream overhanging(parent, 8, 100);
    inside.seek(3, cmmWhence_t::BackFromEnd);
    EXPECT_EQ(testText(inside.readVector<uint8_t>(inside.remaining())), "456");
    EXPECT_EQ(testText(overhanging.readVector<uint8_t>(overhanging.remaining())), "89");
}

TEST(cmmFile, CreatesAppendsMovesAndLists) {
    const testFolder root;
    const cmmPath_t folder = cmmPathJoin(cmmPathCreate(root.path()), "new/");
    // The folder does not exist yet, and listing it with true creates it. Only the last level is
    // made: "x/y" fails below because "x" is missing.
    EXPECT_THAT(cmmDirList(folder, true), ElementsAre());
    const cmmPath_t first = cmmPathJoin(folder, "a");
    EXPECT_EQ(testStatusOf([&] { cmmFileStream(first, cmmFileMode_t::Read); }), FileOpen);
    EXPECT_EQ(cmmFileStream(first, cmmFileMode_t::Update).notice(), FileCreated);
    const std::string text(40000, 'x');
    cmmFileStream(first, cmmFileMode_t::Update).writeText(text);
    cmmFileStream(first, cmmFileMode_t::Append).writeText("end");

    cmmFileMove(first, cmmPathJoin(folder, root.path("new/b")));
    EXPECT_THAT(cmmDirList(folder, true), ElementsAre("b"));
    EXPECT_EQ(testText(testReadFile(root.path("new/b"))), text + "end");
    EXPECT_EQ(testStatusOf([&] { cmmFileDelete(first); }), FileDelete);
    EXPECT_EQ(testStatusOf([&] { cmmDirList(cmmPathJoin(folder, "x/y"), true); }), DirectoryCreate);
}

TEST(cmmFile, LineValueCollapsesBlanks) {
    // The blanks after the key are dropped, the two at the end become one, and the value stops at
    // the carriage return.
    EXPECT_EQ(cmmLineValue("GAMMA\t  2.2  \rrest", "GAMMA"), "2.2 ");
    EXPECT_EQ(cmmLineValue("GAIN 1", "GAMMA"), std::nullopt);
}

TEST(cmmPixelBuffer, DerivesSampleSizeAndOrder) {
    EXPECT_EQ(cmmPixelBuffer_t({.channels = 3, .pixelStride = 6}).sampleSize(), 2u);
    // 60 is 5 pixels times 4 channels times 3 bytes, so a stride below the channel count is taken
    // per sample.
    EXPECT_EQ(cmmPixelBuffer_t({.channels = 4, .width = 5, .pixelStride = 3}).rowBytes(), 60u);
    EXPECT_EQ(testStatusOf([] { cmmPixelBuffer_t({.channels = 3}); }), BadArgument);
    const auto orderOf = [](std::vector<uint8_t> order) {
        return cmmPixelBuffer_t({.channels = unsigned(order.size()), .sampleSize = 1, .order = order}).order();
    };
    EXPECT_EQ(orderOf({0, 1, 2}), cmmChannelOrder_t::Identity);
    EXPECT_EQ(orderOf({3, 1, 2, 0}), cmmChannelOrder_t::Reversed);
    EXPECT_EQ(orderOf({0, 2, 1}), cmmChannelOrder_t::Permuted);
    // The MD5 of 3, 5, 2, 1, 3 and 15 in four bytes each, and 2, 1 and 0 in one.
    const uint8_t reversed[] = {2, 1, 0};
    EXPECT_EQ(
        hex(cmmPixelBuffer_t({.channels = 3, .width = 5, .rows = 2, .sampleSize = 1, .order = reversed}).digest()),
        "423e30ee595afe6f56e849bb3fb023a5");
}

TEST(cmmPixelBuffer, SerialisesAndRefusesOtherData) {
    const uint16_t pixel[] = {0x0102, 0x0304, 0x0506};
    const uint8_t order[] = {4, 2, 0};
    const auto buffer = cmmPixelBuffer_t::owning({.channels = 3, .sampleSize = 2, .order = order}, pixel);
    std::vector<uint8_t> bytes = testWritten(buffer);
    // 128 bytes come before the 6 of the pixel. The order is given as byte offsets 4, 2, 0 but
    // stored as sample positions 2, 1, 0.
    ASSERT_EQ(bytes.size(), 134u);
    EXPECT_EQ(cmnByteView(bytes).u32(0), cmnTag("ZEL "));
    EXPECT_EQ(cmnByteView(bytes).u24(32), 0x020100u);
    EXPECT_EQ(cmnByteView(bytes).u16(128), 0x0102);

    const auto read = [&] {
        cmmMemStream stream(bytes);
        return cmmPixelBuffer_t::read(stream);
    };
    EXPECT_EQ(testWritten(read()), bytes);
    bytes[16] = 0x7f;
    EXPECT_EQ(testStatusOf(read), ReadPastEnd);
    // Byte 16 is still damaged, yet the status changes, so the check that gives BadMagic comes
    // before the read that ran past the end.
    bytes[5] = 0;
    EXPECT_EQ(testStatusOf(read), BadMagic);
}

}  // namespace
