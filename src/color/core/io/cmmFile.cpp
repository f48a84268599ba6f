/*
 * Puts files behind the stream interface and wraps the platform's file and folder calls, turning
 * the failures it checks into cmmError. Paths come from cmmPathCreate or cmmPathJoin, and opening,
 * copying and deleting look at fullPath alone. A cmmFileStream asks for the file's length once, on
 * opening, and then tracks it in size_, so the bounds that cmmStream checks come from that number
 * and not from the disk. Copying and moving are built on two such streams.
 */
#include "color/core/io/cmmFile.h"

#include "platform/palText.h"

namespace {

bool isSeparator(char character) { return character == '/' || character == '\\'; }

uint32_t openFlags(cmmFileMode_t mode) {
    switch (mode) {
        case cmmFileMode_t::Read: return kPalOpenRead;
        case cmmFileMode_t::Write: return kPalOpenWrite | kPalOpenCreateAlways;
        case cmmFileMode_t::Update: return kPalOpenRead | kPalOpenWrite;
        case cmmFileMode_t::Append: return kPalOpenWrite | kPalOpenAlways;
        case cmmFileMode_t::AppendUpdate: return kPalOpenRead | kPalOpenWrite | kPalOpenAlways;
    }
    throw cmmError(cmmStatus_t::FileOpen);
}

}  // namespace

cmmPath_t cmmPathCreate(std::string_view text) { return {std::string(text), std::string(text)}; }

bool cmmPathIsAbsolute(std::string_view text) {
    // A drive letter counts only with a separator after it: "C:/a" is absolute, "C:a" is not.
    return (!text.empty() && isSeparator(text[0])) || (text.size() > 2 && text[1] == ':' && isSeparator(text[2]));
}

cmmPath_t cmmPathJoin(const cmmPath_t& directory, std::string_view name) {
    cmmPath_t path = cmmPathCreate(name);
    if (!cmmPathIsAbsolute(name) && !directory.fullPath.empty()) {
        path.fullPath = directory.fullPath + (isSeparator(directory.fullPath.back()) ? "" : "/") + path.name;
    }
    return path;
}

cmmFileStream::cmmFileStream(const cmmPath_t& path, cmmFileMode_t mode)
    : appends_(mode == cmmFileMode_t::Append || mode == cmmFileMode_t::AppendUpdate) {
    cmmRequire(!path.fullPath.empty(), cmmStatus_t::BadArgument);
    palError error = palFileOpenA(path.fullPath, openFlags(mode), file_);
    if (error == kPalFileNotFound && mode == cmmFileMode_t::Update) {
        // Only a file that was not found is created; any other error goes on to the check below.
        // If the creation fails too, the constructor throws and the notice is never seen.
        error = palFileOpenA(path.fullPath, openFlags(mode) | kPalOpenCreateNew, file_);
        notice_ = cmmStatus_t::FileCreated;
    }
    cmmRequire(!error && !file_.size(size_), cmmStatus_t::FileOpen);
}

bool cmmFileStream::_moveTo(uint64_t position) {
    return file_.seek(static_cast<int64_t>(position), palSeekOrigin::Start, position) == kPalOk;
}

void cmmFileStream::readAt(uint64_t position, std::span<uint8_t> buffer) {
    size_t got = 0;
    cmmRequire(_moveTo(position) && !file_.read(buffer.data(), buffer.size(), got) && got == buffer.size(),
               cmmStatus_t::ReadPastEnd);
}

void cmmFileStream::writeAt(uint64_t position, std::span<const uint8_t> bytes) {
    // In the append modes the caller's position is ignored. size_ has to stay current so that each
    // write lands after the last.
    position = appends_ ? size_ : position;
    cmmRequire(_moveTo(position) && !file_.write(bytes.data(), bytes.size()), cmmStatus_t::WritePastEnd);
    size_ = std::max(size_, position + bytes.size());
}

std::unique_ptr<cmmStream> cmmSourceOpen(const cmmSource_t& source) {
    if (source.path.fullPath.empty()) {
        return std::make_unique<cmmMemStream>(source.memory);
    }
    return std::make_unique<cmmFileStream>(source.path, cmmFileMode_t::Read);
}

std::vector<std::string> cmmDirList(const cmmPath_t& directory, bool create) {
    if (create) {
        const palError error = palFolderCreate(directory.fullPath);
        cmmRequire(error == kPalOk || error == kPalFileExists, cmmStatus_t::DirectoryCreate);
    }
    return palFolderList(directory.fullPath);
}

cmmPath_t cmmTempDir() { return cmmPathCreate(palToUtf8(palTempFolder())); }

void cmmFileDelete(const cmmPath_t& path) {
    cmmRequire(!palFileDelete(palToUtf16(path.fullPath)), cmmStatus_t::FileDelete);
}

void cmmFileCopy(const cmmPath_t& from, const cmmPath_t& to) {
    cmmFileStream source(from, cmmFileMode_t::Read);
    // Opened second, so that a source that cannot be opened throws before the target is touched.
    cmmFileStream target(to, cmmFileMode_t::Write);
    std::array<uint8_t, 16384> buffer;
    while (!source.atEnd()) {
        // 20000 bytes go as 16384 and 3616; first() keeps the stale rest of the buffer out of the
        // file.
        target.writeBytes(std::span(buffer).first(source.readSome(buffer)));
    }
}

void cmmFileMove(const cmmPath_t& from, const cmmPath_t& to) {
    cmmFileCopy(from, to);
    cmmFileDelete(from);
}

// The keyword need not end at a word boundary: "NAMES x" yields "S x" for "NAME". An empty keyword
// matches any line and gives an empty value.
std::optional<std::string> cmmLineValue(std::string_view line, std::string_view keyword) {
    if (!line.starts_with(keyword)) {
        return std::nullopt;
    }
    std::string value;
    for (const char character : line.substr(keyword.size())) {
        if (keyword.empty() || character == '\r' || character == '\n' || character == '\0') {
            break;
        }
        if (character != ' ' && character != '\t') {
            value += character;
        } else if (!value.empty() && value.back() != ' ') {
            // One blank at the end survives: "NAME\t a  b \r\n" gives "a b " for "NAME".
            value += ' ';
        }
    }
    return value;
}
