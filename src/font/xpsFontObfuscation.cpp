#include "font/xpsFontObfuscation.h"

std::optional<xpsFontKey> xpsFontKey::FromName(cmnStringView partName) {
    cmnStringView rest = partName.substr(partName.rfind(u'/') + 1);
    xpsFontKey key;
    for (size_t digit = 0; digit < 2 * key.guid_.size(); ++digit) {
        // Drops at most one hyphen before a digit, so a doubled hyphen, or one after the last
        // digit, makes the name invalid.
        rest.remove_prefix(rest.starts_with(u'-'));
        const int value = rest.empty() ? -1 : cmnHexDigit(rest.front());
        if (value < 0) {
            return std::nullopt;
        }
        rest.remove_prefix(1);
        key.guid_[digit / 2] = uint8_t(key.guid_[digit / 2] << 4 | value);
    }
    return rest.empty() || rest.starts_with(u'.') ? std::optional(key) : std::nullopt;
}

void xpsFontKey::apply(std::span<uint8_t> bytes, uint64_t offset) const {
    for (size_t i = 0; i < bytes.size() && offset + i < kCoveredBytes; ++i) {
        // The key runs backwards: byte 0 takes guid_[15], byte 15 takes guid_[0], and byte 16
        // starts again at guid_[15].
        bytes[i] ^= guid_[guid_.size() - 1 - (offset + i) % guid_.size()];
    }
}

bool xpsFontObfStream::fetch(bool (cmnStream::*operation)(void*, size_t, size_t&), void* buffer, size_t length,
                             size_t& got) {
    got = 0;
    if (!linkAllows(cmnStreamAccess::Read)) {
        return false;
    }
    // Taken first, because a read moves the position past the bytes to restore.
    const uint64_t offset = link_->tell();
    if (!(*link_.*operation)(buffer, length, got)) {
        return failLike(*link_);
    }
    key_.apply({static_cast<uint8_t*>(buffer), got}, offset);
    state_.set(cmnStreamState::End, link_->atEnd());
    return true;
}

bool xpsFontObfStream::write(const void* buffer, size_t length, size_t& written) {
    written = 0;
    if (!linkAllows(cmnStreamAccess::Write)) {
        return false;
    }
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    std::array<uint8_t, xpsFontKey::kCoveredBytes> head;
    const uint64_t offset = link_->tell();
    // The caller's bytes are const, so the covered ones are changed in a copy: at offset 20, a
    // write of 100 takes 12 from the copy.
    const size_t headLength = offset < head.size() ? std::min<size_t>(head.size() - offset, length) : 0;
    std::copy_n(bytes, headLength, head.data());
    key_.apply({head.data(), headLength}, offset);
    if (!link_->writeAll(head.data(), headLength) || !link_->writeAll(bytes + headLength, length - headLength)) {
        return failLike(*link_);
    }
    written = length;
    return true;
}

int64_t xpsFontObfStream::seek(int64_t offset, cmnSeekOrigin origin) {
    if (failed() || !(link_ || refuse(cmnStreamError::NoLink))) {
        return -1;
    }
    const int64_t position = link_->seek(offset, origin);
    if (position < 0) {
        failLike(*link_);
    }
    state_.set(cmnStreamState::End, link_->atEnd());
    return position;
}
