// Writes linear stochastic models in the SMPS format, three files:
//
//   core   the first scenario as an MPS file, rows and columns in the order of their periods
//   time   where each period begins, or the period of everything where one has no row or column
//   stoc   the scenarios as a tree, each with what differs from the one it branches from; then the chance
//          sets with their rows
#include <algorithm>
#include <numeric>

#include "links/nimba/files/model_files.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/stochastic/deterministic_equivalent.h"
#include "links/nimba/stochastic/linear_difference.h"

namespace karst::nimba {
namespace {

// Members in the order of their levels.
std::vector<int> orderByLevel(const Copies& copies) {
  // Entry k is the member that takes place k, not the place of member k. Members of one level keep
  // their old order because the sort is stable: levels 1, 0, 1, 0 give the order 1, 3, 0, 2.
  std::vector<int> order(copies.members());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](int a, int b) { return copies.level(a) < copies.level(b); });
  return order;
}

// Levels count from 0 and periods from 1, so level 0 is PERIOD1.
std::string period(int level) {
  return "PERIOD" + std::to_string(level + 1);
}

// The three texts come from one layout and one set of names, which is what lets them refer to each
// other. names_.rows has the objective at 0 and row i at i + 1, hence the row + 1 below, which
// also turns row -1 into the objective.
class SmpsWriter {
 public:
  explicit SmpsWriter(NBmodel& model)
      : model_(model),
        layout_(layOutScenarios(model)),
        names_(mpsNames(model.data)),
        title_(model.data.names.title.empty() ? "MODEL" : model.data.names.title) {
    // The title has to stay one field, so blanks and control characters become underscores: "my
    // model" is written as my_model. Without the cast, bytes above 127 could count as negative and
    // be replaced too.
    std::replace_if(
        title_.begin(), title_.end(), [](char c) { return static_cast<unsigned char>(c) <= ' '; }, '_');
  }

  // Scenario 0 is built as a model of its own and becomes the core. It is tested for nonlinear
  // parts before any text is added, so a refused model leaves all three texts as they were.
  int write(bool fixed, std::string& core, std::string& time, std::string& stoc) {
    int code = NB_OK;
    const auto first = writeScenario(model_, layout_.tree, 0, code);
    if (code != NB_OK) return code;
    if (isNonlinear(*first)) return NB_ERR_NOT_LINEAR;
    writeMps(inOrder(first->data), fixed, MpsUse::Stochastic, core);
    writeTime(time);
    return writeScenarios(stoc);
  }

 private:
  // Sorts the model by level. The implicit form of the time file depends on this order, since it
  // names just the first column and row of a period.
  ModelData inOrder(const ModelData& from) const {
    const std::vector<int> columns = orderByLevel(layout_.columns), rows = orderByLevel(layout_.rows);
    std::vector<int> newRow(rows.size()), newColumn(columns.size());
    // The inverse of the order, from old number to new place: columns 2, 0, 1 give newColumn 1, 2,
    // 0.
    for (size_t j = 0; j < columns.size(); ++j) newColumn[columns[j]] = static_cast<int>(j);

    ModelData to = partOf(from, rows, columns, newRow);
    to.constant = from.constant;
    to.semiContinuous = from.semiContinuous;
    to.sets = from.sets;
    to.allDifferent = from.allDifferent;
    to.cones = from.cones;
    to.names.title = title_;
    to.names.objective = names_.rows[0];
    // Names move along with their rows and columns, so the stoc file can look them up by the old
    // numbers and still match the core.
    for (const int row : rows) to.names.rows.push_back(names_.rows[row + 1]);
    for (const int column : columns) to.names.columns.push_back(names_.columns[column]);
    // These refer to columns by number, and the numbers have changed with the order.
    for (SemiContinuous& semi : to.semiContinuous) semi.column = newColumn[semi.column];
    for (SpecialSet& set : to.sets)
      for (int& column : set.columns) column = newColumn[column];
    for (AllDifferent& set : to.allDifferent)
      for (int& column : set.columns) column = newColumn[column];
    return to;
  }

  // Chooses between two forms. The implicit one needs a column and a row to begin each period;
  // where one is lacking, the explicit form lists the period of every row and column instead.
  void writeTime(std::string& out) const {
    const int levels = layout_.tree.levels();
    // The first period begins with the objective.
    bool complete = layout_.columns.membersAt(0) > 0;
    for (int level = 1; level < levels; ++level)
      complete &= layout_.columns.membersAt(level) > 0 && layout_.rows.membersAt(level) > 0;
    out += "TIME          " + title_ + "\n";
    const std::vector<int> columns = orderByLevel(layout_.columns), rows = orderByLevel(layout_.rows);
    if (complete) {
      out += "PERIODS       IMPLICIT\n";
      // Places in the sorted orders, moved on by the members of each level, so they stand at the
      // first of the next. With 2 columns and 1 row at level 0, level 1 begins at columns[2] and
      // rows[0 + 1].
      size_t column = 0, row = 0;
      for (int level = 0; level < levels; ++level) {
        // At level 0 the objective is named and rows[row] is not read, as there may be no row at
        // all.
        out += "    " + names_.columns[columns[column]] + " " + names_.rows[level == 0 ? 0 : rows[row] + 1] +
               " " + period(level) + "\n";
        column += layout_.columns.membersAt(level);
        row += layout_.rows.membersAt(level);
      }
    } else {
      out += "PERIODS       EXPLICIT\nROWS\n";
      for (const int row : rows)
        out += "    " + names_.rows[row + 1] + " " + period(layout_.rows.level(row)) + "\n";
      out += "COLUMNS\n";
      for (const int column : columns)
        out += "    " + names_.columns[column] + " " + period(layout_.columns.level(column)) + "\n";
    }
    out += "ENDATA\n";
  }

  int writeScenarios(std::string& out) {
    const ScenarioTree& tree = layout_.tree;
    out += "STOCH         " + title_ + "\nSCENARIOS     DISCRETE\n";
    for (int scenario = 0; scenario < tree.scenarios(); ++scenario) {
      // Branches from the first scenario with the same history, at the level at which they separate.
      int level = 1;
      while (scenario > 0 && tree.firstScenario(level, tree.nodeOf(scenario, level)) != scenario) ++level;
      // Up to this level both scenarios pass through the same node. With two branches at each of
      // two levels, scenario 3 is the first of its node at level 2 but not at level 1, so SCEN4
      // branches from SCEN3 in PERIOD3, while SCEN3 branches from SCEN1 in PERIOD2.
      const int from = tree.firstScenario(level - 1, tree.nodeOf(scenario, level - 1));
      out += " SC SCEN" + std::to_string(scenario + 1) + " " +
             (scenario == 0 ? "'ROOT'" : "SCEN" + std::to_string(from + 1)) + " ";
      append(out, tree.probability(scenario));
      out += " " + period(scenario == 0 ? 0 : level) + "\n";
      // The root is the core file itself, so it has no differences to list.
      if (scenario == 0) continue;
      int code = NB_OK;
      // Both models are built anew for each scenario, so no more than two are held at a time here,
      // at the price of building some of them repeatedly.
      const auto one = writeScenario(model_, tree, scenario, code);
      if (code != NB_OK) return code;
      const auto other = writeScenario(model_, tree, from, code);
      if (code != NB_OK) return code;
      // A column below 0 stands for the right-hand side, a row below 0 for the objective.
      for (const auto& [row, column, value] : compareLinear(other->data, one->data)) {
        out += "    " + (column < 0 ? "RHS" : names_.columns[column]) + " " + names_.rows[row + 1] + " ";
        // In MPS the right-hand side of the objective is minus its constant, so a constant of 5 is
        // written as -5.
        append(out, row < 0 && column < 0 ? -value : value);
        out += '\n';
      }
    }
    writeChanceSets(out);
    out += "ENDATA\n";
    return NB_OK;
  }

  void writeChanceSets(std::string& out) const {
    int number = 0;
    for (const ChanceSet& set : model_.data.stochastic.chanceSets) {
      // The heading appears with the first set and is left out where there are none. The number
      // has gone up by the time it is used, so names begin with CHANCE1.
      if (number++ == 0) out += "CHANCE\n";
      out += std::string(set.sense == 'G' ? " JG" : " JL") + " CHANCE" + std::to_string(number) + " ";
      append(out, set.probability);
      out += '\n';
      for (const int row : set.rows) out += "    " + names_.rows[row + 1] + "\n";
    }
  }

  // Held by reference, so the model has to outlive the writer.
  NBmodel& model_;
  ScenarioLayout layout_;
  MpsNames names_;
  std::string title_;
};

}  // namespace
}  // namespace karst::nimba

extern "C" int NBwriteSMPSFile(NBmodel* model, const char* core, const char* time, const char* stoc,
                               int format) {
  using namespace karst::nimba;
  if (!model || !core || !time || !stoc) return NB_ERR_ARGUMENT;
  if (model->data.stochastic.stages < 1) return NB_ERR_NO_DATA;
  std::string timeText, stocText;
  // Makes a callback that hands over a finished text. The text is moved out, so each can be given
  // once.
  const auto give = [](std::string& text) {
    return [&text](const NBmodel&, std::string& out) { return out = std::move(text), int{NB_OK}; };
  };
  // The callback for the core also fills the time and stoc texts, which is why this file comes
  // first. The next file is tried when the one before succeeded.
  int code = writeTextFile(model, core, [&](const NBmodel&, std::string& out) {
    return SmpsWriter(*model).write(format == 1, out, timeText, stocText);
  });
  if (code == NB_OK) code = writeTextFile(model, time, give(timeText));
  return code == NB_OK ? writeTextFile(model, stoc, give(stocText)) : code;
}
