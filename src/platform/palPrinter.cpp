/*
 * Keeps named values as raw bytes in a flat list, and the calling thread's user in a thread-local
 * pointer that nested impersonations save and restore.
 */
#include "platform/palPrinter.h"

#include "platform/palText.h"

namespace {

thread_local const palToken* tToken = nullptr;

}  // namespace

void palValues::set(std::u16string_view name, std::span<const uint8_t> bytes) {
    // Erasing first keeps names unique. It also means that `bytes` must not point into the value
    // being replaced, and that pointers from find() do not survive a set().
    std::erase_if(values_, [&](const auto& value) { return palEqualsNoCase(value.first, name); });
    values_.emplace_back(name, std::vector(bytes.begin(), bytes.end()));
}

void palValues::setString(std::u16string_view name, std::u16string_view text) {
    // A view need not end in a null, but this copy does: "A4" is stored as 6 bytes.
    const std::u16string terminated(text);
    set(name, {reinterpret_cast<const uint8_t*>(terminated.c_str()), (text.size() + 1) * sizeof(char16_t)});
}

void palValues::setU32(std::u16string_view name, uint32_t value) {
    set(name, {reinterpret_cast<const uint8_t*>(&value), sizeof value});
}

const std::vector<uint8_t>* palValues::find(std::u16string_view name) const {
    const auto found = std::ranges::find_if(values_, [&](const auto& v) { return palEqualsNoCase(v.first, name); });
    return found == values_.end() ? nullptr : &found->second;
}

palImpersonation::palImpersonation(const palToken* token) : previous_(tToken) {
    // A null token leaves an outer impersonation in force.
    if (token) {
        tToken = token;
    }
}

palImpersonation::~palImpersonation() { tToken = previous_; }

const palToken* palImpersonation::current() { return tToken; }
