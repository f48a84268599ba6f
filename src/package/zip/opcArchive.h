#pragma once

#include "common/cmnString.h"
#include "common/stream/cmnStream.h"
#include "package/zip/opcAccess.h"

#include <memory>
#include <optional>
#include <span>

// The physical side of a package: named members, and over them parts, each of which is stored either as one member
// or as interleaved pieces ("name/[0].piece" ... "name/[n].last.piece").
//
// Names are part names; a leading "/" is optional and ASCII case does not matter. Something that is not there answers
// null or false and records nothing; damaged archive data is recorded and thrown as cmnException.
// Any number of streams may be read alternately, on one thread. When writing, a stream must be closed (a piece stream:
// flushed) before the next one is created, and only close() tells whether its data reached the archive.
class opcArchive {
public:
    // Alternative names, of which the first one known, else the first one met, is taken.
    using Names = std::span<const cmnStringView>;
    struct Location {
        size_t index;  // which of the names was found
        uint64_t compressedSize;
        uint64_t size;
    };

    virtual ~opcArchive() = default;

    bool partExists(cmnStringView name);
    cmnStreamRef partOpen(cmnStringView name, cmnStreamAccessFlags access, uint32_t steps = kOpcUnlimitedSteps);
    // `asPieces` gives an opcPieceStream, whose every flush() ends a piece.
    cmnStreamRef partCreate(cmnStringView name, bool asPieces, bool compress);
    bool partSize(cmnStringView name, uint64_t& compressedSize, uint64_t& size);
    // Forgets the part. Streams that are open on it stay usable.
    bool partDiscard(cmnStringView name);
    // Copies a part of `source` into this archive, as one member.
    bool partCopy(opcArchive& source, cmnStringView sourceName, cmnStringView targetName, bool compress);
    // Stores the rest of `data` in this archive, as one member.
    bool partStore(cmnStream& data, cmnStringView name, bool compress);

    // The size of the archive being read, or of as much as has arrived where its stream cannot tell. Unlike the sizes
    // that its members state, this cannot be made up, so limits on work grow with it.
    virtual uint64_t knownSize() const = 0;
    // All that it has inflated for its readers so far. Opening a member, or seeking in one, can inflate it anew.
    virtual uint64_t inflatedTotal() const { return 0; }
    // After a streamed job: whether the directory at the end agrees with the members read. Records why not.
    virtual bool checkIntegrity() = 0;
    // Ends the archive; one being written gets its directory. The destructor does it too, but cannot report.
    virtual bool close() = 0;
    // The comment as UTF-16 with its terminator, padded with zeros to `minimumBytes`. False if that is too long.
    virtual bool commentSet(cmnStringView comment, uint32_t minimumBytes) = 0;

    virtual bool memberExists(Names names) = 0;
    virtual std::optional<Location> memberLocate(Names names) = 0;
    virtual cmnStreamRef memberOpen(Names names, cmnStreamAccessFlags access, size_t& index, uint32_t steps) = 0;
    virtual cmnStreamRef memberCreate(cmnStringView name, bool compress) = 0;
    virtual bool memberDiscard(Names names, size_t& index) = 0;
    // Nothing if the member cannot be copied as it is stored: no member of that name is known, or `source` is another
    // kind.
    virtual std::optional<bool> memberCopy(opcArchive& source, cmnStringView sourceName, cmnStringView targetName,
                                           bool compress) = 0;

    static cmnString pieceName(cmnStringView part, uint32_t piece, bool last);
    // One piece of a part, under either of its two names; `last` tells which.
    cmnStreamRef _pieceOpen(cmnStringView part, uint32_t piece, cmnStreamAccessFlags access, bool& last,
                            uint32_t steps);
    std::optional<Location> _pieceLocate(cmnStringView part, uint32_t piece, bool& last);

protected:
    // Copies the rest of `data` into a new member, which may be null, and closes it.
    static bool fill(const cmnStreamRef& member, cmnStream& data);
};
