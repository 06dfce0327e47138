/*
 * Builds the stochastic side of a model from declarations of stages, sample sizes, correlations,
 * distributions and chance constraints. declareStochastic() takes the whole stack as one
 * declaration's arguments and passes it to the method for the op. Results go partly into ks_, such
 * as a variable's stage, and partly into the shared StochasticModel, whose records refer to each
 * other by index. Order matters: a variable needs a random stage before distribute() accepts it, a
 * table must exist before it gets outcomes, and an instance before assignTable() gives it
 * variables.
 */
#include <cmath>

#include "engine/compiler/compiler.h"
#include "engine/executor/interpreter.h"
#include "engine/executor/row_analysis.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/stochastic/distribution_types.h"

// Declarations of stages, random variables, their distributions, and chance constraints.

namespace karst {
namespace {

// Slack for calculated probabilities that miss 0 or 1 by a rounding error.
constexpr double TOLERANCE = 1e-6;
constexpr std::size_t LONGEST_NAME = sizeof(Name);

std::string inCapitals(std::string text) {
  for (char& c : text) c = upperCase(c);
  return text;
}

/// The number behind a name, -1 = none.
int numberOf(const std::map<std::string, int, std::less<>>& names, const std::string& name) {
  const auto found = names.find(name);
  return found == names.end() ? -1 : found->second;
}

}  // namespace

void Interpreter::declareStochastic(Op op) {
  if (mode_ != Mode::Rows) end(BadCalcStatement);
  if (!rows_->isDue()) return;
  if (!ks_.objects->stochasticModel) ks_.objects->stochasticModel = std::make_shared<StochasticModel>();
  StochasticModel& model = *ks_.objects->stochasticModel;
  // The span starts at the bottom of the stack, so e[1] and stack_[1] are the same entry, which
  // declareStage() relies on.
  const std::span<Entry> e(stack_.data(), top_);
  for (const Entry& argument : e)
    if (argument.kind == Kind::Undetermined) raise(argument);
  switch (op) {
    case Op::SPSTGVAR:
    case Op::SPSTGRND:
      return declareStage(e, op == Op::SPSTGRND);
    case Op::SPSTGROW:
      return noteRow(rows_->findings().stageRows, e, stageOf(e[0], 0, BadStageDeclaration),
                     BadStageDeclaration);
    case Op::SPSMPSIZ:
      return declareSampleSize(e);
    case Op::SPCORRLPEAR:
    case Op::SPCORRLKEND:
    case Op::SPCORRLSPEAR:
      // The kind is the op's distance from SPCORRLPEAR, which itself gives 0, so the order of
      // these ops in Op decides the stored number.
      return declareCorrelation(model, e, static_cast<int>(Op::SPCORRLPEAR) - static_cast<int>(op));
    case Op::SPTBLSHAPE:
      return declareOutcomeTable(model, e);
    case Op::SPTBLOUTC:
      return addOutcomes(model, e);
    case Op::SPTBLINST:
      return declareTableInstance(model, e);
    case Op::SPTBLRNDV:
      return assignTable(model, e);
    case Op::SPDISTTABLE:
      return assignOutcomeAttribute(model, e);
    case Op::SPCHANCE:
      return declareChance(model, e);
    // An op without a case above is taken for a distribution, so a new sort of declaration needs
    // its own case.
    default:
      return declareDistribution(model, e, distributionTypeOf(op));
  }
}

// Demands a number whose value is already known, as the declarations store plain numbers; wrong is
// the status the caller wants reported.
double Interpreter::constantOf(const Entry& e, RunStatus wrong) const {
  if (!isNumber(e) || !e.known) end(wrong);
  return e.value;
}

// An argument that is no constant ends with the caller's status, a fractional or out-of-range one
// with BadStage. fitsInteger() has to come before the cast.
int Interpreter::stageOf(const Entry& e, int lowest, RunStatus wrong) const {
  constexpr int mostStages = 1000000;  // each stage has its own random variables
  const double stage = constantOf(e, wrong);
  if (!fitsInteger(stage) || stage < lowest || stage > mostStages) end(BadStage);
  return static_cast<int>(stage);
}

void Interpreter::makeStages(int last) {
  const int status = reserveStages(ks_, last);
  // Done before the status is judged, so it happens on failure too.
  refresh();
  if (status != 0) end(GeneratorOutOfMemory);
}

void Interpreter::declareStage(std::span<const Entry> e, bool random) {
  if (e.size() != 2 || e[1].kind != Kind::Variable) end(BadStageDeclaration);
  const int stage = stageOf(e[0], random ? 1 : 0, BadStageDeclaration);
  makeStages(stage);
  // LARGEST_CAPACITY marks a variable without a stage. The sign separates the two uses: for stage
  // 2, a random variable is stored as -3 and any other as 2. distribute() depends on this.
  int& own = at(ks_, ks_.vars.variableStage, stack_[1].reference);
  if (own != LARGEST_CAPACITY) end(StochasticPropertyTwice);
  own = random ? -(stage + 1) : stage;
}

void Interpreter::declareSampleSize(std::span<const Entry> e) {
  if (e.size() != 2) end(BadSampleSize);
  const double size = constantOf(e[1], BadSampleSize);
  const int stage = stageOf(e[0], 1, BadSampleSize);
  if (!fitsInteger(size)) end(BadSampleSize);
  makeStages(stage);
  // Places are shifted by one, so the size for stage 2 stands at 3.
  at(ks_, ks_.stochastic.sampleSizes, stage + 1) = static_cast<int>(size);
}

void Interpreter::declareCorrelation(StochasticModel& model, std::span<const Entry> e, int kind) {
  // All correlations of a model share one kind, which the first accepted one sets.
  if (!model.correlations.empty() && model.correlationKind != kind) end(MixedCorrelations);
  if (e.size() != 3 || e[0].kind != Kind::Variable || e[1].kind != Kind::Variable)
    end(BadDomainDeclaration, {{0, 0, at_}, {}, {}, {}});
  const int first = e[0].reference, second = e[1].reference;
  const double coefficient = constantOf(e[2], BadDomainDeclaration);
  // The negated comparison refuses NaN as well.
  if (!(std::abs(coefficient) <= 1) || first == second)
    end(BadCorrelation, {{first, second}, {coefficient}, {}, {}});
  model.correlationKind = kind;
  model.correlations.push_back({first, second, coefficient});
}

// Names are put into capitals both for storing and for searching, so Demand and DEMAND mean one
// table.
std::string Interpreter::tableName(const Entry& e, RunStatus wrong) {
  if (e.kind != Kind::Text) end(wrong);
  std::string name = inCapitals(textOf(e));
  if (name.size() > LONGEST_NAME) end(NameTooLong);
  return name;
}

/// Ends the run when something else has the name already.
void Interpreter::claimName(const StochasticModel& model, const std::string& name) const {
  // findSymbol() wants a place for the number it finds; here just the kind of symbol counts.
  int other = 0;
  if (model.tables.contains(name) || model.instanceNames.contains(name) ||
      findSymbol(ks_, name, other) != Symbol::None)
    end(DeclaredNameInUse, {{}, {}, name, {}});
}

void Interpreter::declareOutcomeTable(StochasticModel& model, std::span<const Entry> e) {
  if (e.size() != 3) end(BadDistribution);
  const std::string name = tableName(e[0], BadDistribution);
  claimName(model, name);
  int sizes[2];
  for (int i = 0; i < 2; ++i) {
    const double size = constantOf(e[i + 1], BadDistribution);
    if (!fitsInteger(size) || size < 1) end(BadDistributionParameter, {{}, {size}, {}, {}});
    sizes[i] = static_cast<int>(size);
  }
  // Taken before the push, the size is the index that the new record will get. The record lists
  // the two sizes in the opposite order to the call, hence sizes[1] first.
  model.tables[name] = static_cast<int>(model.distributions.size());
  model.distributions.push_back({name, StochasticModel::OUTCOME_TABLE, sizes[1], sizes[0], {}});
}

void Interpreter::addOutcomes(StochasticModel& model, std::span<const Entry> e) {
  if (e.empty()) end(BadOutcomeTable);
  const std::string name = tableName(e[0], BadOutcomeTable);
  const int number = numberOf(model.tables, name);
  if (number < 0) end(UnknownOutcomeTable, {{}, {}, name, {}});
  StochasticModel::Distribution& table = model.distributions[number];
  // A row holds a probability and then one value for each random variable: 2 variables make 3
  // numbers, so 4 outcomes take at most 12.
  const std::size_t row = std::size_t(table.randoms) + 1;
  // Numbers from earlier calls count, the name in e does not. An excess is refused before anything
  // is added; a table still short of numbers passes.
  if (table.numbers.size() + e.size() - 1 > row * table.outcomes) end(WrongOutcomeCount, {{}, {}, name, {}});
  for (const Entry& argument : e.subspan(1)) {
    const double value = constantOf(argument, BadOutcomeTable);
    // The running size gives the place in the row, so a call may stop in mid-row and the next one
    // goes on there. With 3 numbers a row, places 0, 3 and 6 are probabilities.
    if (table.numbers.size() % row == 0 && !(value >= -TOLERANCE && value <= 1 + TOLERANCE))
      end(BadDistributionParameter, {{}, {value}, {}, {}});
    table.numbers.push_back(value);
  }
}

void Interpreter::declareTableInstance(StochasticModel& model, std::span<const Entry> e) {
  if (e.size() != 2) end(BadTableInstance);
  const std::string table = tableName(e[0], BadTableInstance), name = tableName(e[1], BadTableInstance);
  const int number = numberOf(model.tables, table);
  if (number < 0) end(UnknownOutcomeTable, {{}, {}, table, {}});
  // Tables, instances and the model's symbols share one set of names, so an instance cannot bear
  // its table's name.
  claimName(model, name);
  model.instanceNames[name] = static_cast<int>(model.instances.size());
  model.instances.push_back({name, number, {}});
}

/// Gives a random variable the distribution of an instance.
void Interpreter::distribute(StochasticModel& model, StochasticModel::Instance& instance, const Entry& e,
                             RunStatus wrong) {
  if (e.kind != Kind::Variable) end(wrong);
  // A variable without a stage holds LARGEST_CAPACITY, which is positive, and so is refused like
  // one whose stage is not random.
  if (ks_.stochastic.stageCount < 0 || at(ks_, ks_.vars.variableStage, e.reference) >= 0)
    end(NotARandomVariable);
  // distributed covers the whole model, so a variable can enter neither a second instance nor the
  // same one twice.
  if (!model.distributed.insert(e.reference).second) end(SecondDistribution);
  instance.variables.push_back(e.reference);
}

void Interpreter::assignTable(StochasticModel& model, std::span<const Entry> e) {
  if (e.empty()) end(BadTableVariables);
  const std::string name = tableName(e[0], BadTableVariables);
  const int number = numberOf(model.instanceNames, name);
  if (number < 0) end(UnknownOutcomeTable, {{}, {}, name, {}});
  // The reference stays valid through the loop, since distribute() adds to the instance's
  // variables and not to model.instances.
  StochasticModel::Instance& instance = model.instances[number];
  const std::size_t room = model.distributions[instance.distribution].randoms;
  // Variables may arrive over several calls. With room for 3 and 2 present, a call with 2 more is
  // refused whole.
  if (instance.variables.size() + e.size() - 1 > room) end(WrongRandomVariableCount, {{}, {}, name, {}});
  for (const Entry& variable : e.subspan(1)) distribute(model, instance, variable, BadTableVariables);
}

/// @SPDISTTABLE(outcomes, random variables, probabilities): a table whose numbers stand in attributes.
/// Outcomes over one set belong to a single random variable; those over two have a place for each element of
/// an attribute of random variables. Each call makes another instance.
void Interpreter::assignOutcomeAttribute(StochasticModel& model, std::span<const Entry> e) {
  const SetStore& sets = ks_.sets;
  const auto setOf = [&](const Entry& attribute) {
    if (attribute.kind != Kind::Attribute) end(BadTableDistribution);
    return at(ks_, sets.attributeOwner, attribute.reference);
  };
  if (e.size() < 2 || e.size() > 3) end(BadTableDistribution);
  const int outcomes = e[0].reference, set = setOf(e[0]);
  const int firstParent = at(ks_, sets.firstParentSet, set);
  // firstParentSet tells where a set's parents begin in parentSets, and the next set's start ends
  // them: starts 4 and 6 mean two parents.
  const int parents = isPrimitive(ks_, set) ? 0 : at(ks_, sets.firstParentSet, set + 1) - firstParent;
  if (parents != 0 && parents != 2) end(BadTableDistribution);
  const int outcomeSet = parents == 0 ? set : at(ks_, sets.parentSets, firstParent);
  const int probabilities = e.size() == 3 ? e[2].reference : 0;
  // Probabilities must run over the outcome set, and an attribute of random variables over the
  // second parent. This also checks the kind of e[2], whose reference was read above.
  const bool fits =
      (e.size() == 2 || setOf(e[2]) == outcomeSet) &&
      (parents == 0 ? e[1].kind == Kind::Variable : setOf(e[1]) == at(ks_, sets.parentSets, firstParent + 1));
  if (!fits) end(BadTableDistribution);

  std::string name(nameAt(ks_, sets.attributeNames, outcomes));
  if (probabilities != 0) name += "_" + std::string(nameAt(ks_, sets.attributeNames, probabilities));
  // A repeated call finds the first one's table and shares it. Different attributes can lead to
  // one name, as A with B and A_B alone do; the outcome attribute then shows the clash and the run
  // ends.
  const auto [table, added] = model.tables.emplace(name, static_cast<int>(model.distributions.size()));
  if (added)
    model.distributions.push_back({name, StochasticModel::OUTCOME_TABLE, 1, 0, {}, outcomes, probabilities});
  else if (model.distributions[table->second].outcomeAttribute != outcomes)
    end(BadTableDistribution);

  StochasticModel::Instance instance{{}, table->second, {}, parents == 0 ? 0 : e[1].reference};
  instance.variables = parents == 0 ? std::vector{e[1].reference} : elementsOfAttribute(ks_, e[1].reference);
  const auto earlier =
      std::ranges::count(model.instances, table->second, &StochasticModel::Instance::distribution);
  // Instances are numbered from 1 within their table: the third of OUTC_PROB becomes OUTC_PROB_3.
  instance.name = name + "_" + std::to_string(earlier + 1);
  if (instance.name.size() > LONGEST_NAME) end(BadTableDistribution);
  if (!model.instanceNames.emplace(instance.name, static_cast<int>(model.instances.size())).second)
    end(DeclaredNameInUse, {{}, {}, instance.name, {}});
  for (const int slot : instance.variables)
    if (!model.distributed.insert(slot).second) end(SecondDistribution);
  model.instances.push_back(std::move(instance));
}

void Interpreter::declareDistribution(StochasticModel& model, std::span<const Entry> e, int type) {
  const DistributionType& kind = distributionType(type);
  if (static_cast<int>(e.size()) != kind.parameters + 1) end(BadDistribution);
  std::vector<double> parameters;
  for (const Entry& argument : e.first(kind.parameters))
    parameters.push_back(constantOf(argument, BadDistribution));
  // This is the index of the distribution pushed further down, so nothing may be added to
  // model.distributions in between.
  StochasticModel::Instance instance{{}, static_cast<int>(model.distributions.size()), {}};
  distribute(model, instance, e.back(), BadDistribution);
  // A result of 0 or more is the index of a bad parameter, whose value goes into the message.
  const int wrong = kind.wrongParameter(parameters.data());
  if (wrong >= 0) end(BadDistributionParameter, {{}, {parameters[wrong]}, {}, {}});
  model.distributions.push_back({{}, type, 1, 0, std::move(parameters)});
  model.instances.push_back(std::move(instance));
}

/// @SPCHANCE(set, relation, probability, weight) makes a set; @SPCHANCE(set, row) puts a row into it.
void Interpreter::declareChance(StochasticModel& model, std::span<const Entry> e) {
  if (e.size() < 2 || e[0].kind != Kind::Text) end(BadChanceCall);
  const std::string name = textOf(e[0]);
  NameTable& names = ks_.stochastic.chanceSets;
  const int known = names.names.count > 0 ? findName(ks_, names, name) : 0;
  // A row as the last argument selects the second form, which needs a set made by an earlier call.
  if (e.back().kind == Kind::Row) {
    if (known < 1) end(UnknownChanceSet);
    return noteRow(rows_->findings().chanceRows, e, known, BadChanceCall);
  }
  if (e.size() < 3 || e.size() > 4 || e[1].kind != Kind::Text) end(BadChanceCall);
  if (name.size() > LONGEST_NAME) end(SetLabelTooLong);
  int other = 0;
  if (known > 0 || findSymbol(ks_, name, other) != Symbol::None) end(ChanceSetInUse);
  std::string relation = textOf(e[1]);
  // Without its blanks "< =" reads as "<=". Strict signs are stored like the others: "<" and "<="
  // both give L.
  std::erase(relation, ' ');
  if (relation != "<=" && relation != ">=" && relation != "<" && relation != ">") end(BadChanceCall);
  const double probability = constantOf(e[2], BadChanceCall);
  const double weight = e.size() == 4 ? constantOf(e[3], BadChanceCall) : 0;
  if (!(probability >= 0 && probability <= 1)) end(BadChanceCall);
  const bool added = addName(ks_, names, name);
  refresh();
  if (!added) end(GeneratorOutOfMemory);
  // Each new set adds one name and one record, which keeps the two lists in step.
  model.chanceSets.push_back({relation[0] == '<' ? 'L' : 'G', probability, weight});
}

}  // namespace karst
