#pragma once

#include "package/opc/opcPart.h"
#include "package/zip/opcAccess.h"

// A part that pages share and find by name: fonts, images, profiles, dictionaries, tickets, the discard control.
// Constructing one does not enter it anywhere: hand it to opcPartCache::adopt, or make it with opcPartCache::emplace.
class opcPartManaged : public opcPart {
public:
    // An empty name makes the part nameless.
    opcPartManaged(cmnStringView name, opcPartType_t type, opcPackage& package);

    // The name under which the part is cached and stored. nameSet() changes only the name it is written under.
    const cmnString& keyName() const { return keyName_; }

    cmnString nameMake(uint32_t) const override { return name(); }
    cmnStringView relationType() const override;
    // Drops the stored data now if nothing refers to the part, else at its last release.
    bool discardMark() override;
    uint32_t release(uint32_t count = 1) override;
    bool write(opcPackage& target) override;

    // The size of the part's data. The first form answers false on failure, the second records and throws.
    bool getSize(uint64_t& size);
    uint64_t getSize();
    // Null if the data cannot be opened. Only a stream opened with kOpcReadRandom can seek freely.
    virtual cmnStreamRef getStream(cmnStreamAccessFlags access);
    // Reads the first min(count, size) bytes.
    virtual bool readData(uint32_t count, void* buffer);
    // Drops the stored data.
    virtual bool discard();

protected:
    // The copy is nameless, and leaves the discarding of the stored data to the original.
    opcPartManaged(const opcPartManaged& other);

    // Finds the size that getSize() then remembers.
    virtual bool sizeQuery(uint64_t& size);
    // The method that a failure of getSize() is recorded under.
    virtual const char* sizeReporter() const { return "opcPartManaged::getSize"; }

private:
    bool discardOnce();

    cmnString keyName_;
    uint64_t size_ = 0;
    bool discarded_ = false;
};

// How the data of an opcPartManagedShell is stored and decoded. Every operation receives the shell it serves.
// As it stands, the data is the part's member in the package's archive.
class opcPartManagedCore {
public:
    virtual ~opcPartManagedCore() = default;

    virtual opcPartType_t partType() const = 0;
    virtual cmnString nameMake(uint32_t number) const = 0;
    virtual bool digest(opcPartManaged& part);
    virtual bool discard(opcPartManaged& part);
    virtual bool getSize(opcPartManaged& part, uint64_t& size);
    virtual cmnStreamRef getStream(opcPartManaged& part, cmnStreamAccessFlags access);
    // Reads exactly `count` bytes from the start of getStream().
    virtual bool readData(opcPartManaged& part, uint32_t count, void* buffer);
    virtual bool write(opcPartManaged& part, opcPackage& target);
};

// A core whose data is a seekable stream from the caller: an embedded image or font, a built-in profile.
class opcPartManagedCoreLocal : public virtual opcPartManagedCore {
public:
    explicit opcPartManagedCoreLocal(cmnStreamRef stream) : stream_(std::move(stream)) {}

    bool discard(opcPartManaged& part) override;
    bool getSize(opcPartManaged& part, uint64_t& size) override;
    // The stream itself, rewound; null once discarded.
    cmnStreamRef getStream(opcPartManaged& part, cmnStreamAccessFlags access) override;
    bool write(opcPartManaged& part, opcPackage& target) override;

private:
    cmnStreamRef stream_;
};

// A managed part that leaves everything about its data to a core, which it owns. The core must be set before the
// part is used.
class opcPartManagedShell : public opcPartManaged {
public:
    opcPartManagedShell(cmnStringView name, opcPartType_t type, opcPackage& package,
                        std::unique_ptr<opcPartManagedCore> core = nullptr);

    opcPartManagedCore* core() const { return core_.get(); }
    // Answers the previous core.
    std::unique_ptr<opcPartManagedCore> coreSet(std::unique_ptr<opcPartManagedCore> core);

    bool digest() override;
    cmnString nameMake(uint32_t number) const override { return core_->nameMake(number); }
    bool write(opcPackage& target) override;
    cmnStreamRef getStream(cmnStreamAccessFlags access) override { return core_->getStream(*this, access); }
    bool readData(uint32_t count, void* buffer) override;
    bool discard() override { return core_->discard(*this); }

protected:
    bool sizeQuery(uint64_t& size) override { return core_->getSize(*this, size); }
    const char* sizeReporter() const override { return "opcPartManagedShell::getSize"; }

private:
    std::unique_ptr<opcPartManagedCore> core_;
};
