/*
 * Builds parts out of the named members that a derived archive supplies. A lookup offers all the
 * names a part can begin with, and the index of the name found tells whether the part is one
 * member or continues in numbered pieces. Reading and writing pieces is left to opcPieceStream,
 * which calls back into _pieceOpen() and _pieceLocate() for each further piece.
 */
#include "package/zip/opcArchive.h"

#include "common/cmnFormat.h"
#include "package/zip/opcPieceStream.h"

namespace {

// The members that a part can begin with.
class FirstMembers {
public:
    // The index of "/[0].piece" in names_. Only this name means that more pieces follow; index 0
    // is an undivided part and index 2 a part whose first piece is also its last.
    static constexpr size_t kFirstOfSeveral = 1;

    explicit FirstMembers(cmnStringView part)
        : piece_(opcArchive::pieceName(part, 0, false)),
          lastPiece_(opcArchive::pieceName(part, 0, true)),
          names_{part, piece_, lastPiece_} {}
    // names_ views the strings of this very object, so a copy would still point into the original.
    FirstMembers(const FirstMembers&) = delete;

    // The span is valid only while this object lives; as a temporary argument it lasts until the
    // call returns.
    operator opcArchive::Names() const { return names_; }

private:
    cmnString piece_, lastPiece_;
    cmnStringView names_[3];
};

}  // namespace

cmnString opcArchive::pieceName(cmnStringView part, uint32_t piece, bool last) {
    cmnString name(part);
    name += u"/[";
    cmnAppendUInt(name, piece);
    return name += last ? u"].last.piece" : u"].piece";
}

bool opcArchive::partExists(cmnStringView name) { return memberExists(FirstMembers(name)); }

cmnStreamRef opcArchive::partOpen(cmnStringView name, cmnStreamAccessFlags access, uint32_t steps) {
    size_t index = 0;
    cmnStreamRef first = memberOpen(FirstMembers(name), access, index, steps);
    if (first && index == FirstMembers::kFirstOfSeveral) {
        return std::make_shared<opcPieceStream>(*this, name, access, std::move(first));
    }
    return first;
}

cmnStreamRef opcArchive::partCreate(cmnStringView name, bool asPieces, bool compress) {
    // `compress` counts only for a single member; opcPieceStream compresses each piece it creates.
    return asPieces ? std::make_shared<opcPieceStream>(*this, name, cmnStreamAccess::Write, nullptr)
                    : memberCreate(name, compress);
}

bool opcArchive::partSize(cmnStringView name, uint64_t& compressedSize, uint64_t& size) {
    const std::optional<Location> first = memberLocate(FirstMembers(name));
    if (!first) {
        return false;
    }
    compressedSize = first->compressedSize;
    size = first->size;
    bool last = first->index != FirstMembers::kFirstOfSeveral;
    // Pieces of 100, 50 and 20 bytes add up to 170: piece 2 is found under its last name, which
    // sets `last` and ends the loop. A missing piece or a sum beyond 64 bits answers false, with
    // partial sums left in the results.
    for (uint32_t piece = 1; !last; ++piece) {
        const std::optional<Location> next = _pieceLocate(name, piece, last);
        if (!next || __builtin_add_overflow(size, next->size, &size)) {
            return false;
        }
        compressedSize += next->compressedSize;
    }
    return true;
}

bool opcArchive::partDiscard(cmnStringView name) {
    size_t index = 0;
    for (uint32_t piece = 0; index == 0; ++piece) {
        const cmnString inner = pieceName(name, piece, false), last = pieceName(name, piece, true);
        const cmnStringView names[] = {inner, last, name};
        // The undivided name is tried only in the first round. Here index 0 is an inner piece, so
        // the loop goes on; 1 or 2 ends the part. If a later piece is missing, the answer is false
        // though the earlier ones are already discarded.
        if (!memberDiscard(Names(names).first(piece == 0 ? 3 : 2), index)) {
            return false;
        }
    }
    return true;
}

bool opcArchive::partCopy(opcArchive& source, cmnStringView sourceName, cmnStringView targetName, bool compress) {
    if (!source.partExists(sourceName)) {
        return false;
    }
    // An empty result is no failure: the part is then read through partOpen(), which also joins
    // pieces, and stored anew.
    if (const std::optional<bool> copied = memberCopy(source, sourceName, targetName, compress)) {
        return *copied;
    }
    const cmnStreamRef data = source.partOpen(sourceName, kOpcRead);
    return data && partStore(*data, targetName, compress);
}

bool opcArchive::partStore(cmnStream& data, cmnStringView name, bool compress) {
    return fill(memberCreate(name, compress), data);
}

bool opcArchive::fill(const cmnStreamRef& member, cmnStream& data) {
    if (!member) {
        return false;
    }
    // A failed copy aborts the member, yet close() still runs and gives the result.
    if (!member->copyFrom(data)) {
        member->abort();
    }
    return member->close();
}

cmnStreamRef opcArchive::_pieceOpen(cmnStringView part, uint32_t piece, cmnStreamAccessFlags access, bool& last,
                                    uint32_t steps) {
    const cmnString inner = pieceName(part, piece, false), final = pieceName(part, piece, true);
    const cmnStringView names[] = {inner, final};
    size_t index = 0;
    cmnStreamRef stream = memberOpen(names, access, index, steps);
    last = index == 1;
    return stream;
}

std::optional<opcArchive::Location> opcArchive::_pieceLocate(cmnStringView part, uint32_t piece, bool& last) {
    const cmnString inner = pieceName(part, piece, false), final = pieceName(part, piece, true);
    const cmnStringView names[] = {inner, final};
    const std::optional<Location> location = memberLocate(names);
    last = location && location->index == 1;
    return location;
}
