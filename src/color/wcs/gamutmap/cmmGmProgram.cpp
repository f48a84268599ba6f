/*
 * Evaluates a program by walking its nodes recursively from the main list at index 0. A colour is
 * decoded to real values, passed through the graph and encoded again. Each node owns the work
 * space for its operands and the cached result of a run without input, so evaluation changes the
 * program, and threads need a copy each.
 */
#include "color/wcs/gamutmap/cmmGmProgram.h"

#include "color/core/stages/cmmSequence.h"
#include "color/wcs/gamutmap/cmmGmOperations.h"

void cmmGmProgram::setValue(std::string_view name, cmmInput_t constants) {
    const std::vector<size_t>& candidates = nodes_.front().children;
    const auto found = std::ranges::find_if(
        candidates, [&](size_t index) { return nodes_[index].kind == Kind::Value && nodes_[index].name == name; });
    if (found == candidates.end()) {
        return;
    }
    // Checked before anything is written, so a refused call leaves the old constants and caches in
    // place.
    cmmRequire(constants.size() <= nodes_[*found].outputs, cmmStatus_t::BadArgument);
    std::ranges::copy(constants, nodes_[*found].constants.begin());
    // Any cached result may have been computed from this value, so all are dropped.
    for (Node& node : nodes_) {
        node.isCached = false;
    }
}

void cmmGmProgram::evaluate(cmmInput_t in, cmmOutput_t out) {
    float color[3];
    cmmGmLabDecode(in.data(), color);
    _evaluate(0, color, color);
    cmmGmLabEncode(color, out.data());
}

// Every kind of node reads its input into its own work space before it writes, so `out` may overlap `in`.
void cmmGmProgram::_evaluate(size_t index, cmmInput_t in, cmmOutput_t out) {
    Node& node = nodes_[index];
    // Without input a result depends on constants alone, so it is computed once and then copied
    // until setValue clears it. A Watch below such a node is not reached again in the meantime.
    if (node.kind == Kind::Value || (in.empty() && node.isCached)) {
        std::ranges::copy(node.constants, out.begin());
        return;
    }
    if (node.kind == Kind::Serial) {
        _evaluateSerial(node, in, out);
    } else if (node.kind == Kind::Parallel || node.kind == Kind::Distribute) {
        std::ranges::copy(in, node.work.begin());
        _evaluateChildren(node, cmmInput_t(node.work).first(in.size()), out);
    } else if (node.children.empty()) {
        std::ranges::copy(in, node.work.begin());
        _evaluateOperation(node, cmmInput_t(node.work).first(in.size()), out);
    } else {
        // The children's outputs fill the work space side by side and become the operands, so its
        // size is the operand count.
        _evaluateChildren(node, in, node.work);
        _evaluateOperation(node, node.work, out);
    }
    if (in.empty()) {
        std::ranges::copy(out, node.constants.begin());
        node.isCached = true;
    }
}

void cmmGmProgram::_evaluateSerial(Node& node, cmmInput_t in, cmmOutput_t out) {
    size_t width = std::min(node.carried, in.size());
    std::ranges::copy(in.first(width), node.work.begin());
    for (const size_t child : node.children) {
        // Each child works on the front of the work space, and the width it leaves is what the
        // next one may read.
        width = cmmChainStep(node.work.data(), width, nodes_[child].inputs, nodes_[child].outputs,
                             [&](cmmInput_t from, cmmOutput_t to) { _evaluate(child, from, to); });
    }
    std::copy_n(node.work.begin(), std::min(width, out.size()), out.begin());
}

void cmmGmProgram::_evaluateChildren(const Node& node, cmmInput_t in, cmmOutput_t out) {
    for (const size_t index : node.children) {
        const Node& child = nodes_[index];
        // The minimum lets children run without input. In a Parallel list two children of three
        // inputs read values 0..2 and 3..5; otherwise both start at value 0.
        _evaluate(index, in.first(std::min(child.inputs, in.size())), out.first(child.outputs));
        out = out.subspan(child.outputs);
        if (node.kind == Kind::Parallel) {
            in = in.subspan(child.inputs);
        }
    }
}

void cmmGmProgram::_evaluateOperation(Node& node, cmmInput_t operands, cmmOutput_t out) {
    if (node.kind == Kind::Call) {
        // Calls never form a cycle, so the recursion ends and no work space is needed twice at
        // once.
        _evaluate(node.target, operands, out);
    } else if (node.kind == Kind::Curve) {
        // The leading operands are the curve's points, and the rest are the values to look up.
        _loadCurve(node, operands.first(node.controls.size()));
        node.curve->evaluate(operands.subspan(node.controls.size()), out);
    } else if (node.kind == Kind::Watch) {
        std::ranges::copy(operands.first(out.size()), out.begin());
        if (watchHook_ && !out.empty()) {
            watchHook_(node.line, operands);
        }
    } else {
        node.function(operands, out);
    }
}

// For each row, every channel's x and then every channel's y. They are nearly always constants.
void cmmGmProgram::_loadCurve(Node& node, cmmInput_t controls) {
    // Preparing the curve again is needed only when a point has changed, so the last points are
    // kept for comparison.
    if (std::ranges::equal(controls, node.controls)) {
        return;
    }
    std::ranges::copy(controls, node.controls.begin());
    cmmArrayConvert<const float, float>({2 * node.curve->inputs(), node.curve->rows(), controls.data()},
                                        node.curve->table());
    node.curve->prepare();
}
