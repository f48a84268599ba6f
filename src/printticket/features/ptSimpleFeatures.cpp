/*
 * Reads and writes single-choice features through the feature table, and creates integer features
 * by adding a node to the tree.
 */
#include "printticket/features/ptSimpleFeatures.h"

#include "printticket/ptFeatureTable.h"

ptChoice::ptChoice(const ptSource_t& source)
    : ptChoice(source.id, ptFeatureRow(source.id).options.read<uint32_t>(source.node)) {}

std::optional<ptNode> ptChoice::toXml() const { return _featureNode(ptFeatureRow(id()).options[value_]); }

// The base is initialised first, so keyword() already has its id.
ptIntegerFeature::ptIntegerFeature(ptFeatureId id, ptTree& tree, int32_t value)
    : ptCopyable(id),
      value_(tree, tree.append(std::make_shared<ptNode>(ptNodeType::ParameterInit, keyword(), value))) {}
