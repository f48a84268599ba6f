/*
 * Owns the managed parts and finds them by name. Parts made by the factory, or handed in as
 * copies, enter through adopt(), which records them in parts_, the owning table, and, unless they
 * are nameless, in byName_. Several parts may share a name. erase() undoes both entries, and
 * packageClear() calls it for one package or for all of them, in an order that suits the
 * references between parts.
 */
#include "package/opc/opcPartCache.h"

#include <tuple>

#include "common/cmnFormat.h"
#include "common/stream/cmnStreamMem.h"
#include "package/opc/opcPackage.h"
#include "package/opc/opcPartFactory.h"

namespace {

// Must exceed the highest rank that deletionRank returns, or packageClear would leave parts of
// that rank behind.
constexpr int kDeletionRanks = 3;

// A part goes before those that its content can refer to: dictionaries and tickets use resources, and images profiles.
int deletionRank(opcPartType_t type) {
    switch (type) {
        case opcPartType_t::ResourceDictionary:
        case opcPartType_t::PrintTicket: return 0;
        case opcPartType_t::IccProfile: return 2;
        default: return 1;
    }
}

}  // namespace

opcPartCache::opcPartCache(opcPartFactory& factory) : factory_(factory) {}

opcPartCache::~opcPartCache() { packageClear(nullptr); }

opcPartManaged* opcPartCache::find(cmnStringView name) const {
    const auto found = byName_.find(name);
    // The part adopted last under a name wins. Calling back() is valid because erase() removes a
    // name together with its last part.
    return found == byName_.end() ? nullptr : found->second.back();
}

opcPartManaged* opcPartCache::lookup(cmnStringView reference, opcPartType_t type, opcPackage& package) {
    if (!opcIsManagedType(type)) {
        return nullptr;
    }
    // "a/b.png" and "/a/b.png" both look for "/a/b.png".
    const cmnString name = cmnString(reference.starts_with(u'/') ? u"" : u"/").append(reference);
    if (opcPartManaged* cached = find(name)) {
        // A cached part of another type, or a discardable one, gives null; no second part is made
        // under its name.
        return cached->type() == type && !cached->hasFlag(opcPartFlags::Discardable) ? cached : nullptr;
    }
    package.keepName(name);
    return adopt(factory_.create(name, type, package));
}

opcPartManaged* opcPartCache::createFromData(cmnStringView key, cmnStringView base64, opcPartType_t type,
                                             opcPackage& package) {
    return createFromBytes(key, palBase64Decode(base64), type, package);
}

opcPartManaged* opcPartCache::createFromBytes(cmnStringView key, std::vector<uint8_t> bytes, opcPartType_t type,
                                              opcPackage& package) {
    const auto data = std::make_shared<cmnStreamMem>(std::move(bytes));
    cmnString name(key);
    // Numbered by content, so that many parts under one key are not all compared with each other.
    for (auto number = uint32_t(cmnHashOf(data->bytes())); opcPartManaged* cached = find(name); ++number) {
        // The plain key is tried first. If it is taken by other content and the hash is 7, "key~7"
        // and "key~8" follow until the bytes match or a name is free. A part without embedded data
        // counts as different.
        const auto& cachedData = parts_.at(cached).embeddedData;
        if (cachedData && std::ranges::equal(cachedData->bytes(), data->bytes())) {
            // The same bytes are shared, unless the caller asks for a definite type that the
            // cached part does not have.
            return type == opcPartType_t::UnknownImage || type == cached->type() ? cached : nullptr;
        }
        name = cmnFormatW(u"%ls~%u", key, number);
    }
    opcPartManaged* part = createFromStream(name, data, type, package);
    if (part) {
        // Kept so that later calls can compare their bytes with this part's.
        parts_.at(part).embeddedData = data;
    }
    return part;
}

opcPartManaged* opcPartCache::createFromStream(cmnStringView name, cmnStreamRef stream, opcPartType_t type,
                                               opcPackage& package) {
    return adopt(factory_.create(name, std::move(stream), type, package));
}

opcPartManaged* opcPartCache::createNew(opcPartType_t type, opcPackage& package) {
    return adopt(factory_.createNew(type, package));
}

opcPartManaged* opcPartCache::adopt(std::unique_ptr<opcPart> part) {
    auto* const managed = dynamic_cast<opcPartManaged*>(part.get());
    // Also taken when the factory returned null. A part of an unmanaged kind is deleted on return.
    if (!managed) {
        return nullptr;
    }
    // The entry is made while `part` still owns the object, so a failed allocation here does not
    // leak it.
    Entry& entry = parts_[managed];
    entry.part.reset(managed);
    std::ignore = part.release();

    if (!managed->hasFlag(opcPartFlags::Nameless)) {
        // The list node is allocated before the name is entered, because a failure after that
        // would leave an empty list for find() to read. Splicing allocates nothing and keeps
        // `place` valid.
        Namesakes added{managed};
        const auto place = added.begin();
        Namesakes& namesakes = byName_[managed->keyName()];
        namesakes.splice(namesakes.end(), added);
        entry.namePlace = place;
    }
    return managed;
}

std::vector<opcPartManaged*> opcPartCache::partsOf(opcPartType_t type) const {
    std::vector<opcPartManaged*> found;
    for (const auto& [key, entry] : parts_) {
        if (entry.part->type() == type) {
            found.push_back(entry.part.get());
        }
    }
    return found;
}

void opcPartCache::erase(opcPartManaged& part) {
    // The part dies last, once the tables are in order again: its destructor may come back here.
    const auto entry = parts_.extract(&part);
    if (entry && entry.mapped().namePlace) {
        const auto namesakes = byName_.find(part.keyName());
        // The stored place picks out this very part among its namesakes without a search.
        namesakes->second.erase(*entry.mapped().namePlace);
        if (namesakes->second.empty()) {
            byName_.erase(namesakes);
        }
    }
}

// Runs in destructors, also after memory has run out, so it allocates nothing.
void opcPartCache::packageClear(const opcPackage* package) {
    const auto isCleared = [&](const opcPart& part) { return !package || &part.package() == package; };
    // Related parts are let go while all parts still exist, so no part releases one that has
    // already been deleted.
    for (const auto& [key, entry] : parts_) {
        if (isCleared(*entry.part)) {
            entry.part->relatedRelease();
        }
    }
    for (int rank = 0; rank < kDeletionRanks; ++rank) {
        for (auto next = parts_.begin(); next != parts_.end();) {
            opcPartManaged& part = *(next++)->second.part;
            if (!isCleared(part) || deletionRank(part.type()) != rank) {
                continue;
            }
            // `next` has already moved past the part, so erasing that part alone leaves it valid.
            // If 5 parts become 3 instead of 4, `next` itself may be gone, and the scan starts
            // again.
            const size_t expected = parts_.size() - 1;
            erase(part);
            if (parts_.size() != expected) {
                next = parts_.begin();  // its destructor erased other parts
            }
        }
    }
}
