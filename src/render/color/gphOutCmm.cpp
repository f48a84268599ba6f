/*
 * Converts colours and images between profiles with the colour worlds of the VnxCmm library.
 * Profiles are filed by id in profileAdd and must be there before a conversion that builds a world
 * from them. Both conversions ask findWorld for the world of an ordered pair of ids, which comes
 * from worlds_, from the module's resources or from the bytes of the two profiles, in that order.
 * Worlds are kept within a byte budget, and removing a profile drops those made with it.
 */
#include "render/color/gphOutCmm.h"

#include "common/cmnErrorLog.h"
#include "common/cmnWorkMeter.h"
#include "package/opc/opcPackage.h"
#include "platform/palResource.h"
#include "render/color/xpsProfile.h"
#include "render/gphRecords.h"

namespace {

constexpr char kFindWorld[] = "gphOutCmm::findWorld";

template <class... Args>
void record(const char* function, std::string_view format, const Args&... args) {
    cmnErrorLog::Record(cmnErrorCategory::Color, cmnErrorCode::Failure, function, format, args...);
}

// Refers to the vector's bytes without copying them, so the vector has to outlive the use of the
// source.
VnxDataSource_t memorySource(const std::vector<uint8_t>& bytes) {
    return {.kind = VNX_SOURCE_MEMORY, .data = bytes.data(), .size = uint32_t(bytes.size())};
}

// Of the table that a world from this profile samples.
uint64_t gridPoints(xpsProfile& source) {
    uint32_t channels = 0;
    source.getChannels(channels);
    // The side shrinks as channels are added, to curb the growth of the table: 3 channels give 33
    // cubed, or 35,937 points, 4 give 83,521 and 6 give 15,625. Fewer than 3 channels count as 3,
    // so a gray profile is also put at 35,937.
    const uint64_t side = channels <= 3 ? 33 : channels == 4 ? 17 : channels == 5 ? 9 : 5;
    uint64_t points = 1;
    for (uint32_t i = 0; i < std::max(channels, 3u); ++i) {
        points *= side;
    }
    return points;
}

// The limit depends on the size of the package that the profile belongs to. The exception does not
// leave this class: findWorld catches and records it.
uint64_t checkedSize(xpsProfile& profile) {
    uint64_t size = 0;
    if (profile.getSize(size) && size > cmnLimits::kProfile.of(profile.package().size())) {
        throw cmnException(kFindWorld, "The profile is too large for the size of the job; uri: %ls", profile.name());
    }
    return size;
}

}  // namespace

gphOutCmm::gphOutCmm() : context_(VnxCmmInit()) {
    // Every world built or loaded here needs the context, so the object is of no use without one.
    if (!context_) {
        cmnErrorLog::Throw(cmnErrorCategory::Color, cmnErrorCode::Failure, "gphOutCmm::gphOutCmm",
                           "Failed to initialize color manager");
    }
}

bool gphOutCmm::profileAdd(xpsProfile& profile) {
    // Filed under the id of this moment. The id must be the same when profileRemove is called, or
    // the entry will not be found.
    profiles_[profile.id()] = &profile;
    return true;
}

void gphOutCmm::profileRemove(xpsProfile& profile) {
    profiles_.erase(profile.id());
    // Ids such as the device's are used again for other profiles. A world left behind would then
    // convert with the table of the old one, whether the id was its source or its destination.
    std::erase_if(worlds_, [id = profile.id()](const auto& world) {
        return world.first.first == id || world.first.second == id;
    });
}

gphOutCmm::World gphOutCmm::loadKnownWorld(gphProfileId sourceId, gphProfileId destinationId) {
    const char* name = sourceId == kGphProfileSrgb && destinationId == kGphProfileScRgb   ? "sRGB-scRGB.cw"
                       : sourceId == kGphProfileScRgb && destinationId == kGphProfileSrgb ? "scRGB-sRGB.cw"
                                                                                          : nullptr;
    // Not an error: the pair simply has no ready-made world, and findWorld goes on to build one.
    if (!name) {
        return nullptr;
    }
    const VnxDataSource_t source{
        .kind = VNX_SOURCE_RESOURCE_A, .data = kPalThisModule, .resourceType = "ColorWorlds", .resourceName = name};
    VnxCmmWorld_t* world = nullptr;
    if (const int32_t status = VnxCmmWorldLoad(context_.get(), &source, nullptr, &world)) {
        // The source's id tells the two worlds apart; the name's address would mean nothing to a reader.
        record("gphOutCmm::loadKnownWorld", "Failed to load color world from resources; ID: %u, err: %d", sourceId,
               status);
    }
    return World(world);
}

gphOutCmm::Kept_t gphOutCmm::buildWorld(gphProfileId sourceId, gphProfileId destinationId) {
    const auto source = profiles_.find(sourceId), destination = profiles_.find(destinationId);
    if (source == profiles_.end() || destination == profiles_.end()) {
        record(kFindWorld, "Failed to locate profiles; sid: %u, did: %u", sourceId, destinationId);
        return {};
    }
    constexpr uint64_t kPointBytes = 9;
    const uint64_t points = gridPoints(*source->second);
    // Sizes are checked and the work is charged before the profile data is loaded and the world is
    // built, so an oversized profile is turned away early.
    const uint64_t sizes = checkedSize(*source->second) + checkedSize(*destination->second);
    cmnSpend(cmnPrice::ProfilePoint, points);
    cmnSpend(cmnPrice::ProfileByte, sizes);

    // Held in locals until the world has been created, because the memory sources below point into
    // them.
    const auto sourceBytes = source->second->bytes(), destinationBytes = destination->second->bytes();
    if (!sourceBytes || !destinationBytes) {
        record(kFindWorld, "Failed to load profile data; suri: %ls, duri: %ls", source->second->name(),
               destination->second->name());
        return {};
    }
    const VnxDataSource_t from = memorySource(*sourceBytes), to = memorySource(*destinationBytes);
    VnxCmmWorld_t* world = nullptr;
    if (const int32_t status = VnxCmmWorldCreateEx(context_.get(), &from, &to, VNX_CMMINTENT_DEFAULT, 0, &world)) {
        record(kFindWorld, "Failed to construct color world for profiles; sid: %u, did: %u, err: %d", sourceId,
               destinationId, status);
    }
    // The size counted against the budget is an estimate: a 3-channel source gives 9 times 35,937,
    // or 323,433 bytes, plus the sizes of both profiles.
    return {World(world), kPointBytes * points + sizes};
}

// Drops the worlds that were used longest ago.
void gphOutCmm::makeRoom(uint64_t bytes) {
    constexpr uint64_t kBudget = 64 << 20;
    // The sum starts from the size of the new world. With 40 and 20 MiB kept and 10 to come, the
    // 70 exceed the 64 allowed, and the least recently used goes. A world larger than the whole
    // budget empties the map and is kept all the same.
    for (const auto& [key, kept] : worlds_) {
        bytes += kept.bytes;
    }
    while (bytes > kBudget && !worlds_.empty()) {
        const auto oldest =
            std::ranges::min_element(worlds_, {}, [](const auto& entry) { return entry.second.lastUse; });
        bytes -= oldest->second.bytes;
        worlds_.erase(oldest);
    }
}

// The pointer stays the property of worlds_ and is good until the world is evicted or one of its
// profiles removed, so callers use it at once and do not store it. Failures are not remembered;
// the next request for the pair tries again.
VnxCmmWorld_t* gphOutCmm::findWorld(gphProfileId sourceId, gphProfileId destinationId, const char* caller) {
    const std::pair key(sourceId, destinationId);
    if (const auto known = worlds_.find(key); known != worlds_.end()) {
        known->second.lastUse = ++uses_;
        return known->second.world.get();
    }
    try {
        Kept_t made{loadKnownWorld(sourceId, destinationId)};
        // A known world that fails to load falls through to building from the profiles.
        if (made.world || (made = buildWorld(sourceId, destinationId)).world) {
            // Runs before the insertion, so that the new world cannot be chosen for eviction
            // itself.
            makeRoom(made.bytes);
            made.lastUse = ++uses_;
            return (worlds_[key] = std::move(made)).world.get();
        }
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Color, kFindWorld, exception);
    }
    // Reached after a failure as well as after an exception. The cause is already recorded by
    // then; this entry adds which conversion wanted the world.
    record(caller, "Failed to find colorworld for conversion; sid: %u, did: %u", sourceId, destinationId);
    return nullptr;
}

bool gphOutCmm::convertColor(gphProfileId sourceId, const cmnColor_t& color, gphProfileId destinationId,
                             cmnColor_t& result) {
    constexpr const char* kFunction = "gphOutCmm::convertColor";
    VnxCmmWorld_t* world = findWorld(sourceId, destinationId, kFunction);
    if (!world) {
        return false;
    }
    const VnxCmmColor_t input = gphDescribeColor(color);
    // Described from the result as it comes in, so its channel count and flags must be set
    // beforehand.
    VnxCmmColor_t output = gphDescribeColor(result);
    if (const int32_t status = VnxCmmWorldApplyColorEx(world, &input, &output)) {
        record(kFunction, "Conversion of solid color failed; err: %d", status);
        return false;
    }
    gphTakeSamples(output, result);
    // The world deals with colour samples; alpha passes through unchanged.
    result.alpha = color.alpha;
    return true;
}

bool gphOutCmm::convertImage(const gphBitmap& source, gphBitmap& destination) {
    constexpr const char* kFunction = "gphOutCmm::convertImage";
    const gphProfileId sourceId = source.format().colorSpace, destinationId = destination.format().colorSpace;
    // Without a change of colour space, or without colour in the destination, no world is needed
    // and the bitmaps convert directly.
    if (sourceId == destinationId || destination.format().isAlphaOnly()) {
        return gphBitmap::convert(source, destination);
    }
    VnxCmmWorld_t* world = findWorld(sourceId, destinationId, kFunction);
    if (!world) {
        return false;
    }
    gphImageRecord input(source, sourceId);
    gphImageRecord output = gphImageRecord::forWriting(destination, destinationId, source);
    if (const int32_t status = VnxCmmWorldApplyImageEx(world, input.get(), output.get())) {
        record(kFunction, "Application of colorworld to source image failed; err: %d", status);
        return false;
    }
    gphBitmap::convertTags(source, destination, VNO_HINT_TYPE_IMAGE);
    // This step decides the answer, so the call can still fail after the world has been applied
    // and the destination written.
    return gphBitmap::convert(source, destination, true);
}
