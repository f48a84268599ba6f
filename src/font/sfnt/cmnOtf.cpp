/*
 * Loads one face of a TrueType or OpenType font from memory and answers questions about its
 * glyphs, metrics and names. The constructors find the face's table directory and let Loader fill
 * in the table views, so a font that fails its checks throws before it can be used. After that,
 * characters become glyphs through the chosen cmap, and glyphs lead to advances, origins and
 * boxes. Whether cff_ is set decides between CFF and 'glyf' outlines throughout. Advances and
 * single origins are in font units, while boxes and getGlyphOrigin() are in ems.
 */
#include "font/sfnt/cmnOtf.h"

#include <algorithm>

#include "common/cmnErrorLog.h"
#include "common/cmnWorkMeter.h"
#include "common/stream/cmnStreamMem.h"
#include "font/sfnt/cmnCFF.h"
#include "platform/palCodePage.h"

namespace {

// OS/2 tables come in several lengths, so fields near the end may be absent. The first character
// code at 64 is read from 68 bytes on, the typographic ascender and descender at 68 and 70 from 78
// bytes on.
constexpr uint32_t kOs2LengthWithFirstChar = 68;
constexpr uint32_t kOs2LengthWithTypoMetrics = 78;
constexpr uint16_t kOs2Italic = 0x01;
constexpr uint16_t kOs2Bold = 0x20;
constexpr uint16_t kHeadBearingAtZero = 0x2;

// Records may share their strings, so a small table can name gigabytes of text.
constexpr size_t kMaxNameUnits = 1 << 20;

// Without an encoding, any record of the platform will do. Without a code page, characters go to
// the cmap unchanged; otherwise lookup() converts them first.
struct CmapChoice {
    uint16_t platform;
    std::optional<uint16_t> encoding;
    std::optional<palCodePageId> codePage;
};

// The order matters, since chooseCmap() stops at the first entry the font has: a font with both
// UCS-4 and UCS-2 records uses UCS-4.
constexpr CmapChoice kCmapPreference[] = {
    {kSfntWindows, kSfntUcs4},
    {kSfntWindows, kSfntUcs2},
    {kSfntWindows, kSfntWansung, palCodePageId::Wansung},
    {kSfntWindows, kSfntBig5, palCodePageId::Big5},
    {kSfntWindows, kSfntGbk, palCodePageId::Gbk},
    {kSfntWindows, kSfntShiftJis, palCodePageId::ShiftJis},
    {kSfntWindows, kSfntSymbol},
    {kSfntUnicode},
    {kSfntMac, kSfntMacRoman, palCodePageId::MacRoman},
};

template <class... Args>
[[noreturn]] void refuse(const char* function, std::string_view format, const Args&... args) {
    cmnErrorLog::Throw(cmnErrorCategory::Font, cmnErrorCode::Invalid, function, format, args...);
}

// Runs while the arguments of the delegated constructor are evaluated, so an empty or failed
// stream is refused before any table is looked up.
cmnByteView blockOf(cmnStringView name, const cmnStreamMem& stream) {
    if (stream.bytes().empty() || stream.failed()) {
        refuse("cmnOtf::cmnOtf", "%ls: Failed to read font data", name);
    }
    return stream.bytes();
}

// VORG records start at byte 8 and take four bytes each: the glyph, then its vertical origin.
uint16_t vorgGlyph(cmnByteView vorg, uint32_t index) { return vorg.u16(8 + 4 * index); }

}  // namespace

// Finds and checks the tables of a face.
class cmnOtf::Loader {
public:
    Loader(cmnOtf& font, cmnStringView name, cmnByteView image, uint32_t directoryOffset)
        : font_(font), name_(name), image_(image), directory_(image, directoryOffset) {}

    // The order of the steps matters. head_ must be set before the 'loca' format is read from it,
    // the cmap chosen before its format is checked, and cff_ created before loadMetrics() decides
    // whether to use VORG.
    void initializeTables() {
        const uint32_t version = directory_.version();
        if (version != cmnTag("OTTO") && version >> 16 != 1) {
            refuse("cmnOtf::initializeObject", "%ls: [M2.39]: Invalid font; sfntVersion: %04X.%04X", name_,
                   version >> 16, version & 0xFFFF);
        }
        checkTags();

        const cmnByteView cmap = required("cmap");
        font_.head_ = required("head");
        font_.hhea_ = required("hhea");
        font_.horizontal_.table = required("hmtx");
        const cmnByteView maxp = required("maxp");
        font_.name_ = required("name");
        const cmnByteView post = required("post");
        if (const auto os2 = directory_.find(cmnTag("OS/2"))) {
            font_.os2_ = viewOf(*os2);
            // The view is not limited to the table's recorded length, so that length is kept
            // apart. Other methods test it to learn whether the table exists and how many fields
            // it has.
            font_.os2Length_ = os2->length;
        }
        chooseCmap(cmap);
        if (version == cmnTag("OTTO")) {
            font_.cff_ = std::make_unique<cmnCFF>(required("CFF ", "CFF"));
        } else {
            loadTrueTypeOutlines();
        }
        checkVersions(cmap, maxp, post);
        loadMetrics(maxp);
    }

private:
    template <class... Args>
    [[noreturn]] void fail(std::string_view format, const Args&... args) const {
        refuse("cmnOtf::initializeTables", format, name_, args...);
    }

    // Passes the size of the image as the limit, not the record's length, so a table is not cut
    // off at the length its record states.
    cmnByteView viewOf(const cmnSfntRecord_t& record) const { return image_.clipped(record.offset, image_.size()); }

    std::optional<cmnByteView> optional(const char (&tag)[5]) const {
        const auto record = directory_.find(cmnTag(tag));
        return record ? std::optional(viewOf(*record)) : std::nullopt;
    }

    cmnByteView required(const char (&tag)[5], const char* shownAs = nullptr) const {
        const auto table = optional(tag);
        if (!table) {
            fail("%ls: [M2.39]: Missing '%s' table.", shownAs ? shownAs : tag);
        }
        return *table;
    }

    void checkTags() const {
        for (uint32_t i = 0; i < directory_.count(); ++i) {
            const uint32_t tag = directory_.record(i).tag;
            const uint32_t bytes[] = {tag >> 24, tag >> 16 & 0xFF, tag >> 8 & 0xFF, tag & 0xFF};
            // Printable ASCII includes the space, which tags such as 'CFF ' need as padding. The
            // message shows the bytes in hex because they may not be printable.
            if (std::ranges::any_of(bytes, [](uint32_t byte) { return byte < 32 || byte > 126; })) {
                fail("%ls: [M2.39]: Invalid table tag: %02X%02X%02X%02X", bytes[0], bytes[1], bytes[2], bytes[3]);
            }
        }
    }

    // Finding no usable record is not an error: cmap_ stays empty and lookup() answers glyph 0 for
    // each character.
    void chooseCmap(cmnByteView cmap) {
        for (const CmapChoice& choice : kCmapPreference) {
            if (const auto record = cmnCmapRecord_t::find(cmap, choice.platform, choice.encoding)) {
                font_.cmap_.emplace(cmap.from(record->offset));
                font_.platform_ = choice.platform;
                // The Unicode entry accepts any encoding and names none, so encoding_ keeps its
                // earlier value instead of taking the record's.
                font_.encoding_ = choice.encoding.value_or(font_.encoding_);
                if (choice.codePage) {
                    font_.codePage_ = std::make_unique<palCodePage>(*choice.codePage);
                }
                return;
            }
        }
    }

    void loadTrueTypeOutlines() {
        font_.glyf_ = required("glyf");
        font_.loca_ = required("loca");
        font_.longLoca_ = font_.head_.u16(50) != 0;
    }

    void checkVersion(const char (&tag)[5], std::optional<cmnByteView> table, const char* field,
                      std::initializer_list<uint32_t> allowed) const {
        // An absent optional table passes. Versions are compared as whole 32-bit values, so 0x5000
        // for 'maxp' is version 0.5 and prints as 0000.5000.
        if (table && std::ranges::count(allowed, table->u32(0)) == 0) {
            fail("%ls: [M2.39]: Invalid '%s' table; %s: %04X.%04X", tag, field, table->u16(0), table->u16(2));
        }
    }

    void checkVersions(cmnByteView cmap, cmnByteView maxp, cmnByteView post) const {
        if (cmap.u16(0) != 0) {
            fail("%ls: [M2.39]: Invalid 'cmap' table; tableVersion: %04X", cmap.u16(0));
        }
        if (font_.cmap_ && !font_.cmap_->isReadable()) {
            fail("%ls: [M2.39]: Invalid cmap subtable; format: %04X", font_.cmap_->format());
        }
        checkVersion("head", font_.head_, "tableVersion", {0x10000});
        checkVersion("hhea", font_.hhea_, "version", {0x10000});
        checkVersion("maxp", maxp, "tableVersion", {0x10000, 0x5000});
        if (font_.name_.u16(0) > 1) {
            fail("%ls: [M2.39]: Invalid 'name' table; format: %04X", font_.name_.u16(0));
        }
        if (font_.os2Length_ != 0 && font_.os2_.u16(0) > 5) {
            fail("%ls: [M2.39]: Invalid 'OS/2' table; version: %04X", font_.os2_.u16(0));
        }
        checkVersion("post", post, "formatType", {0x10000, 0x20000, 0x25000, 0x30000});
        checkVersion("vhea", optional("vhea"), "version", {0x10000, 0x11000});
        checkVersion("VORG", optional("VORG"), "version", {0x10000});
    }

    void loadMetrics(cmnByteView maxp) {
        font_.unitsPerEm_ = font_.head_.u16(18);
        // Boxes, origins and text layout divide by this value.
        if (font_.unitsPerEm_ == 0) {
            fail("%ls: [M2.39]: Invalid 'head' table; unitsPerEm: 0");
        }
        font_.glyphCount_ = maxp.u16(4);
        font_.horizontal_.longCount = font_.hhea_.u16(34);
        // Vertical metrics need both tables. If either is missing, vertical_ stays empty and the
        // vertical methods fall back to other sources.
        if (const auto vhea = optional("vhea"), vmtx = optional("vmtx"); vhea && vmtx) {
            font_.vertical_ = {*vmtx, vhea->u16(34)};
        }
        // VORG is kept for CFF fonts alone. A record array that is cut short or out of order
        // leaves vorgSorted_ false, which makes verticalOriginOf() scan it from the start.
        if (const auto vorg = optional("VORG"); vorg && font_.cff_) {
            const uint32_t count = vorg->u16(6);
            font_.vorg_ = vorg;
            font_.vorgSorted_ =
                vorg->has(8, 4 * count) && cmnSfntIsSorted(count, [&](uint32_t i) { return vorgGlyph(*vorg, i); });
        }
    }

    cmnOtf& font_;
    cmnStringView name_;
    cmnByteView image_;
    cmnSfntDirectory directory_;
};

cmnOtf::cmnOtf(cmnStringView name, cmnByteView image, uint32_t faceIndex, std::optional<uint32_t> directoryOffset)
    : faceIndex_(faceIndex) {
    // A caller that already knows the directory's offset skips the face search; faceIndex is then
    // merely stored.
    if (!directoryOffset) {
        directoryOffset = cmnSfntFaceOffset(image, faceIndex);
    }
    if (!directoryOffset) {
        refuse("cmnOtf::initializeObject", "%ls: [M2.38]: Invalid face selection; face: %u", name, faceIndex);
    }
    Loader(*this, name, image, *directoryOffset).initializeTables();
}

cmnOtf::cmnOtf(cmnStringView name, const cmnStreamMem& stream, uint32_t faceIndex)
    : cmnOtf(name, blockOf(name, stream), faceIndex) {}

// Defined here, where cmnCFF and palCodePage are complete types, as their unique_ptr members need
// for deletion.
cmnOtf::~cmnOtf() = default;

std::optional<uint16_t> cmnOtf::lookup(uint16_t code) const {
    const std::optional<uint16_t> encoded = codePage_ ? codePage_->encode(code) : code;
    // A character that the code page cannot encode yields glyph 0, not an empty result, so
    // charToGlyph() does not try its symbol fallback for it.
    return encoded && cmap_ ? cmap_->lookup(*encoded) : 0;
}

uint16_t cmnOtf::charToGlyph(char16_t code, bool fallback) const {
    std::optional<uint16_t> glyph = lookup(code);
    const bool isSymbolFont = platform_ == kSfntWindows && encoding_ == kSfntSymbol;
    if (!glyph && fallback && isSymbolFont && os2Length_ >= kOs2LengthWithFirstChar) {
        // Symbol fonts may place their characters in a range of their own, so the code is moved to
        // count from the font's first character as if that were the space. With a first character
        // of 0xF020, 'A' (0x41) becomes 0xF041.
        glyph = lookup(uint16_t(os2_.u16(64) - u' ' + code));
    }
    return glyph.value_or(0);
}

bool cmnOtf::hasGlyphData(uint16_t glyph) const {
    if (!cff_) {
        // For 'glyf' fonts this tests the range alone, so a blank glyph such as a space counts as
        // having data. For CFF fonts an empty charstring does not.
        return glyph < glyphCount_;
    }
    return glyph < cff_->charStrings().count() && !cff_->charStrings().item(glyph).empty();
}

// Empty for a glyph without an outline.
cmnByteView cmnOtf::glyphData(uint16_t glyph) const {
    if (glyph >= glyphCount_) {
        throw cmnException("cmnOtf::glyphData", "No such glyph; glyphID: 0x%04X", glyph);
    }
    const uint32_t start = cmnSfntLocation(loca_, longLoca_, glyph);
    // Two equal neighbouring locations mean no outline, which is why 'loca' has one more entry
    // than there are glyphs. Otherwise the view covers just the ten header bytes: the contour
    // count and the box.
    return start == cmnSfntLocation(loca_, longLoca_, glyph + 1) ? cmnByteView() : glyf_.sub(start, 10);
}

cmnRectF_t cmnOtf::getGlyphBox(uint16_t glyph) const {
    const auto ems = [this](cmnByteView box, int32_t shift) {
        // Boxes are stored as xMin, yMin, xMax, yMax. The shift applies to the x edges alone: with
        // 1000 units per em, an xMin of 50 and a shift of 10 give 0.06.
        const auto edge = [&](uint32_t at, int32_t moved) { return float(box.i16(at) + moved) / unitsPerEm_; };
        return cmnRectF_t{edge(0, shift), edge(6, 0), edge(4, shift), edge(2, 0)};
    };
    if (!cff_) {
        const cmnByteView header = glyphData(glyph);
        if (header.empty()) {
            return {};
        }
        // A contour count of -1 marks a composite glyph. Those glyphs, like all CFF glyphs, get
        // the box of the whole font below.
        if (header.i16(0) != -1) {
            // Moves the outline so that its left edge lies at the side bearing: bearing 60 and
            // xMin 50 give a shift of 10. The head flag says that the two already agree.
            const int32_t shift = head_.u16(16) & kHeadBearingAtZero ? 0 : horizontal_.bearing(glyph) - header.i16(2);
            return ems(header.from(2), shift);
        }
    }
    const cmnRectF_t font = ems(head_.from(36), 0);
    const bool isStated = font.left < font.right && font.bottom < font.top;
    // A font box without area is replaced by a roomy one: one em to the left and below, two ems
    // above, and one em beyond the advance.
    return isStated ? font : cmnRectF_t{-1, 2, getAdvance(glyph) / unitsPerEm_ + 1, -1};
}

float cmnOtf::getAdvance(uint16_t glyph, bool vertical, bool rightToLeft) const {
    if (!vertical) {
        const int32_t advance = horizontal_.advance(glyph);
        return float(rightToLeft ? -advance : advance);
    }
    if (vertical_) {
        return vertical_->advance(glyph);
    }
    // Without vertical metrics the advance is the distance from the origin down to the descender:
    // an origin of 800 and a descender of -200 give 1000.
    float descender = 0;
    const float origin = getVertOrigin(glyph, true, &descender);
    return origin + std::abs(descender);
}

float cmnOtf::getOriginX(uint16_t glyph, bool vertical, bool rightToLeft) const {
    // Vertical text centres the glyph on its line by half the horizontal advance. Right-to-left
    // text starts one advance to the left.
    return vertical ? getAdvance(glyph) / 2 : rightToLeft ? getAdvance(glyph, false, true) : 0;
}

// Sources are tried from the most specific to the most general: VORG, then the top bearing added
// to the top of the glyph, then the ascender of the font.
int32_t cmnOtf::verticalOriginOf(uint16_t glyph) const {
    if (vorg_) {
        const uint32_t count = vorg_->u16(6);
        const auto glyphAt = [this](uint32_t i) { return vorgGlyph(*vorg_, i); };
        uint32_t index = vorgSorted_ ? cmnSfntLowerBound(count, true, glyph, glyphAt) : 0;
        while (!vorgSorted_ && index < count && glyphAt(index) != glyph) {
            ++index;
        }
        cmnSpend(cmnPrice::FontEntry, vorgSorted_ ? 0 : index);
        // The sorted search stops at the first glyph not below the wanted one, so equality has to
        // be tested. Glyphs that are not listed get the table's default origin at byte 4.
        return index < count && glyphAt(index) == glyph ? vorg_->i16(10 + 4 * index) : vorg_->i16(4);
    }
    if (vertical_ && cff_) {
        // A CFF glyph stores no box, so its height comes from glyphYMax(). The sum is made in 64
        // bits and clamped, because that height can be near the limit of int32_t.
        return cmnSaturate<int32_t>(int64_t(vertical_->bearing(glyph)) + cff_->glyphYMax(glyph));
    }
    if (vertical_) {
        const cmnByteView header = glyphData(glyph);
        return vertical_->bearing(glyph) + (header.empty() ? 0 : header.i16(8));
    }
    return os2Length_ >= kOs2LengthWithTypoMetrics ? os2_.i16(68) : hhea_.i16(4);
}

float cmnOtf::getVertOrigin(uint16_t glyph, bool vertical, float* descender) const {
    if (descender) {
        *descender = !vertical ? 0 : os2Length_ >= kOs2LengthWithTypoMetrics ? os2_.i16(70) : hhea_.i16(6);
    }
    return vertical ? float(verticalOriginOf(glyph)) : 0;
}

cmnPoint_t cmnOtf::getGlyphOrigin(uint16_t glyph, bool vertical, bool rightToLeft) const {
    return {getOriginX(glyph, vertical, rightToLeft) / unitsPerEm_, getVertOrigin(glyph, vertical) / unitsPerEm_};
}

// Returns how many characters fit; reaching maxWidth exactly already counts as too wide. If each
// character of "ab cd" is 5 wide and maxWidth is 22, the result is 4, or 2 with breakAtSpace. That
// mode returns 0 when no space came before the overflow, so callers must cope with a line that
// makes no progress.
uint32_t cmnOtf::layoutText(cmnStringView text, float maxWidth, float emSize, bool breakAtSpace) const {
    float width = 0;
    uint32_t lastBreak = 0;
    for (uint32_t i = 0; i < text.size(); ++i) {
        width += getAdvance(charToGlyph(text[i])) / unitsPerEm_ * emSize;
        if (width >= maxWidth) {
            return breakAtSpace ? lastBreak : i;
        }
        if (cmnIsSpace(text[i])) {
            lastBreak = i;
        }
    }
    return uint32_t(text.size());
}

std::vector<cmnString> cmnOtf::getName(uint16_t nameId, uint16_t platform, uint16_t encoding, uint16_t language,
                                       uint16_t length) const {
    const auto matches = [](uint16_t selector, uint16_t value) { return selector == kAny || selector == value; };
    std::vector<cmnString> names;
    size_t units = 0;
    // The limit is tested before each record, so the last string may exceed it, and later matches
    // are left out without an error.
    for (uint32_t i = 0; i < cmnSfntName_t::count(name_) && units < kMaxNameUnits; ++i) {
        const cmnSfntName_t record = cmnSfntName_t::read(name_, i);
        if (matches(nameId, record.nameId) && matches(platform, record.platform) &&
            matches(encoding, record.encoding) && matches(language, record.language) &&
            matches(length, record.length)) {
            units += names.emplace_back(record.text(name_)).size();
        }
    }
    return names;
}

std::optional<cmnOtfDescription_t> cmnOtf::getDescription() const {
    // Any platform and encoding will do, so the first English family name in table order is used.
    const std::vector<cmnString> names = getName(kSfntFamily, kAny, kAny, kSfntEnglish);
    if (names.empty() || os2Length_ == 0) {
        return std::nullopt;
    }
    const uint16_t selection = os2_.u16(62);
    return cmnOtfDescription_t{names.front(), cmnString(charsetName(platform_, encoding_)), (selection & kOs2Bold) != 0,
                               (selection & kOs2Italic) != 0};
}

cmnStringView cmnOtf::charsetName(uint16_t platform, uint16_t encoding) {
    constexpr cmnStringView kUnknown = u"unknown-8bit";
    // Indexed by the Windows encoding number; 7 to 9 have no charset, and 10 is UCS-4.
    static constexpr cmnStringView kWindows[] = {
        u"adobe-symbol-encoding", u"utf-16", u"shift-jis", u"gb2312", u"big5",           u"euc-kr",
        u"iso-2022-kr",           kUnknown,  kUnknown,     kUnknown,  u"iso-10646-ucs-4"};
    switch (platform) {
        case kSfntUnicode:
        case kSfntIso: return kUnknown;
        case kSfntMac: return u"macintosh";
        case kSfntWindows: return encoding < std::size(kWindows) ? kWindows[encoding] : kUnknown;
        default: return {};
    }
}
