/*
 * Translates a path and splits it into a folder descriptor and a name. Without an impersonation
 * the name is the whole path, relative to the working directory; with one, restrictToUser()
 * resolves, checks and opens.
 */
#include "platform/palPath.h"

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>

#include "platform/palFile.h"
#include "platform/palHost.h"
#include "platform/palPrinter.h"
#include "platform/palText.h"

namespace fs = std::filesystem;

namespace {

bool liesInside(const fs::path& file, const std::string& folder) {
    std::error_code error;
    const fs::path root = fs::canonical(folder, error);
    // Compares whole path components, so "/home/ab/x" does not count as inside "/home/a".
    return !error && std::mismatch(root.begin(), root.end(), file.begin(), file.end()).first == root.end();
}

}  // namespace

std::string palNativePath(std::string_view path) {
    constexpr std::string_view kTemp = "C:/Temp";
    std::string native(path);
    std::ranges::replace(native, '\\', '/');
    // The prefix must end at a separator or the end of the path: "C:\Temp\a" is redirected,
    // "C:\Temperature" is not.
    if (palEqualsNoCase(std::string_view(native).substr(0, kTemp.size()), kTemp) &&
        (native.size() == kTemp.size() || native[kTemp.size()] == '/')) {
        const std::string folder = palHostGet().tempFolder;
        native.replace(0, kTemp.size(), folder.empty() ? palToUtf8(palTempFolder()) : folder);
    }
    return native;
}

palFilePlace::palFilePlace(std::string_view path)
    : name_(palNativePath(path)), folder_(AT_FDCWD), restricted_(palImpersonation::current() != nullptr) {
    // System calls would stop at an embedded null and see a shorter name than the one given.
    if (name_.find('\0') != name_.npos) {
        error_ = kPalInvalidParameter;
    } else if (restricted_) {
        error_ = restrictToUser();
    }
}

palFilePlace::~palFilePlace() {
    if (folder_ >= 0) {
        ::close(folder_);
    }
}

palError palFilePlace::restrictToUser() {
    std::error_code error;
    const fs::path absolute = fs::absolute(name_, error);
    // The weak form accepts a file that does not exist yet.
    const fs::path file = fs::weakly_canonical(absolute, error);
    const auto holdsFile = [&](const std::string& folder) { return liesInside(file, folder); };
    if (error || !file.is_absolute() || std::ranges::none_of(palImpersonation::current()->folders, holdsFile)) {
        return kPalAccessDenied;
    }
    // For "/home/a/x" this opens "/", "home" and "a" in turn, each relative to the one before.
    // O_NOFOLLOW refuses a step that has become a link since the path was resolved.
    for (const fs::path& step : file.parent_path()) {
        const int next = ::openat(folder_, step.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (next < 0) {
            return kPalPathNotFound;
        }
        // False in the first round, since AT_FDCWD is negative and not a descriptor to close.
        if (folder_ >= 0) {
            ::close(folder_);
        }
        folder_ = next;
    }
    name_ = file.filename();
    return kPalOk;
}
