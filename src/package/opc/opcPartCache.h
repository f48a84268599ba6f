#pragma once

#include "common/cmnContainers.h"
#include "package/opc/opcPartManaged.h"

#include <list>
#include <optional>
#include <unordered_map>

class cmnStreamMem;
class opcPartFactory;

// Owns the managed parts of a job and finds them by name, without regard to ASCII case. A part stays until its
// package is cleared or it is erased; nothing here adds a reference. Of several parts with one name the newest is
// found. The cache outlives the packages that use it.
class opcPartCache {
public:
    explicit opcPartCache(opcPartFactory& factory);
    ~opcPartCache();

    // Documents, sequences and pages are not cached: their readers get them from factory().create().
    opcPartFactory& factory() const { return factory_; }

    // The cached part of that name, whatever its type or state; never makes one.
    opcPartManaged* find(cmnStringView name) const;
    // The cached part, or one that the factory makes from the package's archive. Null if the cached part has another
    // type or is discardable, if the type is not a managed one, or if the factory makes none. Records nothing,
    // but see opcPackage::keep. Part names start with a slash, which is added to a reference without one: a job cannot
    // name the parts that are made here under other names.
    opcPartManaged* lookup(cmnStringView reference, opcPartType_t type, opcPackage& package);
    // A part whose data is Base64 text (white space is allowed). The same key with the same data answers the part
    // made before, or null if that has another type (UnknownImage matches any). Other data under a key in use gives
    // a part named after the key with a number appended, so refer to the part by its own name().
    opcPartManaged* createFromData(cmnStringView key, cmnStringView base64, opcPartType_t type, opcPackage& package);
    opcPartManaged* createFromBytes(cmnStringView key, std::vector<uint8_t> bytes, opcPartType_t type,
                                    opcPackage& package);
    // The factory's other two creations, for managed types.
    opcPartManaged* createFromStream(cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package);
    opcPartManaged* createNew(opcPartType_t type, opcPackage& package);

    // Takes over a managed part and answers it. Answers null, and deletes it, if it is null or not managed.
    opcPartManaged* adopt(std::unique_ptr<opcPart> part);
    template <class Part, class... Args>
    Part& emplace(Args&&... args) {
        return static_cast<Part&>(*adopt(std::make_unique<Part>(std::forward<Args>(args)...)));
    }

    std::vector<opcPartManaged*> partsOf(opcPartType_t type) const;
    // Deletes a part that nothing refers to any more.
    void erase(opcPartManaged& part);
    // Deletes the parts of one package, or with null all parts.
    void packageClear(const opcPackage* package);
    size_t size() const { return parts_.size(); }

private:
    using Namesakes = std::list<opcPartManaged*>;  // oldest first
    struct Entry {
        std::unique_ptr<opcPartManaged> part;
        std::shared_ptr<const cmnStreamMem> embeddedData;
        std::optional<Namesakes::iterator> namePlace;
    };

    opcPartFactory& factory_;
    std::unordered_map<const opcPartManaged*, Entry> parts_;
    cmnNoCaseMap<Namesakes> byName_;
};
