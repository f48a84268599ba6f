/*
 * Reads and writes media size, type and bin, both as features of their own and as the sub-features
 * of covers, interleaves and other inserted sheets. A size is resolved to microns from a standard
 * table, from explicit values or from ticket parameters, while types and bins keep their option
 * name and an optional selection. ptSheetMedia_t gathers the three as optional members, so that
 * absent ones are skipped again on writing. The caller of toXml() supplies the feature name, and
 * for sizes the namespace of that name also goes to the dimension properties.
 */
#include "printticket/features/ptMedia.h"

#include "config/cfgMediaSize.h"

namespace {

constexpr ptKey kCustomMediaSize = ptPsk(u"CustomMediaSize");
constexpr ptKey kUsePageMediaSize = ptZel(u"UsePageMediaSize");
// These two are in the namespace of their feature.
constexpr cmnStringView kWidth = u"MediaSizeWidth";
constexpr cmnStringView kHeight = u"MediaSizeHeight";
// Table sizes are scaled by this: a width of 2100 tenths of a millimetre becomes 210000 microns.
constexpr int32_t kMicronsPerTenthOfMm = 100;

// A string selection and a numeric one are stored under different property names, chosen by the
// template argument.
template <class Selection>
constexpr ptKey kSelection = ptZel(std::is_same_v<Selection, cmnString> ? u"SelectionString" : u"SelectionIndex");

constexpr ptKey kSize = ptZel(u"MediaSize");
constexpr ptKey kType = ptZel(u"MediaType");
constexpr ptKey kBin = ptZel(u"InputBin");

constexpr ptKey kCoverNames[] = {ptZel(u"NoCover"), ptZel(u"PrintBack"), ptZel(u"PrintBoth"), ptZel(u"PrintFront"),
                                 ptZel(u"BlankCover")};
constexpr ptOptions_t kCovers{kCoverNames, ptOptions_t::kStrict};
constexpr ptKey kInterleaveNames[] = {ptZel(u"NoInterleaves"), ptZel(u"BlankInterleaves"),
                                      ptZel(u"DuplicateInterleaves")};
constexpr ptOptions_t kInterleaves{kInterleaveNames, ptOptions_t::kLenient};

template <class Media>
void readIfPresent(std::optional<Media>& media, const ptSource_t& source, ptKey name) {
    // An absent feature leaves the optional as it was. Media needs a constructor from the source
    // and the feature node, even if it ignores the source.
    if (const ptNode* feature = source.node.featureChild(name)) {
        media.emplace(source, *feature);
    }
}

template <class Media>
void appendIfPresent(const std::optional<Media>& media, ptNode& feature, ptKey name) {
    if (media) {
        feature.append(media->toXml(name));
    }
}

ptSheetMedia_t readInsertedSheet(const ptSource_t& source) {
    ptSheetMedia_t media;
    media.readAll(source);
    // The size may be missing, but a sheet without a type or a bin is rejected.
    if (!media.type || !media.bin) {
        throw ptException(ptException::kInvalid);
    }
    return media;
}

}  // namespace

void ptMediaSize::Length::read(const ptSource_t& source, const ptNode& option, ptKey property) {
    const ptNode* scored = option.scoredPropertyChild(property);
    // A reference makes the length a ticket parameter, which from then on takes precedence over
    // the plain value.
    if (scored && scored->child(ptNodeType::ParameterRef)) {
        // The value field is left alone here and serves as the fallback in microns().
        parameter = source.parameter<int32_t>(option, property);
    } else if (scored || option.name.ns != xmlNamespaceId_t::Psk) {
        value = ptScoredValue<int32_t>(option, property);
    }
}

void ptMediaSize::Length::write(ptNode& option, ptKey property) const {
    // appendTo() tells whether it wrote the parameter; if not, the plain number is written in its
    // place.
    if (!parameter.appendTo(option, property)) {
        option.appendScoredValue(property, value);
    }
}

ptMediaSize::ptMediaSize(const ptSource_t& source, const ptNode& feature) {
    const ptNode& option = ptRequired(feature.child(ptNodeType::Option));
    // An option without a name is treated as a custom size.
    const ptKey name = option.name.empty() ? kCustomMediaSize : option.name.key();
    option_ = name;
    // The option has this meaning only under the sub-feature's name. Both lengths then stay 0, and
    // toXml() writes none.
    usesPageMediaSize_ = name == kUsePageMediaSize && feature.name.key() == kSize;
    if (usesPageMediaSize_) {
        return;
    }
    // The table must be consulted before the two reads below, so that lengths stated in the ticket
    // replace the standard ones.
    if (name.ns == xmlNamespaceId_t::Psk && name != kCustomMediaSize) {
        const cfgMediaSize_t& standard = ptRequired(cfgMediaSizeNamed(name.local));
        width_.value = standard.width * kMicronsPerTenthOfMm;
        height_.value = standard.height * kMicronsPerTenthOfMm;
    }
    width_.read(source, option, {feature.name.ns, kWidth});
    height_.read(source, option, {feature.name.ns, kHeight});
}

ptMediaSize::ptMediaSize(ptExtent_t microns) : option_(kCustomMediaSize) {
    width_.value = int32_t(microns.width);
    height_.value = int32_t(microns.height);
}

ptNode ptMediaSize::toXml(ptKey featureName) const {
    ptNode feature(ptNodeType::Feature, featureName);
    ptNode& option = feature.append(ptNodeType::Option, option_.key());
    if (!usesPageMediaSize_) {
        width_.write(option, {featureName.ns, kWidth});
        height_.write(option, {featureName.ns, kHeight});
    }
    return feature;
}

void ptMediaSize::bind(ptTree& tree) {
    width_.parameter.bindOrCarry(tree);
    height_.parameter.bindOrCarry(tree);
}

template <class Selection>
ptMediaOption<Selection>::ptMediaOption(const ptNode& feature) {
    const ptNode& option = ptRequired(feature.child(ptNodeType::Option));
    option_ = option.name;
    // The selection stays empty if the property is missing or holds a value of the other type.
    const ptNode* property = option.propertyChild(kSelection<Selection>);
    if (const Selection* selection = property ? property->value<Selection>() : nullptr) {
        selection_ = *selection;
    }
}

template <class Selection>
ptNode ptMediaOption<Selection>::toXml(ptKey featureName) const {
    ptNode feature(ptNodeType::Feature, featureName);
    ptNode& option = feature.append(ptNodeType::Option, option_.key());
    if (selection_) {
        option.append({ptNodeType::Property, kSelection<Selection>, *selection_});
    }
    return feature;
}

// The constructor and toXml() are defined in this source file, so a further selection type needs
// its own instantiation here.
template class ptMediaOption<cmnString>;
template class ptMediaOption<int32_t>;

void ptSheetMedia_t::readTypeAndBin(const ptSource_t& source) {
    readIfPresent(type, source, kType);
    readIfPresent(bin, source, kBin);
}

void ptSheetMedia_t::readAll(const ptSource_t& source) {
    readIfPresent(size, source, kSize);
    readTypeAndBin(source);
}

void ptSheetMedia_t::appendTo(ptNode& feature, SizePosition position) const {
    // The position changes only where the size goes; the type comes before the bin either way.
    if (position == kSizeFirst) {
        appendIfPresent(size, feature, kSize);
    }
    appendIfPresent(type, feature, kType);
    appendIfPresent(bin, feature, kBin);
    if (position == kSizeLast) {
        appendIfPresent(size, feature, kSize);
    }
}

void ptSheetMedia_t::bind(ptTree& tree) {
    // The type and the bin hold no parameters, so the size alone needs binding.
    if (size) {
        size->bind(tree);
    }
}

ptZelCover::ptZelCover(const ptSource_t& source)
    : ptCopyable(source.id), kind_(kCovers.read<ptZelCoverKind>(source.node)) {
    // NoCover leaves the media empty, and toXml() then writes the option without sub-features.
    if (kind_ != ptZelCoverKind::NoCover) {
        media_ = readInsertedSheet(source);
    }
}

std::optional<ptNode> ptZelCover::toXml() const {
    ptNode feature = _featureNode(kCovers[kind_]);
    media_.appendTo(feature, ptSheetMedia_t::kSizeLast);
    return feature;
}

ptDocumentInterleaves::ptDocumentInterleaves(const ptSource_t& source)
    : ptCopyable(source.id), kind_(kInterleaves.read<ptInterleavesKind>(source.node)) {
    if (kind_ != ptInterleavesKind::NoInterleaves) {
        media_ = readInsertedSheet(source);
    }
}

std::optional<ptNode> ptDocumentInterleaves::toXml() const {
    ptNode feature = _featureNode(kInterleaves[kind_]);
    // Interleaves put the size before the type and bin, whereas covers put it after them.
    media_.appendTo(feature, ptSheetMedia_t::kSizeFirst);
    return feature;
}
