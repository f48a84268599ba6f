// The module's files: names, streams, folders.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "color/core/io/cmmStream.h"
#include "platform/palFile.h"

struct cmmPath_t {
    std::string name;
    std::string fullPath;
};

cmmPath_t cmmPathCreate(std::string_view text);
bool cmmPathIsAbsolute(std::string_view text);
// An absolute name stands alone.
cmmPath_t cmmPathJoin(const cmmPath_t& directory, std::string_view name);

enum class cmmFileMode_t { Read, Write, Update, Append, AppendUpdate };

// Unbuffered. Throws BadArgument for a path without a name and FileOpen when the file cannot be opened.
class cmmFileStream final : public cmmStream {
public:
    cmmFileStream(const cmmPath_t& path, cmmFileMode_t mode);

    // FileCreated when the mode was Update and the file did not exist.
    std::optional<cmmStatus_t> notice() const { return notice_; }

private:
    uint64_t size() const override { return size_; }
    void readAt(uint64_t position, std::span<uint8_t> buffer) override;
    void writeAt(uint64_t position, std::span<const uint8_t> bytes) override;
    bool _moveTo(uint64_t position);

    palFile file_;
    uint64_t size_ = 0;
    bool appends_;
    std::optional<cmmStatus_t> notice_;
};

// What a profile is read from: a file when the path is not empty, else memory, with its real length.
struct cmmSource_t {
    std::span<const uint8_t> memory;
    cmmPath_t path;
};

std::unique_ptr<cmmStream> cmmSourceOpen(const cmmSource_t& source);

// The names in a folder, without the folder; none when it cannot be read. With `create`, a missing folder is made,
// or DirectoryCreate thrown.
std::vector<std::string> cmmDirList(const cmmPath_t& directory, bool create);
cmmPath_t cmmTempDir();

void cmmFileDelete(const cmmPath_t& path);
void cmmFileCopy(const cmmPath_t& from, const cmmPath_t& to);
void cmmFileMove(const cmmPath_t& from, const cmmPath_t& to);

// What follows `keyword` at the start of a line of text, up to the line's end, with each run of blanks and tabs
// made one blank and none at the front. Nothing when the line starts otherwise.
std::optional<std::string> cmmLineValue(std::string_view line, std::string_view keyword);
