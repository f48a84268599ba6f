#pragma once

#include <xpsfilter/vnoModule.h>

#include "common/cmnString.h"
#include "platform/palLibrary.h"

// An output module, loaded and initialised for as long as this object lives. An empty path gives one without entries.
// Construction throws when the library or its entries cannot be found, or the module refuses to start.
class cimModule {
public:
    cimModule(cmnStringView path, cmnStringView printerName, void* helperContext);
    ~cimModule();
    cimModule(const cimModule&) = delete;
    cimModule& operator=(const cimModule&) = delete;

    // Groups of entries that only work together are there whole or not at all.
    const VnoModuleTable& table() const { return table_; }

    // Calls an entry of the table; one that is absent succeeds.
    template <class... Params, class... Args>
    int32_t call(int32_t (*entry)(void*, Params...), Args&&... args) const {
        return entry ? entry(context_, std::forward<Args>(args)...) : VNO_ERR_SUCCESS;
    }

    // VNO_ERR_BADQUERY as well when the module takes no queries.
    int32_t query(uint32_t code, const void* input, size_t inputSize, void* output, uint32_t& outputSize) const {
        return table_.query ? table_.query(context_, code, uint32_t(inputSize), input, &outputSize, output)
                            : VNO_ERR_BADQUERY;
    }

private:
    void trimTable();

    palLibrary library_;
    cmnStringA initString_;
    VnoModuleTable table_{};
    void* context_ = nullptr;
    decltype(&VnoDeinitialize) deinitialize_ = nullptr;
};

// Between VNO_HINT_ bits and the one-byte hint of the older entries.
uint8_t cimColorHint(uint32_t hints);
uint32_t cimHintsOf(uint8_t colorHint);
