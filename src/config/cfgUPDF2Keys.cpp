// The filter's own settings in a UPD description.
#include "config/cfgUPDF2.h"

namespace {

using S = cfgSettings_t;
using enum cfgKey_t::Presence;

constexpr cmnStringView kMaskings[] = {u"Brush", u"Image"};

std::optional<int32_t> angle(cmnStringView text) {
    const auto value = cfgSigned(text);
    return value == -1 ? std::nullopt : value;
}

bool resourceDir(S& settings, cmnStringView text) {
    settings.resourceDir = text;
    return true;
}

bool isNotEnabled(const xmlAttributes& attributes) { return !cfgIsEnabled(attributes); }

constexpr cfgKey_t kGeneralFeatures[] = {
    {u"EPD", u"Enable", cfgSwitch<&S::featureEpd>},
};

constexpr cfgKey_t kGeneralOptions[] = {
    {u"DefaultPaperOffsets", u"Left", cfgValue<&S::paperOffsetLeft, cfgReal>, kRequired},
    {u"DefaultPaperOffsets", u"Top", cfgValue<&S::paperOffsetTop, cfgReal>, kRequired},
    {u"DefaultPaperOffsets", u"Right", cfgValue<&S::paperOffsetRight, cfgReal>, kRequired},
    {u"DefaultPaperOffsets", u"Bottom", cfgValue<&S::paperOffsetBottom, cfgReal>, kRequired},
    {u"DocumentRelationSearch", u"Enable", cfgSwitch<&S::documentRelationSearch>},
    {u"DocumentRelationSearch", u"Distance", cfgValue<&S::relationSearchDistance, cfgUnsigned>, kRequired},
    {u"NUpMismatchRotate", u"Enable", cfgSwitch<&S::nupMismatchRotate>},
    {u"NUpMismatchRotate", u"Angle", cfgValue<&S::nupMismatchAngle, angle>, kRequired},
    {u"NUpEjectOnNewSize", u"Enable", cfgSwitch<&S::nupEjectOnNewSize>},
    {u"NUpScaleMedia", u"Enable", cfgSwitch<&S::nupScaleMedia>},
    {u"NUpSingleLayout", u"Enable", cfgSwitch<&S::nupSingleLayout>},
    {u"CollectInsets", u"Enable", cfgSwitch<&S::collectInsets>},
    {u"ObeyDiscards", u"Enable", cfgSwitch<&S::obeyDiscards>},
    {u"WmZoom", u"Enable", cfgSwitch<&S::wmZoom>},
    {u"WmZoomClip", u"Enable", cfgSwitch<&S::wmZoomClip>},
    {u"ErrorPages", u"Enable", cfgSwitch<&S::errorPages>},
    {u"CheckZipIntegrity", u"Enable", cfgSwitch<&S::checkZipIntegrity>},
    {u"BackingDistribute", u"Enable", cfgSwitch<&S::backingDistribute>},
    {u"BackingDecode", u"Enable", cfgSwitch<&S::backingDecode>},
};

constexpr cfgKey_t kGeneralOptimizations[] = {
    {u"FlattenStrokes", u"Enable", cfgSwitch<&S::flattenStrokes>},
    {u"FlattenOpacity", u"Enable", cfgSwitch<&S::flattenOpacity>},
    {u"FlattenOpacityMask", u"Enable", cfgSwitch<&S::flattenOpacityMask>},
    {u"FlattenLinearGradient", u"Enable", cfgSwitch<&S::flattenLinearGradient>},
    {u"FlattenLinearGradient", u"Granularity", cfgValue<&S::linearGradientGranularity, cfgUnsigned>, kRequired},
    {u"FlattenRadialGradient", u"Enable", cfgSwitch<&S::flattenRadialGradient>},
    {u"FlattenRadialGradient", u"Granularity", cfgValue<&S::radialGradientGranularity, cfgUnsigned>, kRequired},
    {u"FlattenCurves", u"Enable", cfgSwitch<&S::flattenCurves>},
    {u"FlattenCurves", u"Granularity", cfgValue<&S::curveGranularity, cfgUnsigned>, kRequired},
    {u"FlattenThinStrokes", u"Enable", cfgSwitch<&S::flattenThinStrokes>},
    {u"FlattenThinStrokes", u"AbsoluteMin", cfgValue<&S::thinStrokeMin, cfgReal>, kRequired},
    {u"FlattenThinStrokes", u"AbsoluteMax", cfgValue<&S::thinStrokeMax, cfgReal>, kRequired},
    {u"FlattenTinyTilesImg", u"Enable", cfgSwitch<&S::flattenTinyTilesImg>},
    {u"FlattenTinyTilesImg", u"Threshold", cfgValue<&S::tinyTilesImgThreshold, cfgReal>, kRequired},
    {u"FlattenTinyTilesVisBrush", u"Enable", cfgSwitch<&S::flattenTinyTilesVisBrush>},
    {u"FlattenTinyTilesVisBrush", u"Threshold", cfgValue<&S::tinyTilesVisBrushThreshold, cfgReal>, kRequired},
    {u"GlyphsGreek", u"Enable", cfgSwitch<&S::glyphsGreek>},
    {u"GlyphsGreek", u"Threshold", cfgValue<&S::glyphsGreekThreshold, cfgReal>, kRequired},
    {u"GlyphsVectorize", u"Enable", cfgSwitch<&S::glyphsVectorize>},
    {u"GlyphsVectorize", u"Threshold", cfgValue<&S::glyphsVectorizeThreshold, cfgReal>, kRequired},
    {u"ConvertImages", u"Enable", cfgSwitch<&S::convertImages>},
    {u"ConvertImages", u"Wdp", cfgImageTargets<cfgImageFormat::HdPhoto>},
    {u"ConvertImages", u"Tiff", cfgImageTargets<cfgImageFormat::Tiff>},
    {u"ConvertImages", u"Png", cfgImageTargets<cfgImageFormat::Png>},
    {u"ConvertImages", u"Jpeg", cfgImageTargets<cfgImageFormat::Jpeg>},
    {u"SplitTextWatermarks", u"", cfgConstant<&S::splitTextWatermarks, false>, kOptional, isNotEnabled},
};

constexpr cfgKey_t kGeneralRendering[] = {
    {u"Blend", u"ColorSpace", cfgValue<&S::blendColorSpace, cfgWord<kCfgBlendSpaces>>, kRequired},
    {u"Blend", u"Force", cfgSwitch<&S::glyphsForce>, kRequired},
    {u"Glyphs", u"Rasterizer", cfgValue<&S::rasterizer, cfgWord<kCfgRasterizers>>, kRequired},
    {u"Glyphs", u"BoldSimulationEmPercent", cfgValue<&S::boldSimulationEmPercent, cfgReal>, kRequired},
    {u"Glyphs", u"ItalicSimulationShearDegrees", cfgValue<&S::italicSimulationShearDegrees, cfgReal>, kRequired},
    {u"ImageTransform", u"Upscale", cfgValue<&S::upscaleMethod, cfgWord<kCfgResamplers>>, kRequired},
    {u"ImageTransform", u"Downscale", cfgValue<&S::downscaleMethod, cfgWord<kCfgResamplers>>, kRequired},
    {u"ResourceDir", u"Dir", resourceDir},
};

constexpr cfgKey_t kCimOptions[] = {
    {u"AsyncBanding", u"Enable", cfgSwitch<&S::asyncBanding>},
};

constexpr cfgKey_t kCscOptions[] = {
    {u"NoOrient", u"Enable", cfgSwitch<&S::noOrient>},
    {u"NoEmptyRels", u"Enable", cfgSwitch<&S::noEmptyRels>},
    {u"FormattedXml", u"Enable", cfgSwitch<&S::formattedXml>},
    {u"LastRef", u"Enable", cfgSwitch<&S::lastRef>},
    {u"ArchiveLateHeaders", u"Enable", cfgSwitch<&S::archiveLateHeaders>},
    {u"ArchiveCompression", u"Markup", cfgSwitch<&S::archiveCompressMarkup>, kRequired},
    {u"ArchiveCompression", u"Images", cfgSwitch<&S::archiveCompressImages>, kRequired},
    {u"ArchiveCompression", u"Fonts", cfgSwitch<&S::archiveCompressFonts>, kRequired},
    {u"ResourceMgmt", u"Type", cfgValue<&S::resourceMgmtType, cfgWord<kCfgResourceMgmts>>, kRequired},
    {u"ResourceMgmt", u"Size", cfgValue<&S::resourceMgmtSize, cfgUnsigned>, kRequired, cfgIsPageGroup},
    {u"ResourceMemoryLimit", u"Max", cfgValue<&S::resourceMemory, cfgUnsigned>, kRequired},
    {u"Interleave", u"Order", cfgValue<&S::interleaveOrder, cfgWord<kCfgInterleaves>>, kRequired},
    {u"RenderMasking", u"Method", cfgValue<&S::renderMaskingMethod, cfgWord<kMaskings>>, kRequired},
};

constexpr cfgKey_t kCscOptimizations[] = {
    {u"FlattenPage", u"Enable", cfgSwitch<&S::flattenPage>},
    {u"ScanlineCollection", u"Enable", cfgSwitch<&S::scanlineCollection>},
    {u"ScanlineCollection", u"ScanThreshold", cfgValue<&S::scanThreshold, cfgUnsigned>, kRequired},
};

constexpr cfgKey_t kCpsOptions[] = {
    {u"ConvertCFFToType1", u"Enable", cfgSwitch<&S::convertCffToType1>},
    {u"ManualVertPos", u"Enable", cfgSwitch<&S::manualVertPos>},
    {u"FlattenJpeg", u"Enable", cfgSwitch<&S::flattenJpeg>},
    {u"NoBitmasks", u"Enable", cfgSwitch<&S::noBitmasks>},
    {u"DebugOutputBounds", u"Enable", cfgSwitch<&S::debugOutputBounds>},
    {u"DebugInvertRaster", u"Enable", cfgSwitch<&S::debugInvertRaster>},
    {u"DebugWriteBands", u"Enable", cfgSwitch<&S::debugWriteBands>},
    {u"MaxPathTiles", u"Enable", cfgSwitch<&S::maxPathTilesOn>},
    {u"MaxPathTiles", u"MaxTiles", cfgValue<&S::maxPathTiles, cfgUnsigned>, kRequired},
    {u"MaxGlyphTiles", u"Enable", cfgSwitch<&S::maxGlyphTilesOn>},
    {u"MaxGlyphTiles", u"MaxTiles", cfgValue<&S::maxGlyphTiles, cfgUnsigned>, kRequired},
};

constexpr cfgKey_t kCpsOptimizations[] = {
    {u"UseLZWCompression", u"Enable", cfgSwitch<&S::compression>},
    {u"NoDataNewlines", u"Enable", cfgSwitch<&S::noDataNewlines>},
};

constexpr cfgKey_t kCxlOptions[] = {
    {u"NoBitmasks", u"Enable", cfgSwitch<&S::noBitmasksAlt>},
    {u"DebugOutputBounds", u"Enable", cfgSwitch<&S::debugOutputBoundsAlt>},
    {u"DebugInvertRaster", u"Enable", cfgSwitch<&S::debugInvertRasterAlt>},
    {u"DebugWriteBands", u"Enable", cfgSwitch<&S::debugWriteBandsAlt>},
};

constexpr cfgKey_t kCxlOptimizations[] = {
    {u"JpegCompression", u"Enable", cfgSwitch<&S::jpegCompression>},
    {u"JpegCompression", u"Level", cfgValue<&S::jpegLevel, cfgUnsigned>, kRequired},
};

constexpr cfgKey_t kBackends[] = {
    {u"Csc", u"", cfgConstant<&S::backendKind, cfgBackendKind::Xps>},
    {u"Cim", u"", cfgConstant<&S::backendKind, cfgBackendKind::Image>},
    {u"Cps", u"", cfgConstant<&S::backendKind, cfgBackendKind::PostScript>},
    {u"Cxl", u"", cfgConstant<&S::backendKind, cfgBackendKind::Pcl6>},
};

constexpr std::pair<cmnStringView, cfgKeys> kGroups[] = {
    {u"", kBackends},
    {u"General/Features/", kGeneralFeatures},
    {u"General/Options/", kGeneralOptions},
    {u"General/Optimizations/", kGeneralOptimizations},
    {u"General/Rendering/", kGeneralRendering},
    {u"Cim/Options/", kCimOptions},
    {u"Csc/Options/", kCscOptions},
    {u"Csc/Optimizations/", kCscOptimizations},
    {u"Cps/Options/", kCpsOptions},
    {u"Cps/Optimizations/", kCpsOptimizations},
    {u"Cxl/Options/", kCxlOptions},
    {u"Cxl/Optimizations/", kCxlOptimizations},
};

}  // namespace

cfgSettings_t cfgUPDF2::DefaultSettings() {
    S settings;
    settings.backendKind = cfgBackendKind::Image;
    settings.rasterizer = cfgRasterizer::Gdi;
    settings.resolutionX = settings.resolutionY = 0;
    settings.memBand = settings.memInput = settings.memOutput = settings.memPool = settings.resourceMemory = 0;
    settings.texturePool = 2'048'000;
    settings.tinyTilesImgThreshold = settings.tinyTilesVisBrushThreshold = 0;
    settings.archiveCompressFonts = settings.archiveCompressImages = false;
    settings.maxGlyphTilesOn = settings.maxPathTilesOn = false;
    settings.maxPathPoints = 0;
    settings.jpegLevel = 0;
    return settings;
}

bool cfgUPDF2::_setting(cmnStringView group, cmnStringView element, const xmlAttributes& attributes) {
    if (group == u"General/Memory/") {
        return element != u"Scheme" || schemes_.offer(attributes, kRequired, settings_);
    }
    const auto apply = [&](cfgKeys keys) { return cfgKeysApply(keys, element, attributes, settings_); };
    for (const auto& [name, keys] : kGroups) {
        if (group == name) {
            return apply(keys) && (group != u"General/Features/" || apply(cfgFeatureKeys()));
        }
    }
    return true;
}
