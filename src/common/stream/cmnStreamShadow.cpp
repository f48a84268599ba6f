/*
 * Lets several users share one stream without losing their places. Each transfer or seek first
 * puts the link at position_, runs there, and then takes the link's new position as its own. A
 * failure leaves position_ as it was.
 */
#include "common/stream/cmnStreamShadow.h"

cmnStreamShadow::cmnStreamShadow(const cmnStreamRef& target) : cmnStreamLinked(target, target->access()) {
    position_ = link_->tell();
}

// The seek and the operation belong together: another user's call between them would make the
// operation run at the wrong place. A relative seek works for the same reason, as the link already
// stands at this view's position.
template <class Operation>
bool cmnStreamShadow::atOwnPosition(Operation operation) {
    if (!link_->seekTo(position_) || !operation()) {
        return failLike(*link_);
    }
    position_ = link_->tell();
    return true;
}

bool cmnStreamShadow::read(void* buffer, size_t length, size_t& got) {
    got = 0;
    return atOwnPosition([&] { return link_->read(buffer, length, got); });
}

bool cmnStreamShadow::peek(void* buffer, size_t length, size_t& got) {
    got = 0;
    return atOwnPosition([&] { return link_->peek(buffer, length, got); });
}

bool cmnStreamShadow::write(const void* buffer, size_t length, size_t& written) {
    written = 0;
    return atOwnPosition([&] { return link_->write(buffer, length, written); });
}

int64_t cmnStreamShadow::seek(int64_t offset, cmnSeekOrigin origin) {
    return atOwnPosition([&] { return link_->seek(offset, origin) >= 0; }) ? int64_t(position_) : -1;
}

bool cmnStreamShadow::sizeGet(uint64_t& size) { return link_->sizeGet(size) || failLike(*link_); }
