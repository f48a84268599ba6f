// How the platform layer reads a path. For its own use only.
#pragma once

#include <string>
#include <string_view>

#include "platform/palError.h"

// The system's name for a path: "/" for "\", and the host's folder for "C:\Temp".
std::string palNativePath(std::string_view path);

// Where a file lies, for the *at() calls. Under an impersonation the path's links are resolved and checked against
// the user's folders, and its folder is then held open, so that nobody can redirect the path after the check.
class palFilePlace {
public:
    explicit palFilePlace(std::string_view path);
    ~palFilePlace();
    palFilePlace(const palFilePlace&) = delete;
    palFilePlace& operator=(const palFilePlace&) = delete;

    palError error() const { return error_; }
    // Whether a user's rights apply: then the name must not be followed as a link, and must be a regular file.
    bool restricted() const { return restricted_; }
    int folder() const { return folder_; }
    const char* name() const { return name_.c_str(); }

private:
    palError restrictToUser();

    std::string name_;
    int folder_;
    bool restricted_;
    palError error_ = kPalOk;
};
