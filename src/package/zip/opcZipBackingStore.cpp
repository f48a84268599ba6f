/*
 * Gathers what a producer delivers in memory and moves it to a temporary file once it outgrows the
 * limit. Data kept for good, and data in a file, replaces the member's extent; a small result that
 * can be had again goes to recent_, and the member holds only a weak link to it.
 */
#include "package/zip/opcZipBackingStore.h"

#include "common/stream/cmnFileStream.h"

namespace {

constexpr size_t kPermanentBudget = 4 << 20;
constexpr size_t kRecentBudget = 6 << 20;
constexpr size_t kEntryOverhead = 256;
static_assert(opcZipBackingStore::kSmallMember + kEntryOverhead <= kRecentBudget,
              "the newest member must survive its own arrival");

}  // namespace

bool opcZipBackingStore::park(opcZipMember& member, bool deflated, Keep keep, const Producer& producer) {
    // With 3 MiB already held for good, 1 MiB of the budget is left, so a member of 1.5 MiB goes
    // to a file.
    const size_t memoryLimit =
        keep == Keep::Always ? std::min(kSmallMember, kPermanentBudget - permanentBytes_) : kSmallMember;
    std::vector<uint8_t> memory;
    cmnStreamRef ownFile;
    opcZipExtent_t parked{.deflated = deflated};
    uint64_t total = 0;

    const auto moveToFile = [&] {
        if (filePerMember_) {
            ownFile = std::make_shared<cmnFileTempStream>(cmnFileTempStream::Kind::Named);
        } else if (!sharedFile_) {
            sharedFile_ = std::make_shared<opcZipSource>(std::make_shared<cmnFileTempStream>());
        }
        parked.source = ownFile ? std::make_shared<opcZipSource>(ownFile) : sharedFile_;
        parked.offset = parked.source->appended();
        return parked.source->append(memory);
    };
    const bool produced = producer([&](cmnByteView bytes) {
        total += bytes.size();
        if (total <= memoryLimit) {
            memory.insert(memory.end(), bytes.begin(), bytes.end());
            return true;
        }
        // A large member that is not to be kept is still taken to its end, because running the
        // producer is also what finds its size.
        return keep == Keep::OnlyIfConvenient || ((parked.source || moveToFile()) && parked.source->append(bytes));
    });
    if (!produced) {
        return false;
    }

    if (total <= memoryLimit) {
        memory.shrink_to_fit();
        if (keep != Keep::Always) {
            remember(member, std::move(memory));
            return true;
        }
        permanentBytes_ += memory.size();
        parked.source = std::make_shared<opcZipSource>(std::move(memory));
    }
    if (parked.source) {
        parked.length = total;
        member.data = std::move(parked);
    }
    // A job can have more large members than a process can have open files.
    return !ownFile || ownFile->unhold();
}

void opcZipBackingStore::remember(opcZipMember& member, std::vector<uint8_t> bytes) {
    member.inflatedSize = bytes.size();
    const size_t cost = bytes.size() + kEntryOverhead;
    member.inflated = recent_.emplace_back(std::make_shared<opcZipSource>(std::move(bytes)), cost).first;
    // Three members of 2 MiB cost 768 bytes more than the budget with their overhead, so the third
    // pushes out the first.
    for (recentBytes_ += cost; recentBytes_ > kRecentBudget; recent_.pop_front()) {
        recentBytes_ -= recent_.front().second;
    }
}
