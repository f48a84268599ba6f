/*
 * Sends small XPS jobs, and data that is not XPS, through the filter in one process and checks the
 * printed data, the event text and the class factory. squares builds most of the jobs, a
 * testTrickleStream feeds their bytes in, and testPrinter runs the filter and returns a
 * testPrintout. Where a test must see, refuse or slow down the output, it passes a Port, whose
 * hook runs before each block is taken. The XpsProcess tests hand a package to print instead, and
 * look at how a failed job ends.
 */
#include "filter/xpsFilter.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "common/stream/cmnStreamMem.h"
#include "support/basic/testFolders.h"
#include "support/image/testImageFiles.h"
#include "support/job/testTicket.h"
#include "support/package/testTrickleStream.h"
#include "support/print/testPrinter.h"

namespace {

using testing::HasSubstr;

// Pages of one square inch, with a square in each colour.
testPackage squares(std::initializer_list<const char*> colors, bool interleaved = false, size_t padding = 0,
                    int dpi = 96) {
    // Padding must keep its size in the spool, so it turns compression off; thousands of equal
    // spaces would otherwise deflate to almost nothing.
    testPackage job({.deflate = padding == 0, .descriptor = interleaved && padding == 0});
    if (interleaved) {
        job.interleaved();
    }
    // At the default 96 dpi one unit of the markup is one pixel, so the square from 30 to 60
    // covers 30 * 30 = 900 pixels.
    job.jobTicket(testTicket(testResolution(dpi))).document(testTicket(""));
    for (const char* color : colors) {
        job.page(
            testPageMarkup(
                96, 96, cmnFormat("<Path Fill='%s' Data='M30,30 H60 V60 H30 Z'/>", color) + std::string(padding, ' ')),
            {}, testTicket(""));
    }
    return job;
}

// Calls `onWrite` before it takes each block; false fails the write.
struct Port final : cmnStream {
    explicit Port(std::function<bool()> hook) : cmnStream(cmnStreamAccess::Write), onWrite(std::move(hook)) {}
    bool write(const void*, size_t length, size_t& written) override {
        // A refused block counts as not taken at all: written becomes 0 and the position stays, so
        // tell() gives just the bytes that were accepted.
        written = onWrite() ? length : 0;
        position_ += written;
        return written == length;
    }
    std::function<bool()> onWrite;
};

TEST(xpsFilter, AnInterleavedSpoolThatTricklesInPrintsLikeThePlainOne) {
    testPrinter printer;
    testTrickleStream plain(squares({"#FF0000", "#0000FF"}).bytes());
    // Seven bytes are fewer than the 30 of a zip local header, so no header arrives in one piece.
    testTrickleStream pieces(squares({"#FF0000", "#0000FF"}, true).bytes(), {.chunk = 7});
    const testPrintout expected = printer.filter(plain), got = printer.filter(pieces);
    ASSERT_TRUE(expected.succeeded && got.succeeded) << expected.events << got.events;
    const std::vector<testPicture> sides = got.sides();
    ASSERT_EQ(sides.size(), 2u);
    EXPECT_EQ(sides[0].count(0xFF0000), 900u);
    // Column 30 and row 59 are the first column and the last row inside the square, so this also
    // catches a shift by one pixel.
    EXPECT_EQ(sides[1].at(30, 59), 0x0000FFu);
    EXPECT_TRUE(got.data == expected.data);
}

TEST(xpsFilter, PrinterDataFlowsBeforeTheSpoolHasEnded) {
    // Six pages with 100,000 bytes of padding each make a spool of over 600,000 bytes, long enough
    // to tell early output from output that waits for the end.
    const std::vector<uint8_t> bytes =
        squares({"#111111", "#222222", "#333333", "#444444", "#555555", "#666666"}, true, 100000, 600).bytes();
    testTrickleStream spool(bytes);
    uint64_t readAtFirstWrite = UINT64_MAX;
    // The smallest value of furthest() is the one seen at the first write, as reading only moves
    // on. The comma then yields true, so that the write is accepted.
    Port port([&] { return readAtFirstWrite = std::min(readAtFirstWrite, spool.furthest()), true; });
    EXPECT_TRUE(testPrinter().filter(spool, &port).succeeded);
    EXPECT_LT(readAtFirstWrite, bytes.size() * 3 / 4);
}

TEST(xpsFilter, OtherDataIsCopiedThrough) {
    // The sizes are an empty spool, one shorter than the four bytes of a zip signature, and one
    // that needs many reads.
    for (const size_t size : {0, 3, 200000}) {
        std::vector<uint8_t> bytes(size);
        // The pattern repeats every 251 bytes, which does not divide the chunk of 1000, so a lost,
        // repeated or swapped chunk changes the data.
        std::ranges::generate(bytes, [next = 0]() mutable { return uint8_t(next++ % 251); });
        testTrickleStream spool(bytes, {.chunk = 1000});
        const testPrintout out = testPrinter().filter(spool);
        EXPECT_TRUE(out.succeeded);
        EXPECT_TRUE(out.data == bytes);
    }
}

TEST(xpsFilter, AWriterThatFailsAtAnyPointFailsTheJob) {
    const std::vector<uint8_t> job = squares({"#FF0000", "#00FF00", "#0000FF"}).bytes();
    // Each round prints the whole job again and lets one more write through. For a job of N
    // writes, rounds 0 to N - 1 meet a refusal and must fail; round N meets none, must succeed and
    // ends the loop.
    for (int good = 0;; ++good) {
        testTrickleStream spool(job);
        int writes = 0;
        Port port([&] { return writes++ < good; });
        const testPrintout out = testPrinter().filter(spool, &port);
        EXPECT_EQ(out.succeeded, writes <= good);
        if (writes <= good) {
            // A job that wrote nothing would pass in round 0 without having tested a failure.
            ASSERT_GT(good, 0);
            break;
        }
        EXPECT_THAT(out.events, HasSubstr("Failed to write to spool stream"));
    }
}

TEST(xpsFilter, ShutdownInMidJobStopsItQuietly) {
    testPackage job;
    for (int i = 0; i < 2000; ++i) {
        job.page(testPageMarkup(96, 96, "<Path Fill='#000000' Data='M0,0 H60 V60 Z'/>"));
    }
    testTrickleStream spool(job.bytes());
    IPrintPipelineFilter* filter = nullptr;
    std::future<palResult> shutdown;
    Port port([&] {
        // The first write starts the shutdown on another thread, while this one is still inside
        // the filter's write. The future is valid from then on, so later writes do not start a
        // second one.
        if (!shutdown.valid()) {
            shutdown = std::async(std::launch::async, [&] { return filter->ShutdownOperation(); });
        }
        // A slow printer, so that the job cannot outrun that thread on a busy machine.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        return true;
    });
    // The first hook stores the filter before the port needs it. The second waits for the other
    // thread and checks its result, which needs a future, so at least one write must have come
    // before.
    const testPrintout out = testPrinter().filter(
        spool, &port, [&](IPrintPipelineFilter& object) { filter = &object; },
        [&] { EXPECT_EQ(shutdown.get(), kPalSuccess); });
    EXPECT_EQ(out.events, "");
    // A page of 96 * 96 pixels at 3 bytes is 27,648 bytes, so the job must have stopped before
    // half of its 2000 pages were out.
    EXPECT_LT(port.tell(), 1000u * 96 * 96 * 3);
}

TEST(xpsFilter, TwoJobsOnTwoThreadsDoNotDisturbEachOther) {
    testPrinter printer;
    // Both threads share the one printer on purpose, but each call has a spool of its own.
    const auto print = [&](const char* color) {
        testTrickleStream spool(squares({color, color, color}).bytes());
        return printer.filter(spool);
    };
    const testPrintout alone = print("#FF0000");
    auto bad = std::async(std::launch::async, [&] {
        std::string events;
        for (int i = 0; i < 10; ++i) {
            events = print("#nonsense").events;
        }
        return events;
    });
    for (int i = 0; i < 10; ++i) {
        const testPrintout good = print("#FF0000");
        // Errors of the job on the other thread must not turn up among the events of this one.
        EXPECT_EQ(good.events, "");
        EXPECT_TRUE(good.data == alone.data);
    }
    EXPECT_THAT(bad.get(), HasSubstr("1.fpage"));
}

TEST(xpsFilter, CapturesTheSpoolAndStillPrintsIt) {
    const testFolder folder;
    const std::vector<uint8_t> bytes = squares({"#FF0000"}).bytes();
    testPrinter printer;
    printer.user.folders = {folder.path()};
    // Only %03d is to be filled in, here with 7 as "007". The %s, the %n and the second %d must
    // stay in the name as they are, since a real format call would look for arguments that do not
    // exist.
    printer.printer.data.setString(u"DebugCapture", folder.widePath("%s%n-%03d-%d.xps"));
    testTrickleStream spool(bytes);
    EXPECT_EQ(printer.filter(spool).sides().size(), 1u);
    EXPECT_TRUE(testReadFile(folder.path("%s%n-007-%d.xps")) == bytes);
}

TEST(xpsFilter, IsHandedOutOnlyForItsOwnClassAndInterfaces) {
    void* object = nullptr;
    EXPECT_EQ(DllGetClassObject(&IUnknown::kId, &IUnknown::kId, &object), kPalClassNotAvailable);
    EXPECT_EQ(DllGetClassObject(&kXpsFilterClassId, &IPrintReadStream::kId, &object), kPalNoInterface);
    // The two refused requests must leave no reference behind, or the module could not be
    // unloaded.
    EXPECT_EQ(DllCanUnloadNow(), kPalSuccess);
    ASSERT_EQ(DllGetClassObject(&kXpsFilterClassId, &IUnknown::kId, &object), kPalSuccess);
    EXPECT_EQ(DllCanUnloadNow(), kPalSuccessFalse);
    EXPECT_EQ(static_cast<IUnknown*>(object)->Release(), 0u);
    EXPECT_EQ(DllCanUnloadNow(), kPalSuccess);
}

TEST(XpsProcess, IsFalseWhenTheErrorPageFailsToo) {
    testPrinter printer;
    // The error page is printed with the same settings, so the missing module stops it too and
    // nothing is left to report success.
    printer.printer.data.setString(u"Ocm", u"/nowhere/module.so");
    const testPrintout out = printer.print(squares({"#FF0000"}));
    EXPECT_FALSE(out.succeeded);
    EXPECT_THAT(out.events, HasSubstr("/nowhere/module.so"));
}

TEST(XpsProcess, TheErrorPageFollowsTheWholeImageOfASideThatFailed) {
    // Noise hardly compresses, so half of the file holds about half of the rows: the image opens
    // properly and breaks off while the side is being drawn.
    testOctets cut = testPng{testRaster::noise(96, 96, 3, 8)}.bytes();
    cut.resize(cut.size() / 2);
    const std::string image =
        "<Path Data='M0,0 H96 V96 H0 Z'><Path.Fill><ImageBrush ImageSource='/i.png' Viewbox='0,0,96,96' "
        "Viewport='0,0,96,96' ViewboxUnits='Absolute' ViewportUnits='Absolute'/></Path.Fill></Path>";
    testPrinter printer;
    const testPrintout out =
        printer.print(testPackage().part("/i.png", cut).page(testPageMarkup(96, 96, image), {"/i.png"}));
    EXPECT_EQ(out.sides().size(), 2u) << out.events;
}

TEST(XpsProcess, AUserCannotChooseTheModule) {
    testPrinter printer;
    printer.printer.data.setString(u"EPD", u"Driver");
    // Had the module been taken from the user's values, loading it would fail with an event, as
    // the missing one does in the test above. No events and one side show that it was passed over.
    printer.user.registry.emplace_back(u"Driver", palValues()).second.setString(u"Ocm", u"/home/user/evil.so");
    const testPrintout out = printer.print(squares({"#FF0000"}));
    EXPECT_EQ(out.events, "");
    EXPECT_EQ(out.sides().size(), 1u);
}

}  // namespace
