#include "image/codec/xpsWmpDecoder.h"

#include <algorithm>
#include <cstring>

// Last of all, because of its macros.
#include <JXRGlue.h>
#undef min
#undef max

struct xpsWmpDecoder::State {
    ~State() {
        if (!decoder) {
            return;
        }
        // The library frees its working memory only with the last row.
        for (CTXSTRCODEC context : {decoder->WMP.ctxSC, decoder->WMP.ctxSC_Alpha}) {
            if (context && unfinished) {
                ImageStrDecTerm(context);
            }
        }
        decoder->Release(&decoder);
    }

    static State& of(WMPStream* stream) { return *static_cast<State*>(stream->state.pvObj); }

    bool holds(uint64_t offset, uint64_t count) const { return offset <= size && count <= size - offset; }

    // The library reads ahead past the end of valid files too, and wants the bytes that there are.
    ERR read(void* buffer, size_t count) noexcept {
        const size_t available = position < size ? size_t(std::min<uint64_t>(count, size - position)) : 0;
        const bool delivered = available == 0 || readAt(position, buffer, available);
        readFailed |= !delivered;
        const size_t got = delivered ? available : 0;
        std::memset(static_cast<uint8_t*>(buffer) + got, 0, count - got);
        position += count;
        return got == count ? WMP_errSuccess : WMP_errFileIO;
    }

    bool isComplete() const {
        const WmpDEMisc& layout = decoder->WMP.wmiDEMisc;
        // The library's own encoder writes where the alpha plane ends in place of its length.
        const bool alphaFits = layout.uAlphaOffset < size &&
                               (layout.uAlphaByteCount == size || holds(layout.uAlphaOffset, layout.uAlphaByteCount));
        return holds(layout.uImageOffset, layout.uImageByteCount) && (!decoder->WMP.bHasAlpha || alphaFits);
    }

    bool matchesBitstream(const PKPixelInfo& format) const {
        const CWMImageInfo& image = decoder->WMP.wmiI;
        const size_t colors = format.cChannel - (format.grBit & PK_pixfmtHasAlpha ? 1 : 0);
        return image.cWidth == decoder->uWidth && image.cHeight == decoder->uHeight &&
               image.cfColorFormat == format.cfColorFormat && image.bdBitDepth == format.bdBitDepth &&
               (format.cfColorFormat != NCOMPONENT || decoder->WMP.wmiSCP.cChannel == colors);
    }

    // The library does not tell.
    bool hasInterleavedAlpha() {
        constexpr uint64_t kFlagsAt = 10;
        constexpr uint8_t kAlphaFlag = 0x01;
        const uint64_t resume = position;
        uint8_t flags = 0;
        position = decoder->WMP.wmiDEMisc.uImageOffset + kFlagsAt;
        read(&flags, 1);
        position = resume;
        return flags & kAlphaFlag;
    }

    ReadAt readAt;
    uint64_t size = 0;
    uint64_t position = 0;
    bool readFailed = false;
    bool storesAlpha = false;
    bool unfinished = false;
    WMPStream stream{};
    PKImageDecode* decoder = nullptr;
};

xpsWmpDecoder::xpsWmpDecoder() : state_(std::make_unique<State>()) {}

xpsWmpDecoder::~xpsWmpDecoder() = default;

std::unique_ptr<xpsWmpDecoder> xpsWmpDecoder::open(uint64_t fileSize, ReadAt readAt) {
    std::unique_ptr<xpsWmpDecoder> self(new xpsWmpDecoder);
    State& state = *self->state_;
    state.readAt = std::move(readAt);
    state.size = fileSize;
    state.stream.state.pvObj = &state;
    state.stream.Read = [](WMPStream* stream, void* buffer, size_t count) {
        return State::of(stream).read(buffer, count);
    };
    state.stream.SetPos = [](WMPStream* stream, size_t position) -> ERR {
        State::of(stream).position = position;
        return WMP_errSuccess;
    };
    state.stream.GetPos = [](WMPStream* stream, size_t* position) -> ERR {
        *position = State::of(stream).position;
        return WMP_errSuccess;
    };
    if (Failed(PKImageDecode_Create_WMP(&state.decoder)) ||
        Failed(state.decoder->Initialize(state.decoder, &state.stream)) || state.readFailed) {
        return nullptr;
    }
    state.decoder->WMP.wmiI.oOrientation = O_NONE;
    return self;
}

xpsWmpDecoder::Header_t xpsWmpDecoder::header() const {
    const PKImageDecode& decoder = *state_->decoder;
    Header_t header{int32_t(decoder.uWidth), int32_t(decoder.uHeight), decoder.fResX, decoder.fResY, {}};
    static_assert(sizeof decoder.guidPixFormat == sizeof header.pixelFormat);
    std::memcpy(header.pixelFormat.data(), &decoder.guidPixFormat, sizeof header.pixelFormat);
    return header;
}

std::vector<uint8_t> xpsWmpDecoder::profile() {
    PKImageDecode* decoder = state_->decoder;
    U32 count = 0;
    if (Failed(decoder->GetColorContext(decoder, nullptr, &count)) || count == 0 ||
        !state_->holds(decoder->WMP.wmiDEMisc.uColorProfileOffset, count)) {
        return {};
    }
    std::vector<uint8_t> bytes(count);
    if (Failed(decoder->GetColorContext(decoder, bytes.data(), &count))) {
        bytes.clear();
    }
    return bytes;
}

bool xpsWmpDecoder::select(uint32_t bitsPerPixel) {
    constexpr U8 kWithoutAlpha = 0, kWithAlpha = 2;
    State& state = *state_;
    PKImageDecode& decoder = *state.decoder;
    PKPixelInfo format{};
    format.pGUIDPixFmt = &decoder.guidPixFormat;
    if (Failed(PixelFormatLookup(&format, LOOKUP_FORWARD)) || format.cbitUnit != bitsPerPixel || !state.isComplete() ||
        !state.matchesBitstream(format)) {
        return false;
    }
    state.storesAlpha = (format.grBit & PK_pixfmtHasAlpha) && (decoder.WMP.bHasAlpha || state.hasInterleavedAlpha());
    decoder.WMP.wmiSCP.uAlphaMode = state.storesAlpha ? kWithAlpha : kWithoutAlpha;
    CWMImageInfo& image = decoder.WMP.wmiI;
    image.cROILeftX = image.cROITopY = 0;
    image.cROIWidth = image.cWidth;
    image.cROIHeight = image.cHeight;
    return true;
}

bool xpsWmpDecoder::storesAlpha() const { return state_->storesAlpha; }

// Two rows of macroblocks for each channel; for each column of tiles its coding state and input buffers; the index.
uint64_t xpsWmpDecoder::memory() const {
    constexpr uint64_t kPerColumn = 2 * kBandRows * sizeof(int32_t) + 16, kPerTileColumn = 48 << 10, kPerTile = 32;
    const CWMIStrCodecParam& coding = state_->decoder->WMP.wmiSCP;
    const uint64_t tileColumns = coding.cNumOfSliceMinus1V + 1, tileRows = coding.cNumOfSliceMinus1H + 1;
    return state_->decoder->uWidth * kPerColumn * (coding.cChannel + storesAlpha()) +
           tileColumns * (kPerTileColumn + tileRows * kPerTile) * (1 + storesAlpha());
}

bool xpsWmpDecoder::copyRows(int32_t top, int32_t count, uint8_t* pixels, uint32_t stride) {
    PKImageDecode* decoder = state_->decoder;
    const PKRect rows{0, top, I32(decoder->WMP.wmiI.cROIWidth), count};
    const bool last = size_t(top + count) == decoder->WMP.wmiI.cROIHeight;
    const bool copied = !Failed(decoder->Copy(decoder, &rows, pixels, stride));
    state_->unfinished = copied && !last;
    return copied && !state_->readFailed;
}
