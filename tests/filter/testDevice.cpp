/*
 * Acts as a printer module's device whose pixel layout, plane scales, tags and colour management
 * are chosen by the test. The constructor sets up the answers about the format and the table of
 * entries; while a page prints, those entries turn colours and images into texture planes in that
 * same layout. Afterwards picture() and tag() read the recorded bands back into plain RGB and tag
 * values, whatever the layout was. The order of planes, colours first and the tag last, is shared
 * by the format, the textures and the reading back, so these must change together.
 */
#include "testDevice.h"

#include "support/basic/testLoad.h"

using Pixel = testDeviceOptions::Pixel;
using Resampler = testDeviceOptions::Resampler;

namespace {

int32_t scaled(int64_t position, float scale) { return cmnRound(float(position) * scale); }

// Image takes precedence when both the image and the text bit are set.
testDevice::Tag tagOf(uint32_t hints) {
    return hints & VNO_HINT_TYPE_IMAGE  ? testDevice::kImage
           : hints & VNO_HINT_TYPE_TEXT ? testDevice::kText
                                        : testDevice::kGraphics;
}

// Of a 24-bit tag, the kind that has the largest share.
uint8_t tagAt(const VnoPlane_t& tags, uint32_t x, uint32_t y) {
    const uint8_t* row = tags.data + size_t(y) * tags.stride;
    if (tags.bitsPerSample < 8) {
        return uint8_t(testLoad(row, tags.bitsPerSample, x));
    }
    // Three bytes per pixel, one share for each kind, counted from kText. Shares of 10, 200 and 0
    // give kText + 1, a tie goes to the earlier kind, and three zeros mean that nothing was
    // painted.
    const uint8_t* shares = row + 3 * x;
    const uint8_t* largest = std::max_element(shares, shares + 3);
    return *largest ? uint8_t(testDevice::kText + (largest - shares)) : uint8_t(testDevice::kUntouched);
}

// A plane of texture memory, each of whose pixels `write(x, y, pixel)` fills.
template <class Write>
VnoPlane_t makePlane(uint32_t width, uint32_t height, uint32_t pixelBytes, Write write) {
    VnoPlane_t plane{.drawn = 1, .width = width, .height = height, .stride = width * pixelBytes};
    // The extra byte keeps the request above zero when scaling leaves a plane without width or
    // height. The memory leaves with the plane; nothing here frees it.
    plane.data = static_cast<uint8_t*>(VnxTextureAlloc(nullptr, plane.stride * height + 1));
    for (uint32_t y = 0; y < height; ++y) {
        for (uint32_t x = 0; x < width; ++x) {
            write(x, y, plane.data + size_t(y) * plane.stride + x * pixelBytes);
        }
    }
    return plane;
}

}  // namespace

struct testDeviceEntries {
    // The cast is unchecked, so these entries may only be installed for a recorder that is a
    // testDevice.
    static testDevice& Of(void* context) { return static_cast<testDevice&>(testRecorder::Of(context)); }

    static int32_t textureColor(void* context, uint32_t, const VnoColor_t* color, VnoTexture_t* texture,
                                VnoHints_t* hints) {
        const testDevice& self = Of(context);
        const auto add = [&](const uint8_t* value, size_t size) {
            // The value is stored within the plane record itself, so a plain colour needs no
            // texture memory.
            VnoPlane_t& plane = texture->planes[texture->planeCount++] = {.flags = VNO_PLANE_IMMEDIATE, .drawn = 1};
            std::memcpy(VnoPlaneImmediate(&plane), value, size);
        };
        // The samples lie packed one after another. With a single colour plane the loop runs once
        // and copies the whole pixel.
        for (uint32_t i = 0; i < self.colorPlanes(); ++i) {
            add(color->samples + i * self.planeBytes(), self.planeBytes());
        }
        if (const uint8_t tag = tagOf(hints->bits); self.choice.tagOption) {
            add(&tag, 1);
        }
        return VNO_ERR_SUCCESS;
    }

    static int32_t textureImage(void* context, const VnoBand_t* image, VnoTexture_t* texture, VnoHints_t* hints) {
        const testDevice& self = Of(context);
        const VnoPlane_t& source = image->planes[0];
        const uint32_t bytes = self.planeBytes(), pixelBytes = bytes * self.colorPlanes();
        // The loop below picks channels out of one interleaved plane, so a source pixel must be
        // exactly as wide as all colour planes together.
        if (source.bitsPerSample != 8 * pixelBytes) {
            return VNO_ERR_INVALIDPARAM;
        }
        for (uint32_t i = 0; i < self.colorPlanes(); ++i) {
            const float scale = self.scale(i);
            // Rounds both edges from their place on the page instead of rounding the size, so
            // images that touch still share an edge on a coarse plane. At scale 0.25, one from 3
            // to 5 runs from 1 to 1 and is empty, and its neighbour from 5 to 7 runs from 1 to 2.
            const auto extent = [&](int32_t at, uint32_t size) {
                return uint32_t(scaled(at + int64_t(size), scale) - scaled(at, scale));
            };
            // Leads from a plane's pixel back to the source: at scale 0.5, column 3 reads source
            // column 6. The cap keeps rounding from reaching past the last one.
            const auto back = [&](uint32_t at, uint32_t size) {
                return std::min(uint32_t(float(at) / scale), size - 1);
            };
            texture->planes[texture->planeCount++] =
                makePlane(extent(image->x, image->width), extent(image->y, image->height), bytes,
                          [&](uint32_t x, uint32_t y, uint8_t* pixel) {
                              const uint8_t* row = source.data + size_t(back(y, source.height)) * source.stride;
                              std::memcpy(pixel, row + back(x, source.width) * pixelBytes + i * bytes, bytes);
                          });
        }
        // The tag plane keeps the image's own size whatever the colour planes' scales. Tags that
        // come with the image, in its second plane, take precedence over the single kind given by
        // the hints.
        if (self.choice.tagOption) {
            texture->planes[texture->planeCount++] =
                makePlane(image->width, image->height, 1, [&](uint32_t x, uint32_t y, uint8_t* tag) {
                    *tag =
                        hints->bits & VNO_HINT_INFO_TAGS ? tagAt(image->planes[1], x, y) : uint8_t(tagOf(hints->bits));
                });
        }
        return VNO_ERR_SUCCESS;
    }

    // Nearest neighbour, from nothing but the five records.
    static int32_t resample(void* context, const VnoTransformMatrix_t* m, const VnoTransformFormat_t* format,
                            const VnoTransformImage_t* source, const VnoTransformImage_t* target,
                            const VnoTransformCoverage_t* coverage) {
        if (Of(context).choice.resampler == Resampler::Declines || format->bitsPerPixel % 8 != 0) {
            return VNO_ERR_UNSUPPORTED;
        }
        const ptrdiff_t bytes = format->bitsPerPixel / 8;
        // The translation is left out because positions are measured from the centres of the
        // target box and of the source, so only the linear part has to be undone.
        const cmnMatrix_t inverse = cmnMatrix_t(m->m11, m->m12, m->m21, m->m22, 0, 0).invert();
        for (int32_t y = 0; y < target->height; ++y) {
            // A row's entries start where those of the row before end, and the first row's at
            // firstEntry. Only the first pair is read, as the first column and the one past the
            // last. A row that starts at or beyond the target's width is empty.
            const uint16_t* span = coverage->entries + (y ? coverage->rowEnds[y - 1] : coverage->firstEntry);
            for (int32_t x = span[0]; span[0] < target->width && x < span[1]; ++x) {
                // Half a pixel is included, so the centre of a pixel is mapped: in a box 32 wide,
                // column 0 lies at -15.5. Without a transform and with a source 32 wide, adding 16
                // gives 0.5, hence source column 0.
                const cmnPoint_t at =
                    inverse.transformVector({float(target->x + x) + float(1 - target->boxWidth) / 2,
                                             float(target->y + y) + float(1 - target->boxHeight) / 2});
                const ptrdiff_t u = std::clamp(int32_t(at.x + float(source->width) / 2), 0, source->width - 1);
                const ptrdiff_t v = std::clamp(int32_t(at.y + float(source->height) / 2), 0, source->height - 1);
                // The source data starts at pixel source->x, source->y of the image, while u and v
                // count from the image's corner.
                std::memcpy(target->data + ptrdiff_t(y) * target->stride + x * bytes,
                            source->data + ((v - source->y) * source->stride + (u - source->x) * bytes), size_t(bytes));
            }
        }
        ++Of(context).planesResampled;
        return VNO_ERR_SUCCESS;
    }

    static void manageColor(VnoModuleTable& table) {
        table.profileAdd = [](void* context, uint32_t id, uint32_t size, const void* data) {
            // Keeps a copy of the bytes, because world() reads them only when a conversion first
            // needs the profile.
            Of(context).profiles_[id].assign(static_cast<const char*>(data), size);
            return VNO_ERR_SUCCESS;
        };
        table.profileRemove = [](void*, uint32_t) { return VNO_ERR_SUCCESS; };
        table.colorConvertCmm = [](void* context, uint32_t from, const VnoColor_t* source, uint32_t to,
                                   VnoColor_t* result, VnoHints_t*) {
            return VnxCmmWorldApplyColorEx(Of(context).world(from, to), source, result);
        };
        table.imageConvertCmm = [](void* context, const VnoBand_t* source, VnoBand_t* result, VnoHints_t*) {
            // The formats of the two bands serve as the profile ids.
            return VnxCmmWorldApplyImageEx(Of(context).world(source->format, result->format), source, result);
        };
    }

    static void convertToCmy(VnoModuleTable& table) {
        static constexpr auto convert = [](const uint8_t* bgr, uint8_t* cmy) {
            // Complements the bytes and writes them from the back, since blue is opposite yellow,
            // the last ink. BGR 10, 20, 30 becomes CMY 225, 235, 245.
            std::transform(bgr, bgr + 3, std::reverse_iterator(cmy + 3), [](uint8_t v) { return uint8_t(~v); });
        };
        table.colorConvert = [](void*, uint32_t, uint8_t*, uint32_t, const uint8_t* bgr, uint8_t* cmy) {
            convert(bgr, cmy);
            return VNO_ERR_SUCCESS;
        };
        table.imageConvert = [](void*, uint8_t, const VnoBand_t* source, VnoBand_t* result) {
            const VnoPlane_t &in = source->planes[0], &out = result->planes[0];
            for (size_t y = 0; y < in.height; ++y) {
                for (size_t x = 0; x < in.width; ++x) {
                    convert(in.data + y * in.stride + 3 * x, out.data + y * out.stride + 3 * x);
                }
            }
            return VNO_ERR_SUCCESS;
        };
    }
};

testDevice::testDevice(testDeviceOptions chosen, uint32_t dpi) : choice(std::move(chosen)) {
    caps = choice.caps | VNO_CAPS_ORIENTED_MEDIA;
    options = choice.tagOption;
    // Both functions capture `this`, so a device must stay where it was constructed. Tests can
    // wrap either one, keeping the usual function and calling it first.
    media = [this, dpi](VnoMediaFormat_t& answer) {
        answer.feed = VNO_FEEDEGE_EITHER;
        answer.resolution = {dpi, dpi};
        answer.format1 = format(dpi);
    };
    customize = [this](VnoModuleTable& table) {
        table.textureColorEx = testDeviceEntries::textureColor;
        table.textureImageEx = testDeviceEntries::textureImage;
        table.extEntry = choice.resampler != Resampler::None ? testDeviceEntries::resample : nullptr;
        // Colour management excludes the CMY conversion: with managesColor set, the pixel choice
        // installs no converter.
        if (choice.managesColor) {
            testDeviceEntries::manageColor(table);
        } else if (choice.pixel == Pixel::Cmy) {
            testDeviceEntries::convertToCmy(table);
        }
    };
}

testDevice::~testDevice() {
    // The worlds were created from cmm_, so they go before it.
    for (const auto& [ids, world] : worlds_) {
        VnxCmmWorldDestroy(world);
    }
    VnxCmmDeinit(cmm_);
}

void testDevice::attachTo(testPrinter& printer) const {
    printer.name = printerName();
    printer.printer.data.setString(u"Ocm", Path());
}

VnoRasterFormat_t testDevice::format(uint32_t dpi) const {
    // Indexed by the value of the pixel choice, so the order must follow the enumerators.
    constexpr uint32_t kFlags[] = {VNO_FORMAT_WHITE_HI | VNO_FORMAT_SBGR,
                                   VNO_FORMAT_WHITE_HI | VNO_FORMAT_SRGB | VNO_FORMAT_16BIT,
                                   VNO_FORMAT_WHITE_HI | VNO_FORMAT_SGRAY, 0};
    VnoRasterFormat_t format = testRasterFormat(1, kFlags[int(choice.pixel)], 8 * channels() * sampleBytes(),
                                                colorPlanes(), uint8_t(8 * planeBytes()));
    for (uint32_t i = 0; i < colorPlanes(); ++i) {
        // A plane's scale becomes a resolution: 96 dpi at scale 4 gives 384. picture() undoes this
        // with the same scale.
        format.planes[i].resolutionX = format.planes[i].resolutionY = scaled(dpi, scale(i));
    }
    if (choice.tagOption) {
        // Comes after the colour planes, where tag() looks for it at index colorPlanes().
        format.planes[format.planeCount++] = {.flags = VNO_FORMAT_PLANE_BLACK_HI, .bitsPerSample = 8};
    }
    return format;
}

VnxCmmWorld_t* testDevice::world(uint32_t source, uint32_t destination) {
    const auto bytesOf = [&](uint32_t id) {
        // Throws for an id that was never added. The result refers to the stored bytes without
        // copying them.
        return VnxDataSource_t{VNX_SOURCE_MEMORY, profiles_.at(id).data(), uint32_t(profiles_.at(id).size())};
    };
    // A reference into the map, null on first use of the pair, so the creation below fills the
    // entry itself. Later conversions between the same two profiles reuse it, and the destructor
    // releases it.
    VnxCmmWorld_t*& world = worlds_[{source, destination}];
    if (!world) {
        const VnxDataSource_t from = bytesOf(source), to = bytesOf(destination);
        VnxCmmWorldCreateEx(cmm_, &from, &to, VNX_CMMINTENT_DEFAULT, 0, &world);
    }
    return world;
}

testPicture testDevice::picture(size_t side, int width, int height) const {
    testPicture picture(width, height);
    for (const Band& band : sides.at(side).bands) {
        const VnoBand_t& record = band.record;
        // The top byte of a channel's sample.
        const auto sample = [&](uint32_t x, uint32_t y, uint32_t channel) {
            // With three planes, channel 2 is the sole sample of plane 2; with one plane, it is
            // the third sample of plane 0.
            const uint32_t index = channel % colorPlanes(), within = colorPlanes() == 1 ? channel : 0;
            const VnoPlane_t& plane = record.planes[index];
            // x counts from the band's left edge, not the page's. At scale 0.5 columns 6 and 7
            // both read column 3, and the cap covers a band whose last coarse pixel was rounded
            // away.
            const size_t column = std::min(uint32_t(float(x) * scale(index)), plane.width - 1);
            const size_t row = std::min(uint32_t(float(y) * scale(index)), plane.height - 1);
            const uint8_t value =
                band.planes[index].at(row * plane.stride + column * planeBytes() + (within + 1) * sampleBytes() - 1);
            return uint32_t(choice.pixel == Pixel::Cmy ? 255 - value : value);
        };
        for (uint32_t y = 0; y < record.height; ++y) {
            for (uint32_t x = 0; x < record.width; ++x) {
                // Cleared first because the channels are combined with OR.
                uint32_t& pixel = picture.at(record.x + int(x), record.y + int(y)) = 0;
                for (uint32_t c = 0; c < 3; ++c) {
                    // A single grey channel is used for all three colours. In BGR, channel 0 is
                    // blue and stays in the low byte; otherwise it is red and moves up by 16 bits.
                    pixel |= sample(x, y, c % channels()) << 8 * (choice.pixel == Pixel::Bgr ? c : 2 - c);
                }
            }
        }
    }
    return picture;
}

testDevice::Tag testDevice::tag(size_t side, int x, int y) const {
    // A position for which the side has no value counts as untouched.
    return Tag(sides.at(side).pixel(x, y, colorPlanes()).value_or(kUntouched));
}
