#pragma once

#include <type_traits>

// A word of the bits that `Enum` names. CMN_FLAGS(Enum) after the enum lets two enumerators be joined with |.
template <class Enum>
class cmnFlags {
public:
    using Bits = std::underlying_type_t<Enum>;

    constexpr cmnFlags() = default;
    constexpr cmnFlags(Enum flag) : bits_(Bits(flag)) {}
    static constexpr cmnFlags fromBits(Bits bits) { return Enum(bits); }

    constexpr Bits bits() const { return bits_; }
    constexpr bool none() const { return bits_ == 0; }
    // Whether any of the given flags is set.
    constexpr bool has(cmnFlags flags) const { return (bits_ & flags.bits_) != 0; }

    constexpr cmnFlags without(cmnFlags flags) const { return fromBits(Bits(bits_ & ~flags.bits_)); }
    constexpr void set(cmnFlags flags, bool on = true) { *this = on ? *this | flags : without(flags); }
    constexpr void clear(cmnFlags flags) { *this = without(flags); }
    constexpr void toggle(cmnFlags flags) { bits_ ^= flags.bits_; }

    constexpr cmnFlags& operator|=(cmnFlags flags) { return *this = *this | flags; }
    constexpr cmnFlags& operator&=(cmnFlags flags) { return *this = *this & flags; }
    friend constexpr cmnFlags operator|(cmnFlags a, cmnFlags b) { return fromBits(Bits(a.bits_ | b.bits_)); }
    friend constexpr cmnFlags operator&(cmnFlags a, cmnFlags b) { return fromBits(Bits(a.bits_ & b.bits_)); }
    friend constexpr bool operator==(cmnFlags a, cmnFlags b) { return a.bits_ == b.bits_; }

private:
    Bits bits_ = 0;
};

#define CMN_FLAGS(Enum) \
    constexpr cmnFlags<Enum> operator|(Enum a, Enum b) { return cmnFlags<Enum>(a) | b; }
