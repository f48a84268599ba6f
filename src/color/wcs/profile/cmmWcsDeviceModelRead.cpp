/*
 * Reads a device model from its XML element into samples, ink settings and curves, and sets the
 * class and colour space in the header. A table maps the device element to its kind, space and
 * value element, which steer how the measurements are read. Display primaries, tone curves and
 * sample lists all end up as rows of one point map. The plug-in data comes after the device,
 * because it needs the number of channels and adjusts the ink limit set with the measurements.
 */
#include "color/core/spaces/cmmSpace.h"
#include "color/wcs/profile/cmmWcsReaders.h"

namespace {

using Kind = cmmDeviceModelKind_t;

// Takes percent to device values of 0..255: 40 percent becomes 102.
constexpr double kPercent = 2.55;
constexpr int32_t kMaxColorants = 15;
constexpr int32_t kMaxCurvePoints = 4096;

// The space does more than fill the header: anything but kCmmRgb makes the model subtractive and
// its sample values percentages. A 0 therefore counts as ink too.
struct Device {
    std::string_view element;
    cmmSignature_t profileClass;
    cmmSignature_t space;  // 0: by the number of colorants
    Kind kind;
    std::string_view valueElement;  // RGB counts 0..255; the others count ink in percent
};

constexpr Device kDevices[] = {
    {"cdm:CRTDevice", kCmmDisplayClass, kCmmRgb, Kind::Crt, "cdm:RGB"},
    {"cdm:LCDDevice", kCmmDisplayClass, kCmmRgb, Kind::Lcd, "cdm:RGB"},
    {"cdm:RGBVirtualDevice", kCmmDisplayClass, kCmmRgb, Kind::Virtual, "cdm:RGB"},
    {"cdm:RGBProjectorDevice", kCmmDisplayClass, kCmmRgb, Kind::Projector, "cdm:RGB"},
    {"cdm:ScannerDevice", kCmmInputClass, kCmmRgb, Kind::Scanner, "cdm:RGB"},
    {"cdm:CameraDevice", kCmmInputClass, kCmmRgb, Kind::Camera, "cdm:RGB"},
    {"cdm:RGBPrinterDevice", kCmmOutputClass, kCmmRgb, Kind::Printer3, "cdm:RGB"},
    {"cdm:CMYPrinterDevice", kCmmOutputClass, kCmmCmy, Kind::Printer3, "cdm:CMY"},
    {"cdm:CMYKPrinterDevice", kCmmOutputClass, kCmmCmyk, Kind::Printer4, "cdm:CMYK"},
    {"cdm:NCLRPrinterDevice", kCmmOutputClass, 0, Kind::PrinterN, "cdm:NCLR"},
};

using Rgb = std::array<float, 3>;
// The element's name implies the device values, so the profile needs to supply just the XYZ. The
// optional lets an empty result of the lookup mean that the name is no primary.
constexpr std::pair<std::string_view, std::optional<Rgb>> kPrimaries[] = {
    {"cdm:WhitePrimary", Rgb{255, 255, 255}}, {"cdm:RedPrimary", Rgb{255, 0, 0}}, {"cdm:GreenPrimary", Rgb{0, 255, 0}},
    {"cdm:BluePrimary", Rgb{0, 0, 255}},      {"cdm:BlackPrimary", Rgb{0, 0, 0}},
};
// The forms share one reader, which goes by the attributes present and not by the element's name.
constexpr std::string_view kToneElements[] = {"cdm:Gamma", "cdm:GammaOffsetGain", "cdm:GammaOffsetGainOffset",
                                              "cdm:GammaOffsetGainLinearGain"};
constexpr std::string_view kSampleLists[] = {"cdm:GrayRamp", "cdm:RedRamp", "cdm:GreenRamp", "cdm:BlueRamp",
                                             "cdm:ColorSamples"};

constexpr std::pair<std::string_view, cmmBlackMethod_t> kBlackMethods[] = {
    {"GCR", cmmBlackMethod_t::GrayComponentReplacement},
    {"UCR", cmmBlackMethod_t::UnderColorRemoval},
    {"SkeletonBlack", cmmBlackMethod_t::Skeleton},
};

// Throws NotAProfile when the child is missing, so callers can use the reference without a test.
const cmmXmlElement_t& requiredChild(const cmmXmlElement_t& parent, std::string_view name) {
    const cmmXmlElement_t* child = parent.findChild(name);
    cmmRequire(child, cmmStatus_t::NotAProfile);
    return *child;
}

// The channel that a letter stands for, or "C" and a number, `first` being the number of channel 0. Negative for
// any other name.
int64_t channelOf(std::string_view name, int64_t first) {
    constexpr std::pair<std::string_view, int64_t> kLetters[] = {{"C", 0}, {"M", 1}, {"Y", 2}, {"K", 3},
                                                                 {"R", 0}, {"G", 1}, {"B", 2}};
    // A lone "C" is too short to be numbered and is looked up as cyan, channel 0. With `first` at
    // 1, "C5" is channel 4, and "C0" gives -1, which callers skip.
    const bool numbered = name.size() > 1 && name[0] == 'C' && name.find_first_not_of("0123456789", 1) == name.npos;
    return numbered ? cmmXmlInteger(name.substr(1), 0) - first : cmmWcsLookUp(kLetters, name, int64_t{-1});
}

// Starts every sample from zeros, so a missing colorant counts as 0 and a sample without an XYZ
// element is still added, as black. Attributes that name no channel of this device are passed
// over.
void cmmWcsSamplesRead(const cmmXmlElement_t& list, const Device& device, cmmPointMap& samples) {
    for (const cmmXmlElement_t& sample : list.children) {
        if (!sample.isElement("cdm:Sample")) {
            continue;
        }
        std::vector<float> values(samples.inputs());
        cmmXyz_t xyz{};
        if (const cmmXmlElement_t* element = sample.findChild(device.valueElement)) {
            for (const cmmXmlElement_t& attribute : element->attributes) {
                if (const int64_t channel = channelOf(attribute.name, 1);
                    channel >= 0 && channel < std::ssize(values)) {
                    cmmWcsNumberRead(attribute.value, values[size_t(channel)], device.space == kCmmRgb ? 1 : kPercent);
                }
            }
        }
        if (const cmmXmlElement_t* element = sample.findChild("cdm:CIEXYZ")) {
            cmmWcsXyzRead(*element, xyz);
        }
        samples.append(values, xyz);
    }
}

// The tone entry: (-1, gamma, offset) to (gain, transition point, 0). "LinearGain" is left out: some profiles state the
// slope of the toe, others its reciprocal, and either follows from the rest.
void cmmWcsToneRead(const cmmXmlElement_t& element, cmmPointMap& samples) {
    // With three or four attributes the transition point is worked out as the place where gain * x
    // + offset reaches 0: an offset of -0.1 and a gain of 1.1 give about 0.091. A zero gain would
    // divide by zero, so the attribute is read instead. The leading -1 lies outside the device
    // range of 0..255, which sets the entry apart from a measured colour.
    const auto number = [&](std::string_view name, float fallback) {
        return cmmXmlFloat(element.attribute(name), fallback);
    };
    const float offset = number("Offset", 0);
    const float gain = number("Gain", 1);
    const bool isShortForm = element.attributes.size() == 3 || element.attributes.size() == 4;
    const float transition = isShortForm && gain != 0 ? -offset / gain : number("TransitionPoint", 0);
    samples.append(std::array{-1.0f, number("Gamma", 1), offset}, std::array{gain, transition, 0.0f});
}

// Rows are added in document order, and elements of other names are ignored.
void readDisplayData(const cmmXmlElement_t& data, const Device& device, cmmPointMap& samples) {
    for (const cmmXmlElement_t& item : data.children) {
        if (item.type != cmmXmlNodeType_t::Element) {
            continue;
        }
        if (const std::optional<Rgb> primary = cmmWcsLookUp(kPrimaries, item.name, {})) {
            cmmXyz_t xyz{};
            cmmWcsXyzRead(item, xyz);
            samples.append(*primary, xyz);
        } else if (std::ranges::count(kToneElements, item.name)) {
            cmmWcsToneRead(item, samples);
        } else if (std::ranges::count(kSampleLists, item.name)) {
            cmmWcsSamplesRead(item, device, samples);
        }
    }
}

// Only the n-colorant row has no space of its own. A missing or unreadable Count becomes 0 and is
// refused.
cmmSignature_t spaceOf(const cmmXmlElement_t& element, const Device& device) {
    if (device.space) {
        return device.space;
    }
    const int32_t count = cmmXmlInteger(requiredChild(element, "cdm:Colorants").attribute("Count"), 0);
    cmmRequire(count >= 1 && count <= kMaxColorants, cmmStatus_t::NotAProfile);
    return cmmColorantSpace(static_cast<unsigned>(count));
}

// The caller must have set model.kind, on which isPrinter depends.
void readMeasurements(const cmmXmlElement_t& element, const Device& device, unsigned channels,
                      cmmDeviceModel_t& model) {
    const cmmXmlElement_t& data = requiredChild(element, "cdm:MeasurementData");
    model.samples = cmmPointMap(channels, 3, 0);
    if (device.profileClass == kCmmDisplayClass) {
        readDisplayData(data, device, model.samples);
    } else if (model.isPrinter()) {
        // Starts with full ink on all channels, which is no limit at all: 1020 for four colorants.
        // The plug-in data may lower it later.
        model.inkLimit = model.inkCoverage = 255.0f * static_cast<float>(channels);
        cmmWcsSamplesRead(requiredChild(data, "cdm:ColorCube"), device, model.samples);
    } else {
        cmmWcsSamplesRead(requiredChild(data, "cdm:ColorSamples"), device, model.samples);
    }
}

// At least two points are required, which also keeps the division by rows - 1 in
// readBlackReplacement from dividing by zero.
cmmCurve curveOfLength(const cmmXmlElement_t& element, unsigned channels) {
    const int32_t length = cmmXmlInteger(element.attribute("Length"), 2);
    cmmRequire(length >= 2 && length <= kMaxCurvePoints, cmmStatus_t::BadArgument);
    return cmmCurve(channels, static_cast<size_t>(length), cmmCurveKind_t::Bezier);
}

// A point's row is its position among all the children of the list.
void readCurvePoints(const cmmXmlElement_t& list, cmmCurve& curve, unsigned channel) {
    // Children beyond the curve's length are dropped, and a row without a point keeps the values
    // it had.
    for (size_t row = 0; row < std::min(list.children.size(), curve.rows()); ++row) {
        if (const cmmXmlElement_t& point = list.children[row]; point.isElement("zel:CurvePoint")) {
            cmmWcsNumberRead(point.attribute("X"), curve.at(row, cmmCurve::kX, channel));
            cmmWcsNumberRead(point.attribute("Y"), curve.at(row, cmmCurve::kY, channel));
        }
    }
}

void readBlackReplacement(const cmmXmlElement_t& element, cmmDeviceModel_t& model) {
    model.blackMethod = cmmWcsLookUp(kBlackMethods, element.attribute("Method"), cmmBlackMethod_t::None);
    cmmWcsNumberRead(element.attribute("MaximumBlack"), model.maximumBlack, kPercent);
    cmmWcsNumberRead(element.attribute("StartBlack"), model.startBlack, kPercent);
    // The ink limit is the starting value for the coverage, so TotalInk has to be read before
    // this.
    model.inkCoverage = model.inkLimit;
    cmmWcsNumberRead(element.attribute("InkCoverage"), model.inkCoverage, kPercent);

    // Channel 0 holds the replacement and channel 1 the attenuation.
    cmmCurve& curve = model.blackReplacement.emplace(curveOfLength(element, 2));
    for (size_t row = 0; row < curve.rows(); ++row) {
        for (const unsigned channel : {0, 1}) {
            // Gives every row a valid point before the lists are read: five rows get X at 0, 0.25,
            // 0.5, 0.75 and 1, with Y at 0. A list that is absent thus means a curve of zeros.
            curve.at(row, cmmCurve::kX, channel) = static_cast<float>(row) / static_cast<float>(curve.rows() - 1);
            curve.at(row, cmmCurve::kY, channel) = 0;
        }
    }
    for (const cmmXmlElement_t& list : element.children) {
        if (list.isElement("zel:Replacement") || list.isElement("zel:CAttenuation")) {
            readCurvePoints(list, curve, list.name == "zel:Replacement" ? 0 : 1);
        }
    }
    // Has to follow the last change to the points.
    curve.prepare();
}

cmmCurve readLinearization(const cmmXmlElement_t& element, unsigned channels) {
    constexpr std::string_view kPrefix = "zel:";
    constexpr std::string_view kSuffix = "Linearization";
    cmmCurve curve = curveOfLength(element, channels);
    for (const cmmXmlElement_t& item : element.children) {
        const std::string_view name = item.name;
        const cmmXmlElement_t* points = item.findChild("zel:Curve");
        if (!points || !name.starts_with(kPrefix) || !name.ends_with(kSuffix)) {
            continue;
        }
        // The prefix ends in a colon, which the suffix lacks, so the two cannot overlap and the
        // length cannot wrap below zero. An empty colorant is possible and is turned down by the
        // next step.
        const std::string_view colorant = name.substr(kPrefix.size(), name.size() - kPrefix.size() - kSuffix.size());
        // Unlike in the samples, numbers count from 0 here: "zel:KLinearization" is channel 3 and
        // "zel:C5Linearization" channel 5. The test of the first letter shuts out R, G and B,
        // which channelOf would accept.
        const int64_t channel = colorant.find_first_of("CMYK") == 0 ? channelOf(colorant, 0) : -1;
        if (channel >= 0 && channel < channels) {
            readCurvePoints(*points, curve, static_cast<unsigned>(channel));
        }
    }
    curve.prepare();
    return curve;
}

void readPlugInData(const cmmXmlElement_t& data, unsigned channels, cmmDeviceModel_t& model) {
    if (const cmmXmlElement_t* element = data.findChild("zel:TotalInk")) {
        cmmWcsNumberRead(element->text(), model.inkLimit, kPercent);
    }
    if (const cmmXmlElement_t* element = data.findChild("zel:BlackReplacement")) {
        readBlackReplacement(*element, model);
    }
    // Holds even without a BlackReplacement element: with four colorants and a TotalInk of 300
    // percent, the limit is 765 and the coverage comes down from 1020 to 765.
    model.inkCoverage = std::min(model.inkCoverage, model.inkLimit);
    if (const cmmXmlElement_t* element = data.findChild("zel:Linearization");
        element && element->findAttribute("Length")) {
        model.linearization = readLinearization(*element, channels);
    }
}

}  // namespace

cmmDeviceModel_t cmmWcsDeviceModelRead(const cmmXmlElement_t& element, cmmIccHeader_t& header, cmmWcsExtent_t extent) {
    header.pcs = kCmmXyz;
    cmmDeviceModel_t model;
    // The children are handled in document order. The device element has to precede the plug-in,
    // which takes its channel count from header.colorSpace and would have its ink limit
    // overwritten by readMeasurements.
    for (const cmmXmlElement_t& child : element.children) {
        const auto device =
            std::ranges::find_if(kDevices, [&](const Device& row) { return child.isElement(row.element); });
        if (device != std::end(kDevices)) {
            header.profileClass = device->profileClass;
            header.colorSpace = spaceOf(child, *device);
            model.kind = device->kind;
            model.subtractive = device->space != kCmmRgb;
            // Kind, class and space are set by now; the samples and whatever follows the device
            // element stay unread.
            if (extent == cmmWcsExtent_t::HeaderOnly) {
                break;
            }
            readMeasurements(child, *device, cmmSpaceChannels(header.colorSpace), model);
        } else if (child.isElement("cdm:MeasurementConditions")) {
            for (const cmmXmlElement_t& condition : child.children) {
                cmmWcsWhiteRead(condition, "cdm:", model.measurementWhite, header);
            }
        } else if (cmmWcsIsOwnPlugIn(child, "cdm:PlugInDevice")) {
            if (const cmmXmlElement_t* data = child.findChild("zel:ZELPlugInData")) {
                readPlugInData(*data, cmmSpaceChannels(header.colorSpace), model);
            }
            // Ends the reading at the plug-in even when it holds no data element, so later
            // children have no effect. Plug-ins that fail the test above are passed over.
            break;
        }
    }
    return model;
}
