#include "recorder.h"

#include <stdlib.h>

static int32_t start(const char* name, const VnxHelperTable* helpers, void* helperContext, VnoModuleTable* table,
                     void** context) {
    testRecorderLink_t* link = (testRecorderLink_t*)(uintptr_t)strtoull(name, NULL, 16);
    *context = link;
    return link->initialize(link, helpers, helperContext, table);
}

#ifdef RECORDER_PLAIN
int32_t VnoInitialize(const char* name, void* helperContext, VnoModuleTable* table, void** context) {
    return start(name, NULL, helperContext, table, context);
}
#else
int32_t VnoInitializeEx(const char* name, const VnxHelperTable* helpers, void* helperContext, VnoModuleTable* table,
                        void** context) {
    return start(name, helpers, helperContext, table, context);
}
#endif

#ifndef RECORDER_BROKEN
int32_t VnoDeinitialize(void* context) {
    testRecorderLink_t* link = context;
    link->deinitialize(link);
    return VNO_ERR_SUCCESS;
}
#endif
