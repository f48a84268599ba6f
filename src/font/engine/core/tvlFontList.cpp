/*
 * Keeps opened fonts in a list ordered by use and finds or opens the one that a request asks for.
 * A hit moves to the front; a miss goes through open, which picks the driver by format and wraps
 * an sfnt that has a CFF table. Opening draws on the pool, which may call back into closeOldest
 * and close fonts from the end of the list while use is still running.
 */
#include "font/engine/core/tvlFontList.h"

#include <algorithm>

#include "font/engine/postscript/cff/tvlPsCffFont.h"
#include "font/engine/postscript/tvlPsDriver.h"
#include "font/engine/truetype/tvlTtFont.h"

namespace {

constexpr size_t kRecordSize = 6080;

// An OpenType font with CFF outlines: characters and advances from the sfnt, outlines from its 'CFF ' table.
class OpenTypeCff final : public tvlFontRecord_t {
public:
    // Members are initialised in the order of their declaration, so sfnt_ must stay ahead of
    // outlines_, which reads the CFF table through it.
    OpenTypeCff(std::unique_ptr<tvlTtFont> sfnt, const tvlFontRequest_t& request, tvlPool& pool)
        : block_(pool.take(kRecordSize, tvlErr::NoFontRecordMemory)),
          sfnt_(std::move(sfnt)),
          outlines_(tvlPsOpenCff(*sfnt_->cffTable(), {}, request, pool)) {}

    tvlFontFormat outlineFormat() const override { return tvlFontFormat::PostScript; }
    cmnFlags<tvlFontStyle> style() const override { return sfnt_->style(); }
    bool matches(const tvlFontRequest_t& request) const override { return sfnt_->matches(request); }

    void selectCharMap(const tvlFontRequest_t& request, const tvlCharacter_t& character) override {
        sfnt_->selectCharMap(request, character);
    }
    bool mapChar(const tvlFontRequest_t& request, const tvlCharacter_t& character) override {
        const bool turned = sfnt_->mapChar(request, character);
        // The outline font does no character lookup of its own here. It has to be told the glyph
        // before glyphMetrics or makeGlyph asks it for one.
        outlines_->selectGlyph(sfnt_->glyphIndex(), sfnt_->advance());
        return turned;
    }

    tvlMetrics_t glyphMetrics() override { return outlines_->glyphMetrics(); }
    void makeGlyph(const tvlFontRequest_t& request, const tvlTransform_t& transform, tvlOutlineInfo_t& info) override {
        outlines_->makeGlyph(request, transform, info);
        sfnt_->addVerticalMetrics(info);
    }

private:
    tvlPool::Block block_;
    std::unique_ptr<tvlTtFont> sfnt_;
    std::unique_ptr<tvlPsCffFont> outlines_;
};

}  // namespace

tvlFontRecord_t& tvlFontList::use(const tvlFontRequest_t& request) {
    const Key key{request.fontData, request.fontLength, request.fontNumber, request.fontFormat,
                  request.formatFlags.has(tvlFormatFlag::Resident) && !request.options.has(tvlOption::StreamedAccess)};
    // Until the new font is open, the previous one may be closed too if the pool needs its bytes.
    inUse_ = nullptr;
    const auto known = std::ranges::find_if(
        entries_, [&](const Entry& entry) { return entry.key == key && entry.record->matches(request); });
    if (known != entries_.end()) {
        entries_.splice(entries_.begin(), entries_, known);
    } else {
        tvlRequire(key.accessible || key.format != tvlFontFormat::TrueType, tvlErr::FontNotResident);
        // The entry joins the list when it is complete. If opening throws, its block goes back to
        // the pool, and closeOldest cannot meet a half-made entry.
        Entry opened{key, pool_.take(kRecordSize, tvlErr::NoFontRecordMemory), open(request)};
        entries_.push_front(std::move(opened));
    }
    inUse_ = &entries_.front();
    return *inUse_->record;
}

std::unique_ptr<tvlFontRecord_t> tvlFontList::open(const tvlFontRequest_t& request) {
    if (request.fontFormat == tvlFontFormat::PostScript) {
        return tvlPsOpen(request, pool_);
    }
    tvlRequire(request.fontFormat == tvlFontFormat::TrueType, tvlErr::UnknownFontFormat);
    auto sfnt = std::make_unique<tvlTtFont>(request, pool_);
    if (sfnt->cffTable()) {
        return std::make_unique<OpenTypeCff>(std::move(sfnt), request, pool_);
    }
    return sfnt;
}

void tvlFontList::forget(const uint8_t* fontData) {
    inUse_ = nullptr;
    // The same data may be open under several keys, such as different font numbers, and all of
    // them go.
    entries_.remove_if([&](const Entry& entry) { return entry.key.data == fontData; });
}

void tvlFontList::clear() {
    inUse_ = nullptr;
    entries_.clear();
}

bool tvlFontList::closeOldest() {
    // The font in use is at the front, so it is also the last one when no other is open. Answering
    // false then makes the pool throw.
    if (entries_.empty() || &entries_.back() == inUse_) {
        return false;
    }
    entries_.pop_back();
    return true;
}
