#pragma once

#include <functional>
#include <optional>

#include "color/core/stages/cmmCurve.h"
#include "color/wcs/xml/cmmXmlElement.h"

// A gamut-mapping program: a graph of operations, described in XML, as a stage on Lab-encoded colours.
//
// The first "ObjectList" of a known "Type" below the procedure element is the main list. Lists are Serial (children
// one after another, unread values carried behind), Parallel (on consecutive slices of the input) or Distribute
// (all on the same input). A "Functor" applies the operation that its "FunctorID" names to its input or, when it
// has children, to what they make of that input. "Call" runs the direct child of the main list that has the same
// "InfoText".
class cmmGmProgram final : public cmmCloneable<cmmGmProgram, cmmFunctor> {
public:
    using WatchHook = std::function<void(int32_t line, cmmInput_t values)>;

    // Every reference and width is checked here, so evaluation cannot fail. Throws UnresolvedReference for a missing
    // main list, an unknown operation and a call without a target or in a cycle, and BadArgument for counts that do
    // not fit or a program too large to evaluate.
    explicit cmmGmProgram(const cmmXmlElement_t& procedure);

    // Overwrites the first constants of the main list's "Value" with this "InfoText", if there is one. Throws
    // BadArgument when it holds fewer.
    void setValue(std::string_view name, cmmInput_t constants);
    // Is told the operands of every "Watch" that is evaluated.
    void setWatchHook(WatchHook hook) { watchHook_ = std::move(hook); }

    void evaluate(cmmInput_t in, cmmOutput_t out) override;

private:
    class Builder;

    enum class Kind { Serial, Parallel, Distribute, Function, Call, Value, Watch, Curve };

    // Nodes refer to each other by index, so a copy of the program needs no repair.
    struct Node {
        Kind kind;
        std::string name;
        size_t inputs = 0;
        size_t outputs = 0;
        std::vector<size_t> children;
        size_t carried = 0;  // Serial: the most inputs that it takes in
        size_t leastOperands = 0;
        void (*function)(cmmInput_t, cmmOutput_t) = nullptr;
        size_t target = 0;
        int32_t line = 0;
        std::optional<cmmCurve> curve;
        std::vector<float> controls;  // the points that the curve was last prepared from
        std::vector<float> work;
        // What it gives without input; for a Value, always.
        std::vector<float> constants;
        bool isCached = false;
    };

    void _evaluate(size_t index, cmmInput_t in, cmmOutput_t out);
    void _evaluateSerial(Node& node, cmmInput_t in, cmmOutput_t out);
    void _evaluateChildren(const Node& node, cmmInput_t in, cmmOutput_t out);
    void _evaluateOperation(Node& node, cmmInput_t operands, cmmOutput_t out);
    static void _loadCurve(Node& node, cmmInput_t controls);

    std::vector<Node> nodes_;  // the main list first
    WatchHook watchHook_;
};
