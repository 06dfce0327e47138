// Small random models beside an answer that plain enumeration finds. KARST_RANDOM_MODELS=10000 tries that
// many of each kind, KARST_FIRST_MODEL=500 begins with the 500th.
#include <array>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <numeric>
#include <optional>
#include <random>
#include <sstream>

#include "links/nimba/branch_price/price_search.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/search_library.h"
#include "tests/nimba/test_model.h"

using namespace nimba_test;
using karst::nimba::ModelData, karst::nimba::RunWatch, karst::nimba::searchLibrary, karst::nimba::Solution,
    karst::nimba::solveLinear, karst::nimba::splitByRows, karst::nimba::TreeResult;

namespace {

// Margin for bounds and for telling a value from 0; rows are allowed ten times as much.
constexpr double TOLERANCE = 1e-6;

struct Set {
  // A small number, not a digit character, which is why describe casts it before printing.
  char type;  // 1 to 3 = special ordered set, 4 = at most `most` members differ from 0
  int most;
  // Column indices in the order of the set, which decides who is a neighbour in type 2.
  std::vector<int> columns;
};

// lower, upper, cost and types run in parallel, one entry per column, and every row holds a
// coefficient for each column, zeros included.
struct Problem {
  struct Row {
    std::vector<double> coefficients;
    char type;
    double rhs;
  };

  std::vector<double> lower, upper, cost;
  std::string types;
  std::vector<Row> rows;
  std::vector<Set> sets;
  // 1 minimises, -1 maximises. Multiplying a difference of objectives by it makes a negative
  // result an improvement in both cases.
  int sense = 1;
};

std::string describe(const Problem& problem) {
  std::ostringstream text;
  const auto sum = [&](const std::vector<double>& coefficients) {
    for (size_t j = 0; j < coefficients.size(); ++j)
      if (coefficients[j] != 0)
        text << (coefficients[j] < 0 ? " - " : " + ") << std::abs(coefficients[j]) << " x" << j;
  };
  text << (problem.sense > 0 ? "min" : "max");
  sum(problem.cost);
  for (const Problem::Row& row : problem.rows) {
    text << "\n ";
    sum(row.coefficients);
    text << (row.type == 'L' ? " <= " : row.type == 'G' ? " >= " : " = ") << row.rhs;
  }
  for (size_t j = 0; j < problem.types.size(); ++j)
    text << "\n  " << problem.lower[j] << " <= x" << j << " <= " << problem.upper[j] << ' '
         << problem.types[j];
  for (const Set& set : problem.sets) {
    text << "\n  set of type " << int(set.type) << ", " << set.most << ':';
    for (const int column : set.columns) text << " x" << column;
  }
  return text.str();
}

// Whether the columns that differ from 0 are allowed to.
bool setsHold(const Problem& problem, const std::vector<bool>& nonzero) {
  // Positions within the set count, not column indices. Nonzero members at positions 1 and 2 pass
  // type 2, those at 1 and 3 do not; types 1 and 3 permit a single one. That the members of type 3
  // also sum to 1 is not checked here but added as a row in Corners.
  for (const Set& set : problem.sets) {
    int first = -1, last = -1, count = 0;
    for (int i = 0; i < int(set.columns.size()); ++i) {
      if (!nonzero[set.columns[i]]) continue;
      if (first < 0) first = i;
      last = i;
      ++count;
    }
    if (set.type == 4 ? count > set.most : count > 0 && last - first >= (set.type == 2 ? 2 : 1)) return false;
  }
  return true;
}

// Optimum of a problem whose columns are all fixed but a few: the best corner. Infinite bounds are at `far`.
class Corners {
 public:
  // Works on a copy, as it adds a row for each set of type 3 and pulls infinite bounds in to
  // `far`. The finite box guarantees that a feasible problem has a corner to find.
  Corners(const Problem& problem, double far) : problem_(problem) {
    for (const Set& set : problem.sets)
      if (set.type == 3) {
        Problem::Row sum{std::vector<double>(problem.cost.size()), 'E', 1};
        for (const int column : set.columns) sum.coefficients[column] = 1;
        problem_.rows.push_back(std::move(sum));
      }
    for (size_t j = 0; j < problem.cost.size(); ++j) {
      problem_.lower[j] = std::max(problem.lower[j], -far);
      problem_.upper[j] = std::min(problem.upper[j], far);
    }
  }

  // decide settles the columns one by one, findCorners checks the sets, meet picks equations and
  // tryCorner solves them and keeps the better value in best_. It stays empty if no corner
  // satisfies the problem.
  std::optional<double> best() {
    best_.reset();
    values_.assign(problem_.cost.size(), 0);
    free_.clear();
    decide(0);
    return best_;
  }

 private:
  // Goes through the columns by recursion and ends each branch with every column either fixed in
  // values_ or listed in free_.
  void decide(size_t column) {
    if (column == problem_.cost.size()) return findCorners();
    const bool inSet = std::any_of(problem_.sets.begin(), problem_.sets.end(), [&](const Set& set) {
      return std::count(set.columns.begin(), set.columns.end(), int(column)) > 0;
    });
    const double lower = problem_.lower[column], upper = problem_.upper[column];
    if (problem_.types[column] != 'C') {
      // Every whole number between the bounds gets its own branch, so the bounds must be close
      // together. The generators below give each discrete column finite ones; an infinite one
      // would mean thousands of branches.
      for (double value = std::ceil(lower); value <= upper; ++value) {
        values_[column] = value;
        decide(column + 1);
      }
      return;
    }
    // A set asks whether a member is 0, so a continuous member is tried both fixed at 0 and free.
    if (inSet && lower <= 0 && upper >= 0) {
      values_[column] = 0;
      decide(column + 1);
    }
    free_.push_back(int(column));
    decide(column + 1);
    free_.pop_back();
  }

  void findCorners() {
    std::vector<bool> nonzero(values_.size());
    for (size_t j = 0; j < values_.size(); ++j) nonzero[j] = values_[j] != 0;
    // A free column counts as different from 0 even if a corner puts it there. Nothing is lost
    // when the sets then refuse, because the branch with the column fixed at 0 is tried as well.
    for (const int column : free_) nonzero[column] = true;
    if (setsHold(problem_, nonzero)) meet(0, {});
  }

  // Adds one equation after the other until they fix the free columns.
  void meet(size_t next, std::vector<std::vector<double>> equations) {
    // A corner in n free columns is where n equations meet, chosen from the rows and both bounds
    // of each free column. With 2 free columns and 3 rows there are 7 candidates and 21 pairs.
    // Going on from k + 1 takes each choice once. With no free column the empty system goes
    // straight to tryCorner, which merely checks the fixed values.
    const size_t count = free_.size();
    if (equations.size() == count) return tryCorner(std::move(equations));
    for (size_t k = next; k < problem_.rows.size() + 2 * count; ++k) {
      std::vector<double> equation(count + 1);
      if (k < problem_.rows.size()) {
        const Problem::Row& row = problem_.rows[k];
        // The fixed columns move to the right side, leaving an equation in the free ones alone.
        equation[count] = row.rhs - fixedPart(row.coefficients);
        for (size_t i = 0; i < count; ++i) equation[i] = row.coefficients[free_[i]];
      } else {
        // After the rows, the candidates alternate between lower and upper bound. With 3 rows, k =
        // 6 gives i = 1 and an odd remainder: the upper bound of the second free column.
        const size_t i = (k - problem_.rows.size()) / 2;
        equation[i] = 1;
        equation[count] = ((k - problem_.rows.size()) % 2 ? problem_.upper : problem_.lower)[free_[i]];
      }
      equations.push_back(std::move(equation));
      meet(k + 1, equations);
      equations.pop_back();
    }
  }

  double fixedPart(const std::vector<double>& coefficients) const {
    double sum = 0;
    for (size_t j = 0; j < values_.size(); ++j)
      if (std::find(free_.begin(), free_.end(), int(j)) == free_.end()) sum += coefficients[j] * values_[j];
    return sum;
  }

  // Gauss-Jordan elimination, with the largest remaining entry as pivot. It clears each column in
  // all other equations, so that every unknown is left alone on the diagonal.
  void tryCorner(std::vector<std::vector<double>> equations) {
    const size_t count = free_.size();
    for (size_t i = 0; i < count; ++i) {
      const auto pivot =
          std::max_element(equations.begin() + i, equations.end(),
                           [&](const auto& a, const auto& b) { return std::abs(a[i]) < std::abs(b[i]); });
      // The chosen equations depend on each other and meet in no single point. Other choices cover
      // the corner, if there is one.
      if (std::abs((*pivot)[i]) < 1e-9) return;
      std::swap(equations[i], *pivot);
      for (size_t k = 0; k < count; ++k) {
        if (k == i) continue;
        const double factor = equations[k][i] / equations[i][i];
        for (size_t j = i; j <= count; ++j) equations[k][j] -= factor * equations[i][j];
      }
    }
    std::vector<double> corner = values_;
    for (size_t i = 0; i < count; ++i) corner[free_[i]] = equations[i][count] / equations[i][i];
    // The point satisfies the chosen equations, but may still break the other rows or bounds.
    if (!holds(problem_, corner)) return;
    const double value = std::inner_product(corner.begin(), corner.end(), problem_.cost.begin(), 0.0);
    if (!best_ || problem_.sense * (value - *best_) < 0) best_ = value;
  }

 public:
  // Also used by solve, to check the library's own values. It does not look at the sets or at
  // whether values are whole.
  static bool holds(const Problem& problem, const std::vector<double>& values) {
    for (size_t j = 0; j < values.size(); ++j)
      if (values[j] < problem.lower[j] - TOLERANCE || values[j] > problem.upper[j] + TOLERANCE) return false;
    for (const Problem::Row& row : problem.rows) {
      // Starting the sum at -rhs gives activity minus right side, so an L row fails above 0, a G
      // row below it, and an E row on either side.
      const double left =
          std::inner_product(values.begin(), values.end(), row.coefficients.begin(), -row.rhs);
      if (row.type != 'G' && left > 10 * TOLERANCE) return false;
      if (row.type != 'L' && left < -10 * TOLERANCE) return false;
    }
    return true;
  }

 private:
  Problem problem_;
  std::vector<double> values_;
  std::vector<int> free_;
  std::optional<double> best_;
};

// The objective stays 0 unless the status is optimal, so two infeasible answers also compare as
// equal.
struct Answer {
  int status;
  double objective = 0;
};

// An optimum that moves with the artificial box is no optimum: maximising a column without upper
// limit gives 1e4, then 2e4. A bounded problem gives the same value twice. Whatever fits the near
// box also fits the far one, so `far` has a value whenever `near` has.
Answer enumerate(const Problem& problem) {
  const std::optional<double> near = Corners(problem, 1e4).best(), far = Corners(problem, 2e4).best();
  if (!near) return {NB_STATUS_INFEASIBLE};
  if (std::abs(*near - *far) > 1) return {NB_STATUS_UNBOUNDED};
  return {NB_STATUS_OPTIMAL, *near};
}

// Returns nothing because the ASSERT macros need a void function. The sets come after the model is
// loaded, as their members refer to its columns by index.
void load(Model& model, const Problem& problem) {
  std::vector<Expr> columns;
  for (size_t j = 0; j < problem.cost.size(); ++j)
    columns.push_back(model.column(problem.lower[j], problem.upper[j], problem.types[j]));
  const auto sum = [&](const std::vector<double>& coefficients) {
    Expr total = 0.0;
    for (size_t j = 0; j < coefficients.size(); ++j)
      if (coefficients[j] != 0) total = total + coefficients[j] * columns[j];
    return total;
  };
  problem.sense > 0 ? model.minimise(sum(problem.cost)) : model.maximise(sum(problem.cost));
  for (const Problem::Row& row : problem.rows) model.row(sum(row.coefficients), row.type, row.rhs);
  ASSERT_EQ(model.load(), 0);
  if (problem.sets.empty()) return;
  std::string types;
  // starts has one entry more than there are sets: sets of 3 and 2 members give 0, 3, 5, and set i
  // reaches from starts[i] up to starts[i + 1].
  std::vector<int> most, starts{0}, members;
  for (const Set& set : problem.sets) {
    types += set.type;
    most.push_back(set.most);
    members.insert(members.end(), set.columns.begin(), set.columns.end());
    starts.push_back(int(members.size()));
  }
  ASSERT_EQ(NBloadSETSData(model.handle, int(types.size()), types.data(), most.data(), starts.data(),
                           members.data()),
            0);
}

// What the library gives, checked against the problem.
Answer solve(const Env& env, const Problem& problem) {
  Model model(env);
  load(model, problem);
  // Sets need the discrete solver even if all columns are continuous.
  const bool discrete = !problem.sets.empty() || problem.types.find_first_not_of('C') != std::string::npos;
  int status = 0;
  EXPECT_EQ(discrete ? NBsolveMIP(model.handle, &status) : NBoptimize(model.handle, NB_METHOD_FREE, &status),
            0);
  // Without an optimum there are no values to check, and only the status is compared.
  if (status != NB_STATUS_OPTIMAL) return {status};
  const std::vector<double> values = model.primal();
  EXPECT_TRUE(Corners::holds(problem, values));
  std::vector<bool> nonzero(values.size());
  for (size_t j = 0; j < values.size(); ++j) {
    nonzero[j] = std::abs(values[j]) > TOLERANCE;
    if (problem.types[j] != 'C') {
      // Exact on purpose: a discrete column must come back as a whole number, not merely close to
      // one.
      EXPECT_EQ(values[j], std::round(values[j]));
    }
  }
  EXPECT_TRUE(setsHold(problem, nonzero));
  return {status, model.objectiveValue()};
}

// Random numbers that are the same on every machine.
class Dice {
 public:
  explicit Dice(unsigned seed) : engine_(seed) {}
  // Both ends are included: from(-3, 2) has 6 outcomes, and the remainders 0 to 5 give -3 to 2.
  // The standard fixes the numbers of mt19937 but not how uniform_int_distribution uses them,
  // hence the plain remainder.
  int from(int lowest, int highest) { return lowest + int(engine_() % unsigned(highest - lowest + 1)); }
  bool once(int times) { return from(1, times) == 1; }

 private:
  std::mt19937 engine_;
};

// ---- The kinds of problems

Problem linearProblem(Dice& dice, int columns, const std::string& types) {
  Problem problem;
  problem.sense = dice.once(2) ? 1 : -1;
  for (int j = 0; j < columns; ++j) {
    // Repeating a letter makes it likelier: from "BICC" half of the columns are continuous.
    const char type = types[dice.from(0, int(types.size()) - 1)];
    problem.types += type;
    problem.lower.push_back(type == 'B' ? 0 : dice.once(3) ? dice.from(-3, 2) : 0);
    // Only a continuous column can be without upper limit, one time in three. An added 0 fixes the
    // column at its lower bound.
    problem.upper.push_back(type == 'B'                    ? 1
                            : type == 'I' || !dice.once(3) ? problem.lower.back() + dice.from(0, 6)
                                                           : INF);
    problem.cost.push_back(dice.from(-5, 9));
  }
  for (int i = dice.from(0, 4); i > 0; --i) {
    Problem::Row row{{}, "LLGGE"[dice.from(0, 4)], double(dice.from(-5, 20))};
    for (int j = 0; j < columns; ++j) row.coefficients.push_back(dice.once(3) ? 0 : dice.from(-4, 7));
    problem.rows.push_back(std::move(row));
  }
  return problem;
}

// Each set has a type between first and last and takes each column three times out of four. One
// with fewer than two members is dropped, so the problem may end up without any set.
Problem withSets(Dice& dice, Problem problem, int first, int last) {
  for (int i = dice.from(1, 2); i > 0; --i) {
    Set set{char(dice.from(first, last)), 0, {}};
    for (int j = 0; j < int(problem.cost.size()); ++j)
      if (!dice.once(4)) set.columns.push_back(j);
    if (set.columns.size() < 2) continue;
    // setsHold reads this for type 4 only, where 0 forces all members to 0.
    set.most = dice.from(0, int(set.columns.size()));
    problem.sets.push_back(std::move(set));
  }
  return problem;
}

// Identical blocks, linked by rows over their corresponding columns.
Problem alikeBlocks(Dice& dice) {
  const bool choose = !dice.once(3);  // each kind in one block at most
  // Kept small for the enumeration: at most 4 blocks of 3 binary columns, which is 4096
  // combinations.
  const int blocks = choose ? dice.from(2, 4) : 2, kinds = dice.from(2, choose ? 3 : 2);
  const Problem block = linearProblem(dice, kinds, choose ? "B" : "BIC");
  Problem whole;
  whole.sense = block.sense;
  const size_t columns = blocks * kinds;
  for (int b = 0; b < blocks; ++b) {
    // Column j of block b lands at b * kinds + j; rows below are shifted by the same amount.
    for (const auto member : {&Problem::lower, &Problem::upper, &Problem::cost})
      (whole.*member).insert((whole.*member).end(), (block.*member).begin(), (block.*member).end());
    whole.types += block.types;
    for (const Problem::Row& row : block.rows) {
      whole.rows.push_back({std::vector<double>(columns), row.type, row.rhs});
      std::copy(row.coefficients.begin(), row.coefficients.end(),
                whole.rows.back().coefficients.begin() + b * kinds);
    }
  }
  for (int kind = 0; kind < kinds; ++kind) {
    whole.rows.push_back({std::vector<double>(columns),
                          choose ? "LE"[dice.from(0, 1)] : "LG"[dice.from(0, 1)],
                          choose ? 1.0 : dice.from(1, 6)});
    // With 3 kinds, the row for kind 1 covers columns 1, 4, 7 and so on, one in each block.
    for (size_t j = kind; j < columns; j += kinds) whole.rows.back().coefficients[j] = 1;
  }
  return whole;
}

// Prize-collecting routes, with rows for the order of the places.
Problem routes(Dice& dice) {
  // The columns come in two groups: first a position number for each place, then a binary for each
  // way between two places, at index places + k.
  const int places = dice.from(2, 4), room = dice.from(2, 4);
  Problem problem;
  problem.sense = -1;
  const auto add = [&](char type, double lower, double upper, double cost) {
    problem.types += type;
    problem.lower.push_back(lower);
    problem.upper.push_back(upper);
    problem.cost.push_back(cost);
  };
  for (int i = 0; i < places; ++i) add('I', dice.once(3) ? dice.from(-1, 1) : 0, room, 0);
  std::vector<std::pair<int, int>> ways;
  for (int i = 0; i < places; ++i)
    for (int j = 0; j < places; ++j)
      if (i != j && ways.size() < 8 && !dice.once(6)) ways.emplace_back(i, j);
  for (size_t k = 0; k < ways.size(); ++k) add('B', 0, 1, dice.from(1, 9));
  // The result refers into problem.rows and may dangle once another row is added, so each row must
  // be filled before the next call. All columns must exist by then, since they set the width.
  const auto row = [&](char type, double rhs) -> std::vector<double>& {
    return problem.rows.emplace_back(Problem::Row{std::vector<double>(problem.cost.size()), type, rhs})
        .coefficients;
  };
  // Without the rows for leaving, several ways may start from one place.
  const bool branches = dice.once(3);
  for (int i = 0; i < places; ++i) {
    std::vector<double>& in = row('L', 1);
    for (size_t k = 0; k < ways.size(); ++k) in[places + k] = ways[k].second == i;
    if (branches) continue;
    std::vector<double>& out = row('L', 1);
    for (size_t k = 0; k < ways.size(); ++k) out[places + k] = ways[k].first == i;
  }
  for (size_t k = 0; k < ways.size(); ++k) {
    // A way in use demands that its end lies at least `step` after its start. Otherwise the row
    // must not bind: with room 4 and step 2, large is 7 and the row asks for a difference of at
    // least -5, just what the extreme positions -1 and 4 give.
    const double step = dice.from(1, 2), large = room + step + 1;
    std::vector<double>& order = row('G', step - large);
    order[ways[k].second] = 1;
    order[ways[k].first] = -1;
    order[places + k] = -large;
  }
  return problem;
}

// Three jobs on one machine, some of them in a fixed order, and their makespan.
Problem schedules(Dice& dice) {
  // Columns 0 to 2 are the starts, column `end` the makespan, and the three after it the binaries
  // that decide the order of each pair.
  constexpr int jobs = 3, end = 3, latest = 8, large = 20;
  Problem problem;
  const auto add = [&](char type, double lower, double upper, double cost) {
    problem.types += type;
    problem.lower.push_back(lower);
    problem.upper.push_back(upper);
    problem.cost.push_back(cost);
  };
  const char type = "IC"[dice.from(0, 1)];
  for (int i = 0; i < jobs; ++i) add(type, dice.from(0, 4), latest, dice.from(0, 3));
  // The latest start is 8 and the longest distance to the end 4, so this upper bound never cuts
  // off a schedule.
  add(type, 0, latest + 4, dice.from(1, 6));
  for (int i = 0; i < jobs; ++i) {
    // A lower bound of 1 or an upper bound of 0 fixes the order of the pair in advance.
    const int least = dice.once(6), most = dice.once(6) ? least : 1;
    add('B', least, most, 0);
  }
  const auto row = [&](int before, int after, double step, int turn, double coefficient) {
    Problem::Row row{std::vector<double>(problem.cost.size()), 'G', step};
    row.coefficients[after] = 1;
    row.coefficients[before] = -1;
    if (turn >= 0) row.coefficients[turn] = coefficient;
    problem.rows.push_back(std::move(row));
  };
  for (int i = 0; i < jobs; ++i) {
    // Going round in a circle gives the pairs 0-1, 1-2 and 2-0. With turn at 1 the first row puts
    // next at least `length` after i and the second is loose; with 0 it is the other way round.
    // Starts differ by 8 at most, so 20 is enough to loosen a row.
    const int length = dice.from(1, 3), next = (i + 1) % jobs, turn = end + 1 + i;
    row(i, next, length - large, turn, -large);
    row(next, i, dice.from(1, 3), turn, large);
    if (!dice.once(4)) row(i, end, dice.from(0, 4), -1, 0);
  }
  return problem;
}

struct Kind {
  const char* name;
  std::function<Problem(Dice&)> make;
};

// GoogleTest finds this by its name and argument type; without it, a failing parameter would be
// printed as raw bytes.
void PrintTo(const Kind& kind, std::ostream* to) {
  *to << kind.name;
}

// The names become parts of test names, so they must be unique and consist of letters and digits.
// The sizes are limited by what the enumeration can go through.
const Kind KINDS[] = {
    {"Linear", [](Dice& dice) { return linearProblem(dice, dice.from(1, 4), "C"); }},
    {"Integer", [](Dice& dice) { return linearProblem(dice, dice.from(1, 5), "BI"); }},
    {"BinaryMixed", [](Dice& dice) { return linearProblem(dice, dice.from(2, 6), "BCBC"); }},
    {"Mixed", [](Dice& dice) { return linearProblem(dice, dice.from(2, 5), "BIC"); }},
    {"OrderedSets",
     [](Dice& dice) { return withSets(dice, linearProblem(dice, dice.from(2, 4), "BICC"), 1, 3); }},
    {"Cardinality",
     [](Dice& dice) { return withSets(dice, linearProblem(dice, dice.from(2, 4), "BICC"), 4, 4); }},
    {"AlikeBlocks", alikeBlocks},
    {"Routes", routes},
    {"Schedules", schedules},
};

// Every model gets fresh dice seeded with its own number, so one that fails can be repeated alone
// by setting the first model to that number and the count to 1. Text that is no number reads as 0,
// and a count of 0 runs nothing.
void forEachModel(const std::function<Problem(Dice&)>& make,
                  const std::function<void(const Problem&)>& check) {
  const auto setting = [](const char* name, int otherwise) {
    const char* text = std::getenv(name);
    return text ? std::atoi(text) : otherwise;
  };
  const int first = setting("KARST_FIRST_MODEL", 1), count = setting("KARST_RANDOM_MODELS", 25);
  for (int seed = first; seed < first + count; ++seed) {
    Dice dice(seed);
    const Problem problem = make(dice);
    SCOPED_TRACE("model " + std::to_string(seed) + "\n" + describe(problem));
    check(problem);
  }
}

class RandomModels : public testing::TestWithParam<Kind> {};

// The enumeration runs once for each model, and the library must agree with it at both levels.
TEST_P(RandomModels, AgreeWithPlainEnumeration) {
  const Env env;
  forEachModel(GetParam().make, [&](const Problem& problem) {
    const Answer wanted = enumerate(problem);
    for (const int level : {1, 0}) {
      SCOPED_TRACE(level);
      ASSERT_EQ(NBsetEnvIntParameter(env.env, MIP_LOG_LEVEL, level), 0);
      const Answer found = solve(env, problem);
      EXPECT_EQ(found.status, wanted.status);
      if (wanted.status == NB_STATUS_OPTIMAL) {
        EXPECT_NEAR(found.objective, wanted.objective, 1e-5);
      }
    }
  });
}

INSTANTIATE_TEST_SUITE_P(, RandomModels, testing::ValuesIn(KINDS),
                         [](const auto& info) { return std::string(info.param.name); });

// Several blocks, some of them identical, and linking rows. Gives the block of each row, 0 for linking rows.
Problem linkedProblems(Dice& dice, std::vector<int>& blockOfRow) {
  const char* const types[] = {"B", "BI", "BIC", "CCI"};
  Problem whole;
  whole.sense = dice.once(2) ? 1 : -1;
  const int blocks = dice.from(2, 4), seed = dice.from(1, 1000), kind = dice.from(0, 3);
  const bool alike = dice.once(4);
  std::vector<Problem> parts;
  for (int b = 1; b <= blocks; ++b) {
    // Equal seeds give equal parts, which is how identical blocks arise. Otherwise each block has
    // a seed of its own. The sense drawn for a part is ignored in favour of the one for the whole.
    Dice own(alike ? seed : seed + b);
    parts.push_back(linearProblem(own, own.from(1, 5), types[kind]));
    for (const auto member : {&Problem::lower, &Problem::upper, &Problem::cost})
      (whole.*member)
          .insert((whole.*member).end(), (parts.back().*member).begin(), (parts.back().*member).end());
    whole.types += parts.back().types;
  }
  const size_t columns = whole.cost.size();
  size_t first = 0;
  for (int b = 1; b <= blocks; ++b) {
    const Problem& part = parts[b - 1];
    for (const Problem::Row& row : part.rows) {
      Problem::Row& wide =
          whole.rows.emplace_back(Problem::Row{std::vector<double>(columns), row.type, row.rhs});
      std::copy(row.coefficients.begin(), row.coefficients.end(), wide.coefficients.begin() + first);
      // One entry for each row in the order of whole.rows; the caller must hand in an empty
      // vector.
      blockOfRow.push_back(b);
    }
    first += part.cost.size();
  }
  for (int i = dice.from(1, 3); i > 0; --i) {
    Problem::Row& link =
        whole.rows.emplace_back(Problem::Row{{}, "LLGE"[dice.from(0, 3)], double(dice.from(0, 20))});
    for (size_t j = 0; j < columns; ++j) link.coefficients.push_back(dice.from(-2, 5));
    blockOfRow.push_back(0);
  }
  // One problem in six keeps its random right sides and may well be infeasible.
  if (dice.once(6)) return whole;
  // Most have a solution.
  std::vector<double> point;
  // Picks a point within the bounds, at most 6 above the lower one, which also copes with an
  // infinite upper bound.
  for (size_t j = 0; j < columns; ++j)
    point.push_back(whole.lower[j] + dice.from(0, int(std::min(whole.upper[j] - whole.lower[j], 6.))));
  for (Problem::Row& row : whole.rows) {
    // Moves each right side so that the point satisfies the row: an activity of 9 gives an L row 9
    // to 13, a G row 5 to 9, and an E row exactly 9.
    row.rhs = std::inner_product(point.begin(), point.end(), row.coefficients.begin(), 0.0);
    if (row.type != 'E') row.rhs += (row.type == 'L' ? 1 : -1) * dice.from(0, 4);
  }
  return whole;
}

// Branch and price alone; nothing where it gives up.
std::optional<Answer> solveByPrices(Model& model, const std::vector<int>& blockOfRow) {
  // The linear relaxation is solved first, because branchAndPrice takes its solution. If that has
  // no optimum, or the search does not finish, there is no answer to compare. A finished search
  // without a point means infeasible.
  const ModelData& data = model.handle->data;
  RunWatch watch(*model.handle, 10);
  Solution relaxed;
  std::vector<unsigned char> basis;
  EXPECT_EQ(solveLinear(*model.handle, data, NB_METHOD_FREE, watch, relaxed, basis), 0);
  if (relaxed.status != NB_STATUS_OPTIMAL) return {};
  const TreeResult result = searchLibrary().branchAndPrice(*model.handle, data, splitByRows(data, blockOfRow),
                                                           relaxed, -NB_INFINITY, NB_INFINITY, watch);
  EXPECT_EQ(watch.reason(), 0);
  if (!result.finished) return {};
  if (result.best.empty()) return Answer{NB_STATUS_INFEASIBLE};
  return Answer{NB_STATUS_OPTIMAL,
                std::inner_product(data.cost.begin(), data.cost.end(), result.best.begin(), data.constant)};
}

TEST(RandomBlocks, BlockByBlockAndInOnePieceAgree) {
  const Env env;
  // Shared by the two functions below: the first fills it while making a model, the second reads
  // it for that same model before the next is made.
  std::vector<int> blockOfRow;
  int models = 0, solved = 0;
  forEachModel(
      [&](Dice& dice) {
        blockOfRow.clear();
        return linkedProblems(dice, blockOfRow);
      },
      [&](const Problem& problem) {
        Model model(env);
        load(model, problem);
        // The reference is the library's ordinary solve of a separate copy, not the enumeration:
        // four blocks can have 20 columns.
        const Answer wanted = solve(env, problem);
        if (wanted.status == NB_STATUS_UNBOUNDED) return;
        ++models;
        const std::optional<Answer> found = solveByPrices(model, blockOfRow);
        if (!found) return;
        ++solved;
        EXPECT_EQ(found->status, wanted.status);
        EXPECT_NEAR(found->objective, wanted.objective, 1e-5);
      });
  // Giving up is allowed, but not for more than about half of the models; otherwise the test could
  // pass without comparing anything.
  EXPECT_GE(solved, models / 2);
}

}  // namespace
