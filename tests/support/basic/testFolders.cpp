/*
 * Locates files of the checkout and the build, reads whole files, and gives a test a folder of its
 * own that lasts as long as its testFolder object.
 */
#include "support/basic/testFolders.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/palText.h"

namespace fs = std::filesystem;

std::string testSourcePath(std::string_view relative) { return XPS_SOURCE_DIR "/" + std::string(relative); }
std::string testBinPath(std::string_view relative) { return XPS_BIN_DIR "/" + std::string(relative); }

std::vector<uint8_t> testReadFile(const std::string& path) {
    // file_size throws by itself when the file is missing; the check below catches a file that
    // cannot be opened or comes up short.
    std::vector<uint8_t> bytes(fs::file_size(path));
    if (!std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes))) {
        throw std::runtime_error("cannot read " + path);
    }
    return bytes;
}

testFolder::testFolder() : path_(fs::temp_directory_path() / "xps-XXXXXX") {
    // mkdtemp overwrites the six X in place, so path_ then holds the real name.
    if (!mkdtemp(path_.data())) {
        throw std::runtime_error("cannot make " + path_);
    }
}

testFolder::~testFolder() {
    std::error_code ignored;
    // The overload with an error code does not throw, which in a destructor would end the process.
    fs::remove_all(path_, ignored);
}

std::u16string testFolder::widePath(std::string_view name) const { return palToUtf16(path(name)); }

std::string testFolder::write(std::string_view name, std::string_view content) const {
    const fs::path file = path(name);
    fs::create_directories(file.parent_path());
    // The temporary stream closes with this statement, so the content is written out before the
    // path is returned.
    std::ofstream(file, std::ios::binary) << content;
    return file;
}

std::vector<std::string> testFolder::list() const {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(path_)) {
        names.push_back(entry.path().filename());
    }
    std::ranges::sort(names);
    return names;
}
