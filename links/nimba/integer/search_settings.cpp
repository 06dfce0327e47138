/*
 * Turns the model's parameters into settings for Cbc in two steps. First comes a command line,
 * which begins with a program name and ends with the commands to solve and quit. What the command
 * line can't express is set later on the CbcModel itself: the order of nodes, and the priority and
 * first direction of each integer column.
 */
#include "links/nimba/integer/search_settings.h"

#include <CbcCompareDepth.hpp>
#include <CbcCompareObjective.hpp>
#include <CbcModel.hpp>
#include <CbcNode.hpp>
#include <CbcSimpleInteger.hpp>
#include <algorithm>
#include <charconv>

#include "links/nimba/parameters.h"
#include "links/nimba/rows/integer_rows.h"

namespace karst::nimba {
namespace {

// The solver's names for the kinds of cuts, by the bit of the parameter that turns them off.
constexpr struct {
  int bit;
  const char* option;
} CUTS[] = {
    {1, "-cliqueCuts"}, {2, "-flowCoverCuts"}, {6, "-knapsackCuts"}, {8, "-gomoryCuts"}, {8, "-GMICuts"},
};
// Bits 1 to 12. When all of them are clear, cuts are turned off as a whole.
constexpr int ANY_CUT = (1 << 13) - 2;

// Gives the shortest digits that read back as the same double, whatever the locale.
std::string text(double value) {
  char digits[40];
  return {digits, std::to_chars(digits, digits + sizeof digits, value).ptr};
}

// Cbc's test tells whether y is better than x, so a < b prefers the node with the larger
// objective, which is the worse bound as Cbc minimizes.
class WorstBoundFirst : public CbcCompareBase {
 public:
  bool test(CbcNode* x, CbcNode* y) override {
    const double a = x->objectiveValue(), b = y->objectiveValue();
    return a != b ? a < b : equalityTest(x, y);
  }
  CbcCompareBase* clone() const override { return new WorstBoundFirst(*this); }
};

// Columns with a high rank are branched on first; the solver wants small numbers for them.
std::vector<int> priorities(const NBmodel& model, const ModelData& data) {
  // Columns beyond the model's own priorities keep rank 0. The model must not have more priorities
  // than `data` has columns.
  std::vector<int> rank(data.columns);
  std::copy(model.data.priorities.begin(), model.data.priorities.end(), rank.begin());
  const bool binariesFirst = intParameter(model, Parameter::BranchPriority) == 4;
  const int highest = rank.empty() ? 0 : *std::max_element(rank.begin(), rank.end());
  for (int j = 0; j < data.columns; ++j) {
    // Doubling leaves room for the binaries between two ranks. With a highest rank of 3, rank 3
    // gives 2 and rank 0 gives 8; binaries get 1 and 7, so they only win among equal ranks.
    rank[j] = 2 * (1 + highest - rank[j]);
    if (binariesFirst && isBinary(data, j)) --rank[j];
  }
  return rank;
}

}  // namespace

std::vector<std::string> searchSettings(const NBmodel& model, SearchWay way, const RunWatch& watch) {
  std::vector<std::string> settings{"nimba"};
  const auto add = [&](const char* name, const std::string& value) {
    settings.insert(settings.end(), {name, value});
  };
  const auto isSet = [&](Parameter id) { return intParameter(model, id) != standardValue(id); };
  const auto number = [&](Parameter id) { return std::to_string(intParameter(model, id)); };
  add("-log", number(Parameter::MipLogLevel));
  add("-allowableGap", text(std::max(realParameter(model, Parameter::MipAbsoluteGap), 1e-10)));
  // With 1e-6, a binary that is almost 0 may still let a value pass a discontinuity.
  constexpr double finest = 1e-9;
  add("-integerTolerance", text(finest));
  // A positive value here keeps the relative gap off the command line.
  if (intParameter(model, Parameter::MipRelativeAfter) <= 0)
    add("-ratioGap", text(realParameter(model, Parameter::MipRelativeGap)));
  add("-timeMode", "elapsed");
  // When the time is already over, the solver still gets a small positive limit.
  if (watch.secondsLeft() < NB_INFINITY) add("-seconds", text(std::max(watch.secondsLeft(), 0.01)));
  // With several threads the search isn't deterministic.
  add("-threads", "0");

  if (isSet(Parameter::StrongBranching)) add("-strongBranching", number(Parameter::StrongBranching));
  if (isSet(Parameter::TopCutPasses)) add("-passCuts", number(Parameter::TopCutPasses));
  if (isSet(Parameter::TreeCutPasses)) add("-passTreeCuts", number(Parameter::TreeCutPasses));
  if (intParameter(model, Parameter::Heuristics) == 0 || way == SearchWay::Plain)
    add("-heuristicsOnOff", "off");
  if (intParameter(model, Parameter::Probing) == 0) add("-probingCuts", "off");
  const int cuts = intParameter(model, Parameter::TopCuts);
  if ((cuts & ANY_CUT) == 0 || way == SearchWay::Plain) {
    add("-cutsOnOff", "off");
  } else {
    const int frequency = intParameter(model, Parameter::CutFrequency);
    // 0 asks for cuts at the root only, 1 or a negative value for cuts in general; above 1 the
    // switch isn't passed.
    if (frequency <= 1) add("-cutsOnOff", frequency == 0 ? "root" : "on");
    for (const auto& kind : CUTS)
      if (!(cuts >> kind.bit & 1)) add(kind.option, "off");
  }
  if (way == SearchWay::Unpresolved || way == SearchWay::Plain) add("-preprocess", "off");
  // Its preprocessing merges columns that look the same, and loses solutions in which they differ.
  constexpr int keepAlikeColumns = 4096;
  add("-tunePreProcess", std::to_string(keepAlikeColumns));
  settings.insert(settings.end(), {"-solve", "-quit"});
  return settings;
}

void setBranchingRules(const NBmodel& model, const ModelData& data, CbcModel& tree) {
  switch (intParameter(model, Parameter::NodeSelection)) {
    case 1: {
      CbcCompareDepth order;
      tree.setNodeComparison(order);
      break;
    }
    case 2: {
      WorstBoundFirst order;
      tree.setNodeComparison(order);
      break;
    }
    case 3: {
      CbcCompareObjective order;
      tree.setNodeComparison(order);
      break;
    }
  }

  const int direction = intParameter(model, Parameter::BranchDirection);
  const std::vector<int> rank = priorities(model, data);
  // Equal ranks would express no preference, so the objects are then left alone unless a direction
  // is set.
  const bool ranked =
      !rank.empty() && std::any_of(rank.begin(), rank.end(), [&](int r) { return r != rank[0]; });
  if (direction == 0 && !ranked) return;
  // Makes the objects for the integer columns if there are none yet; the loop below needs them.
  tree.findIntegers(false);
  const int* original = tree.originalColumns();
  for (int i = 0; i < tree.numberObjects(); ++i) {
    auto* integer = dynamic_cast<CbcSimpleInteger*>(tree.modifiableObject(i));
    if (!integer) continue;
    // After preprocessing, the tree's columns are numbered anew, and this leads back to the
    // numbers in `data`. Without the map, both numberings are the same.
    const int column = original ? original[integer->columnNumber()] : integer->columnNumber();
    if (ranked && column >= 0 && column < data.columns) integer->setPriority(rank[column]);
    if (direction != 0) integer->setPreferredWay(direction == 1 ? 1 : -1);
  }
}

}  // namespace karst::nimba
