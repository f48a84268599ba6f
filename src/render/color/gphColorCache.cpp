/*
 * Answers color conversions from a cache and asks the output only on a miss. The caller sets the
 * flags and count of the destination beforehand, as they are part of the key. Failures and
 * exceptions are logged and answered with false.
 */
#include "render/color/gphColorCache.h"

#include "common/cmnErrorLog.h"
#include "render/gphOut.h"

bool gphColorCache::convertColor(gphProfileId sourceId, const cmnColor_t& source, gphProfileId destinationId,
                                 cmnColor_t& destination, gphHints& hints) try {
    // One entry serves both channel orders.
    const bool reversed = destination.flags.has(cmnColorFlag::Reversed);
    const cmnColorFlags encoding = destination.flags.without(cmnColorFlag::Reversed);
    // Source profile 3 and destination 7 pack into 0x300000007. The count has the low eight bits,
    // so it must stay below 256 to keep clear of the flags.
    const gphColorKey_t key(source, uint64_t(sourceId) << 32 | destinationId,
                            uint64_t(encoding.bits()) << 8 | destination.count);
    if (const Result_t* result = colors_.find(key, hints)) {
        destination = result->color;
        // The color is stored in the channel order that its first caller asked for.
        if (result->askedReversed != reversed) {
            destination.reverse();
        }
        return true;
    }

    const gphHints asked = hints;
    if (!out_.colorConvert(sourceId, source, destinationId, destination, hints)) {
        cmnErrorLog::Record(cmnErrorCategory::Color, cmnErrorCode::Failure, "gphColorCache::convertColor",
                            "Failed to convert colors; sid: %u, did: %u, err: %d", sourceId, destinationId,
                            out_.error());
        return false;
    }
    // The conversion may change the hints; the entry is filed under those asked for as well.
    hints |= asked;
    colors_.insert(key, hints, {destination, reversed});
    if (colors_.size() > nodeLimit_) {
        colors_.takeOldest();
    }
    return true;
} catch (const std::exception& exception) {
    cmnErrorLog::RecordCaught(cmnErrorCategory::Color, "gphColorCache::convertColor", exception);
    return false;
}
