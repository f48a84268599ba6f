#pragma once

#include <memory>
#include <optional>

#include "config/cfgBase.h"

// The settings of one job: those of the file, native or UPD 2.0, then those of the printer data. Without a file the
// defaults stand in for it. Throws cmnException when the file cannot be read or holds a bad value. It needs no
// active error log, and adds nothing to one.
std::unique_ptr<cfgBase> cfgLoad(const std::optional<cmnString>& path, cfgEnvironment_t environment = {});

// The same with the file that the printer's driver names.
std::unique_ptr<cfgBase> cfgLoadForPrinter(cfgEnvironment_t environment);
