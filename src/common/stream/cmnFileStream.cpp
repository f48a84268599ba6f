/*
 * Puts the stream interface on a system file and keeps position_ in step with the handle. open()
 * stores the name, token and flags, because hold() needs them to open the file again after
 * unhold() has closed it. Failures of opening, reading and writing are for good, while a refused
 * seek, size query or close leaves the stream usable. The temporary stream builds on this with a
 * fresh name and one of two ways to remove the file.
 */
#include "common/stream/cmnFileStream.h"

#include "common/cmnException.h"
#include "platform/palFileRemoval.h"
#include "platform/palSystem.h"

namespace {

uint32_t flagOf(cmnFileDisposition disposition) {
    switch (disposition) {
        case cmnFileDisposition::OpenOrCreate: return kPalOpenAlways;
        case cmnFileDisposition::Create: return kPalOpenCreateAlways;
        case cmnFileDisposition::CreateNew: return kPalOpenCreateNew;
        default: return kPalOpenExisting;
    }
}

}  // namespace

cmnFileStream::cmnFileStream() : cmnStream({}) {}

cmnFileStream::cmnFileStream(cmnStringView name, cmnStreamAccessFlags access, cmnFileDisposition disposition,
                             uint32_t openFlags, const palToken* token)
    : cmnFileStream() {
    if (!open(name, access, disposition, openFlags, token)) {
        throw cmnException("cmnFileStream::cmnFileStream", "Open failed; nm: %ls", name);
    }
}

// A success leaves the earlier code in place, so systemError() can still be asked after later
// calls have gone well.
bool cmnFileStream::succeeded(palError result) {
    if (result != kPalOk) {
        systemError_ = result;
    }
    return result == kPalOk;
}

bool cmnFileStream::openHandle(uint32_t disposition) {
    const uint32_t access = (access_.has(cmnStreamAccess::Read) ? kPalOpenRead : 0u) |
                            (access_.has(cmnStreamAccess::Write) ? kPalOpenWrite : 0u);
    // Stays in scope until the return, so that reopening in hold() uses the token too.
    const palImpersonation user(token_);
    return succeeded(palFileOpenW(name_, access | disposition | openFlags_, file_)) || fail(cmnStreamError::Io);
}

bool cmnFileStream::restorePosition() {
    return succeeded(file_.seek(int64_t(position_), cmnSeekOrigin::Start, position_)) || fail(cmnStreamError::Io);
}

bool cmnFileStream::open(cmnStringView name, cmnStreamAccessFlags access, cmnFileDisposition disposition,
                         uint32_t openFlags, const palToken* token) {
    // Comes before the resets, since a refused close would otherwise leave its error on the newly
    // opened stream.
    close();
    error_ = cmnStreamError::None;
    state_ = cmnStreamState::WholeContent | cmnStreamState::RandomAccess;
    position_ = 0;
    access_ = access;
    name_ = name;
    // Only the pointer is kept, so the token must live as long as the file may be reopened.
    token_ = token;
    // The disposition bits serve this first opening only. Were they kept, hold() would combine
    // them with kPalOpenExisting.
    openFlags_ = openFlags & ~uint32_t(kPalOpenDispositionMask);
    holds_ = openHandle(flagOf(disposition) | (openFlags & kPalOpenDispositionMask)) ? 1 : 0;
    return holds_ > 0;
}

bool cmnFileStream::hold() {
    // A file that is deleted on closing is never let go, as there would be nothing left to reopen.
    const bool released = holds_ == 0 && !(openFlags_ & kPalOpenDeleteOnClose);
    if (released && !(openHandle(kPalOpenExisting) && restorePosition())) {
        return false;
    }
    ++holds_;
    return true;
}

bool cmnFileStream::unhold() {
    if (openFlags_ & kPalOpenDeleteOnClose) {
        return true;
    }
    // The last hold closes the handle, but position_ stays for the next hold(). Without a hold
    // this answers false before the unsigned count can wrap.
    return holds_ > 0 && (--holds_ > 0 || succeeded(file_.close()) || refuse(cmnStreamError::Io));
}

bool cmnFileStream::close() {
    state_.clear(cmnStreamState::LastPiece);
    return succeeded(file_.close()) || refuse(cmnStreamError::Io);
}

bool cmnFileStream::read(void* buffer, size_t length, size_t& got) {
    got = 0;
    if (!usable() || !allows(cmnStreamAccess::Read)) {
        return false;
    }
    if (!succeeded(file_.read(buffer, length, got))) {
        return fail(cmnStreamError::Io);
    }
    if (got == 0) {
        state_.set(cmnStreamState::End);
    }
    position_ += got;
    return true;
}

bool cmnFileStream::peek(void* buffer, size_t length, size_t& got) {
    if (!read(buffer, length, got)) {
        return false;
    }
    position_ -= got;
    // The handle has moved on with the read and must follow position_ back; if it cannot, the
    // stream fails for good, because the two would disagree.
    return restorePosition();
}

bool cmnFileStream::write(const void* buffer, size_t length, size_t& written) {
    written = 0;
    if (!usable() || !allows(cmnStreamAccess::Write)) {
        return false;
    }
    if (!succeeded(file_.write(buffer, length))) {
        return fail(cmnStreamError::Io);
    }
    // The file's write reports no count, so a success stands for the whole length.
    written = length;
    position_ += length;
    return true;
}

int64_t cmnFileStream::seek(int64_t offset, cmnSeekOrigin origin) {
    if (!usable() || !(succeeded(file_.seek(offset, origin, position_)) || refuse(cmnStreamError::Io))) {
        return -1;
    }
    if (origin == cmnSeekOrigin::End) {
        state_.set(cmnStreamState::End);
    }
    return int64_t(position_);
}

bool cmnFileStream::sizeGet(uint64_t& size) {
    return usable() && (succeeded(file_.size(size)) || refuse(cmnStreamError::Io));
}

cmnFileTempStream::cmnFileTempStream(Kind kind) {
    constexpr const char* kContext = "cmnFileTempStream::cmnFileTempStream";
    cmnString name;
    if (_tempName(name, u"zl") != kPalOk) {
        throw cmnException(kContext, "Failed to retrieve temporary file name");
    }
    if (kind == Kind::Named) {
        removal_ = std::make_unique<palFileRemoval>(name);
    }
    // Without a removal object the system deletes the file on closing, and that flag also makes
    // unhold() keep the handle open.
    if (!open(name, cmnStreamAccess::Read | cmnStreamAccess::Write, cmnFileDisposition::CreateNew,
              kPalOpenPrivate | (removal_ ? 0u : kPalOpenDeleteOnClose))) {
        throw cmnException(kContext, "Failed to create temporary file; nm: %ls, err: %d", name, systemError());
    }
    if (removal_) {
        // Armed only after CreateNew has succeeded, since until then the name could belong to
        // somebody else's file.
        removal_->arm();
    }
}

// The handle has to close here: removal_ is destroyed before the base class and its file, and
// would otherwise go while the file is still open.
cmnFileTempStream::~cmnFileTempStream() { close(); }

palError cmnFileTempStream::_tempName(cmnString& name, cmnStringView prefix) {
    constexpr size_t kMaxPath = 260;
    const std::optional<palGuid_t> guid = palGuidCreate();
    if (!guid) {
        return kPalGeneralFailure;
    }
    const auto& bytes = guid->data4;
    name = palTempFolder() + cmnFormatW(u"%s%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X.tmp", prefix, guid->data1,
                                        guid->data2, guid->data3, bytes[0], bytes[1], bytes[2], bytes[3], bytes[4],
                                        bytes[5], bytes[6], bytes[7]);
    // The limit leaves room for a terminator, so 259 units pass and 260 do not. The name is filled
    // in either way.
    return name.size() < kMaxPath ? kPalOk : kPalInsufficientBuffer;
}
