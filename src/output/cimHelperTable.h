#pragma once

#include <xpsfilter/vnx.h>

// The exported helpers as output modules are handed them. The helper context is a cimOut.
extern const VnxHelperTable kCimHelperTable;
