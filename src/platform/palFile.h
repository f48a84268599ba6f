// Files. Failures are answered as system error numbers. In a path "\" is a separator like "/", and "C:\Temp"
// stands for the host's folder (palHost_t). Under a palImpersonation only that user's files can be reached.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/palError.h"

enum palOpenFlags : uint32_t {
    kPalOpenRead = 0x1,
    kPalOpenWrite = 0x2,

    kPalOpenExisting = 0x00,
    kPalOpenAlways = 0x10,
    kPalOpenTruncate = 0x20,
    kPalOpenCreateAlways = 0x30,
    kPalOpenCreateNew = 0x50,
    kPalOpenDispositionMask = 0x70,

    kPalOpenAppend = 0x100,
    kPalOpenDeleteOnClose = 0x200,
    kPalOpenPrivate = 0x400,  // a file that is created can be read by its owner only
};

enum class palSeekOrigin : uint32_t { Start = 0, Current = 1, End = 2 };

// An open file, closed on destruction.
class palFile {
public:
    palFile() = default;
    palFile(palFile&& other) noexcept;
    palFile& operator=(palFile&& other) noexcept;
    ~palFile() { close(); }

    bool isOpen() const { return descriptor_ >= 0; }
    // Delivers fewer bytes than asked only at the end of the file.
    palError read(void* buffer, size_t length, size_t& got);
    // Writes everything or fails.
    palError write(const void* buffer, size_t length);
    palError seek(int64_t offset, palSeekOrigin origin, uint64_t& position);
    palError size(uint64_t& size) const;
    palError close();

private:
    friend palError palFileOpenA(std::string_view, uint32_t, palFile&);
    friend class palFileMap_t;

    int descriptor_ = -1;
};

palError palFileOpenA(std::string_view name, uint32_t flags, palFile& file);
palError palFileOpenW(std::u16string_view name, uint32_t flags, palFile& file);
palError palFileDelete(std::u16string_view name);
bool palFileExists(std::u16string_view name);

// A file mapped into memory, unmapped on destruction.
class palFileMap_t {
public:
    palFileMap_t() = default;
    palFileMap_t(palFileMap_t&& other) noexcept;
    palFileMap_t& operator=(palFileMap_t&& other) noexcept;
    ~palFileMap_t();

    std::span<uint8_t> bytes() const { return bytes_; }

private:
    friend palError palFileOpenMapped(std::string_view, uint32_t, uint64_t, palFileMap_t&);
    palError map(const palFile& file, bool writable, uint64_t size);

    std::span<uint8_t> bytes_;
};

// Maps the first `size` bytes, or for 0 the whole file; an empty file is an error. Writable with kPalOpenWrite.
palError palFileOpenMapped(std::string_view name, uint32_t flags, uint64_t size, palFileMap_t& map);

// kPalFileExists when it is already there.
palError palFolderCreate(std::string_view name);
// The names of what a folder holds, sorted; none when it cannot be read.
std::vector<std::string> palFolderList(std::string_view name);

// The system's folder for temporary files, with its trailing separator.
std::u16string palTempFolder();

// What the open flags mean to a Windows back end.
struct palWin32Open_t {
    uint32_t access, shareMode, disposition, attributes;
};
palWin32Open_t palOpenFlagsToWin32(uint32_t flags);
