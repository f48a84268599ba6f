#pragma once

#include "common/cmnContainers.h"
#include "package/zip/opcZipMember.h"

// The members of an archive by name, without regard to ASCII case.
class opcZipDirectory {
public:
    // Where the central directory of a complete archive starts, going by the records at its end.
    static std::optional<uint64_t> centralDirLocate(opcZipSource& archive, uint64_t archiveSize);
    // Adds the members of the central directory at `offset`. False if it is damaged or disagrees with its end records.
    bool centralDirLoad(opcZipSource& archive, uint64_t offset);

    // Records and throws if the name is taken.
    void _memberAdd(std::shared_ptr<opcZipMember> member);
    std::shared_ptr<opcZipMember> find(std::string_view name) const;
    void remove(const opcZipMember& member) { members_.erase(members_.find(member.name)); }

    // Whether this central directory agrees with the local records; the first difference is recorded.
    bool agreesWith(const opcZipDirectory& locals) const;

private:
    uint64_t checkEnd64(opcZipSource& archive, uint64_t at, uint64_t directoryOffset) const;
    void checkEnd(cmnByteView end, uint64_t directoryOffset) const;

    cmnNoCaseMap<std::shared_ptr<opcZipMember>, std::string_view> members_;  // the keys are the members' own names
};

// The one report of a name that is taken, for readers and writers.
void opcZipReportDuplicate(std::string_view name, bool thenThrow);
