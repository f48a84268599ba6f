/*
 * Holds the table that ties each feature id to its keyword, node kind, reader and, for plain
 * choices, its option names. Going in, ptFeatureRowOf finds the row for a ticket node by kind and
 * name, and the row's reader builds the typed element from a ptSource_t. Going back, ptFeatureRow
 * finds a row by id, which is how ptElement gets its keyword and ptChoice its options. The table
 * is constant data, so neither lookup needs any setup, but its rows must stay in the order of
 * ptFeatureId because the second one indexes it.
 */
#include "printticket/ptFeatureTable.h"

#include "printticket/features/ptColorFeatures.h"
#include "printticket/features/ptDeviceData.h"
#include "printticket/features/ptDocumentException.h"
#include "printticket/features/ptLayoutFeatures.h"
#include "printticket/features/ptPageFeatures.h"
#include "printticket/features/ptSimpleFeatures.h"

namespace {

using enum ptFeatureId;
using enum ptNodeType;

// Wraps a constructor in a plain function, since a constructor's address cannot be stored in a
// row. The instances share one signature, and an exception from the constructor passes through to
// the caller.
template <class Element>
std::unique_ptr<ptElement> read(const ptSource_t& source) {
    return std::make_unique<Element>(source);
}

// The class to build depends on the node's Option and the base is abstract, so read<> cannot serve
// here.
std::unique_ptr<ptElement> readWatermark(const ptSource_t& source) { return ptPageWatermark::create(source); }

// A switch has its "off" first.
constexpr ptKey kBlackText[] = {ptZel(u"None"), ptZel(u"BlackText")};
constexpr ptKey kBorderless[] = {ptPsk(u"None"), ptPsk(u"Borderless")};
// Shared by the document and the job row. The position is what ptChoice::value() answers, so 1
// means collated in both; reordering a list changes the meaning of that number for its callers.
constexpr ptKey kCollate[] = {ptPsk(u"Uncollated"), ptPsk(u"Collated")};
constexpr ptKey kForceFront[] = {ptPsk(u"None"), ptPsk(u"ForceFrontSide")};
// Unlike a plain switch this has two "on" values: 1 mirrors the width and 2 the height.
constexpr ptKey kMirror[] = {ptPsk(u"None"), ptPsk(u"MirrorImageWidth"), ptPsk(u"MirrorImageHeight")};
constexpr ptKey kNegative[] = {ptPsk(u"None"), ptPsk(u"Negative")};
constexpr ptKey kOffOn[] = {ptPsk(u"Off"), ptPsk(u"On")};
// The values run Portrait 0, Landscape 1, ReversePortrait 2, ReverseLandscape 3, so adding 2 to
// either of the first two gives its reverse.
constexpr ptKey kOrientation[] = {ptPsk(u"Portrait"), ptPsk(u"Landscape"), ptPsk(u"ReversePortrait"),
                                  ptPsk(u"ReverseLandscape")};
constexpr ptKey kPageOrder[] = {ptPsk(u"Standard"), ptPsk(u"Reverse")};
// Before is 1 and After is 2, so BeforeAndAfter, at 3, has the bits of both.
constexpr ptKey kPsControlD[] = {ptZel(u"None"), ptZel(u"Before"), ptZel(u"After"), ptZel(u"BeforeAndAfter")};
constexpr ptKey kPsErrorPage[] = {ptZel(u"None"), ptZel(u"PrintErrorPage")};
// Its row uses kAnyNamespace: an option matches by local name alone, and toXml writes it back
// under the key listed here, whatever namespace it was read with.
constexpr ptKey kPsFormat[] = {ptZel(u"Normal"), ptZel(u"EncapsulatedPostScript"),
                               ptZel(u"DocumentStructuringConventions"), ptZel(u"TaggedBinaryControlProtocol")};
constexpr ptKey kRotate[] = {ptZel(u"NoRotation"), ptZel(u"Rotate180")};

// A new feature needs a row at the place of its id. The kind is part of the match, so a Feature
// named like a ParameterInit row is not recognised. The last field matters to rows read as
// ptChoice, which looks its names up here; the other features shown with options, such as
// PageOutputColor, keep their lists beside their class, and their rows leave the field empty. A
// list given without a rule gets kUsual. Several ids may share one reader, as the command data
// rows do, because the id reaches the element through ptSource_t.
constexpr ptFeatureRow_t kRows[kPtFeatureCount] = {
    {DocumentBinding, ptPsk(u"DocumentBinding"), Feature, read<ptBinding>},
    {DocumentCollate, ptPsk(u"DocumentCollate"), Feature, read<ptChoice>, {kCollate}},
    {DocumentCopiesAllPages, ptPsk(u"DocumentCopiesAllPages"), ParameterInit, read<ptIntegerFeature>},
    {DocumentCoverBack, ptZel(u"DocumentCoverBack"), Feature, read<ptZelCover>},
    {DocumentCoverFront, ptZel(u"DocumentCoverFront"), Feature, read<ptZelCover>},
    {DocumentPageRanges, ptPsk(u"DocumentPageRanges"), ParameterInit, read<ptDocumentPageRanges>},
    {DocumentDuplex, ptPsk(u"DocumentDuplex"), Feature, read<ptDuplex>},
    {DocumentNUp, ptPsk(u"DocumentNUp"), Feature, read<ptNUp>},
    {DocumentInterleaves, ptZel(u"DocumentInterleaves"), Feature, read<ptDocumentInterleaves>},
    {DocumentInputBin, ptPsk(u"DocumentInputBin"), Feature, read<ptMediaFeature<ptInputBin>>},
    {DocumentOverlay, ptZel(u"DocumentOverlay"), Feature, read<ptDocumentOverlay>},
    {JobBindAllDocuments, ptPsk(u"JobBindAllDocuments"), Feature, read<ptBinding>},
    {JobCollateAllDocuments, ptPsk(u"JobCollateAllDocuments"), Feature, read<ptChoice>, {kCollate}},
    {JobCopiesAllDocuments, ptPsk(u"JobCopiesAllDocuments"), ParameterInit, read<ptIntegerFeature>},
    {JobDuplexAllDocumentsContiguously, ptPsk(u"JobDuplexAllDocumentsContiguously"), Feature, read<ptDuplex>},
    {JobInputBin, ptPsk(u"JobInputBin"), Feature, read<ptMediaFeature<ptInputBin>>},
    {JobNUpAllDocumentsContiguously, ptPsk(u"JobNUpAllDocumentsContiguously"), Feature, read<ptNUp>},
    {JobPageOrder, ptPsk(u"JobPageOrder"), Feature, read<ptChoice>, {kPageOrder}},
    {JobEpdPrinterAddress, ptZel(u"JobEpdPrinterAddress"), Property, read<ptJobEpdPrinterAddress>},
    {PageBlackText, ptZel(u"PageBlackText"), Feature, read<ptChoice>, {kBlackText}},
    {PageCopies, ptPsk(u"PageCopies"), ParameterInit, read<ptIntegerFeature>},
    {PageDeviceFontSubstitution, ptPsk(u"PageDeviceFontSubstitution"), Feature, read<ptChoice>, {kOffOn}},
    {PageForceFrontSide, ptPsk(u"PageForceFrontSide"), Feature, read<ptChoice>, {kForceFront}},
    {PageInputBin, ptPsk(u"PageInputBin"), Feature, read<ptMediaFeature<ptInputBin>>},
    {PageMediaSize, ptPsk(u"PageMediaSize"), Feature, read<ptMediaFeature<ptMediaSize>>},
    {PageMediaType, ptPsk(u"PageMediaType"), Feature, read<ptMediaFeature<ptMediaType>>},
    {PageOrientation, ptPsk(u"PageOrientation"), Feature, read<ptChoice>, {kOrientation}},
    {PageOutputColor, ptPsk(u"PageOutputColor"), Feature, read<ptPageOutputColor>},
    {PagePoster, ptPsk(u"PagePoster"), Feature, read<ptPagePoster>},
    {PageResolution, ptPsk(u"PageResolution"), Feature, read<ptPageResolution>},
    {PageScaling, ptPsk(u"PageScaling"), Feature, read<ptPageScaling>},
    {PageWatermark, ptPsk(u"PageWatermark"), Feature, readWatermark},
    {PageSourceColorProfile, ptPsk(u"PageSourceColorProfile"), Feature, read<ptPageSourceColorProfile>},
    {PageDeviceColorSpaceUsage, ptPsk(u"PageDeviceColorSpaceUsage"), Feature, read<ptPageDeviceColorSpaceUsage>},
    {PageDestinationColorProfile, ptPsk(u"PageDestinationColorProfile"), Feature, read<ptPageDestinationColorProfile>},
    {PageBlendColorSpace, ptPsk(u"PageBlendColorSpace"), Feature, read<ptPageBlendColorSpace>},
    {PageBorderless, ptPsk(u"PageBorderless"), Feature, read<ptChoice>, {kBorderless}},
    {PageMirrorImage, ptPsk(u"PageMirrorImage"), Feature, read<ptChoice>, {kMirror}},
    {PageRotate180, ptZel(u"PageRotate180"), Feature, read<ptChoice>, {kRotate}},
    {DocumentMediaException, ptZel(u"DocumentMediaException"), Feature, read<ptMediaException>},
    {DocumentBlankSheetException, ptZel(u"DocumentBlankSheetException"), Feature, read<ptBlankException>},
    {DocumentWatermarkException, ptZel(u"DocumentWatermarkException"), Feature, read<ptWatermarkException>},
    {DocumentOverlayException, ptZel(u"DocumentOverlayException"), Feature, read<ptOverlayException>},
    {PageNegativeImage, ptPsk(u"PageNegativeImage"), Feature, read<ptChoice>, {kNegative}},
    {DocumentPSFormat, ptZel(u"DocumentPSFormat"), Feature, read<ptChoice>, {kPsFormat, ptOptions_t::kAnyNamespace}},
    {DocumentPSContrast, ptZel(u"DocumentPSContrast"), ParameterInit, read<ptIntegerFeature>},
    {DocumentPSBrightness, ptZel(u"DocumentPSBrightness"), ParameterInit, read<ptIntegerFeature>},
    {DocumentPSHalftoneFrequency, ptZel(u"DocumentPSHalftoneFrequency"), ParameterInit, read<ptIntegerFeature>},
    {DocumentPSHalftoneAngle, ptZel(u"DocumentPSHalftoneAngle"), ParameterInit, read<ptIntegerFeature>},
    {DocumentPSControlD,
     ptZel(u"DocumentPSControlD"),
     Feature,
     read<ptChoice>,
     {kPsControlD, ptOptions_t::kAnyNamespace}},
    {DocumentPSErrorPage,
     ptZel(u"DocumentPSErrorPage"),
     Feature,
     read<ptChoice>,
     {kPsErrorPage, ptOptions_t::kAnyNamespace}},
    {DocumentStartPJL, ptZel(u"DocumentStartPJL"), Property, read<ptCommandData>},
    {DocumentEndPJL, ptZel(u"DocumentEndPJL"), Property, read<ptCommandData>},
    {DocumentStartColorCorrectionCommands, ptZel(u"DocumentStartColorCorrectionCommands"), Property,
     read<ptCommandData>},
    {DocumentPageColorCorrectionCommands, ptZel(u"DocumentPageColorCorrectionCommands"), Property, read<ptCommandData>},
    {DocumentTextColorCorrectionCommands, ptZel(u"DocumentTextColorCorrectionCommands"), Property, read<ptCommandData>},
    {DocumentImageColorCorrectionCommands, ptZel(u"DocumentImageColorCorrectionCommands"), Property,
     read<ptCommandData>},
    {DocumentGraphicsColorCorrectionCommands, ptZel(u"DocumentGraphicsColorCorrectionCommands"), Property,
     read<ptCommandData>},
    {DocumentEndOCMData, ptZel(u"DocumentEndOCMData"), Property, read<ptCommandData>},
    {DocumentSheetOCMData, ptZel(u"DocumentSheetOCMData"), Property, read<ptCommandData>},
    {DocumentStartOCMData, ptZel(u"DocumentStartOCMData"), Property, read<ptCommandData>},
};
// Catches a row put out of order at build time; otherwise ptFeatureRow would answer with another
// feature's keyword and options.
static_assert(std::ranges::is_sorted(kRows, {}, &ptFeatureRow_t::id));

// Matches an exception's name, which is the keyword with a number on its end: for
// DocumentMediaException, the name DocumentMediaException12 gives 12. The namespace must be the
// same too.
bool isNumbered(ptKey name, ptKey keyword, uint32_t& number) {
    if (name.ns != keyword.ns || !name.local.starts_with(keyword.local)) {
        return false;
    }
    const cmnStringView digits = name.local.substr(keyword.local.size());
    const auto parsed = cmnParseU32(digits);
    // Written before the last check, so number may have changed even when the answer is false.
    number = parsed.value;
    // The number must take up the whole rest of the name, so DocumentMediaException12a is no
    // match. A value of UINT32_MAX is refused.
    return parsed.length == digits.size() && number != UINT32_MAX;
}

}  // namespace

// Indexes without a search or a range check, so id must be a real feature, below kPtFeatureCount.
const ptFeatureRow_t& ptFeatureRow(ptFeatureId id) { return kRows[size_t(id)]; }

// Answers null when no row fits. The row is part of the constant table, so the pointer stays good
// for the life of the program. number means something only when the row found is an exception.
const ptFeatureRow_t* ptFeatureRowOf(const ptNode& node, uint32_t& number) {
    const ptKey name = node.name.key();
    for (const ptFeatureRow_t& row : kRows) {
        // Exceptions are matched by prefix and number, the rest by the exact key. No exception
        // keyword in the table begins with another, so the order of rows does not decide which one
        // matches.
        if (row.kind == node.kind &&
            (ptIsException(row.id) ? isNumbered(name, row.keyword, number) : name == row.keyword)) {
            return &row;
        }
    }
    return nullptr;
}
