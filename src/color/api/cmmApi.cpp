/*
 * Turns work on profiles, images and worlds that may throw into result codes, by running it as a
 * lambda inside a few small wrappers. `guarded` translates exceptions, `created` builds on it to
 * fill a handle, and `withProfile` builds on it to refuse a null profile. A loaded profile starts
 * as a stream that is tried as ICC and then as WCS. Profiles then go into a world, which is
 * applied to pixel buffers or written out as its device link. Nothing is kept here between calls;
 * what lasts lives in the caller's handles and context.
 */
#include "color/api/cmmApi.h"

#include "color/wcs/profile/cmmWcsTag.h"

namespace {

// std::bad_alloc derives from std::exception, so its handler has to stand before the general one,
// or running out of memory would be reported as Other. The function is noexcept, so a thrown type
// that none of the handlers matches ends the program.
template <class Operation>
cmmResult_t guarded(Operation&& operation) noexcept {
    try {
        operation();
        return cmmResult_t::Success;
    } catch (const cmmError& error) {
        return cmmStatusToResult(error.status());
    } catch (const std::bad_alloc&) {
        return cmmResult_t::OutOfMemory;
    } catch (const std::exception&) {
        return cmmResult_t::Other;
    }
}

template <class Handle, class Make>
cmmResult_t created(Handle& handle, Make&& make) {
    // What the handle held is destroyed before `make` runs, so `make` must not read anything that
    // the old object owned.
    handle.reset();
    return guarded([&] { handle = make(); });
}

template <class Operation>
cmmResult_t withProfile(const cmmProfile* profile, Operation&& operation) {
    // The operation runs only for a profile that is not null, so the lambdas passed in dereference
    // it without a test of their own.
    return profile ? guarded(operation) : cmmResult_t::Profile;
}

// Takes whatever has a `write` for streams, which here means pixel buffers, profiles and device
// links.
template <class Object>
void saveFile(const cmmPath_t& path, const Object& object) {
    cmmFileStream stream(path, cmmFileMode_t::Write);
    object.write(stream);
}

// Data that is not ICC may still be a WCS document.
template <class ReadIcc, class ReadWcs>
cmmProfileHandle_t cmmIccRead(const cmmSource_t& source, ReadIcc readIcc, ReadWcs readWcs) {
    const std::unique_ptr<cmmStream> stream = cmmSourceOpen(source);
    try {
        return std::make_shared<cmmProfile>(readIcc(*stream));
    } catch (const cmmError& error) {
        // Only NotAProfile leads on to the WCS reader. A damaged ICC profile keeps its own status
        // instead of being replaced by a complaint that it is not a WCS document.
        if (error.status() != cmmStatus_t::NotAProfile) {
            throw;
        }
    }
    // The ICC attempt has already moved the stream, so the WCS reader would start in the middle
    // without this. A failure from here on is the caller's to see, as no handler is active.
    stream->seek(0);
    return std::make_shared<cmmProfile>(readWcs(*stream));
}

}  // namespace

cmmResult_t cmmApiInit(std::unique_ptr<cmmContext_t>& context) {
    return created(context, [] { return std::make_unique<cmmContext_t>(); });
}

cmmResult_t cmmApiImageWrap(cmmImageHandle_t& image, bool copy, const cmmPixelGeometry_t& geometry) {
    return created(image, [&] { return copy ? cmmPixelBuffer_t::owning(geometry) : cmmPixelBuffer_t(geometry); });
}

cmmResult_t cmmApiImageSetRows(cmmImageHandle_t& image, uint32_t rows, void* pixels) {
    return image ? guarded([&] { image->setRows(rows, pixels); }) : cmmResult_t::Failure;
}

cmmResult_t cmmApiImageGetRows(const cmmImageHandle_t& image, uint32_t& rows, void* pixels) {
    if (!image) {
        return cmmResult_t::Failure;
    }
    // The row count is set even when no pixels are copied, so a caller can pass null for `pixels`
    // to learn the rows first.
    rows = image->rows();
    if (image->ownsPixels() && pixels) {
        // Copies byteCount() bytes, so the caller's memory needs room for the whole buffer.
        std::copy_n(image->pixels(), image->byteCount(), static_cast<uint8_t*>(pixels));
    }
    return cmmResult_t::Success;
}

cmmResult_t cmmApiImageSaveFile(const cmmPath_t& path, const cmmImageHandle_t& image) {
    return image ? guarded([&] { saveFile(path, *image); }) : cmmResult_t::Failure;
}

cmmResult_t cmmApiProfileLoad(const cmmSource_t& source, cmmProfileHandle_t& profile) {
    const auto readWcs = [](cmmStream& stream) { return cmmWcsProfileLoad(stream); };
    return created(profile, [&] { return cmmIccRead(source, cmmProfile::read, readWcs); });
}

cmmResult_t cmmApiProfileLoadInfo(const cmmSource_t& source, cmmProfileHandle_t& profile) {
    return created(profile, [&] { return cmmIccRead(source, cmmProfile::readInfo, cmmWcsInIccLoad); });
}

cmmResult_t cmmApiSpaceProfileCreate(cmmProfileHandle_t& profile, cmmSignature_t space) {
    return created(profile, [&] { return std::make_shared<cmmProfile>(cmmSpaceProfileCreate(space)); });
}

cmmResult_t cmmApiProfileGetHeader(const cmmProfile* profile, cmmIccHeader_t& header) {
    return withProfile(profile, [&] { header = profile->header(); });
}

cmmResult_t cmmApiProfileGetTagCount(const cmmProfile* profile, size_t& count) {
    return withProfile(profile, [&] { count = profile->tags().size(); });
}

cmmResult_t cmmApiProfileGetTagData(const cmmProfile* profile, cmmSignature_t signature, std::vector<uint8_t>& bytes) {
    return withProfile(profile, [&] { bytes = profile->tagData(signature); });
}

cmmResult_t cmmApiProfileGetTagEntry(const cmmProfile* profile, size_t index, cmmTagEntry_t& entry) {
    // An index past the end is no error: with 5 tags, index 5 answers Success and an entry of
    // zeros. A loop over the tags must therefore stop by the count, not by the result.
    return withProfile(profile,
                       [&] { entry = index < profile->tags().size() ? profile->tags()[index] : cmmTagEntry_t{}; });
}

cmmResult_t cmmApiProfileFindTag(const cmmProfile* profile, cmmSignature_t signature, cmmTagEntry_t& entry) {
    return withProfile(profile, [&] {
        const cmmTagEntry_t* found = profile->findTag(signature);
        // The caller gets a copy of the entry and no pointer into the profile.
        entry = found ? *found : cmmTagEntry_t{};
    });
}

cmmResult_t cmmApiProfileSetHeader(cmmProfile* profile, const cmmIccHeader_t& header) {
    return withProfile(profile, [&] { profile->setHeader(header); });
}

cmmResult_t cmmApiProfilePutTag(cmmProfile* profile, cmmSignature_t signature, std::span<const uint8_t> bytes) {
    return withProfile(profile, [&] { profile->putTag(signature, bytes); });
}

cmmResult_t cmmApiProfileSetTagData(cmmProfile* profile, size_t index, std::span<const uint8_t> bytes) {
    return withProfile(profile, [&] { profile->setTagData(index, bytes); });
}

cmmResult_t cmmApiProfileSaveFile(const cmmPath_t& path, const cmmProfile* profile) {
    return withProfile(profile, [&] { saveFile(path, *profile); });
}

cmmResult_t cmmApiWorldCreate(cmmWorldHandle_t& world, cmmProfileList_t profiles, std::span<const cmmIntent_t> intents,
                              cmmWorldFlags flags) {
    return created(world, [&] { return std::make_unique<cmmWorld_t>(profiles, intents, flags); });
}

cmmResult_t cmmApiWorldApply(cmmContext_t& context, const cmmWorld_t& world, const cmmPixelBuffer_t& source,
                             cmmPixelBuffer_t& destination) {
    return guarded([&] { cmmWorldApply(context, world, source, destination); });
}

cmmResult_t cmmApiWorldApplyColor(cmmContext_t& context, const cmmWorld_t& world, uint32_t count,
                                  unsigned inputChannels, const uint8_t* input, unsigned outputChannels,
                                  uint8_t* output) {
    // The colours become an image of one row. For example, 4 colours of 3 channels give a width of
    // 4, 3 channels and samples of one byte.
    return cmmApiWorldApplyColorEx(context, world, {.channels = inputChannels, .width = count, .sampleSize = 1}, input,
                                   {.channels = outputChannels, .width = count, .sampleSize = 1}, output);
}

cmmResult_t cmmApiWorldApplyColorEx(cmmContext_t& context, const cmmWorld_t& world,
                                    const cmmPixelGeometry_t& inputGeometry, const void* input,
                                    const cmmPixelGeometry_t& outputGeometry, void* output) {
    return guarded([&] {
        // The buffer type takes a mutable pointer for either role; the source is const from here
        // on and is passed on as such. Both buffers are made inside the guard, so an exception
        // from their construction also becomes a result.
        const cmmPixelBuffer_t source(inputGeometry, const_cast<void*>(input));
        cmmPixelBuffer_t destination(outputGeometry, output);
        cmmWorldApply(context, world, source, destination);
    });
}

cmmResult_t cmmApiWorldApplyFloat(cmmWorld_t& world, cmmArrayDesc_t<const float> input, cmmArrayDesc_t<float> output) {
    // The chain is tested before the guard because a world made without KeepChain has none to
    // dereference.
    return world.chain() ? guarded([&] { cmmFunctorApplyArray(*world.chain(), input, output); }) : cmmResult_t::Failure;
}

cmmResult_t cmmApiWorldSave(std::span<uint8_t> memory, cmmWorld_t& world) {
    return guarded([&] {
        cmmMemStream stream = cmmMemStream::writable(memory);
        world.deviceLink().write(stream);
    });
}

cmmResult_t cmmApiWorldSave(const cmmPath_t& path, cmmWorld_t& world) {
    // The device link is an argument and so is obtained before saveFile opens anything: if that
    // throws, no file is created or overwritten.
    return guarded([&] { saveFile(path, world.deviceLink()); });
}
