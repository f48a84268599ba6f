#pragma once

#include "package/zip/opcArchive.h"

class cfgBase;
class opcZip;

enum class opcZipMode { Read, Write };

struct opcZipOptions {
    bool backingDecode = true;       // park deflated members of a forward-only source inflated
    bool backingDistribute = false;  // give each large parked member a temporary file of its own
    bool keepRecords = false;        // discarded members keep their records, for checkIntegrity()
    bool lateHeaders = true;         // write sizes after a member's data instead of staging the member
};

// A package's ZIP archive. Over a stream whose whole content is present it goes by the central directory; over one
// that is still arriving it walks the local headers, no further than each lookup needs.
class opcArchiveZip : public opcArchive {
public:
    // Throws if the stream does not allow the mode or a complete archive has no valid directory.
    // The settings are read here and not kept.
    opcArchiveZip(cmnStreamRef stream, opcZipMode mode, const cfgBase& settings);
    opcArchiveZip(cmnStreamRef stream, opcZipMode mode, const opcZipOptions& options = {});
    ~opcArchiveZip() override;

    // Whether the stream stands at the start of a ZIP member. Consumes nothing.
    static bool isArchive(cmnStream& stream);

    uint64_t knownSize() const override;
    uint64_t inflatedTotal() const override;
    // For an archive being read that came inside another, before anything is opened: knownSize() answers no more than
    // `size`, and what is read from front to back inflates to no more than `reading` in all.
    void confine(uint64_t size, uint64_t reading);
    uint64_t readingLeft() const;

    bool checkIntegrity() override;
    bool close() override;
    bool commentSet(cmnStringView comment, uint32_t minimumBytes) override;

    bool memberExists(Names names) override;
    std::optional<Location> memberLocate(Names names) override;
    cmnStreamRef memberOpen(Names names, cmnStreamAccessFlags access, size_t& index, uint32_t steps) override;
    cmnStreamRef memberCreate(cmnStringView name, bool compress) override;
    bool memberDiscard(Names names, size_t& index) override;
    std::optional<bool> memberCopy(opcArchive& source, cmnStringView sourceName, cmnStringView targetName,
                                   bool compress) override;

private:
    std::unique_ptr<opcZip> reader_;
    std::unique_ptr<class opcZipWriter> writer_;
};
