/*
 * Turns the overlay feature of a ticket into either a target path for a recording or a list of
 * packages to lay on pages, and writes it back as XML. The constructor settles the mode first,
 * because the mode decides which reader runs. If the source brings a loader, the contents of the
 * packages are fetched next, and apply() later picks one of them by page number. None and Create
 * leave the package list empty, so apply() then succeeds without touching the page.
 */
#include "printticket/features/ptDocumentOverlay.h"

#include "platform/palSystem.h"

namespace {

constexpr ptKey kModeNames[] = {ptZel(u"None"), ptZel(u"Create"), ptZel(u"Include"), ptZel(u"IncludeOddEven")};
constexpr ptOptions_t kModes{kModeNames};
constexpr ptKey kDirectory = ptZel(u"Directory");
constexpr ptKey kExtension = ptZel(u"FileExtension");
constexpr ptKey kName = ptZel(u"Name");
constexpr ptKey kPackageFeatures[] = {ptZel(u"Overlay"), ptZel(u"Overlay2")};
constexpr ptKey kFile = ptZel(u"File");
constexpr ptKey kLayering = ptZel(u"Layering");
constexpr ptKey kLayerNames[] = {ptZel(u"Overlay"), ptZel(u"Underlay")};
constexpr ptOptions_t kLayers{kLayerNames, ptOptions_t::kStrict};

}  // namespace

// An option without a name counts as Include.
ptDocumentOverlay::ptDocumentOverlay(const ptSource_t& source)
    : ptCopyable(source.id),
      mode_(source.option().name.empty() ? ptOverlayMode::Include : kModes.read<ptOverlayMode>(source.node)) {
    if (mode_ == ptOverlayMode::Create) {
        _readCreate(source);
    } else if (mode_ != ptOverlayMode::None) {
        _readInclude(source);
    }
    // Without a loader the contents stay null: toXml() still works from the file names and
    // embedded text, while apply() reports success and adds nothing.
    if (source.loader) {
        _prepare(*source.loader, source.package);
    }
}

void ptDocumentOverlay::_readCreate(const ptSource_t& source) {
    directory_ = ptScoredValue<cmnString>(source.option(), kDirectory);
    extension_ = ptScoredValue<cmnString>(source.option(), kExtension);
    name_ = source.requiredParameter<cmnString>(source.option(), kName);
    // With a separator, the extension could lead out of the directory.
    if (extension_.find_first_of(u"/\\:") != cmnString::npos) {
        throw ptException(ptException::kInvalid);
    }
    // The time is cut to 32 bits and padded to eight hexadecimal digits, so 255 would give
    // 000000FF.
    targetPath_ = cmnFormatW(u"%ls\\%08X.%ls", directory_, uint32_t(palTimeNow()), extension_);
}

void ptDocumentOverlay::_readInclude(const ptSource_t& source) {
    // Include reads Overlay alone, IncludeOddEven needs Overlay2 as well. Their order in packages_
    // is what apply() and toXml() rely on.
    for (const ptKey name : std::span(kPackageFeatures, mode_ == ptOverlayMode::IncludeOddEven ? 2 : 1)) {
        const ptNode& option = ptRequired(ptRequired(source.node.featureChild(name)).child(ptNodeType::Option));
        packages_.push_back(
            {ptScoredValue<cmnString>(option, kFile), ptEmbedded(option.scoredPropertyChild(kFile)), {}});
    }
    underlay_ = kLayers.read(source.node, kLayering, false);
}

void ptDocumentOverlay::_prepare(ptContentLoader& loader, opcPackage& package) {
    for (Package& overlay : packages_) {
        overlay.content = loader.prepareOverlay(overlay.file, overlay.embedded.text(), package);
        if (!overlay.content) {
            throw ptException(ptException::kForeign);
        }
    }
}

bool ptDocumentOverlay::apply(xpsPage& page, const ptTicket* ticket, uint32_t number, bool byReference) const {
    if (packages_.empty()) {
        return true;
    }
    // Page 3 takes the front package and page 4 the back one. With a single package both are the
    // same.
    const Package& overlay = number % 2 ? packages_.front() : packages_.back();
    return !overlay.content || overlay.content->apply(page, ticket, underlay_, byReference);
}

std::optional<ptNode> ptDocumentOverlay::toXml() const {
    ptNode feature = _featureNode(kModes[mode_]);
    if (mode_ == ptOverlayMode::Create) {
        ptNode& option = feature.children[0];
        option.appendScoredValue(kDirectory, directory_);
        option.appendScoredValue(kExtension, extension_);
        name_.appendTo(option, kName);
    }
    for (size_t i = 0; i < packages_.size(); ++i) {
        ptNode& option = feature.appendChoice(kPackageFeatures[i], {});
        packages_[i].embedded.appendTo(&option.append({ptNodeType::ScoredProperty, kFile, packages_[i].file}));
    }
    if (!packages_.empty()) {
        feature.appendChoice(kLayering, kLayers[underlay_]);
    }
    return feature;
}
