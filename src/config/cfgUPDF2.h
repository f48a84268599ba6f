#pragma once

#include "config/cfgBase.h"
#include "config/cfgKeys.h"
#include "platform/palFileRemoval.h"

// Settings from a UPD 2.0 device description. An element counts by its path of local names. A fault in the filter's
// own section rejects the file; one in a standard element only leaves that element out.
class cfgUPDF2 final : public cfgBase, private xmlConsumer {
public:
    cfgUPDF2(cmnStringView path, cfgEnvironment_t environment);

    void flattenPageSet(bool value) override { settings_.flattenPage = value; }

private:
    // The device's font metrics, in a private temporary file that goes with this object.
    class MetricsFile {
    public:
        MetricsFile();
        MetricsFile(const MetricsFile&) = delete;
        MetricsFile& operator=(const MetricsFile&) = delete;

        const cmnString& path() const { return path_; }
        bool append(std::span<const uint8_t> bytes) const;

    private:
        cmnString path_;
        std::optional<palFileRemoval> removal_;
    };

    // In 0.1 mm. A size of 0 by 0 stands for any.
    struct MediaRecord {
        cmnPoint_t size;
        float left, top, right, bottom;
    };

    static cfgSettings_t DefaultSettings();

    xmlResult beginElement(const xmlName_t& name, xmlNamespaceList, const xmlAttributes& attributes,
                           xmlReader&) override;
    xmlResult endElement(const xmlName_t&, xmlReader&) override;
    xmlResult text(cmnStringView characters, xmlReader&) override;
    cfgBorder_t _border(cmnPoint_t paper, cfgOrientation orientation) const override;

    bool _setting(cmnStringView group, cmnStringView element, const xmlAttributes& attributes);
    void _standardElement(const xmlAttributes& attributes);
    void _mediaSizeRecord(const xmlAttributes& attributes);
    void _defaultResolution(const xmlAttributes& attributes);
    void _resolutionRecord(const xmlAttributes& attributes);
    void _fontSubstitution(const xmlAttributes& attributes);
    void _deviceFont(const xmlAttributes& attributes);
    void _deviceFontMetric(const xmlAttributes& attributes);
    const MediaRecord* _mediaRecordFor(cmnPoint_t paper) const;

    MetricsFile metrics_;
    std::vector<MediaRecord> media_;

    cmnString path_;  // the open elements, each followed by "/"
    cfgSchemeChoice schemes_;
    std::optional<cmnString> defaultResolution_;
    bool metricWanted_ = false;
};
