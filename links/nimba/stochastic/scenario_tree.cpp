/*
 * Decides how each level of a scenario tree branches, grows the tree from the root, and answers
 * questions about the finished tree. planLevels sets the branching for both countScenarios and
 * TreeBuilder, so the count agrees with the tree that gets built. The builder then adds one level
 * at a time, since each needs the probabilities and the normal scores of those before it. All
 * nodes of a level have equally many children, stored side by side; the tree finds ancestors and
 * descendants by division and multiplication alone and depends on this.
 */
#include "links/nimba/stochastic/scenario_tree.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "links/nimba/parameters.h"
#include "links/nimba/stochastic/correlations.h"
#include "links/nimba/stochastic/latin_hypercube.h"

namespace karst::nimba {
namespace {

// The root and at least one level after it: one or two stages give 2 levels, three stages give 3.
int levelCount(const StochasticData& data) {
  return std::max(data.stages - 1, 1) + 1;
}

// How a level branches: into all combinations of the exact tables' outcomes, and a sample of the rest.
struct LevelPlan {
  // These point into the model's data, which has to outlive the plan.
  std::vector<const OutcomeTable*> exact, sampled;
  std::vector<const ParameterDistribution*> distributions;
  std::vector<int> correlated;  // places in CorrelatedParameters
  double combinations = 1;      // of the exact tables
  int sampleSize = 1;

  bool samples() const { return !sampled.empty() || !distributions.empty() || !correlated.empty(); }
  // Children of each node. Exact tables with 2 and 3 outcomes and a sample of 10 for the rest give
  // 6 * 10 = 60. It is a double because the product can exceed an int.
  double branches() const { return combinations * (samples() ? sampleSize : 1); }
  // Moves the exact tables to the sampled ones, so that the level has exactly this many branches.
  void sampleAll(int size) {
    sampled.insert(sampled.end(), exact.begin(), exact.end());
    exact.clear();
    combinations = 1;
    sampleSize = size;
  }
};

// Sorts the parameters into the levels where they become known, sets the sample sizes, and then
// cuts the levels down if the tree would exceed the limit. Correlated parameters go to a list of
// their own, or they would be drawn twice.
std::vector<LevelPlan> planLevels(const NBmodel& model, const CorrelatedParameters& correlated) {
  const StochasticData& data = model.data.stochastic;
  const bool tablesToo = intParameter(model, Parameter::SampleContinuousOnly) == 0;
  std::vector<LevelPlan> plans(levelCount(data));
  const auto planOf = [&](int parameter) -> LevelPlan& {
    return plans[levelOfParameter(data.parameterStage[parameter])];
  };
  for (const OutcomeTable& table : data.tables)
    if (!correlated.contains(table.parameters[0])) planOf(table.parameters[0]).exact.push_back(&table);
  for (const ParameterDistribution& one : data.distributions)
    if (!correlated.contains(one.parameter)) planOf(one.parameter).distributions.push_back(&one);
  for (int i = 0; i < correlated.count(); ++i) planOf(correlated.parameter(i)).correlated.push_back(i);

  double total = 1;
  for (size_t level = 1; level < plans.size(); ++level) {
    LevelPlan& plan = plans[level];
    // A model with a single stage has its random level at 1 but its sample size at place 0.
    const size_t stage = data.stages == 1 ? 0 : level;
    const int size = stage < data.sampleSizes.size() ? data.sampleSizes[stage]
                                                     : intParameter(model, Parameter::SampleSize);
    plan.sampleSize = std::max(size, 1);
    for (const OutcomeTable* table : plan.exact) plan.combinations *= table->probabilities.size();
    if (tablesToo && !plan.exact.empty()) plan.sampleAll(plan.sampleSize);
    total *= plan.branches();
  }

  // Too many scenarios: the levels that branch the most are sampled.
  const int limit = intParameter(model, Parameter::MostScenarios);
  // A negative limit means none, and limits of 0 and 1 count as 2.
  if (limit < 0 || total <= std::max(limit, 2)) return plans;
  std::vector<double> sizes(plans.size(), 1);
  // Caps each level at the same number of branches and returns the product. It also leaves the
  // capped numbers in sizes, which the code below goes on with.
  const auto totalWith = [&](double most) {
    double product = 1;
    for (size_t level = 0; level < plans.size(); ++level)
      product *= sizes[level] = std::min(plans[level].branches(), most);
    return product;
  };
  double most = 1;
  // Finds the largest cap that keeps to the limit by trying ever smaller powers of two; this works
  // because the product never falls as the cap rises. For two levels of 10 branches and a limit of
  // 60 the cap is 7, since 7 * 7 = 49 fits and 8 * 8 = 64 doesn't.
  for (int step = 1 << 30; step > 0; step /= 2)
    if (totalWith(most + step) <= limit) most += step;
  // The last step tried may have failed and left its numbers in sizes, so they are computed again
  // for the final cap.
  total = totalWith(most);
  for (size_t level = 1; level < plans.size(); ++level) {
    LevelPlan& plan = plans[level];
    // What rounding leaves goes to the first levels.
    const double more = std::min(plan.branches(), most + 1);
    // In the example with limit 60, the first level rises to 8, as 49 / 7 * 8 = 56 fits; the
    // second stays at 7, as 56 / 7 * 8 = 64 doesn't.
    if (const double raised = total / sizes[level] * more; raised <= std::max(limit, 2)) {
      total = raised;
      sizes[level] = more;
    }
    // Levels within their size keep their exact tables.
    if (plan.branches() > sizes[level]) plan.sampleAll(static_cast<int>(sizes[level]));
  }
  return plans;
}

}  // namespace

double ScenarioTree::largestOutcome() const {
  double largest = 0;
  for (const Level& level : levels_)
    for (const double value : level.values) largest = std::max(largest, std::abs(value));
  return largest;
}

// The constants cover every parameter, and the levels then overwrite the random ones. So values
// needs room for all parameters, not just for those in the levels.
void ScenarioTree::takeOutcomes(int scenario, double* values) const {
  std::copy(constants_.begin(), constants_.end(), values);
  for (int level = 1; level < levels(); ++level) {
    const Level& from = levels_[level];
    // With 6 scenarios and 2 nodes at this level, scenario 4 belongs to node 4 / 3 = 1, whose
    // values start at 2 if the level has two parameters.
    const size_t start = static_cast<size_t>(nodeOf(scenario, level)) * from.parameters.size();
    for (size_t i = 0; i < from.parameters.size(); ++i) values[from.parameters[i]] = from.values[start + i];
  }
}

ScenarioTree ScenarioTree::subtree(int level, int node) const {
  ScenarioTree left;
  left.constants_ = constants_;
  const int first = firstScenario(level, node), last = first + scenariosOf(level) - 1;
  // The conditional probabilities of what follows are the same after each node of a level. They are taken
  // from the likeliest one, since a node with probability 0 doesn't have them.
  const std::vector<double>& wholes = levels_[level].probability;
  // At the last level nothing follows, so the source isn't used and needs no search.
  const auto likeliest =
      level + 1 == levels() ? wholes.begin() : std::max_element(wholes.begin(), wholes.end());
  const int source = static_cast<int>(likeliest - wholes.begin());
  for (int i = 0; i < levels(); ++i) {
    const Level& from = levels_[i];
    // Up to the given level this range is a single node, the ancestor or the node itself, and its
    // probability becomes 1.
    const int begin = nodeOf(first, i), end = nodeOf(last, i) + 1;
    const size_t width = from.parameters.size();
    Level& to = left.levels_.emplace_back();
    to.parameters = from.parameters;
    to.values.assign(from.values.begin() + begin * width, from.values.begin() + end * width);
    to.probability.assign(end - begin, 1);
    if (i <= level) continue;
    // The values come from the node itself, but the probabilities from the descendants of the
    // source. If the source has 0.5 and its children 0.2 and 0.3, they become 0.4 and 0.6.
    const double* following = from.probability.data() + static_cast<size_t>(source) * (end - begin);
    for (int k = 0; k < end - begin; ++k) to.probability[k] = following[k] / *likeliest;
  }
  return left;
}

ScenarioTree ScenarioTree::average() const {
  ScenarioTree mean;
  mean.constants_ = constants_;
  for (const Level& from : levels_) {
    Level& to = mean.levels_.emplace_back();
    to.parameters = from.parameters;
    to.probability = {1.0};
    to.values.resize(from.parameters.size());
    // k / width is the node and k % width the parameter. Values {1, 10, 3, 20} with probabilities
    // {0.25, 0.75} give the means 2.5 and 17.5. A level without parameters has no values, so the
    // loop never divides by 0.
    for (size_t k = 0; k < from.values.size(); ++k)
      to.values[k % to.values.size()] += from.probability[k / to.values.size()] * from.values[k];
  }
  return mean;
}

// Grows one tree. build moves the tree out, so a builder serves for a single call.
class TreeBuilder {
 public:
  explicit TreeBuilder(const NBmodel& model)
      : data_(model.data.stochastic),
        correlated_(data_),
        plans_(planLevels(model, correlated_)),
        seed_(std::clamp(intParameter(model, Parameter::SampleSeed), 1, 2147483646)),
        threads_(std::max(intParameter(model, Parameter::Threads), 1)) {}

  ScenarioTree build() {
    tree_.constants_ = data_.parameterValue;
    // All levels are made before the first grows, because grow holds references into this vector.
    tree_.levels_.resize(plans_.size());
    tree_.levels_[0].probability = {1.0};
    scores_.resize(plans_.size());
    for (size_t level = 1; level < plans_.size(); ++level) grow(level);
    return std::move(tree_);
  }

 private:
  void grow(size_t level) {
    const LevelPlan& plan = plans_[level];
    const ScenarioTree::Level& before = tree_.levels_[level - 1];
    ScenarioTree::Level& now = tree_.levels_[level];
    // Node numbers are ints. The product is tested as a double, before anything is allocated for
    // the level.
    if (before.probability.size() * plan.branches() > 2147483640) throw std::bad_alloc();
    // The order of parameters has to match the order in which values are appended for each node
    // below: exact tables, sampled tables, distributions, correlated parameters.
    for (const std::vector<const OutcomeTable*>* tables : {&plan.exact, &plan.sampled})
      for (const OutcomeTable* table : *tables)
        now.parameters.insert(now.parameters.end(), table->parameters.begin(), table->parameters.end());
    for (const ParameterDistribution* one : plan.distributions) now.parameters.push_back(one->parameter);
    for (const int i : plan.correlated) now.parameters.push_back(correlated_.parameter(i));

    const int sources =
        static_cast<int>(plan.sampled.size() + plan.distributions.size() + plan.correlated.size());
    const int size = plan.samples() ? plan.sampleSize : 1;
    // One point for each sampled branch, with one coordinate for each source; those of the
    // correlated parameters come last. Every parent uses the same points.
    const std::vector<double> sample = latinHypercube(size, sources, seed_, threads_);
    // All but the correlated parameters take the same values whatever came before.
    const std::vector<double> sampled = valuesOf(plan, sample, size);
    const size_t fixed = size > 0 ? sampled.size() / size : 0;

    const int combinations = static_cast<int>(plan.combinations);
    std::vector<double>& scores = scores_[level];
    // Going through the parents outermost keeps siblings together, so that a node divided by the
    // branches gives its parent.
    for (size_t parent = 0; parent < before.probability.size(); ++parent)
      for (int combination = 0; combination < combinations; ++combination) {
        std::vector<double> chosen;
        // The sample points are equally likely: a parent at 0.5, a combination at 0.4 and 10
        // points give 0.02 each.
        const double probability = before.probability[parent] * choose(plan, combination, chosen) / size;
        for (int i = 0; i < size; ++i) {
          now.probability.push_back(probability);
          now.values.insert(now.values.end(), chosen.begin(), chosen.end());
          now.values.insert(now.values.end(), sampled.begin() + i * fixed, sampled.begin() + (i + 1) * fixed);
          if (plan.correlated.empty()) continue;
          // With 5 sources, 2 of them correlated, point 1 has its correlated coordinates at 10 - 2
          // = 8 and at 9.
          const double* free = sample.data() + (i + 1) * size_t(sources) - plan.correlated.size();
          for (size_t k = 0; k < plan.correlated.size(); ++k) scores.push_back(normalQuantile(free[k]));
          // The node's probability and scores have to be stored by now: the first gives its
          // number, the second are read back.
          addCorrelated(level, static_cast<int>(now.probability.size()) - 1, now.values);
        }
      }
  }

  // The values of the sampled tables and distributions, point after point.
  static std::vector<double> valuesOf(const LevelPlan& plan, const std::vector<double>& sample, int size) {
    std::vector<Marginal> marginals;
    for (const ParameterDistribution* one : plan.distributions) marginals.emplace_back(*one);
    std::vector<double> values;
    const size_t sources = sample.size() / size;
    for (int i = 0; i < size; ++i) {
      const double* point = sample.data() + i * sources;
      for (const OutcomeTable* table : plan.sampled) {
        size_t outcome = 0;
        // Walks the cumulative probabilities: with 0.2, 0.5 and 0.3, a coordinate of 0.6 leaves
        // 0.4 and then falls below 0, so outcome 1 is taken. The last outcome isn't tested, so
        // rounding can't run past the end.
        for (double left = *point++; outcome + 1 < table->probabilities.size(); ++outcome)
          if ((left -= table->probabilities[outcome]) <= 0) break;
        const auto first = table->values.begin() + outcome * table->parameters.size();
        values.insert(values.end(), first, first + table->parameters.size());
      }
      for (const Marginal& marginal : marginals) marginal.quantile(*point++, values.emplace_back());
    }
    return values;
  }

  // The outcomes of one combination of the exact tables, the first table changing slowest.
  static double choose(const LevelPlan& plan, int combination, std::vector<double>& values) {
    // Reads the combination as digits, one for each table. For tables of 2 and 3 outcomes,
    // combination 4 gives 4 / 3 = 1 with remainder 1, so outcome 1 of both. Without exact tables
    // the probability is 1 and no values are added.
    double probability = 1, left = plan.combinations;
    for (const OutcomeTable* table : plan.exact) {
      left /= table->probabilities.size();
      const size_t outcome = combination / static_cast<int>(left);
      combination %= static_cast<int>(left);
      probability *= table->probabilities[outcome];
      const auto first = table->values.begin() + outcome * table->parameters.size();
      values.insert(values.end(), first, first + table->parameters.size());
    }
    return probability;
  }

  void addCorrelated(size_t level, int node, std::vector<double>& values) const {
    std::vector<int> path(level + 1);
    // Climbs to the root: with 4 branches, node 9 has parent 2.
    for (size_t back = level; back > 0; --back) {
      path[back] = node;
      node /= static_cast<int>(plans_[back].branches());
    }
    for (const int i : plans_[level].correlated) {
      double score = 0;
      int k = 0;
      // Adds up the independent scores along the path, weighted with row i of the factor, up to i
      // itself. k runs on from level to level, so the correlated parameters have to be numbered in
      // the order of their levels.
      for (size_t past = 1; past <= level; ++past) {
        const size_t width = plans_[past].correlated.size();
        for (size_t j = 0; j < width && k <= i; ++j, ++k)
          score += correlated_.factor(i, k) * scores_[past][path[past] * width + j];
      }
      // The score becomes a probability first, which the parameter's own distribution then turns
      // into a value. This ties the parameters together while each keeps its distribution.
      correlated_.marginal(i).quantile(normalCumulative(score), values.emplace_back());
    }
  }

  const StochasticData& data_;
  // Stays above plans_, whose initializer uses it; members are initialized in the order of their
  // declaration.
  CorrelatedParameters correlated_;
  std::vector<LevelPlan> plans_;
  int seed_, threads_;
  ScenarioTree tree_;
  std::vector<std::vector<double>> scores_;  // independent, of the correlated parameters, node after node
};

// Multiplies doubles and builds nothing, so it can also report numbers that buildTree would refuse
// with bad_alloc.
double countScenarios(const NBmodel& model) {
  double total = 1;
  const CorrelatedParameters correlated(model.data.stochastic);
  for (const LevelPlan& plan : planLevels(model, correlated)) total *= plan.branches();
  return total;
}

ScenarioTree buildTree(const NBmodel& model) {
  return TreeBuilder(model).build();
}

}  // namespace karst::nimba
