/*
 * Writes a ZIP archive front to back: a local record, then the data of each member, and last the
 * central directory with its end records. The facts about a member live in an Entry shared by the
 * writer and the stream handed to the caller. That stream updates the checksum and sizes as data
 * passes, and the directory is built from them. So an open stream is closed before anything else
 * goes to the sink, and the comment has to be set before the directory is written.
 */
#include "package/zip/opcZipWriter.h"

#include <zlib.h>

#include <utility>

#include "common/stream/cmnStreamAtomicWrite.h"
#include "package/zip/opcZipDirectory.h"
#include "package/zip/opcZipStreamStored.h"

namespace {

// The whole block: 2 bytes of id, 2 of length, three 8-byte values and a 4-byte disk number, 2 + 2
// + 24 + 4 = 32.
constexpr uint16_t kZip64BlockSize = 32;

class RecordBuilder {
public:
    explicit RecordBuilder(opcZipSignature signature) { u32(uint32_t(signature)); }

    RecordBuilder& u16(uint64_t value) { return number(value, 2); }
    RecordBuilder& u32(uint64_t value) { return number(value, 4); }
    RecordBuilder& u64(uint64_t value) { return number(value, 8); }

    // The fields that local and central records have in common.
    RecordBuilder& common(const opcZipRecord_t& member, bool zip64, bool withValues) {
        // With Zip64 the marker wins over `withValues`, since the real sizes are then in the extra
        // block.
        const auto size = [&](uint64_t value) { return zip64 ? kZipOverflow32 : withValues ? value : 0; };
        u16(zip64 ? kZipVersion64 : kZipVersion).u16(member.hasDescriptor ? kZipFlagDescriptor : 0);
        u16(uint16_t(member.method)).u16(member.time).u16(member.date);
        u32(withValues ? member.crc : 0).u32(size(member.compressedSize)).u32(size(member.size));
        return u16(member.name.size()).u16(zip64 ? kZip64BlockSize : 0);
    }

    RecordBuilder& nameAndExtra(const opcZipRecord_t& member, bool zip64) {
        bytes_.insert(bytes_.end(), member.name.begin(), member.name.end());
        if (zip64) {
            // The length field leaves out the id and itself, so it holds 28.
            u16(kZipExtraId64).u16(kZip64BlockSize - 4);
            // The full size comes before the compressed one here, the reverse of their order in
            // common(). The format fixes both orders.
            u64(member.size).u64(member.compressedSize).u64(member.headerOffset).u32(0);
        }
        return *this;
    }

    bool writeTo(cmnStream& stream) const { return stream.writeAll(bytes_.data(), bytes_.size()); }

private:
    // Puts the low byte first whatever the host's order: 0x0102 in two bytes becomes 02 01. Bits
    // above the width are dropped, so callers must put in the overflow marker themselves.
    RecordBuilder& number(uint64_t value, int width) {
        for (int byte = 0; byte < width; ++byte) {
            bytes_.push_back(uint8_t(value >> 8 * byte));
        }
        return *this;
    }

    std::vector<uint8_t> bytes_;
};

bool sizesOverflow(const opcZipRecord_t& member) {
    // A size equal to the marker needs the Zip64 block too, since a reader could not tell the two
    // apart.
    return member.size >= kZipOverflow32 || member.compressedSize >= kZipOverflow32;
}

bool writeLocalRecord(cmnStream& stream, const opcZipRecord_t& member) {
    const bool zip64 = sizesOverflow(member);
    return RecordBuilder(opcZipSignature::Local)
        .common(member, zip64, !member.hasDescriptor)
        .nameAndExtra(member, zip64)
        .writeTo(stream);
}

bool writeCentralRecord(cmnStream& stream, const opcZipRecord_t& member) {
    // A small member that starts far into the archive needs the block for its offset alone; its
    // sizes are then marked as well.
    const bool zip64 = sizesOverflow(member) || member.headerOffset >= kZipOverflow32;
    RecordBuilder record(opcZipSignature::Central);
    // The central record has one version field more than the local one, ahead of the common part.
    record.u16(kZipVersion64).common(member, zip64, true);
    record.u16(0).u16(0).u16(0).u32(0);  // comment length, disk, internal and external attributes
    return record.u32(zip64 ? kZipOverflow32 : member.headerOffset).nameAndExtra(member, zip64).writeTo(stream);
}

bool writeDescriptor(cmnStream& stream, const opcZipRecord_t& member) {
    RecordBuilder descriptor(opcZipSignature::Descriptor);
    // The fields are 32 bits wide here, which is why MemberStream refuses data that would reach
    // the limit.
    return descriptor.u32(member.crc).u32(member.compressedSize).u32(member.size).writeTo(stream);
}

bool writeEndRecords(cmnStream& stream, uint64_t count, uint64_t offset, size_t commentSize) {
    // This is also where the Zip64 end record starts, if there is one, and the locator points back
    // to it.
    const uint64_t endOffset = stream.tell();
    uint64_t size = endOffset - offset;
    if (count >= kZipOverflow16 || size >= kZipOverflow32 || offset >= kZipOverflow32) {
        RecordBuilder end(opcZipSignature::End64);
        end.u64(kZipEnd64Size - kZipEnd64Uncounted).u16(kZipVersion64).u16(kZipVersion64).u32(0).u32(0);
        if (!end.u64(count).u64(count).u64(size).u64(offset).writeTo(stream) ||
            !RecordBuilder(opcZipSignature::Locator64).u32(0).u64(endOffset).u32(1).writeTo(stream)) {
            return false;
        }
        // One value over its limit marks all of them, so that a reader takes the whole set from
        // the Zip64 record.
        count = kZipOverflow16;
        size = offset = kZipOverflow32;
    }
    RecordBuilder end(opcZipSignature::End);
    return end.u16(0).u16(0).u16(count).u16(count).u32(size).u32(offset).u16(commentSize).writeTo(stream);
}

}  // namespace

// Takes the plain data of one member, sums and optionally deflates it, and passes it to the link.
// A member counts as complete only when close() got all of it out; after a failure on the way it
// stays incomplete.
class opcZipWriter::MemberStream final : public cmnStream {
public:
    // `link` is the sink for a member with a descriptor, else a stream staged over it. The header is written already.
    MemberStream(std::shared_ptr<Entry> entry, cmnStreamRef link)
        : cmnStream(cmnStreamAccess::Write), entry_(std::move(entry)), link_(std::move(link)) {
        constexpr int kMemoryLevel = 8;
        // Negative window bits give raw deflate data without zlib's header and trailer, as ZIP
        // wants it.
        const int result = deflates() ? deflateInit2(&codec_, Z_DEFAULT_COMPRESSION, Z_DEFLATED, -MAX_WBITS,
                                                     kMemoryLevel, Z_DEFAULT_STRATEGY)
                                      : Z_OK;
        if (result < 0) {
            throw cmnException("opcZipStreamDeflate::opcZipStreamDeflate",
                               "Failed to initialize codec; nm: %s, err: %d, acm: %u", entry_->name, result,
                               access_.bits());
        }
    }

    ~MemberStream() override {
        // A stream that is dropped without close() still finishes its member here. The result is
        // lost, but the entry keeps it.
        try {
            close();
        } catch (const std::exception&) {
            // The member stays incomplete, so closing the archive fails.
        }
        // For a stored member the codec is still all zero, for which deflateEnd just returns an
        // error code.
        deflateEnd(&codec_);
    }

    bool write(const void* buffer, size_t length, size_t& written) override {
        written = 0;
        // After a failure nothing more is written, and no second error is raised.
        if (failed() || !link_) {
            return !failed() && refuse(cmnStreamError::NoLink);
        }
        // The header is out, and has no room for a Zip64 block.
        if (length >= kZipOverflow32 - position_) {
            return fail(cmnStreamError::Io);
        }
        // From here on the length is below the 32-bit limit, so the casts to uInt lose nothing.
        const cmnByteView bytes(buffer, length);
        if (length > 0 && !(deflates() ? compress(bytes, Z_NO_FLUSH) : emit(bytes))) {
            return false;
        }
        if (length > 0) {
            // Given a null buffer, crc32 returns its start value and would wipe out the sum so
            // far; hence the test for an empty write.
            entry_->crc = uint32_t(crc32(entry_->crc, bytes.data(), uInt(length)));
        }
        entry_->size = position_ += length;
        written = length;
        return true;
    }

    bool close() override {
        if (!link_) {
            return refuse(cmnStreamError::Invalid);
        }
        // Even a deflated member without data needs this call, which writes the end of the deflate
        // stream.
        const bool dataWritten = !failed() && (!deflates() || compress({}, Z_FINISH));
        // Taken away before anything below can fail, so that a second close(), or the destructor,
        // cannot finish the member twice.
        const cmnStreamRef link = std::exchange(link_, nullptr);
        cmnStream::close();
        entry_->complete = dataWritten && (finish(*link) || fail(link->error()));
        // With a descriptor the link is the sink itself, which the other members share, so only a
        // staged link is aborted.
        if (!entry_->complete && !entry_->hasDescriptor) {
            link->abort();
        }
        return entry_->complete;
    }

private:
    bool deflates() const { return entry_->method == opcZipMethod::Deflated; }

    bool emit(cmnByteView bytes) {
        // Checked apart from the plain size, because data that does not compress comes out
        // slightly longer than it went in.
        entry_->compressedSize += bytes.size();
        if (sizesOverflow(*entry_)) {
            return fail(cmnStreamError::Io);
        }
        return link_->writeAll(bytes.data(), bytes.size()) || fail(link_->error());
    }

    bool compress(cmnByteView bytes, int flushMode) {
        uint8_t output[16384];
        codec_.next_in = const_cast<uint8_t*>(bytes.data());
        codec_.avail_in = uInt(bytes.size());
        // A full buffer means that more may be waiting. 40,000 bytes of output leave as 16,384,
        // 16,384 and 7,232, and the room left in the last buffer ends the loop.
        do {
            codec_.next_out = output;
            codec_.avail_out = sizeof output;
            // Z_BUF_ERROR is no failure: it only says that there was nothing left to do, as after
            // output that filled the buffer exactly.
            if (deflate(&codec_, flushMode) == Z_STREAM_ERROR) {
                return fail(cmnStreamError::Io);
            }
            if (!emit({output, sizeof output - codec_.avail_out})) {
                return false;
            }
        } while (codec_.avail_out == 0);
        return true;
    }

    bool finish(cmnStream& link) const {
        // A staged member goes back to overwrite its first header. The new one has the same
        // length, since neither size can have reached the Zip64 limit, so the data behind it stays
        // intact.
        return entry_->hasDescriptor
                   ? writeDescriptor(link, *entry_)
                   : link.seekTo(entry_->headerOffset) && writeLocalRecord(link, *entry_) && link.close();
    }

    std::shared_ptr<Entry> entry_;
    cmnStreamRef link_;
    z_stream codec_{};
};

void opcZipWriter::closeOpenMember() {
    // The reference is weak: a stream that the caller has dropped was closed by its destructor.
    // One that the caller still holds refuses writes from now on.
    if (const cmnStreamRef open = std::exchange(openMember_, {}).lock()) {
        open->close();
    }
}

std::shared_ptr<opcZipWriter::Entry> opcZipWriter::entryAdd(opcZipRecord_t record) {
    // Tested first, so that a duplicate leaves the open member as it is.
    if (names_.contains(record.name)) {
        opcZipReportDuplicate(record.name, false);
        return nullptr;
    }
    closeOpenMember();
    // Read only after the open member is closed, since closing can still add data and a
    // descriptor.
    record.headerOffset = sink_->tell();
    const auto& entry = entries_.emplace_back(std::make_shared<Entry>(Entry{std::move(record)}));
    // The set holds views of the names. They stay valid because the entries are on the heap and
    // are never removed; a name must not change after this.
    names_.insert(entry->name);
    return entry;
}

cmnStreamRef opcZipWriter::memberCreate(opcZipRecord_t record) {
    record.hasDescriptor = lateHeaders_;
    // The checksum and the sizes are built up from zero as data arrives, whatever the caller's
    // record says.
    record.crc = 0;
    record.size = record.compressedSize = 0;
    const std::shared_ptr<Entry> entry = entryAdd(std::move(record));
    if (!entry) {
        return nullptr;
    }
    const cmnStreamRef link = lateHeaders_ ? sink_ : std::make_shared<cmnStreamAtomicWrite>(sink_);
    if (!writeLocalRecord(*link, *entry)) {
        // The entry stays in the list as incomplete, so its name remains taken and
        // centralDirWrite() will return false.
        return nullptr;
    }
    const cmnStreamRef stream = std::make_shared<MemberStream>(entry, link);
    openMember_ = stream;
    return stream;
}

// The bytes go out as they are, so method, checksum and full size must already describe them. The
// extent must have a length. As the sizes are known beforehand, a member over the 32-bit limit
// works here, unlike in memberCreate().
bool opcZipWriter::memberCopy(opcZipRecord_t record, const opcZipExtent_t& extent) {
    record.hasDescriptor = false;
    record.compressedSize = *extent.length;
    const std::shared_ptr<Entry> entry = entryAdd(std::move(record));
    if (!entry) {
        return false;
    }
    opcZipStreamStored data(extent);
    return entry->complete = writeLocalRecord(*sink_, *entry) && sink_->copyFrom(data);
}

bool opcZipWriter::commentSet(std::vector<uint8_t> comment) {
    // The end record has 16 bits for the length. A refused comment leaves the one set before in
    // place.
    if (comment.size() > kZipMaxComment) {
        return false;
    }
    comment_ = std::move(comment);
    return true;
}

bool opcZipWriter::centralDirWrite() {
    closeOpenMember();
    const uint64_t offset = sink_->tell();
    size_t count = 0;
    for (const std::shared_ptr<Entry>& entry : entries_) {
        if (entry->complete && !writeCentralRecord(*sink_, *entry)) {
            return false;
        }
        // Adds 1 for a complete member and 0 otherwise. With an incomplete one the directory is
        // still written, without it, and the last comparison then makes the result false.
        count += entry->complete;
    }
    return writeEndRecords(*sink_, count, offset, comment_.size()) &&
           sink_->writeAll(comment_.data(), comment_.size()) && sink_->flush() && count == entries_.size();
}
