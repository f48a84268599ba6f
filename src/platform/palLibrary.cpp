/*
 * Wraps the dynamic loader: load() first drops the library held before, so pointers obtained from
 * entry() must not be used after it.
 */
#include "platform/palLibrary.h"

#include <dlfcn.h>
#include <link.h>

#include <filesystem>

#include "platform/palPath.h"
#include "platform/palText.h"

palError palLibrary::load(std::u16string_view path) {
    free();
    // RTLD_NOW makes unresolved functions fail here and not at their first call.
    handle_ = ::dlopen(palNativePath(palToUtf8(path)).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (handle_) {
        return kPalOk;
    }
    const char* reason = ::dlerror();
    errorText_ = reason ? reason : "";
    return kPalModuleNotFound;
}

void palLibrary::free() {
    if (handle_) {
        ::dlclose(handle_);
        handle_ = nullptr;
    }
}

void* palProcAddressGet(void* library, const char* name) { return library ? ::dlsym(library, name) : nullptr; }

std::string palThisModuleFolder() {
    Dl_info info{};
    void* map = nullptr;
    ::dladdr1(reinterpret_cast<void*>(&palThisModuleFolder), &info, &map, RTLD_DL_LINKMAP);
    // The loader has no name for the program itself.
    const char* name = map ? static_cast<link_map*>(map)->l_name : "";
    std::error_code ignored;
    // For the program itself the name is empty, and the link in /proc leads to its file. If
    // resolving fails, the result is empty.
    return std::filesystem::canonical(*name ? name : "/proc/self/exe", ignored).remove_filename();
}
