// What the two forms of watermark draw.
#pragma once

#include "printticket/features/ptPageWatermark.h"

class xpsFont;
class xpsImage;

// What is drawn from an image or font part, which the job's cache owns. Null, or a cmnException, when that part cannot
// be read, or the text cannot be drawn with it.
std::shared_ptr<const ptWatermarkContent> xpsWatermarkPrepare(xpsImage& image);
std::shared_ptr<const ptWatermarkContent> xpsWatermarkPrepare(const ptPageWatermarkText& watermark, xpsFont& font);
