#pragma once

#include "common/cmnLimits.h"

class cfgBase;
class cmnProgress;
class gphColorMgr;
class ptTicket;

// What optimising and drawing a page need from around it. The output and the memory manager are the colour manager's.
struct xamlDevice_t {
    gphColorMgr& colorMgr;
    const cfgBase& config;
    const cmnProgress& progress;
    cmnJobSize_t size;
    const ptTicket* ticket = nullptr;  // the page's merged ticket
};
