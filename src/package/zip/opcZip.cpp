/*
 * Finds, measures and opens the members of a ZIP archive, complete or still arriving. A complete
 * archive is loaded from its central directory at construction; otherwise walk() reads one local
 * record at a time from highMark_, and passActive() must find the end of the member read last
 * before the next record can be reached. Finding that end can mean inflating the data, so a small
 * result goes to the backing store, where memberOpen() looks for it. Two separate allowances bound
 * the inflating: parking_ for parked copies and reading_ for streams.
 */
#include "package/zip/opcZip.h"

#include "common/cmnErrorLog.h"
#include "package/zip/opcZipStreamDeflate.h"
#include "package/zip/opcZipStreamStored.h"

namespace {

constexpr const char* kFind = "opcZip::_memberFind";

bool discardBytes(cmnByteView) { return true; }

// The extent's length must be known. A view may hold more or fewer bytes than wanted, so the
// excess is clipped and the loop goes on from what it got; an empty view before the end is a
// failure.
bool copyExtent(const opcZipExtent_t& extent, const opcZipSink& sink) {
    for (uint64_t done = 0; done < *extent.length;) {
        const size_t wanted = size_t(std::min<uint64_t>(*extent.length - done, opcZipSource::kLargeRead));
        const cmnByteView bytes = extent.source->view(extent.offset + done, 1, wanted).clipped(0, wanted);
        if (bytes.empty() || !sink(bytes)) {
            return false;
        }
        done += bytes.size();
    }
    return true;
}

// Passes all of a member's data to the sink, inflated or as it is held. Afterwards the member is sized.
bool passData(const opcZip::MemberRef& member, bool decode, const opcZipSink& sink) {
    if (member->data.deflated && decode) {
        return opcZipStreamDeflate(member).drain(sink) && member->sized;
    }
    if (member->sized) {
        return copyExtent(member->data, sink);
    }
    // Only inflating shows where deflated data of unknown length ends. The sink given to the
    // inflater takes the bytes as they are held, and the inflated output is thrown away.
    if (member->data.deflated) {
        return opcZipStreamDeflate(member, sink).drain(discardBytes) && member->sized;
    }
    return member->_readToDescriptor(sink);
}

}  // namespace

opcZip::opcZip(cmnStreamRef stream, const opcZipOptions& options)
    : options_(options),
      source_(std::make_shared<opcZipSource>(stream)),
      store_(options.backingDistribute),
      reading_(std::make_shared<opcZipAllowance>(cmnLimits::kInflated)),
      parking_(cmnLimits::kParked),
      wholeContent_(stream->state().has(cmnStreamState::WholeContent)) {
    if (uint64_t size = 0; stream->sizeGet(size)) {
        streamSize_ = size;
    }
    if (!wholeContent_) {
        return;
    }
    localsEnded_ = true;
    const int64_t size = stream->seek(0, cmnSeekOrigin::End);
    const auto offset = size < 0 ? std::nullopt : opcZipDirectory::centralDirLocate(*source_, uint64_t(size));
    if (!offset || !members_.centralDirLoad(*source_, *offset)) {
        cmnErrorLog::Record(cmnErrorCategory::Zip, cmnErrorCode::Invalid, "opcZip::open",
                            "Failed to load central directory from archive stream");
        throw cmnException("opcZip::opcZip", "Failed to open archive");
    }
}

void opcZip::confine(uint64_t size, uint64_t reading) {
    // The allowance is replaced inside the shared object, so streams opened earlier are bound by
    // the new one too.
    sizeCap_ = size;
    *reading_ = opcZipAllowance({reading});
}

// Known members go first, in the order of the names, and discarded ones are passed over. When
// nothing is found, index is left at names.size().
opcZip::MemberRef opcZip::memberFind(std::span<const cmnStringA> names, size_t& index, uint32_t steps) {
    for (index = 0; index < names.size(); ++index) {
        if (MemberRef known = members_.find(names[index]); known && !known->discarded) {
            return known;
        }
    }
    try {
        return walk(names, index, steps);
    } catch (const std::exception&) {
        if (const cmnErrorLog* log = cmnErrorLog::Active(); log && log->events().empty()) {
            cmnErrorLog::Record(cmnErrorCategory::Zip, cmnErrorCode::Invalid, kFind,
                                "Invalid archive data encountered");
        }
        throw;
    }
}

// Each step passes the active member and reads one record, which becomes the new active member.
// The archive's order decides here, not that of the names: for names a, b and records b, a the
// answer is b, with index 1.
opcZip::MemberRef opcZip::walk(std::span<const cmnStringA> names, size_t& index, uint32_t steps) {
    for (uint32_t step = 0; !localsEnded_ && (step < steps || steps == kOpcUnlimitedSteps); ++step) {
        if (!passActive()) {
            throw cmnException(kFind,
                               step == 0 ? "Failed to skip active member; nm: %s"
                                         : "Failed to skip past member in source stream; nm: %s",
                               active_->name);
        }
        const MemberRef member = readNextRecord();
        for (index = 0; member && index < names.size(); ++index) {
            if (palEqualsNoCase(member->name, names[index])) {
                return member;
            }
        }
    }
    index = names.size();
    return nullptr;
}

// Null when the local records are over.
opcZip::MemberRef opcZip::readNextRecord() {
    const cmnByteView signature = source_->view(highMark_, kZipSignatureSize);
    if (signature.size() < kZipSignatureSize) {
        if (source_->error() != cmnStreamError::None) {
            throw cmnException(kFind, "Could not peek next signature in archive; err: %u", source_->error());
        }
        cmnErrorLog::Throw(cmnErrorCategory::Zip, cmnErrorCode::Invalid, kFind,
                           "Unexpected EOS while looking for signature in archive stream");
    }
    switch (opcZipSignature(signature.u32le(0))) {
        case opcZipSignature::Local: break;
        case opcZipSignature::Central:
        case opcZipSignature::End64:
        case opcZipSignature::End: localsEnded_ = true; return nullptr;
        default: throw cmnException(kFind, "Unexpected record; sig: 0x%08X", signature.u32le(0));
    }
    const MemberRef member = opcZipMember::readLocalRecord(source_, highMark_);
    if (!member) {
        throw cmnException("opcZipMember::opcZipMember", "failed to construct from stream");
    }
    if (!source_->canSeek() && !parkPassing(member)) {
        throw cmnException(kFind, "Failed to backing store archive member; nm: %s", member->name);
    }
    members_._memberAdd(member);
    return active_ = member;
}

// The end offset can be used only once skip() has sized the member. On failure active_ and
// highMark_ stay as they were, so the next walk starts with the same member again.
bool opcZip::passActive() {
    if (active_) {
        if (!skip(active_)) {
            return false;
        }
        highMark_ = active_->endOffset();
        active_.reset();
    }
    return true;
}

// The end of deflated data is found only by inflating it, so a small result is kept for the reader that follows.
bool opcZip::skip(const MemberRef& member) {
    if (member->sized || (member->data.deflated ? backingStore(member, true, Keep::OnlyIfConvenient)
                                                : member->_readToDescriptor(discardBytes))) {
        return true;
    }
    cmnErrorLog::Record(cmnErrorCategory::Zip, cmnErrorCode::Invalid, "opcZipMember::skip",
                        "%s: Failed to seek to end of archive member; err: %d", member->name,
                        source_->error() == cmnStreamError::None ? cmnStreamError::Io : source_->error());
    return false;
}

bool opcZip::backingStore(const MemberRef& member, bool decode, Keep keep) {
    return store_.park(*member, member->data.deflated && !decode, keep,
                       [&](const opcZipSink& sink) { return passData(member, decode, sink); });
}

bool opcZip::parkInflated(const MemberRef& member, Keep keep) {
    // Small results that are not kept for good cost nothing here; others draw on parking_. With
    // WhileInUse a member of 1 MiB is not charged, while one of 3 MiB has to ask. A refusal sticks
    // to the member, and memberOpen() uses that mark to tell a member that is too large from one
    // that failed.
    const auto hasRoom = [&](uint64_t deflated, uint64_t size) {
        const bool staysInMemory = keep != Keep::Always && size <= opcZipBackingStore::kSmallMember;
        member->tooLargeToPark |= !staysInMemory && !parking_.grants(deflated, size, member->drawnToPark);
        return !member->tooLargeToPark;
    };
    // The stated sizes can spare the attempt, but they are not to be trusted.
    if (member->tooLargeToPark || (member->sized && !hasRoom(member->compressedSize, member->size))) {
        return false;
    }
    opcZipStreamDeflate inflater(member);
    return store_.park(*member, false, keep, [&](const opcZipSink& sink) {
        // Each chunk is checked, with its own size added, before the sink sees it, so data that
        // outgrows its stated size stops at the limit. Repeated checks do not pay twice, since
        // drawnToPark remembers what the member has had.
        return inflater.drain([&](cmnByteView bytes) {
            return hasRoom(inflater.consumed(), inflater.tell() + bytes.size()) && sink(bytes);
        }) && member->sized;
    });
}

// For an archive that cannot go back. There is no second try, so only data that is known to be modest is inflated.
bool opcZip::parkPassing(const MemberRef& member) {
    // Dividing the size avoids a product that could overflow. Members that fail the test, or whose
    // sizes are not known yet, are parked just as they are held.
    const bool isModest = member->sized && member->size / cmnLimits::kParked.perByte <= member->compressedSize;
    return member->data.deflated && options_.backingDecode && isModest ? parkInflated(member, Keep::Always)
                                                                       : backingStore(member, false, Keep::Always);
}

void opcZip::memberMeasure(const MemberRef& member) {
    if (!skip(member)) {
        throw cmnException("opcZip::memberFind", "Failed to skip member data; nm: %s", member->name);
    }
    // A stated size counts towards knownSize() only once its last byte has been seen.
    if (member == active_ && source_->canSeek() && member->endOffset() > knownSize()) {
        source_->view(member->endOffset() - 1, 1, 1);
    }
}

cmnStreamRef opcZip::memberOpen(const MemberRef& member, cmnStreamAccessFlags access) {
    constexpr const char* kFunction = "opcZip::memberOpen";
    // Stored data is read as an extent, which needs a length, so skip() must size it first.
    // Deflated data can be opened unsized, as inflating finds its end.
    if (access.has(cmnStreamAccess::Write) || !member->dataLocate(source_) ||
        (!member->data.deflated && !skip(member))) {
        throw cmnException(kFunction, "Could not open member stream; nm: %s", member->name);
    }
    member->inflatedTotal = inflatedTotal_;
    const bool random = access.has(cmnStreamAccess::Random);
    // Random access needs inflated bytes. After parking, a small result is found through
    // member->inflated below, while a large one has replaced member->data and is opened at the end
    // as stored bytes. A member too large to park gets a seekable inflater instead.
    if (random && member->data.deflated && member->inflated.expired() && !parkInflated(member, Keep::WhileInUse)) {
        if (member->tooLargeToPark && skip(member)) {
            return opcZipStreamDeflate::Seekable(member);
        }
        throw cmnException(kFunction, "Failed to backing store member for random access; nm: %s", member->name);
    }

    if (std::shared_ptr<opcZipSource> inflated = member->inflated.lock()) {
        // A sequential reader of the cached copy is held to reading_, like one that inflates
        // afresh.
        if (!random &&
            !opcZipStreamDeflate::MayRead(*reading_, *member, member->compressedSize, member->inflatedSize)) {
            throw cmnException(kFunction, "Could not open member stream; nm: %s", member->name);
        }
        return std::make_shared<opcZipStreamStored>(opcZipExtent_t{std::move(inflated), 0, member->inflatedSize}, true);
    }
    if (member->data.deflated) {
        return opcZipStreamDeflate::Metered(member, reading_);
    }
    return std::make_shared<opcZipStreamStored>(member->data, member->method == opcZipMethod::Deflated);
}

std::optional<opcZipExtent_t> opcZip::memberExtent(const MemberRef& member) {
    return member->dataLocate(source_) && member->sized ? std::optional(member->data) : std::nullopt;
}

bool opcZip::memberDiscard(const MemberRef& member) {
    // The end of the active member must be found before its data is cleared, or the walk could not
    // reach the next record.
    if (member == active_ && !passActive()) {
        return false;
    }
    member->discarded = true;
    member->data = {};
    if (!options_.keepRecords) {
        members_.remove(*member);
    }
    return true;
}

bool opcZip::checkIntegrity() {
    if (wholeContent_) {
        return true;
    }
    try {
        size_t index = 0;
        // An empty list matches no name, so this walks to the end of the local records. Every
        // member passed is sized on the way, and highMark_ is left at the record that ended the
        // walk, where the central directory is then loaded from.
        memberFind({}, index, kOpcUnlimitedSteps);
    } catch (const cmnException&) {
        return false;
    }
    opcZipDirectory central;
    return central.centralDirLoad(*source_, highMark_) && central.agreesWith(members_);
}
