#pragma once

#include <deque>

#include "package/zip/opcZipMember.h"

// Holds the data of members that cannot be read from the archive as they are needed: because the archive cannot seek
// back, or because a reader wants to seek in deflated data. Small members stay in memory, within fixed budgets;
// a temporary file is made only when one does not fit.
class opcZipBackingStore {
public:
    static constexpr size_t kSmallMember = 2 << 20;

    enum class Keep {
        Always,           // the archive cannot deliver the data again
        WhileInUse,       // it can: a small member is forgotten once no stream reads it and newer ones need the room
        OnlyIfConvenient  // likewise, and a large member is not kept at all
    };
    // Passes a member's data to the sink it is given.
    using Producer = std::function<bool(const opcZipSink&)>;

    explicit opcZipBackingStore(bool filePerMember) : filePerMember_(filePerMember) {}

    // Parks what the producer delivers, and points the member at it. False if the producer or the file fails.
    bool park(opcZipMember& member, bool deflated, Keep keep, const Producer& producer);

private:
    void remember(opcZipMember& member, std::vector<uint8_t> bytes);

    bool filePerMember_;
    std::shared_ptr<opcZipSource> sharedFile_;
    size_t permanentBytes_ = 0;
    std::deque<std::pair<std::shared_ptr<opcZipSource>, size_t>> recent_;
    size_t recentBytes_ = 0;
};
