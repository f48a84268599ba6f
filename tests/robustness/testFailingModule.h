// An output module that can have every entry there is, and whose entries fail when the armed testFault says so.
#pragma once

#include <set>

#include "support/recorder/testRecorder.h"

class testFailingModule : public testRecorder {
public:
    // A module has either the older or the newer form of an entry; `Bare` leaves all it can to the filter.
    enum class Kind { Older, Newer, Bare };

    testFailingModule(Kind kind, int32_t failure);

    // The library that starts a module of this kind.
    static std::u16string Library(Kind kind);
    // Of the table's entries, then "init" and "deinit". Queries are named by code, as in calls().
    static std::set<std::string> EntryNames();

    // The course of the job and the pixels of its sides, however they were cut into bands.
    std::string printout() const;
    size_t bandsOut() const { return lent_.size(); }

    std::vector<std::string> called;
    std::set<std::string> failed;
    int starts = 0, stops = 0;
    // Synchronous banding gives a band's memory back with the band.
    bool freesDeliveredBands = true;

private:
    friend struct testFailingEntries;

    int32_t statusOf(const std::string& name);
    void bandTakeBack(const void* memory);

    const int32_t failure_;
    VnoModuleTable working_{};
    std::mutex mutex_;
    std::map<const void*, std::vector<uint8_t>> lent_;
};
