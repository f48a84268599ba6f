/*
 * Finds embedded resources by type and name, either of which is a string or a small number cast to
 * a pointer. Registrations chain their tables into one list, which serves kPalThisModule; another
 * module is itself a pointer to a table. The wide loader narrows its arguments and joins the 8-bit
 * one.
 */
#include "platform/palResource.h"

#include "platform/palText.h"

namespace {

// Constant initialisation makes this null before any registration's constructor runs, whatever the
// order of static objects.
constinit const palResourceRegistration* gRegistrations = nullptr;

bool isId(const void* name) { return reinterpret_cast<uintptr_t>(name) <= UINT16_MAX; }

// With an id on either side only the pointer values are compared, since an id must not be
// dereferenced as text.
bool sameName(const char* a, const char* b) { return isId(a) || isId(b) ? a == b : palEqualsNoCase(a, b); }

// The 8-bit form of a wide name; an id stays one.
const char* narrowed(const char16_t* name, std::string& storage) {
    if (isId(name)) {
        return reinterpret_cast<const char*>(name);
    }
    storage = palToUtf8(name);
    return storage.c_str();
}

}  // namespace

palResourceRegistration::palResourceRegistration(std::span<const VnxResource_t> resources) noexcept
    : resources_(resources), next_(gRegistrations) {
    // Added at the front, so the latest registration is searched first.
    gRegistrations = this;
}

const VnxResource_t* palResourceFind(palModule module, const char* type, const char* name) {
    const auto matches = [&](const VnxResource_t& r) { return sameName(r.type, type) && sameName(r.name, name); };
    if (module != kPalThisModule) {
        const auto* resource = static_cast<const VnxResource_t*>(module);
        // Such a table ends with an entry whose type is null.
        while (resource->type && !matches(*resource)) {
            ++resource;
        }
        return resource->type ? resource : nullptr;
    }
    for (const palResourceRegistration* table = gRegistrations; table; table = table->next_) {
        if (const auto found = std::ranges::find_if(table->resources_, matches); found != table->resources_.end()) {
            return &*found;
        }
    }
    return nullptr;
}

palError palResourceLoadA(palModule module, const char* type, const char* name, std::span<const uint8_t>& bytes) {
    const VnxResource_t* resource = palResourceFind(module, type, name);
    // A second attempt finds names stored with their quotation marks: LOGO also matches "LOGO" in
    // quotes. An id has no text to quote.
    if (!resource && !isId(name)) {
        resource = palResourceFind(module, type, ('"' + std::string(name) + '"').c_str());
    }
    if (!resource) {
        return kPalResourceNotFound;
    }
    bytes = {static_cast<const uint8_t*>(resource->data), resource->size};
    return kPalOk;
}

palError palResourceLoad(palModule module, const char16_t* type, const char16_t* name,
                         std::span<const uint8_t>& bytes) {
    // Two buffers, because both narrowed texts must stay alive throughout the call.
    std::string typeText, nameText;
    return palResourceLoadA(module, narrowed(type, typeText), narrowed(name, nameText), bytes);
}
