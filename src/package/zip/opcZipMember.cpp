/*
 * Turns local and central records into members, finds where their data starts, and completes those
 * whose sizes come after the data. Both readers copy the shared fields, refuse unknown methods and
 * encryption, and then widen the Zip64 values. A local record also yields the data's extent; a
 * member from the directory gets it later from dataLocate(). A view of the archive lasts only
 * until the source is called again, so each is used up before that.
 */
#include "package/zip/opcZipMember.h"

#include <cstring>

#include "common/cmnErrorLog.h"

namespace {

constexpr const char* kReadLocal = "opcZipMember::readLocalRecord";

// The fields from the version to the length of the extra field, which local and central records have in common.
class CommonFields {
public:
    static constexpr size_t kInLocal = 4;
    // A central record has one more two-byte field between its signature and the shared ones.
    static constexpr size_t kInCentral = 6;

    CommonFields(cmnByteView record, size_t offset) : bytes_(record.from(offset)) {}

    uint16_t flags() const { return bytes_.u16le(2); }
    size_t nameLength() const { return bytes_.u16le(22); }
    size_t extraLength() const { return bytes_.u16le(24); }

    void copyTo(opcZipRecord_t& record) const {
        record.version = bytes_.u16le(0);
        record.method = opcZipMethod(bytes_.u16le(4));
        record.time = bytes_.u16le(6);
        record.date = bytes_.u16le(8);
        record.crc = bytes_.u32le(10);
        record.compressedSize = bytes_.u32le(14);
        record.size = bytes_.u32le(18);
    }

private:
    cmnByteView bytes_;
};

bool isSupported(opcZipMethod method) { return method == opcZipMethod::Stored || method == opcZipMethod::Deflated; }

// A whole record of either kind, or nothing if it is cut short.
cmnByteView recordView(opcZipSource& archive, uint64_t offset, size_t fixedSize, size_t fieldsOffset) {
    const cmnByteView fixed = archive.view(offset, fixedSize);
    if (fixed.size() < fixedSize) {
        return {};
    }
    const CommonFields fields(fixed, fieldsOffset);
    // Worked out before the second view, which may move the window under `fixed`. With a name of 8
    // bytes and an extra field of 20, a local record is 30 + 8 + 20 = 58 bytes. The view may be
    // longer and is cut to this, since dataSet() takes its size for the header's length.
    const size_t size = fixedSize + fields.nameLength() + fields.extraLength();
    const cmnByteView record = archive.view(offset, size);
    return record.size() < size ? cmnByteView() : record.sub(0, size);
}

cmnByteView localRecordView(opcZipSource& archive, uint64_t offset) {
    const cmnByteView fixed = archive.view(offset, kZipLocalSize);
    // A record too short to check is left to recordView(), which answers nothing without logging.
    if (fixed.size() >= kZipLocalSize && opcZipSignature(fixed.u32le(0)) != opcZipSignature::Local) {
        cmnErrorLog::Record(cmnErrorCategory::Zip, cmnErrorCode::Invalid, kReadLocal,
                            "Archive local header signature invalid; sig: 0x%08X", fixed.u32le(0));
        return {};
    }
    return recordView(archive, offset, kZipLocalSize, CommonFields::kInLocal);
}

cmnByteView extraField(cmnByteView extra, uint16_t id) {
    // An entry is an id, a length and that many bytes; the loop ends when fewer than 4 bytes are
    // left for another head.
    for (size_t at = 0; extra.has(at, 4); at += 4 + size_t(extra.u16le(at + 2))) {
        if (extra.u16le(at) == id) {
            return extra.clipped(at + 4, extra.u16le(at + 2));
        }
    }
    return {};
}

// Replaces the values that overflowed their fields. The standard form of the Zip64 field holds only those values;
// some producers write all of them, each in its place.
bool widen(cmnByteView extra, std::initializer_list<uint64_t*> values) {
    const auto overflowed = [](const uint64_t* value) { return *value == kZipOverflow32; };
    const cmnByteView field = extraField(extra, kZipExtraId64);
    // Counted before the loop, as a replaced value no longer shows that it overflowed. If only the
    // second of two values did, an 8-byte field is packed (1 == 1) and read at 0; a 16-byte field
    // is not (2 != 1), so the first value's place is skipped and the second is read at 8.
    const bool packed = field.size() / 8 == size_t(std::ranges::count_if(values, overflowed));
    size_t at = 0;
    for (uint64_t* value : values) {
        if (!overflowed(value)) {
            at += packed ? 0 : 8;
        } else if (field.has(at, 8)) {
            *value = field.u64le(at);
            at += 8;
        } else {
            return false;
        }
    }
    return true;
}

}  // namespace

std::shared_ptr<opcZipMember> opcZipMember::readLocalRecord(const std::shared_ptr<opcZipSource>& archive,
                                                            uint64_t offset) {
    const cmnByteView record = localRecordView(*archive, offset);
    if (record.empty()) {
        return nullptr;
    }
    const CommonFields fields(record, CommonFields::kInLocal);
    auto member = std::make_shared<opcZipMember>();
    fields.copyTo(*member);
    member->name = record.sub(kZipLocalSize, fields.nameLength()).text();
    member->headerOffset = offset;
    member->hasDescriptor = fields.flags() & kZipFlagDescriptor;
    // Must precede dataSet(), which gives the extent no length while a descriptor is still to
    // come.
    member->sized = !member->hasDescriptor;

    if (!isSupported(member->method)) {
        cmnErrorLog::Record(cmnErrorCategory::Zip, cmnErrorCode::Invalid, kReadLocal,
                            "%s: Unsupported archive compression method; mth: %u", member->name, member->method);
        return nullptr;
    }
    if (fields.flags() & kZipFlagEncrypted) {
        cmnErrorLog::Record(cmnErrorCategory::Zip, cmnErrorCode::Invalid, kReadLocal,
                            "%s: Archive encryption is unsupported", member->name);
        return nullptr;
    }
    if (!widen(record.from(kZipLocalSize + fields.nameLength()), {&member->size, &member->compressedSize})) {
        return nullptr;
    }
    member->dataSet(archive, record);
    return member;
}

std::shared_ptr<opcZipMember> opcZipMember::readCentralRecord(opcZipSource& archive, uint64_t offset, uint64_t& next) {
    const cmnByteView record = recordView(archive, offset, kZipCentralSize, CommonFields::kInCentral);
    if (record.empty()) {
        return nullptr;
    }
    const CommonFields fields(record, CommonFields::kInCentral);
    auto member = std::make_shared<opcZipMember>();
    fields.copyTo(*member);
    member->name = record.sub(kZipCentralSize, fields.nameLength()).text();
    member->headerOffset = record.u32le(42);
    const size_t commentLength = record.u16le(32);
    // Set before the checks, so that a caller can step past a member that is refused. A record cut
    // short leaves it untouched.
    next = offset + record.size() + commentLength;

    const bool valid = isSupported(member->method) && !(fields.flags() & kZipFlagEncrypted) &&
                       widen(record.from(kZipCentralSize + fields.nameLength()),
                             {&member->size, &member->compressedSize, &member->headerOffset});
    return valid ? member : nullptr;
}

bool opcZipMember::dataLocate(const std::shared_ptr<opcZipSource>& archive) {
    if (!dataOffset) {
        // Only the header's length is used; the sizes stay those of the directory. Its name and
        // extra field may differ in length from the central record's, so it has to be read. A
        // failure leaves dataOffset empty, and the next call tries again.
        if (const cmnByteView record = localRecordView(*archive, headerOffset); !record.empty()) {
            dataSet(archive, record);
        }
    }
    return dataOffset.has_value();
}

void opcZipMember::dataSet(const std::shared_ptr<opcZipSource>& archive, cmnByteView localHeader) {
    dataOffset = headerOffset + localHeader.size();
    data = {archive, *dataOffset, sized ? std::optional(compressedSize) : std::nullopt,
            method == opcZipMethod::Deflated};
}

uint64_t opcZipMember::endOffset() const {
    // No stream reaches INT64_MAX, and a larger size must not wrap round to an earlier record.
    return *dataOffset + std::min<uint64_t>(compressedSize, INT64_MAX) + (hasDescriptor ? descriptorSize() : 0);
}

bool opcZipMember::finish(opcZipSource& archive, uint64_t compressed, uint64_t plain) {
    // Only the signature and the CRC are taken from the descriptor; the sizes are what the caller
    // counted. On failure the member stays unsized.
    const cmnByteView descriptor = archive.view(*dataOffset + compressed, descriptorSize());
    if (descriptor.size() < descriptorSize() || opcZipSignature(descriptor.u32le(0)) != opcZipSignature::Descriptor) {
        return false;
    }
    crc = descriptor.u32le(4);
    size = plain;
    data.length = compressedSize = compressed;
    sized = true;
    return true;
}

// Data may hold the signature too, but hardly followed twice by its own offset.
bool opcZipMember::isDescriptor(cmnByteView candidate, uint64_t dataSize) const {
    if (opcZipSignature(candidate.u32le(0)) != opcZipSignature::Descriptor) {
        return false;
    }
    // The sizes start at 8, after signature and CRC, and take 4 or 8 bytes each. Stored data has
    // the same size either way, so both must match.
    return version <= kZipVersion
               ? candidate.u32le(8) == uint32_t(dataSize) && candidate.u32le(12) == uint32_t(dataSize)
               : candidate.u64le(8) == dataSize && candidate.u64le(16) == dataSize;
}

bool opcZipMember::_readToDescriptor(const opcZipSink& sink) {
    opcZipSource& archive = *data.source;
    for (uint64_t passed = 0;;) {
        const cmnByteView bytes = archive.view(*dataOffset + passed, descriptorSize());
        if (bytes.size() < descriptorSize()) {
            return false;
        }
        // The places where a whole descriptor fits. Of 4096 bytes, with a descriptor of 16, that
        // is 4081; the last 15 bytes come again in the next view, so a descriptor across the
        // boundary is found.
        const size_t candidates = bytes.size() - descriptorSize() + 1;
        for (size_t at = 0; const void* hit = std::memchr(bytes.data() + at, 'P', candidates - at); ++at) {
            at = size_t(static_cast<const uint8_t*>(hit) - bytes.data());
            if (isDescriptor(bytes.from(at), passed + at)) {
                // The sink goes first, because finish() may move the window under these bytes.
                return sink(bytes.sub(0, at)) && finish(archive, passed + at, passed + at);
            }
        }
        if (!sink(bytes.sub(0, candidates))) {
            return false;
        }
        passed += candidates;
    }
}
