/*
 * Decodes JPEG through libjpeg, opening the stream twice: queryInfo() reads the header and keeps
 * the markers with the profile and the resolution, while openRows() reads it again without them
 * and hands out a row reader. That reader is also the library's source, error handler and progress
 * monitor, and the callbacks find it through client_data. Its calls have an order: readHeader(),
 * prepare(), then readRows() from row 0 down. Library failures leave as exceptions, and writing is
 * refused.
 */
#include "image/codec/xpsImageJpeg.h"

#include <cstdio>

// After <cstdio>, which it needs; and jerror.h after it.
#include <jpeglib.h>

#include <jerror.h>

#include "common/cmnByteView.h"

using namespace std::string_view_literals;

namespace {

constexpr xpsImageCodec_t kCodec{opcPartType_t::Jpeg, "jpg", "%ls: Failed to get image stream",
                                 XPS_IMAGE_FUNCTIONS(xpsImageJpeg)};
constexpr const char* kSetup = "xpsImageJpeg::setupDecompress";
constexpr int kExifMarker = JPEG_APP0 + 1;
constexpr int kIccMarker = JPEG_APP0 + 2;
constexpr float kCentimetresPerInch = 2.54f;

// The library's fatal errors arrive as exceptions.
class Decompressor final : public xpsImageRowReader {
public:
    Decompressor(std::shared_ptr<xpsImageStream> stream, const xpsImage& part)
        : xpsImageRowReader(std::move(stream)), part_(part) {
        // The error handler and client_data are set first because jpeg_create_decompress() can
        // already fail and report through them. It clears the rest of the struct but keeps those
        // two, so src and progress are set after it.
        jpeg_.err = jpeg_std_error(&errors_);
        errors_.error_exit = errorExit;
        errors_.output_message = [](j_common_ptr) {};
        jpeg_.client_data = this;
        jpeg_create_decompress(&jpeg_);
        source_.init_source = source_.term_source = [](j_decompress_ptr) {};
        source_.fill_input_buffer = fillInput;
        source_.skip_input_data = skipInput;
        source_.resync_to_restart = jpeg_resync_to_restart;
        jpeg_.src = &source_;
        monitor_.progress_monitor = payForScans;
        jpeg_.progress = &monitor_;
    }
    ~Decompressor() override { jpeg_destroy_decompress(&jpeg_); }

    jpeg_decompress_struct& jpeg() { return jpeg_; }
    void saveMarkers(bool on) {
        savesMarkers_ = on;
        for (const int marker : {kIccMarker, kExifMarker}) {
            jpeg_save_markers(&jpeg_, marker, on ? 0xFFFF : 0);
        }
    }
    bool readHeader() { return stream().seekTo(0) && jpeg_read_header(&jpeg_, TRUE) == JPEG_HEADER_OK; }

    // Once the header has been read. It takes no memory yet, and reads nothing.
    void prepare() {
        jpeg_.dct_method = JDCT_IFAST;
        jpeg_.do_fancy_upsampling = FALSE;
        hasScans_ = jpeg_has_multiple_scans(&jpeg_);
    }

    uint64_t work(uint64_t bytes) const override {
        // A file with several scans gets no factor here, as payForScans() charges for its
        // arithmetic decoding scan by scan.
        return bytes * (jpeg_.arith_code && !hasScans_ ? xpsImageJpeg::kArithmeticSample : 1);
    }

    // The library keeps a coefficient for every sample of a file with several scans, and else a few rows of blocks.
    uint64_t memory() const override {
        constexpr uint64_t kRowsKept = 64;
        uint64_t samples = 0;
        for (const jpeg_component_info& plane : std::span(jpeg_.comp_info, size_t(jpeg_.num_components))) {
            // A grey image of 1000 by 1000 counts 1000 * 64 samples with one scan, or 128000 bytes
            // at 2 bytes each, and 1000 * 1064 samples, or 2128000 bytes, with several.
            samples +=
                uint64_t(plane.downsampled_width) * (hasScans_ ? plane.downsampled_height + kRowsKept : kRowsKept);
        }
        return samples * sizeof(JCOEF);
    }

    bool readRows(int32_t first, int32_t count, uint8_t* rows, size_t stride) override {
        // Row 0 starts the decoder, so reading has to begin there and go on without gaps; `first`
        // is not looked at otherwise.
        if (first == 0 && !start()) {
            return false;
        }
        constexpr int32_t kBatch = 4;  // the most that the library delivers at once
        for (int32_t done = 0; done < count;) {
            JSAMPROW batch[kBatch];
            const int32_t wanted = std::min(kBatch, count - done);
            for (int32_t i = 0; i < wanted; ++i) {
                batch[i] = rows + size_t(done + i) * stride;
            }
            const JDIMENSION got = jpeg_read_scanlines(&jpeg_, batch, JDIMENSION(wanted));
            if (got == 0) {
                return false;
            }
            done += int32_t(got);
        }
        if (jpeg_.jpeg_color_space == JCS_CMYK && jpeg_.saw_Adobe_marker) {
            // Files with this marker hold the paper that shows, not the ink.
            for (int32_t i = 0; i < count; ++i) {
                uint8_t* row = rows + size_t(i) * stride;
                std::transform(row, row + size_t(jpeg_.image_width) * 4, row, [](uint8_t v) { return 255 - v; });
            }
        }
        return true;
    }

private:
    // Reads all scans of a file that has several.
    bool start() {
        // Charged before jpeg_start_decompress(), which allocates this memory and, with several
        // scans, reads the whole file.
        cmnSpend(cmnPrice::Byte, memory());
        // The caller's rows are laid out for the width and channels in the header; output of
        // another shape would not fit them.
        return jpeg_start_decompress(&jpeg_) && jpeg_.output_width == jpeg_.image_width &&
               jpeg_.output_components == jpeg_.num_components;
    }

    static void errorExit(j_common_ptr jpeg) {
        char message[JMSG_LENGTH_MAX];
        jpeg->err->format_message(jpeg, message);
        // The library counts on this callback not to return. The exception leaves through its
        // frames, and the destructor then frees what it had allocated.
        xpsImageThrow(cmnErrorCode::Failure, "jerror_exit", "%ls: JPEG Fatal error - %s",
                      static_cast<Decompressor*>(jpeg->client_data)->part_.name(), message);
    }

    // A scan of a few bytes goes over the whole image. Encoders write about ten. Called for each row of
    // blocks of each scan.
    static void payForScans(j_common_ptr jpeg) {
        constexpr int kMaxScans = 100;
        auto& self = *static_cast<Decompressor*>(jpeg->client_data);
        if (self.jpeg_.input_scan_number > kMaxScans) {
            xpsImageThrow(cmnErrorCode::Invalid, kSetup, "%ls: Too many scans; max: %d", self.part_.name(), kMaxScans);
        }
        // Charged only while input is still being read, since the monitor is also called as rows
        // are put out. Files with one scan are left to work().
        if (const jpeg_decompress_struct& file = self.jpeg_; self.hasScans_ && !jpeg_input_complete(&self.jpeg_)) {
            // A 4:2:0 image 640 wide has 40 MCUs of 6 blocks in a row when its planes share a
            // scan, so 240 blocks. A scan of luma alone has 80 MCUs of one block, in 2 rows for
            // each call, so 160.
            const uint64_t blocks = uint64_t(file.MCUs_per_row) * uint64_t(file.blocks_in_MCU) *
                                    uint64_t(file.comps_in_scan == 1 ? file.cur_comp_info[0]->v_samp_factor : 1);
            const uint64_t samples = uint64_t(file.progressive_mode ? file.Se - file.Ss + 1 : DCTSIZE2);
            // A progressive scan of coefficient 0 alone costs 4 + 1 for a block, and one of 1 to
            // 63 costs 4 + 63. Arithmetic coding makes the first 4 + 16.
            cmnSpend(cmnPrice::Byte, blocks * (4 + samples * (file.arith_code ? xpsImageJpeg::kArithmeticSample : 1)));
        }
    }

    // The library goes through all the markers that it has saved to add one. A profile takes at most 255.
    void limitMarkers() {
        constexpr int kMaxSaved = 2048;
        jpeg_saved_marker_ptr marker = savesMarkers_ ? jpeg_.marker_list : nullptr;
        // A marker left after 2048 steps means that the list is longer than that, and from then on
        // no more are saved.
        for (int count = 0; marker && count < kMaxSaved; ++count) {
            marker = marker->next;
        }
        if (marker) {
            saveMarkers(false);
        }
    }

    static boolean fillInput(j_decompress_ptr jpeg) {
        static constexpr JOCTET kEndOfImage[] = {0xFF, JPEG_EOI};
        auto& self = *static_cast<Decompressor*>(jpeg->client_data);
        self.limitMarkers();
        size_t got = 0;
        if (!self.stream().read(self.input_, sizeof self.input_, got)) {
            ERREXIT(jpeg, JERR_FILE_READ);
        }
        // When the data ends, the library is given an end-of-image marker, so it finishes the
        // image with what it has. Returning TRUE each time means that it does not suspend.
        self.source_.next_input_byte = got ? self.input_ : kEndOfImage;
        self.source_.bytes_in_buffer = got ? got : sizeof kEndOfImage;
        return TRUE;
    }

    // No segment is long enough for a seek to pay.
    static void skipInput(j_decompress_ptr jpeg, long count) {
        jpeg_source_mgr& source = *jpeg->src;
        // A negative count skips nothing. With 100 bytes in the buffer and 300 to skip, the other
        // 200 come off the next one. After the end of the data each refill has two bytes, so the
        // loop still ends.
        size_t left = size_t(std::max(count, 0L));
        while (left > source.bytes_in_buffer) {
            left -= source.bytes_in_buffer;
            fillInput(jpeg);
        }
        source.next_input_byte += left;
        source.bytes_in_buffer -= left;
    }

    const xpsImage& part_;
    // jpeg_ keeps the addresses of these structs and of the object itself, so a Decompressor has
    // to stay where it was built.
    jpeg_error_mgr errors_{};
    jpeg_source_mgr source_{};
    jpeg_progress_mgr monitor_{};
    jpeg_decompress_struct jpeg_{};
    bool savesMarkers_ = false, hasScans_ = false;
    JOCTET input_[16384];
};

// The resolution tags of the first directory of an Exif segment's TIFF block.
void readExifResolution(cmnByteView block, xpsImageInfo_t& info) {
    enum Tag : uint16_t { kXResolution = 282, kYResolution = 283, kResolutionUnit = 296 };
    constexpr uint16_t kUnitCentimetre = 3;
    constexpr uint64_t kEntryBytes = 12;

    const bool bigEndian = block.text().starts_with("MM");
    const auto u16 = [&](uint64_t at) { return bigEndian ? block.u16(at) : block.u16le(at); };
    const auto u32 = [&](uint64_t at) { return bigEndian ? block.u32(at) : block.u32le(at); };
    // A zero denominator gives infinity or NaN, which setResolution() passes over.
    const auto rational = [&](uint64_t at) { return block.has(at, 8) ? float(u32(at)) / float(u32(at + 4)) : 0.0f; };
    if (!block.has(4, 4) || !block.has(u32(4), 2)) {
        return;
    }
    cmnPoint_t resolution;
    float scale = 1;
    uint64_t entry = uint64_t(u32(4)) + 2;
    // The count is taken as signed, so 0x8000 or more reads no entries. With the directory at 8
    // the entries are at 10, 22, 34 and so on, and the walk stops at the first that is not whole.
    for (int left = int16_t(u16(u32(4))); left > 0 && block.has(entry, kEntryBytes); --left, entry += kEntryBytes) {
        switch (u16(entry)) {
            case kXResolution: resolution.x = rational(u32(entry + 8)); break;
            case kYResolution: resolution.y = rational(u32(entry + 8)); break;
            case kResolutionUnit: scale = u16(entry + 8) == kUnitCentimetre ? kCentimetresPerInch : 1; break;
            default: break;
        }
    }
    // Scaled after the loop because TIFF sorts entries by tag, which puts the unit behind both
    // values. 100 per centimetre become 254 per inch.
    info.setResolution(resolution.x * scale, resolution.y * scale);
}

void readResolution(const jpeg_decompress_struct& jpeg, xpsImageInfo_t& info) {
    // Unit 0 gives a pixel shape and no size, so the default stays. Exif comes second and so
    // replaces each value for which it has a usable one.
    if (jpeg.density_unit != 0) {
        const float scale = jpeg.density_unit == 1 ? 1 : kCentimetresPerInch;
        info.setResolution(jpeg.X_density * scale, jpeg.Y_density * scale);
    }
    for (jpeg_saved_marker_ptr marker = jpeg.marker_list; marker; marker = marker->next) {
        const cmnByteView data(marker->data, marker->data_length);
        if (marker->marker == kExifMarker && data.text().starts_with("Exif\0"sv)) {
            readExifResolution(data.clipped(6, data.size()), info);
        }
    }
}

// Empty unless the chunks agree on their number and each is there.
std::vector<uint8_t> assembleProfile(const jpeg_decompress_struct& jpeg) {
    constexpr size_t kSequenceAt = 12, kTotalAt = 13, kDataAt = 14;
    std::vector<cmnByteView> chunks;
    for (jpeg_saved_marker_ptr marker = jpeg.marker_list; marker; marker = marker->next) {
        const cmnByteView data(marker->data, marker->data_length);
        if (marker->marker == kIccMarker && data.size() >= kDataAt && data.text().starts_with("ICC_PROFILE\0"sv)) {
            chunks.push_back(data);
        }
    }
    std::ranges::sort(chunks, {}, [&](const cmnByteView& chunk) { return chunk.u8(kSequenceAt); });
    std::vector<uint8_t> profile;
    for (size_t i = 0; i < chunks.size(); ++i) {
        // After sorting, chunk i has to carry number i + 1, so a gap, a repeat or a number 0 gives
        // no profile: 1, 2, 2 fails at the third.
        if (chunks[i].u8(kSequenceAt) != i + 1 || chunks[i].u8(kTotalAt) != chunks.size()) {
            return {};
        }
        profile.insert(profile.end(), chunks[i].begin() + kDataAt, chunks[i].end());
    }
    return profile;
}

xpsImageFormat_t formatOf(const jpeg_decompress_struct& jpeg, const xpsImage& part) {
    // Judged by the colour space in the file, not the one put out: YCbCr is delivered as RGB. YCCK
    // has four components too but ends in the error below.
    const J_COLOR_SPACE space = jpeg.jpeg_color_space;
    if (jpeg.num_components == 1 && space == JCS_GRAYSCALE) {
        return {XPS_IMGFMT_GRAY, 1, 8, 8};
    }
    if (jpeg.num_components == 3 && (space == JCS_RGB || space == JCS_YCbCr)) {
        return {XPS_IMGFMT_RGB, 3, 24, 8};
    }
    if (jpeg.num_components == 4 && space == JCS_CMYK) {
        return {XPS_IMGFMT_CMYK, 4, 32, 8};
    }
    xpsImageThrow(cmnErrorCode::Invalid, kCodec.queryInfo, "%ls: Unknown jpeg format; cs=%d comps=%d", part.name(),
                  space, jpeg.num_components);
}

}  // namespace

xpsImageJpeg::xpsImageJpeg() : xpsImageRowCore(kCodec) {}

xpsImageInfo_t xpsImageJpeg::queryInfo(xpsImage& part) {
    std::unique_ptr<Decompressor> decompressor;
    if (std::shared_ptr<xpsImageStream> stream = xpsImageStream::Open(part)) {
        decompressor = std::make_unique<Decompressor>(std::move(stream), part);
        // Set before readHeader(), as the library decides about each marker when it comes to it.
        decompressor->saveMarkers(true);
    } else {
        cmnErrorLog::Record(cmnErrorCategory::Image, cmnErrorCode::Io, kSetup, kCodec.noStream, part.name());
    }
    if (!decompressor || !decompressor->readHeader()) {
        xpsImageThrow(cmnErrorCode::Failure, kCodec.queryInfo, "%ls: Read of JPEG Header failed.", part.name());
    }
    const jpeg_decompress_struct& jpeg = decompressor->jpeg();
    xpsImageInfo_t info;
    info.size = {int32_t(jpeg.image_width), int32_t(jpeg.image_height)};
    info.format = formatOf(jpeg, part);
    info.profile = assembleProfile(jpeg);
    readResolution(jpeg, info);
    return info;
}

std::unique_ptr<xpsImageRowReader> xpsImageJpeg::openRows(xpsImage& part, bool) {
    auto decompressor = std::make_unique<Decompressor>(openStream(part, kSetup), part);
    if (!decompressor->readHeader()) {
        return nullptr;
    }
    decompressor->prepare();
    return decompressor;
}

bool xpsImageJpeg::writeImage(xpsImage&, const xpsImageInfo_t&, pixConstRows_t, pixConstRows_t) {
    xpsImageThrow(cmnErrorCode::Io, kCodec.encode,
                  "Jpeg encoding is currently deprecated, it does not work.  Try using pngs?");
}
