#pragma once

#include <optional>

#include "package/opc/opcPartManaged.h"
#include "render/gphFormat.h"

class gphColorMgr;

// The part that holds an ICC profile. It knows the profile's colour space, which it reads from the header when first
// asked, and the id that the colour manager has given it.
class xpsProfile final : public opcPartManagedShell {
public:
    // A part of the package's archive, and one whose data is a seekable stream.
    xpsProfile(cmnStringView name, opcPackage& package);
    xpsProfile(cmnStringView name, cmnStreamRef stream, opcPackage& package);
    ~xpsProfile() override;

    // The colour space is an ICC signature as cmnTag() gives it; the published sRGB profile answers "sRGB". A header
    // that makes no sense gives 0; one that cannot be read is recorded, and gives false the first time.
    bool getColorSpace(uint32_t& signature);
    bool getChannels(uint32_t& channels);
    // For a profile whose header need not be read.
    void setColorSpace(uint32_t signature);

    // kGphProfileNone until registered.
    gphProfileId id() const { return id_; }
    // Marks a built-in profile as one of the four standard ones, before it is registered.
    void idSet(gphProfileId id) { id_ = id; }

    // The whole profile; nothing when it cannot be read.
    std::optional<std::vector<uint8_t>> bytes();

private:
    friend class gphColorMgr;

    bool _query();
    bool readHeader();

    gphProfileId id_ = kGphProfileNone;
    uint32_t colorSpace_ = 0;
    uint32_t channels_ = 0;
    bool queried_ = false;
    gphColorMgr* owner_ = nullptr;
};
