/*
 * Carries out the data operations of shared parts: size, open, read, write and discard. A plain
 * opcPartManaged addresses the package's archive by its key name, while opcPartManagedShell passes
 * the same calls to its core, which uses the same archive helpers or, in opcPartManagedCoreLocal,
 * a stream that it holds. Flags remember a size that was found and, in the shell, a finished
 * digest or write; a failure is not remembered and can be tried again. Discarding follows the
 * reference count: discardMark requests it, and the last release performs it if references were
 * left.
 */
#include "package/opc/opcPartManaged.h"

#include <utility>

#include "common/cmnErrorLog.h"
#include "package/opc/opcPackage.h"
#include "package/opc/opcRelationships.h"

namespace {

// Damaged archive data has been recorded where it was met; to these callers it is one more way to find nothing.
template <class Operation>
auto unlessDamaged(Operation operation) -> decltype(operation()) {
    try {
        return operation();
    } catch (const cmnException&) {
        // The empty value is a null stream or false, depending on the operation. Exceptions not
        // derived from cmnException pass through.
        return {};
    }
}

cmnStreamRef storedOpen(const opcPartManaged& part, cmnStreamAccessFlags access) {
    return unlessDamaged([&] { return part.package().archive().partOpen(part.keyName(), access); });
}

bool storedSize(const opcPartManaged& part, uint64_t& size) {
    // partSize fills in both sizes; only the uncompressed one is passed on.
    uint64_t compressedSize = 0;
    return unlessDamaged([&] { return part.package().archive().partSize(part.keyName(), compressedSize, size); });
}

bool storedDiscard(const opcPartManaged& part) {
    return unlessDamaged([&] { return part.package().archive().partDiscard(part.keyName()); });
}

}  // namespace

opcPartManaged::opcPartManaged(cmnStringView name, opcPartType_t type, opcPackage& package)
    : opcPart(name, type, package), keyName_(this->name()) {
    setFlag(opcPartFlags::Nameless, name.empty());
}

// The copy shares the key name and so the stored data. With Discardable cleared, its last release
// cannot drop data that the original still needs; discarded_ starts as false again.
opcPartManaged::opcPartManaged(const opcPartManaged& other)
    : opcPart(other), keyName_(other.keyName_), size_(other.size_) {
    setFlag(opcPartFlags::Nameless);
    clearFlag(opcPartFlags::Discardable);
}

cmnStringView opcPartManaged::relationType() const { return kOpcRelationRequiredResource; }

bool opcPartManaged::discardMark() {
    setFlag(opcPartFlags::Discardable);
    // With references left this answers true although nothing has been dropped yet; a failure to
    // discard then shows up in release().
    return references() > 0 || discardOnce();
}

bool opcPartManaged::discardOnce() {
    // A discard that succeeded is never repeated, while one that failed is attempted again at the
    // next call.
    discarded_ = discarded_ || discard();
    return discarded_;
}

uint32_t opcPartManaged::release(uint32_t count) {
    // The count before the call matters: only the step from referenced to unreferenced may
    // discard. A release of a part that is already at zero would otherwise try to discard, and
    // could throw.
    const bool wasReferenced = references() > 0;
    if (opcPart::release(count) == 0 && wasReferenced && hasFlag(opcPartFlags::Discardable) && !discardOnce()) {
        cmnErrorLog::Throw(cmnErrorCategory::Package, cmnErrorCode::Invalid, "opcPartManaged::release",
                           "Failed to discard part after last release; uri: %ls", keyName_);
    }
    return references();
}

bool opcPartManaged::write(opcPackage& target) { return writeFrom(keyName_, target); }

bool opcPartManaged::sizeQuery(uint64_t& size) { return storedSize(*this, size); }

bool opcPartManaged::getSize(uint64_t& size) {
    // The query runs until it succeeds once; afterwards size_ answers. On failure the caller's
    // variable is left untouched.
    if (!hasFlag(opcPartFlags::SizeKnown) && !sizeQuery(size_)) {
        return false;
    }
    setFlag(opcPartFlags::SizeKnown);
    size = size_;
    return true;
}

uint64_t opcPartManaged::getSize() {
    uint64_t size = 0;
    if (!getSize(size)) {
        cmnErrorLog::Throw(cmnErrorCategory::Package, cmnErrorCode::Missing, sizeReporter(),
                           "Failed to get package part size; uri: %ls", keyName_);
    }
    return size;
}

cmnStreamRef opcPartManaged::getStream(cmnStreamAccessFlags access) { return storedOpen(*this, access); }

bool opcPartManaged::readData(uint32_t count, void* buffer) {
    return unlessDamaged([&] {
        // A request for 4096 bytes of a 100-byte part reads 100, so readExact is not asked for
        // more than there is. The minimum never exceeds count, so the cast loses nothing.
        const size_t length = size_t(std::min<uint64_t>(count, getSize()));
        const cmnStreamRef stream = getStream(kOpcRead);
        return stream && stream->readExact(buffer, length);
    });
}

bool opcPartManaged::discard() { return storedDiscard(*this); }

bool opcPartManagedCore::digest(opcPartManaged&) { return false; }

bool opcPartManagedCore::discard(opcPartManaged& part) { return storedDiscard(part); }

bool opcPartManagedCore::getSize(opcPartManaged& part, uint64_t& size) { return storedSize(part, size); }

cmnStreamRef opcPartManagedCore::getStream(opcPartManaged& part, cmnStreamAccessFlags access) {
    return storedOpen(part, access);
}

bool opcPartManagedCore::readData(opcPartManaged& part, uint32_t count, void* buffer) {
    // Going through the virtual getStream lets a core that replaces only that method keep this
    // one. The count is not limited here; the shell does that before it calls.
    const cmnStreamRef stream = getStream(part, kOpcRead);
    return stream && stream->readExact(buffer, count);
}

bool opcPartManagedCore::write(opcPartManaged& part, opcPackage& target) {
    // Read under the key name but written under name(), so a part renamed by nameSet() is still
    // found in its source archive.
    return target.archive().partCopy(part.package().archive(), part.keyName(), part.name(),
                                     part.hasFlag(opcPartFlags::Compress));
}

bool opcPartManagedCoreLocal::discard(opcPartManaged&) {
    // From here on getSize, getStream and write of this core fail, because they test the stream
    // first.
    stream_.reset();
    return true;
}

bool opcPartManagedCoreLocal::getSize(opcPartManaged&, uint64_t& size) {
    if (!stream_) {
        return false;
    }
    // Somebody may be in the middle of reading the stream.
    const uint64_t position = stream_->tell();
    // The end offset is the size, and the old position is restored: a stream at 40 of 100 bytes
    // reports 100 and stands at 40 again. A negative result means that the seek failed, and gives
    // size 0 and false.
    const int64_t end = stream_->seek(0, cmnSeekOrigin::End);
    size = uint64_t(std::max<int64_t>(end, 0));
    return end >= 0 && stream_->seekTo(position);
}

cmnStreamRef opcPartManagedCoreLocal::getStream(opcPartManaged&, cmnStreamAccessFlags) {
    // All callers get the same stream with one position, so a second call rewinds it under the
    // first caller. The access flags have no effect.
    return stream_ && stream_->seekTo(0) ? stream_ : nullptr;
}

bool opcPartManagedCoreLocal::write(opcPartManaged& part, opcPackage& target) {
    return stream_ && stream_->seekTo(0) &&
           target.archive().partStore(*stream_, part.name(), part.hasFlag(opcPartFlags::Compress));
}

opcPartManagedShell::opcPartManagedShell(cmnStringView name, opcPartType_t type, opcPackage& package,
                                         std::unique_ptr<opcPartManagedCore> core)
    : opcPartManaged(name, type, package), core_(std::move(core)) {}

std::unique_ptr<opcPartManagedCore> opcPartManagedShell::coreSet(std::unique_ptr<opcPartManagedCore> core) {
    return std::exchange(core_, std::move(core));
}

bool opcPartManagedShell::digest() {
    // Complete is set only by a digest that succeeds, so repeated calls cost nothing and a failed
    // one is tried again.
    if (!hasFlag(opcPartFlags::Complete)) {
        setFlag(opcPartFlags::Complete, core_->digest(*this));
    }
    return hasFlag(opcPartFlags::Complete);
}

bool opcPartManagedShell::write(opcPackage& target) {
    // A part shared by several pages is asked to write itself more than once; the flag lets only
    // the first success reach the core.
    if (!hasFlag(opcPartFlags::Written)) {
        setFlag(opcPartFlags::Written, core_->write(*this, target));
    }
    return hasFlag(opcPartFlags::Written);
}

bool opcPartManagedShell::readData(uint32_t count, void* buffer) {
    return unlessDamaged(
        [&] { return core_->readData(*this, uint32_t(std::min<uint64_t>(count, getSize())), buffer); });
}
