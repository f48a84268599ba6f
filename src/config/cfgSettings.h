#pragma once

#include <array>
#include <cstdint>

#include "common/cmnString.h"

enum class cfgBackendKind : uint32_t { Xps, Image, PostScript, Pcl6 };
enum class cfgResample : uint32_t { NearestNeighbor, Bilinear, Bicubic };
enum class cfgResourceMgmt : uint32_t { None, PageGroup, Global };
enum class cfgImageFormat : uint32_t { HdPhoto, Tiff, Png, Jpeg, None };
enum class cfgBlendSpace : uint32_t { sRGB, scRGB };
enum class cfgRasterizer : uint32_t { Engine, Gdi };
enum class cfgInterleave : uint32_t { Before, After };
enum class cfgMasking : uint32_t { Brush, Image };
enum class cfgGranularity : uint32_t { LinearGradient, RadialGradient, Curves };

inline constexpr uint32_t kCfgUnlimited = 0xFFFFFFFF;

// The formats to convert an image to, best first.
struct cfgImageTargets_t {
    std::array<cfgImageFormat, 5> formats{cfgImageFormat::None, cfgImageFormat::None, cfgImageFormat::None,
                                          cfgImageFormat::None, cfgImageFormat::None};
    bool operator==(const cfgImageTargets_t&) const = default;
};

// Every scalar setting of the filter. The initial values are those of a driver without a configuration file.
struct cfgSettings_t {
    // PrintTicket features that the filter carries out itself instead of leaving them to the device.
    bool featureBindingShift = false;
    bool featureBooklet = false;
    bool featureDocCollate = false;
    bool featureDocCopyCount = false;
    bool featureEpd = false;
    bool featureExceptions = false;
    bool featureInterleaves = false;
    bool featureJobCollate = false;
    bool featureJobCopyCount = false;
    bool featureMirrorImage = false;
    bool featureNUp = false;
    bool featureOverlays = false;
    bool featurePageCopyCount = false;
    bool featurePageOrder = false;
    bool featurePoster = false;
    bool featureScaling = false;
    bool featureWatermarks = false;
    bool featureZelCovers = false;

    // Layout.
    bool nupEjectOnNewSize = false;
    bool nupMismatchRotate = false;
    int32_t nupMismatchAngle = 0;  // degrees
    bool nupScaleMedia = false;
    bool nupSingleLayout = false;
    bool splitTextWatermarks = true;
    bool wmZoom = false;
    bool wmZoomClip = false;

    // Job processing.
    cfgBackendKind backendKind = cfgBackendKind::Xps;
    bool asyncBanding = false;
    bool backingDecode = true;
    bool backingDistribute = false;
    bool checkZipIntegrity = false;
    bool documentRelationSearch = false;
    uint32_t relationSearchDistance = kCfgUnlimited;
    bool errorPages = false;
    bool obeyDiscards = false;

    // Memory, in bytes unless counted in nodes.
    uint32_t memBand = 4 << 20;
    uint32_t memInput = 4096;
    uint32_t memOutput = 256 << 10;
    uint32_t memPool = 64 << 20;
    uint32_t colorNodes = 1024;
    uint32_t textureNodes = 0;       // 0: no limit
    uint32_t texturePool = 2 << 20;  // 0: no texture cache
    uint32_t resourceMemory = kCfgUnlimited;

    // Rendering.
    uint32_t resolutionX = 600;  // dpi
    uint32_t resolutionY = 600;
    cfgBlendSpace blendColorSpace = cfgBlendSpace::sRGB;
    bool glyphsForce = false;  // blendColorSpace holds whatever the page's ticket says
    cfgResample upscaleMethod = cfgResample::NearestNeighbor;
    cfgResample downscaleMethod = cfgResample::NearestNeighbor;
    cfgRasterizer rasterizer = cfgRasterizer::Engine;
    float boldSimulationEmPercent = 2;
    float italicSimulationShearDegrees = 20;

    // Optimisations.
    bool collectInsets = false;
    bool convertImages = false;
    bool flattenCurves = false;
    bool flattenLinearGradient = false;
    bool flattenRadialGradient = false;
    bool flattenOpacity = false;
    bool flattenOpacityMask = false;
    bool flattenStrokes = false;
    bool flattenThinStrokes = false;
    bool flattenTinyTilesImg = false;
    bool flattenTinyTilesVisBrush = false;
    bool glyphsGreek = false;
    bool glyphsVectorize = false;
    float thinStrokeMin = 0;  // 1/96 inch
    float thinStrokeMax = 0;
    float tinyTilesImgThreshold = 1.28f;  // 1/96 inch
    float tinyTilesVisBrushThreshold = 1.28f;
    float glyphsGreekThreshold = 0;  // em size in device pixels
    float glyphsVectorizeThreshold = 0;
    uint32_t linearGradientGranularity = 0;
    uint32_t radialGradientGranularity = 0;
    uint32_t curveGranularity = 0;

    // Device fonts.
    uint32_t deviceFontNameId = 4;  // the naming-table entry that is matched
    uint32_t fontMetricsOffset = 0;

    // Writing XPS.
    bool archiveCompressFonts = true;
    bool archiveCompressImages = true;
    bool archiveCompressMarkup = true;
    bool archiveLateHeaders = true;
    bool formattedXml = false;
    bool lastRef = false;
    bool noEmptyRels = false;
    bool noOrient = false;
    bool flattenPage = false;
    bool scanlineCollection = false;
    uint32_t scanThreshold = 0;
    cfgInterleave interleaveOrder = cfgInterleave::Before;  // of a page's resources, relative to its markup
    cfgMasking renderMaskingMethod = cfgMasking::Brush;
    cfgResourceMgmt resourceMgmtType = cfgResourceMgmt::None;
    uint32_t resourceMgmtSize = kCfgUnlimited;

    // Writing PostScript.
    bool compression = false;
    bool noDataNewlines = false;
    bool convertCffToType1 = false;
    bool flattenJpeg = false;
    bool manualVertPos = false;
    bool noBitmasks = false;
    bool debugInvertRaster = false;
    bool debugOutputBounds = false;
    bool debugWriteBands = false;
    bool maxGlyphTilesOn = true;
    bool maxPathTilesOn = true;
    uint32_t maxGlyphTiles = kCfgUnlimited;
    uint32_t maxPathTiles = kCfgUnlimited;
    uint32_t maxPathPoints = kCfgUnlimited;

    // Writing PCL 6.
    bool jpegCompression = false;
    uint8_t jpegLevel = 75;
    bool noBitmasksAlt = false;
    bool debugInvertRasterAlt = false;
    bool debugOutputBoundsAlt = false;
    bool debugWriteBandsAlt = false;

    // The unprintable border of a sheet that the device says nothing else about, in 1/96 inch.
    float paperOffsetLeft = 0;
    float paperOffsetTop = 0;
    float paperOffsetRight = 0;
    float paperOffsetBottom = 0;

    std::array<cfgImageTargets_t, 4> imageTargets;  // by source format
    cmnString fontMetricsFile;
    cmnString resourceDir;

    bool operator==(const cfgSettings_t&) const = default;
};
