/*
 * Reads and writes TIFF through libtiff, with the decoding paid for as work. TiffFile ties the
 * library's callbacks to a stream and turns exceptions into return codes. queryInfo() makes the
 * image's format from the tags; openRows() then builds a Reader on that format, which gives its
 * rows to xpsImageRowCore. Schemes that libtiff decodes itself are paid for by the row, those it
 * hands on by the strip, before they are decoded. writeImage() goes the other way, with one strip
 * for each row.
 */
#include "image/codec/xpsImageTiff.h"

#include <tiffio.h>

#include "common/cmnByteView.h"
#include "image/codec/xpsImageJpeg.h"
#include "image/codec/xpsImageWriter.h"

namespace {

constexpr xpsImageCodec_t kCodec{opcPartType_t::Tiff, "tif", "%ls: Unable to retrieve stream from image.",
                                 XPS_IMAGE_FUNCTIONS(xpsImageTiff)};

// The library on a stream. It cleans up by return code, so no exception may pass through it.
class TiffFile {
public:
    // The open already calls read, seek and size, so stream_ and writing_ must be set before it;
    // onRead is still empty then. The options may be freed once the file is open.
    TiffFile(cmnStream& stream, const char* mode, const xpsImage& part, const char* function)
        : stream_(stream), writing_(mode[0] == 'w') {
        // The largest blocks are the two tables of the strips, and the data of one strip.
        const auto largestBlock = tmsize_t(part.budget()->memoryLimit(part) / 4);
        const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                       TIFFOpenOptionsFree);
        if (options) {
            // Answering 1 keeps the library from passing the message on to its global handler.
            // Failures show in return codes only.
            const TIFFErrorHandlerExtR drop = [](TIFF*, void*, const char*, const char*, va_list) { return 1; };
            TIFFOpenOptionsSetErrorHandlerExtR(options.get(), drop, nullptr);
            TIFFOpenOptionsSetWarningHandlerExtR(options.get(), drop, nullptr);
            TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), largestBlock);
            // The "m" in the callers' modes turns memory mapping off, so no map callbacks are
            // needed. Closing does nothing, as the stream belongs to the caller.
            tiff_ = TIFFClientOpenExt(
                "dummy", mode, this, read, write, seek, [](thandle_t) { return 0; }, size, nullptr, nullptr,
                options.get());
        }
        if (!tiff_) {
            xpsImageThrow(cmnErrorCode::Failure, function, "%ls: Unable to create tiff image object.", part.name());
        }
    }
    ~TiffFile() { TIFFClose(tiff_); }
    TiffFile(const TiffFile&) = delete;
    TiffFile& operator=(const TiffFile&) = delete;

    operator TIFF*() const { return tiff_; }

    // Sees all that the library reads. It may throw, to make the read fail.
    std::function<void(cmnByteView)> onRead;

    // T must be the tag's own type.
    template <class T>
    std::optional<T> field(uint32_t tag) const {
        // The library writes through an unchecked variadic pointer, so a T narrower than the tag's
        // type would be overrun.
        T value{};
        return TIFFGetField(tiff_, tag, &value) ? std::optional(value) : std::nullopt;
    }

private:
    template <class Result, class Operation>
    static Result onStream(thandle_t handle, Result failure, Operation operation) noexcept {
        // The failure value is what the library gets in place of an exception: 0 for read, write
        // and size, -1 for seek.
        try {
            return operation(static_cast<TiffFile*>(handle)->stream_);
        } catch (const std::exception& exception) {
            cmnErrorLog::RecordCaught(cmnErrorCategory::Image, kCodec.decode, exception);
            return failure;
        }
    }

    static tmsize_t read(thandle_t handle, void* buffer, tmsize_t count) {
        return onStream<tmsize_t>(handle, 0, [&](cmnStream& stream) {
            size_t got = 0;
            got = stream.readFully(buffer, size_t(count), got) ? got : 0;
            // Called inside onStream(), so that what it throws, such as a passed work limit,
            // reaches the library as a read of 0 bytes.
            if (const auto& onRead = static_cast<TiffFile*>(handle)->onRead) {
                onRead({static_cast<const uint8_t*>(buffer), got});
            }
            return tmsize_t(got);
        });
    }

    static tmsize_t write(thandle_t handle, void* buffer, tmsize_t count) {
        return onStream<tmsize_t>(
            handle, 0, [&](cmnStream& stream) { return stream.writeAll(buffer, size_t(count)) ? count : 0; });
    }

    static toff_t seek(thandle_t handle, toff_t offset, int whence) {
        const cmnSeekOrigin origin = whence == SEEK_CUR   ? cmnSeekOrigin::Current
                                     : whence == SEEK_END ? cmnSeekOrigin::End
                                                          : cmnSeekOrigin::Start;
        return onStream<toff_t>(handle, toff_t(-1), [&](cmnStream& stream) {
            // The writer leaves room for a directory by seeking past the end, which not every stream can.
            const toff_t end = static_cast<TiffFile*>(handle)->writing_ && whence == SEEK_SET ? size(handle) : offset;
            // With 100 bytes in the file, a seek to 160 first writes 60 zeros at the end. When
            // reading, `end` equals `offset` and nothing is written.
            if (offset > end && stream.seekTo(end)) {
                const std::vector<uint8_t> gap(offset - end);
                stream.writeAll(gap.data(), gap.size());
            }
            return toff_t(stream.seek(int64_t(offset), origin));
        });
    }

    static toff_t size(thandle_t handle) {
        return onStream<toff_t>(handle, 0, [](cmnStream& stream) {
            uint64_t bytes = 0;
            return stream.sizeGet(bytes) ? bytes : 0;
        });
    }

    cmnStream& stream_;
    bool writing_;
    TIFF* tiff_ = nullptr;
};

// Of a byte of the file, in the schemes that the library decodes itself, row by row.
std::optional<cmnPrice> priceOf(uint16_t compression) {
    switch (compression) {
        case COMPRESSION_NONE:
        case COMPRESSION_PACKBITS: return cmnPrice::PackedByte;
        case COMPRESSION_LZW:
        case COMPRESSION_DEFLATE:
        case COMPRESSION_ADOBE_DEFLATE:
        case COMPRESSION_CCITTRLE:
        case COMPRESSION_CCITTFAX3:
        case COMPRESSION_CCITTFAX4: return cmnPrice::CodedByte;
        // No price marks a scheme that is handed on; Reader then pays for whole strips.
        default: return std::nullopt;
    }
}
// It hands others to other libraries, which may decode and keep a whole strip for one row of it.
constexpr uint64_t kForeignCopies = 2;

// The library tells nothing of a strip's JPEG file before it has decoded all its scans, so this looks for their
// markers.
uint64_t jpegBytesPerSample(cmnByteView strip) {
    constexpr uint8_t kMarker = 0xFF, kScan = 0xDA, kArithmeticFrame = 0xC9, kProgressiveArithmeticFrame = 0xCA;
    constexpr uint64_t kMaxScans = 100;  // the library's own limit
    uint64_t scans = 0, perScan = 1;
    // An 0xFF in the last byte has no code after it, so the search ends there. Ten scans in an
    // arithmetic frame give 10 * kArithmeticSample; a piece with no scan gives 0.
    for (const uint8_t* at = strip.begin(); strip.end() - (at = std::find(at, strip.end(), kMarker)) > 1; ++at) {
        scans += at[1] == kScan;
        perScan = at[1] == kArithmeticFrame || at[1] == kProgressiveArithmeticFrame ? xpsImageJpeg::kArithmeticSample
                                                                                    : perScan;
    }
    return std::min(scans, kMaxScans) * perScan;
}

// The samples of the JPEG file of a strip, by its own frame header: the last strip's may be far taller than the image.
// 0 when the header does not follow.
uint64_t jpegSamples(cmnByteView strip) try {
    constexpr uint8_t kMarker = 0xFF, kFirstFrame = 0xC0, kLastFrame = 0xCF, kScan = 0xDA;
    constexpr uint8_t kNotFrames[] = {0xC4, 0xC8, 0xCC},
                      kWithoutLength[] = {0x01, 0xD0, 0xD1, 0xD2, 0xD3, 0xD4, 0xD5, 0xD6, 0xD7};
    // Starts behind the two bytes of the start marker, which payForJpeg() has checked. There is no
    // end test: reading past the strip throws cmnRangeError, caught below.
    for (uint64_t at = 2;;) {
        // The library skips anything else between two segments.
        while (strip.u8(at) != kMarker || strip.u8(at + 1) == kMarker || strip.u8(at + 1) == 0) {
            ++at;
        }
        const uint8_t marker = strip.u8(at + 1);
        at += 2;
        if (marker >= kFirstFrame && marker <= kLastFrame && !std::ranges::count(kNotFrames, marker)) {
            // Behind the marker come the length (2 bytes), the precision (1), the height, the
            // width and the number of components. 64 rows of 800 pixels with 3 components are
            // 153600 samples; subsampling is not taken off.
            return uint64_t(strip.u16(at + 3)) * strip.u16(at + 5) * strip.u8(at + 7);
        }
        if (marker == kScan) {
            return 0;
        }
        if (!std::ranges::count(kWithoutLength, marker)) {
            // The length counts its own two bytes. Anything less is taken as 2, so that the walk
            // moves on.
            at += std::max<uint16_t>(strip.u16(at), 2);
        }
    }
} catch (const cmnRangeError&) {
    return 0;
}

// Decodes strips through libtiff and pays before the work is done. The members depend on their
// order: file_ opens first, fields after it read its tags, and directoryBytes_ takes in what
// opening has read.
class Reader final : public xpsImageRowReader {
public:
    // Without RowsPerStrip the whole image is one strip; a 0 is raised to 1, as rows are divided
    // by it. Each strip has an offset and a byte count of 8 bytes, so 1000 strips add 16000 bytes
    // to directoryBytes_.
    Reader(std::shared_ptr<xpsImageStream> source, const xpsImage& part, const char* function,
           const xpsImageInfo_t& info)
        : xpsImageRowReader(std::move(source)),
          file_(stream(), "rm", part, function),
          format_(info.format),
          rowBytes_(info.format.rowBytes(info.size.width)),
          rowsPerStrip_(std::max(file_.field<uint32_t>(TIFFTAG_ROWSPERSTRIP).value_or(UINT32_MAX), 1u)),
          filePrice_(priceOf(file_.field<uint16_t>(TIFFTAG_COMPRESSION).value_or(COMPRESSION_NONE))),
          foreignStripBytes_(filePrice_ ? 0
                                        : std::min(rowsPerStrip_, uint32_t(info.size.height)) * uint64_t(rowBytes_)),
          directoryBytes_(stream().bytesRead() + uint64_t(TIFFNumberOfStrips(file_)) * 2 * sizeof(uint64_t)) {
        cmnSpend(cmnPrice::Byte, directoryBytes_);
        // Set only now, so that opening was paid for at the price of a header.
        stream().setPrice(filePrice_.value_or(cmnPrice::CodedByte));
        file_.onRead = [this, isJpeg = file_.field<uint16_t>(TIFFTAG_COMPRESSION) ==
                                       COMPRESSION_JPEG](cmnByteView strip) {  // or a piece of a long one
            largestRead_ = std::max<uint64_t>(largestRead_, strip.size());
            if (isJpeg) {
                payForJpeg(strip);
            }
        };
    }

    // For a foreign scheme the answer is 0, because readRows() and payForJpeg() charge by the
    // strip.
    uint64_t work(uint64_t bytes) const override { return filePrice_ ? bytes : 0; }
    uint64_t memory() const override {
        // A fax decoder has two rows of runs, each with room for twice the row's pixels.
        const uint64_t runs = format_.bitsPerPixel == 1 ? rowBytes_ * 8 * 4 * sizeof(uint32_t) : 0;
        // A bilevel row of 100 bytes has 800 pixels, so its runs take 800 * 4 * 4 = 12800 bytes.
        // foreignStripBytes_ may grow as JPEG strips are read, and this with it.
        return directoryBytes_ + largestRead_ + foreignStripBytes_ * kForeignCopies + runs + (128 << 10);
    }

    // TIFFReadScanline() fills a row of the library's own size, so openRows() refuses the file
    // unless that equals the row size of the format.
    bool hasExpectedRows() const { return TIFFScanlineSize64(file_) == rowBytes_; }

    std::vector<cmnColor_t> palette() const {
        uint16_t* maps[3] = {};
        // The test for 16 bits also bounds the shift below: 8 bits give 256 entries, 16 give
        // 65536.
        if (format_.bitsPerChannel > 16 || !TIFFGetField(file_, TIFFTAG_COLORMAP, &maps[0], &maps[1], &maps[2])) {
            return {};
        }
        std::vector<cmnColor_t> colors(size_t(1) << format_.bitsPerChannel);
        for (size_t i = 0; i < colors.size(); ++i) {
            colors[i].count = 3;
            colors[i].flags = cmnColorFlag::U16 | cmnColorFlag::ScRgb;
            for (size_t c = 0; c < 3; ++c) {
                colors[i].u16[c] = maps[c][i];
            }
        }
        return colors;
    }

    // A compressed strip can be entered only at its start.
    int32_t entryRow(int32_t row) const override { return row - int32_t(uint32_t(row) % rowsPerStrip_); }

    bool readRows(int32_t first, int32_t count, uint8_t* rows, size_t stride) override {
        for (int32_t i = 0; i < count; ++i) {
            uint8_t* row = rows + size_t(i) * stride;
            // A new strip costs a jump and, in a foreign scheme, the decoding of all of it,
            // however few of its rows are wanted. The library's own schemes add 0 here.
            if (uint32_t(first + i) % rowsPerStrip_ == 0) {
                cmnSpend(cmnPrice::Jump);
                cmnSpend(cmnPrice::Byte, 4 * foreignStripBytes_);
            }
            if (TIFFReadScanline(file_, row, uint32_t(first + i), 0) < 0) {
                return false;
            }
            if (format_.has(XPS_IMGFMT_WHITEISZERO) && format_.bitsPerChannel > 4) {
                invertGray(row);
            }
        }
        return true;
    }

private:
    void payForJpeg(cmnByteView strip) {
        // Only the first piece of a long strip starts with the JPEG start marker. Later pieces are
        // paid for by the size found before.
        if (strip.text().starts_with("\xFF\xD8")) {
            const uint64_t samples = jpegSamples(strip);
            if (samples == 0) {
                xpsImageThrow(cmnErrorCode::Invalid, kCodec.decode, "%ls: JPEG strip without a frame header.",
                              stream().part().name());
            }
            // For a strip of 8 rows of 2400 bytes, 19200 in all, a frame of 153600 samples counts
            // instead. The value only grows, so memory() keeps the largest.
            foreignStripBytes_ = std::max(foreignStripBytes_, samples);
        }
        cmnSpend(cmnPrice::Byte, foreignStripBytes_ * jpegBytesPerSample(strip));
    }

    void invertGray(uint8_t* row) const {
        // Without alpha the whole row is one run. With 8-bit alpha, bytes 0, 2 and 4 are inverted
        // and the alpha between them is left; with 16 bits it is bytes 0 and 1, then 4 and 5.
        const size_t sampleBytes = format_.hasAlphaChannel() ? (format_.bitsPerChannel + 7) / 8 : rowBytes_;
        for (size_t start = 0; start < rowBytes_; start += 2 * sampleBytes) {
            for (size_t i = start, end = std::min(start + sampleBytes, rowBytes_); i < end; ++i) {
                row[i] ^= 0xFF;
            }
        }
    }

    TiffFile file_;
    xpsImageFormat_t format_;
    size_t rowBytes_;
    uint32_t rowsPerStrip_;
    std::optional<cmnPrice> filePrice_;
    uint64_t foreignStripBytes_, directoryBytes_, largestRead_ = 0;
};

uint16_t photometricOf(const TiffFile& file, uint16_t samples, uint16_t compression) {
    const bool fax = compression == COMPRESSION_CCITTRLE || compression == COMPRESSION_CCITTFAX3 ||
                     compression == COMPRESSION_CCITTFAX4;
    // Used only when the file has no PhotometricInterpretation.
    const uint16_t derived = samples == 3   ? PHOTOMETRIC_RGB
                             : samples == 4 ? PHOTOMETRIC_SEPARATED
                             : fax          ? PHOTOMETRIC_MINISWHITE
                                            : PHOTOMETRIC_MINISBLACK;
    const uint16_t photometric = file.field<uint16_t>(TIFFTAG_PHOTOMETRIC).value_or(derived);
    // Black-is-zero is overruled for CCITTRLE alone; the other fax schemes keep what the file
    // says.
    return photometric == PHOTOMETRIC_MINISBLACK && compression == COMPRESSION_CCITTRLE ? PHOTOMETRIC_MINISWHITE
                                                                                        : photometric;
}

// Without alpha; no channels for an interpretation that is not supported.
xpsImageFormat_t colorFormatOf(uint16_t photometric, uint32_t depth) {
    const xpsImageFormatFlag gray = depth == 1 ? XPS_IMGFMT_BILEVEL : XPS_IMGFMT_GRAY;
    switch (photometric) {
        case PHOTOMETRIC_MINISWHITE: return {gray | XPS_IMGFMT_WHITEISZERO, 1};
        case PHOTOMETRIC_MINISBLACK: return {gray, 1};
        case PHOTOMETRIC_RGB: return {XPS_IMGFMT_RGB, 3};
        case PHOTOMETRIC_PALETTE: return {XPS_IMGFMT_RGB | XPS_IMGFMT_INDEXED, 1};
        case PHOTOMETRIC_SEPARATED: return {XPS_IMGFMT_CMYK, 4};
        // formatOf() takes zero channels as a refusal. For the others it fills in the bits.
        default: return {};
    }
}

xpsImageFormatFlags alphaFlagsOf(const TiffFile& file, uint32_t extra, const xpsImage& part) {
    if (extra == 0) {
        return {};
    }
    uint16_t count = 0;
    uint16_t* kinds = nullptr;
    TIFFGetField(file, TIFFTAG_EXTRASAMPLES, &count, &kinds);
    if (extra > 1 || count > 1) {
        xpsImageThrow(cmnErrorCode::Unsupported, kCodec.queryInfo, "%ls: TIFF has more than 1 extra sample: %i.",
                      part.name(), extra > 1 ? extra : count);
    }
    if (count == 0) {
        xpsImageThrow(cmnErrorCode::Invalid, kCodec.queryInfo,
                      "%ls: Extra sample needed, but no ExtraSamples field in the TIFF.", part.name());
    }
    // A kind other than associated, also unspecified, is taken as alpha that is not premultiplied.
    return kinds[0] == EXTRASAMPLE_ASSOCALPHA ? XPS_IMGFMT_ALPHA | XPS_IMGFMT_PREMULTIPLIED : XPS_IMGFMT_ALPHA;
}

xpsImageFormat_t formatOf(const TiffFile& file, const xpsImage& part) {
    const uint16_t samples = file.field<uint16_t>(TIFFTAG_SAMPLESPERPIXEL).value_or(1);
    const uint16_t depth = file.field<uint16_t>(TIFFTAG_BITSPERSAMPLE).value_or(1);
    const uint16_t compression = file.field<uint16_t>(TIFFTAG_COMPRESSION).value_or(COMPRESSION_NONE);
    const uint16_t photometric = photometricOf(file, samples, compression);
    xpsImageFormat_t format = colorFormatOf(photometric, depth);
    // Must come before the subtraction below, which would wrap if there were fewer samples than
    // channels.
    if (format.channels == 0 || samples < format.channels) {
        xpsImageThrow(cmnErrorCode::Invalid, kCodec.queryInfo,
                      "%ls: TIFF has invalid PhotometricInterpretation field (%i) with %i components.", part.name(),
                      photometric, samples);
    }
    format.flags |= alphaFlagsOf(file, samples - format.channels, part);
    // With one sample both layouts are the same, so the tag does not matter.
    if (samples > 1 && file.field<uint16_t>(TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE) {
        xpsImageThrow(cmnErrorCode::Unsupported, kCodec.queryInfo,
                      "%ls: TIFF has its %i components in separate planes.", part.name(), samples);
    }
    format.flags.set(XPS_IMGFMT_COMPRESSED, compression != COMPRESSION_NONE);
    return {format.flags, samples, uint32_t(samples) * depth, depth};
}

void readResolution(const TiffFile& file, xpsImageInfo_t& info) {
    // 118.11 pixels per centimetre are 118.11 * 2.54 = 300 dpi. A missing unit counts as inches, a
    // missing resolution as 0.
    const double scale = file.field<uint16_t>(TIFFTAG_RESOLUTIONUNIT) == RESUNIT_CENTIMETER ? 2.54 : 1;
    const auto dpi = [&](uint32_t tag) { return float(file.field<float>(tag).value_or(0) * scale); };
    info.setResolution(dpi(TIFFTAG_XRESOLUTION), dpi(TIFFTAG_YRESOLUTION));
}

// Stops at the first tag that fails. One row per strip is what lets writeImage() use the row
// number as the strip number. The tags must be set before the first strip is written.
bool writeFields(TIFF* file, const xpsImageInfo_t& image, const xpsImageRowsToWrite& rows) {
    const uint16_t alphaKind =
        image.format.has(XPS_IMGFMT_PREMULTIPLIED) ? EXTRASAMPLE_ASSOCALPHA : EXTRASAMPLE_UNASSALPHA;
    const int photometric = image.format.has(XPS_IMGFMT_RGB) ? PHOTOMETRIC_RGB : PHOTOMETRIC_MINISBLACK;
    return TIFFSetField(file, TIFFTAG_IMAGEWIDTH, image.size.width) &&
           TIFFSetField(file, TIFFTAG_IMAGELENGTH, image.size.height) &&
           TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, image.format.bitsPerChannel) &&
           TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, rows.samplesPerPixel()) &&
           (!rows.hasAlpha() || TIFFSetField(file, TIFFTAG_EXTRASAMPLES, 1, &alphaKind)) &&
           TIFFSetField(file, TIFFTAG_ROWSPERSTRIP, 1) &&
           TIFFSetField(file, TIFFTAG_COMPRESSION, COMPRESSION_PACKBITS) &&
           TIFFSetField(file, TIFFTAG_PHOTOMETRIC, photometric) &&
           TIFFSetField(file, TIFFTAG_FILLORDER, FILLORDER_MSB2LSB) &&
           TIFFSetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG) &&
           TIFFSetField(file, TIFFTAG_XRESOLUTION, double(image.resolution.x)) &&
           TIFFSetField(file, TIFFTAG_YRESOLUTION, double(image.resolution.y)) &&
           TIFFSetField(file, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
}

}  // namespace

xpsImageTiff::xpsImageTiff() : xpsImageRowCore(kCodec) {}

xpsImageInfo_t xpsImageTiff::queryInfo(xpsImage& part) {
    const cmnStreamRef stream = openStream(part, kCodec.queryInfo);
    const TiffFile file(*stream, "rm", part, kCodec.queryInfo);
    const auto dimension = [&](uint32_t tag, const char* name) {
        const std::optional<uint32_t> value = file.field<uint32_t>(tag);
        if (!value) {
            xpsImageThrow(cmnErrorCode::Failure, kCodec.queryInfo, "%ls: TIFF missing %s field.", part.name(), name);
        }
        return int32_t(*value);
    };
    xpsImageInfo_t info;
    info.size = {dimension(TIFFTAG_IMAGEWIDTH, "ImageWidth"), dimension(TIFFTAG_IMAGELENGTH, "ImageLength")};
    info.format = formatOf(file, part);
    readResolution(file, info);
    uint32_t profileBytes = 0;
    uint8_t* profile = nullptr;
    // The profile's memory is the library's and goes when `file` is closed on return, so it is
    // copied out.
    if (TIFFGetField(file, TIFFTAG_ICCPROFILE, &profileBytes, &profile) && profile) {
        info.profile.assign(profile, profile + profileBytes);
    }
    return info;
}

bool xpsImageTiff::isIndexed(xpsImage& part) {
    return ensureInfo(part) &&
           (info().format.has(XPS_IMGFMT_INDEXED) ||
            (info().format.has(XPS_IMGFMT_GRAY | XPS_IMGFMT_BILEVEL) && info().format.bitsPerChannel < 8));
}

std::unique_ptr<xpsImageRowReader> xpsImageTiff::openRows(xpsImage& part, bool forAlphaCheck) {
    const char* function = forAlphaCheck ? kCodec.decodeForAlphaCheck : kCodec.decode;
    auto reader = std::make_unique<Reader>(openStream(part, function), part, function, info());
    if (!reader->hasExpectedRows()) {
        return nullptr;
    }
    // Read once and kept for later readers. A check of alpha goes without it.
    if (info().format.has(XPS_IMGFMT_INDEXED) && palette_.empty() && !forAlphaCheck) {
        palette_ = reader->palette();
        if (palette_.empty()) {
            return nullptr;
        }
    }
    return reader;
}

bool xpsImageTiff::writeImage(xpsImage& part, const xpsImageInfo_t& description, pixConstRows_t pixels,
                              pixConstRows_t alpha) {
    const cmnStreamRef stream = part.getStream(kOpcReadRandom);
    if (!stream) {
        xpsImageThrow(cmnErrorCode::Io, kCodec.encode, kCodec.noStream, part.name());
    }
    // Checked before the file is opened for writing. writeFields() has no tag value for BGR order.
    if (description.format.has(XPS_IMGFMT_BGR) || !xpsImageRowsToWrite::supports(description.format, alpha)) {
        xpsImageRowsToWrite::refuse(description.format, kCodec.encode);
    }
    const TiffFile file(*stream, "wm", part, kCodec.encode);
    xpsImageRowsToWrite rows(description, pixels, alpha);
    if (!writeFields(file, description, rows)) {
        return false;
    }
    for (int32_t y = 0; y < description.size.height; ++y) {
        std::vector<uint8_t>& row = rows.row(y);
        if (TIFFWriteEncodedStrip(file, uint32_t(y), row.data(), tmsize_t(row.size())) < 0) {
            return false;
        }
    }
    // The library's flush goes first, as it writes the directory and pending data to the stream.
    // `file` is destroyed before `stream`, which it still uses to close.
    return TIFFFlush(file) && stream->flush();
}
