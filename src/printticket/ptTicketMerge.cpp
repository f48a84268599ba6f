// The tickets that are made from others: the effective one, and the one for the device.
#include "package/opc/opcPackage.h"
#include "printticket/features/ptDocumentException.h"
#include "printticket/features/ptSimpleFeatures.h"
#include "printticket/ptFeatureTable.h"
#include "printticket/ptTicket.h"

namespace {

using enum ptFeatureId;

// The document feature goes whenever the merged ticket holds the job feature. This is applied
// after inheritance, so a JobDuplexAllDocumentsContiguously from the parent also removes a
// DocumentDuplex that the child states itself.
struct Override {
    ptFeatureId job, document;
};
constexpr Override kJobOverrides[] = {
    {JobCollateAllDocuments, DocumentCollate},
    {JobNUpAllDocumentsContiguously, DocumentNUp},
    {JobDuplexAllDocumentsContiguously, DocumentDuplex},
};

struct Withheld {
    bool cfgSettings_t::*setting;
    ptFeatureId id;
};
constexpr Withheld kWithheld[] = {
    {&cfgSettings_t::featureDocCollate, DocumentCollate},
    {&cfgSettings_t::featureJobCollate, JobCollateAllDocuments},
    {&cfgSettings_t::featureDocCopyCount, DocumentCopiesAllPages},
    {&cfgSettings_t::featureZelCovers, DocumentCoverFront},
    {&cfgSettings_t::featureZelCovers, DocumentCoverBack},
    {&cfgSettings_t::featureInterleaves, DocumentInterleaves},
    {&cfgSettings_t::featureNUp, DocumentNUp},
    {&cfgSettings_t::featureNUp, JobNUpAllDocumentsContiguously},
    {&cfgSettings_t::featureJobCopyCount, JobCopiesAllDocuments},
    {&cfgSettings_t::featurePageOrder, JobPageOrder},
    {&cfgSettings_t::featurePageCopyCount, PageCopies},
    {&cfgSettings_t::featureOverlays, DocumentOverlay},
    {&cfgSettings_t::featurePoster, PagePoster},
    {&cfgSettings_t::featureScaling, PageScaling},
    {&cfgSettings_t::featureWatermarks, PageWatermark},
    {&cfgSettings_t::featureMirrorImage, PageMirrorImage},
    {&cfgSettings_t::noOrient, PageOrientation},
};

}  // namespace

// A changed copy in the part cache; null, and nothing cached, when anything fails.
template <class Change>
ptTicket* ptTicket::_changedCopy(Change change) const {
    // The change works on a clone that is not in the cache yet. When it throws, the clone is
    // destroyed without reaching _enter.
    try {
        std::unique_ptr<opcPart> copy = clone();
        change(static_cast<ptTicket&>(*copy));
        return &_enter(std::move(copy));
    } catch (const std::exception&) {
        return nullptr;
    }
}

// With one ticket missing, or the same one given twice, the answer is an existing ticket and not a
// copy. Two nulls give a null merged and still true; false means that the merged copy could not be
// made.
bool ptTicket::merge(ptTicket* parent, ptTicket* child, ptTicket*& merged) {
    if (!parent || !child || parent == child) {
        merged = parent ? parent : child;
        return true;
    }
    merged = parent->_mergeCached(*child);
    return merged != nullptr;
}

// The parent keeps one result for each child, by the child's address. A failure leaves null in the
// slot, so the next call for the same pair tries again.
ptTicket* ptTicket::_mergeCached(const ptTicket& child) {
    ptTicket*& merged = mergedByChild_[&child];
    if (!merged) {
        // What the child says of a feature hides what its parent says, also when only one of them has the typed form.
        // A parameter has but one form.
        const auto isTyped = [&](const ptNode& node) {
            // Finds the typed feature that would stand for this node of the parent. A feature
            // withheld from the child hides the node too, or it would come back through the
            // parent.
            uint32_t number = 0;
            const ptFeatureRow_t* row = node.kind == ptNodeType::ParameterInit ? nullptr : ptFeatureRowOf(node, number);
            return row && (child.feature(row->id) || child.withheld_[size_t(row->id)]);
        };
        const auto isUntyped = [&](ptFeatureId id) {
            const ptFeatureRow_t& row = ptFeatureRow(id);
            return row.kind != ptNodeType::ParameterInit && child.tree_.at(child.tree_.find(row.kind, row.keyword));
        };
        merged = child._changedCopy([&](ptTicket& copy) {
            copy.pageTicket_ = child.pageTicket_ ? child.pageTicket_ : pageTicket_;
            copy.withheld_ |= withheld_;
            copy._namespacesAdd(namespaces_);
            copy.tree_.inherit(tree_, isTyped);
            // isUntyped looks in the child's tree and not in the copy's, which by now has the
            // parent's nodes as well; those must not hide the parent's typed features.
            copy._featuresInherit(*this, isUntyped);
            for (const auto& [job, document] : kJobOverrides) {
                if (copy.feature(job)) {
                    copy._slot(document).reset();
                }
            }
        });
    }
    return merged;
}

// Has to run before the children are deleted: the keys are bare addresses, and a new ticket at an
// old address would be answered with a stale result.
void ptTicket::mergedForget(const ptTicketSet& children) {
    std::erase_if(mergedByChild_, [&](const auto& merged) { return children.contains(merged.first); });
}

ptTicket* ptTicket::deviceFilter(const cfgBase& settings) {
    // The first call that succeeds fixes the ticket; later calls get the same one, whatever
    // settings they pass.
    if (!deviceTicket_) {
        deviceTicket_ = _changedCopy([&](ptTicket& copy) { copy._filter(settings); });
    }
    return deviceTicket_;
}

ptTicket* ptTicket::deviceSettings() const {
    cfgBase all;
    cfgSettings_t& features = all.settings();
    // _filter asks for these three apart from the table, so the loop below does not reach them.
    features.featureBindingShift = features.featureBooklet = features.featureExceptions = true;
    for (const Withheld& row : kWithheld) {
        features.*row.setting = true;
    }
    return _changedCopy([&](ptTicket& copy) { copy._filter(all); });
}

void ptTicket::_withhold(ptFeatureId id) {
    // The mark is taken before the slot is emptied, and once set it stays, also when the feature
    // is withheld again.
    withheld_[size_t(id)] = withheld_[size_t(id)] || feature(id);
    _slot(id).reset();
}

void ptTicket::_filter(const cfgBase& settings) {
    _bindingsFilter(settings);
    _withhold(DocumentPageRanges);
    for (const auto& [setting, id] : kWithheld) {
        if (settings.settings().*setting) {
            // A copy count that some other node refers to stays in the ticket: it must not be applied twice.
            if (auto* count = dynamic_cast<ptIntegerFeature*>(_slot(id).get())) {
                // Must come before _withhold, which empties the slot. With three copies, a node
                // that shares the count then finds 1.
                count->set(1);
            }
            _withhold(id);
        }
    }
    if (settings.deviceFontCount() != 0) {
        _withhold(PageDeviceFontSubstitution);
    }
    if (settings.featureExceptions()) {
        exceptions_.clear();
    }
}

void ptTicket::_bindingsFilter(const cfgBase& settings) {
    if (settings.featureBooklet() && isDocumentBooklet()) {
        // For a booklet only DocumentBinding goes; JobBindAllDocuments stays as it is, even when
        // featureBindingShift is on.
        _withhold(DocumentBinding);
        return;
    }
    if (!settings.featureBindingShift()) {
        return;
    }
    for (const ptFeatureId id : {DocumentBinding, JobBindAllDocuments}) {
        auto* binding = static_cast<ptBinding*>(_slot(id).get());
        if (binding && binding->isStitched()) {
            binding->setGutter(0);  // the device still has to stitch
        } else if (binding && binding->isBound()) {
            _withhold(id);
        }
    }
}
