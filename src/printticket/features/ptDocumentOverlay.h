#pragma once

#include "printticket/features/ptEmbedded.h"
#include "printticket/ptContent.h"
#include "printticket/ptElement.h"

enum class ptOverlayMode : uint32_t { None, Create, Include, IncludeOddEven };

// Either records the job's first page as an overlay package, or lays the first page of such a package over or under
// the document's pages. Packages are loaded while the ticket is read; if one cannot be, the feature is left untyped.
class ptDocumentOverlay final : public ptCopyable<ptDocumentOverlay> {
public:
    explicit ptDocumentOverlay(const ptSource_t& source);

    ptOverlayMode mode() const { return mode_; }
    bool isUnderlay() const { return underlay_; }
    // Of Create: the file to write, which is named after the time when the ticket was read, and the overlay's name.
    const cmnString& targetPath() const { return targetPath_; }
    cmnString name() const { return name_.valueOr({}); }

    // With IncludeOddEven an even `number` takes the second package. True also when there is nothing to add.
    bool apply(xpsPage& page, const ptTicket* ticket, uint32_t number, bool byReference) const;
    std::optional<ptNode> toXml() const override;

private:
    struct Package {
        cmnString file;
        ptEmbedded embedded;
        std::shared_ptr<const ptOverlayContent> content;
    };

    void _bind(ptTree& tree) override { name_.bind(tree); }
    void _readCreate(const ptSource_t& source);
    void _readInclude(const ptSource_t& source);
    void _prepare(ptContentLoader& loader, opcPackage& package);

    ptOverlayMode mode_;
    bool underlay_ = false;
    std::vector<Package> packages_;
    cmnString directory_, extension_, targetPath_;
    ptStringParameter name_;
};
