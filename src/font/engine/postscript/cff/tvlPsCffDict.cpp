/*
 * Walks the operators of a CFF DICT in stored order and writes what they say into one result. A
 * Private DICT or a synthetic base is parsed by the same parser when its operator turns up, so it
 * fills the same result, and operators that follow can override it. Multiple-master operators run
 * charstring programs that leave the design and the weights in the shared registers. One budget of
 * references covers this nesting and ends DICTs that lead back to themselves.
 */
#include "font/engine/postscript/cff/tvlPsCffDict.h"

#include <cmath>
#include <numeric>

#include "common/cmnWorkMeter.h"
#include "font/engine/core/tvlFixed.h"
#include "font/engine/postscript/tvlPsNames.h"

namespace {

constexpr int32_t kBoldSid = 384;
constexpr int32_t kEncryptedLenIV = 4;
// DICTs and design programs that one DICT may lead to. A synthetic multiple-master font needs seven.
constexpr int kMaxReferences = 16;
constexpr int32_t kMaxBuildCharArray = 4096;

// The operands of one operator.
class Operands {
public:
    // Only a view of the scanner's operands, so it must not outlive the operator it was made for.
    explicit Operands(std::span<const double> values) : values_(values) {}

    std::span<const double> all() const { return values_; }
    // Counted from the last; 0 when there is none.
    int32_t last(size_t back = 0) const {
        // For the operands 18 500, last() is 500 and last(1) is 18.
        return back < values_.size() ? tvlRoundToLong(values_[values_.size() - 1 - back]) : 0;
    }
    uint32_t offset(tvlErr whenNegative) const {
        // Checked before the cast, which would turn a negative number into a huge offset.
        tvlRequire(last() >= 0, whenNegative);
        return uint32_t(last());
    }
    std::vector<double> padded(size_t count) const {
        std::vector<double> values(values_.begin(), values_.end());
        // Fills up with zeros or cuts the tail, so callers can read a fixed number of values even
        // when the operator came with none.
        values.resize(count);
        return values;
    }
    // Of a list that is stored as differences.
    std::vector<double> summed() const {
        // 10 5 20 gives 10 15 35.
        std::vector<double> sums(values_.size());
        std::partial_sum(values_.begin(), values_.end(), sums.begin());
        return sums;
    }

private:
    std::span<const double> values_;
};

class Parser {
public:
    Parser(const tvlPsCffFontSet_t& fontSet, const std::array<uint16_t, 4>& design, cmnType2Registers_t& registers,
           tvlPsCffDict_t& dict)
        : fontSet_(fontSet), design_(design), registers_(registers), dict_(dict) {}

    void parse(cmnByteView data) {
        // Counted on entry, so the first DICT takes one of the 16 references too.
        spend();
        cmnCFFDict_t scanner(data);
        while (const std::optional<cmnCFFKey> key = scanner.next()) {
            cmnSpend(cmnPrice::FontEntry, 12);
            const Operands operands(scanner.operands().values());
            if (*key == cmnCFFKey::Type2Program) {
                // The program runs on the DICT's own operand stack, so what it leaves there serves
                // the next operator. The scanner goes on at the position that the run returns.
                scanner.resume(runProgram({}, scanner.rest(), scanner.operands()));
            } else if (*key == cmnCFFKey::Subrs) {
                // Subrs counts from the start of the DICT that holds it, but the INDEX wants an
                // offset into the font set. With the Private DICT at 3000 and an operand of 120
                // the INDEX lies at 3120.
                dict_.localSubrs = cmnCFFIndex_t(
                    fontSet_.data, uint32_t(data.data() - fontSet_.data.data()) + uint32_t(operands.last()));
            } else if (*key == cmnCFFKey::ItalicAngle) {
                // Angles that lean to the right are negative, hence the absolute value. An integer
                // must exceed one degree, so -1 is not italic and -12 is; where the scanner has
                // met a real number, -0.5 is enough.
                const double angle = std::abs(operands.padded(1)[0]);
                addStyle(tvlFontStyle::Italic, angle > (scanner.hasReal() ? 1 : 0));
            } else {
                apply(*key, operands);
            }
        }
    }

private:
    void spend() { tvlRequire(++references_ <= kMaxReferences, tvlErr::BadSyntheticBase); }

    // Styles are added and not taken back: a ForceBold of 0 leaves a Bold that came from Weight.
    void addStyle(tvlFontStyle style, bool applies) {
        if (applies) {
            dict_.style |= style;
        }
    }

    void apply(cmnCFFKey key, const Operands& operands) {
        using enum cmnCFFKey;
        tvlPsPrivate_t& hints = dict_.hints;
        switch (key) {
            case Weight: addStyle(tvlFontStyle::Bold, operands.last() == kBoldSid); break;
            case ForceBold: addStyle(tvlFontStyle::Bold, operands.last() != 0); break;
            case IsFixedPitch: dict_.isFixedPitch = operands.last() != 0; break;
            case FontBBox: dict_.box = tvlPsBoxOf(operands.padded(4)); break;
            // Of the six operands the last two, the translation, are cut off.
            case FontMatrix: std::ranges::copy(operands.padded(4), dict_.matrix.emplace().begin()); break;
            case BlueValues: hints.setBlueValues(operands.summed()); break;
            case OtherBlues: hints.addOtherBlues(operands.summed()); break;
            case StdHW: hints.stdHW = operands.last(); break;
            case StdVW: hints.stdVW = operands.last(); break;
            case StemSnapH: hints.stemSnapH = tvlPsSnapsOf(operands.summed()); break;
            case StemSnapV: hints.stemSnapV = tvlPsSnapsOf(operands.summed()); break;
            case DefaultWidthX: dict_.defaultWidth = int16_t(operands.last()); break;
            case NominalWidthX: dict_.nominalWidth = int16_t(operands.last()); break;
            case CharstringType: dict_.hasType2CharStrings = operands.last() == 2; break;
            case LenIV: dict_.isEncrypted = operands.last() == kEncryptedLenIV; break;
            case Charset: dict_.charset = operands.offset(tvlErr::NegativeCharsetOffset); break;
            case Encoding: dict_.encoding = operands.offset(tvlErr::NegativeEncodingOffset); break;
            case CharStrings:
                tvlRequire(operands.last() != 0, tvlErr::NoCharStringsOffset);
                dict_.charStrings = cmnCFFIndex_t(fontSet_.data, operands.offset(tvlErr::NegativeCharStringsOffset));
                break;
            // The operands are the size and then the offset, so the last one is where the data
            // starts.
            case Private: parse(fontSet_.data.sub(uint32_t(operands.last()), uint32_t(operands.last(1)))); break;
            case SyntheticBase:
                tvlRequire(uint32_t(operands.last()) < fontSet_.topDicts.count(), tvlErr::BadSyntheticBase);
                // The base is read into the same result at this point, so operators after this one
                // override its values.
                parse(fontSet_.topDicts.item(uint32_t(operands.last())));
                break;
            case MultipleMaster: setUpMasters(operands); break;
            case Ros: dict_.isCidKeyed = true; break;
            case FdArray: dict_.fdArray = uint32_t(operands.last()); break;
            case FdSelect:
                spend();
                dict_.fdSelect.emplace(fontSet_.data, uint32_t(operands.last()));
                break;
            case Chameleon: throw tvlFailure(tvlErr::BadDictOperator);
            default: break;
        }
    }

    size_t runProgram(const cmnType2Font_t& font, cmnByteView program, cmnCFFStack& stack) {
        // The program is run for its effect on the registers and the stack, so the client has
        // nothing to do.
        cmnType2Client drawsNothing;
        return cmnType2(font, registers_, drawsNothing, stack).runProgram(program);
    }

    // The operands: the number of masters, the default design, the length of the BuildCharArray, and the strings
    // that hold the programs from design to normalised design and from that to weights.
    void setUpMasters(const Operands& operands) {
        // Four operands are fixed and the others are one default value per axis. Six operands
        // therefore mean two axes: the master count, two design values, the array length and two
        // string numbers.
        const size_t count = operands.all().size();
        tvlRequire(count >= 4 && count - 4 <= registers_.userDesign.size(), tvlErr::BadMultipleMaster);
        const uint32_t masterCount = uint32_t(operands.last(count - 1));
        // The casts make negative operands huge, so the upper limits refuse them as well.
        tvlRequire(masterCount <= registers_.weights.size() && uint32_t(operands.last(2)) <= kMaxBuildCharArray,
                   tvlErr::BadMultipleMaster);
        registers_.masterCount = masterCount;
        registers_.buildCharArray.assign(size_t(operands.last(2)), 0);
        dict_.axisCount = count - 4;

        // A requested design that yields unusable weights is not an error; the default design
        // below then replaces it.
        if (design_[0] != kTvlNoDesignValue) {
            std::ranges::transform(design_, registers_.userDesign.begin(),
                                   [](uint16_t value) { return int16_t(value); });
            if (computeWeights(operands.last(1), operands.last())) {
                return;
            }
        }
        std::ranges::copy(operands.all().subspan(1, dict_.axisCount), registers_.userDesign.begin());
        // After the default there is nothing left to fall back on, so a failure here refuses the
        // font.
        tvlRequire(computeWeights(operands.last(1), operands.last()), tvlErr::BadMultipleMaster);
    }

    // The second program starts from the normalised design that the first one leaves in the
    // registers, so their order is fixed, and it is skipped when a normalised value lies outside 0
    // to 2. The spans look into the registers and are read after the run.
    bool computeWeights(int32_t normalizeSid, int32_t convertSid) {
        const auto run = [&](int32_t sid, std::span<const double> results, double limit) {
            // Lower numbers mean the standard strings, which the font set does not store; the
            // subtraction below would wrap for them.
            tvlRequire(sid >= int32_t(kTvlPsStandardStringCount), tvlErr::BadMultipleMaster);
            spend();
            cmnCFFStack stack;
            runProgram({fontSet_.globalSubrs}, fontSet_.strings.item(uint32_t(sid) - kTvlPsStandardStringCount), stack);
            return std::ranges::all_of(results, [&](double value) { return value >= 0 && value <= limit; });
        };
        const std::span<const double> weights = std::span(registers_.weights).first(registers_.masterCount);
        // The sum starts at -1, so weights such as 0.25 and 0.75 come to 0. Only a rounding error
        // of 1 / kTvlOne is let through.
        return run(normalizeSid, std::span(registers_.normalizedDesign).first(dict_.axisCount), 2) &&
               run(convertSid, weights, 1) &&
               std::abs(std::accumulate(weights.begin(), weights.end(), -1.0)) <= 1.0 / kTvlOne;
    }

    const tvlPsCffFontSet_t& fontSet_;
    const std::array<uint16_t, 4>& design_;
    cmnType2Registers_t& registers_;
    tvlPsCffDict_t& dict_;
    int references_ = 0;
};

}  // namespace

// Each INDEX begins where the one before it ends, and the first after the header, whose size is
// byte 2. Members are initialised in the order of their declaration, so that order in the struct
// must stay as it is.
tvlPsCffFontSet_t::tvlPsCffFontSet_t(cmnByteView bytes)
    : data(bytes),
      names(data, data.u8(2)),
      topDicts(data, names.end()),
      strings(data, topDicts.end()),
      globalSubrs(data, strings.end()) {}

void tvlPsParseDict(const tvlPsCffFontSet_t& fontSet, cmnByteView data, const std::array<uint16_t, 4>& design,
                    cmnType2Registers_t& registers, tvlPsCffDict_t& dict) {
    Parser(fontSet, design, registers, dict).parse(data);
}
