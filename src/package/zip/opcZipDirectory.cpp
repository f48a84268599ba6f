/*
 * Locates, loads and checks a ZIP central directory. centralDirLocate() searches from the end of a
 * complete archive for the end record, and centralDirLoad() walks the entries forward from a given
 * offset and compares their count and start with what the end records state. For an archive that
 * was walked, agreesWith() compares the loaded entries with the local ones. Structural failures
 * throw inside and come out of centralDirLoad() as false; differences between entries are recorded
 * and answered with false.
 */
#include "package/zip/opcZipDirectory.h"

#include "common/cmnErrorLog.h"

namespace {

constexpr const char* kLoad = "opcZip::centralDirLoad";

// `failure` takes the offset and the stream's error.
cmnByteView recordAt(opcZipSource& archive, uint64_t offset, size_t size, const char* failure) {
    const cmnByteView record = archive.view(offset, size, opcZipSource::kLargeRead);
    if (record.size() < size) {
        throw cmnException(kLoad, failure, offset, archive.error());
    }
    return record;
}

opcZipSignature signatureAt(opcZipSource& archive, uint64_t offset) {
    return opcZipSignature(
        recordAt(archive, offset, kZipSignatureSize, "Failed to peek archive record signature; offset: %lu, err: %d")
            .u32le(0));
}

// Answers false in every case, so a failed check can return it directly.
template <class... Args>
bool report(const char* function, std::string_view format, const Args&... args) {
    cmnErrorLog::Record(cmnErrorCategory::Zip, cmnErrorCode::Invalid, function, format, args...);
    return false;
}

// The locator lies directly in front of the end record and gives the offset of the 64-bit end
// record, which in turn gives that of the directory. A missing locator is answered without a log
// entry; a locator that leads to a wrong or short record is logged.
std::optional<uint64_t> locateThroughZip64(opcZipSource& archive, uint64_t endOffset) {
    constexpr const char* kFunction = "opcZip::centralDirLocate";
    if (endOffset < kZipLocator64Size) {
        return std::nullopt;
    }
    const cmnByteView locator = archive.view(endOffset - kZipLocator64Size, kZipLocator64Size);
    if (locator.size() < kZipLocator64Size || opcZipSignature(locator.u32le(0)) != opcZipSignature::Locator64) {
        return std::nullopt;
    }
    const cmnByteView end = archive.view(locator.u64le(8), kZipEnd64Size);
    if (end.size() < kZipEnd64Size) {
        report(kFunction, "Could not read Zip64End; sz: %t, err: %u", kZipEnd64Size, archive.error());
    } else if (opcZipSignature(end.u32le(0)) != opcZipSignature::End64) {
        report(kFunction, "Signature mismatch on Zip64End; sig: 0x%08X", end.u32le(0));
    } else {
        return end.u64le(48);
    }
    return std::nullopt;
}

bool agrees(const opcZipRecord_t& entry, const opcZipRecord_t* local) {
    // Every format passed here must take the name first, since it is put ahead of the other
    // values.
    const auto differ = [&](std::string_view format, const auto&... values) {
        return report("opcZip::checkIntegrity", format, entry.name, values...);
    };
    if (!local) {
        return differ("Archive central directory entry missing from local records; nm: %s");
    }
    if (entry.method != local->method) {
        return differ("Archive member compression method mismatch; nm: %s, mthd: %d vs. %d", entry.method,
                      local->method);
    }
    if (entry.size != local->size || entry.compressedSize != local->compressedSize) {
        return differ("Archive member data size mismatch; nm: %s, sz: (%ld, %ld) vs. (%ld, %ld)", entry.size,
                      entry.compressedSize, local->size, local->compressedSize);
    }
    if (entry.crc != local->crc) {
        return differ("Archive member CRC mismatch; nm: %s, crc: 0x%X vs. 0x%X", entry.crc, local->crc);
    }
    if (entry.version != local->version) {
        return differ("Archive member mismatched version information; nm: %s, ver: %d vs. %d", entry.version,
                      local->version);
    }
    if (entry.headerOffset != local->headerOffset) {
        return differ("Archive member offset mismatch; nm: %s, ofs: %ld vs. %ld", entry.headerOffset,
                      local->headerOffset);
    }
    if (entry.date != local->date || entry.time != local->time) {
        return differ(
            "Archive member with mismatched time stamps; nm: %s, date/time: (0x%04X, 0x%04X) vs. (0x%04X, 0x%04X)",
            entry.date, entry.time, local->date, local->time);
    }
    return true;
}

}  // namespace

void opcZipReportDuplicate(std::string_view name, bool thenThrow) {
    cmnErrorLog::Add(cmnErrorCategory::Zip, cmnErrorCode::Invalid,
                     thenThrow ? cmnErrorAction::Throw : cmnErrorAction::Record, "opcZip::_memberAdd",
                     "Duplicate archive members not allowed; nm: %s", name);
}

void opcZipDirectory::_memberAdd(std::shared_ptr<opcZipMember> member) {
    // The key is a view of the member's own name, which lives as long as the entry owns the
    // member, so the name must not change while it is listed. A taken name leaves the first member
    // in place.
    if (!members_.try_emplace(member->name, member).second) {
        opcZipReportDuplicate(member->name, true);
    }
}

std::shared_ptr<opcZipMember> opcZipDirectory::find(std::string_view name) const {
    const auto found = members_.find(name);
    return found == members_.end() ? nullptr : found->second;
}

std::optional<uint64_t> opcZipDirectory::centralDirLocate(opcZipSource& archive, uint64_t archiveSize) {
    // A comment may follow the end record, so the tail has to cover the longest one.
    const size_t tailSize = size_t(std::min<uint64_t>(archiveSize, kZipEndSize + kZipMaxComment));
    const cmnByteView tail = archive.view(archiveSize - tailSize, tailSize).clipped(0, tailSize);
    for (size_t length = kZipEndSize; tail.size() == tailSize && length <= tailSize; ++length) {
        const cmnByteView end = tail.from(tailSize - length);
        // A signature counts only if its comment runs exactly to the end of the archive. With a
        // comment of 5 bytes the match comes at length kZipEndSize + 5, where the field at 20
        // holds 5.
        if (opcZipSignature(end.u32le(0)) != opcZipSignature::End || kZipEndSize + end.u16le(20) != length) {
            continue;
        }
        const uint32_t offset = end.u32le(16);
        if (offset < kZipOverflow32 && end.u16le(10) < kZipOverflow16) {
            return offset;
        }
        const std::optional<uint64_t> wideOffset = locateThroughZip64(archive, archiveSize - length);
        // An offset that fits is answered even if the count overflowed, but the 64-bit records
        // must be there all the same.
        return wideOffset && offset < kZipOverflow32 ? offset : wideOffset;
    }
    return std::nullopt;
}

// The directory must be empty beforehand, as the counts in the end records are compared with
// members_.size(). A failure can leave the members read so far in it.
bool opcZipDirectory::centralDirLoad(opcZipSource& archive, uint64_t offset) try {
    // The data of all members together must fit in front of the directory. With the directory at
    // 1000, compressed sizes of 600 and 500 fail, because the first leaves room for only 400.
    uint64_t at = offset, room = offset;
    while (signatureAt(archive, at) == opcZipSignature::Central) {
        // The offset is passed twice: as the place to read, and as the variable that moves on to
        // the next record.
        std::shared_ptr<opcZipMember> member = opcZipMember::readCentralRecord(archive, at, at);
        if (!member) {
            return false;
        }
        // Members that share their data would each be granted what that data may inflate to.
        if (member->compressedSize > room) {
            return report(kLoad, "Archive members overlap; nm: %s", member->name);
        }
        room -= member->compressedSize;
        _memberAdd(std::move(member));
    }
    if (signatureAt(archive, at) == opcZipSignature::DigitalSignature) {
        constexpr const char* kFailure = "Failed to skip digital signature; offset: %lu, err: %d";
        at += kZipDigitalSignatureSize + recordAt(archive, at, kZipDigitalSignatureSize, kFailure).u16le(4);
    }
    const bool isZip64 = signatureAt(archive, at) == opcZipSignature::End64;
    if (isZip64) {
        at = checkEnd64(archive, at, offset);
    }
    if (const opcZipSignature signature = signatureAt(archive, at); signature != opcZipSignature::End) {
        throw cmnException(kLoad, "Unexpected record while looking for directory end; sig: 0x%08X, offset: %lu",
                           signature, at);
    }
    const cmnByteView end =
        recordAt(archive, at, kZipEndSize, "Failed to read directory end record; offset: %lu, err: %d");
    // The plain end record may hold overflow marks when there are 64-bit records, so checkEnd64()
    // has compared their fields instead.
    if (!isZip64) {
        checkEnd(end, offset);
    }
    return true;
} catch (const cmnException&) {
    return false;
}

// Answers the offset that follows the record's locator.
uint64_t opcZipDirectory::checkEnd64(opcZipSource& archive, uint64_t at, uint64_t directoryOffset) const {
    const cmnByteView end =
        recordAt(archive, at, kZipEnd64Size, "Failed to read 64b directory end record; offset: %lu, err: %d");
    if (end.u64le(32) != members_.size()) {
        throw cmnException(kLoad, "Mismatch between 64b end record count(%lu) and actual(%u)", end.u64le(32),
                           members_.size());
    }
    if (end.u64le(48) != directoryOffset) {
        throw cmnException(kLoad, "Mismatch between 64b end record directory offset(%lu) and actual(%lu)",
                           end.u64le(48), directoryOffset);
    }
    // The stated size leaves out the first kZipEnd64Uncounted bytes. The lower bound makes the
    // step at least kZipEnd64Size, even for a stated size of 0; the upper one keeps a huge size
    // from wrapping the sum back to a small offset. Extra data counted in the record is stepped
    // over.
    at += kZipEnd64Uncounted + std::clamp<uint64_t>(end.u64le(4), kZipEnd64Size - kZipEnd64Uncounted, INT64_MAX);
    const cmnByteView locator =
        recordAt(archive, at, kZipLocator64Size, "Failed to read 64b end location record; offset: %lu, err: %d");
    if (opcZipSignature(locator.u32le(0)) != opcZipSignature::Locator64) {
        throw cmnException(kLoad, "Expected record encountered looking for 64b end location; sig: 0x%08X, offset: %lu",
                           locator.u32le(0), at);
    }
    return at + kZipLocator64Size;
}

void opcZipDirectory::checkEnd(cmnByteView end, uint64_t directoryOffset) const {
    if (end.u16le(10) != members_.size()) {
        throw cmnException(kLoad, "Mismatch between end record count(%lu) and actual(%u)", end.u16le(10),
                           members_.size());
    }
    if (end.u32le(16) != directoryOffset) {
        throw cmnException(kLoad, "Mismatch between end record directory offset(%lu) and actual(%lu)", end.u32le(16),
                           directoryOffset);
    }
}

bool opcZipDirectory::agreesWith(const opcZipDirectory& locals) const {
    // Names are unique on both sides, so equal counts and a local record for every entry mean that
    // no local record is left over.
    if (members_.size() != locals.members_.size()) {
        return report("opcZip::checkIntegrity",
                      "Archive entry count mismatch between central directory and locals; %d vs. %d", members_.size(),
                      locals.members_.size());
    }
    std::vector<const opcZipMember*> entries;
    for (const auto& [name, member] : members_) {
        entries.push_back(member.get());
    }
    // Sorting by name makes the first recorded difference independent of the order in which the
    // map is walked.
    std::ranges::sort(entries, {}, &opcZipMember::name);
    return std::ranges::all_of(
        entries, [&](const opcZipMember* entry) { return agrees(*entry, locals.find(entry->name).get()); });
}
