#pragma once

#include <gmock/gmock.h>

#include <random>

#include "support/basic/testFolders.h"
#include "support/package/testOpenPackage.h"
#include "support/package/testTrickleStream.h"

// Every way in which an archive can reach the filter.
enum class Source { Whole, Spool, ShortReads, Forward, ForwardRaw, ForwardOwnFiles };
inline constexpr Source kAllSources[] = {Source::Whole,   Source::Spool,      Source::ShortReads,
                                         Source::Forward, Source::ForwardRaw, Source::ForwardOwnFiles};

inline opcArchiveZip openArchive(std::vector<uint8_t> bytes, Source source, bool keepRecords = true) {
    const testTrickleStream::Options arrival{.chunk = source == Source::ShortReads ? 7 : SIZE_MAX,
                                             .seekable = source < Source::Forward};
    const cmnStreamRef stream = source == Source::Whole
                                    ? cmnStreamRef(std::make_shared<cmnStreamMem>(std::move(bytes)))
                                    : std::make_shared<testTrickleStream>(std::move(bytes), arrival);
    return {stream, opcZipMode::Read,
            opcZipOptions{.backingDecode = source != Source::ForwardRaw,
                          .backingDistribute = source == Source::ForwardOwnFiles,
                          .keepRecords = keepRecords}};
}

// Compressible, but nowhere repeating, so that a misplaced read shows.
inline std::string sampleData(size_t size, unsigned seed = 1) {
    std::minstd_rand random(seed);
    std::string data;
    while (data.size() < size) {
        data += "PK " + std::to_string(random()) + std::string(random() % 100, '.');
    }
    return data.substr(0, size);
}

inline std::string readSome(cmnStream& stream, size_t length) {
    std::string data(length, '\0');
    size_t got = 0;
    EXPECT_TRUE(stream.read(data.data(), length, got));
    return data.substr(0, got);
}
