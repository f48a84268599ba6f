// The records of the ZIP format, as far as packages use it. All numbers are little-endian.
#pragma once

#include <cstddef>
#include <cstdint>

enum class opcZipSignature : uint32_t {
    Local = 0x04034b50,
    Central = 0x02014b50,
    Descriptor = 0x08074b50,
    DigitalSignature = 0x05054b50,
    End64 = 0x06064b50,
    Locator64 = 0x07064b50,
    End = 0x06054b50,
};

enum class opcZipMethod : uint16_t { Stored = 0, Deflated = 8 };

// The fixed part of each record, in bytes.
inline constexpr size_t kZipSignatureSize = 4;
inline constexpr size_t kZipLocalSize = 30;
inline constexpr size_t kZipCentralSize = 46;
inline constexpr size_t kZipDigitalSignatureSize = 6;
inline constexpr size_t kZipEnd64Size = 56;
inline constexpr size_t kZipEnd64Uncounted = 12;  // what the record's own size field leaves out
inline constexpr size_t kZipLocator64Size = 20;
inline constexpr size_t kZipEndSize = 22;
inline constexpr size_t kZipMaxComment = 0xFFFF;

inline constexpr uint16_t kZipFlagEncrypted = 0x1;
inline constexpr uint16_t kZipFlagDescriptor = 0x8;
inline constexpr uint16_t kZipVersion = 20;
inline constexpr uint16_t kZipVersion64 = 45;
inline constexpr uint16_t kZipExtraId64 = 0x0001;

// A field that holds one of these says that its value is in a Zip64 record.
inline constexpr uint32_t kZipOverflow32 = 0xFFFFFFFF;
inline constexpr uint16_t kZipOverflow16 = 0xFFFF;
