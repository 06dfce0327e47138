/*
 * Turns the top entries of the stack into typed arguments for karst::drawChart. The order matters:
 * output is shown, sets are built, and only then are the entries read and drawn. An undetermined
 * entry raises its error before anything is drawn.
 */
#include "engine/charts/charts.h"

#include "engine/executor/interpreter.h"
#include "engine/kernel/host.h"

namespace karst {

/// @CHART, @CHARTBAR and their kin.
void Interpreter::drawChart(Op op, int count) {
  showOutput();
  for (int k = top_ - count; k < top_; ++k) {
    // An attribute needs the set that owns it built, a set argument needs itself built.
    if (stack_[k].kind == Kind::Attribute)
      build(at(ks_, ks_.sets.attributeOwner, stack_[k].reference));  // what has no value is left out
    if (stack_[k].kind == Kind::Set) build(stack_[k].reference);
  }
  std::vector<ChartArgument> given;
  for (const Entry& e : arguments(count)) {
    switch (e.kind) {
      case Kind::Undetermined:
        raise(e);
      case Kind::Number:
        given.push_back({ChartArgument::Number, e.value});
        break;
      case Kind::Variable:
        given.push_back({ChartArgument::Variable, e.value, e.reference});
        break;
      case Kind::Text:
        given.push_back({ChartArgument::Text, 0, 0, takeText(e)});
        break;
      case Kind::Missing:
        given.push_back({ChartArgument::Missing});
        break;
      case Kind::Attribute:
        given.push_back({ChartArgument::Attribute, 0, e.reference});
        break;
      case Kind::Set:
        given.push_back({ChartArgument::Set, 0, e.reference});
        break;
      case Kind::RowName:
        given.push_back({ChartArgument::Row, 0, e.reference});
        break;
      case Kind::Procedure:
        given.push_back({ChartArgument::Procedure, 0, e.reference});
        break;
      default:
        given.push_back({ChartArgument::Other});
    }
  }
  // The qualifier is needed: inside the class, plain drawChart would find this method and not the
  // free function.
  karst::drawChart(ks_, op, given);
  refresh();
}

}  // namespace karst
