/* How the recorder's library finds the test that drives it: the printer's name is the address of one of these. */
#pragma once

#include <xpsfilter/vnoModule.h>

typedef struct testRecorderLink_t {
    int32_t (*initialize)(struct testRecorderLink_t* link, const VnxHelperTable* helpers, void* helperContext,
                          VnoModuleTable* table);
    int32_t (*deinitialize)(struct testRecorderLink_t* link);
} testRecorderLink_t;
