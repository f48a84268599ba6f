// Which node becomes which typed feature.
#pragma once

#include "printticket/ptElement.h"

struct ptFeatureRow_t {
    ptFeatureId id;
    ptKey keyword;
    ptNodeType kind;
    std::unique_ptr<ptElement> (*read)(const ptSource_t&);
    ptOptions_t options = {};  // of a ptChoice
};

const ptFeatureRow_t& ptFeatureRow(ptFeatureId id);

// The row of a top-level node, or null. `number` receives what follows the keyword of an exception.
const ptFeatureRow_t* ptFeatureRowOf(const ptNode& node, uint32_t& number);
