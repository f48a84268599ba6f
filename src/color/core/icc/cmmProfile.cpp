#include "color/core/icc/cmmProfile.h"

#include "color/core/spaces/cmmSpace.h"

namespace {

constexpr uint32_t kTableOffset = 132;
constexpr uint32_t kEntrySize = 12;

constexpr uint64_t padded(uint64_t size) { return (size + 3) & ~uint64_t{3}; }

// Hands every field of a header to `transfer` as a span, in stored order.
template <class Header, class Transfer>
void forEachField(Header& h, Transfer&& transfer) {
    const auto words = [&](auto&... fields) { (transfer(std::span(&fields, 1)), ...); };
    const auto array = [&](auto& field) { transfer(std::span(field.data(), field.size())); };
    words(h.size, h.cmmType, h.version, h.profileClass, h.colorSpace, h.pcs);
    array(h.date);
    words(h.magic, h.platform, h.flags, h.manufacturer, h.model);
    array(h.attributes);
    words(h.intent);
    array(h.illuminant);
    words(h.creator);
    array(h.id);
    array(h.reserved);
}

}  // namespace

cmmIccHeader_t cmmIccHeaderRead(cmmStream& stream) {
    cmmIccHeader_t header;
    forEachField(header, [&](auto field) {
        stream.readTyped(field);
        // Tested as soon as it is known, so that a short document of another kind is not called truncated.
        cmmRequire(header.magic == kCmmIccMagic || header.magic == kCmmWcsMagic, cmmStatus_t::NotAProfile);
    });
    return header;
}

void cmmProfile::_readTable(cmmStream& stream) {
    const uint64_t available = stream.remaining();
    header_ = cmmIccHeaderRead(stream);
    const uint64_t count = stream.read<uint32_t>();
    cmmRequire(kTableOffset + kEntrySize * count <= header_.size && header_.size <= available,
               cmmStatus_t::ReadPastEnd);
    tags_.resize(count);
    for (cmmTagEntry_t& tag : tags_) {
        tag.signature = stream.read<uint32_t>();
        tag.offset = stream.read<uint32_t>();
        tag.size = stream.read<uint32_t>();
    }
}

cmmProfile cmmProfile::read(cmmStream& stream) {
    cmmProfile profile;
    profile._readTable(stream);
    profile.data_ = stream.readVector<uint8_t>(profile.header_.size - profile._dataOffset());
    return profile;
}

cmmProfile cmmProfile::readInfo(cmmStream& stream) {
    const uint64_t start = stream.tell();
    cmmProfile table;
    table._readTable(stream);
    cmmProfile profile;
    profile.setHeader(table.header_);
    if (const cmmTagEntry_t* description = table.findTag(cmnTag("desc"))) {
        stream.seek(static_cast<int64_t>(start + description->offset));
        profile.putTag(description->signature, stream.readVector<uint8_t>(description->size));
    }
    return profile;
}

void cmmProfile::write(cmmStream& stream) const {
    forEachField(header_, [&](auto field) { stream.writeTyped(field); });
    stream.write<uint32_t>(tags_.size());
    for (const cmmTagEntry_t& tag : tags_) {
        stream.write<uint32_t>(tag.signature, tag.offset, tag.size);
    }
    stream.writeBytes(data_);
}

void cmmProfile::setHeader(const cmmIccHeader_t& header) {
    header_ = header;
    _updateSize();
}

void cmmProfile::updateId() {
    cmmIccHeader_t header = header_;
    header_.flags = 0;
    header_.intent = cmmIntent_t::Perceptual;
    header_.id = {};
    cmmMd5Stream stream;
    write(stream);
    header.id = stream.digest();
    header_ = header;
}

const cmmTagEntry_t* cmmProfile::findTag(cmmSignature_t signature) const {
    const auto found = std::ranges::find(tags_, signature, &cmmTagEntry_t::signature);
    return found != tags_.end() && found->size > 0 ? &*found : nullptr;
}

std::vector<uint8_t> cmmProfile::tagData(cmmSignature_t signature) const {
    const cmmTagEntry_t* tag = findTag(signature);
    if (!tag) {
        return {};
    }
    cmmRequire(tag->size <= header_.size, cmmStatus_t::ReadPastEnd);
    std::vector<uint8_t> bytes(tag->size);
    if (tag->offset >= _dataOffset()) {
        std::ranges::copy(cmnByteView(data_).clipped(tag->offset - _dataOffset(), tag->size), bytes.begin());
    }
    return bytes;
}

void cmmProfile::putTag(cmmSignature_t signature, std::span<const uint8_t> bytes) {
    const auto found = std::ranges::find(tags_, signature, &cmmTagEntry_t::signature);
    const auto index = static_cast<size_t>(found - tags_.begin());
    if (index == tags_.size()) {
        setTagEntry({signature});
    }
    setTagData(index, bytes);
}

void cmmProfile::setTagData(size_t index, std::span<const uint8_t> bytes) {
    cmmRequire(index < tags_.size(), cmmStatus_t::BadArgument);
    cmmRequire(padded(header_.size) + padded(bytes.size()) <= UINT32_MAX, cmmStatus_t::OutOfMemory);
    _releaseData(index);
    if (bytes.empty()) {
        tags_.erase(tags_.begin() + static_cast<ptrdiff_t>(index));
        _moveTags(0, -int64_t{kEntrySize});
    } else {
        data_.resize(padded(data_.size()));
        tags_[index].offset = static_cast<uint32_t>(_dataOffset() + data_.size());
        tags_[index].size = static_cast<uint32_t>(bytes.size());
        data_.insert(data_.end(), bytes.begin(), bytes.end());
        data_.resize(padded(data_.size()));
    }
    _updateSize();
}

void cmmProfile::setTagEntry(cmmTagEntry_t entry) {
    const auto found = std::ranges::find(tags_, entry.signature, &cmmTagEntry_t::signature);
    if (found != tags_.end()) {
        *found = entry;
        return;
    }
    tags_.push_back(entry);
    _moveTags(0, kEntrySize);
    _updateSize();
}

// Takes a tag's bytes out of the profile, unless another tag uses some of them.
void cmmProfile::_releaseData(size_t index) {
    const uint64_t begin = tags_[index].offset;
    const uint64_t end = begin + padded(tags_[index].size);
    tags_[index].size = 0;
    const bool shared = std::ranges::any_of(tags_, [&](const cmmTagEntry_t& other) {
        return other.size > 0 && other.offset < end && uint64_t{other.offset} + other.size > begin;
    });
    if (!shared && begin >= _dataOffset() && end <= header_.size) {
        const auto first = data_.begin() + static_cast<ptrdiff_t>(begin - _dataOffset());
        data_.erase(first, first + static_cast<ptrdiff_t>(end - begin));
        _moveTags(static_cast<uint32_t>(end), -static_cast<int64_t>(end - begin));
    }
}

void cmmProfile::_moveTags(uint32_t from, int64_t distance) {
    for (cmmTagEntry_t& tag : tags_) {
        if (tag.offset >= from) {
            tag.offset = cmnSaturate<uint32_t>(tag.offset + distance);
        }
    }
}

uint32_t cmmProfile::_dataOffset() const { return static_cast<uint32_t>(kTableOffset + kEntrySize * tags_.size()); }

void cmmProfile::_updateSize() { header_.size = static_cast<uint32_t>(_dataOffset() + data_.size()); }

cmmProfile cmmSpaceProfileCreate(cmmSignature_t space) {
    cmmRequire(cmmSpaceTest(space), cmmStatus_t::BadArgument);
    cmmProfile profile;
    profile.setHeader({.profileClass = kCmmSpaceClass, .colorSpace = space, .pcs = kCmmLab});
    profile.updateId();
    return profile;
}
