/*
 * Decodes an HD Photo file held in memory with jxrlib, inside the child process, and sends the
 * result to the parent. An xpsWmpStart_t goes first, then the rows from top to bottom in bands,
 * without padding. On a failure xpsWmpSend simply returns, and the parent notices because its next
 * read comes up short.
 */
#include "image/codec/xpsWmpDecoder.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "platform/palChild.h"

// Last of all, because of its macros.
#include <JXRGlue.h>
#undef min
#undef max

namespace {

// Ends with the process, so nothing is freed.
struct Decoder {
    explicit Decoder(std::span<const uint8_t> bytes) : file(bytes) {
        // The callbacks find their way back through this pointer, so a Decoder must stay at the
        // address where it was built.
        stream.state.pvObj = this;
        stream.Read = [](WMPStream* stream, void* buffer, size_t count) { return of(stream).read(buffer, count); };
        stream.SetPos = [](WMPStream* stream, size_t position) -> ERR {
            of(stream).position = position;
            return WMP_errSuccess;
        };
        stream.GetPos = [](WMPStream* stream, size_t* position) -> ERR {
            *position = of(stream).position;
            return WMP_errSuccess;
        };
    }

    static Decoder& of(WMPStream* stream) { return *static_cast<Decoder*>(stream->state.pvObj); }

    // The library reads ahead past the end of valid files too, and wants the bytes that there are.
    ERR read(void* buffer, size_t count) {
        // At position 90 of a 100-byte file, a read of 20 copies 10 bytes, leaves 10 zeros, moves
        // to 110 and returns WMP_errFileIO. A position past the end gives zeros alone.
        const size_t at = std::min(position, file.size()), got = std::min(count, file.size() - at);
        std::memset(buffer, 0, count);
        std::copy_n(file.data() + at, got, static_cast<uint8_t*>(buffer));
        position += count;
        return got == count ? WMP_errSuccess : WMP_errFileIO;
    }

    bool open() {
        return !Failed(PKImageDecode_Create_WMP(&library)) && !Failed(library->Initialize(library, &stream));
    }

    // The band buffer is sized from the pixel format while the library decodes what the bitstream
    // describes, so both must agree on size, colour format and depth. For NCOMPONENT the channels
    // are compared without alpha: a format of 5 with alpha needs 4 in the bitstream.
    bool matchesBitstream(const PKPixelInfo& format) const {
        const CWMImageInfo& image = library->WMP.wmiI;
        const size_t colors = format.cChannel - (format.grBit & PK_pixfmtHasAlpha ? 1 : 0);
        return image.cWidth == library->uWidth && image.cHeight == library->uHeight &&
               image.cfColorFormat == format.cfColorFormat && image.bdBitDepth == format.bdBitDepth &&
               (format.cfColorFormat != NCOMPONENT || library->WMP.wmiSCP.cChannel == colors);
    }

    // The library does not tell.
    bool hasInterleavedAlpha() const {
        constexpr uint64_t kFlagsAt = 10;
        constexpr uint8_t kAlphaFlag = 0x01;
        const uint64_t at = library->WMP.wmiDEMisc.uImageOffset + kFlagsAt;
        return at < file.size() && file[at] & kAlphaFlag;
    }

    // Two rows of macroblocks for each channel; for each column of tiles its coding state and input buffers; the index.
    uint64_t memory(bool alpha) const {
        constexpr uint64_t kPerColumn = 2 * kWmpBandRows * sizeof(int32_t) + 16, kPerTileColumn = 48 << 10,
                           kPerTile = 32;
        const CWMIStrCodecParam& coding = library->WMP.wmiSCP;
        const uint64_t tileColumns = coding.cNumOfSliceMinus1V + 1, tileRows = coding.cNumOfSliceMinus1H + 1;
        // A single tile adds 49152 + 32 = 49184 bytes, and twice that with alpha, which is counted
        // as a second image.
        return library->uWidth * kPerColumn * (coding.cChannel + alpha) +
               tileColumns * (kPerTileColumn + tileRows * kPerTile) * (1 + alpha);
    }

    std::span<const uint8_t> file;
    size_t position = 0;
    WMPStream stream{};
    PKImageDecode* library = nullptr;
};

}  // namespace

void xpsWmpSend(std::span<const uint8_t> file, uint32_t bitsPerPixel) {
    constexpr U8 kWithoutAlpha = 0, kWithAlpha = 2;
    Decoder decoder(file);
    if (!decoder.open()) {
        return;
    }
    PKImageDecode& library = *decoder.library;
    PKPixelInfo format{};
    format.pGUIDPixFmt = &library.guidPixFormat;
    if (Failed(PixelFormatLookup(&format, LOOKUP_FORWARD)) || format.cbitUnit != bitsPerPixel ||
        !decoder.matchesBitstream(format)) {
        return;
    }
    // The pixel format may promise alpha that the file lacks, so either a separate plane or the
    // interleaved flag has to confirm it. The parent fills in opaque alpha when neither does.
    const bool alpha = (format.grBit & PK_pixfmtHasAlpha) && (library.WMP.bHasAlpha || decoder.hasInterleavedAlpha());
    library.WMP.wmiSCP.uAlphaMode = alpha ? kWithAlpha : kWithoutAlpha;
    CWMImageInfo& image = library.WMP.wmiI;
    // Rows must come in stored order and cover the whole image, as the parent counts on exactly
    // height rows of full width.
    image.oOrientation = O_NONE;
    image.cROILeftX = image.cROITopY = 0;
    image.cROIWidth = image.cWidth;
    image.cROIHeight = image.cHeight;

    const xpsWmpStart_t start{decoder.memory(alpha), alpha};
    palChild::Send(&start, sizeof start);
    // Rounded up to whole bytes: 10 pixels of 1 bit take (10 + 7) / 8 = 2.
    const size_t rowBytes = (image.cWidth * bitsPerPixel + 7) / 8;
    std::vector<uint8_t> band(kWmpBandRows * rowBytes);
    for (size_t top = 0; top < image.cHeight; top += kWmpBandRows) {
        const size_t rows = std::min<size_t>(kWmpBandRows, image.cHeight - top);
        const PKRect area{0, I32(top), I32(image.cWidth), I32(rows)};
        // Clears what the previous band left, in case the library does not write every byte.
        std::ranges::fill(band, uint8_t(0));
        if (Failed(library.Copy(&library, &area, band.data(), U32(rowBytes)))) {
            return;
        }
        palChild::Send(band.data(), rows * rowBytes);
    }
}
