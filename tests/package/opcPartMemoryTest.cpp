#include "package/opc/opcPartMemory.h"

#include <gtest/gtest.h>

#include "support/package/testOpenPackage.h"
#include "support/package/testTrickleStream.h"

namespace {

uint64_t storedSizeWhileSpooling(const std::vector<uint8_t>& archive) {
    const testOpenPackage job(std::make_shared<testTrickleStream>(archive), opcZipMode::Read);
    return opcPartStoredSize(job.package, u"/a");
}

TEST(opcPartStoredSize, IsTheStatedSizeOnlyAsFarAsTheArchiveHasIt) {
    constexpr size_t kSize = 300'000, kTopByteOfStatedSize = 21;
    std::vector<uint8_t> archive = testZip().add("a", std::string(kSize, 'a'), {.deflate = false}).bytes();
    EXPECT_EQ(storedSizeWhileSpooling(archive), kSize);
    archive[kTopByteOfStatedSize] = 0x70;
    EXPECT_LE(storedSizeWhileSpooling(archive), archive.size());
}

}  // namespace
