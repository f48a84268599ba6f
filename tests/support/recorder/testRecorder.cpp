/*
 * Records what the filter asks of an output module, so that a test can examine it afterwards. The
 * library finds the recorder through its printer name and calls initialize(), which fills the
 * module table with functions that copy their arguments and then call note(). Plain entries pack
 * their arguments into the records that the extended ones receive, so both kinds share the same
 * recording code. note() keeps the order of calls and lets `onCall` choose the status returned,
 * which is how a test makes a given call fail.
 */
#include "support/recorder/testRecorder.h"

#include "common/cmnFormat.h"
#include "support/basic/testFolders.h"
#include "support/basic/testLoad.h"

struct testRecorderEntries {
    static constexpr auto Of = testRecorder::Of;

    // Null data stores nothing, so a test can tell it from empty data, which leaves an empty
    // entry. A later call with the same key replaces the text.
    static void keep(void* context, const std::string& key, const void* data, size_t size) {
        if (data) {
            Of(context).texts[key].assign(static_cast<const char*>(data), size);
        }
    }

    static void keep(void* context, const std::string& key, const char* text) {
        keep(context, key, text, text ? std::strlen(text) : 0);
    }

    static int32_t query(void* context, uint32_t code, uint32_t, const void* input, uint32_t* size, void* output) {
        testRecorder& self = Of(context);
        // The question mark marks queries for calls() to filter: code 5 is noted as "?5". A
        // failing status from `onCall` ends the query before any output is written.
        if (const int32_t status = self.note("?" + std::to_string(code))) {
            return status;
        }
        // A test's own handler comes before the built-in answers, so it can also replace the one
        // for the capabilities.
        if (const auto custom = self.queries.find(code); custom != self.queries.end()) {
            return custom->second(input, *size, output);
        }
        if (code == VNO_QUERY_CAPS || code == VNO_QUERY_OPTIONS) {
            *static_cast<uint32_t*>(output) = code == VNO_QUERY_CAPS ? self.caps : self.options;
            return VNO_ERR_SUCCESS;
        }
        if (code != VNO_QUERY_MEDIA_FORMAT && code != VNO_QUERY_SIDE_MEDIA_OVERRIDE) {
            return VNO_ERR_BADQUERY;
        }
        // The copied request still points at the caller's buffers, so their contents are saved
        // separately.
        const auto& request = self.mediaRequests.emplace_back(*static_cast<const VnoMediaRequest_t*>(input));
        keep(context, "media.ocm", request.ocmData, request.ocmSize);
        keep(context, "media.ticket", request.ticket, request.ticketSize);
        // Without a `media` handler the query is refused, but the request has been recorded by
        // then.
        if (!self.media) {
            return VNO_ERR_BADQUERY;
        }
        auto& answer = *static_cast<VnoMediaFormat_t*>(output);
        answer.feed = VNO_FEEDEDGE_SHORT;
        answer.flags = VNO_MEDIA_FORMAT1;
        // One plane whose 24-bit sample holds the whole pixel. These defaults come before the
        // handler, which has to set only what it wants different.
        answer.format1 = testRasterFormat(1, VNO_FORMAT_SBGR | VNO_FORMAT_WHITE_HI, 24, 1, 24);
        self.media(answer);
        return VNO_ERR_SUCCESS;
    }

    static int32_t band(void* context, const VnoBand_t* band) {
        testRecorder& self = Of(context);
        // A band that comes before any side gets a side of its own, since back() needs one.
        if (self.sides.empty()) {
            self.sides.emplace_back();
        }
        testRecorder::Band& copy = self.sides.back().bands.emplace_back(testRecorder::Band{*band});
        for (const VnoPlane_t& plane : std::span(band->planes, band->planeCount)) {
            // Copies whole rows with their padding, so pixel() can use the original stride: 3 rows
            // of 192 bytes take 576.
            copy.planes.emplace_back(plane.data, plane.data + size_t(plane.stride) * plane.height);
        }
        return self.note("band");
    }

    static int32_t job(void* context, const VnoJob_t* job) {
        Of(context).jobFlags.push_back(job->flags);
        keep(context, "job.id", std::to_string(job->jobId).c_str());
        keep(context, "job.name", job->name);
        keep(context, "job.comment", job->comment);
        keep(context, "job.ticket", job->ticket, job->ticketSize);
        return Of(context).note("job");
    }

    // `call` is "doc" or "/doc" and prefixes the keys, so what arrives at the end does not
    // overwrite what came at the beginning.
    static int32_t document(void* context, const VnoDocument_t* document, const std::string& call) {
        keep(context, call + ".name", document->name);
        keep(context, call + ".comment", document->comment);
        keep(context, call + ".copies", std::to_string(document->copies).c_str());
        keep(context, call + ".ocm", document->ocmData, document->ocmSize);
        keep(context, call + ".ticket", document->ticket, document->ticketSize);
        return Of(context).note(call);
    }

    // Whether the sheet was blank shows only in the noted call; side() stores it in its record as
    // well.
    static int32_t sheet(void* context, const VnoSheet_t* sheet, bool blank) {
        Of(context).sheets.push_back({*sheet, sheet->mediaType});
        keep(context, "sheet.ticket", sheet->ticket, sheet->ticketSize);
        return Of(context).note(blank ? "blankSheet" : "sheet");
    }

    static int32_t side(void* context, const VnoSide_t* side, bool blank) {
        Of(context).sides.push_back({blank, side->color, side->hints, side->rect});
        keep(context, "side.ocm", side->ocmData, side->ocmSize);
        keep(context, "side.ticket", side->ticket, side->ticketSize);
        return Of(context).note(blank ? "blankSide" : "side");
    }

    // The table holds plain function pointers, which cannot carry a flag, so `kBlank` is a
    // template argument. The record lives only for this call, and sheet() copies it.
    template <bool kBlank>
    static int32_t plainSheet(void* context, uint32_t x, uint32_t y, uint32_t width, uint32_t height, uint16_t bin,
                              const char* type, uint32_t duplex, uint32_t copies) {
        const VnoSheet_t record{0, {x, y}, width, height, bin, type, duplex, copies};
        return sheet(context, &record, kBlank);
    }

    // The lambdas capture nothing, as they must to become function pointers. Record fields that a
    // plain entry has no argument for stay zero or null, so "/doc.copies" reads "0" here.
    static void fillPlain(VnoModuleTable& t) {
        t.end = [](void* c) { return Of(c).note("end"); };
        t.jobEnd = [](void* c) { return Of(c).note("/job"); };
        t.sheetEnd = [](void* c) { return Of(c).note("/sheet"); };
        t.sideEnd = [](void* c) { return Of(c).note("/side"); };
        t.notify = [](void* c, int32_t) { return Of(c).note("notify"); };
        t.sheetBegin = plainSheet<false>;
        t.sheetBlank = plainSheet<true>;
        t.jobBegin = [](void* c, uint32_t id) {
            const VnoJob_t record{.jobId = id};
            return job(c, &record);
        };
        t.documentBegin = [](void* c, const char* comment, uint32_t, uint32_t, uint32_t copies, uint32_t size,
                             const void* ocm) {
            const VnoDocument_t record{.comment = comment, .copies = copies, .ocmSize = size, .ocmData = ocm};
            return document(c, &record, "doc");
        };
        t.documentEnd = [](void* c, uint32_t size, const void* ocm) {
            const VnoDocument_t record{.ocmSize = size, .ocmData = ocm};
            return document(c, &record, "/doc");
        };
        t.sideBegin = [](void* c, uint32_t color, int32_t left, int32_t top, int32_t right, int32_t bottom,
                         uint32_t hint, uint32_t size, const void* ocm) {
            const VnoSide_t record{0, color, {left, top, right, bottom}, hint, size, ocm};
            return side(c, &record, false);
        };
        t.sideBlank = [](void* c, uint32_t size, const void* ocm) {
            const VnoSide_t record{.ocmSize = size, .ocmData = ocm};
            return side(c, &record, true);
        };
    }

    // Comes on top of fillPlain(): the ends of job, sheet and side, as well as `end` and `notify`,
    // are not set here and remain the plain ones.
    static void fillExtended(VnoModuleTable& t) {
        t.jobBeginEx = job;
        t.documentBeginEx = [](void* c, const VnoDocument_t* record) { return document(c, record, "doc"); };
        t.documentEndEx = [](void* c, const VnoDocument_t* record) { return document(c, record, "/doc"); };
        t.sheetBeginEx = [](void* c, const VnoSheet_t* record) { return sheet(c, record, false); };
        t.sheetBlankEx = [](void* c, const VnoSheet_t* record) { return sheet(c, record, true); };
        t.sideBeginEx = [](void* c, const VnoSide_t* record) { return side(c, record, false); };
        t.sideBlankEx = [](void* c, const VnoSide_t* record) { return side(c, record, true); };
    }

    static int32_t initialize(testRecorderLink_t* link, const VnxHelperTable* helpers, void* helperContext,
                              VnoModuleTable* table) {
        testRecorder& self = Of(link);
        self.helpers = helpers;
        self.helperContext = helperContext;
        table->query = query;
        table->band = band;
        if (self.entries != testRecorder::Entries::None) {
            fillPlain(*table);
        }
        if (self.entries == testRecorder::Entries::Extended) {
            fillExtended(*table);
        }
        // Comes after the standard entries, so a test can replace or clear any of them. "init" is
        // noted last, when the table is complete, and its status decides whether the module
        // starts.
        if (self.customize) {
            self.customize(*table);
        }
        return self.note("init");
    }
};

testRecorder::testRecorder()
    : testRecorderLink_t{testRecorderEntries::initialize,
                         [](testRecorderLink_t* link) { return Of(link).note("deinit"); }} {}

std::u16string testRecorder::Path(std::string_view form) {
    return palToUtf16(testBinPath(cmnFormat("../tests/%s.so", form)));
}

// The cast comes first because the library reads the address as a testRecorderLink_t, and a base
// class need not start where the whole object does. The recorder must not move while the name is
// in use.
std::u16string testRecorder::printerName() const {
    return cmnFormatW(u"%x", reinterpret_cast<uintptr_t>(static_cast<const testRecorderLink_t*>(this)));
}

int32_t testRecorder::note(const std::string& call) {
    {
        const std::lock_guard lock(mutex_);
        calls_.push_back(call);
    }
    // The lock is released by now, so `onCall` can use calls(), which takes the same one.
    return onCall ? onCall(call) : VNO_ERR_SUCCESS;
}

std::string testRecorder::calls(bool withQueries) const {
    const std::lock_guard lock(mutex_);
    std::string text;
    for (const std::string& call : calls_) {
        // Without queries, "init", "?5" and "job" give "init job".
        if (withQueries || !call.starts_with('?')) {
            text += (text.empty() ? "" : " ") + call;
        }
    }
    return text;
}

std::optional<uint64_t> testRecorder::Side::pixel(int32_t x, int32_t y, uint32_t index) const {
    for (const Band& band : bands) {
        const VnoPlane_t& plane = band.record.planes[index];
        // A point left of or above the band wraps to a huge unsigned number, so one comparison
        // checks both edges: x = 3 in a band at 10 gives 4294967289.
        const auto column = uint32_t(x - band.record.x), row = uint32_t(y - band.record.y);
        if (column < plane.width && row < plane.height) {
            // Reads the recorder's own copy; the plane record supplies only the layout. The first
            // band that contains the point answers.
            return testLoad(&band.planes.at(index)[size_t(row) * plane.stride], plane.bitsPerSample, column);
        }
    }
    return std::nullopt;
}

VnoRasterFormat_t testRasterFormat(uint32_t value, uint32_t flags, uint32_t bitsPerPixel, uint32_t planeCount,
                                   uint8_t bitsPerSample) {
    VnoRasterFormat_t format{value, flags, bitsPerPixel, planeCount};
    // Fills every plane in the array, even those beyond `planeCount`.
    for (VnoRasterPlane_t& plane : format.planes) {
        plane.bitsPerSample = bitsPerSample;
    }
    return format;
}
