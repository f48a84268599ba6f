/*
 * Encodes a raster as an HD Photo file in memory with jxrlib, with alpha and a colour profile if
 * wanted. The codec writes through a stream over a fixed buffer, which is cut to the real length
 * at the end. The encoder has to be initialised and told its format, size and profile before it
 * gets the pixels.
 */
#include <algorithm>
#include <memory>
#include <stdexcept>

#include "support/image/testImageFiles.h"

// Last of all, because of its macros.
#include <JXRGlue.h>
#undef min
#undef max

// jxrlib never frees the second codec that it makes for interleaved alpha, and gives no way to reach it.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
    return "leak:ImageStrEncInit\nleak:initLookupTables\n";
}

testOctets testWmp::bytes() const {
    testOctets rows = raster.bytes();
    // The stream cannot enlarge this buffer, so the room is estimated: 300 bytes of rows and no
    // profile give 1200 + 65536 = 66736 bytes.
    testOctets file(rows.size() * 4 + profile.size() + 65536);
    WMPStream* stream = nullptr;
    CreateWS_Memory(&stream, file.data(), file.size());

    PKPixelFormatGUID guid = GUID_PKPixelFormat24bppRGB;
    guid.Data4[7] = pixelFormat;
    PKPixelInfo format{};
    format.pGUIDPixFmt = &guid;
    PixelFormatLookup(&format, LOOKUP_FORWARD);

    const auto parameters = std::make_unique<CWMIStrCodecParam>();
    parameters->cfColorFormat =
        format.cfColorFormat == CF_RGB || format.cfColorFormat == CF_RGBE ? YUV_444 : format.cfColorFormat;
    parameters->bdBitDepth = BD_LONG;
    parameters->olOverlap = OL_ONE;
    parameters->uiDefaultQPIndex = parameters->uiDefaultQPIndexAlpha = 1;
    parameters->uAlphaMode = U8(alpha);

    PKImageEncode* encoder = nullptr;
    PKImageEncode_Create_WMP(&encoder);
    encoder->Initialize(encoder, stream, parameters.get(), sizeof *parameters);
    encoder->WMP.wmiSCP_Alpha.uiDefaultQPIndex = 1;
    encoder->SetPixelFormat(encoder, guid);
    encoder->SetSize(encoder, raster.width, raster.height);
    encoder->SetResolution(encoder, 96, 96);
    if (!profile.empty()) {
        encoder->SetColorContext(encoder, profile.data(), U32(profile.size()));
    }
    const ERR status = encoder->WritePixels(encoder, U32(raster.height), rows.data(), U32(raster.rowBytes()));
    // Read before Release, which destroys the encoder. A planar alpha image lies behind the main
    // one, so its end is the end of the file.
    const auto end = size_t(alpha == Alpha::Planar ? encoder->WMP.nOffAlpha + encoder->WMP.nCbAlpha
                                                   : encoder->WMP.nOffImage + encoder->WMP.nCbImage);
    encoder->Release(&encoder);
    // Checked only after Release, so that a failed encode gives up the encoder too.
    if (Failed(status)) {
        throw std::runtime_error("The HD Photo encoder failed");
    }
    file.resize(end);
    return file;
}
