// The printer and the user that a job belongs to. Whoever hosts the filter fills these records and keeps them
// alive and unchanged for the job; a printer handle or a user token is a pointer to one.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Named values, as in printer data or one registry key. Names compare without regard to case.
class palValues {
public:
    void set(std::u16string_view name, std::span<const uint8_t> bytes);
    void setString(std::u16string_view name, std::u16string_view text);  // stored with its terminator
    void setU32(std::u16string_view name, uint32_t value);
    // Null when absent.
    const std::vector<uint8_t>* find(std::u16string_view name) const;

private:
    std::vector<std::pair<std::u16string, std::vector<uint8_t>>> values_;
};

struct palPrinter {
    palValues data;
    std::vector<std::u16string> dependentFiles;  // full paths of the driver's files, in order
    std::u16string dataFile;
};

struct palToken {
    std::vector<std::pair<std::u16string, palValues>> registry;  // the user's hive, by key
    std::vector<std::string> folders;  // the user may read and write the regular files at or below these
};

// While it lives, the calling thread opens and deletes files with the token's rights. A null token changes nothing.
class palImpersonation {
public:
    explicit palImpersonation(const palToken* token);
    ~palImpersonation();
    palImpersonation(const palImpersonation&) = delete;
    palImpersonation& operator=(const palImpersonation&) = delete;

    // Null while the thread has the process's own rights.
    static const palToken* current();

private:
    const palToken* previous_;
};
