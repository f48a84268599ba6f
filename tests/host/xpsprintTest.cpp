/*
 * Runs the built command line program through a shell and checks exit status, error text and
 * printed pictures. Each test has a folder in which run() works and leaves the program's output
 * and errors as files, so jobs and tickets have to be written there first. The pictures are then
 * read back from the files and checked by size and pixel. Two tests also check the symbols the
 * library exports and whether an installed copy works with a module built against its headers.
 */
#include <gmock/gmock.h>
#include <sys/wait.h>

#include "common/cmnByteView.h"
#include "support/basic/testFolders.h"
#include "support/job/testTicket.h"
#include "support/print/testPrinter.h"

namespace {

using testing::HasSubstr;

class xpsprint : public testing::Test {
protected:
    // Runs a shell command in the test's folder, with $X the program, $M the module option and $S the sample.
    int run(const std::string& command) {
        // The subshell puts the output of a whole pipeline or list into the two files. $M holds an
        // option and its value, so commands leave it unquoted to have it split into two words.
        const std::string line = cmnFormat("cd '%s' && X='%s' M='--module %s' S='%s'; (%s) >stdout 2>stderr",
                                           folder.path(), testBinPath("xpsprint"), testBinPath("pnmout.so"),
                                           testBinPath("../examples/sample.xps"), command);
        const int status = std::system(line.c_str());
        errors = testText(testReadFile(folder.path("stderr")));
        // A program ended by a signal has no exit status and gives -1, which matches no expected
        // value.
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    std::vector<testPicture> sides(const char* file) const {
        return testPrintout{.data = testReadFile(folder.path(file))}.sides();
    }

    void writeJob(const char* fill) const {
        folder.write(
            "job.xps",
            testText(testPackage()
                         .page(testPageMarkup(96, 96, cmnFormat("<Path Fill='%s' Data='M9,9 H80 V80 Z'/>", fill)))
                         .bytes()));
    }

    testFolder folder;
    std::string errors;
};

TEST_F(xpsprint, PrintsTheSampleAlikeThroughBothOutputs) {
    folder.write("300dpi.xml", testTicket(testResolution(300)));
    // Moving the pattern to a single file name works only if the first run wrote exactly one
    // bitmap.
    ASSERT_EQ(run("$X $S && $X $M -o page.ppm --ticket 300dpi.xml $S && mv out/*.bmp page.bmp"), 0) << errors;
    const testPicture page = sides("page.ppm").at(0);
    ASSERT_EQ(page.width, 2550);
    EXPECT_GT(page.inked(), page.pixels.size() / 3);

    const std::vector<uint8_t> file = testReadFile(folder.path("page.bmp"));
    const cmnByteView bmp(file);
    const auto height = int32_t(bmp.u32le(22));
    testPicture decoded(int(bmp.u32le(18)), std::abs(height));
    // Bitmap rows are padded to a multiple of four bytes: 2550 pixels take 7650 bytes and are
    // stored as 7652.
    const size_t stride = (size_t(decoded.width) * 3 + 3) / 4 * 4;
    for (int y = 0; y < decoded.height; ++y) {
        // A positive height means that the bottom row comes first, a negative one that the top row
        // does.
        const cmnByteView row = bmp.sub(bmp.u32le(10) + stride * (height < 0 ? y : height - 1 - y), stride);
        for (int x = 0; x < decoded.width; ++x) {
            // The bytes are stored blue, green, red. Reading the first two as a little endian
            // number puts green above blue, and red goes on top.
            decoded.at(x, y) = uint32_t(row.u8(3 * x + 2) << 16 | row.u16le(3 * x));
        }
    }
    EXPECT_EQ(decoded.differences(page), 0u);
}

TEST_F(xpsprint, ReadsAPipeOnBothRoadsAndTakesAnOverrideTicket) {
    writeJob("#00FF00");
    folder.write("ticket.xml", testTicket(testResolution(192)));
    ASSERT_EQ(run("cat job.xps | $X - $M -o filter.ppm && cat job.xps | $X --ticket ticket.xml $M -o - -"), 0)
        << errors;
    // The page is 96 units wide and prints one pixel per unit here. The ticket for 192 doubles
    // that, so pixel (150, 50) is the point (75, 25), inside the triangle.
    EXPECT_EQ(sides("filter.ppm").at(0).width, 96);
    const testPicture page = sides("stdout").at(0);
    EXPECT_EQ(page.width, 192);
    EXPECT_EQ(page.at(150, 50), 0x00FF00u);
}

TEST_F(xpsprint, StatusAndReason) {
    // The reference stands for the control character U+009B, which some terminals obey. The fill
    // is invalid and gets reported, but the message must not pass that character on.
    writeJob("#00FF0&#x9B;2J");
    // Status 2 means the command line was refused, 1 that the job failed. In the last case the
    // pipe is opened for reading and writing, so opening does not block and no end of file comes.
    // The loop waits until the blocked signals are 2 and 10 (mask 0x202), or until an error was
    // written so that it cannot hang, and only then interrupts.
    const struct {
        const char* command;
        int status;
        const char* reason;
    } cases[] = {
        {"$X", 2, "no job given"},
        {"$X absent.xps", 2, "absent.xps: No such file"},
        {"$X job.xps --bogus", 2, "unknown option --bogus"},
        {"$X job.xps -o", 2, "-o needs a value"},
        {"$X job.xps --set Memory=lots", 2, "Memory takes a number"},
        {"$X job.xps $M -o job.xps", 2, "would overwrite the job"},
        {"$X job.xps $M -o /dev/null", 1, "1.fpage[1]"},
        {"$X $S $M -o /dev/full", 1, "/dev/full: No space left"},
        {"$X $S --config job.xps", 1, "job.xps"},
        // One Ctrl-C on a spool that never ends, as soon as the program is watching for it.
        {"mkfifo in; $X - <>in & until grep -q '^SigBlk:.0*202$' /proc/$!/status || [ -s stderr ]; do sleep 0.05; "
         "done; "
         "kill -INT $!; wait $!",
         1, "cancelled"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(run(c.command), c.status) << c.command;
        EXPECT_THAT(errors, HasSubstr(c.reason)) << c.command;
        EXPECT_THAT(errors, Not(HasSubstr("\u009B"))) << "steers the terminal";
    }
}

TEST_F(xpsprint, TheLibraryExportsItsEntriesAndNothingElse) {
    // The first grep prints how many names start with Vnx and the second lists the others. nm
    // sorts by name, so the expected order is alphabetical, and a new export needs a change here.
    ASSERT_EQ(run("nm -D --defined-only --format=just-symbols $(dirname $X)/libxpsfilter.so >all; grep -c ^Vnx all; "
                  "grep -v ^Vnx all"),
              0);
    EXPECT_EQ(testText(testReadFile(folder.path("stdout"))),
              "37\nDllCanUnloadNow\nDllGetClassObject\nXpsPlatformSet\nXpsProcess\n");
}

TEST_F(xpsprint, WorksWhereItIsInstalledWithAModuleBuiltFromTheInstalledHeaders) {
    writeJob("#0000FF");
    // The module is compiled against the installed headers as strict C99 with warnings as errors,
    // and each header must also compile alone. The bare exit passes on the status of the compiler
    // that failed.
    ASSERT_EQ(run("cmake --install $(dirname $X)/.. --prefix usr && cc -std=c99 -Wall -Wextra -pedantic -Werror "
                  "-shared -fPIC "
                  "-Iusr/include -o mine.so " +
                  testSourcePath("modules/pnmout/pnmout.c") +
                  " && for header in usr/include/xpsfilter/*.h; do cc -std=c99 -Iusr/include -fsyntax-only -xc $header "
                  "|| exit; done"
                  " && usr/bin/xpsprint job.xps --module mine.so -o page.ppm"),
              0)
        << errors;
    EXPECT_EQ(sides("page.ppm").at(0).at(70, 20), 0x0000FFu);
}

}  // namespace
