// What the two forms of watermark draw.
#pragma once

#include "printticket/features/ptPageWatermark.h"

class xpsFont;
class xpsImage;

// Each measures the watermark with its image or font part, which the job's cache owns. Null, or a cmnException, when
// that part cannot be read.
std::shared_ptr<const ptWatermarkContent> xpsWatermarkPrepare(const ptPageWatermarkImage& watermark, xpsImage& image);
std::shared_ptr<const ptWatermarkContent> xpsWatermarkPrepare(const ptPageWatermarkText& watermark, xpsFont& font);
