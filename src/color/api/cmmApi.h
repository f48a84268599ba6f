// The boundary of the colour management module: no exception passes it, and every failure becomes a cmmResult_t.
// A call that makes an object leaves its handle empty when it fails.
#pragma once

#include <memory>
#include <optional>

#include "color/api/cmmWorld.h"
#include "color/core/io/cmmFile.h"

using cmmProfileHandle_t = std::shared_ptr<cmmProfile>;
using cmmWorldHandle_t = std::unique_ptr<cmmWorld_t>;
using cmmImageHandle_t = std::optional<cmmPixelBuffer_t>;

cmmResult_t cmmApiInit(std::unique_ptr<cmmContext_t>& context);

// A buffer without pixels yet, or with `copy` one that owns zeroed pixels.
cmmResult_t cmmApiImageWrap(cmmImageHandle_t& image, bool copy, const cmmPixelGeometry_t& geometry);
// Both answer Failure for an empty handle. Pixels are copied in or out only when the buffer owns its own.
cmmResult_t cmmApiImageSetRows(cmmImageHandle_t& image, uint32_t rows, void* pixels);
cmmResult_t cmmApiImageGetRows(const cmmImageHandle_t& image, uint32_t& rows, void* pixels);
cmmResult_t cmmApiImageSaveFile(const cmmPath_t& path, const cmmImageHandle_t& image);

// An ICC profile or a WCS document; the Info form reads only header and description.
cmmResult_t cmmApiProfileLoad(const cmmSource_t& source, cmmProfileHandle_t& profile);
cmmResult_t cmmApiProfileLoadInfo(const cmmSource_t& source, cmmProfileHandle_t& profile);
cmmResult_t cmmApiSpaceProfileCreate(cmmProfileHandle_t& profile, cmmSignature_t space);

// These answer Profile for a null profile. A tag that is absent reads as empty, with an entry of zeros.
cmmResult_t cmmApiProfileGetHeader(const cmmProfile* profile, cmmIccHeader_t& header);
cmmResult_t cmmApiProfileGetTagCount(const cmmProfile* profile, size_t& count);
cmmResult_t cmmApiProfileGetTagData(const cmmProfile* profile, cmmSignature_t signature, std::vector<uint8_t>& bytes);
cmmResult_t cmmApiProfileGetTagEntry(const cmmProfile* profile, size_t index, cmmTagEntry_t& entry);
cmmResult_t cmmApiProfileFindTag(const cmmProfile* profile, cmmSignature_t signature, cmmTagEntry_t& entry);
cmmResult_t cmmApiProfileSetHeader(cmmProfile* profile, const cmmIccHeader_t& header);
cmmResult_t cmmApiProfilePutTag(cmmProfile* profile, cmmSignature_t signature, std::span<const uint8_t> bytes);
cmmResult_t cmmApiProfileSetTagData(cmmProfile* profile, size_t index, std::span<const uint8_t> bytes);
cmmResult_t cmmApiProfileSaveFile(const cmmPath_t& path, const cmmProfile* profile);

cmmResult_t cmmApiWorldCreate(cmmWorldHandle_t& world, cmmProfileList_t profiles, std::span<const cmmIntent_t> intents,
                              cmmWorldFlags flags);
cmmResult_t cmmApiWorldApply(cmmContext_t& context, const cmmWorld_t& world, const cmmPixelBuffer_t& source,
                             cmmPixelBuffer_t& destination);
// A row of `count` colours of 8-bit channels.
cmmResult_t cmmApiWorldApplyColor(cmmContext_t& context, const cmmWorld_t& world, uint32_t count,
                                  unsigned inputChannels, const uint8_t* input, unsigned outputChannels,
                                  uint8_t* output);
cmmResult_t cmmApiWorldApplyColorEx(cmmContext_t& context, const cmmWorld_t& world,
                                    const cmmPixelGeometry_t& inputGeometry, const void* input,
                                    const cmmPixelGeometry_t& outputGeometry, void* output);
// Through the stages themselves, not the tables. Failure unless the world was made with KeepChain.
cmmResult_t cmmApiWorldApplyFloat(cmmWorld_t& world, cmmArrayDesc_t<const float> input, cmmArrayDesc_t<float> output);
// Memory needs room for the size in the header of the world's device link.
cmmResult_t cmmApiWorldSave(std::span<uint8_t> memory, cmmWorld_t& world);
cmmResult_t cmmApiWorldSave(const cmmPath_t& path, cmmWorld_t& world);
