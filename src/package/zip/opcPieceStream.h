#pragma once

#include <vector>

#include "package/zip/opcArchive.h"

// Reads or writes one part across its interleaved pieces. The archive outlives the stream.
//
// Reading: a piece is looked for only when the one before has been read. With NoWalk access a read stops short at a
// piece that the archive has not met yet, and pieceNext() goes and finds it. The End flag means that the last piece
// has been opened.
// Writing: flush() ends a piece. After markLastPiece() the next piece is the part's last, or the whole part if it is
// the first. The stream must be closed, or the part lacks its last piece.
class opcPieceStream final : public cmnStream {
public:
    // A reader is given piece 0, a writer nothing.
    opcPieceStream(opcArchive& archive, cmnStringView name, cmnStreamAccessFlags access, cmnStreamRef firstPiece);

    bool read(void* buffer, size_t length, size_t& got) override;
    // Delivers bytes of one piece only: the first that has any left.
    bool peek(void* buffer, size_t length, size_t& got) override;
    bool write(const void* buffer, size_t length, size_t& written) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    bool sizeGet(uint64_t& size) override;
    bool flush() override;
    bool close() override;
    bool pieceNext(uint32_t stepLimit) override;

private:
    bool isWriting() const { return access_.has(cmnStreamAccess::Write); }
    bool pieceOpen(uint32_t steps);
    bool pieceCreate();
    void pieceEnded();
    bool measureBeyond(uint64_t position);

    opcArchive& archive_;
    cmnString name_;
    cmnStreamRef piece_;
    uint32_t current_ = 0;             // the open piece, or the one to open next
    std::optional<uint32_t> last_;     // the last piece, once it has been met
    std::vector<uint64_t> starts_{0};  // where each piece starts, as far as that is known
};
