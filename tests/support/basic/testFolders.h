// Files and folders for tests.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// A path below the checkout, and one below the build's bin/.
std::string testSourcePath(std::string_view relative);
std::string testBinPath(std::string_view relative);

// Throws when the file cannot be read.
std::vector<uint8_t> testReadFile(const std::string& path);

inline std::vector<uint8_t> testBytes(std::string_view text) { return {text.begin(), text.end()}; }
inline std::string testText(const std::vector<uint8_t>& bytes) { return {bytes.begin(), bytes.end()}; }

// A new folder that is removed, with all it holds, on destruction.
class testFolder {
public:
    testFolder();
    ~testFolder();
    testFolder(const testFolder&) = delete;
    testFolder& operator=(const testFolder&) = delete;

    const std::string& path() const { return path_; }
    std::string path(std::string_view name) const { return path_ + "/" + std::string(name); }
    std::u16string widePath(std::string_view name) const;
    // Makes a file, and the folders on its way; answers its path.
    std::string write(std::string_view name, std::string_view content) const;
    // The names of what it holds, sorted.
    std::vector<std::string> list() const;

private:
    std::string path_;
};
