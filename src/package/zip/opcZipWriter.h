#pragma once

#include <unordered_set>

#include "common/cmnContainers.h"
#include "package/zip/opcZipMember.h"

// The writing side of a ZIP archive. Members go out one after another: starting one, or the directory, closes the
// stream of the one before. Names have no leading "/".
class opcZipWriter {
public:
    // With `lateHeaders` a member goes straight to the sink and its sizes follow it; without, it is staged in a
    // temporary file until its header can hold them.
    opcZipWriter(cmnStreamRef sink, bool lateHeaders) : sink_(std::move(sink)), lateHeaders_(lateHeaders) {}

    // A stream for the data of a member with the name, time and method of `record`. The data must stay below 4 GB.
    // Null if the name is taken, which is recorded, or the header cannot be written.
    cmnStreamRef memberCreate(opcZipRecord_t record);
    // Adds a member whose record is final and whose bytes are those of the extent.
    bool memberCopy(opcZipRecord_t record, const opcZipExtent_t& extent);
    bool commentSet(std::vector<uint8_t> comment);
    // Lists the members that were completed. False if any was not, or the sink fails.
    bool centralDirWrite();

private:
    class MemberStream;
    struct Entry : opcZipRecord_t {
        bool complete = false;
    };

    std::shared_ptr<Entry> entryAdd(opcZipRecord_t record);
    void closeOpenMember();

    cmnStreamRef sink_;
    bool lateHeaders_;
    std::vector<std::shared_ptr<Entry>> entries_;
    std::unordered_set<std::string_view, cmnNoCaseHash, cmnNoCaseEqual> names_;
    std::weak_ptr<cmnStream> openMember_;
    std::vector<uint8_t> comment_;
};
