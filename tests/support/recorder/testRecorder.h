// An output module that writes down what it is told. A test chooses its entries, capabilities and formats:
//
//     testRecorder module;
//     module.caps = VNO_CAPS_BAND_SKIP;
//     ... print with the module testRecorder::Path() and the printer name module.printerName() ...
//     EXPECT_EQ(module.calls(), "init job doc sheet side band /side /sheet /doc /job deinit");
//     EXPECT_EQ(module.sides[0].pixel(4, 4), 0xFF0000u);
#pragma once

#include <cstring>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "support/recorder/module/recorder.h"

class testRecorder : private testRecorderLink_t {
public:
    // Which entries for the job's structure the module has. Each has `band` and `query` as well.
    enum class Entries { None, Plain, Extended };

    struct Band {
        VnoBand_t record;
        std::vector<std::vector<uint8_t>> planes;
    };

    struct Side {
        bool blank = false;
        uint32_t color = 0, hints = 0;
        VnoRect_t rect{};
        std::vector<Band> bands;

        // A packed sample, or a pixel's bytes with the first lowest (0xRRGGBB by default); none where no band came.
        std::optional<uint64_t> pixel(int32_t x, int32_t y, uint32_t plane = 0) const;
    };

    struct Sheet {
        VnoSheet_t record;  // its pointers are no longer good
        std::string mediaType;
    };

    testRecorder();

    // "recorder_plain" exports VnoInitialize in place of the Ex form; "recorder_broken" lacks VnoDeinitialize.
    static std::u16string Path(std::string_view form = "recorder");
    std::u16string printerName() const;
    // For entries that a test adds: the recorder behind their context.
    static testRecorder& Of(void* context) {
        return static_cast<testRecorder&>(*static_cast<testRecorderLink_t*>(context));
    }

    // ---- Choices ----

    Entries entries = Entries::Extended;
    uint32_t caps = 0, options = 0;
    // Changes the filter's default answer to a media query; the bin and the resolution come as requested.
    std::function<void(VnoMediaFormat_t&)> media;
    // Adds or removes entries.
    std::function<void(VnoModuleTable&)> customize;
    // Sees every call by its name in calls(), and answers its status.
    std::function<int32_t(const std::string& call)> onCall;
    // Answers to other queries.
    using Query = std::function<int32_t(const void* input, uint32_t& size, void* output)>;
    std::map<uint32_t, Query> queries;
    template <class Answer>
    void answer(uint32_t code, Answer value) {
        queries[code] = [value](const void*, uint32_t& size, void* output) {
            std::memcpy(output, &value, size = sizeof value);
            return VNO_ERR_SUCCESS;
        };
    }

    // ---- What happened ----

    // Separated by spaces: init, job, doc, sheet, side (each closed by its name after a slash), blankSheet, blankSide,
    // band, notify, end, deinit, and whatever was note()d. With `withQueries`, each query as ? and its code.
    std::string calls(bool withQueries = false) const;
    int32_t note(const std::string& call);

    std::vector<Side> sides;
    std::vector<Sheet> sheets;
    std::vector<VnoMediaRequest_t> mediaRequests;
    std::vector<uint32_t> jobFlags;
    // The last name, comment, copies, OCM data and ticket given with each call, under keys such as "doc.ocm".
    std::map<std::string, std::string> texts;
    const VnxHelperTable* helpers = nullptr;
    void* helperContext = nullptr;

private:
    friend struct testRecorderEntries;

    mutable std::mutex mutex_;
    std::vector<std::string> calls_;
};

// A device format of `planeCount` planes of equal depth.
VnoRasterFormat_t testRasterFormat(uint32_t value, uint32_t flags, uint32_t bitsPerPixel, uint32_t planeCount,
                                   uint8_t bitsPerSample);
