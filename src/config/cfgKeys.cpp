/*
 * Turns attribute text into settings and chooses among memory schemes. The syntax functions answer
 * none for text they cannot use whole; the store functions in the tables put valid results into
 * the settings, and cfgKeysApply runs a table against one element. cfgSchemeChoice builds on both
 * and remembers the size it last took between calls. cfgFileParse drives a consumer over a file
 * and turns a rejection into an exception.
 */
#include "config/cfgKeys.h"

#include <cfloat>
#include <cmath>

#include "common/cmnErrorLog.h"
#include "common/cmnMath.h"
#include "common/cmnNumber.h"
#include "common/stream/cmnFileStream.h"
#include "platform/palSystem.h"
#include "xml/xmlReader.h"

namespace {

using S = cfgSettings_t;

constexpr cfgKey_t kFeatures[] = {
    {u"BindingShift", u"Enable", cfgSwitch<&S::featureBindingShift>},
    {u"Booklet", u"Enable", cfgSwitch<&S::featureBooklet>},
    {u"DocCollate", u"Enable", cfgSwitch<&S::featureDocCollate>},
    {u"DocCopyCount", u"Enable", cfgSwitch<&S::featureDocCopyCount>},
    {u"Exceptions", u"Enable", cfgSwitch<&S::featureExceptions>},
    {u"Interleaves", u"Enable", cfgSwitch<&S::featureInterleaves>},
    {u"JobCollate", u"Enable", cfgSwitch<&S::featureJobCollate>},
    {u"JobCopyCount", u"Enable", cfgSwitch<&S::featureJobCopyCount>},
    {u"MirrorImage", u"Enable", cfgSwitch<&S::featureMirrorImage>},
    {u"NUp", u"Enable", cfgSwitch<&S::featureNUp>},
    {u"Overlays", u"Enable", cfgSwitch<&S::featureOverlays>},
    {u"PageCopyCount", u"Enable", cfgSwitch<&S::featurePageCopyCount>},
    {u"PageOrder", u"Enable", cfgSwitch<&S::featurePageOrder>},
    {u"Poster", u"Enable", cfgSwitch<&S::featurePoster>},
    {u"Scaling", u"Enable", cfgSwitch<&S::featureScaling>},
    {u"Watermarks", u"Enable", cfgSwitch<&S::featureWatermarks>},
    {u"ZelCovers", u"Enable", cfgSwitch<&S::featureZelCovers>},
};

// The empty entries make these keys apply to the element itself. With kRequired, offer also walks
// this table to learn which attributes must be present, so a key added here becomes mandatory
// there.
constexpr cfgKey_t kScheme[] = {
    {u"", u"Pool", cfgValue<&S::memPool, cfgKilobytes>},
    {u"", u"Band", cfgValue<&S::memBand, cfgKilobytes>},
    {u"", u"TexturePool", cfgValue<&S::texturePool, cfgKilobytes>},
    {u"", u"ColorNodes", cfgValue<&S::colorNodes, cfgUnsigned>},
    {u"", u"TextureNodes", cfgValue<&S::textureNodes, cfgUnsigned>},
    {u"", u"Input", cfgValue<&S::memInput, cfgUnsigned>},
    {u"", u"Output", cfgValue<&S::memOutput, cfgUnsigned>},
};

// Refuses trailing characters: for "12ab" the parser uses 2 of 4 characters, so the answer is
// none.
template <class T>
std::optional<T> wholeText(const cmnParsed_t<T>& parsed, cmnStringView text) {
    return parsed.length == text.size() ? std::optional(parsed.value) : std::nullopt;
}

}  // namespace

void cfgFileParse(cmnStringView path, xmlConsumer& consumer, bool withText, const char* context) {
    // Settings are read before the job has a log, and the XML reader needs one.
    cmnErrorLog scratchLog;
    scratchLog.activate();

    // Opened outside the try block, so an exception from opening keeps its own message instead of
    // the one below.
    auto file = std::make_shared<cmnFileStream>(path, cmnStreamAccess::Read, cmnFileDisposition::OpenExisting);
    bool parsed = false;
    try {
        xmlNamespaceTbl namespaces;
        parsed = xmlReader(path, std::move(file), namespaces, {.text = withText}).parseAll(consumer);
    } catch (const cmnException&) {
        parsed = false;
    }
    if (!parsed) {
        throw cmnException(context, "Failed parsing config file; nm: %ls", path);
    }
}

std::optional<cmnStringView> cfgAttribute(const xmlAttributes& attributes, cmnStringView name) {
    const xmlAttribute_t* attribute = attributes.find(name);
    return attribute ? std::optional(attribute->value) : std::nullopt;
}

bool cfgIsEnabled(const xmlAttributes& attributes) { return cfgAttribute(attributes, u"Enable") == u"true"; }

bool cfgIsPageGroup(const xmlAttributes& attributes) { return cfgAttribute(attributes, u"Type") == u"PageGroup"; }

// Refuses 4294967295 as a value, and a minus sign anywhere in the text.
std::optional<uint32_t> cfgUnsigned(cmnStringView text) {
    const auto value = wholeText(cmnParseU32(text, 0), text);
    return value == UINT32_MAX || text.find(u'-') != cmnStringView::npos ? std::nullopt : value;
}

// Shifts in 64 bits and saturates: 4 gives 4096, while 4194304 is held at 4294967295 instead of
// wrapping to 0.
std::optional<uint32_t> cfgKilobytes(cmnStringView text) {
    const auto kilobytes = cfgUnsigned(text);
    return kilobytes ? cmnSaturate<uint32_t>(uint64_t(*kilobytes) << 10) : kilobytes;
}

std::optional<int32_t> cfgSigned(cmnStringView text) {
    const auto parsed = cmnParseI32(text, 0);
    return parsed.outOfRange ? std::nullopt : wholeText(parsed, text);
}

std::optional<double> cfgNumber(cmnStringView text) { return wholeText(cmnParseDouble(text), text); }

std::optional<float> cfgReal(cmnStringView text) {
    const auto value = cfgNumber(text);
    if (!value || std::isinf(*value)) {
        return std::nullopt;
    }
    // A finite number beyond the range of float is held at the limit: 1e39 becomes FLT_MAX.
    return float(std::clamp<double>(*value, -FLT_MAX, FLT_MAX));
}

// Only the initial of each entry counts.
bool cfgImageTargetsRead(cfgImageTargets_t& targets, cmnStringView list) {
    // The position of an initial is the cfgImageFormat value, so "Png" stores 2 and the order here
    // must follow the enum.
    constexpr cmnStringView kInitials = u"WTPJN";
    size_t entry = 0;
    // A short list leaves the remaining formats as they were, and entries beyond the last format
    // are not read.
    for (cfgImageFormat& format : targets.formats) {
        if (entry >= list.size()) {
            break;
        }
        const size_t initial = kInitials.find(palToUpper(list[entry]));
        if (initial == cmnStringView::npos) {
            return false;
        }
        format = cfgImageFormat(initial);
        // In "Png, Jpeg" the comma is at 3, so the next entry starts at 5. After the last entry
        // both searches yield npos, and the size check ends the loop.
        entry = list.find_first_not_of(u", ", list.find(u',', entry));
    }
    return true;
}

// Stops at the first key that fails; what earlier keys stored stays stored.
bool cfgKeysApply(cfgKeys keys, cmnStringView entry, const xmlAttributes& attributes, cfgSettings_t& settings) {
    return std::ranges::all_of(keys, [&](const cfgKey_t& key) {
        if ((!key.entry.empty() && key.entry != entry) || (key.when && !key.when(attributes))) {
            return true;
        }
        // An empty attribute name yields text that is empty but present, so the store of such a
        // key runs for each matching entry.
        const auto text = key.attribute.empty() ? cmnStringView() : cfgAttribute(attributes, key.attribute);
        return text ? !key.store || key.store(settings, *text) : key.presence == cfgKey_t::kOptional;
    });
}

cfgKeys cfgFeatureKeys() { return kFeatures; }

bool cfgSchemeChoice::offer(const xmlAttributes& attributes, cfgKey_t::Presence presence, cfgSettings_t& settings) {
    const auto isAcceptable = [&](cmnStringView name) {
        return presence == cfgKey_t::kOptional || attributes.find(name);
    };
    const auto kilobytes = cfgUnsigned(cfgAttribute(attributes, u"Physical").value_or(u"0"));
    if (!kilobytes || !isAcceptable(u"Physical")) {
        return false;
    }
    // Skips a scheme smaller than the one taken or larger than physical memory, without checking
    // its other attributes. With 8388608 kilobytes present, sizes 2097152, 4194304 and 16777216
    // take the first, then the second, and pass over the third. Of equal sizes the later wins.
    if (*kilobytes < takenKilobytes_ || *kilobytes > palPhysicalMemory() >> 10) {
        return true;
    }
    takenKilobytes_ = *kilobytes;
    // When attributes are optional, one that is missing keeps the value from the scheme taken
    // before.
    return std::ranges::all_of(kScheme, isAcceptable, &cfgKey_t::attribute) &&
           cfgKeysApply(kScheme, {}, attributes, settings);
}
