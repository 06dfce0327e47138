/*
 * Computes the derivatives of a row by all variables in its code at their present values. forward
 * runs the postfix code and records a node for each value and an edge for each argument that
 * matters. backward then passes weights from the result down to the variables and adds them up by
 * slot. It relies on the stack that forward leaves, so it may run only after forward has returned
 * true. rowGradient joins both and marks the gradient as undefined when the row can't be
 * scalarized or evaluated.
 */
#include <cmath>
#include <map>

#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"
#include "numerics/functions.h"
#include "numerics/scalar_codes.h"

namespace karst {
namespace {

/// One value that the row's code computes, and how it depends on the values that it was computed from.
struct Node {
  double value;
  int firstEdge;  ///< its edges end where those of the next node begin
  int slot;       ///< of a variable, else 0
};
struct Edge {
  int from;
  // Of the node that owns the edge, by the node `from`.
  double derivative;
};

/// Automatic differentiation of a row's postfix code in reverse mode.
class Differentiation {
 public:
  Differentiation(KSTTYPE& ks, const ScalarRow& row) : values_(view(ks, ks.vars.variableValue)), row_(row) {}

  bool forward() {
    for (std::size_t i = 0; i < row_.code.size();) {
      const ScalarInstruction instruction = readScalarInstruction(row_.code, i);
      if (!step(instruction)) return false;
      i = instruction.next();
    }
    return stack_.size() == 1;
  }

  std::vector<RowGradient::Entry> backward() {
    std::vector<double> weight(nodes_.size(), 0);
    weight[stack_.back()] = 1;
    struct Sum {
      // `size` adds up magnitudes, as the yardstick for what cancels out in `value`.
      double value = 0, size = 0;
    };
    std::map<int, Sum> bySlot;
    std::size_t end = edges_.size();
    // Nodes come after the ones they were computed from, so going backwards each weight is
    // complete before it is passed on. For X * Y at 3 and 4, the product's weight 1 gives X the
    // weight 4 and Y the weight 3.
    for (int n = static_cast<int>(nodes_.size()) - 1; n >= 0; --n) {
      for (std::size_t e = nodes_[n].firstEdge; e < end; ++e)
        weight[edges_[e].from] += weight[n] * edges_[e].derivative;
      end = nodes_[n].firstEdge;
      if (nodes_[n].slot == 0) continue;
      // PUSHVAR makes a new node each time, so X + X adds 1 twice and gives 2. A variable whose
      // weight is 0 gets an entry too.
      Sum& sum = bySlot[nodes_[n].slot];
      sum.value += weight[n];
      sum.size += std::abs(weight[n]);
    }
    std::vector<RowGradient::Entry> entries;
    constexpr double rounding = 1e-15;  // what is left of 0.1*X + 0.2*X - 0.3*X is no derivative
    for (const auto& [slot, sum] : bySlot)
      entries.push_back({slot, std::abs(sum.value) <= rounding * sum.size ? 0 : sum.value});
    return entries;
  }

 private:
  void add(double value, int slot = 0) {
    stack_.push_back(static_cast<int>(nodes_.size()));
    nodes_.push_back({value, static_cast<int>(edges_.size()), slot});
  }
  bool step(const ScalarInstruction& i);

  const View<double> values_;
  const ScalarRow& row_;
  std::vector<Node> nodes_;
  std::vector<Edge> edges_;
  std::vector<int> stack_;
  std::vector<double> arguments_, derivatives_;
};

bool Differentiation::step(const ScalarInstruction& i) {
  switch (i.code) {
    case ScalarCode::MARKER:
      return true;
    case ScalarCode::PUSHNUM:
      add(row_.numbers[i.operands[0]]);
      return true;
    case ScalarCode::PUSHVAR:
      add(values_[i.operands[0]], i.operands[0]);
      return true;
    default:
      break;
  }
  const NumericFunction* const f = findByScalarCode(static_cast<int>(i.code));
  if (f == nullptr) return false;
  const std::size_t count = f->argCount < 0 ? i.operands[0] : f->argCount;
  if (stack_.size() < count) return false;
  // Copied before the stack shrinks, as the edges need these nodes after the result has been
  // pushed.
  const std::vector<int> from(stack_.end() - static_cast<std::ptrdiff_t>(count), stack_.end());
  stack_.resize(stack_.size() - count);
  arguments_.resize(count);
  derivatives_.assign(count, 0);
  for (std::size_t k = 0; k < count; ++k) arguments_[k] = nodes_[from[k]].value;
  const NumericResult result = f->value(arguments_.data(), static_cast<int>(count));
  if (!result.ok()) return false;
  differentiate(*f, arguments_.data(), static_cast<int>(count), derivatives_.data(), nullptr);
  // Must come before the edges are stored, because add records where the new node's edges begin.
  add(result.value);
  for (std::size_t k = 0; k < count; ++k)
    if (derivatives_[k] != 0) edges_.push_back({from[k], derivatives_[k]});
  return true;
}

}  // namespace

RowGradient rowGradient(KSTTYPE& ks, int row) {
  ScalarRow code;
  RowGradient gradient;
  gradient.defined = scalarizeRow(ks, at(ks, ks.rows.firstCodeWord, row), rowFrame(ks, row), code, true) == 0;
  if (!gradient.defined) return gradient;
  Differentiation differentiation(ks, code);
  gradient.defined = differentiation.forward();
  if (gradient.defined) gradient.entries = differentiation.backward();
  return gradient;
}

}  // namespace karst
