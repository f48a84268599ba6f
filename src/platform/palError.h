#pragma once

#include <cstdint>

// System error numbers as the print system counts them. They reach output modules through the exported helpers.
enum palError : uint32_t {
    kPalOk = 0,
    kPalFileNotFound = 2,
    kPalPathNotFound = 3,
    kPalAccessDenied = 5,
    kPalInvalidHandle = 6,
    kPalNotEnoughMemory = 8,
    kPalGeneralFailure = 31,
    kPalFileExists = 80,
    kPalInvalidParameter = 87,
    kPalDiskFull = 112,
    kPalInsufficientBuffer = 122,
    kPalModuleNotFound = 126,
    kPalEntryNotFound = 127,
    kPalMoreData = 234,
    kPalFileInvalid = 1006,
    kPalResourceNotFound = 1814,
};

// The number for the calling thread's errno.
palError palErrorFromErrno();
