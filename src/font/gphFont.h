#pragma once

#include "common/cmnByteView.h"
#include "font/gphFontFace.h"
#include "font/xpsFont.h"
#include "platform/palGdi.h"
#include "render/gphMemMgr.h"

class gphFontRip;

// A font part as the renderer uses it. The file is a purgeable block, read when a face is first asked for; the faces
// and the registration with GDI go when it is purged. The rasteriser must outlive the part.
class gphFont final : public gphMemBlk, public xpsFont {
public:
    // A face, whose font stays in memory for a scope.
    class FaceRef {
    public:
        ~FaceRef() { unrefFace(); }
        FaceRef(const FaceRef&) = delete;
        FaceRef& operator=(const FaceRef&) = delete;

        const gphFontFace& operator*() const { return *face_; }
        const gphFontFace* operator->() const { return face_; }

    private:
        friend class gphFont;
        FaceRef(gphFont& font, uint32_t index);
        void unrefFace();

        gphFont& font_;
        bool wasPinned_;
        const gphFontFace* face_;
    };

    gphFont(gphFontRip& rip, cmnStringView name, opcPartType_t type, opcPackage& package);
    gphFont(gphFontRip& rip, cmnStringView name, cmnStreamRef stream, opcPartType_t type, opcPackage& package);
    ~gphFont() override;

    gphFontRip& rip() const { return rip_; }
    // The block, while it is locked.
    cmnByteView file() const { return {data(), size_t(size())}; }

    // Throws when the font cannot be read, is not sound, or has no such face.
    FaceRef refFace(uint32_t index) { return {*this, index}; }
    // The family name, unique to it, under which GDI knows a face; valid until the block is purged. The font is
    // registered on the way. Only for a rasteriser that draws through GDI.
    const cmnString& getLogfontName(uint32_t index);

private:
    uint64_t requiredSize() override;
    void onLock() override;
    void onUnlock() override;

    void enumFaces();
    const gphFontFace& faceAt(uint32_t index);
    void _makeCopy();

    gphFontRip& rip_;
    std::vector<std::unique_ptr<gphFontFace>> faces_;  // null until first used; empty until they have been counted
    std::vector<cmnString> familyNames_;
    palFontResource registration_ = palFontResource::None;
};
