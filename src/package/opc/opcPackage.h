#pragma once

#include "common/cmnAllowance.h"
#include "package/opc/opcContentTypes.h"
#include "package/opc/opcPartCache.h"
#include "package/opc/opcRoot.h"
#include "package/zip/opcArchive.h"

class cfgBase;
class cmnErrorLog;
class cmnProgress;

// One open package, read or written. It owns its root and its content types; everything it is given must outlive it.
// Destroying it deletes its parts from the cache.
class opcPackage {
public:
    opcPackage(opcArchive& archive, cfgBase& settings, opcPartCache& cache, xmlNamespaceTbl& namespaces,
               cmnErrorLog& errorLog, cmnProgress& progress);
    opcPackage(const opcPackage&) = delete;
    opcPackage& operator=(const opcPackage&) = delete;
    virtual ~opcPackage();

    // Reads the content types and the package relationships until root().startPart() is known.
    // A failure is recorded in the job's log.
    bool digest();

    // Accounts for memory that stays until the job ends: tickets, dictionaries, overlays, lists of parts. A few bytes
    // of a job can ask for any amount of it. Records and throws, from then on, once it comes to too much.
    void keep(uint64_t bytes);
    // The same for what is remembered about one part.
    void keepName(cmnStringView name);
    // Deletes a cached part that nothing refers to any more, and gives back its `bytes` and what its name took.
    void release(opcPartManaged& part, uint64_t bytes);
    uint64_t kept() const { return account_->kept_.taken(); }
    uint64_t keepLeft() { return account_->kept_.left(); }
    // For a package that came inside another: what it keeps counts as the carrier's.
    void carrierSet(opcPackage& carrier) { account_ = carrier.account_; }

    opcArchive& archive() const { return archive_; }
    cmnJobSize_t size() const { return {archive_.knownSize()}; }
    cfgBase& settings() const { return settings_; }
    opcPartCache& cache() const { return cache_; }
    xmlNamespaceTbl& namespaces() const { return namespaces_; }
    cmnErrorLog& errorLog() const { return errorLog_; }
    cmnProgress& progress() const { return progress_; }
    opcRoot& root() const { return *root_; }
    opcContentTypes& contentTypes() const { return *contentTypes_; }

private:
    opcArchive& archive_;
    cfgBase& settings_;
    opcPartCache& cache_;
    xmlNamespaceTbl& namespaces_;
    cmnErrorLog& errorLog_;
    cmnProgress& progress_;
    opcPackage* account_ = this;
    cmnAllowance kept_{cmnLimits::kKept, [this] { return size(); }};
    std::unique_ptr<opcContentTypes> contentTypes_;
    std::unique_ptr<opcRoot> root_;
};
