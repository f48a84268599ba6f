#pragma once

#include <string>
#include <string_view>

#include "platform/palError.h"

// An entry of a library that somebody else has loaded, by the system's handle. Null when there is none.
void* palProcAddressGet(void* library, const char* name);

// A library loaded at run time, unloaded on destruction.
class palLibrary {
public:
    palLibrary() = default;
    ~palLibrary() { free(); }
    palLibrary(const palLibrary&) = delete;
    palLibrary& operator=(const palLibrary&) = delete;

    palError load(std::u16string_view path);
    void free();
    // The loader's own words for the last failure of load().
    const std::string& errorText() const { return errorText_; }

    // Null when the library has no such entry.
    template <class Function>
    Function* entry(const char* name) const {
        return reinterpret_cast<Function*>(palProcAddressGet(handle_, name));
    }

private:
    void* handle_ = nullptr;
    std::string errorText_;
};

// The folder that holds the program or shared library this code is part of, with its trailing separator.
std::string palThisModuleFolder();
