#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/cmnByteView.h"
#include "font/engine/postscript/type1/tvlPsCipher.h"

enum class tvlPsTokenKind {
    End,  // Of the data, or at something that cannot start a token.
    Integer,
    Real,
    String,
    Bracket,
    Name,  // Literal or executable; the text has no slash.
    Brace,
};

struct tvlPsToken_t {
    tvlPsTokenKind kind = tvlPsTokenKind::End;
    std::string text;
    double number = 0;

    explicit operator bool() const { return kind != tvlPsTokenKind::End; }
    bool isInteger() const { return kind == tvlPsTokenKind::Integer; }
    bool isNumber() const { return isInteger() || kind == tvlPsTokenKind::Real; }
    bool isName() const { return kind == tvlPsTokenKind::Name; }
    // A name, a bracket or a brace.
    bool is(std::string_view spelling) const { return kind != tvlPsTokenKind::String && text == spelling; }

    // The names that fonts give their procedures for reading binary data, defining and storing.
    bool isRD() const { return is("RD") || is("-|") || is("VD"); }
    bool isND() const { return is("ND") || is("|-"); }
    bool isNP() const { return is("NP") || is("|"); }
};

// The PostScript tokens of a Type 1 program, segmented or not. A copy goes on from the same place.
class tvlPsReader {
public:
    explicit tvlPsReader(cmnByteView data);

    tvlPsToken_t nextToken();
    // Skips past a name; false when the tokens end first.
    bool skipPast(std::string_view name);
    // Binary data; what the file lacks reads as 0xFF.
    std::vector<uint8_t> readBytes(size_t count);
    void skipBytes(size_t count);

    // After the name "eexec": the rest is encrypted, in binary or in hexadecimal.
    void startEexec();

    bool inProcedure() const { return procedureDepth_ > 0; }
    // The bytes after the last token. Only for clear text.
    cmnByteView rest() const { return data_.from(position_); }

private:
    static constexpr int kEnd = -1;

    int nextRaw() { return position_ < data_.size() ? data_.u8(position_++) : kEnd; }
    int nextHexByte();
    int next();
    int nextSignificant();
    int readEscape();
    tvlPsToken_t readString();
    tvlPsToken_t readHexString();
    std::string readWord(int first);

    cmnByteView data_;
    size_t position_ = 0;
    bool isSegmented_;
    bool isHex_ = false;
    std::optional<tvlPsCipher> cipher_;
    std::optional<int> pushedBack_;
    int64_t procedureDepth_ = 0;
};
