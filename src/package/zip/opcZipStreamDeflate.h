#pragma once

#include <zlib.h>

#include <deque>

#include "package/zip/opcZipAllowance.h"
#include "package/zip/opcZipMember.h"

// Inflates a member, front to back. It seeks only within what its buffer holds, and to its end. Reaching the end of
// a member that is not sized yet completes the member from its descriptor. CRCs are not checked.
class opcZipStreamDeflate final : public cmnStream {
public:
    // `inputCopy`, if given, receives the deflated bytes as they are used up.
    explicit opcZipStreamDeflate(std::shared_ptr<opcZipMember> member, opcZipSink inputCopy = {});
    ~opcZipStreamDeflate() override;

    // A stream that fails where the allowance ends.
    static cmnStreamRef Metered(std::shared_ptr<opcZipMember> member, std::shared_ptr<opcZipAllowance> allowance);
    // A stream that seeks anywhere in a sized member, by inflating again from a point that it has passed.
    static cmnStreamRef Seekable(std::shared_ptr<opcZipMember> member);
    // Records a refusal.
    static bool MayRead(opcZipAllowance& allowance, opcZipMember& member, uint64_t deflated, uint64_t inflated);

    uint64_t consumed() const { return consumed_; }

    bool read(void* buffer, size_t length, size_t& got) override;
    // Delivers at most the buffer's size.
    bool peek(void* buffer, size_t length, size_t& got) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    bool sizeGet(uint64_t& size) override;
    // False if the data has been read to its end and its descriptor is not there.
    bool close() override;

    // Passes the rest of the data to the sink.
    bool drain(const opcZipSink& sink);

private:
    static constexpr size_t kBufferSize = 32768;

    // The codec as it once was. It stays at its address: zlib's state points back to it.
    struct Checkpoint {
        ~Checkpoint() { inflateEnd(&codec); }
        z_stream codec{};
        uint64_t consumed = 0, produced = 0;
    };

    bool isSeekable() const { return state_.has(cmnStreamState::RandomAccess); }
    void checkpointAdd();
    bool bufferMoveTo(uint64_t target);
    bool fillBuffer();
    bool inflateInto(uint8_t* out, size_t room, size_t& produced);
    cmnByteView nextInput();
    bool seekToEnd();

    std::shared_ptr<opcZipMember> member_;
    opcZipExtent_t extent_;
    opcZipSink inputCopy_;
    std::shared_ptr<opcZipAllowance> allowance_;
    std::deque<Checkpoint> checkpoints_;
    z_stream codec_{};
    uint64_t consumed_ = 0;
    uint64_t produced_ = 0;
    std::unique_ptr<uint8_t[]> buffer_;
    size_t begin_ = 0, end_ = 0;  // the unread bytes
};
