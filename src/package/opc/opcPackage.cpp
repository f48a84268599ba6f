/*
 * Ties one package's content types, root and cached parts together and keeps the account of its
 * lasting memory. Charges go through keep(), which throws once the allowance refuses them, and
 * release() gives back what a part took. Both use account_, so a package given a carrier spends
 * the carrier's allowance.
 */
#include "package/opc/opcPackage.h"

#include "common/cmnErrorLog.h"
#include "common/cmnErrorWatch.h"
#include "common/cmnException.h"

namespace {

// What is remembered about one part.
uint64_t nameBytes(cmnStringView name) {
    // A name of 20 characters counts as 512 + 3 * 20 * 2 = 632 bytes.
    constexpr uint64_t kRecord = 512, kCopiesOfName = 3;
    return kRecord + kCopiesOfName * name.size() * sizeof(char16_t);
}

}  // namespace

opcPackage::opcPackage(opcArchive& archive, cfgBase& settings, opcPartCache& cache, xmlNamespaceTbl& namespaces,
                       cmnErrorLog& errorLog, cmnProgress& progress)
    : archive_(archive),
      settings_(settings),
      cache_(cache),
      namespaces_(namespaces),
      errorLog_(errorLog),
      progress_(progress) {
    try {
        contentTypes_ = std::make_unique<opcContentTypes>(*this);
        root_ = std::make_unique<opcRoot>(*this);
    } catch (const std::exception&) {
        cmnOutOfMemoryNote();
        throw cmnException("opcPackage::opcPackage", "root/types creation failed");
    }
}

// The documents and pages under the root hold references to cached parts, so they go first.
opcPackage::~opcPackage() {
    root_.reset();
    contentTypes_.reset();
    cache_.packageClear(this);
}

// The root is not read if the content types fail.
bool opcPackage::digest() { return contentTypes_->digest() && root_->digest(); }

void opcPackage::keep(uint64_t bytes) {
    if (!account_->kept_.take(bytes)) {
        cmnErrorLog::Throw(cmnErrorCategory::Package, cmnErrorCode::Invalid, "opcPackage::keep",
                           "Tickets, resources and part lists take too much memory for the size of the job");
    }
}

void opcPackage::keepName(cmnStringView name) { keep(nameBytes(name)); }

void opcPackage::release(opcPartManaged& part, uint64_t bytes) {
    // The name's size is read before the erase, which destroys the part.
    account_->kept_.giveBack(bytes + (part.hasFlag(opcPartFlags::Nameless) ? 0 : nameBytes(part.keyName())));
    cache_.erase(part);
}
