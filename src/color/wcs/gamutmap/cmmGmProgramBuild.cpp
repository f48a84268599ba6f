// From a procedure's XML to the checked graph of a cmmGmProgram.

#include <map>

#include "color/core/stages/cmmSequence.h"
#include "color/wcs/gamutmap/cmmGmOperations.h"
#include "color/wcs/gamutmap/cmmGmProgram.h"

namespace {

using enum cmmStatus_t;

constexpr int32_t kMaxCount = 4096;
constexpr unsigned kMaxDepth = 512;
// In values: what the program may hold, and what one evaluation may move.
constexpr size_t kMaxStorage = 1 << 22;
// The cap on the number of nodes as well. check() counts a called node again for each call, so
// this also stops programs whose nested calls multiply the work.
constexpr size_t kMaxWork = 1 << 17;

// initialiseCurve() casts the index of a name to cmmCurveKind_t, so the order here has to stay
// that of the enum.
constexpr std::string_view kCurveKinds[] = {"Linear", "InversLinear", "Gamma",       "InversGamma",
                                            "Bezier", "InversBezier", "CubicSpline", "InversCubicSpline",
                                            "Spline", "InversSpline"};

// A count outside 0..kMaxCount is refused rather than clamped, so the cast to unsigned cannot
// wrap.
unsigned countOf(const cmmXmlElement_t& element, std::string_view attribute) {
    const int32_t count = cmmXmlInteger(element.attribute(attribute), 0);
    cmmRequire(count >= 0 && count <= kMaxCount, BadArgument);
    return static_cast<unsigned>(count);
}

// The numbers behind the first colon, separated by blanks. Those that are missing stay 0.
void readConstants(std::string_view text, std::span<float> constants) {
    // Without a colon, find() gives npos, and npos + 1 wraps to 0, so the text is read from its
    // start. For three constants, "2: 0.5 1" gives 0.5, 1 and 0.
    text.remove_prefix(text.find(':') + 1);
    for (float& constant : constants) {
        // min() turns npos into the length of the text, since remove_prefix() must not go past the
        // end. Once the text is used up, the fallback of 0 applies.
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
        constant = cmmXmlFloat(text, 0);
        text.remove_prefix(std::min(text.find(' '), text.size()));
    }
}

void split(cmmInput_t in, cmmOutput_t out) { cmmPassFunctor(0, 0).evaluate(in, out); }

}  // namespace

// Does its whole job in the constructor, in an order that matters: add() flattens the XML into
// nodes, the names of callable nodes are collected, initialise() derives the counts from the
// leaves up, and check() replays an evaluation to size the buffers and limit the work. It keeps
// pointers into the XML, so it must not outlive the procedure.
class cmmGmProgram::Builder {
public:
    Builder(std::vector<Node>& nodes, const cmmXmlElement_t& procedure) : nodes_(nodes) {
        // The first list of a known type is the program; lists of other types are passed over.
        const auto main = std::ranges::find_if(procedure.children, [](const cmmXmlElement_t& child) {
            return child.isElement("ObjectList") && kindOf(child);
        });
        cmmRequire(main != procedure.children.end(), UnresolvedReference);
        add(*main);
        // Only direct children of the main list can be called. Of several with the same name,
        // try_emplace keeps the first.
        for (const size_t child : nodes_.front().children) {
            const cmmXmlElement_t& element = *sources_[child].element;
            if ((element.name == "Functor" || element.name == "ObjectList") && element.findAttribute("InfoText")) {
                targets_.try_emplace(element.attribute("InfoText"), child);
            }
        }
        initialise(0, 0);
        // The program declares three outputs, and a root that is not Serial may not yield more.
        cmmRequire(nodes_.front().kind == Kind::Serial || nodes_.front().outputs <= 3, BadArgument);
        // Needs the counts that initialise() has set. The 3 is the program's input count.
        check(0, 3, 0);
    }

private:
    // Begun marks a node whose counts are still being worked out. Meeting it again means that it
    // contains or calls itself.
    enum class Progress { New, Begun, Done };
    struct Source {
        const cmmXmlElement_t* element;
        Progress progress = Progress::New;
    };

    // None for an element that takes no part in the program.
    static std::optional<Kind> kindOf(const cmmXmlElement_t& element) {
        const std::string_view type = element.isElement("ObjectList") ? element.attribute("Type") : "";
        if (type == "1" || element.isElement("Serial")) {
            return Kind::Serial;
        }
        if (type == "2" || element.isElement("Parallel")) {
            return Kind::Parallel;
        }
        if (type == "3" || element.isElement("Distribute")) {
            return Kind::Distribute;
        }
        return element.isElement("Functor") ? std::optional(Kind::Function) : std::nullopt;
    }

    // Parents are stored before their children, so the main list is node 0. The caller must have
    // made sure that kindOf() gives a kind, as it is dereferenced here.
    size_t add(const cmmXmlElement_t& element) {
        const size_t index = nodes_.size();
        cmmRequire(index < kMaxWork, BadArgument);
        nodes_.push_back({*kindOf(element), std::string(element.attribute("InfoText"))});
        sources_.push_back({&element});
        for (const cmmXmlElement_t& child : element.children) {
            if (kindOf(child)) {
                // The recursion can reallocate nodes_, so the parent is looked up by index only
                // after it returns.
                const size_t added = add(child);
                nodes_[index].children.push_back(added);
            }
        }
        return index;
    }

    void charge(size_t values) {
        storage_ += values;
        cmmRequire(storage_ <= kMaxStorage, BadArgument);
    }

    // Buffers only grow, and only the growth is charged: going from 10 values to 14 costs 4. A
    // node reached by several calls thus ends up with room for the widest.
    void reserve(std::vector<float>& values, size_t size) {
        if (size > values.size()) {
            charge(size - values.size());
            values.resize(size);
        }
    }

    // Gives a node its counts, after its children and the target of its call.
    void initialise(size_t index, unsigned depth) {
        // References into sources_ and nodes_ hold throughout the recursion, because nothing is
        // added to either after add().
        Progress& progress = sources_[index].progress;
        cmmRequire(progress != Progress::Begun, UnresolvedReference);
        cmmRequire(depth < kMaxDepth, BadArgument);
        if (progress == Progress::Done) {
            return;
        }
        progress = Progress::Begun;
        Node& node = nodes_[index];
        for (const size_t child : node.children) {
            initialise(child, depth + 1);
            // The children of a Parallel node take inputs of their own, while others share the
            // same ones: children with 1 and 2 inputs need 3 in the first case and 2 in the
            // second.
            node.inputs = node.kind == Kind::Parallel ? node.inputs + nodes_[child].inputs
                                                      : std::max(node.inputs, nodes_[child].inputs);
            node.outputs += nodes_[child].outputs;
        }
        if (node.kind == Kind::Serial) {
            initialiseSerial(node);
        } else if (node.kind == Kind::Function) {
            // At this point outputs is still the total of the children, whose results are the
            // operands. initialiseOperation() then replaces it with the operation's own count, so
            // the buffer has to be sized first.
            reserve(node.work, node.outputs);
            const size_t inputs = initialiseOperation(node, *sources_[index].element, depth);
            node.inputs = node.children.empty() ? inputs : node.inputs;
        }
        reserve(node.constants, node.outputs);
        progress = Progress::Done;
    }

    // The output count follows from running the list on nothing, the input count from asking it for nothing.
    void initialiseSerial(Node& node) const {
        // Discards the sums made by initialise(), which do not hold for a chain. One loop then
        // makes both walks, the backward one with inputs and outputs swapped; carried keeps the
        // greatest width met in either.
        node.inputs = node.outputs = 0;
        for (size_t i = 0; i < node.children.size(); ++i) {
            const Node& first = nodes_[node.children[i]];
            const Node& last = nodes_[node.children[node.children.size() - 1 - i]];
            node.outputs = cmmChainWidth(node.outputs, first.inputs, first.outputs);
            node.inputs = cmmChainWidth(node.inputs, last.outputs, last.inputs);
            node.carried = std::max({node.carried, node.inputs, node.outputs});
        }
    }

    // Returns the operation's own input count.
    size_t initialiseOperation(Node& node, const cmmXmlElement_t& element, unsigned depth) {
        const std::string_view id = element.attribute("FunctorID");
        const unsigned xDim = countOf(element, "XDim");
        const unsigned yDim = countOf(element, "YDim");
        if (id == "Call") {
            // A Call without InfoText is refused here, even if a target has an empty name.
            const auto target = element.findAttribute("InfoText") ? targets_.find(node.name) : targets_.end();
            cmmRequire(target != targets_.end(), UnresolvedReference);
            node.kind = Kind::Call;
            node.target = target->second;
            // The target's counts are copied below, so they must be ready. This is also where a
            // recursive call runs into Begun.
            initialise(node.target, depth + 1);
            node.outputs = nodes_[node.target].outputs;
            return nodes_[node.target].inputs;
        }
        if (id == "Value") {
            node.kind = Kind::Value;
            // A constant needs no operands. Without children it reports no inputs, and check()
            // does not walk them.
            node.children.clear();
            node.outputs = yDim;
            reserve(node.constants, yDim);
            readConstants(element.attribute("Parameter"), node.constants);
            return 0;
        }
        if (id == "Watch") {
            node.kind = Kind::Watch;
            node.line = cmmXmlInteger(element.attribute("Line"), 0);
            node.outputs = node.leastOperands = node.children.empty() ? yDim : nodes_[node.children.back()].outputs;
            return node.outputs;
        }
        if (id == "Curve") {
            initialiseCurve(node, element, xDim);
            return xDim;
        }
        // The dimensions of Split come from the element, so its definition is made on the spot. It
        // needs one operand, or none if it has no outputs.
        const cmmGmFunctorDef_t splitDefinition = {id, xDim, yDim, std::min(yDim, 1u), split};
        const cmmGmFunctorDef_t* definition = id == "Split" ? &splitDefinition : cmmGmFunctorFind(id);
        cmmRequire(definition, UnresolvedReference);
        const auto resolved = [xDim](unsigned count) { return count == kCmmGmXDim ? xDim : count; };
        node.function = definition->evaluate;
        node.outputs = resolved(definition->outputs);
        node.leastOperands = resolved(definition->leastOperands);
        return resolved(definition->inputs);
    }

    void initialiseCurve(Node& node, const cmmXmlElement_t& element, unsigned channels) {
        const auto named = std::ranges::find(kCurveKinds, element.attribute("Type"));
        // An unknown name falls back to the first kind.
        const auto kind = static_cast<cmmCurveKind_t>(named != std::end(kCurveKinds) ? named - kCurveKinds : 0);
        node.kind = Kind::Curve;
        node.curve.emplace(channels, countOf(element, "Size"), kind, countOf(element, "Order"));
        charge(node.curve->table().samples().size() + 16 * channels);
        if (node.curve->passesThroughPoints()) {
            // No operands equal these, so the first are loaded.
            node.controls.assign(node.curve->rows() * 2 * channels, NAN);
        }
        node.outputs = channels;
        // The control values arrive as operands along with the channels: 4 rows and 3 channels
        // make 24 controls, so 27 operands are needed.
        node.leastOperands = node.controls.size() + channels;
    }

    // Walks the program as an evaluation with `given` inputs would, and makes room for what each node will hold.
    void check(size_t index, size_t given, unsigned depth) {
        Node& node = nodes_[index];
        // Counted per visit, not per node: a node given 3 values and yielding 3 adds 7 each time
        // it is reached.
        work_ += 1 + given + node.outputs;
        cmmRequire(depth < kMaxDepth && work_ <= kMaxWork, BadArgument);
        if (node.kind == Kind::Serial) {
            // Inputs beyond the widest point of the chain are dropped.
            size_t width = std::min(node.carried, given);
            reserve(node.work, width);
            for (const size_t child : node.children) {
                check(child, std::min(width, nodes_[child].inputs), depth + 1);
                width = cmmChainWidth(width, nodes_[child].inputs, nodes_[child].outputs);
                reserve(node.work, width);
            }
            return;
        }
        // Each child of a Parallel node needs its full share, whereas other nodes may be given
        // fewer values than they ask for.
        cmmRequire(node.kind != Kind::Parallel || given >= node.inputs, BadArgument);
        for (const size_t child : node.children) {
            check(child, std::min(given, nodes_[child].inputs), depth + 1);
        }
        // Other nodes with children read the results of those children, for which initialise()
        // sized work.
        const bool readsInput = node.children.empty() || node.kind == Kind::Parallel || node.kind == Kind::Distribute;
        const size_t operands = readsInput ? given : node.work.size();
        reserve(node.work, operands);
        cmmRequire(operands >= node.leastOperands, BadArgument);
        // A sampled or parametric curve has no place for control values.
        cmmRequire(!node.curve || node.curve->passesThroughPoints() || operands == node.outputs, BadArgument);
        if (node.kind == Kind::Call) {
            // Walked anew for each call, as the operand count may differ. This ends because
            // initialise() has refused cycles.
            check(node.target, operands, depth + 1);
        }
    }

    std::vector<Node>& nodes_;
    std::vector<Source> sources_;
    std::map<std::string_view, size_t> targets_;
    size_t storage_ = 0;
    size_t work_ = 0;
};

// Nodes refer to one another by index and own their names, so nothing in them points into the XML
// once the temporary Builder is gone.
cmmGmProgram::cmmGmProgram(const cmmXmlElement_t& procedure) : cmmCloneable(3, 3) { Builder(nodes_, procedure); }
