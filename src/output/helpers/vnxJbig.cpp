/*
 * Encodes bi-level images as a JBIG stream of one layer and one plane and sends the bytes to a
 * callback. An image starts with begin, which writes the header; addLines then codes rows stripe
 * by stripe, each against the row above, and end closes a partly filled stripe and flushes. Rows
 * are refused until a begin has succeeded. The row above, the typical-row flag and the coder's
 * contexts form a history that is cleared for each image and, if the flags ask for it, after each
 * stripe.
 */
#include <xpsfilter/vnxJbig.h>

#include <algorithm>
#include <new>
#include <vector>

#include "output/helpers/jbigCoder.h"

struct VnxJBIGEncoder_t {
public:
    VnxJBIGEncoder_t(uint32_t maxWidth, uint32_t flags, VnxJBIGOutput_t callback, void* context)
        : maxWidth_(maxWidth),
          predicts_(!(flags & VNX_JBIGFLAG_DISABLE_TPBON)),
          resets_(flags & VNX_JBIGFLAG_STRIP_TERM_SDRST),
          output_(callback, context),
          above_(bytesFor(maxWidth) + 1),
          line_(above_.size()) {}

    int32_t begin(VnxJBIGSize_t size, uint32_t linesPerStripe);
    int32_t addLines(const uint8_t* lines, uint32_t count, uint32_t stride);
    int32_t end();
    int32_t flush();

private:
    static size_t bytesFor(uint32_t width) { return (size_t(width) + 7) / 8; }

    int32_t result() const { return output_.failed() ? VNX_ERR_WRITEFAILURE : VNX_ERR_SUCCESS; }
    void headerWrite(VnxJBIGSize_t size);
    void historyReset();
    void lineRead(const uint8_t* source);
    bool linePredict();
    void lineCode();
    void stripeEnd();

    const uint32_t maxWidth_;
    const bool predicts_, resets_;
    jbigOutput output_;
    jbigCoder coder_{output_};
    std::vector<uint8_t> above_, line_;  // white from the image's width on, for at least a byte
    uint32_t width_ = 0;
    uint32_t linesPerStripe_ = 0;  // 0 until an image has begun
    uint32_t linesInStripe_ = 0;
    bool aboveWasTypical_ = false;
};

int32_t VnxJBIGEncoder_t::begin(VnxJBIGSize_t size, uint32_t linesPerStripe) {
    linesInStripe_ = 0;
    // Too great a width and a stripe height of zero both store 0, which makes addLines refuse rows
    // until a later begin succeeds.
    linesPerStripe_ = size.width <= maxWidth_ ? linesPerStripe : 0;
    if (linesPerStripe_ == 0) {
        return VNX_ERR_INVALIDPARAM;
    }
    width_ = size.width;
    // An earlier, wider image may have left black pixels beyond this image's width, where lineCode
    // still looks.
    std::ranges::fill(line_, 0);
    historyReset();
    output_.restart();
    headerWrite(size);
    return result();
}

void VnxJBIGEncoder_t::headerWrite(VnxJBIGSize_t size) {
    constexpr uint32_t kOneLayerOnePlane = 0x00000100;
    constexpr uint32_t kInterleave = 0x0200, kStripeMiddle = 0x0100, kTwoLineTemplate = 0x40, kTypicalPrediction = 0x08;
    const uint32_t options = kInterleave | kStripeMiddle | kTwoLineTemplate | (predicts_ ? kTypicalPrediction : 0);
    for (const uint32_t word : {kOneLayerOnePlane, size.width, size.height, linesPerStripe_, options}) {
        // Each word goes out with its highest byte first, which makes a header of 20 bytes.
        for (const int shift : {24, 16, 8, 0}) {
            output_.put(uint8_t(word >> shift));
        }
    }
}

void VnxJBIGEncoder_t::historyReset() {
    coder_.contextsReset();
    std::ranges::fill(above_, 0);
    aboveWasTypical_ = false;
}

int32_t VnxJBIGEncoder_t::addLines(const uint8_t* lines, uint32_t count, uint32_t stride) {
    if (linesPerStripe_ == 0) {
        return VNX_ERR_INVALIDPARAM;
    }
    for (size_t i = 0; i < count; ++i) {
        // A stripe is opened by its first row, so an image that ends on a stripe boundary gets no
        // empty stripe after it.
        if (linesInStripe_ == 0) {
            coder_.stripeBegin();
        }
        // Null `lines` adds `count` white rows.
        lineRead(lines ? lines + i * stride : nullptr);
        if (!predicts_ || !linePredict()) {
            lineCode();
        }
        above_.swap(line_);
        if (++linesInStripe_ == linesPerStripe_) {
            stripeEnd();
        }
    }
    return result();
}

void VnxJBIGEncoder_t::lineRead(const uint8_t* source) {
    if (!source) {
        std::fill_n(line_.begin(), bytesFor(width_), 0);
        return;
    }
    std::copy_n(source, bytesFor(width_), line_.begin());
    // Clears the pixels past the width. For width 10 the mask is 0xFF00 >> 2, cut to 0xC0, which
    // keeps two pixels; for a multiple of 8 it is 0 and clears the extra byte after the row.
    line_[width_ / 8] &= uint8_t(0xFF00 >> width_ % 8);
}

// Codes whether the line repeats the one above, and answers that.
bool VnxJBIGEncoder_t::linePredict() {
    constexpr uint32_t kPredictionContext = 0x195;
    const bool typical = std::equal(line_.data(), line_.data() + bytesFor(width_), above_.data());
    // The coded bit says whether the answer is the same as for the row before, not what the answer
    // is. After a reset the row before counts as not typical.
    coder_.encode(kPredictionContext, typical == aboveWasTypical_);
    aboveWasTypical_ = typical;
    return typical;
}

// A pixel's context is the six pixels from x - 3 to x + 2 of the line above, then the four before it.
void VnxJBIGEncoder_t::lineCode() {
    uint32_t above = above_[0], line = 0;
    for (size_t byte = 0, left = width_; left > 0; ++byte) {
        // The byte being coded is in bits 15 to 8 of `above` and in bits 7 to 0 of `line`.
        above = above << 8 | above_[byte + 1];
        line = line << 8 | line_[byte];
        const auto count = uint32_t(std::min<size_t>(left, 8));
        left -= count;
        // These masks cover the eight pixels and all the neighbours in their contexts. If
        // everything there is white, the coder may take the group at once; when it declines, the
        // pixels are coded singly.
        if (((above & 0x7FFC0) | (line & 0xFFF)) == 0 && coder_.tryEncodeWhite(count)) {
            continue;
        }
        for (uint32_t x = 0; x < count; ++x) {
            // For x = 0, the first shift brings pixels -3 to 2 of the row above to bits 9 to 4,
            // and the second brings the last four pixels of the previous byte to bits 3 to 0.
            coder_.encode((above >> (9 - x) & 0x3F0) | (line >> (8 - x) & 0xF), line >> (7 - x) & 1);
        }
    }
}

void VnxJBIGEncoder_t::stripeEnd() {
    constexpr uint8_t kSdNorm = 0x02, kSdRst = 0x03;
    coder_.stripeEnd();
    output_.put(jbigCoder::kEscape);
    output_.put(resets_ ? kSdRst : kSdNorm);
    // SDRST makes the decoder forget its history here, so the encoder has to do the same or the
    // two would no longer agree.
    if (resets_) {
        historyReset();
    }
    linesInStripe_ = 0;
}

int32_t VnxJBIGEncoder_t::end() {
    if (linesInStripe_ > 0) {
        stripeEnd();
    }
    return flush();
}

int32_t VnxJBIGEncoder_t::flush() {
    output_.flush();
    return result();
}

VnxJBIGEncoder_t* VnxJBIGEncoderInit(uint32_t maxWidth, uint32_t flags, VnxJBIGOutput_t output, void* context) {
    try {
        return output ? new VnxJBIGEncoder_t(maxWidth, flags, output, context) : nullptr;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void VnxJBIGEncoderDeinit(VnxJBIGEncoder_t* encoder) { delete encoder; }

int32_t VnxJBIGImageBegin(VnxJBIGEncoder_t* encoder, const VnxJBIGSize_t* size, uint32_t linesPerStripe) {
    return encoder && size ? encoder->begin(*size, linesPerStripe) : VNX_ERR_INVALIDPARAM;
}

int32_t VnxJBIGImageBandAdd(VnxJBIGEncoder_t* encoder, const uint8_t* lines, uint32_t lineCount, uint32_t stride) {
    return encoder ? encoder->addLines(lines, lineCount, stride) : VNX_ERR_INVALIDPARAM;
}

int32_t VnxJBIGImageEnd(VnxJBIGEncoder_t* encoder) { return encoder ? encoder->end() : VNX_ERR_INVALIDPARAM; }

int32_t VnxJBIGImageFlush(VnxJBIGEncoder_t* encoder) { return encoder ? encoder->flush() : VNX_ERR_INVALIDPARAM; }
