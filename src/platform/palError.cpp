/*
 * Maps groups of errno values to the nearest print system number; call it straight after the
 * failed call, before another can change errno.
 */
#include "platform/palError.h"

#include <cerrno>

palError palErrorFromErrno() {
    switch (errno) {
        case ENOENT: return kPalFileNotFound;
        case ENOTDIR:
        case ENAMETOOLONG: return kPalPathNotFound;
        case EACCES:
        case EPERM:
        case EISDIR:
        case ELOOP:
        case EROFS: return kPalAccessDenied;
        case EBADF: return kPalInvalidHandle;
        case ENOMEM: return kPalNotEnoughMemory;
        case EEXIST: return kPalFileExists;
        case EINVAL: return kPalInvalidParameter;
        case ENOSPC:
        case EDQUOT:
        case EFBIG: return kPalDiskFull;
        // Also reached when errno is 0, so the answer is never kPalOk.
        default: return kPalGeneralFailure;
    }
}
