// A module for devices of many formats, whose sides can be turned back into pictures and compared with pnmout's.
#pragma once

#include "support/print/testPrinter.h"
#include "support/recorder/testRecorder.h"

struct testDeviceOptions {
    enum class Pixel { Bgr, Rgb16, Gray, Cmy };  // the last is a colour space of the device's own
    enum class Resampler { None, Declines, Nearest };

    Pixel pixel = Pixel::Bgr;
    // When not empty, a plane for each channel, at this multiple of the media's resolution.
    std::vector<float> planeScales;
    uint32_t tagOption = 0;  // VNO_OPTION_TAG; the tags then get a last plane of 8 bits
    bool managesColor = false;
    Resampler resampler = Resampler::None;
    uint32_t caps = 0;
};

class testDevice : public testRecorder {
public:
    enum Tag : uint8_t { kUntouched, kText, kGraphics, kImage };

    explicit testDevice(testDeviceOptions choice, uint32_t dpi = 96);
    ~testDevice();

    void attachTo(testPrinter& printer) const;
    testPicture picture(size_t side, int width, int height) const;
    Tag tag(size_t side, int x, int y) const;

    const testDeviceOptions choice;
    int planesResampled = 0;

private:
    friend struct testDeviceEntries;

    uint32_t channels() const { return choice.pixel == testDeviceOptions::Pixel::Gray ? 1 : 3; }
    uint32_t sampleBytes() const { return choice.pixel == testDeviceOptions::Pixel::Rgb16 ? 2 : 1; }
    uint32_t colorPlanes() const { return choice.planeScales.empty() ? 1 : channels(); }
    // Of one plane's share of a pixel.
    uint32_t planeBytes() const { return channels() * sampleBytes() / colorPlanes(); }
    float scale(uint32_t plane) const { return plane < choice.planeScales.size() ? choice.planeScales[plane] : 1; }
    VnoRasterFormat_t format(uint32_t dpi) const;
    VnxCmmWorld_t* world(uint32_t source, uint32_t destination);

    VnxCmmContext_t* cmm_ = VnxCmmInit();
    std::map<uint32_t, std::string> profiles_;
    std::map<std::pair<uint32_t, uint32_t>, VnxCmmWorld_t*> worlds_;
};
