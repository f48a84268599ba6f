/*
 * Builds the configuration from a UPD 2.0 file while it is being parsed. The parser's callbacks
 * keep path_ at the names of the open elements, and that path decides what an element means: a
 * setting in the filter's own section, or a standard element that has a reader. Readers leave
 * their results in members, some for a later callback, so they rely on document order. Font
 * metrics go to a temporary file instead. After the parse, _border answers from the paper records
 * first and from the printer data next.
 */
#include "config/cfgUPDF2.h"

#include "common/cmnException.h"
#include "common/cmnNumber.h"
#include "common/stream/cmnFileStream.h"
#include "config/cfgMediaSize.h"

namespace {

constexpr const char* kContext = "cfgUPDF2::cfgUPDF2";

constexpr cmnStringView kRoot = u"DeviceCapabilities/PrintCapabilities/";
// These two are below the root.
constexpr cmnStringView kFilterSection = u"Header/VendorExtension/XpsFilterConfiguration/";
constexpr cmnStringView kFontMetric = u"VendorExtension/DeviceFonts/DeviceFontMetrics/DeviceFontMetric/";

// What follows a prefix; none when the text has another start.
std::optional<cmnStringView> after(std::optional<cmnStringView> text, cmnStringView prefix) {
    return text && text->starts_with(prefix) ? std::optional(text->substr(prefix.size())) : std::nullopt;
}

// Numbers, each after one separator, then "m..." or "i...": answers them in 0.1 mm.
template <size_t kCount>
std::optional<std::array<float, kCount>> parseLengths(cmnStringView text, std::optional<char16_t> separator) {
    std::array<double, kCount> numbers;
    for (double& number : numbers) {
        // Without a given separator, whatever character stands here is skipped: "_210x297mm" gives
        // 210 after the underscore and 297 after the x, which the unit then turns into 2100 and
        // 2970.
        if (text.empty() || text[0] != separator.value_or(text[0])) {
            return std::nullopt;
        }
        const auto parsed = cmnParseDouble(text.substr(1));
        if (parsed.length == 0 || parsed.outOfRange) {
            return std::nullopt;
        }
        number = parsed.value;
        text.remove_prefix(1 + parsed.length);
    }
    if (!text.starts_with(u'm') && !text.starts_with(u'i')) {
        return std::nullopt;
    }
    std::array<float, kCount> lengths;
    std::ranges::transform(numbers, lengths.begin(),
                           [&](double number) { return float(number * (text[0] == u'm' ? 10 : 254)); });
    return lengths;
}

// A PWG 5101.1 name, such as "iso_a4_210x297mm".
std::optional<std::array<float, 2>> parseMediaName(cmnStringView name) {
    // Zero by zero marks the catch-all that _mediaRecordFor accepts for a paper of any size.
    if (name == u"custom") {
        return std::array<float, 2>{};
    }
    // Without any underscore the inner find gives npos, the addition wraps to 0, and the outer
    // find fails as well.
    const size_t second = name.find(u'_', name.find(u'_') + 1);
    return second == cmnStringView::npos ? std::nullopt : parseLengths<2>(name.substr(second), std::nullopt);
}

}  // namespace

cfgUPDF2::MetricsFile::MetricsFile() {
    if (cmnFileTempStream::_tempName(path_, u"zelFntMets") != kPalOk) {
        throw cmnException(kContext, "Unable to create temp file name.");
    }
    removal_.emplace(path_);
    palFile file;
    if (palFileOpenW(path_, kPalOpenWrite | kPalOpenCreateNew | kPalOpenPrivate, file) != kPalOk) {
        throw cmnException(kContext, "Unable to open create temp file: %ls", path_);
    }
    // Armed only now that the file has been created here; armed earlier, a failed creation could
    // remove a file that another owner has under this name.
    removal_->arm();
    if (file.close() != kPalOk) {
        throw cmnException(kContext, "Unable to close temp file: %ls", path_);
    }
}

bool cfgUPDF2::MetricsFile::append(std::span<const uint8_t> bytes) const {
    palFile file;
    return palFileOpenW(path_, kPalOpenWrite | kPalOpenExisting | kPalOpenAppend, file) == kPalOk &&
           file.write(bytes.data(), bytes.size()) == kPalOk && file.close() == kPalOk;
}

cfgUPDF2::cfgUPDF2(cmnStringView path, cfgEnvironment_t environment) : cfgBase(std::move(environment)) {
    // The defaults come first because the parse changes just what the file mentions, and the
    // printer data comes last so that it can override the file.
    settings_ = DefaultSettings();
    settings_.fontMetricsFile = metrics_.path();
    cfgFileParse(path, *this, true, kContext);
    _printerDataLoad();
}

xmlResult cfgUPDF2::beginElement(const xmlName_t& name, xmlNamespaceList, const xmlAttributes& attributes, xmlReader&) {
    // path_ still names the parent at this point, so the group is where the element stands;
    // _standardElement below needs the element's own name in the path.
    const auto group = after(after(path_, kRoot), kFilterSection);
    if (group && !_setting(*group, name.local, attributes)) {
        return xmlResult::Fail;
    }
    path_.append(name.local).push_back(u'/');
    _standardElement(attributes);
    return xmlResult::Ok;
}

xmlResult cfgUPDF2::endElement(const xmlName_t&, xmlReader&) {
    if (!path_.empty()) {
        // Takes the last slash off, then the last name: "A/B/" becomes "A/". For the root, rfind
        // gives npos, which plus 1 is 0, and the path is emptied.
        path_.pop_back();
        path_.erase(path_.rfind(u'/') + 1);
    }
    return xmlResult::Ok;
}

xmlResult cfgUPDF2::text(cmnStringView characters, xmlReader&) {
    if (!metricWanted_ || after(path_, kRoot) != kFontMetric || cmnTrim(characters).empty()) {
        return xmlResult::Ok;
    }
    // Each run of characters is decoded by itself and appended, so the wanted metrics follow one
    // another in one file. Text that decodes to nothing fails the parse.
    const std::vector<uint8_t> bytes = palBase64Decode(characters);
    return xmlOkIf(!bytes.empty() && metrics_.append(bytes));
}

void cfgUPDF2::_standardElement(const xmlAttributes& attributes) {
    static constexpr std::pair<cmnStringView, void (cfgUPDF2::*)(const xmlAttributes&)> kReaders[] = {
        {u"Features/MediaSize/MediaSizeRecord/", &cfgUPDF2::_mediaSizeRecord},
        {u"Features/PrinterResolution/", &cfgUPDF2::_defaultResolution},
        {u"Features/PrinterResolution/PrinterResolutionRecord/", &cfgUPDF2::_resolutionRecord},
        {u"VendorExtension/DeviceFonts/FontSubstitutions/FontSubstitution/", &cfgUPDF2::_fontSubstitution},
        {u"VendorExtension/DeviceFonts/DeviceFontList/DeviceFont/", &cfgUPDF2::_deviceFont},
        {kFontMetric, &cfgUPDF2::_deviceFontMetric},
    };
    for (const auto& [path, read] : kReaders) {
        // The whole remaining path has to be equal, so a child doesn't trigger its parent's reader
        // again.
        if (after(path_, kRoot) == path) {
            (this->*read)(attributes);
        }
    }
}

void cfgUPDF2::_mediaSizeRecord(const xmlAttributes& attributes) {
    const auto size = parseMediaName(cfgAttribute(attributes, u"ClassifyingID").value_or(u""));
    const cmnStringView text = cfgAttribute(attributes, u"HardwareMargins").value_or(u"");
    // Skips ahead to the first dash; without one the text is empty and the record is dropped. Each
    // number follows a dash, as in "x-5-6-7-8mm", which gives 50, 60, 70 and 80.
    const auto margins = parseLengths<4>(text.substr(std::min(text.find(u'-'), text.size())), u'-');
    if (size && margins) {
        // The attribute has right before top, the record top before right.
        const auto [left, right, top, bottom] = *margins;
        media_.push_back({{(*size)[0], (*size)[1]}, left, top, right, bottom});
    }
}

void cfgUPDF2::_defaultResolution(const xmlAttributes& attributes) {
    if (const auto setting = cfgAttribute(attributes, u"DefaultSetting")) {
        defaultResolution_ = *setting;
    }
}

void cfgUPDF2::_resolutionRecord(const xmlAttributes& attributes) {
    // As in "Resolution_600x300".
    constexpr size_t kPrefixLength = 11;
    const cmnStringView name = cfgAttribute(attributes, u"ClassifyingID").value_or(u"");
    if (!defaultResolution_ || cfgAttribute(attributes, u"ID") != *defaultResolution_ || name.size() <= kPrefixLength) {
        return;
    }
    const auto x = cmnParseI32(name.substr(kPrefixLength));
    settings_.resolutionX = uint32_t(x.value);
    // For "Resolution_600x300" the second number starts at 11 + 3 + 1 = 15. The min keeps substr
    // from throwing when the name ends after the first number.
    settings_.resolutionY =
        uint32_t(cmnParseI32(name.substr(std::min(kPrefixLength + x.length + 1, name.size()))).value);
}

void cfgUPDF2::_fontSubstitution(const xmlAttributes& attributes) {
    const auto face = cfgAttribute(attributes, u"SystemFontName");
    const auto deviceName = cfgAttribute(attributes, u"DeviceFontName");
    if (face && deviceName) {
        fileFonts_.add(*face, *deviceName);
    }
}

void cfgUPDF2::_deviceFont(const xmlAttributes& attributes) {
    const auto id = cfgAttribute(attributes, u"DeviceID");
    const auto face = cfgAttribute(attributes, u"FaceName");
    const auto characterSet = cfgAttribute(attributes, u"OSCharacterSet");
    const auto bold = cfgAttribute(attributes, u"StyleBold");
    const auto italic = cfgAttribute(attributes, u"StyleItalic");
    const auto symbolSet = cfgAttribute(attributes, u"PCL6SymbolSet");
    // The symbol set is required only for PCL 6; a font that lacks one of the other attributes is
    // left out whatever the backend.
    if (id && face && characterSet && bold && italic && (symbolSet || backendKind() != cfgBackendKind::Pcl6)) {
        deviceFonts_.push_back({cmnString(*id),
                                cmnString(*face),
                                cmnString(*characterSet),
                                palEqualsNoCase(*bold, u"true"),
                                palEqualsNoCase(*italic, u"true"),
                                uint16_t(std::max(cmnParseI32(symbolSet.value_or(u"")).value, 0)),
                                {}});
    }
}

void cfgUPDF2::_deviceFontMetric(const xmlAttributes& attributes) {
    // Stays in force until the next such element sets it again; text() reads it for the characters
    // in between.
    metricWanted_ = cfgAttribute(attributes, u"OperatingSystem") == u"WINDOWS-NT-4";
}

// The paper's own record or the catch-all, whichever comes first; failing those, the first that is not larger.
const cfgUPDF2::MediaRecord* cfgUPDF2::_mediaRecordFor(cmnPoint_t paper) const {
    // One-sided: a negative excess passes too, so equality within the tolerance takes both
    // differences below.
    const auto isWithin = [](cmnPoint_t excess) {
        return excess.x < kCfgPaperTolerance && excess.y < kCfgPaperTolerance;
    };
    auto record = std::ranges::find_if(media_, [&](const MediaRecord& media) {
        return media.size == cmnPoint_t{} || (isWithin(media.size - paper) && isWithin(paper - media.size));
    });
    if (record == media_.end()) {
        // First in file order, not the closest fit: for a paper of 2970 x 4200, a record of 1480 x
        // 2100 listed before one of 2100 x 2970 wins.
        record = std::ranges::find_if(media_, [&](const MediaRecord& media) { return isWithin(media.size - paper); });
    }
    return record == media_.end() ? nullptr : &*record;
}

cfgBorder_t cfgUPDF2::_border(cmnPoint_t paper, cfgOrientation orientation) const {
    if (const MediaRecord* record = _mediaRecordFor(paper)) {
        const auto units = [](float tenthsOfMm) { return tenthsOfMm * 96 / 254; };
        return {units(record->left), units(record->top), units(record->right), units(record->bottom)};
    }
    const auto code = cfgPaperCode(paper.x, paper.y);
    // The orientation isn't passed to the offsets, so rows of either orientation count. The
    // argument of value_or is evaluated regardless, so the base class is asked even when the
    // offsets have an answer.
    return (code ? paperOffsets_.forPaperCode(*code, std::nullopt) : std::nullopt)
        .value_or(cfgBase::_border(paper, orientation));
}
