/*
 * Builds a recorder module whose entries can be made to fail one call at a time. The constructor
 * installs two hooks: customize fills the entry table for the chosen kind and wraps each entry in
 * a guard, and onCall covers init, deinit and the queries, which are not in the table. Both ways
 * lead to statusOf, which notes the name and asks the armed testFault whether to fail; if not, the
 * guard goes on to the working entry kept in working_. Band memory that the module lends is held
 * in lent_ until an entry hands it back, and printout condenses a finished job for comparison.
 */
#include "testFailingModule.h"

#include <gtest/gtest.h>

#include "support/rig/testFaults.h"

// clang-format off
#define TEST_MODULE_ENTRIES(X) \
    X(end) X(band) X(colorConvert) X(imageConvert) X(documentBegin) X(documentEnd) X(jobBegin) X(jobEnd) X(sideBegin) \
    X(sideBlank) X(sideEnd) X(sheetBegin) X(sheetBlank) X(sheetEnd) X(textureImage) X(textureColor) X(notify) \
    X(colorConvertCmm) X(imageConvertCmm) X(profileAdd) X(profileRemove) X(documentBeginEx) X(documentEndEx) \
    X(jobBeginEx) X(sheetBeginEx) X(sheetBlankEx) X(sideBeginEx) X(sideBlankEx) X(textureColorEx) X(textureImageEx) \
    X(extEntry) X(bandAlloc) X(bandFree)
// clang-format on

namespace {

// The same list yields the names here and the guards in fill, so the two cannot drift apart.
#define TEST_NAME(entry) #entry,
constexpr const char* kEntryNames[] = {TEST_MODULE_ENTRIES(TEST_NAME)};
#undef TEST_NAME
// The 33 names and 3 others make 36 pointers. An entry added to the table stops the build until
// the list has it too.
static_assert(std::size(kEntryNames) + 3 == sizeof(VnoModuleTable) / sizeof(void*), "all but query and two reserved");

constexpr uint32_t kPixelBytes = 3;

// Any conversion will do that fills the destination and depends on the source.
int32_t pixelsCopy(const VnoBand_t* source, VnoBand_t* destination) {
    // Only plane 0 is copied, and the source needs at least as many rows as the destination.
    const VnoPlane_t &from = source->planes[0], &to = destination->planes[0];
    const size_t fromBytes = from.width * from.bitsPerSample / 8, toBytes = to.width * to.bitsPerSample / 8;
    for (size_t y = 0; y < to.height; ++y) {
        for (size_t x = 0; x < toBytes; ++x) {
            // Stretches or shrinks the row by bytes: from 12 bytes to 4 it reads bytes 0, 3, 6 and
            // 9. As x stays below toBytes, the index stays below fromBytes.
            to.data[y * to.stride + x] = from.data[y * from.stride + x * fromBytes / toBytes];
        }
    }
    return VNO_ERR_SUCCESS;
}

}  // namespace

// Holds the entries as lambdas without captures, since the table takes plain function pointers;
// the module is found again through the context argument. It is a friend of testFailingModule in
// order to reach the private members.
struct testFailingEntries {
    static testFailingModule& Self(void* context) { return static_cast<testFailingModule&>(testRecorder::Of(context)); }

    // In memory that the filter has to free.
    static int32_t textureMake(void* context, const VnoBand_t* image, VnoTexture_t* texture) {
        // Rounds the row up to a multiple of 4: a width of 5 has 15 bytes and gets a stride of 16.
        const uint32_t stride = (image->width * kPixelBytes + 3) / 4 * 4;
        // The band is only a wrapper that lets pixelsCopy fill the new memory. The texture takes
        // over its plane record and with it the data pointer.
        VnoBand_t copy{.planes = {{.bitsPerSample = 8 * kPixelBytes,
                                   .drawn = 1,
                                   .width = image->width,
                                   .height = image->height,
                                   .stride = stride,
                                   .data = static_cast<uint8_t*>(
                                       VnxTextureAlloc(Self(context).helperContext, stride * image->height))}}};
        *texture = {.x = image->x, .y = image->y, .planeCount = 1, .planes = {copy.planes[0]}};
        return pixelsCopy(image, &copy);
    }

    static int32_t textureMake(void*, const uint8_t* pixel, VnoTexture_t* texture) {
        *texture = {.planeCount = 1,
                    .planes = {{.bitsPerSample = 8 * kPixelBytes, .flags = VNO_PLANE_IMMEDIATE, .drawn = 1}}};
        // The pixel lies in the plane record itself, so this texture has no memory to free.
        std::copy_n(pixel, kPixelBytes, VnoPlaneImmediate(texture->planes));
        return VNO_ERR_SUCCESS;
    }

    static void fillOlder(VnoModuleTable& t) {
        t.colorConvert = [](void*, uint32_t, uint8_t*, uint32_t, const uint8_t* bgr, uint8_t* result) {
            std::copy_n(bgr, kPixelBytes, result);
            return VNO_ERR_SUCCESS;
        };
        t.imageConvert = [](void*, uint8_t, const VnoBand_t* from, VnoBand_t* to) { return pixelsCopy(from, to); };
        t.textureColor = [](void* c, uint32_t, uint8_t*, const uint8_t* pixel, VnoTexture_t* texture) {
            return textureMake(c, pixel, texture);
        };
        t.textureImage = [](void* c, uint8_t*, const VnoBand_t* image, VnoTexture_t* texture) {
            return textureMake(c, image, texture);
        };
    }

    static void fillNewer(VnoModuleTable& t) {
        t.colorConvertCmm = [](void*, uint32_t, const VnoColor_t* from, uint32_t, VnoColor_t* to, VnoHints_t*) {
            std::ranges::copy(from->samples, to->samples);
            return VNO_ERR_SUCCESS;
        };
        t.imageConvertCmm = [](void*, const VnoBand_t* from, VnoBand_t* to, VnoHints_t*) {
            return pixelsCopy(from, to);
        };
        // Profiles are accepted and not kept, as the conversions here do not use them.
        t.profileAdd = [](void*, uint32_t, uint32_t, const void*) { return VNO_ERR_SUCCESS; };
        t.profileRemove = [](void*, uint32_t) { return VNO_ERR_SUCCESS; };
        t.textureColorEx = [](void* c, uint32_t, const VnoColor_t* color, VnoTexture_t* texture, VnoHints_t*) {
            return textureMake(c, color->samples, texture);
        };
        t.textureImageEx = [](void* c, const VnoBand_t* image, VnoTexture_t* texture, VnoHints_t*) {
            return textureMake(c, image, texture);
        };
        // Declines, so that the pixels are the filter's whichever way it fails.
        t.extEntry = [](void*, auto...) { return VNO_ERR_UNSUPPORTED; };
        t.bandAlloc = [](void* c, uint64_t size, uint32_t, void** memory) {
            std::vector<uint8_t> block(size);
            const std::lock_guard lock(Self(c).mutex_);
            *memory = block.data();
            // Moving a vector keeps its buffer, so the pointer taken before the move stays valid
            // and serves as the key.
            Self(c).lent_[*memory] = std::move(block);
            return VNO_ERR_SUCCESS;
        };
        // The block is given up in takeBack, which the guard calls after this entry, and also when
        // the entry was made to fail.
        t.bandFree = [](void*, void*) { return VNO_ERR_SUCCESS; };
    }

    // Memory that an entry is handed is the module's again, even if the entry fails.
    template <class... Args>
    static void takeBack(testFailingModule& self, Args... args) {
        // The argument types alone decide, at compile time: a single void* is lent memory, a
        // single const VnoBand_t* is a delivered band.
        if constexpr (std::is_same_v<std::tuple<Args...>, std::tuple<void*>>) {
            self.bandTakeBack(args...);
        } else if constexpr (std::is_same_v<std::tuple<Args...>, std::tuple<const VnoBand_t*>>) {
            // With freesDeliveredBands off, delivery leaves the block in lent_; otherwise a later
            // bandFree would find it gone and fail the test.
            if (self.working_.bandAlloc && self.freesDeliveredBands) {
                self.bandTakeBack(args->planes[0].data...);
            }
        }
    }

    template <auto kEntry, class... Args>
    static void guard(int32_t (*&entry)(void*, Args...), const char* entryName) {
        // Each entry is its own instantiation and so has its own static, which the lambda can read
        // without a capture.
        static const char* const name = entryName;
        // An absent entry stays null instead of turning into a guard with nothing behind it.
        if (entry) {
            entry = [](void* context, Args... args) {
                testFailingModule& self = Self(context);
                int32_t status = self.statusOf(name);
                // A struck call never reaches the working entry.
                status = status ? status : (self.working_.*kEntry)(context, args...);
                // Comes last because this frees the block, which the working entry may still read.
                takeBack(self, args...);
                return status;
            };
        }
    }

    static void fill(testFailingModule& self, testFailingModule::Kind kind, VnoModuleTable& table) {
        switch (kind) {
            case testFailingModule::Kind::Older: fillOlder(table); break;
            case testFailingModule::Kind::Newer: fillNewer(table); break;
            case testFailingModule::Kind::Bare: table.sideBlank = nullptr, table.sheetBlank = nullptr; break;
        }
        // The copy has to precede the guards; taken afterwards, it would hold the guards
        // themselves and each call would recurse without end.
        self.working_ = table;
#define TEST_GUARD(entry) guard<&VnoModuleTable::entry>(table.entry, #entry);
        TEST_MODULE_ENTRIES(TEST_GUARD)
#undef TEST_GUARD
    }
};

testFailingModule::testFailingModule(Kind kind, int32_t failure) : failure_(failure) {
    entries = kind == Kind::Newer ? Entries::Extended : Entries::Plain;
    customize = [this, kind](VnoModuleTable& table) { testFailingEntries::fill(*this, kind, table); };
    onCall = [this](const std::string& call) {
        // The suffix matches both "init" and "deinit". Table entries are passed over, because
        // their guards have already asked statusOf and a second call would count them twice.
        const bool guardedHere = call.starts_with('?') || call.ends_with("init");
        const int32_t status = guardedHere ? statusOf(call) : VNO_ERR_SUCCESS;
        // A start counts only if init succeeded, a stop even if deinit was told to fail.
        starts += call == "init" && status == VNO_ERR_SUCCESS;
        stops += call == "deinit";
        return status;
    };
    // A Bare module gets none of the media, caps, options and query answers set below.
    if (kind == Kind::Bare) {
        return;
    }
    // A colour space of the device's own needs the entries for colours and textures.
    media = [](VnoMediaFormat_t& answer) { answer.format1.flags = VNO_FORMAT_WHITE_HI; };
    if (kind == Kind::Older) {
        caps = VNO_CAPS_MANUAL_DUPLEX | VNO_CAPS_TRIM_OVERRIDE;
        options = VNO_OPTION_BRUSH_SCALE | VNO_OPTION_PEN_SCALE | VNO_OPTION_THINLINE_HINTS | VNO_OPTION_TRACE_LEVEL;
    } else {
        caps = VNO_CAPS_BAND_HEIGHT | VNO_CAPS_TRIM_ALIGN;
        options = VNO_OPTION_SIDE_ORDER | VNO_OPTION_SIDE_MEDIA_OVERRIDE | VNO_OPTION_PRINT_TICKETS;
        answer(VNO_QUERY_BAND_HEIGHT, VnoBandHeight_t{.rows = 40});
        queries[VNO_QUERY_PROFILE_COMPATIBLE] = [](const void*, uint32_t&, void*) { return VNO_ERR_SUCCESS; };
    }
}

std::u16string testFailingModule::Library(Kind kind) {
    return Path(kind == Kind::Older ? "recorder_plain" : "recorder");
}

std::set<std::string> testFailingModule::EntryNames() {
    // A set, so a test can compare it directly with `failed` to see which entries have had their
    // turn.
    std::set<std::string> names(std::begin(kEntryNames), std::end(kEntryNames));
    names.insert({"init", "deinit"});
    for (uint32_t code = VNO_QUERY_CAPS; code <= VNO_QUERY_TRACE_LEVEL; ++code) {
        if (code != VNO_QUERY_TRANSPARENCY_MODE) {
            names.insert("?" + std::to_string(code));
        }
    }
    return names;
}

int32_t testFailingModule::statusOf(const std::string& name) {
    const std::lock_guard lock(mutex_);
    called.push_back(name);
    // Asked under the lock, so the order in `called` is the order in which the fault counted the
    // calls.
    if (!testFault::Strikes(testCall::Module)) {
        return VNO_ERR_SUCCESS;
    }
    failed.insert(name);
    return failure_;
}

void testFailingModule::bandTakeBack(const void* memory) {
    const std::lock_guard lock(mutex_);
    // erase gives 0 for a block that was never lent or is already back. Otherwise the block is
    // freed here.
    EXPECT_EQ(lent_.erase(memory), 1u) << "band memory that was not out";
}

std::string testFailingModule::printout() const {
    std::string text = calls();
    // Takes out one " band" per turn, so that a side cut into two bands reads the same as one cut
    // into five.
    for (size_t at; (at = text.find(" band")) != text.npos;) {
        text.erase(at, std::strlen(" band"));
    }
    for (const Side& side : sides) {
        std::string pixels;
        for (const Band& band : side.bands) {
            const VnoPlane_t& plane = band.record.planes[0];
            for (size_t y = 0; y < plane.height; ++y) {
                // Appends the pixels without the padding up to the stride, so the hash does not
                // depend on the stride either.
                pixels.append(reinterpret_cast<const char*>(&band.planes[0][y * plane.stride]),
                              plane.width * kPixelBytes);
            }
        }
        text += " " + std::to_string(std::hash<std::string>()(pixels));
    }
    return text;
}
