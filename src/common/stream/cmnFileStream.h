#pragma once

#include "common/cmnString.h"
#include "common/stream/cmnStream.h"
#include "platform/palPrinter.h"

class palFileRemoval;

enum class cmnFileDisposition { OpenExisting = 0, OpenOrCreate = 1, Create = 2, CreateNew = 3 };

// A stream over a file, opened with a user's rights when a token is given. It starts with one hold; while it has
// none its handle is closed and it refuses all input and output, and the next hold() reopens it where it was.
class cmnFileStream : public cmnStream {
public:
    cmnFileStream();
    // Throws when the file cannot be opened. `openFlags` are further palOpenFlags.
    cmnFileStream(cmnStringView name, cmnStreamAccessFlags access, cmnFileDisposition disposition,
                  uint32_t openFlags = 0, const palToken* token = nullptr);

    bool open(cmnStringView name, cmnStreamAccessFlags access, cmnFileDisposition disposition, uint32_t openFlags = 0,
              const palToken* token = nullptr);
    const cmnString& nameGet() const { return name_; }
    // Why the system refused the last operation that it did refuse.
    palError systemError() const { return systemError_; }

    bool read(void* buffer, size_t length, size_t& got) override;
    bool peek(void* buffer, size_t length, size_t& got) override;
    bool write(const void* buffer, size_t length, size_t& written) override;
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override;
    bool sizeGet(uint64_t& size) override;
    bool close() override;
    bool hold() override;
    bool unhold() override;

private:
    bool succeeded(palError result);
    bool openHandle(uint32_t disposition);
    bool restorePosition();
    bool usable() const { return holds_ > 0 && !failed(); }

    cmnString name_;
    palFile file_;
    const palToken* token_ = nullptr;
    uint32_t openFlags_ = 0;
    uint32_t holds_ = 0;
    palError systemError_ = kPalOk;
};

// A new, private, readable and writable file that is gone with the stream. Construction throws on failure.
class cmnFileTempStream final : public cmnFileStream {
public:
    // Only a named one closes its handle while it has no hold. The others lose their name at once, so that nothing of
    // them is left when the process is killed.
    enum class Kind { Nameless, Named };
    explicit cmnFileTempStream(Kind kind = Kind::Nameless);
    ~cmnFileTempStream() override;

    // A path in the temporary folder that nobody can guess; open it with cmnFileDisposition::CreateNew.
    static palError _tempName(cmnString& name, cmnStringView prefix);

private:
    std::unique_ptr<palFileRemoval> removal_;
};
