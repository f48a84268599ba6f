/*
 * Opens, deletes and maps real files in temporary folders and checks both the error code and what
 * is on disk afterwards. Who is asking is set by a palImpersonation for as long as it is in scope,
 * and where Windows paths lead is set by palHostSet for the whole program, so a test has to undo
 * the latter itself.
 */
#include "platform/palFile.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

#include "platform/palHost.h"
#include "platform/palPrinter.h"
#include "platform/palText.h"
#include "support/basic/testFolders.h"

namespace {

namespace fs = std::filesystem;

palError tryOpen(const std::string& path, uint32_t flags = kPalOpenRead) {
    palFile file;
    return palFileOpenA(path, flags, file);
}

TEST(palFile, Dispositions) {
    // The last row uses a value that is no disposition: it must be refused whether or not the file
    // exists, and leave the four bytes of "data" alone.
    const struct {
        uint32_t disposition;
        palError whenAbsent, whenPresent;
        size_t sizeAfter;
    } cases[] = {
        {kPalOpenExisting, kPalFileNotFound, kPalOk, 4}, {kPalOpenAlways, kPalOk, kPalOk, 4},
        {kPalOpenTruncate, kPalFileNotFound, kPalOk, 0}, {kPalOpenCreateAlways, kPalOk, kPalOk, 0},
        {kPalOpenCreateNew, kPalOk, kPalFileExists, 4},  {0x40, kPalInvalidParameter, kPalInvalidParameter, 4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.disposition);
        // A new folder for each round, since opening may have created "absent" or emptied
        // "present".
        const testFolder folder;
        const std::string present = folder.write("present", "data");
        EXPECT_EQ(tryOpen(folder.path("absent"), kPalOpenWrite | c.disposition), c.whenAbsent);
        EXPECT_EQ(tryOpen(present, kPalOpenWrite | c.disposition), c.whenPresent);
        EXPECT_EQ(fs::file_size(present), c.sizeAfter);
    }
}

TEST(palFile, FlagsForWindows) {
    // GENERIC_READ and GENERIC_WRITE, FILE_SHARE_, the disposition, FILE_ATTRIBUTE_ and FILE_FLAG_.
    const std::pair<uint32_t, std::array<uint32_t, 4>> cases[] = {
        {kPalOpenRead, {0x80000000, 1, 3, 0x80}},
        {kPalOpenRead | kPalOpenWrite, {0xC0000000, 2, 3, 0x80}},
        {kPalOpenWrite | kPalOpenCreateNew, {0x40000000, 2, 1, 0x80}},
        {kPalOpenWrite | kPalOpenCreateAlways | kPalOpenDeleteOnClose, {0x40000000, 2, 2, 0x04000180}},
        {kPalOpenWrite | kPalOpenAlways, {0x40000000, 2, 4, 0x80}},
        {kPalOpenWrite | kPalOpenTruncate, {0x40000000, 2, 5, 0x80}},
    };
    // Access bits add up, so reading and writing give 0x80000000 | 0x40000000 = 0xC0000000.
    // Deleting on close adds 0x04000100 to the 0x80 of the other rows.
    for (const auto& [flags, expected] : cases) {
        const auto [access, share, disposition, attributes] = palOpenFlagsToWin32(flags);
        EXPECT_EQ((std::array{access, share, disposition, attributes}), expected) << flags;
    }
}

TEST(palFile, AUserReachesOnlyRegularFilesInsideTheirFolders) {
    const testFolder root;
    // "users2" begins with the text "users", so comparing paths as plain text, without regard to
    // where a folder name ends, would let this file through.
    const std::string secret = root.write("users2/secret", "s");
    root.write("users/sub/own", "o");
    fs::create_symlink(secret, root.path("users/link"));
    // The target does not exist yet; creating a file through this link would make it outside the
    // user's folder.
    fs::create_symlink(root.path("users2/new"), root.path("users/dangling"));
    fs::create_directory_symlink(root.path("users2"), root.path("users/door"));
    fs::create_symlink(root.path("users/sub/own"), root.path("users/inner"));
    // Opening a pipe for reading normally blocks until a writer comes, so a missing check would
    // show as a hang.
    ASSERT_EQ(mkfifo(root.path("users/pipe").c_str(), 0600), 0);

    const palToken token{.folders = {root.path("users")}};
    {
        const palImpersonation user(&token);
        for (const char* allowed : {"users/sub/own", "users\\sub\\own", "users/inner", "users2/../users/sub/own"}) {
            EXPECT_EQ(tryOpen(root.path(allowed)), kPalOk) << allowed;
        }
        EXPECT_EQ(tryOpen(root.path("users/made"), kPalOpenWrite | kPalOpenCreateNew), kPalOk);
        // In "users/absent/../link" the missing folder vanishes if ".." is resolved as text, but
        // stops the file system. The path that is checked has to be the one that is opened.
        for (const char* refused :
             {"users2/secret", "users/../users2/secret", "users/link", "users/door/secret", "users/absent/../link",
              "users/absent/../door/secret", "users/dangling", "users/pipe", "users/sub"}) {
            EXPECT_NE(tryOpen(root.path(refused)), kPalOk) << refused;
            EXPECT_NE(tryOpen(root.path(refused), kPalOpenWrite | kPalOpenCreateAlways), kPalOk) << refused;
        }
        EXPECT_EQ(palFileDelete(palToUtf16(secret)), kPalAccessDenied);
    }
    // The refused opens asked for kPalOpenCreateAlways, which would have emptied the secret or
    // created "new" before any error came back.
    EXPECT_EQ(testText(testReadFile(secret)), "s");
    EXPECT_FALSE(fs::exists(root.path("users2/new")));
}

TEST(palFile, TheWindowsTempFolderIsTheHosts) {
    const testFolder folder;
    folder.write("band.bmp", "x");
    palHostSet({.tempFolder = folder.path().c_str()});
    EXPECT_TRUE(palFileExists(u"C:\\temp\\band.bmp"));
    // "Tempest" merely starts like the temp folder's name and must not be redirected.
    EXPECT_FALSE(palFileExists(u"C:\\Tempest\\band.bmp"));
    palHostSet({});
}

TEST(palFile, Mapping) {
    const testFolder folder;
    const std::string path = folder.write("data", "abc");
    palFileMap_t map;
    EXPECT_EQ(palFileOpenMapped(path, kPalOpenRead | kPalOpenAppend, 0, map), kPalInvalidParameter);
    EXPECT_NE(palFileOpenMapped(folder.write("empty", ""), kPalOpenRead, 0, map), kPalOk);
    EXPECT_NE(palFileOpenMapped(path, kPalOpenRead, 1 << 20, map), kPalOk);
    ASSERT_EQ(palFileOpenMapped(path, kPalOpenRead | kPalOpenWrite, 0, map), kPalOk);
    // The change has to reach the file while the mapping is still open, so the mapping must be
    // shared, not private.
    map.bytes().back() = 'C';
    EXPECT_EQ(testText(testReadFile(path)), "abC");
}

}  // namespace
