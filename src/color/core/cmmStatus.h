#pragma once

#include <cstdint>
#include <exception>

// Why an operation of the colour management module failed. Inside the module a status travels in a cmmError;
// the API layer turns it into a cmmResult_t.
enum class cmmStatus_t : uint32_t {
    UnsupportedKind = 0x10100000,
    UnusableData = 0x10200000,
    OutOfMemory = 0x10204000,
    FileOpen = 0x10206000,
    XmlSyntax = 0x10207000,
    FileCreated = 0x10209000,  // a notice, never thrown
    FileDelete = 0x1020a000,
    ReadPastEnd = 0x1020b000,
    WritePastEnd = 0x1020c000,
    BadArgument = 0x1020d000,
    BadMagic = 0x1020e000,
    DirectoryCreate = 0x1020f000,
    SingularMatrix = 0x10300000,
    UnresolvedReference = 0x10301000,
    BadCurveType = 0x10400000,
    BadLutType = 0x10401000,
    SpaceMismatch = 0x10403000,
    NotAProfile = 0x10404000,
    MissingTag = 0x10406000,
    NoWcsData = 0x10407000,
    NotADeviceModel = 0x10408000,
    NotAGamutMapModel = 0x1040a000,
    Underdetermined = 0x10500000,
    NoConvergence = 0x10501000,
};

enum class cmmResult_t : uint32_t {
    Success = 0,
    Failure = 1,
    OutOfMemory = 2,
    Open = 3,
    Created = 4,
    Delete = 5,
    Transfer = 6,
    Profile = 7,
    NotImplemented = 8,
    Other = 9,
};

// The module's one exception. std::bad_alloc travels as itself and counts as cmmStatus_t::OutOfMemory.
class cmmError : public std::exception {
public:
    explicit cmmError(cmmStatus_t status);

    cmmStatus_t status() const { return status_; }
    const char* what() const noexcept override { return text_; }

private:
    cmmStatus_t status_;
    char text_[40];
};

inline void cmmRequire(bool condition, cmmStatus_t status) {
    if (!condition) {
        throw cmmError(status);
    }
}

cmmResult_t cmmStatusToResult(cmmStatus_t status);
