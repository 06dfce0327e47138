/*
 * Turns the arguments of @TABLE into a layout, prints the table through the reports and turns a
 * failure into the status that ends the run.
 */
#include "engine/executor/interpreter.h"
#include "engine/reports/value_table.h"

namespace karst {

/// @TABLE: an attribute's values, or a set's members, in rows and columns.
void Interpreter::showTable(int count) {
  // Done while the entries still lie below top_, so that anything pushed meanwhile lands above
  // them; arguments() lowers top_.
  for (int k = top_ - count; k < top_; ++k) {
    if (stack_[k].kind == Kind::Attribute) needElements(stack_[k].reference);
    if (stack_[k].kind == Kind::Set) build(stack_[k].reference);
  }
  std::vector<TableArgument> given;
  for (const Entry& e : arguments(count)) {
    if (e.kind == Kind::Undetermined) raise(e);
    given.push_back(e.kind == Kind::Attribute ? TableArgument{TableArgument::Attribute, double(e.reference)}
                    : e.kind == Kind::Set     ? TableArgument{TableArgument::Set, double(e.reference)}
                    : e.kind == Kind::Number  ? TableArgument{TableArgument::Number, e.value}
                                              : TableArgument{TableArgument::Other});
  }
  const std::optional<TableLayout> layout = tableLayout(ks_, given);
  if (!layout) end(BadTableCall);
  int lines = 0;
  // The qualifier is needed because the method's own name hides the function.
  const TableStatus status = karst::showTable(ks_, *layout, lines);
  if (status == TableStatus::TooManyDimensions)
    end(TableDimensionTooLarge, {{MAX_DIMENSION, 0, 0}, {}, {}, {}});
  if (status == TableStatus::TooWide) end(ReportTooWide);
  endInterrupted(ks_.executor.interrupt);
}

}  // namespace karst
