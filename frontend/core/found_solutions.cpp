/*
 * Reads the objectives of the kept solutions, with one variable's values beside them, formats them
 * as lines and restores one by its number.
 */
#include "frontend/core/found_solutions.h"

#include "engine/kernel/message_numbers.h"

namespace karst {

FoundSolutions::FoundSolutions(EngineCalls& engine, const QString& tradeoffVariable) {
  objectives.resize(std::size_t(std::max(engine.integerItem(StateItem::KeptSolutions), 0)));
  if (objectives.empty()) return;
  GETMULTIMIPOBJVALS(engine.pool, engine.state, objectives.data());
  const QByteArray name = tradeoffVariable.toUpper().toUtf8();
  tradeoffs.resize(objectives.size());
  // An empty name isn't looked up. Without values the vector is emptied, which makes line() print
  // N/A in a column of the same width.
  if (name.isEmpty() ||
      GETMULTIMIPTRADEOFFS(engine.pool, engine.state, name, int(name.size()), tradeoffs.data()) == 0)
    tradeoffs.clear();
}

QString FoundSolutions::line(int index) const {
  // Index 2 is shown as number 3, the number that restoreSolution takes.
  const QString line = QString::asprintf(" %-4d  %13.7g ", index + 1, objectives[index]);
  return line + (tradeoffs.empty() ? "          N/A" : QString::asprintf("%13.7g", tradeoffs[index]));
}

bool restoreSolution(EngineCalls& engine, int number, bool& isTold) {
  constexpr int noMemory = 1;
  int status = 0;
  RESTOREMULTISOL(engine.pool, engine.state, &number, &status);
  // Only status 1 gets a message here; other failures leave the telling to the caller.
  isTold = status == noMemory;
  const int message = msg::GeneratorOutOfMemory;
  if (isTold) ERRMSH(engine.pool, engine.state, &message);
  return status == 0;
}

}  // namespace karst
