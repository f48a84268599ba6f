/*
 * Fills the settings from a CFG.XML file and, when there is a printer handle, from the printer's
 * own data. The parser hands start tags to beginElement; _element picks the tables that match, and
 * cfgKeysApply runs the store functions of the matching keys. A store that answers false, or a
 * missing required attribute, rejects the whole file. The constructor fixes the order: the file
 * first, printer data over it, derived settings last.
 */
#include "config/cfgConfig.h"

#include "common/cmnException.h"
#include "common/cmnNumber.h"
#include "config/cfgMediaSize.h"
#include "platform/drvEnvironment.h"

namespace {

using S = cfgSettings_t;
using enum cfgKey_t::Presence;

// The position of a word is the value stored in backendKind, so "Postscript" stores 2, and
// reordering the list changes what existing files mean.
constexpr cmnStringView kBackends[] = {u"Xps", u"Image", u"Postscript"};

// Infinity passes, but 4294967295 is answered as invalid, so a file that spells it out is
// rejected.
std::optional<double> threshold(cmnStringView text) {
    const auto value = cfgNumber(text);
    return value == UINT32_MAX ? std::nullopt : value;
}

// Takes whatever number starts the text: what it is for has no effect here, and files may name the default, 4294967295.
std::optional<int32_t> looseDecimal(cmnStringView text) { return cmnParseI32(text).value; }

// Drops the value and keeps only the verdict, so a malformed attribute still rejects the file
// although no setting receives it.
template <auto kSyntax>
bool validate(S&, cmnStringView text) {
    return kSyntax(text).has_value();
}

// The reverse of cfgSwitch: only the exact text "false" has an effect, and a later "true" cannot
// set the field again.
template <bool S::*kField>
bool clearOnFalse(S& settings, cmnStringView text) {
    settings.*kField &= text != u"false";
    return true;
}

// An unknown word changes nothing.
bool rasterizer(S& settings, cmnStringView text) {
    cfgValue<&S::rasterizer, cfgWord<kCfgRasterizers>>(settings, text);
    return true;
}

// "Before" and unknown words are accepted without effect, so an "After" from an earlier element
// stays in force.
bool interleaveOrder(S& settings, cmnStringView text) {
    if (text == u"After") {
        settings.interleaveOrder = cfgInterleave::After;
    }
    return true;
}

// Lifts a negative minimum to 0 before raising the maximum to it: -1 and -2 become 0 and 0. In the
// other order the maximum would stop at -1, below the minimum.
bool orderThinStrokes(S& settings, cmnStringView) {
    settings.thinStrokeMin = std::max(settings.thinStrokeMin, 0.0f);
    settings.thinStrokeMax = std::max(settings.thinStrokeMax, settings.thinStrokeMin);
    return true;
}

bool dataFileName(S& settings, cmnStringView text) {
    settings.fontMetricsFile = text;
    return true;
}

// DefaultPaperOffsets carries its four offsets without a switch; other Option entries must have
// Enable.
bool hasSwitch(const xmlAttributes& attributes) { return cfgAttribute(attributes, u"Name") != u"DefaultPaperOffsets"; }

// The entries of these are elements.
constexpr cfgKey_t kElements[] = {
    {u"Backend", u"Type", cfgValue<&S::backendKind, cfgWord<kBackends>>, kRequired},
    {u"Compression", u"Markup", clearOnFalse<&S::archiveCompressMarkup>},
    {u"Compression", u"Images", clearOnFalse<&S::archiveCompressImages>},
    {u"Compression", u"Fonts", clearOnFalse<&S::archiveCompressFonts>},
    {u"LateHeaders", u"Allow", clearOnFalse<&S::archiveLateHeaders>},
    {u"DeviceFonts", u"NameID", cfgValue<&S::deviceFontNameId, cfgUnsigned>},
    {u"ResourceMgmt", u"Type", cfgValue<&S::resourceMgmtType, cfgWord<kCfgResourceMgmts>>, kRequired},
    {u"ResourceMgmt", u"Size", cfgValue<&S::resourceMgmtSize, cfgUnsigned>, kOptional, cfgIsPageGroup},
    {u"ResourceMemory", u"Max", cfgValue<&S::resourceMemory, cfgKilobytes>, kRequired},
    {u"Interleave", u"Order", interleaveOrder},
};

// Applied only without a printer handle, since infoLoad otherwise supplies the metrics file and
// offset. The Font key stores nothing and just insists on a Name; _element registers the font.
constexpr cfgKey_t kElementsWithoutPrinter[] = {
    {u"Datafile", u"FontMetricsOffset", cfgValue<&S::fontMetricsOffset, cfgUnsigned>, kRequired},
    {u"Datafile", u"Name", dataFileName, kRequired},
    {u"Font", u"Name", nullptr, kRequired},
};

// The entries of these are the values of one element's Name.
constexpr cfgKey_t kExtension[] = {
    {u"LastRef", u"Enable", cfgSwitch<&S::lastRef>},
};

constexpr cfgKey_t kFeature[] = {
    {u"NUp", u"MismatchRotate", cfgValue<&S::nupMismatchAngle, cfgSigned>},
    {u"NUp", u"EjectOnNewSize", cfgSwitch<&S::nupEjectOnNewSize>},
    {u"NUp", u"ScaleMedia", cfgSwitch<&S::nupScaleMedia>},
    {u"Watermarks", u"Zoom", cfgSwitch<&S::wmZoom>},
    {u"Watermarks", u"ZoomClip", cfgSwitch<&S::wmZoomClip>},
};

// The first key has an empty entry, so it demands Enable even of options not listed here. Distance
// is looked at only when Enable is "true"; otherwise even a malformed number passes.
constexpr cfgKey_t kOption[] = {
    {u"", u"Enable", nullptr, kRequired, hasSwitch},
    {u"NoOrient", u"Enable", cfgSwitch<&S::noOrient>},
    {u"NoEmptyRels", u"Enable", cfgSwitch<&S::noEmptyRels>},
    {u"FormattedXml", u"Enable", cfgSwitch<&S::formattedXml>},
    {u"ObeyDiscards", u"Enable", cfgSwitch<&S::obeyDiscards>},
    {u"CollectInsets", u"Enable", cfgSwitch<&S::collectInsets>},
    {u"ErrorPages", u"Enable", cfgSwitch<&S::errorPages>},
    {u"CheckZipIntegrity", u"Enable", cfgSwitch<&S::checkZipIntegrity>},
    {u"DocumentRelationSearch", u"Enable", cfgSwitch<&S::documentRelationSearch>},
    {u"DocumentRelationSearch", u"Distance", cfgValue<&S::relationSearchDistance, cfgUnsigned>, kOptional,
     cfgIsEnabled},
    {u"DefaultDPI", u"XDpi", cfgValue<&S::resolutionX, cfgUnsigned>, kRequired},
    {u"DefaultDPI", u"YDpi", cfgValue<&S::resolutionY, cfgUnsigned>, kRequired},
    {u"DefaultPaperOffsets", u"Left", cfgValue<&S::paperOffsetLeft, cfgReal>},
    {u"DefaultPaperOffsets", u"Top", cfgValue<&S::paperOffsetTop, cfgReal>},
    {u"DefaultPaperOffsets", u"Right", cfgValue<&S::paperOffsetRight, cfgReal>},
    {u"DefaultPaperOffsets", u"Bottom", cfgValue<&S::paperOffsetBottom, cfgReal>},
};

// The four leading keys check the numbers of every Optimize element, listed or not. Order matters
// further down: orderThinStrokes must follow the keys that read both limits, and the constant 75
// must precede Level. An enabled JpegCompression thus resets jpegLevel to 75, dropping an earlier
// element's level, and a Level of 90 then replaces it.
constexpr cfgKey_t kOptimize[] = {
    {u"", u"Granularity", validate<cfgUnsigned>},
    {u"", u"AbsoluteMin", validate<cfgReal>},
    {u"", u"AbsoluteMax", validate<cfgReal>},
    {u"", u"Threshold", validate<threshold>},
    {u"PathStrokes", u"Enable", cfgSwitch<&S::flattenStrokes>},
    {u"OpacityMask", u"Enable", cfgSwitch<&S::flattenOpacityMask>},
    {u"OpacityFlatten", u"Enable", cfgSwitch<&S::flattenOpacity>},
    {u"UseLZWCompression", u"Enable", cfgSwitch<&S::compression>},
    {u"NoDataNewlines", u"Enable", cfgSwitch<&S::noDataNewlines>},
    {u"LinearGradient", u"Enable", cfgSwitch<&S::flattenLinearGradient>},
    {u"LinearGradient", u"Granularity", cfgValue<&S::linearGradientGranularity, cfgUnsigned>},
    {u"RadialGradient", u"Enable", cfgSwitch<&S::flattenRadialGradient>},
    {u"RadialGradient", u"Granularity", cfgValue<&S::radialGradientGranularity, cfgUnsigned>},
    {u"CurveFlatten", u"Enable", cfgSwitch<&S::flattenCurves>},
    {u"CurveFlatten", u"Granularity", cfgValue<&S::curveGranularity, cfgUnsigned>},
    {u"TinyTilesImg", u"Enable", cfgSwitch<&S::flattenTinyTilesImg>},
    {u"TinyTilesImg", u"Threshold", cfgValue<&S::tinyTilesImgThreshold, threshold>},
    {u"TinyTilesVisBrush", u"Enable", cfgSwitch<&S::flattenTinyTilesVisBrush>},
    {u"TinyTilesVisBrush", u"Threshold", cfgValue<&S::tinyTilesVisBrushThreshold, threshold>},
    {u"GlyphsGreek", u"Enable", cfgSwitch<&S::glyphsGreek>},
    {u"GlyphsGreek", u"Threshold", cfgValue<&S::glyphsGreekThreshold, threshold>},
    {u"GlyphsVectorize", u"Enable", cfgSwitch<&S::glyphsVectorize>},
    {u"GlyphsVectorize", u"Threshold", cfgValue<&S::glyphsVectorizeThreshold, threshold>},
    {u"ThinStrokes", u"Enable", cfgSwitch<&S::flattenThinStrokes>},
    {u"ThinStrokes", u"AbsoluteMin", cfgValue<&S::thinStrokeMin, cfgReal>},
    {u"ThinStrokes", u"AbsoluteMax", cfgValue<&S::thinStrokeMax, cfgReal>},
    {u"ThinStrokes", u"", orderThinStrokes},
    {u"ConvertImages", u"Enable", cfgSwitch<&S::convertImages>},
    {u"ConvertImages", u"Wdp", cfgImageTargets<cfgImageFormat::HdPhoto>},
    {u"ConvertImages", u"Tiff", cfgImageTargets<cfgImageFormat::Tiff>},
    {u"ConvertImages", u"Png", cfgImageTargets<cfgImageFormat::Png>},
    {u"ConvertImages", u"Jpeg", cfgImageTargets<cfgImageFormat::Jpeg>},
    {u"JpegCompression", u"Enable", cfgSwitch<&S::compression>},
    {u"JpegCompression", u"Enable", cfgSwitch<&S::jpegCompression>},
    {u"JpegCompression", u"", cfgConstant<&S::jpegLevel, 75>, kOptional, cfgIsEnabled},
    {u"JpegCompression", u"Level", cfgValue<&S::jpegLevel, cfgUnsigned>, kOptional, cfgIsEnabled},
};

constexpr cfgKey_t kRender[] = {
    {u"Glyphs", u"Rasterizer", rasterizer},
    {u"Glyphs", u"BoldSimulationEmPercent", cfgValue<&S::boldSimulationEmPercent, cfgReal>},
    {u"Glyphs", u"ItalicSimulationShearDegrees", cfgValue<&S::italicSimulationShearDegrees, cfgReal>},
    {u"Blend", u"ColorSpace", cfgValue<&S::blendColorSpace, cfgWord<kCfgBlendSpaces>>},
    {u"Blend", u"Force", cfgSwitch<&S::glyphsForce>},
    {u"ImageTransform", u"Upscale", cfgValue<&S::upscaleMethod, cfgWord<kCfgResamplers>>},
    {u"ImageTransform", u"Downscale", cfgValue<&S::downscaleMethod, cfgWord<kCfgResamplers>>},
};

// The three limits are read only when Enable is "true", so a disabled entry leaves the current
// limit alone rather than setting it to 0.
constexpr cfgKey_t kWorkaround[] = {
    {u"", u"Enable", nullptr, kRequired},
    {u"ManualVertPos", u"Enable", cfgSwitch<&S::manualVertPos>},
    {u"ConvertCFFToType1", u"Enable", cfgSwitch<&S::convertCffToType1>},
    {u"FlattenJpeg", u"Enable", cfgSwitch<&S::flattenJpeg>},
    {u"NoBitmasks", u"Enable", cfgSwitch<&S::noBitmasks>},
    {u"MaxPathTiles", u"Value", cfgValue<&S::maxPathTiles, looseDecimal>, kOptional, cfgIsEnabled},
    {u"MaxGlyphTiles", u"Value", cfgValue<&S::maxGlyphTiles, looseDecimal>, kOptional, cfgIsEnabled},
    {u"MaxPathPoints", u"Value", cfgValue<&S::maxPathPoints, looseDecimal>, kOptional, cfgIsEnabled},
};

constexpr cfgKey_t kDebug[] = {
    {u"", u"Enable", nullptr, kRequired},
    {u"OutputBounds", u"Enable", cfgSwitch<&S::debugOutputBounds>},
    {u"InvertRaster", u"Enable", cfgSwitch<&S::debugInvertRaster>},
    {u"WriteBands", u"Enable", cfgSwitch<&S::debugWriteBands>},
};

constexpr std::pair<cmnStringView, cfgKeys> kNamedElements[] = {
    {u"Extension", kExtension}, {u"Feature", kFeature},       {u"Option", kOption}, {u"Optimize", kOptimize},
    {u"Render", kRender},       {u"Workaround", kWorkaround}, {u"Debug", kDebug},
};

// The settings that this kind of file has no key of their own for.
void deriveSettings(S& settings) {
    // Any nonzero angle, such as -90, turns rotation on.
    settings.nupMismatchRotate = settings.nupMismatchAngle != 0;
    settings.maxGlyphTilesOn = settings.maxGlyphTiles != 0;
    settings.maxPathTilesOn = settings.maxPathTiles != 0;
    settings.debugInvertRasterAlt = settings.debugInvertRaster;
    settings.debugOutputBoundsAlt = settings.debugOutputBounds;
    settings.debugWriteBandsAlt = settings.debugWriteBands;
    settings.noBitmasksAlt = settings.noBitmasks;
    // A Max of "0" arrives here as 0 bytes and becomes unlimited.
    if (settings.resourceMemory == 0) {
        settings.resourceMemory = kCfgUnlimited;
    }
}

}  // namespace

// Parsing calls back into this object, so it has to wait for the constructor body, when the base
// and schemes_ exist. Values come from attributes alone, hence no text is requested. A rejected
// file throws out of the constructor.
cfgConfig::cfgConfig(const std::optional<cmnString>& path, cfgEnvironment_t environment)
    : cfgBase(std::move(environment)) {
    if (path) {
        cfgFileParse(*path, *this, false, "cfgConfig::cfgConfig");
    }
    if (printerHandle()) {
        infoLoad();
    }
    deriveSettings(settings_);
}

// Overrides what the file gave. The printer must supply the data file name, while a missing
// FontMetricsOffset keeps the current offset.
void cfgConfig::infoLoad() {
    const auto dataFile = drvDataFileGet(printerHandle());
    if (!dataFile) {
        throw cmnException("cfgConfig::infoLoad", "Failed to retrieve data file name");
    }
    settings_.fontMetricsFile = *dataFile;
    settings_.fontMetricsOffset =
        drvU32Get(printerHandle(), userToken(), u"FontMetricsOffset").value_or(settings_.fontMetricsOffset);
    _printerDataLoad();
}

xmlResult cfgConfig::beginElement(const xmlName_t& name, xmlNamespaceList, const xmlAttributes& attributes,
                                  xmlReader&) {
    return xmlOkIf(_element(name.local, attributes));
}

// An element that matches no key is accepted, since cfgKeysApply answers true when nothing applies
// to it. With a printer handle, Font and Datafile are passed over in this way.
bool cfgConfig::_element(cmnStringView element, const xmlAttributes& attributes) {
    const auto apply = [&](cfgKeys keys, cmnStringView entry) {
        return cfgKeysApply(keys, entry, attributes, settings_);
    };
    const auto entry = cfgAttribute(attributes, u"Name");

    if (element == u"Scheme" || element == u"Memory") {
        return schemes_.offer(attributes, kOptional, settings_);
    }
    for (const auto& [named, keys] : kNamedElements) {
        if (element == named) {
            // A missing Name rejects the file. A Feature goes through two tables: NUp takes its
            // angle and media switches from kFeature, then its Enable from cfgFeatureKeys.
            return entry && apply(keys, *entry) && (element != u"Feature" || apply(cfgFeatureKeys(), *entry));
        }
    }
    if (printerHandle()) {
        return apply(kElements, element);
    }
    // Without an ID the name serves as one. A Font without a Name is not added, and the final
    // return then rejects it.
    if (element == u"Font" && entry) {
        fileFonts_.add(*entry, cfgAttribute(attributes, u"ID").value_or(*entry));
    }
    return apply(kElements, element) && apply(kElementsWithoutPrinter, element);
}

// A paper size with a code is looked up by that code and its portrait or landscape row, other
// sizes by their dimensions alone. The base class's border is used when the lookup finds nothing.
cfgBorder_t cfgConfig::_border(cmnPoint_t paper, cfgOrientation orientation) const {
    const auto code = cfgPaperCode(paper.x, paper.y);
    const auto rowOrientation = cfgIsLandscape(orientation) ? cfgPaperOffsets::kLandscape : cfgPaperOffsets::kPortrait;
    return (code ? paperOffsets_.forPaperCode(*code, rowOrientation) : paperOffsets_.forCustomSize(paper.x, paper.y))
        .value_or(cfgBase::_border(paper, orientation));
}
