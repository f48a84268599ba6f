#pragma once

#include <functional>
#include <optional>

#include "package/zip/opcZipFormat.h"
#include "package/zip/opcZipSource.h"

// What the archive's records say about a member.
struct opcZipRecord_t {
    cmnStringA name;
    uint16_t version = kZipVersion;
    opcZipMethod method = opcZipMethod::Deflated;
    uint16_t date = 0;
    uint16_t time = 0;
    uint32_t crc = 0;
    uint64_t size = 0;
    uint64_t compressedSize = 0;
    uint64_t headerOffset = 0;
    bool hasDescriptor = false;  // the CRC and the sizes follow the data
};

// Where a member's data can be read: in the archive, or wherever it has been parked.
struct opcZipExtent_t {
    std::shared_ptr<opcZipSource> source;
    uint64_t offset = 0;
    std::optional<uint64_t> length;  // none until the member's descriptor has been found
    bool deflated = false;
};

// Takes the bytes of a member as they go by; answers false to give up.
using opcZipSink = std::function<bool(cmnByteView)>;

// A member of an archive being read. The archive and the member's open streams share it.
struct opcZipMember : opcZipRecord_t {
    std::optional<uint64_t> dataOffset;    // in the archive; known once the local header has been read
    opcZipExtent_t data;                   // no source before that, nor after the member is discarded
    std::weak_ptr<opcZipSource> inflated;  // a copy in memory, for as long as the archive or a stream keeps it
    uint64_t inflatedSize = 0;
    std::shared_ptr<uint64_t> inflatedTotal;    // the archive's, once the member has been opened
    uint64_t drawnToRead = 0, drawnToPark = 0;  // from the reserves of the archive's two allowances
    bool sized = true;                          // the CRC and the sizes are known
    bool discarded = false;
    bool tooLargeToPark = false;  // inflated

    // Each answers null for a record that is cut short or uses something that a package may not.
    // `next` receives the offset that follows the central record.
    static std::shared_ptr<opcZipMember> readLocalRecord(const std::shared_ptr<opcZipSource>& archive, uint64_t offset);
    static std::shared_ptr<opcZipMember> readCentralRecord(opcZipSource& archive, uint64_t offset, uint64_t& next);

    // Finds the data of a member that is known from the directory.
    bool dataLocate(const std::shared_ptr<opcZipSource>& archive);
    // Where the record after this member starts. Needs the local header and the sizes.
    uint64_t endOffset() const;

    // Completes a member from the descriptor that follows `compressed` bytes of data, which inflate to `plain`.
    bool finish(opcZipSource& archive, uint64_t compressed, uint64_t plain);
    // Passes the data of a stored member that is not sized yet to the sink, and completes the member.
    bool _readToDescriptor(const opcZipSink& sink);

private:
    size_t descriptorSize() const { return version <= kZipVersion ? 16 : 24; }
    bool isDescriptor(cmnByteView candidate, uint64_t dataSize) const;
    void dataSet(const std::shared_ptr<opcZipSource>& archive, cmnByteView localHeader);
};
