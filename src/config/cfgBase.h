/*
 * Holds the configuration of a job and answers what other code asks of it. Derived classes can
 * fill the protected settings and font tables, and call _printerDataLoad() to add the values
 * stored with the printer. The getters read settings_ afresh on each call, so a setter takes
 * effect at once. Some do more than read: the memory sizes replace 0, the font lookups search
 * their tables, and paperMargins() combines the virtual _border() with the turning of areas
 * defined ahead of the class.
 */
#pragma once

#include <unordered_map>
#include <vector>

#include "common/cmnFlags.h"
#include "common/cmnGeometry.h"
#include "config/cfgPaperOffsets.h"
#include "config/cfgSettings.h"

// Only pointers to these two are passed on here, so users of this header need no definition of
// them.
struct palPrinter;
struct palToken;

// The numbering matters: bit 0 tells landscape from portrait, and cfgQuarterTurned() relies on it.
enum class cfgOrientation : uint32_t { Portrait, Landscape, ReversePortrait, ReverseLandscape };

// The reversed form counts as well, since a half turn leaves the sides of the page as they are.
constexpr bool cfgIsLandscape(cfgOrientation orientation) {
    return orientation == cfgOrientation::Landscape || orientation == cfgOrientation::ReverseLandscape;
}

// Flips bit 0, which pairs Portrait (0) with Landscape (1) and ReversePortrait (2) with
// ReverseLandscape (3). Applied twice, it gives back the orientation it started from.
constexpr cfgOrientation cfgQuarterTurned(cfgOrientation orientation) {
    return cfgOrientation(uint32_t(orientation) ^ 1);
}

// An area of a portrait sheet that is `height` high, as a landscape page on that sheet sees it.
constexpr cmnRectF_t cfgTurnArea(const cmnRectF_t& area, float height) {
    // The sheet's bottom edge becomes the page's left one. With a height of 1056, the area 10, 20,
    // 800, 1000 (left, top, right, bottom) turns into 56, 10, 1036, 800.
    return {height - area.bottom, area.left, height - area.top, area.right};
}

// An area of a sheet that is turned upside down.
constexpr cmnRectF_t cfgHalfTurnArea(const cmnRectF_t& area, cmnPoint_t size) {
    // Opposite edges trade places, which keeps left below right and top below bottom. On a sheet
    // of 816 by 1056, the area 10, 20, 800, 1000 becomes 16, 56, 806, 1036.
    return {size.x - area.right, size.y - area.bottom, size.x - area.left, size.y - area.top};
}

// Each value is a bit of its own, so that flags can be combined; a new one needs an unused bit.
enum class cfgCallerFlag : uint64_t { IgnorePartTickets = 0x1, ForceGray = 0x2 };
CMN_FLAGS(cfgCallerFlag)

// What the caller of the filter asks for beyond the configuration file. The texts outlive the job.
struct cfgCallerInfo_t {
    cmnFlags<cfgCallerFlag> flags;
    const char16_t* overrideTicket = nullptr;  // a PrintTicket file that wins over every ticket of the job
    const char16_t* outputModule = nullptr;    // null: the printer driver's own
};
// Three words of 8 bytes with no padding: a further field breaks this, and so does a build with
// 32-bit pointers.
static_assert(sizeof(cfgCallerInfo_t) == 3 * sizeof(uint64_t));

// Whom a job is printed for, and on what. The printer and the token may be null, and outlive the job.
struct cfgEnvironment_t {
    // The name is a copy of its own, unlike the two pointers below, which are borrowed.
    cmnString printerName;
    const palPrinter* printer = nullptr;
    const palToken* token = nullptr;
    cfgCallerInfo_t caller;
};

// Bits again, as a query may leave out several properties at once. There is none for the face
// name, which has to match.
enum class cfgDevFontIgnore : uint32_t { CharacterSet = 0x1, Bold = 0x2, Italic = 0x4, SymbolSet = 0x8 };
CMN_FLAGS(cfgDevFontIgnore)

// A font of the device, or a query for one.
struct cfgDevFont {
    // Not compared by deviceFontFind(), so in a query it has no effect.
    cmnString deviceId;
    cmnString faceName;
    cmnString characterSet;
    bool bold = false;
    bool italic = false;
    uint16_t symbolSet = 0;
    cmnFlags<cfgDevFontIgnore> ignore;  // of a query: what need not match
};

// The driver's settings for one job; cfgLoad() reads them from a file. Constructed directly, it has the default of
// every setting and no printer data. It has no lock: only the job's thread calls a setter.
class cfgBase {
public:
    // Takes over the environment but does not read the printer's data; that waits for a derived
    // class to call _printerDataLoad().
    explicit cfgBase(cfgEnvironment_t environment = {}) : environment_(std::move(environment)) {}
    virtual ~cfgBase() = default;
    // A copy made through the base would lose the derived part, and with it an overridden
    // _border().
    cfgBase(const cfgBase&) = delete;
    cfgBase& operator=(const cfgBase&) = delete;

    // Gives direct access for changing any setting, including those without a setter. No value is
    // checked on the way in.
    cfgSettings_t& settings() { return settings_; }
    const cfgSettings_t& settings() const { return settings_; }

    // These return references into this object, so they must not be kept longer than it lives.
    const cfgCallerInfo_t& callerInfo() const { return environment_.caller; }
    const cmnString& printerName() const { return environment_.printerName; }
    const palPrinter* printerHandle() const { return environment_.printer; }
    const palToken* userToken() const { return environment_.token; }
    // The same token as userToken(), under a second name.
    const palToken* securityToken() const { return userToken(); }

    // The printable part of a sheet, in 1/96 inch. `size` has the smaller side first; with `turn`, the area of a
    // landscape page is given in that page's own coordinates.
    cmnRectF_t paperMargins(cmnPoint_t size, cfgOrientation orientation, bool turn, bool borderless) const;

    // The device font that stands for a face, or null.
    const cmnString* deviceFontName(const cmnString& face) const;
    // Null when nothing matches. The result points into deviceFonts_, so adding fonts there can
    // invalidate it.
    const cfgDevFont* deviceFontFind(const cfgDevFont& query) const;
    // The larger of the two counts and not their sum: 3 names from the file and 5 from the printer
    // give 5. Repeated faces are counted each time they are added.
    uint32_t deviceFontCount() const { return std::max(fileFonts_.added, printerFonts_.added); }
    // Counts the full descriptions that deviceFontFind() searches, which are kept apart from the
    // name tables counted above.
    uint32_t deviceFontDescCount() const { return uint32_t(deviceFonts_.size()); }
    const cmnString& fontMetricsFile() const { return settings_.fontMetricsFile; }

    // Empty when the file names none.
    const cmnString& resourceDir() const { return settings_.resourceDir; }

    // These three are never too small to work with: 0 stands for the default.
    uint32_t memInput() const;
    // Unlike memInput(), this and memPool() raise no small value; they replace 0 and return
    // anything else as it is set.
    uint32_t memOutput() const;
    uint32_t memPool() const;

    // Whatever is not one of the two gradients gets the curve setting, and so would a kind added
    // later.
    uint32_t flattenGranularity(cfgGranularity of) const {
        return of == cfgGranularity::LinearGradient   ? settings_.linearGradientGranularity
               : of == cfgGranularity::RadialGradient ? settings_.radialGradientGranularity
                                                      : settings_.curveGranularity;
    }
    // The source is not None; the preference runs from 0 to 4.
    cfgImageFormat imageConvertTarget(cfgImageFormat source, size_t preference) const {
        // The format's number is the index of its row, so the order of imageTargets has to follow
        // the numbering of cfgImageFormat.
        return settings_.imageTargets.at(size_t(source)).formats.at(preference);
    }
    // Has no setting of its own: lastRefSet() changes this answer together with lastRef().
    bool releaseOnLastRef() const { return lastRef(); }

    // From here to the setters, the getters return the stored value with no default put in for 0
    // and no check against related settings.
    bool featureBindingShift() const { return settings_.featureBindingShift; }
    bool featureBooklet() const { return settings_.featureBooklet; }
    bool featureDocCollate() const { return settings_.featureDocCollate; }
    bool featureDocCopyCount() const { return settings_.featureDocCopyCount; }
    bool featureEpd() const { return settings_.featureEpd; }
    bool featureExceptions() const { return settings_.featureExceptions; }
    bool featureInterleaves() const { return settings_.featureInterleaves; }
    bool featureJobCollate() const { return settings_.featureJobCollate; }
    bool featureJobCopyCount() const { return settings_.featureJobCopyCount; }
    bool featureMirrorImage() const { return settings_.featureMirrorImage; }
    bool featureNUp() const { return settings_.featureNUp; }
    bool featureOverlays() const { return settings_.featureOverlays; }
    bool featurePageCopyCount() const { return settings_.featurePageCopyCount; }
    bool featurePageOrder() const { return settings_.featurePageOrder; }
    bool featurePoster() const { return settings_.featurePoster; }
    bool featureScaling() const { return settings_.featureScaling; }
    bool featureWatermarks() const { return settings_.featureWatermarks; }
    bool featureZelCovers() const { return settings_.featureZelCovers; }

    bool nupEjectOnNewSize() const { return settings_.nupEjectOnNewSize; }
    bool nupMismatchRotate() const { return settings_.nupMismatchRotate; }
    int32_t nupMismatchAngle() const { return settings_.nupMismatchAngle; }
    bool nupScaleMedia() const { return settings_.nupScaleMedia; }
    bool nupSingleLayout() const { return settings_.nupSingleLayout; }
    bool splitTextWatermarks() const { return settings_.splitTextWatermarks; }
    bool wmZoom() const { return settings_.wmZoom; }
    bool wmZoomClip() const { return settings_.wmZoomClip; }

    // Can change after loading through backendKindSet(), so a copy kept by a caller may fall
    // behind.
    cfgBackendKind backendKind() const { return settings_.backendKind; }
    bool asyncBanding() const { return settings_.asyncBanding; }
    bool backingDecode() const { return settings_.backingDecode; }
    bool backingDistribute() const { return settings_.backingDistribute; }
    bool checkZipIntegrity() const { return settings_.checkZipIntegrity; }
    bool documentRelationSearch() const { return settings_.documentRelationSearch; }
    // Returned whether or not documentRelationSearch() is on, so a caller has to ask both.
    uint32_t relationSearchDistance() const { return settings_.relationSearchDistance; }
    bool errorPages() const { return settings_.errorPages; }
    bool obeyDiscards() const { return settings_.obeyDiscards; }

    // No default stands in for 0 here, in contrast to memInput(), memOutput() and memPool().
    uint32_t memBand() const { return settings_.memBand; }
    uint32_t colorNodes() const { return settings_.colorNodes; }
    uint32_t textureNodes() const { return settings_.textureNodes; }
    uint32_t texturePool() const { return settings_.texturePool; }
    // In bytes. The printer's "Memory" value, which is in megabytes, replaces the setting when it
    // is present.
    uint32_t resourceMemory() const { return settings_.resourceMemory; }

    uint32_t resolutionX() const { return settings_.resolutionX; }
    uint32_t resolutionY() const { return settings_.resolutionY; }
    cfgBlendSpace blendColorSpace() const { return settings_.blendColorSpace; }
    bool glyphsForce() const { return settings_.glyphsForce; }
    cfgResample upscaleMethod() const { return settings_.upscaleMethod; }
    cfgResample downscaleMethod() const { return settings_.downscaleMethod; }
    cfgRasterizer rasterizer() const { return settings_.rasterizer; }
    float boldSimulationEmPercent() const { return settings_.boldSimulationEmPercent; }
    float italicSimulationShearDegrees() const { return settings_.italicSimulationShearDegrees; }

    bool collectInsets() const { return settings_.collectInsets; }
    bool convertImages() const { return settings_.convertImages; }
    bool flattenCurves() const { return settings_.flattenCurves; }
    bool flattenLinearGradient() const { return settings_.flattenLinearGradient; }
    bool flattenRadialGradient() const { return settings_.flattenRadialGradient; }
    bool flattenOpacity() const { return settings_.flattenOpacity; }
    bool flattenOpacityMask() const { return settings_.flattenOpacityMask; }
    bool flattenStrokes() const { return settings_.flattenStrokes; }
    bool flattenThinStrokes() const { return settings_.flattenThinStrokes; }
    bool flattenTinyTilesImg() const { return settings_.flattenTinyTilesImg; }
    bool flattenTinyTilesVisBrush() const { return settings_.flattenTinyTilesVisBrush; }
    bool glyphsGreek() const { return settings_.glyphsGreek; }
    bool glyphsVectorize() const { return settings_.glyphsVectorize; }
    // The two limits are stored apart from the flattenThinStrokes() switch, and are returned even
    // when that is off.
    float thinStrokeMin() const { return settings_.thinStrokeMin; }
    float thinStrokeMax() const { return settings_.thinStrokeMax; }
    // Each threshold from here on goes with a switch of a similar name above, which the getter
    // does not consult.
    float tinyTilesImgThreshold() const { return settings_.tinyTilesImgThreshold; }
    float tinyTilesVisBrushThreshold() const { return settings_.tinyTilesVisBrushThreshold; }
    float glyphsGreekThreshold() const { return settings_.glyphsGreekThreshold; }
    float glyphsVectorizeThreshold() const { return settings_.glyphsVectorizeThreshold; }

    uint32_t deviceFontNameId() const { return settings_.deviceFontNameId; }
    uint32_t fontMetricsOffset() const { return settings_.fontMetricsOffset; }

    bool archiveCompressFonts() const { return settings_.archiveCompressFonts; }
    bool archiveCompressImages() const { return settings_.archiveCompressImages; }
    bool archiveCompressMarkup() const { return settings_.archiveCompressMarkup; }
    bool archiveLateHeaders() const { return settings_.archiveLateHeaders; }
    bool formattedXml() const { return settings_.formattedXml; }
    bool lastRef() const { return settings_.lastRef; }
    bool noEmptyRels() const { return settings_.noEmptyRels; }
    bool noOrient() const { return settings_.noOrient; }
    bool flattenPage() const { return settings_.flattenPage; }
    bool scanlineCollection() const { return settings_.scanlineCollection; }
    uint32_t scanThreshold() const { return settings_.scanThreshold; }
    cfgInterleave interleaveOrder() const { return settings_.interleaveOrder; }
    cfgMasking renderMaskingMethod() const { return settings_.renderMaskingMethod; }
    cfgResourceMgmt resourceMgmtType() const { return settings_.resourceMgmtType; }
    uint32_t resourceMgmtSize() const { return settings_.resourceMgmtSize; }

    bool compression() const { return settings_.compression; }
    bool noDataNewlines() const { return settings_.noDataNewlines; }
    bool convertCffToType1() const { return settings_.convertCffToType1; }
    bool flattenJpeg() const { return settings_.flattenJpeg; }
    bool manualVertPos() const { return settings_.manualVertPos; }
    bool noBitmasks() const { return settings_.noBitmasks; }
    bool debugInvertRaster() const { return settings_.debugInvertRaster; }
    bool debugOutputBounds() const { return settings_.debugOutputBounds; }
    bool debugWriteBands() const { return settings_.debugWriteBands; }
    bool maxGlyphTilesOn() const { return settings_.maxGlyphTilesOn; }
    bool maxPathTilesOn() const { return settings_.maxPathTilesOn; }
    // Returned even while maxGlyphTilesOn() is false, so the limit means nothing without that
    // switch; the same goes for maxPathTiles() and maxPathTilesOn().
    uint32_t maxGlyphTiles() const { return settings_.maxGlyphTiles; }
    uint32_t maxPathTiles() const { return settings_.maxPathTiles; }
    uint32_t maxPathPoints() const { return settings_.maxPathPoints; }

    bool jpegCompression() const { return settings_.jpegCompression; }
    uint8_t jpegLevel() const { return settings_.jpegLevel; }
    // The four Alt settings are stored separately from their namesakes above, and changing one
    // leaves the other as it was.
    bool noBitmasksAlt() const { return settings_.noBitmasksAlt; }
    bool debugInvertRasterAlt() const { return settings_.debugInvertRasterAlt; }
    bool debugOutputBoundsAlt() const { return settings_.debugOutputBoundsAlt; }
    bool debugWriteBandsAlt() const { return settings_.debugWriteBandsAlt; }

    // The setters store what they are given. This one and the next are not compared with each
    // other, so keeping the minimum and maximum in order is up to the caller.
    void thinStrokeMinSet(float value) { settings_.thinStrokeMin = value; }
    void thinStrokeMaxSet(float value) { settings_.thinStrokeMax = value; }
    void backendKindSet(cfgBackendKind value) { settings_.backendKind = value; }
    void collectInsetsSet(bool value) { settings_.collectInsets = value; }
    void featureDocCollateSet(bool value) { settings_.featureDocCollate = value; }
    void featurePageCopyCountSet(bool value) { settings_.featurePageCopyCount = value; }
    void featureNUpSet(bool value) { settings_.featureNUp = value; }
    void featureOverlaysSet(bool value) { settings_.featureOverlays = value; }
    void featureScalingSet(bool value) { settings_.featureScaling = value; }
    void featureWatermarksSet(bool value) { settings_.featureWatermarks = value; }
    void flattenLinearGradientSet(bool value) { settings_.flattenLinearGradient = value; }
    void flattenRadialGradientSet(bool value) { settings_.flattenRadialGradient = value; }
    void flattenOpacitySet(bool value) { settings_.flattenOpacity = value; }
    void flattenOpacityMaskSet(bool value) { settings_.flattenOpacityMask = value; }
    // Affects markup alone; fonts and images have settings of their own, which have no setter here
    // and are reached through settings().
    void archiveCompressMarkupSet(bool value) { settings_.archiveCompressMarkup = value; }
    void archiveLateHeadersSet(bool value) { settings_.archiveLateHeaders = value; }
    void formattedXmlSet(bool value) { settings_.formattedXml = value; }
    void lastRefSet(bool value) { settings_.lastRef = value; }
    // Only a UPD description has this setting.
    virtual void flattenPageSet(bool) {}

protected:
    // Device font names by face; of two entries for a face the later one holds.
    struct FontNames_t {
        // Keyed by the exact face name, with no folding of case in the lookup.
        std::unordered_map<cmnString, cmnString> names;
        // Goes up with each add(), even when the face was already there and just its device name
        // is replaced.
        uint32_t added = 0;

        void add(cmnStringView face, cmnStringView deviceName);
    };

    // `paper` is the sheet's size in whole 0.1 mm.
    virtual cfgBorder_t _border(cmnPoint_t paper, cfgOrientation orientation) const;
    // Takes the printer data values that both kinds of file leave to it: "Memory", "FontSubs" and "Margin".
    void _printerDataLoad();

    // Protected, so that a derived class can fill it directly. Values set here before
    // _printerDataLoad() runs can be replaced by the printer's, as resourceMemory is.
    cfgSettings_t settings_;
    // Searched before printerFonts_, so a name from here hides the printer's name for the same
    // face.
    FontNames_t fileFonts_;
    // The order counts: when several fonts fit a query, the one nearest the end is found.
    std::vector<cfgDevFont> deviceFonts_;
    // Filled from the printer's "Margin" value. The _border() of this class does not look at it
    // and answers from settings_ alone.
    cfgPaperOffsets paperOffsets_;

private:
    cfgEnvironment_t environment_;
    // Private, because _printerDataLoad() is what fills it; derived classes add their names to
    // fileFonts_.
    FontNames_t printerFonts_;
};
