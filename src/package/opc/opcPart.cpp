/*
 * Holds what all parts share: a reference count, a write-once copy into an output package, and the
 * list of related parts. That list has two stretches: reserved places first, which may be null and
 * are set by index, then appended parts, which are also entered in a set to keep out duplicates.
 * Each non-null entry owns one reference, taken when it is entered and given back when it is
 * dropped.
 */
#include "package/opc/opcPart.h"

#include <utility>

#include "common/cmnErrorLog.h"
#include "package/opc/opcPackage.h"

opcPart::opcPart(cmnStringView name, opcPartType_t type, opcPackage& package)
    : type_(type), name_(name.empty() ? u"@no-name" : name), package_(&package) {}

opcPart::opcPart(const opcPart& other)
    : flags_(other.flags_),
      type_(other.type_),
      name_(u"@nul"),
      package_(other.package_),
      related_(other.related_),
      reserved_(other.reserved_),
      appended_(other.appended_) {
    // The copied list holds the same pointers, so the copy takes its own references for its
    // destructor to release.
    for (opcPart* part : related_) {
        if (part) {
            part->addRef();
        }
    }
}

opcPart::~opcPart() { opcPart::relatedRelease(); }

cmnString opcPart::nameMake(uint32_t number) const { return cmnFormatW(u"/Part_%u.dat", number); }

const xmlNamespace* opcPart::namespaceGet(xmlNamespaceId_t id) const { return package_->namespaces().get(id); }

std::unique_ptr<opcPart> opcPart::clone() const {
    throw cmnException("opcPart::clone", "Part cannot be cloned; uri: %ls, type: %d", name_, type_);
}

bool opcPart::complete() {
    setFlag(opcPartFlags::Complete);
    return true;
}

bool opcPart::write(opcPackage& target) { return writeFrom(name_, target); }

bool opcPart::writeFrom(cmnStringView storedName, opcPackage& target) {
    if (!hasFlag(opcPartFlags::Written)) {
        // The flag takes the result of the copy, so after a failure it stays clear and a later
        // call tries again.
        setFlag(opcPartFlags::Written,
                target.archive().partCopy(package_->archive(), storedName, name_, hasFlag(opcPartFlags::Compress)));
    }
    return hasFlag(opcPartFlags::Written);
}

// Clamped, so the count cannot wrap: with 2 references, release(5) leaves 0.
uint32_t opcPart::release(uint32_t count) { return references_ -= std::min(count, references_); }

void opcPart::releaseQuietly(uint32_t count) noexcept {
    try {
        release(count);
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Package, "opcPart::release", exception);
    }
}

void opcPart::seqReset(bool) { useCount_ = 0; }

uint32_t opcPart::seqNext(bool) { return ++useCount_; }

bool opcPart::relatedAdd(opcPart& part) {
    const std::span reserved(related_.data(), reserved_);
    if (std::ranges::find(reserved, &part) == reserved.end() && !appended_.contains(&part)) {
        related_.push_back(&part);
        part.addRef();
        appended_.insert(&part);
    }
    return true;
}

void opcPart::relatedRelease() {
    for (opcPart*& part : related_) {
        if (part) {
            // The place is emptied first, so anything that the release sets off finds null here.
            std::exchange(part, nullptr)->releaseQuietly();
        }
    }
    related_.resize(reserved_);
    appended_.clear();
}

bool opcPart::relatedCopy(const opcPart& from, opcPartType_t excluded) {
    // Stops at the first part that relatedAdd refuses; those added before it stay.
    return &from == this || std::ranges::all_of(from.related_, [&](opcPart* part) {
        return !part || part->type() == excluded || relatedAdd(*part);
    });
}

void opcPart::relatedReserve(size_t count) {
    if (count > reserved_) {
        // New places go in front of the appended parts: with one reserved, [T, A] grows to [T,
        // null, A] for a count of 2.
        related_.insert(related_.begin() + ptrdiff_t(reserved_), count - reserved_, nullptr);
        reserved_ = count;
    }
}

void opcPart::relatedDrop(size_t index) {
    if (opcPart* part = std::exchange(related_[index], nullptr)) {
        appended_.erase(part);
        part->releaseQuietly();
    }
}

void opcPart::relatedSet(size_t index, opcPart* part) {
    relatedReserve(index + 1);
    // The new reference is taken before the old one is released, so setting the same part again
    // never brings its count to zero.
    if (part) {
        part->addRef();
    }
    if (opcPart* previous = std::exchange(related_[index], part)) {
        previous->releaseQuietly();
    }
}
