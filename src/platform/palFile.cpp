/*
 * Wraps POSIX descriptors, folders and shared mappings, and reports most failures as a palError
 * taken from errno. Functions that get a name let palFilePlace split it into an open folder and a
 * name within it, and pass both to the calls that end in "at". A restricted place brings stricter
 * flags and a check of the file type. Opening and mapping build their result in a local object and
 * move it to the caller only when every step has succeeded, so a failure leaves the caller's
 * object as it was.
 */
#include "platform/palFile.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <memory>
#include <utility>

#include "platform/palPath.h"
#include "platform/palText.h"

namespace {

// One way of opening in three notations: the flag of this interface, the open() flags and the
// Win32 number.
struct Disposition {
    uint32_t flag;
    int posix;
    uint32_t win32;
};

constexpr Disposition kDispositions[] = {
    {kPalOpenCreateNew, O_CREAT | O_EXCL, 1},
    {kPalOpenCreateAlways, O_CREAT | O_TRUNC, 2},
    {kPalOpenExisting, 0, 3},
    {kPalOpenAlways, O_CREAT, 4},
    {kPalOpenTruncate, O_TRUNC, 5},
};

// Null when the masked bits match no row; opening then fails, while the Win32 translation gives 0.
const Disposition* dispositionOf(uint32_t flags) {
    const auto found = std::ranges::find(kDispositions, flags & kPalOpenDispositionMask, &Disposition::flag);
    return found == std::end(kDispositions) ? nullptr : found;
}

// Without the write flag the answer is O_RDONLY, even if the read flag is missing too.
int accessOf(uint32_t flags) { return !(flags & kPalOpenWrite) ? O_RDONLY : flags & kPalOpenRead ? O_RDWR : O_WRONLY; }

palError resultOf(int answer) { return answer < 0 ? palErrorFromErrno() : kPalOk; }

// Takes off one separator at most: "spool/" becomes "spool", while "/" stays, as nothing would be
// left of it.
std::string_view withoutTrailingSeparator(std::string_view path) {
    return path.size() > 1 && (path.ends_with('/') || path.ends_with('\\')) ? path.substr(0, path.size() - 1) : path;
}

}  // namespace

palFile::palFile(palFile&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}

// The old descriptor is swapped into `other` and stays open there, so none is lost, and assigning
// an object to itself does no harm.
palFile& palFile::operator=(palFile&& other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    return *this;
}

// Repeats short reads until the buffer is full or the file ends. Reaching the end is a success
// with `got` below `length`; after an error `got` still tells how much arrived.
palError palFile::read(void* buffer, size_t length, size_t& got) {
    for (got = 0; got < length;) {
        const ssize_t count = ::read(descriptor_, static_cast<char*>(buffer) + got, length - got);
        if (count == 0) {
            break;
        }
        if (count > 0) {
            got += size_t(count);
        } else if (errno != EINTR) {
            return palErrorFromErrno();
        }
    }
    return kPalOk;
}

palError palFile::write(const void* buffer, size_t length) {
    for (size_t done = 0; done < length;) {
        const ssize_t count = ::write(descriptor_, static_cast<const char*>(buffer) + done, length - done);
        // No progress without an error would repeat forever, so it is reported as a full disk.
        if (count == 0) {
            return kPalDiskFull;
        }
        if (count > 0) {
            done += size_t(count);
        } else if (errno != EINTR) {
            return palErrorFromErrno();
        }
    }
    return kPalOk;
}

palError palFile::seek(int64_t offset, palSeekOrigin origin, uint64_t& position) {
    const int whence = origin == palSeekOrigin::Start     ? SEEK_SET
                       : origin == palSeekOrigin::Current ? SEEK_CUR
                                                          : SEEK_END;
    const off_t answer = ::lseek(descriptor_, offset, whence);
    if (answer < 0) {
        return palErrorFromErrno();
    }
    position = uint64_t(answer);
    return kPalOk;
}

// The zeroed status makes the size 0 when fstat fails.
palError palFile::size(uint64_t& size) const {
    struct stat status {};
    const palError error = resultOf(::fstat(descriptor_, &status));
    size = uint64_t(status.st_size);
    return error;
}

// The descriptor is forgotten before the result is known, so a failed close is not tried again on
// a number that may be in use elsewhere by then. Closing twice is harmless.
palError palFile::close() { return isOpen() ? resultOf(::close(std::exchange(descriptor_, -1))) : kPalOk; }

palError palFileOpenA(std::string_view name, uint32_t flags, palFile& file) {
    const Disposition* disposition = dispositionOf(flags);
    if (!disposition) {
        return kPalInvalidParameter;
    }
    const palFilePlace place(name);
    if (place.error()) {
        return place.error();
    }
    // Without O_NONBLOCK a pipe would hold the job up before its type could be checked.
    const int caution = place.restricted() ? O_NOFOLLOW | O_NONBLOCK : 0;
    palFile opened;
    opened.descriptor_ =
        ::openat(place.folder(), place.name(), accessOf(flags) | disposition->posix | caution | O_CLOEXEC,
                 flags & kPalOpenPrivate ? 0600 : 0666);
    struct stat status {};
    // If the open failed, fstat is skipped and errno is still that of openat.
    if (!opened.isOpen() || ::fstat(opened.descriptor_, &status) < 0) {
        return palErrorFromErrno();
    }
    // Tests the open descriptor and not the name, which could lead to something else by now. The
    // directory test is needed because a directory can be opened for reading.
    if (S_ISDIR(status.st_mode) || (place.restricted() && !S_ISREG(status.st_mode))) {
        return kPalAccessDenied;
    }
    // The name goes at once, not at closing; the data lives on until the last descriptor and
    // mapping are gone.
    if ((flags & kPalOpenDeleteOnClose) && ::unlinkat(place.folder(), place.name(), 0) < 0) {
        return palErrorFromErrno();
    }
    // Only sets the starting position. After a later seek, writes go to the new position and not
    // to the end.
    if ((flags & kPalOpenAppend) && ::lseek(opened.descriptor_, 0, SEEK_END) < 0) {
        return palErrorFromErrno();
    }
    file = std::move(opened);
    return kPalOk;
}

palError palFileOpenW(std::u16string_view name, uint32_t flags, palFile& file) {
    return palFileOpenA(palToUtf8(name), flags, file);
}

// Removes files but not folders, as unlinkat gets no flag for those.
palError palFileDelete(std::u16string_view name) {
    const palFilePlace place(palToUtf8(name));
    return place.error() ? place.error() : resultOf(::unlinkat(place.folder(), place.name(), 0));
}

// Follows links, so a link whose target is gone does not exist. A name that cannot be resolved
// answers false as well.
bool palFileExists(std::u16string_view name) {
    const palFilePlace place(palToUtf8(name));
    return !place.error() && ::faccessat(place.folder(), place.name(), F_OK, 0) == 0;
}

palFileMap_t::palFileMap_t(palFileMap_t&& other) noexcept : bytes_(std::exchange(other.bytes_, {})) {}

palFileMap_t& palFileMap_t::operator=(palFileMap_t&& other) noexcept {
    std::swap(bytes_, other.bytes_);
    return *this;
}

palFileMap_t::~palFileMap_t() {
    if (!bytes_.empty()) {
        ::munmap(bytes_.data(), bytes_.size());
    }
}

// Needs an object without a mapping, since bytes_ is simply overwritten.
palError palFileMap_t::map(const palFile& file, bool writable, uint64_t size) {
    uint64_t fileSize = 0;
    if (const palError error = file.size(fileSize)) {
        return error;
    }
    // A size of 0 means the whole file. With a file of 100 bytes, a size of 4096 makes a writable
    // file grow to 4096 and fails for a read-only one. An empty file with size 0 fails too, as
    // mmap takes no empty range.
    size = size ? size : fileSize;
    // Touching a mapped page beyond the file's end would be fatal.
    if (size == 0 || (size > fileSize && (!writable || ::ftruncate(file.descriptor_, off_t(size)) < 0))) {
        return kPalFileInvalid;
    }
    // Shared, so that changes made through a writable view reach the file.
    void* view = ::mmap(nullptr, size, writable ? PROT_READ | PROT_WRITE : PROT_READ, MAP_SHARED, file.descriptor_, 0);
    if (view == MAP_FAILED) {
        return palErrorFromErrno();
    }
    bytes_ = {static_cast<uint8_t*>(view), size};
    return kPalOk;
}

palError palFileOpenMapped(std::string_view name, uint32_t flags, uint64_t size, palFileMap_t& map) {
    // A mapping has no write position, so appending makes no sense for it.
    if (flags & kPalOpenAppend) {
        return kPalInvalidParameter;
    }
    palFile file;
    if (const palError error = palFileOpenA(name, flags, file)) {
        return error;
    }
    palFileMap_t mapped;
    // A shared writable view needs a descriptor open for both reading and writing. The view stays
    // valid after `file` is gone.
    if (const palError error = mapped.map(file, accessOf(flags) == O_RDWR, size)) {
        return error;
    }
    map = std::move(mapped);
    return kPalOk;
}

palError palFolderCreate(std::string_view name) {
    const palFilePlace place(withoutTrailingSeparator(name));
    return place.error() ? place.error() : resultOf(::mkdirat(place.folder(), place.name(), 0777));
}

// A folder that cannot be opened gives the same empty list as an empty one.
std::vector<std::string> palFolderList(std::string_view name) {
    const palFilePlace place(withoutTrailingSeparator(name));
    const int flags = O_RDONLY | O_DIRECTORY | O_CLOEXEC | (place.restricted() ? O_NOFOLLOW : 0);
    const int descriptor = place.error() ? -1 : ::openat(place.folder(), place.name(), flags);
    if (descriptor < 0) {
        return {};
    }
    // From here on closedir also closes the descriptor; only if fdopendir fails must it be closed
    // by hand.
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::fdopendir(descriptor), ::closedir);
    if (!folder) {
        ::close(descriptor);
        throw std::bad_alloc();
    }
    std::vector<std::string> names;
    while (const dirent* entry = ::readdir(folder.get())) {
        if (const std::string_view found = entry->d_name; found != "." && found != "..") {
            names.emplace_back(found);
        }
    }
    // readdir promises no order, so sorting makes the result repeatable.
    std::ranges::sort(names);
    return names;
}

// The result ends with a separator, so a file name can be appended directly. An empty TMPDIR
// counts as unset.
std::u16string palTempFolder() {
    const char* variable = std::getenv("TMPDIR");
    const std::u16string folder = palToUtf16(variable && *variable ? variable : "/tmp");
    return folder.ends_with(u'/') ? folder : folder + u'/';
}

palWin32Open_t palOpenFlagsToWin32(uint32_t flags) {
    constexpr uint32_t kGenericRead = 0x80000000, kGenericWrite = 0x40000000;
    constexpr uint32_t kShareRead = 0x1, kShareWrite = 0x2;
    constexpr uint32_t kNormal = 0x80, kTemporary = 0x100, kDeleteOnClose = 0x04000000;

    const bool reads = flags & kPalOpenRead, writes = flags & kPalOpenWrite;
    const Disposition* disposition = dispositionOf(flags);
    // Writing decides the share mode even when reading is asked for too. Delete on close gives the
    // attributes 0x80 | 0x100 | 0x04000000 = 0x04000180.
    return {
        .access = (reads ? kGenericRead : 0) | (writes ? kGenericWrite : 0),
        .shareMode = writes  ? kShareWrite
                     : reads ? kShareRead
                             : 0,
        .disposition = disposition ? disposition->win32 : 0,
        .attributes = kNormal | (flags & kPalOpenDeleteOnClose ? kTemporary | kDeleteOnClose : 0),
    };
}
