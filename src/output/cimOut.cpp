// The module's start, and the job's structure as the module is told of it.
#include "output/cimOut.h"

#include "common/cmnErrorLog.h"
#include "common/cmnProgress.h"
#include "output/cimMedia.h"
#include "output/cimSideOrder.h"
#include "pipeline/parts/xpsPage.h"
#include "pipeline/xpsConsumer.h"
#include "platform/drvEnvironment.h"
#include "platform/palLog.h"
#include "render/gphBand.h"
#include "render/gphRecords.h"
#include "xaml/xamlFixedPage.h"
#include "xaml/xamlStDraw.h"

namespace {

// A status outside the table becomes Unspecified, so a module's private code still counts as a
// failure. BADQUERY and UNSUPPORTED both end up as Unsupported.
gphOutError errorOf(int32_t status) {
    using enum gphOutError;
    constexpr std::pair<int32_t, gphOutError> kErrors[] = {
        {VNO_ERR_SUCCESS, None},
        {VNO_ERR_BADQUERY, Unsupported},
        {VNO_ERR_OUTOFMEMORY, OutOfMemory},
        {VNO_ERR_INVALIDPARAM, InvalidParam},
        {VNO_ERR_BUFTOOSMALL, BufferTooSmall},
        {VNO_ERR_WRITEFAILURE, WriteFailure},
        {VNO_ERR_BADFILE, BadFile},
        {VNO_ERR_BADPRINTER, BadPrinter},
        {VNO_ERR_CMS, Cms},
        {VNO_ERR_UNSUPPORTED, Unsupported},
        {VNO_ERR_INCOMPATIBLE, Incompatible},
        {VNO_ERR_CANCEL, Cancelled},
        {VNO_ERR_REDRIVE, Redrive},
    };
    const auto* known = std::ranges::find(kErrors, status, &std::pair<int32_t, gphOutError>::first);
    return known != std::end(kErrors) ? known->second : Unspecified;
}

// A ticket's text as a C string, or null.
class OptionalText {
public:
    explicit OptionalText(const cmnString* text) : text_(text ? std::optional(palToUtf8(*text)) : std::nullopt) {}
    // The pointer is good only while this object lives, so the object has to outlast the module
    // call that reads the record.
    const char* get() const { return text_ ? text_->c_str() : nullptr; }

private:
    std::optional<cmnStringA> text_;
};

// Three channels of 16 bits each, the widest pixel that isDrawable() accepts.
constexpr uint32_t kMaxPixelBits = 48;

// The renderer fills the channels of the format's colour space and no others. Only the module knows a space without a
// name; it gets 24-bit RGB unless it converts images itself.
bool isDrawable(const VnoRasterFormat_t& format, const VnoModuleTable& table) {
    const bool wide = format.flags & VNO_FORMAT_16BIT, gray = format.flags & VNO_FORMAT_SGRAY;
    const bool rgb = format.flags & (VNO_FORMAT_SRGB | VNO_FORMAT_SBGR);
    const bool converts = table.imageConvert || table.imageConvertCmm;
    // Depth has to match the channels exactly: 8-bit gray takes 8 bits, 16-bit gray 16, 8-bit RGB
    // 24 and 16-bit RGB 48. A format flagged both gray and RGB counts as RGB. Only a format
    // flagged neither, with a module that converts images, may have another depth up to the
    // maximum. Wide channels also need all three of the listed colour and texture entries.
    return format.bitsPerPixel <= kMaxPixelBits &&
           (!wide || (table.colorConvertCmm && table.textureColorEx && table.textureImageEx)) &&
           ((converts && !rgb && !gray) || format.bitsPerPixel == (gray && !rgb ? 1u : 3u) * (wide ? 16 : 8));
}

VnoRect_t toRecord(const cmnRect_t& rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }

// With a step of 8, 13 becomes 13 - 5 = 8, and 16 stays 16. The step must be positive, which
// adjustRect() checks before it calls.
int32_t roundDown(int32_t value, int32_t step) {
    return cmnSaturate<int32_t>(int64_t(value) - cmnFloorMod(value, step));
}

// Adds the distance to the next multiple: with a step of 8, -13 has the floor remainder 3, so 13
// becomes 16, while 16 has remainder 0 and stays. The sum is made in 64 bits and saturated, so a
// value near the limit cannot wrap round.
int32_t roundUp(int32_t value, int32_t step) {
    return cmnSaturate<int32_t>(value + cmnFloorMod<int64_t>(-int64_t(value), step));
}

}  // namespace

cimOut::cimOut(gphMemMgr& memMgr, cmnStringView modulePath, cmnStream& stream, cfgBase& settings, cmnProgress& progress)
    : gphMemUser(memMgr),
      stream_(stream),
      settings_(settings),
      progress_(progress),
      module_(modulePath, settings.printerName(), this) {
    // The options have to be known before setTraceLevel(), which tests one of them. A failure here
    // does not stop the construction; ask() then leaves the options at zero.
    ask(VNO_QUERY_OPTIONS, answers_.options);
    setTraceLevel();
    // A module that does not know this query passes, because ask() turns BADQUERY into success and
    // keeps the default. Any other failure ends the construction, and module_, already built, is
    // destroyed with the other members.
    if (const int32_t status = ask(VNO_QUERY_CAPS, answers_.caps)) {
        throw cmnException("cimOut::cimOut", "Query of capabilities failed; err: %d", status);
    }
}

void cimOut::setTraceLevel() {
    constexpr uint32_t kDefaultLevel = 0xAA03A8;
    uint32_t level = kDefaultLevel;
    // The printer's own setting wins, and the module is then not asked. Without either, the log
    // keeps the level it has.
    if (const auto setting = drvU32Get(settings_.printerHandle(), settings_.userToken(), u"DebugTrace")) {
        // ask() also answers success when the module does not know the query; level is then still
        // kDefaultLevel, and that is what gets set.
        palLogTraceLevelSet(*setting);
    } else if (wants(VNO_OPTION_TRACE_LEVEL) && ask(VNO_QUERY_TRACE_LEVEL, level) == VNO_ERR_SUCCESS) {
        palLogTraceLevelSet(level);
    }
}

// Success clears an earlier error(), so a caller that has to report an older failure must save it
// before the next module call.
bool cimOut::mapModuleStatus(int32_t status) {
    if (status == VNO_ERR_CANCEL) {
        progress_.cancel();
    }
    return status == VNO_ERR_SUCCESS ? succeed() : fail(errorOf(status));
}

// Spells out what a capability implies, and replaces trimming on all four edges by the capability that means it.
int32_t cimOut::refreshCaps() {
    // caps refers to answers_.caps itself, so can() below sees each bit as soon as it is added.
    // That makes the order of these steps matter: the test for all four edges relies on the
    // implied bits already being there.
    uint32_t& caps = answers_.caps = 0;
    const int32_t status = ask(VNO_QUERY_CAPS, caps);
    if (can(VNO_CAPS_OPT_GRAY)) {
        caps |= VNO_CAPS_OPT_BW;
    }
    if (can(VNO_CAPS_TRIM_BAND_TO_CONTENT)) {
        caps |= VNO_CAPS_BAND_SKIP | VNO_CAPS_TRIM_SIDE_TO_CONTENT | VNO_CAPS_TRIM_SIDE_TO_PRINTABLE;
    } else if (can(VNO_CAPS_TRIM_SIDE_TO_CONTENT)) {
        caps |= VNO_CAPS_TRIM_SIDE_TO_PRINTABLE | (can(kTrimEdges) ? VNO_CAPS_BAND_SKIP : 0);
    }
    // The edges move the request one level up. All four with TRIM_SIDE_TO_CONTENT become
    // TRIM_BAND_TO_CONTENT, all four with only TRIM_SIDE_TO_PRINTABLE become TRIM_SIDE_TO_CONTENT,
    // and all four alone become TRIM_SIDE_TO_PRINTABLE. The exclusive or clears the edge bits,
    // since all of them are known to be set; takeEdges() then takes everything from its second
    // rectangle.
    if ((caps & kTrimEdges) == kTrimEdges) {
        caps ^= kTrimEdges;
        caps |= can(VNO_CAPS_TRIM_SIDE_TO_CONTENT)     ? VNO_CAPS_TRIM_BAND_TO_CONTENT | VNO_CAPS_BAND_SKIP
                : can(VNO_CAPS_TRIM_SIDE_TO_PRINTABLE) ? VNO_CAPS_TRIM_SIDE_TO_CONTENT
                                                       : VNO_CAPS_TRIM_SIDE_TO_PRINTABLE;
    }
    return status;
}

// Answers the first failure of a query that the document cannot do without; the others are asked all the same.
int32_t cimOut::refreshDocumentAnswers() {
    constexpr uint32_t kDefaultThinline = 2, kMaxOverstrike = 2000;
    // Capabilities come first because capsManualDuplex() on the next line depends on them.
    const int32_t capsStatus = refreshCaps();
    const int32_t duplexStatus = capsManualDuplex() ? ask(VNO_QUERY_MANUAL_DUPLEX, answers_.manualDuplex = {}) : 0;
    // The assignment resets the field and passes that same field on, so a module that does not
    // know the query leaves the default and not the previous document's answer. The queries below
    // use the same form.
    const int32_t optionsStatus = ask(VNO_QUERY_OPTIONS, answers_.options = 0);
    if (wants(VNO_OPTION_COLLECT_INSETS)) {
        settings_.collectInsetsSet(true);
    }
    if (wants(VNO_OPTION_THINLINE_HINTS)) {
        ask(VNO_QUERY_THINLINE_WIDTH, answers_.thinlineWidth = kDefaultThinline);
    }
    ask(VNO_QUERY_BAND_SIZE_MAX, answers_.bandSizeMax = 0);

    uint32_t tenths = 0, size = sizeof tenths;
    // This goes round ask() because an unknown query must differ from an answer of zero: without
    // success the percentage stays unset. It also leaves error() alone. The answer is in tenths,
    // so 155 becomes 15.5, and 2500 is first cut to 2000 and becomes 200.
    const bool overstrikes = module_.query(VNO_QUERY_OVERSTRIKE_PCT, nullptr, 0, &tenths, size) == VNO_ERR_SUCCESS;
    answers_.overstrikePct = overstrikes ? std::optional(float(std::min(tenths, kMaxOverstrike)) * 0.1f) : std::nullopt;
    return capsStatus ? capsStatus : duplexStatus ? duplexStatus : optionsStatus;
}

void cimOut::pageQuery() {
    constexpr uint32_t kDefaultBrushDpi = 96;
    if (wants(VNO_OPTION_BRUSH_SCALE)) {
        ask(VNO_QUERY_BRUSH_SCALE_DPI, answers_.brushScaleDpi = kDefaultBrushDpi);
    }
    if (wants(VNO_OPTION_PEN_SCALE)) {
        const VnoResolution_t resolution{uint32_t(media_.resolution.x), uint32_t(media_.resolution.y)};
        // The default is half the lower resolution, so 600 by 1200 gives 300. It needs media_, so
        // the media must have been agreed before.
        uint32_t& dpi = answers_.penScaleDpi = std::min(resolution.x, resolution.y) / 2;
        // An unknown query counts as success, so the default also sets the thinnest stroke. A real
        // failure leaves that setting as it was. An answer of zero sets the minimum to 0 and
        // avoids the division.
        if (ask(VNO_QUERY_PEN_SCALE_DPI, dpi, &resolution, sizeof resolution) == VNO_ERR_SUCCESS) {
            settings_.thinStrokeMinSet(dpi ? kCimUnitsPerInch / float(dpi) : 0);
        }
    }
    ask(VNO_QUERY_BAND_SIZE_MAX, answers_.bandSizeMax = 0);
    if (can(VNO_CAPS_BAND_HEIGHT)) {
        ask(VNO_QUERY_BAND_HEIGHT, answers_.bandHeight = {});
    }
}

// Empty unless the module has asked for tickets.
const cimBytes* cimOut::ticketXml(const ptTicket* ticket) {
    // Null means that the ticket could not be turned into XML, and callers must give up; a ticket
    // that is absent or not wanted gives empty bytes instead.
    const cimBytes* xml = tickets_.get(optionPrintTickets() ? ticket : nullptr);
    if (!xml) {
        fail(gphOutError::Unspecified);
    }
    return xml;
}

bool cimOut::close() { return succeed() && module_.call(table().end) == VNO_ERR_SUCCESS; }

bool cimOut::jobBegin(const ptTicket* ticket, uint32_t jobId, uint32_t flags) {
    if (!table().jobBeginEx) {
        // The older entry gets the job's number only; name, comment, flags and ticket do not reach
        // it. Either way the capabilities are asked again once the job has begun, and not at all
        // when the module refused it.
        return call(table().jobBegin, jobId) && mapModuleStatus(refreshCaps());
    }
    const cimBytes* xml = ticketXml(ticket);
    if (!xml) {
        return false;
    }
    // These hold the converted text that the record below merely points to, so they must stay in
    // scope until the call returns.
    const OptionalText name(ticket ? ticket->getJobName() : nullptr),
        comment(ticket ? ticket->getJobComment() : nullptr);
    const VnoJob_t job{.flags = flags,
                       .jobId = jobId,
                       .name = name.get(),
                       .comment = comment.get(),
                       .ticketSize = xml->size(),
                       .ticket = xml->data(),
                       .userToken = const_cast<palToken*>(settings_.userToken())};
    return call(table().jobBeginEx, &job) && mapModuleStatus(refreshCaps());
}

bool cimOut::jobEnd() {
    const bool ended = call(table().jobEnd);
    // The pool is trimmed whether or not the module ended the job well, which is why the result is
    // kept aside first.
    bandPool_.trim();
    return ended;
}

bool cimOut::documentBegin(const ptTicket* ticket, bool color, uint32_t copies) {
    const cimBytes ocm = cimOcmData(ticket, ptOcmMoment::DocumentStart);
    // Without the newer entry nothing could carry the ticket, so null is passed and no conversion
    // can fail the document.
    const cimBytes* xml = ticketXml(table().documentBeginEx ? ticket : nullptr);
    if (!xml) {
        return false;
    }
    const OptionalText name(ticket ? ticket->getDocumentName() : nullptr);
    const cmnString* given = ticket ? ticket->getDocumentComment() : nullptr;
    const cmnStringView printer =
        settings_.printerName().empty() ? u"<Unknown>" : cmnStringView(settings_.printerName());
    // A document without a comment gets the printer's name and the version numbers as its comment.
    // It goes to both the old and the new entry, so it is never null.
    const cmnStringA comment =
        given ? palToUtf8(*given) : cmnFormat("%ls %u.%u", printer, XPS_VERSION_MAJOR, XPS_VERSION_MINOR);
    const VnoDocument_t document{.name = name.get(),
                                 .comment = comment.c_str(),
                                 .color = color,
                                 .copies = copies,
                                 .ocmSize = ocm.size(),
                                 .ocmData = ocm.data(),
                                 .ticketSize = xml->size(),
                                 .ticket = xml->data()};
    const bool begun = table().documentBeginEx ? call(table().documentBeginEx, &document)
                                               : call(table().documentBegin, document.comment, document.color, 0u,
                                                      copies, ocm.size(), ocm.data());
    // Each query inside refreshDocumentAnswers() sets or clears error() through ask(), so a later
    // success may have wiped an earlier failure. Mapping the returned status once more puts the
    // first failure back.
    return begun && mapModuleStatus(refreshDocumentAnswers());
}

bool cimOut::documentEnd(const ptTicket* ticket) {
    const cimBytes ocm = cimOcmData(ticket, ptOcmMoment::DocumentEnd);
    const VnoDocument_t document{.ocmSize = ocm.size(), .ocmData = ocm.data()};
    return table().documentEndEx ? call(table().documentEndEx, &document)
                                 : call(table().documentEnd, ocm.size(), ocm.data());
}

bool cimOut::mediaQuery(const xpsPage& page, const ptTicket* ticket) {
    constexpr VnoResolution_t kWithoutTicket{96, 96};
    return negotiateMedia(VNO_QUERY_MEDIA_FORMAT, cimSheetRequest(page, ticket, kWithoutTicket), page, ticket);
}

// The request is built on media_, so mediaQuery() must have succeeded for the sheet first. Success
// replaces media_ for what follows; a module without the option leaves it as it is.
bool cimOut::sideMediaOverride(const xpsPage& page, const ptTicket* ticket) {
    return !optionSideMediaOverride() ||
           negotiateMedia(VNO_QUERY_SIDE_MEDIA_OVERRIDE, cimSideRequest(page, ticket, media_), page, ticket);
}

bool cimOut::negotiateMedia(uint32_t code, VnoMediaRequest_t request, const xpsPage& page, const ptTicket* ticket) {
    // A module that cannot take oriented media sees the short edge as the width: 297 by 210 is
    // sent as 210 by 297. The request is a copy, and the swapped size is also what
    // cimDefaultMedia() and cimMediaFormat() work from.
    if (!can(VNO_CAPS_ORIENTED_MEDIA) && request.mediaWidth > request.mediaHeight) {
        std::swap(request.mediaWidth, request.mediaHeight);
    }
    const cimBytes ocm = cimOcmData(ticket, ptOcmMoment::Sheet);
    const cimBytes* xml = ticketXml(ticket);
    if (!xml) {
        return false;
    }
    request.ocmSize = ocm.size();
    request.ocmData = ocm.data();
    request.ticketSize = xml->size();
    request.ticket = xml->data();

    // Bin and resolution start as requested, so a module that fills in only the formats keeps
    // them.
    VnoMediaFormat_t answer{.inputBin = request.inputBin, .resolution = request.resolution};
    uint32_t size = sizeof answer;
    // The query is made directly, not through ask(), because here BADQUERY has a meaning of its
    // own: the media is then worked out by cimDefaultMedia().
    const int32_t status = module_.query(code, &request, sizeof request, &answer, size);
    if (status == VNO_ERR_BADQUERY) {
        answer = cimDefaultMedia(request);
    } else if (!mapModuleStatus(status)) {
        return false;
    }
    for (const auto& [present, format] :
         {std::pair(VNO_MEDIA_FORMAT1, &answer.format1), std::pair(VNO_MEDIA_FORMAT2, &answer.format2)}) {
        // Only formats whose flag is set are checked, so a module with one format may leave the
        // other unfilled.
        if (answer.flags & present && !isDrawable(*format, table())) {
            cmnErrorLog::Record(cmnErrorCategory::Filter, cmnErrorCode::Unsupported, "cimOut::mediaQuery",
                                "The output module asks for a raster format that cannot be drawn; flags: %u, bpp: %u, "
                                "max: %u",
                                format->flags, format->bitsPerPixel, kMaxPixelBits);
            return fail(gphOutError::Unspecified);
        }
    }
    const auto media = cimMediaFormat(request, answer, page, ticket);
    if (!media) {
        return fail(gphOutError::Unspecified);
    }
    // media_ changes only at this point, so a negotiation that fails above leaves the media agreed
    // before in force.
    media_ = *media;
    return succeed();
}

// The ticket fields stay empty here; sheetBegin() fills them in for the entry that takes them. The
// media type is borrowed through media_, so the record must be used before the media is negotiated
// again.
VnoSheet_t cimOut::describeSheet(const xpsPage& page, uint32_t copies) const {
    const auto [width, height] = cimSheetSize(media_);
    return {.resolution = {uint32_t(media_.resolution.x), uint32_t(media_.resolution.y)},
            .mediaWidth = width,
            .mediaHeight = height,
            .inputBin = media_.inputBin,
            .mediaType = media_.mediaType.data(),
            .duplex = page.hasMark(xpsPageMark::LoneFront) ? VNO_DUPLEX_NONE : media_.duplex,
            .copies = copies};
}

// The older sheetBegin and sheetBlank entries share one signature, which lets both go through
// here.
bool cimOut::announceSheet(decltype(VnoModuleTable::sheetBegin) entry, const VnoSheet_t& sheet) {
    return call(entry, sheet.resolution.x, sheet.resolution.y, sheet.mediaWidth, sheet.mediaHeight, sheet.inputBin,
                sheet.mediaType, sheet.duplex, sheet.copies);
}

bool cimOut::sheetBegin(const xpsPage& page, const ptTicket* ticket, uint32_t copies) {
    VnoSheet_t sheet = describeSheet(page, copies);
    if (!table().sheetBeginEx) {
        return announceSheet(table().sheetBegin, sheet);
    }
    const cimBytes* xml = ticketXml(ticket);
    if (!xml) {
        return false;
    }
    sheet.ticketSize = xml->size();
    sheet.ticket = xml->data();
    return call(table().sheetBeginEx, &sheet);
}

bool cimOut::sheetBlank(const xpsPage& page, const ptTicket* ticket, uint32_t copies) {
    const VnoSheet_t sheet = describeSheet(page, copies);
    if (table().sheetBlankEx) {
        return call(table().sheetBlankEx, &sheet);
    }
    if (table().sheetBlank) {
        return announceSheet(table().sheetBlank, sheet);
    }
    // Manual duplex prints each side on a sheet of its own.
    const bool hasBack = sheet.duplex != VNO_DUPLEX_NONE && !capsManualDuplex();
    // Without an entry for blank sheets, the sheet is made of ordinary calls: begin, one blank
    // side or two, end. A duplex sheet gets two sides; a lone front, which describeSheet() turns
    // into VNO_DUPLEX_NONE, gets one. The first failure stops the chain.
    return sheetBegin(page, ticket, copies) && sideBlank(page, ticket) && (!hasBack || sideBlank(page, ticket)) &&
           sheetEnd();
}

bool cimOut::sheetEnd() { return call(table().sheetEnd); }

// The edges that the module has asked to have trimmed from the one rectangle, the rest from the other.
cmnRect_t cimOut::takeEdges(const cmnRect_t& trimmed, const cmnRect_t& others) const {
    // With only VNO_CAPS_TRIM_LEFT set, {10, 20, 90, 80} and {0, 0, 100, 100} give {10, 0, 100,
    // 100}.
    return {(can(VNO_CAPS_TRIM_LEFT) ? trimmed : others).left, (can(VNO_CAPS_TRIM_TOP) ? trimmed : others).top,
            (can(VNO_CAPS_TRIM_RIGHT) ? trimmed : others).right, (can(VNO_CAPS_TRIM_BOTTOM) ? trimmed : others).bottom};
}

// Lets the module align or replace a rectangle. An answer that cannot be used leaves it as it is.
void cimOut::adjustRect(cmnRect_t& rect) {
    if (!can(VNO_CAPS_TRIM_ALIGN | VNO_CAPS_TRIM_OVERRIDE)) {
        return;
    }
    // Alignment wins when the module has both capabilities, and the override is then not asked
    // for.
    const bool aligns = can(VNO_CAPS_TRIM_ALIGN);
    const VnoTrimRequest_t request{toRecord(rect), uint32_t(media_.sheetWidth), uint32_t(media_.sheetHeight)};
    // The defaults change nothing if the module does not know the query: steps of 1 round every
    // edge to itself, and an override starts as the rectangle given.
    VnoRect_t answer = aligns ? VnoRect_t{1, 1, 1, 1} : request.rect;
    if (ask(aligns ? VNO_QUERY_TRIM_ALIGNMENT : VNO_QUERY_TRIM_OVERRIDE, answer, &request, sizeof request) !=
        VNO_ERR_SUCCESS) {
        return;
    }
    const auto [left, top, right, bottom] = answer;
    // All four steps must be positive, as roundDown() and roundUp() take a remainder by them.
    // Edges move outwards, so no content is cut off: steps of 8 turn {13, 5, 90, 50} into {8, 0,
    // 96, 56}.
    if (aligns && std::min({left, top, right, bottom}) > 0) {
        rect = answers_.alignedTrim = {roundDown(rect.left, left), roundDown(rect.top, top), roundUp(rect.right, right),
                                       roundUp(rect.bottom, bottom)};
    } else if (!aligns && left < right && top < bottom) {
        rect = {left, top, right, bottom};
    } else {
        fail(gphOutError::InvalidParam);
    }
}

void cimOut::trimRect(const cmnRect_t& content, cmnRect_t& rect) {
    if (capsTrim()) {
        // The band shrinks to its content on all edges only if the module asked for that;
        // otherwise just the edges it named move, and the rest keep the values in rect.
        rect = can(VNO_CAPS_TRIM_BAND_TO_CONTENT) ? content : takeEdges(content, rect);
        adjustRect(rect);
    }
}

bool cimOut::sideBegin(const xpsPage& page, const ptTicket* ticket, bool color, cmnRect_t& rect) {
    // An empty rectangle may still have odd coordinates, and takeEdges() could mix single edges of
    // it into the result, so it is reduced to zeros.
    if (rect.isEmpty()) {
        rect = {};
    }
    // The content comes in through rect, and the area the module is told goes out through it. Take
    // a sheet of 100 by 200, printable {5, 5, 95, 195} and content {20, 30, 80, 150}. Trimming to
    // content keeps the content; trimming to printable plus VNO_CAPS_TRIM_TOP gives {5, 30, 95,
    // 195}; VNO_CAPS_TRIM_TOP alone gives {0, 5, 100, 200}.
    if (!can(VNO_CAPS_TRIM_SIDE_TO_CONTENT)) {
        rect = can(VNO_CAPS_TRIM_SIDE_TO_PRINTABLE)
                   ? takeEdges(rect, media_.printable)
                   : takeEdges(media_.printable, {0, 0, media_.sheetWidth, media_.sheetHeight});
    }
    adjustRect(rect);
    gphHints hints = xamlContentHints(page.root().renderFlags(false));
    hintsFilter(hints);

    const cimBytes ocm = cimOcmData(ticket, ptOcmMoment::Sheet);
    if (!table().sideBeginEx) {
        return call(table().sideBegin, uint32_t(color), rect.left, rect.top, rect.right, rect.bottom,
                    cimColorHint(hints), ocm.size(), ocm.data());
    }
    const cimBytes* xml = ticketXml(ticket);
    if (!xml) {
        return false;
    }
    const VnoSide_t side{.color = color,
                         .rect = toRecord(rect),
                         .hints = hints,
                         .ocmSize = ocm.size(),
                         .ocmData = ocm.data(),
                         .ticketSize = xml->size(),
                         .ticket = xml->data()};
    return call(table().sideBeginEx, &side);
}

bool cimOut::sideBlank(const xpsPage& page, const ptTicket* ticket) {
    // This test is needed because call() takes an absent entry for success, and the side would
    // then be missing without any error.
    if (!table().sideBlankEx && !table().sideBlank) {
        return emulateBlankSide(page, ticket);
    }
    const cimBytes ocm = cimOcmData(ticket, ptOcmMoment::Sheet);
    const VnoSide_t side{.ocmSize = ocm.size(), .ocmData = ocm.data()};
    return table().sideBlankEx ? call(table().sideBlankEx, &side) : call(table().sideBlank, ocm.size(), ocm.data());
}

bool cimOut::emulateBlankSide(const xpsPage& page, const ptTicket* ticket) {
    cmnRect_t rect;
    pageQuery();  // as before a drawn side, for the bands' size
    if (!sideBegin(page, ticket, false, rect)) {
        return false;
    }
    // A module that lets bands be skipped needs only the side's beginning and end. For others,
    // cleared bands are sent until the whole rectangle is covered.
    if (!capsBandSkip()) {
        gphBand band(media_.planes1, media_.planes2, rect, settings_, *this);
        band.useOutputFormat();
        for (bool done = band.first(rect); !done; done = band.next(rect)) {
            band.clear(true);
            // Cancelling is checked before each band. fail() answers false, so a cancelled job and
            // a refused band leave by the same path below.
            if (progress_.cancelled() ? fail(gphOutError::Cancelled) : bandDeliver(band)) {
                continue;
            }
            // sideEnd() sets error() anew, so the cause is saved before it and restored after it.
            const gphOutError cause = error();
            sideEnd();
            return fail(cause);
        }
    }
    return sideEnd();
}

bool cimOut::sideEnd() { return call(table().sideEnd); }

bool cimOut::notify(int32_t code) { return call(table().notify, code); }

bool cimOut::ticketToModule(xpsPackage& package, ptTicket* ticket, xpsPageQueue& pages) {
    return cimOrderSides(module_, package, ticket, pages);
}

bool cimOut::extCall(const VnoTransformMatrix_t& matrix, const VnoTransformFormat_t& format,
                     const VnoTransformImage_t& source, const VnoTransformImage_t& destination,
                     const VnoTransformCoverage_t& coverage) {
    // The entry is tested first because call() reports success for an absent one, and the caller
    // would take the destination as written.
    return hasExtEntry() && call(table().extEntry, &matrix, &format, &source, &destination, &coverage);
}

void cimOut::hintsFilter(gphHints& hints) const {
    // One colour hint at most survives, the strongest: black-and-white, gray and colour together
    // leave colour, black-and-white and gray leave gray. Images lose all three unless the module
    // has asked for image hints.
    if (hints & VNO_HINT_TYPE_IMAGE && !optionImageHints()) {
        hints &= ~(VNO_HINT_INFO_BW | VNO_HINT_INFO_GRAY | VNO_HINT_INFO_COLOR);
    } else if (hints & VNO_HINT_INFO_COLOR) {
        hints &= ~(VNO_HINT_INFO_BW | VNO_HINT_INFO_GRAY);
    } else if (hints & VNO_HINT_INFO_GRAY) {
        hints &= ~VNO_HINT_INFO_BW;
    }
    if (!wants(VNO_OPTION_THINLINE_HINTS)) {
        hints &= ~VNO_HINT_INFO_THINLINE;
    }
    if (!optionAppDataHints()) {
        hints &= ~VNO_HINT_INFO_APPDATA;
    }
}

// Success leaves error() alone: on the band worker it would hide a failure of the job's thread.
bool cimOut::jobDataWrite(const void* data, size_t size) {
    // The job's thread and the band worker may both write, and the lock keeps their data from
    // mixing. A write that is cut short counts as a failure too.
    const std::lock_guard lock(streamMutex_);
    size_t written = 0;
    return (stream_.write(data, size, written) && written == size) || fail(gphOutError::WriteFailure);
}

void cimOut::cacheFlush(uint32_t caches) {
    if (consumer()) {
        consumer()->cacheFlush(caches);
    }
}

uint8_t* cimOut::bandAlloc(uint64_t size, uint32_t alignmentExponent) {
    void* memory = nullptr;
    if (!table().bandAlloc) {
        memory = bandPool_.lend(size);
    } else if (!call(table().bandAlloc, size, alignmentExponent, &memory)) {
        // call() has already recorded the module's own error, which the check for null below would
        // replace with OutOfMemory.
        return nullptr;
    }
    // The module may report success and still hand over no memory, so the pointer is checked apart
    // from the status.
    if (!memory) {
        fail(gphOutError::OutOfMemory);
    }
    return static_cast<uint8_t*>(memory);
}

void cimOut::bandFree(uint8_t* memory) {
    if (table().bandFree) {
        // The status is dropped and error() stays untouched, since this can run on the band
        // worker.
        module_.call(table().bandFree, memory);
    } else {
        bandPool_.takeBack(memory);
    }
}

VnoBand_t cimOut::takeBand(gphBand& band) {
    const gphFormat_t& format = band.format();
    // The module knows a format by the value it gave in the media answer, so the band's planes
    // decide which of the two values goes into the record.
    VnoBand_t record{formatValue(format.id == media_.planes1.id),
                     band.origin().x,
                     band.origin().y,
                     band.width(),
                     band.height(),
                     format.planeCount};
    for (uint32_t i = 0; i < format.planeCount; ++i) {
        band.plane(i).materialize(format.planes[i]);
        record.planes[i] = gphDescribePlane(band.plane(i), format.planes[i]);
    }
    // This comes last, because the planes are described while the band still holds its memory.
    // From here on the caller must give the memory back.
    band.detachMemory();
    return record;
}
