#pragma once

#include "common/cmnFlags.h"
#include "common/cmnString.h"
#include "package/opc/opcPartType.h"
#include "xml/xmlNamespace.h"

#include <memory>
#include <unordered_set>
#include <vector>

class opcPackage;

enum class opcPartFlags : uint32_t {
    Written = 0x1,              // copied into an output package; writing it again does nothing
    Complete = 0x2,             // read to its end, or (a part being built) finished
    Writing = 0x4,              // open in an output package and written as it grows
    Compress = 0x20,            // deflate when written; every part starts with it
    BuiltIn = 0x40,             // one of the package's built-in profiles, which are never written out
    Discardable = 0x100,        // the discard control has declared it no longer needed
    Rerun = 0x1000,             // documents and sequences: being read again for another pass of the job
    SizeKnown = 0x2000,         // managed parts
    NotEmpty = 0x2000,          // documents and sequences: a child has been added
    Nameless = 0x4000,          // managed parts made without a name, and copies: the cache never finds them
    DeviceFontMatched = 0x8000  // font parts
};
CMN_FLAGS(opcPartFlags)

// One item of a package. Managed parts (opcPartManaged) belong to the part cache, all others to whoever made them.
// References never delete a part: they only tell a discardable part when its stored data can go.
// The package outlives its parts. Nothing here is locked.
class opcPart {
public:
    // An empty name gives "@no-name".
    opcPart(cmnStringView name, opcPartType_t type, opcPackage& package);
    opcPart& operator=(const opcPart&) = delete;
    virtual ~opcPart();

    const cmnString& name() const { return name_; }
    virtual void nameSet(cmnStringView name) { name_ = name; }
    // A name for the part in an output package, made from a running number.
    virtual cmnString nameMake(uint32_t number) const;
    opcPartType_t type() const { return type_; }
    opcPackage& package() const { return *package_; }
    const xmlNamespace* namespaceGet(xmlNamespaceId_t id) const;

    bool hasFlag(cmnFlags<opcPartFlags> anyOf) const { return flags_.has(anyOf); }
    void setFlag(cmnFlags<opcPartFlags> flags, bool on = true) { flags_.set(flags, on); }
    void clearFlag(cmnFlags<opcPartFlags> flags) { flags_.clear(flags); }

    // An independent copy; the copy of a managed part goes to opcPartCache::adopt. Throws unless overridden.
    virtual std::unique_ptr<opcPart> clone() const;
    // Reads the part's content, or its next stretch.
    virtual bool digest() { return false; }
    virtual bool complete();
    virtual bool discardMark() { return true; }
    // Copies the stored data into another package, once.
    virtual bool write(opcPackage& target);

    uint32_t references() const { return references_; }
    virtual uint32_t addRef(uint32_t count = 1) { return references_ += count; }
    // Answers the references left. Throws if that was the last one of a discardable part that cannot be discarded.
    virtual uint32_t release(uint32_t count = 1);
    // The form for destructors: such a failure is recorded but not thrown.
    void releaseQuietly(uint32_t count = 1) noexcept;

    // How often the markup being read or written has referred to the part. `deep` includes a dictionary's own parts.
    uint32_t useCount() const { return useCount_; }
    virtual void seqReset(bool deep = false);
    virtual uint32_t seqNext(bool deep = false);

    // The parts that this one has relationships to, each held by a reference; null entries are empty places.
    // Entry 0 is the ticket of a sequence, document or page, and the start part of the package root.
    const std::vector<opcPart*>& related() const { return related_; }
    // Appends a part unless it is there already. An override answers false to refuse the relationship.
    virtual bool relatedAdd(opcPart& part);
    // Releases every related part and empties the list, except for the places kept by relatedReserve().
    virtual void relatedRelease();
    // Adds the related parts of `from`, except those of one type.
    bool relatedCopy(const opcPart& from, opcPartType_t excluded);
    opcPart* relatedFirst() const { return related_.empty() ? nullptr : related_[0]; }
    opcPart* relatedSecond() const { return related_.size() < 2 ? nullptr : related_[1]; }
    void relatedFirstSet(opcPart* part) { relatedSet(0, part); }
    void relatedSecondSet(opcPart* part) { relatedSet(1, part); }

    // The type of the relationship by which other parts point to this one; empty if there is none.
    virtual cmnStringView relationType() const { return {}; }
    // "/a/b.fpage" gives "/a/_rels/b.fpage.rels".
    cmnString relsNameMake() const;
    // Writes the related parts as this part's relationships part in `target`.
    bool relationsWrite(opcPackage& target) const;
    // The absolute name that a reference made from this part stands for. False, with nothing recorded, for a
    // malformed reference; `out` then holds the name as far as it was resolved.
    bool resolvePartUri(cmnStringView reference, cmnString& out) const;

protected:
    // Copies flags, type, package and related parts. The copy is named "@nul" and has no references.
    opcPart(const opcPart& other);

    // Keeps the first `count` places of the related list, empty or not, for relatedFirstSet and relatedSecondSet.
    void relatedReserve(size_t count);
    // Releases one related part; its place stays, empty.
    void relatedDrop(size_t index);
    // Copies the data stored under `storedName` to the part's present name in `target`, once.
    bool writeFrom(cmnStringView storedName, opcPackage& target);

private:
    void relatedSet(size_t index, opcPart* part);

    cmnFlags<opcPartFlags> flags_ = opcPartFlags::Compress;
    uint32_t references_ = 0;
    uint32_t useCount_ = 0;
    opcPartType_t type_;
    cmnString name_;
    opcPackage* package_;
    std::vector<opcPart*> related_;
    size_t reserved_ = 0;
    std::unordered_set<const opcPart*> appended_;  // the entries after the reserved places
};

// The part as a `Part`, or null if it is none. What a job says of a part need not be true: cast cached ones with this.
template <class Part>
Part* opcPartAs(opcPart* part) {
    return dynamic_cast<Part*>(part);
}

// A counted reference to a part, for nodes and brushes. It may be null; it must not outlive the part.
template <class Part = opcPart>
class opcPartRef {
public:
    opcPartRef() = default;
    explicit opcPartRef(Part* part) : part_(part) {
        if (part_)
            part_->addRef();
    }
    opcPartRef(const opcPartRef& other) : opcPartRef(other.part_) {}
    opcPartRef(opcPartRef&& other) noexcept { std::swap(part_, other.part_); }
    opcPartRef& operator=(opcPartRef other) noexcept {
        std::swap(part_, other.part_);
        return *this;
    }
    ~opcPartRef() {
        if (part_)
            part_->releaseQuietly();
    }

    Part* get() const { return part_; }
    Part* operator->() const { return part_; }
    Part& operator*() const { return *part_; }
    explicit operator bool() const { return part_ != nullptr; }

private:
    Part* part_ = nullptr;
};
