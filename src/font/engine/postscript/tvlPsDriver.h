#pragma once

#include <memory>

#include "font/engine/core/tvlFontRecord.h"
#include "font/engine/core/tvlPool.h"

// Opens a Type 1 program, segmented or as text, or a bare CFF font set, whichever the data is.
std::unique_ptr<tvlFontRecord_t> tvlPsOpen(const tvlFontRequest_t& request, tvlPool& pool);
