/*
 * Collects what is needed of a Type 1 or CID-keyed font program by watching its tokens go by. The
 * clear text comes first and gives the general keys and the data on masters; then the reader moves
 * on to the private dictionary, by way of decryption for a plain font or back to a remembered
 * place for a CID-keyed one. Plain hinting values go straight into the result, while per-master
 * values wait until both parts are read and are then blended. Glyphs are not read here: the result
 * keeps a reader placed at the first of them.
 */
#include "font/engine/postscript/type1/tvlPsType1Dict.h"

#include <set>

#include "font/engine/core/tvlFixed.h"
#include "font/engine/postscript/type1/tvlPsMasters.h"

namespace {

constexpr size_t kMaxMasters = 16;
// Four axes have at most 16 corners, which agrees with the limit on masters, and the requested
// design has four entries.
constexpr size_t kMaxAxes = 4;

// A list of numbers, or a list of such lists with one number for each master.
struct NumberList {
    std::vector<double> values;
    bool perMaster = false;
};

// Bounds on the total count of values in a list, and the faults to report. Where no per-master
// limit is given it is 0, so the first number in a nested list fails, with the same fault as a
// plain list unless another is named.
struct ListLimits {
    size_t plain;
    tvlErr plainFault;
    size_t perMaster = 0;
    tvlErr perMasterFault = plainFault;
};

constexpr std::pair<std::string_view, uint32_t tvlPsCidData_t::*> kCidKeys[] = {
    {"CIDCount", &tvlPsCidData_t::cidCount},   {"CIDMapOffset", &tvlPsCidData_t::mapOffset},
    {"FDBytes", &tvlPsCidData_t::fdBytes},     {"GDBytes", &tvlPsCidData_t::gdBytes},
    {"SubrCount", &tvlPsCidData_t::subrCount}, {"SubrMapOffset", &tvlPsCidData_t::subrMapOffset},
    {"SDBytes", &tvlPsCidData_t::sdBytes},
};

// The program is never run: a key is a name outside any procedure, and its value is the tokens that follow.
class Parser {
public:
    Parser(cmnByteView data, tvlPool& pool) : reader_(data), pool_(pool) {}

    tvlPsType1Dict_t parse(const std::array<uint16_t, 4>& design) {
        parseClearText();
        if (isCidKeyed_) {
            tvlRequire(fdArray_.has_value(), tvlErr::NoPrivate);
            // Must be taken before the reader is replaced. The blank after "StartData" is used up
            // with the word, so the rest begins exactly at the binary data.
            cid_.data = reader_.rest();
            reader_ = *fdArray_;
            // Goes into the first font dictionary of the array, whose private values then serve
            // for the whole font.
            reader_.skipPast("dup");
        } else {
            reader_.startEexec();
        }
        tvlRequire(reader_.skipPast("Private"), tvlErr::NoPrivate);
        tvlPsParsePrivate();
        if (isCidKeyed_) {
            dict_.cid = cid_;
        }
        // Comes last because it needs the masters from the clear text and the per-master lists
        // from the private dictionary.
        if (dict_.axisCount != 0) {
            tvlPsBlendPrivate(masters_, std::span(design).first(dict_.axisCount), dict_.weights, dict_.hints);
        }
        return std::move(dict_);
    }

private:
    // For keys whose first appearance counts; for others a later value replaces or adds to an
    // earlier one. Asking also records the key, so each test must ask once. A repeated key falls
    // through to the last branch, where it matches nothing.
    bool isFirst(const std::string& key) { return seen_.insert(key).second; }

    void parseClearText() {
        // Running out of tokens also ends the loop; the search for "Private" then fails.
        while (const tvlPsToken_t token = reader_.nextToken()) {
            if (token.is("eexec") || token.is("StartData")) {
                return;
            }
            if (token.isName() && !reader_.inProcedure()) {
                readFontKey(token.text);
            }
        }
    }

    void readFontKey(const std::string& key) {
        if (key == "FontMatrix") {
            const NumberList list = readList({6, tvlErr::BadFontMatrix});
            tvlRequire(list.values.size() == 6, tvlErr::BadFontMatrix);
            // The linear part alone is kept; the two offsets are checked for presence and dropped.
            std::copy_n(list.values.begin(), 4, dict_.matrix.emplace().begin());
        } else if (key == "FontBBox") {
            const NumberList list = readList({64, tvlErr::BadFontBBox, 64});
            tvlRequire(list.values.size() >= 4, tvlErr::BadFontBBox);
            // A per-master box is checked but leaves the box as it was.
            dict_.box = list.perMaster ? dict_.box : tvlPsBoxOf(list.values);
        } else if (key == "Weight" && isFirst(key)) {
            readStyle(tvlFontStyle::Bold, tvlPsTokenKind::String, "Bold");
        } else if (key == "isFixedPitch" && isFirst(key)) {
            readStyle(tvlFontStyle::FixedPitch, tvlPsTokenKind::Name, "true");
        } else if (key == "ItalicAngle" && isFirst(key)) {
            const tvlPsToken_t angle = reader_.nextToken();
            dict_.style.set(tvlFontStyle::Italic, angle.isInteger() && angle.number != 0);
        } else if (key == "CIDInit") {
            isCidKeyed_ = true;
        } else if (key == "FDArray") {
            // A copy of the reader marks the place, to be returned to after the clear text has
            // been read through.
            fdArray_ = reader_;
        } else if (key == "WeightVector" && isFirst(key)) {
            readWeights();
        } else if (key == "BlendAxisTypes" && isFirst(key)) {
            readAxes();
        } else if (key == "BlendDesignPositions") {
            masters_.positions = readList({0, tvlErr::BadBlendWeights, kMaxMasters * kMaxAxes}).values;
        } else if (key == "BlendDesignMap") {
            masters_.designMap = readList({0, tvlErr::BadBlendDesignMap, 100}).values;
        } else {
            readCidKey(key);
        }
    }

    void readStyle(tvlFontStyle style, tvlPsTokenKind kind, std::string_view spelling) {
        const tvlPsToken_t value = reader_.nextToken();
        dict_.style.set(style, value.kind == kind && spelling.find(value.text) != spelling.npos);
    }

    void readCidKey(const std::string& key) {
        for (const auto& [name, field] : kCidKeys) {
            if (key == name) {
                cid_.*field = cmnSaturate<uint32_t>(reader_.nextToken().number);
            }
        }
    }

    void readWeights() {
        dict_.weights = readList({kMaxMasters, tvlErr::BadWeightVector}).values;
        // There is one master for each corner of the design space: with three axes already known,
        // exactly 8 weights are required.
        tvlRequire(dict_.axisCount == 0 || dict_.weights.size() == size_t(1) << dict_.axisCount,
                   tvlErr::BadWeightVector);
        std::ranges::transform(dict_.weights, dict_.weights.begin(), tvlPsWeightOf);
    }

    void readAxes() {
        tvlRequire(reader_.nextToken().is("["), tvlErr::BadBlendAxisTypes);
        for (tvlPsToken_t token = reader_.nextToken(); !token.is("]"); token = reader_.nextToken()) {
            // The end of the data is not a name, so a list that is never closed fails here and
            // does not loop forever.
            tvlRequire(token.isName() && ++dict_.axisCount <= kMaxAxes, tvlErr::BadBlendAxisTypes);
        }
    }

    NumberList readList(const ListLimits& limits) { return readList(reader_.nextToken(), limits); }

    // In brackets or braces, nested to any depth.
    NumberList readList(tvlPsToken_t token, const ListLimits& limits) {
        // Looks at the token by reference, so that it answers for the current one each time round
        // the loop.
        const auto opens = [&] { return token.is("[") || token.is("{"); };
        tvlRequire(opens(), limits.plainFault);
        NumberList list;
        // Nesting is flattened: "[[1 2] [3 4]]" gives 1 2 3 4 and is marked as per-master.
        // Brackets and braces are counted alike.
        for (int64_t depth = 1; depth > 0;) {
            token = reader_.nextToken();
            if (opens()) {
                list.perMaster = true;
                ++depth;
            } else if (token.is("]") || token.is("}")) {
                --depth;
            } else {
                // The end of the data is not a number and so fails too. The limit changes as soon
                // as an inner list opens.
                tvlRequire(token.isNumber() && list.values.size() < (list.perMaster ? limits.perMaster : limits.plain),
                           list.perMaster ? limits.perMasterFault : limits.plainFault);
                list.values.push_back(token.number);
            }
        }
        return list;
    }

    void tvlPsParsePrivate() {
        std::optional<double> length;
        while (const tvlPsToken_t token = reader_.nextToken()) {
            // Binary data must be jumped over by its length, since its bytes could look like
            // tokens. In "dup 5 12 RD" the length is 12, the integer directly before the name.
            if (length && token.isRD()) {
                reader_.skipBytes(cmnSaturate<uint32_t>(*length));
            } else if (token.isName() && !reader_.inProcedure()) {
                if (token.is("CharStrings")) {
                    tvlPsBeginCharStrings();
                    return;
                }
                // Ends the first entry of the array, so that the private values of later font
                // dictionaries do not replace these.
                if (isCidKeyed_ && token.is("put")) {
                    return;
                }
                readPrivateKey(token.text);
            }
            // Any token between the integer and the name makes the length void.
            length = token.isInteger() ? std::optional(token.number) : std::nullopt;
        }
    }

    void readPrivateKey(const std::string& key) {
        tvlPsPrivate_t& hints = dict_.hints;
        if (key == "Subrs" && isFirst(key)) {
            tvlPsReadSubrs();
        } else if (key == "lenIV") {
            const tvlPsToken_t value = reader_.nextToken();
            tvlRequire(value.isInteger(), tvlErr::BadLenIV);
            dict_.lenIV = int32_t(value.number);
        } else if (key == "BlueValues") {
            // The limit for per-master lists is on the total: 112 numbers are 7 values for each of
            // 16 masters.
            if (const auto values = readPlain({27, tvlErr::BadBlueValues, 112}, &masters_.blueValues)) {
                hints.setBlueValues(*values);
            }
        } else if (key == "OtherBlues") {
            if (const auto values = readPlain({19, tvlErr::BadOtherBlues, 80}, &masters_.otherBlues)) {
                hints.addOtherBlues(*values);
            }
        } else if (key == "StdHW") {
            readStemWidth({1, tvlErr::BadStdHW, 4, tvlErr::BadBlendStdHW}, hints.stdHW, masters_.stdHW);
        } else if (key == "StdVW") {
            readStemWidth({1, tvlErr::BadStdVW, 4, tvlErr::BadBlendStdVW}, hints.stdVW, masters_.stdVW);
        } else if (key == "StemSnapH") {
            // Per-master snaps are checked and dropped, so snap widths are not blended.
            readStemSnap(tvlErr::BadStemSnapH, hints.stemSnapH);
        } else if (key == "StemSnapV") {
            readStemSnap(tvlErr::BadStemSnapV, hints.stemSnapV);
        } else {
            checkUnusedKey(key);
            readCidKey(key);
        }
    }

    // The values of a plain list. Those of a per-master list go to `perMaster`, when they are wanted at all.
    std::optional<std::vector<double>> readPlain(const ListLimits& limits, std::vector<double>* perMaster) {
        NumberList list = readList(limits);
        if (!list.perMaster) {
            return std::move(list.values);
        }
        if (perMaster) {
            *perMaster = std::move(list.values);
        }
        return std::nullopt;
    }

    void readStemWidth(const ListLimits& limits, int32_t& width, std::vector<double>& perMaster) {
        if (const auto values = readPlain(limits, &perMaster)) {
            // An empty plain list has no front to read. An empty per-master list is stored, and
            // blending passes over it because its size does not match the weights.
            tvlRequire(!values->empty(), limits.plainFault);
            width = tvlRoundToShort(values->front());
        }
    }

    void readStemSnap(tvlErr fault, std::vector<int32_t>& snaps) {
        constexpr size_t kMax = tvlPsPrivate_t::kMaxSnaps;
        if (const auto values = readPlain({kMax, fault, kMax * kMaxMasters}, nullptr)) {
            snaps = tvlPsSnapsOf(*values);
        }
    }

    // Hinting takes no notice of these, but they must be well formed.
    void checkUnusedKey(const std::string& key) {
        const auto isBoolean = [](const tvlPsToken_t& token) { return token.is("true") || token.is("false"); };
        if (key == "BlueScale" || key == "BlueShift") {
            const bool isScale = key == "BlueScale";
            if (const tvlPsToken_t value = reader_.nextToken(); value.is("[")) {
                // The opening bracket has already been read and the reader cannot give it back, so
                // the token is handed over.
                readList(value, {kMaxMasters, isScale ? tvlErr::BadBlendBlueScale : tvlErr::BadBlendBlueShift});
            } else {
                tvlRequire(value.isNumber(), isScale ? tvlErr::BadBlueScale : tvlErr::BadBlueShift);
            }
        } else if (key == "ForceBoldThreshold" && isFirst(key)) {
            tvlRequire(reader_.nextToken().isNumber(), tvlErr::BadForceBoldThreshold);
        } else if (key == "ForceBold") {
            if (tvlPsToken_t value = reader_.nextToken(); value.is("[")) {
                // Stops at the first token that is not a boolean, which must then be the closing
                // bracket.
                while (isBoolean(value = reader_.nextToken())) {
                }
                tvlRequire(value.is("]"), tvlErr::BadBlendForceBold);
            } else {
                tvlRequire(isBoolean(value), tvlErr::BadForceBold);
            }
        }
    }

    uint32_t readCount(tvlErr malformed) {
        const tvlPsToken_t token = reader_.nextToken();
        tvlRequire(token.isInteger() && token.number >= 0, malformed);
        // Integer tokens are held within 32 signed bits, so a value that is not negative fits.
        return uint32_t(token.number);
    }

    void tvlPsReadSubrs() {
        const size_t count = readCount(tvlErr::BadSubrs);
        tvlRequire(reader_.nextToken().is("array"), tvlErr::BadSubrs);
        // The pool is asked before the vector is allocated, so that the count claimed by the font
        // is held against the memory limit first.
        dict_.subrsBlock = pool_.take(count * sizeof(tvlPsCharString_t), tvlErr::NoSubrsMemory);
        std::vector<tvlPsCharString_t>& subrs = dict_.subrs.emplace(count);
        for (;;) {
            // Whatever ends the array may be the next key.
            tvlPsReader ahead = reader_;
            // The copy reads ahead, and the real reader follows only once "dup" is found.
            // Otherwise it stays before the token that ended the array, and the caller's loop sees
            // that token.
            tvlPsToken_t token = ahead.nextToken();
            if (token.is("noaccess")) {
                token = ahead.nextToken();
            }
            if (!token.is("dup")) {
                return;
            }
            reader_ = ahead;
            const uint32_t index = readCount(tvlErr::BadSubrs);
            // Entries may come in any order and may leave gaps, which stay as empty charstrings. A
            // repeated number replaces the earlier entry.
            tvlRequire(index < count, tvlErr::BadSubrNumber);
            tvlPsBinaryEntry_t entry = tvlPsReadBinaryEntry(reader_, pool_, tvlErr::BadSubrs, tvlErr::NoSubrs);
            subrs[index] = std::move(entry.charString);
            // An entry ends by one of the names for storing or by "noaccess put"; after "VD"
            // nothing of the kind is expected.
            if (entry.hasEndName) {
                token = reader_.nextToken();
                tvlRequire(token.isNP() || (token.is("noaccess") && reader_.nextToken().is("put")), tvlErr::BadSubrs);
            }
        }
    }

    void tvlPsBeginCharStrings() {
        tvlPsToken_t token;
        // The first integer after the name is the size of the dictionary: "CharStrings 229 dict
        // dup begin" gives 229.
        while ((token = reader_.nextToken()) && !token.isInteger()) {
        }
        dict_.charStringCapacity = cmnSaturate<uint32_t>(token.number);
        tvlRequire(token && reader_.skipPast("begin"), tvlErr::BadCharStrings);
        // A copy placed just after "begin", from which the glyphs can be read later and more than
        // once.
        dict_.charStrings = reader_;
    }

    tvlPsReader reader_;
    tvlPool& pool_;
    tvlPsType1Dict_t dict_;
    std::set<std::string> seen_;
    // Filled from both parts of the program, and used only when the font has axes.
    tvlPsMasters_t masters_;
    bool isCidKeyed_ = false;
    tvlPsCidData_t cid_;
    std::optional<tvlPsReader> fdArray_;
};

}  // namespace

tvlPsType1Dict_t tvlPsParseFont(cmnByteView data, const std::array<uint16_t, 4>& design, tvlPool& pool) {
    return Parser(data, pool).parse(design);
}

tvlPsBinaryEntry_t tvlPsReadBinaryEntry(tvlPsReader& reader, tvlPool& pool, tvlErr malformed, tvlErr noMemory) {
    const tvlPsToken_t length = reader.nextToken();
    const tvlPsToken_t name = reader.nextToken();
    // The sign is checked before the length is turned into a size, where a negative number would
    // become a huge one.
    tvlRequire(length.isInteger() && length.number >= 0 && name.isRD(), malformed);
    tvlPool::Block block = pool.take(size_t(length.number), noMemory);
    // The word reader has used up the one blank after the name, so the data starts at the next
    // byte. The bytes are stored still encrypted as a charstring, and the block from the pool
    // lives as long as they do.
    return {tvlPsCharString_t(reader.readBytes(size_t(length.number)), std::move(block)), !name.is("VD")};
}
