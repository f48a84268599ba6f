#include "output/cimHelperTable.h"

#include <cstdlib>

#include "common/cmnErrorLog.h"
#include "output/cimOut.h"

namespace {

// A module cannot unwind.
template <class Action>
bool contained(const char* function, void* context, Action action) noexcept {
    try {
        return context && action(*static_cast<cimOut*>(context));
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(cmnErrorCategory::Filter, function, exception);
        return false;
    }
}

}  // namespace

void* VnxAlloc(void*, uint32_t size) { return std::malloc(size); }

void VnxFree(void*, void* memory) { std::free(memory); }

void VnxCacheFlush(void* context, uint32_t caches) {
    contained("VnxCacheFlush", context, [&](cimOut& out) {
        out.cacheFlush(caches);
        return true;
    });
}

uint32_t VnxCpuCapsGet() { return VNX_CPUCAPS_NONE; }

int32_t VnxJobDataWrite(void* context, const void* data, uint32_t size) {
    const bool written =
        contained("VnxJobDataWrite", context, [&](cimOut& out) { return out.jobDataWrite(data, size); });
    return written ? VNX_ERR_SUCCESS : VNX_ERR_WRITEFAILURE;
}

void VnxLogEvent(void*, ...) {}

void* VnxTextureAlloc(void*, uint32_t size) { return gphOut::textureAlloc(size); }

void VnxTextureFree(void*, void* memory) { gphOut::textureFree(memory); }

constinit const VnxHelperTable kCimHelperTable = {
    .size = sizeof(VnxHelperTable),
    .VnxAlloc = VnxAlloc,
    .VnxFree = VnxFree,
    .VnxCacheFlush = VnxCacheFlush,
    .VnxCmmInit = VnxCmmInit,
    .VnxCmmDeinit = VnxCmmDeinit,
    .VnxCmmProfileDestroy = VnxCmmProfileDestroy,
    .VnxCmmProfileLoad = VnxCmmProfileLoad,
    .VnxCmmProfileQuery = VnxCmmProfileQuery,
    .VnxCmmWorldApplyColor = VnxCmmWorldApplyColor,
    .VnxCmmWorldApplyColorEx = VnxCmmWorldApplyColorEx,
    .VnxCmmWorldApplyImage = VnxCmmWorldApplyImage,
    .VnxCmmWorldApplyImageEx = VnxCmmWorldApplyImageEx,
    .VnxCmmWorldCreate = VnxCmmWorldCreate,
    .VnxCmmWorldCreateEx = VnxCmmWorldCreateEx,
    .VnxCmmWorldDestroy = VnxCmmWorldDestroy,
    .VnxCmmWorldLoad = VnxCmmWorldLoad,
    .VnxCpuCapsGet = VnxCpuCapsGet,
    .VnxErrDiffConfigure = VnxErrDiffConfigure,
    .VnxErrDiffCreate = VnxErrDiffCreate,
    .VnxErrDiffDestroy = VnxErrDiffDestroy,
    .VnxErrDiffImage = VnxErrDiffImage,
    .VnxErrDiffLoadConfig = VnxErrDiffLoadConfig,
    .VnxHalftoneCreate = VnxHalftoneCreate,
    .VnxHalftoneDestroy = VnxHalftoneDestroy,
    .VnxHalftoneLoad = VnxHalftoneLoad,
    .VnxHalftoneTextureImage = VnxHalftoneTextureImage,
    .VnxHalftoneTextureColor = VnxHalftoneTextureColor,
    .VnxJBIGEncoderDeinit = VnxJBIGEncoderDeinit,
    .VnxJBIGEncoderInit = VnxJBIGEncoderInit,
    .VnxJBIGImageBandAdd = VnxJBIGImageBandAdd,
    .VnxJBIGImageBegin = VnxJBIGImageBegin,
    .VnxJBIGImageEnd = VnxJBIGImageEnd,
    .VnxJBIGImageFlush = VnxJBIGImageFlush,
    .VnxJobDataWrite = VnxJobDataWrite,
    .VnxLogEvent = VnxLogEvent,
    .VnxTextureAlloc = VnxTextureAlloc,
    .VnxTextureFree = VnxTextureFree,
};
