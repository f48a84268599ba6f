#pragma once

#include "package/zip/opcArchiveZip.h"
#include "package/zip/opcZipAllowance.h"
#include "package/zip/opcZipBackingStore.h"
#include "package/zip/opcZipDirectory.h"

// The reading side of a ZIP archive. A complete one is known from its central directory. One that is still arriving
// is walked from the front, one local record after another, and every member passed is remembered.
// Names have no leading "/". Damaged data throws.
class opcZip {
public:
    using MemberRef = std::shared_ptr<opcZipMember>;

    opcZip(cmnStreamRef stream, const opcZipOptions& options);

    // The first of the names that is known, else the first that turns up within `steps` further records.
    MemberRef memberFind(std::span<const cmnStringA> names, size_t& index, uint32_t steps);
    // Makes the member's sizes known.
    void memberMeasure(const MemberRef& member);
    cmnStreamRef memberOpen(const MemberRef& member, cmnStreamAccessFlags access);
    // The member's bytes as they are held, deflated or not; nothing while their length is unknown.
    std::optional<opcZipExtent_t> memberExtent(const MemberRef& member);
    bool memberDiscard(const MemberRef& member);

    uint64_t knownSize() const { return std::min(std::max(streamSize_, source_->reach()), sizeCap_); }
    void confine(uint64_t size, uint64_t reading);
    uint64_t readingLeft() const { return reading_->reserve(); }
    uint64_t inflatedTotal() const { return *inflatedTotal_; }
    bool checkIntegrity();

private:
    using Keep = opcZipBackingStore::Keep;

    MemberRef walk(std::span<const cmnStringA> names, size_t& index, uint32_t steps);
    MemberRef readNextRecord();
    bool passActive();
    bool skip(const MemberRef& member);
    bool backingStore(const MemberRef& member, bool decode, Keep keep);
    bool parkInflated(const MemberRef& member, Keep keep);
    bool parkPassing(const MemberRef& member);

    opcZipOptions options_;
    std::shared_ptr<opcZipSource> source_;
    opcZipDirectory members_;
    opcZipBackingStore store_;
    std::shared_ptr<opcZipAllowance> reading_;  // shared with the streams
    opcZipAllowance parking_;
    uint64_t streamSize_ = 0;  // unless the stream cannot tell
    uint64_t sizeCap_ = UINT64_MAX;
    std::shared_ptr<uint64_t> inflatedTotal_ = std::make_shared<uint64_t>();  // shared with the members
    bool wholeContent_;
    bool localsEnded_ = false;
    MemberRef active_;       // the member walked last, until its end has been found
    uint64_t highMark_ = 0;  // where the active member starts, or else the next record
};
