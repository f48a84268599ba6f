// The exported colour functions: flat records and VNX_ERR_ numbers on one side, the API layer on the other.

#include <xpsfilter/vnoConstants.h>
#include <xpsfilter/vnxCmm.h>

#include "color/api/cmmApi.h"
#include "color/core/spaces/cmmSpace.h"
#include "platform/palResource.h"

// World records keep a pointer to this and use it at each apply, so it must outlive the worlds
// made with it.
struct VnxCmmContext_t {
    std::unique_ptr<cmmContext_t> context;
};

namespace {

// These offsets are applied to the raw bytes of a profile, so the fields of cmmIccHeader_t must
// keep the layout that the header has in a file. Moving one would break memoryOf and
// queryColorSpace.
constexpr size_t kHeaderSize = sizeof(cmmIccHeader_t);
constexpr size_t kColorSpaceOffset = offsetof(cmmIccHeader_t, colorSpace);
constexpr size_t kMagicOffset = offsetof(cmmIccHeader_t, magic);

// The records that are handed out, with what they own behind the part that callers see.
struct ProfileRecord : VnxCmmProfile_t {
    // Shared, so that opening a source of kind VNX_SOURCE_PROFILE takes another reference instead
    // of loading the data again.
    cmmProfileHandle_t profile;
};

struct WorldRecord : VnxCmmWorld_t {
    cmmWorldHandle_t world;
};

constexpr bool failed(cmmResult_t result) { return result != cmmResult_t::Success; }

// The API layer throws nothing; what is left to fail around it is allocation.
template <class Export>
int32_t guarded(Export&& body) noexcept {
    try {
        return body();
    } catch (const std::exception&) {
        return VNX_ERR_OUTOFMEMORY;
    }
}

// The source must be of kind VNX_SOURCE_PROFILE and hold a record from VnxCmmProfileLoad. The
// pointer was handed out as the base type, so the cast from void goes back to that first and only
// then down to the record.
const cmmProfileHandle_t& loadedProfile(const VnxDataSource_t& source) {
    return static_cast<const ProfileRecord*>(static_cast<const VnxCmmProfile_t*>(source.data))->profile;
}

bool isResource(const VnxDataSource_t& source) {
    return source.kind == VNX_SOURCE_RESOURCE || source.kind == VNX_SOURCE_RESOURCE_A ||
           source.kind == VNX_SOURCE_RESOURCE_W;
}

// Answers zero for a usable source. Kinds above VNX_SOURCE_RESOURCE_W are refused, which lets
// later code treat whatever is not a profile, memory or a file as a resource. A resource may leave
// `data` null, as its type and name identify it; the other kinds need it.
int32_t checkSource(const VnxDataSource_t* source) {
    if (source && source->kind > VNX_SOURCE_RESOURCE_W) {
        return VNX_ERR_UNSUPPORTED;
    }
    return source && (source->data || isResource(*source)) ? VNX_ERR_SUCCESS : VNX_ERR_INVALIDPARAM;
}

palError loadResource(const VnxDataSource_t& source, std::span<const uint8_t>& bytes) {
    // Only the W kind has its type and name in 16-bit characters. VNX_SOURCE_RESOURCE is read like
    // the A kind, with narrow ones.
    if (source.kind == VNX_SOURCE_RESOURCE_W) {
        return palResourceLoad(source.data, static_cast<const char16_t*>(source.resourceType),
                               static_cast<const char16_t*>(source.resourceName), bytes);
    }
    return palResourceLoadA(source.data, static_cast<const char*>(source.resourceType),
                            static_cast<const char*>(source.resourceName), bytes);
}

// Without a size, only an ICC profile says how long it is.
std::span<const uint8_t> memoryOf(const VnxDataSource_t& source) {
    size_t size = source.size;
    // With a size of zero, the caller must have at least kHeaderSize readable bytes. Both accepted
    // signatures go with a total length in the first four bytes; for other data the size stays
    // zero and the span is empty.
    if (size == 0) {
        const cmnByteView header(source.data, kHeaderSize);
        const cmmSignature_t magic = header.u32(kMagicOffset);
        size = magic == kCmmIccMagic || magic == kCmmWcsMagic ? header.u32(0) : 0;
    }
    return {static_cast<const uint8_t*>(source.data), size};
}

int32_t cmmExportProfileOpen(const VnxDataSource_t* source, cmmProfileHandle_t& profile) {
    if (const int32_t error = checkSource(source)) {
        return error;
    }
    // Declared out here because `bytes` points into the mapping, which has to last until the load
    // at the end has read it.
    palFileMap_t map;
    std::span<const uint8_t> bytes;
    if (source->kind == VNX_SOURCE_PROFILE) {
        profile = loadedProfile(*source);
        return VNX_ERR_SUCCESS;
    } else if (source->kind == VNX_SOURCE_MEMORY) {
        bytes = memoryOf(*source);
    } else if (source->kind == VNX_SOURCE_FILE) {
        // A file error goes out as the number of the palError itself, while a resource that cannot
        // be loaded becomes VNX_ERR_UNSPECIFIED.
        if (const palError error = palFileOpenMapped(static_cast<const char*>(source->data), kPalOpenRead, 0, map)) {
            return static_cast<int32_t>(error);
        }
        bytes = map.bytes();
    } else if (loadResource(*source, bytes)) {
        return VNX_ERR_UNSPECIFIED;
    }
    return failed(cmmApiProfileLoad({bytes}, profile)) ? VNX_ERR_CMMPROFILE : VNX_ERR_SUCCESS;
}

// Looks at the header alone and does not read the tags, so it can answer for a profile that would
// fail to load.
int32_t queryColorSpace(const VnxDataSource_t& source, cmmSignature_t& space) {
    std::array<uint8_t, kHeaderSize> buffer;
    std::span<const uint8_t> header;
    if (source.kind == VNX_SOURCE_PROFILE) {
        space = loadedProfile(source)->header().colorSpace;
        return VNX_ERR_SUCCESS;
    } else if (source.kind == VNX_SOURCE_MEMORY) {
        // Memory needs an explicit size here. Zero is below kHeaderSize, so the length stored in
        // the data is not consulted as it is when a profile is opened.
        if (source.size < kHeaderSize) {
            return VNX_ERR_INVALIDPARAM;
        }
        header = memoryOf(source);
    } else if (source.kind == VNX_SOURCE_FILE) {
        palFile file;
        size_t got = 0;
        if (palFileOpenA(static_cast<const char*>(source.data), kPalOpenRead, file)) {
            return VNX_ERR_FILENOTFOUND;
        }
        // A failed read gives an empty span and a short file a short one, so the size test below
        // turns both into VNX_ERR_READFAILURE.
        header = std::span(buffer).first(file.read(buffer.data(), buffer.size(), got) ? 0 : got);
    } else if (loadResource(source, header)) {
        return VNX_ERR_UNSPECIFIED;
    }
    if (header.size() < kHeaderSize) {
        return VNX_ERR_READFAILURE;
    }
    space = cmnByteView(header).u32(kColorSpaceOffset);
    return VNX_ERR_SUCCESS;
}

std::optional<uint32_t> colorSpaceCode(cmmSignature_t space) {
    // In the order of the VNX_CMMCOLORSPACE_ codes.
    constexpr cmmSignature_t kNamed[] = {kCmmXyz,  kCmmLab,        kCmmLuv,        kCmmYcc,   kCmmYxy,   kCmmSrgb,
                                         kCmmLch,  kCmmJab,        kCmmJch,        kCmmLchuv, kCmmScrgb, kCmmRgb,
                                         kCmmGray, cmnTag("HSV "), cmnTag("HLS "), kCmmCmyk,  kCmmCmy};
    // The index in the table is the code, and the codes for plain colorant counts follow directly
    // after it. The assertion catches an entry too many or too few, but not two that are swapped.
    static_assert(std::size(kNamed) == VNX_CMMCOLORSPACE_1CLR);
    if (const auto found = std::ranges::find(kNamed, space); found != std::end(kNamed)) {
        return static_cast<uint32_t>(found - kNamed);
    }
    // This signature has a code of its own, so it is tested before the colorant count could give
    // it a different one.
    if (space == cmnTag("MCH6")) {
        return VNX_CMMCOLORSPACE_HEX;
    }
    const unsigned colorants = cmmExportSpaceChannels(space);
    // The table has 17 entries, so a space of 5 colorants gets 17 + 5 - 1 = 21. A count of zero
    // means that the space is unknown.
    return colorants ? std::optional(VNX_CMMCOLORSPACE_1CLR + colorants - 1) : std::nullopt;
}

// `open` fills the list of profiles: two, or one device link.
template <class Open>
int32_t createWorld(VnxCmmContext_t* context, int32_t intent, uint32_t flags, VnxCmmWorld_t** world, Open&& open) {
    // Cleared before the other arguments are tested, so that each failure leaves the caller with
    // null, a missing context included.
    if (world) {
        *world = nullptr;
    }
    if (!context || !world) {
        return VNX_ERR_INVALIDPARAM;
    }
    return guarded([&] {
        cmmProfileHandle_t first;
        cmmProfileHandle_t second;
        // `second` may stay empty only when `first` is a device link; the code below takes its
        // absence to mean that.
        if (const int32_t error = open(first, second)) {
            return error;
        }
        auto record = std::make_unique<WorldRecord>();
        const cmmProfile* const profiles[] = {first.get(), second.get()};
        const cmmIntent_t intents[] = {static_cast<cmmIntent_t>(intent)};
        // The span leaves out an empty second entry, because cmmLinkBuild throws on a null
        // profile. One intent is enough, as two profiles form a single pair.
        if (failed(cmmApiWorldCreate(record->world, std::span(profiles, second ? 2 : 1), intents,
                                     cmmWorldFlags::fromBits(flags)))) {
            return VNX_ERR_CMMWORLD;
        }
        record->context = context;
        record->inputSpace = first->header().colorSpace;
        // A device link stores its output space in the header field that other profiles use for
        // the connection space.
        record->outputSpace = second ? second->header().colorSpace : first->header().pcs;
        record->inputChannels = cmmExportSpaceChannels(record->inputSpace);
        record->outputChannels = cmmExportSpaceChannels(record->outputSpace);
        *world = record.release();
        return VNX_ERR_SUCCESS;
    });
}

// The record must come from createWorld, which releases one only after its world has been made.
const cmmWorld_t& worldOf(const VnxCmmWorld_t& record) { return *static_cast<const WorldRecord&>(record).world; }

// Interleaved pixels of whole samples, in one order or the other.
class PixelLayout {
public:
    // The channel count follows from the bytes of a pixel: 6 bytes of wide samples are 3 channels
    // of 2 bytes. Reversed, channel c starts at (3 - 1 - c) * 2, which gives the offsets 4, 2 and
    // 0.
    PixelLayout(unsigned pixelBytes, bool wide, bool reversed) {
        const unsigned sampleSize = wide ? 2 : 1;
        geometry = {.channels = pixelBytes / sampleSize, .sampleSize = sampleSize, .pixelStride = pixelBytes};
        if (reversed && geometry.channels <= order_.size()) {
            for (unsigned c = 0; c < geometry.channels; ++c) {
                order_[c] = static_cast<uint8_t>((geometry.channels - 1 - c) * sampleSize);
            }
            geometry.order = order_;
        }
    }
    // The flag doubles the bytes per channel, and the other constructor divides them again: 4
    // channels of 16 bits are 8 bytes and come out as 4 channels.
    explicit PixelLayout(const VnxCmmColor_t& color)
        : PixelLayout(color.channelCount * (color.flags & VNO_COLOR_16BIT ? 2u : 1u), color.flags & VNO_COLOR_16BIT,
                      color.flags & VNO_COLOR_REVERSE) {}
    // The order in `geometry` is taken from this object's own array, and a copied geometry could
    // still refer to the array of the first object.
    PixelLayout(const PixelLayout&) = delete;

    cmmPixelGeometry_t geometry;

private:
    // The byte offset of each channel within a pixel; filled only for a reversed layout.
    std::array<uint8_t, 32> order_;
};

// Reads plane 0 alone. Its bitsPerSample counts the bits of a whole pixel here: 24 gives 3 bytes
// and so 3 channels, and 48 with VNO_PLANE_16BIT gives 6 bytes, again 3 channels.
bool wrapImage(const VnxCmmImage_t& image, bool reversed, cmmImageHandle_t& buffer) {
    const VnoPlane_t& plane = image.planes[0];
    PixelLayout layout(plane.bitsPerSample / 8u, plane.flags & VNO_PLANE_16BIT,
                       reversed || (plane.flags & VNO_PLANE_REVERSE));
    layout.geometry.width = image.width;
    layout.geometry.rows = image.height;
    layout.geometry.rowStride = plane.stride;
    // The buffer is made without its own pixels and then pointed at the plane, so the result lands
    // directly in the caller's memory, which must stay valid until the apply is done.
    return !failed(cmmApiImageWrap(buffer, false, layout.geometry)) &&
           !failed(cmmApiImageSetRows(buffer, image.height, plane.data));
}

int32_t applyImage(const VnxCmmWorld_t* world, const VnxCmmImage_t* source, const VnxCmmImage_t* destination,
                   bool reversesRgb) {
    if (!world || !source || !destination) {
        return VNX_ERR_INVALIDPARAM;
    }
    // Decided for each side on its own: from RGB to CMYK only the source is reversed. wrapImage
    // joins this with the plane's flag by "or", so asking for the reversal twice does not cancel
    // it. With `reversesRgb` false the planes' flags alone decide.
    const auto reversed = [=](cmmSignature_t space) { return reversesRgb && (space == kCmmRgb || space == kCmmSrgb); };
    cmmImageHandle_t from;
    cmmImageHandle_t to;
    if (!wrapImage(*source, reversed(world->inputSpace), from) ||
        !wrapImage(*destination, reversed(world->outputSpace), to)) {
        return VNX_ERR_CMMIMAGE;
    }
    return failed(cmmApiWorldApply(*world->context->context, worldOf(*world), *from, *to)) ? VNX_ERR_CMMAPPLY
                                                                                           : VNX_ERR_SUCCESS;
}

}  // namespace

VnxCmmContext_t* VnxCmmInit() {
    // Neither step throws: the allocation answers null, and cmmApiInit reports a result. If the
    // second fails, the unique_ptr frees the record again.
    std::unique_ptr<VnxCmmContext_t> record(new (std::nothrow) VnxCmmContext_t);
    return record && !failed(cmmApiInit(record->context)) ? record.release() : nullptr;
}

void VnxCmmDeinit(VnxCmmContext_t* context) { delete context; }

int32_t VnxCmmProfileLoad(VnxCmmContext_t* context, const VnxDataSource_t* source, VnxCmmProfile_t** profile) {
    if (!context || !profile) {
        return VNX_ERR_INVALIDPARAM;
    }
    return guarded([&] {
        auto record = std::make_unique<ProfileRecord>();
        record->context = context;
        const int32_t error = cmmExportProfileOpen(source, record->profile);
        // The caller's pointer is written only on success and otherwise keeps its former value,
        // unlike the one in createWorld.
        if (!error) {
            *profile = record.release();
        }
        return error;
    });
}

int32_t VnxCmmProfileQuery(VnxCmmContext_t*, const VnxDataSource_t* source, VnxCmmProfileInfo_t* info) {
    // A null `info` is reported before the source is looked at. The context is not used, so it may
    // be null.
    if (const int32_t error = info ? checkSource(source) : VNX_ERR_INVALIDPARAM) {
        return error;
    }
    return guarded([&] {
        cmmSignature_t space = 0;
        if (const int32_t error = queryColorSpace(*source, space)) {
            return error;
        }
        const std::optional<uint32_t> code = colorSpaceCode(space);
        // A header that reads well but names a space without a code also counts as a read failure.
        if (!code) {
            return VNX_ERR_READFAILURE;
        }
        *info = {*code, cmmExportSpaceChannels(space)};
        return VNX_ERR_SUCCESS;
    });
}

// Deletes through the full record, so that the reference to the profile behind the public part is
// released too.
void VnxCmmProfileDestroy(VnxCmmProfile_t* profile) { delete static_cast<ProfileRecord*>(profile); }

int32_t VnxCmmWorldCreate(VnxCmmContext_t* context, const VnxDataSource_t* destination, int32_t intent, uint32_t flags,
                          void*, VnxCmmWorld_t** world) {
    // The source is fixed as the sRGB encoding, so only the destination has to be opened, and it
    // is not touched if the first step fails.
    return createWorld(context, intent, flags, world, [=](cmmProfileHandle_t& first, cmmProfileHandle_t& second) {
        return failed(cmmApiSpaceProfileCreate(first, kCmmSrgb)) ? VNX_ERR_CMMWORLD
                                                                 : cmmExportProfileOpen(destination, second);
    });
}

int32_t VnxCmmWorldCreateEx(VnxCmmContext_t* context, const VnxDataSource_t* source, const VnxDataSource_t* destination,
                            int32_t intent, uint32_t flags, VnxCmmWorld_t** world) {
    return createWorld(context, intent, flags, world, [=](cmmProfileHandle_t& first, cmmProfileHandle_t& second) {
        // The destination is opened only after the source has succeeded, so with two bad sources
        // the error of the first is returned.
        const int32_t error = cmmExportProfileOpen(source, first);
        return error ? error : cmmExportProfileOpen(destination, second);
    });
}

int32_t VnxCmmWorldLoad(VnxCmmContext_t* context, const VnxDataSource_t* source, void*, VnxCmmWorld_t** world) {
    // The second handle stays empty, which makes createWorld pass the link alone. The default
    // intent lets the link's own header decide.
    return createWorld(context, VNX_CMMINTENT_DEFAULT, 0, world, [=](cmmProfileHandle_t& link, cmmProfileHandle_t&) {
        return cmmExportProfileOpen(source, link);
    });
}

void VnxCmmWorldDestroy(VnxCmmWorld_t* world) { delete static_cast<WorldRecord*>(world); }

// The colour arrives as blue, green, red and is turned round before use. Three input channels are
// passed whatever the world's input space is, and `output` needs room for a byte per output
// channel of the world. Null arguments answer VNX_ERR_CMMAPPLY here, not VNX_ERR_INVALIDPARAM.
int32_t VnxCmmWorldApplyColor(VnxCmmWorld_t* world, const uint8_t* bgr, uint8_t* output) {
    if (!world || !bgr) {
        return VNX_ERR_CMMAPPLY;
    }
    const uint8_t rgb[] = {bgr[2], bgr[1], bgr[0]};
    return failed(cmmApiWorldApplyColor(*world->context->context, worldOf(*world), 1, 3, rgb, world->outputChannels,
                                        output))
               ? VNX_ERR_CMMAPPLY
               : VNX_ERR_SUCCESS;
}

int32_t VnxCmmWorldApplyColorEx(VnxCmmWorld_t* world, const VnxCmmColor_t* input, VnxCmmColor_t* output) {
    if (!world || !input || !output) {
        return VNX_ERR_INVALIDPARAM;
    }
    const PixelLayout from(*input);
    const PixelLayout to(*output);
    // The input must match the world exactly, while the output may have more channels than the
    // transform yields. Both colours are of one type, so the size of the input's sample array
    // bounds either pixel.
    if (input->channelCount != world->inputChannels || output->channelCount < worldOf(*world).xform().outputs() ||
        std::max(from.geometry.pixelStride, to.geometry.pixelStride) > sizeof input->samples) {
        return VNX_ERR_INVALIDPARAM;
    }
    return failed(cmmApiWorldApplyColorEx(*world->context->context, worldOf(*world), from.geometry, input->samples,
                                          to.geometry, output->samples))
               ? VNX_ERR_CMMAPPLY
               : VNX_ERR_SUCCESS;
}

int32_t VnxCmmWorldApplyImage(VnxCmmWorld_t* world, const VnxCmmImage_t* source, VnxCmmImage_t* destination) {
    return applyImage(world, source, destination, true);
}

int32_t VnxCmmWorldApplyImageEx(VnxCmmWorld_t* world, const VnxCmmImage_t* source, VnxCmmImage_t* destination) {
    return applyImage(world, source, destination, false);
}
