// The inner loops behind cmmLut_t::apply. For its use only.
#pragma once

#include "color/transform/cmmLut.h"

void cmmLutApply(const cmmLut_t<uint8_t>& lut, const cmmPixelBuffer_t& source, cmmPixelBuffer_t& destination);
void cmmLutApply(const cmmLut_t<uint16_t>& lut, const cmmPixelBuffer_t& source, cmmPixelBuffer_t& destination);
