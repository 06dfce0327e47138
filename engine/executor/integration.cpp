#include <algorithm>
#include <cmath>

#include "engine/executor/borrowed_variable.h"
#include "engine/executor/interpreter.h"

namespace karst {

/// What a procedure makes of variable Y when X has a value; both get their own values back.
std::optional<double> procedureValueAt(KSTTYPE& ks, int procedure, double x, int slotX, int slotY) {
  BorrowedVariable variable(ks, slotX), result(ks, slotY);
  variable.value() = x;
  const int status = runProcedure(ks, procedure);
  return status == 0 ? std::optional(result.value()) : std::nullopt;
}

/// @INTEGRAL(procedure, X, lower, upper, Y) by Simpson's rule, with twice as many panels until the estimate
/// converges.
void Interpreter::integrate() {
  constexpr int mostEstimates = 12;
  constexpr double tolerance = 1e-8f;
  const std::span<Entry> e = arguments(5);
  for (const Entry& argument : e)
    if (argument.kind == Kind::Undetermined) raise(argument);
  if (e[0].kind != Kind::Procedure || e[1].kind != Kind::Variable || !isNumber(e[2]) || !isNumber(e[3]) ||
      e[4].kind != Kind::Variable)
    end(BadIntegral);
  if (at(ks_, ks_.compiler.procedureArgs, e[0].reference) > 0) end(BadIntegral);  // they would have no values
  if (ks_.executor.running > MOST_CALLS)
    end(RecursionTooDeep, {{MOST_CALLS}, {}, {}, {}});  // it integrates itself

  const auto f = [&](double x) {
    // Keeps the five arguments on the stack during the call, since `refresh` updates slots in live entries
    // only.
    top_ += 5;
    const std::optional<double> y = procedureValueAt(ks_, e[0].reference, x, e[1].reference, e[4].reference);
    refresh();
    top_ -= 5;
    endInterrupted(ks_.executor.interrupt);
    if (!y || e[1].kind != Kind::Variable || e[4].kind != Kind::Variable) end(BadIntegral);
    return *y;
  };
  const double lower = e[2].value, length = e[3].value - lower;
  const double ends = f(lower) + f(lower + length);
  double interior = 0, middles = f(lower + length / 2), estimate = 0;
  for (int n = 1, panels = 1;; ++n, panels *= 2) {
    const double previous = estimate;
    estimate = (ends + 2 * interior + 4 * middles) / (6.0 * panels);
    const double size = std::max(std::abs(estimate), std::abs(previous));
    if (n == mostEstimates || (n > 1 && std::abs(estimate - previous) <= tolerance * size)) break;
    interior += middles;
    middles = 0;
    const double width = length / (2 * panels);
    for (int i = 0; i < 2 * panels; ++i) middles += f(lower + (i + 0.5) * width);
  }
  push(length * estimate);
}

}  // namespace karst
