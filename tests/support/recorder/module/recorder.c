/*
 * Passes a module's start and end on to the test that loaded it. The printer name is read as a
 * hexadecimal address of a testRecorderLink_t, which becomes the context for later calls.
 * RECORDER_PLAIN selects the entry without helpers and adds a small error diffusion engine;
 * RECORDER_BROKEN leaves out VnoDeinitialize.
 */
#include "recorder.h"

#include <stdlib.h>

static int32_t start(const char* name, const VnxHelperTable* helpers, void* helperContext, VnoModuleTable* table,
                     void** context) {
    /* This works only within one process, and the link must stay in place until the module is
       closed. */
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

#ifdef RECORDER_PLAIN
/* An engine of error diffusion that only tells its entries apart. */
static int32_t configure(VnxErrDiff_t* engine, const VnxErrDiffConfig_t* config) {
    engine->own = config->maxWidth;
    return config->maxWidth ? VNX_ERR_SUCCESS : VNX_ERR_INVALIDPARAM;
}

static void destroy(VnxErrDiff_t* engine) { free(engine); }

/* The difference shows that both pointers arrived in order: 7 and 5 give 2. */
static int32_t loadConfig(void* first, void* second) { return *(int32_t*)first - *(int32_t*)second; }

VNO_API VnxErrDiff_t* VnxErrDiffExtCreate(void) {
    VnxErrDiff_t* engine = malloc(sizeof *engine);
    *engine = (VnxErrDiff_t){.configure = configure, .destroy = destroy, .loadConfig = loadConfig};
    return engine;
}
#endif

#ifndef RECORDER_BROKEN
int32_t VnoDeinitialize(void* context) {
    testRecorderLink_t* link = context;
    return link->deinitialize(link);
}
#endif
