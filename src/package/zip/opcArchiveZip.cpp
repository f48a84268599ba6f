/*
 * Maps the member operations of opcArchive onto a ZIP reader or a ZIP writer. The constructor
 * creates exactly one of the two, and the methods tell the mode by which pointer is set. Lookups
 * turn part names into member names and go through find(), which answers null when there is no
 * reader. close() releases both, after which lookups find nothing and no member can be created.
 */
#include "package/zip/opcArchiveZip.h"

#include "common/cmnErrorLog.h"
#include "config/cfgBase.h"
#include "package/zip/opcZip.h"
#include "package/zip/opcZipWriter.h"
#include "platform/palSystem.h"

namespace {

// The bool serves as the offset: 1 drops a leading slash, so "/a/b.xml" becomes "a/b.xml", and 0
// keeps the name whole.
cmnStringA memberName(cmnStringView partName) { return palToUtf8(partName.substr(partName.starts_with(u'/'))); }

// The converted names keep their order, so `index` also holds for the caller's `partNames`.
opcZip::MemberRef find(opcZip* reader, opcArchive::Names partNames, size_t& index,
                       uint32_t steps = kOpcUnlimitedSteps) {
    std::vector<cmnStringA> names(partNames.size());
    std::ranges::transform(partNames, names.begin(), memberName);
    return reader ? reader->memberFind(names, index, steps) : nullptr;
}

// `model` gives the rest of the record.
opcZipRecord_t newRecord(const char* function, cmnStringView partName, bool compress, opcZipRecord_t model) {
    constexpr size_t kMaxNameBytes = 259;
    model.name = memberName(partName);
    // The limit counts UTF-8 bytes after the slash is dropped, not characters: 130 letters of two
    // bytes each make 260 and are refused.
    if (model.name.size() > kMaxNameBytes) {
        throw cmnException(function, "WideCharString could not be converted; str: %s", partName);
    }
    model.method = compress ? opcZipMethod::Deflated : opcZipMethod::Stored;
    return model;
}

}  // namespace

opcArchiveZip::opcArchiveZip(cmnStreamRef stream, opcZipMode mode, const cfgBase& settings)
    : opcArchiveZip(std::move(stream), mode,
                    opcZipOptions{.backingDecode = settings.backingDecode(),
                                  .backingDistribute = settings.backingDistribute(),
                                  .keepRecords = settings.checkZipIntegrity(),
                                  .lateHeaders = settings.archiveLateHeaders()}) {}

opcArchiveZip::opcArchiveZip(cmnStreamRef stream, opcZipMode mode, const opcZipOptions& options) {
    const bool reading = mode == opcZipMode::Read;
    if (!stream || !stream->access().has(reading ? cmnStreamAccess::Read : cmnStreamAccess::Write)) {
        throw cmnException("opcZip::opcZip", "Failed to open archive");
    }
    if (reading) {
        reader_ = std::make_unique<opcZip>(std::move(stream), options);
    } else {
        writer_ = std::make_unique<opcZipWriter>(std::move(stream), options.lateHeaders);
    }
}

opcArchiveZip::~opcArchiveZip() {
    try {
        // The qualified name states that this class's close() runs, as virtual calls in a
        // destructor go no further down. Nothing may be thrown out of here, so a failure is only
        // logged.
        opcArchiveZip::close();
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Zip, "opcZip::~opcZip", exception);
    }
}

// Fewer bytes than a signature answer false, and so does an archive without members, since it does
// not begin with a local header.
bool opcArchiveZip::isArchive(cmnStream& stream) {
    uint8_t head[kZipSignatureSize];
    size_t got = 0;
    return stream.peek(head, sizeof head, got) && got == sizeof head &&
           opcZipSignature(cmnByteView(head, got).u32le(0)) == opcZipSignature::Local;
}

uint64_t opcArchiveZip::knownSize() const { return reader_ ? reader_->knownSize() : 0; }

// Needs an archive opened for reading and not yet closed, as does readingLeft(): both use reader_
// without a check.
void opcArchiveZip::confine(uint64_t size, uint64_t reading) { reader_->confine(size, reading); }

uint64_t opcArchiveZip::readingLeft() const { return reader_->readingLeft(); }

uint64_t opcArchiveZip::inflatedTotal() const { return reader_ ? reader_->inflatedTotal() : 0; }

bool opcArchiveZip::checkIntegrity() { return reader_ && reader_->checkIntegrity(); }

bool opcArchiveZip::close() {
    reader_.reset();
    // Moving the writer out first makes the directory be written at most once. The destructor's
    // call after an explicit close() finds nothing left to do and answers true.
    const std::unique_ptr<opcZipWriter> writer = std::move(writer_);
    return !writer || writer->centralDirWrite();
}

bool opcArchiveZip::commentSet(cmnStringView comment, uint32_t minimumBytes) {
    std::vector<uint8_t> bytes;
    for (const char16_t unit : comment) {
        bytes.insert(bytes.end(), {uint8_t(unit), uint8_t(unit >> 8)});
    }
    // The new bytes are zero, and at least two are added as the terminator. "Ab" gives 41 00 62 00
    // 00 00, and with `minimumBytes` 8 two more zeros follow.
    bytes.resize(std::max<size_t>(bytes.size() + sizeof(char16_t), minimumBytes));
    return writer_ && writer_->commentSet(std::move(bytes));
}

bool opcArchiveZip::memberExists(Names names) {
    size_t index = 0;
    return find(reader_.get(), names, index) != nullptr;
}

std::optional<opcArchive::Location> opcArchiveZip::memberLocate(Names names) {
    size_t index = 0;
    const opcZip::MemberRef member = find(reader_.get(), names, index);
    if (!member) {
        return std::nullopt;
    }
    // Must come before the sizes are taken from the member in the next line.
    reader_->memberMeasure(member);
    return Location{index, member->compressedSize, member->size};
}

cmnStreamRef opcArchiveZip::memberOpen(Names names, cmnStreamAccessFlags access, size_t& index, uint32_t steps) {
    // Opening for reading while writing throws, whereas memberCreate() on an archive being read
    // just answers null.
    if (writer_) {
        throw cmnException("opcZip::memberOpen", "Archive opened for writing only; nm: %ls, ucnt: %u",
                           names.empty() ? cmnStringView() : names.front(), names.size());
    }
    const opcZip::MemberRef member = find(reader_.get(), names, index, steps);
    return member ? reader_->memberOpen(member, access) : nullptr;
}

cmnStreamRef opcArchiveZip::memberCreate(cmnStringView name, bool compress) {
    if (!writer_) {
        return nullptr;
    }
    const palDosTime_t now = palLocalDosTime();
    return writer_->memberCreate(
        newRecord("opcZip::memberCreate", name, compress, {.date = now.date, .time = now.time}));
}

bool opcArchiveZip::memberDiscard(Names names, size_t& index) {
    const opcZip::MemberRef member = find(reader_.get(), names, index);
    return member && reader_->memberDiscard(member);
}

std::optional<bool> opcArchiveZip::memberCopy(opcArchive& source, cmnStringView sourceName, cmnStringView targetName,
                                              bool compress) try {
    auto* const zip = dynamic_cast<opcArchiveZip*>(&source);
    size_t index = 0;
    // With 0 steps only members already known are found. partCopy() calls partExists() on the
    // source beforehand, and that lookup may walk on to the member.
    const opcZip::MemberRef member = zip ? find(zip->reader_.get(), {&sourceName, 1}, index, 0) : nullptr;
    if (!member || !writer_) {
        return std::nullopt;
    }
    // The source member is the model, so its other fields carry over; only the name and the method
    // are set anew. A target name that is too long throws, which the handler below turns into
    // false.
    const opcZipRecord_t record = newRecord("opcZip::memberCopy", targetName, compress, *member);
    // If the stored form already matches `compress`, the data is taken over as it is, without
    // inflating and deflating it again.
    if (const auto extent = zip->reader_->memberExtent(member); extent && extent->deflated == compress) {
        return writer_->memberCopy(record, *extent);
    }
    // Otherwise the content is read out and written through a new member, which applies the other
    // method.
    const cmnStreamRef from = zip->reader_->memberOpen(member, kOpcReadRandom);
    return fill(writer_->memberCreate(record), *from);
} catch (const cmnException&) {
    return false;
}
