/*
 * Finds out whether variants of one model are feasible, unbounded or neither, by loading each into
 * a copy and solving that, so that the caller's model keeps its own data. A solve gets the time
 * that the shared search has left, and its status is reduced to four outcomes. A load that fails
 * or a status that settles nothing becomes Unknown, while lack of memory is thrown.
 */
#include "links/nimba/conflicts/solved_copy.h"

#include <cmath>

#include "links/nimba/parameters.h"
#include "links/nimba/rows/code_writer.h"

namespace karst::nimba {

SolvedCopy::SolvedCopy(NBmodel& model, ConflictSearch& search) : search_(search) {
  int error;
  copy_ = NBcopyModel(&model, &error);
  if (!copy_) throw std::bad_alloc();
}

SolvedCopy::Outcome SolvedCopy::solve(ModelData data) {
  if (search_.stopped()) return Outcome::Unknown;
  const bool fromCode = !data.code.words.empty();
  copy_->data = std::move(data);
  if (finishLoad(*copy_, fromCode) != NB_OK) return Outcome::Unknown;
  // The work so far is the base for the limit below: if the first integer solve takes 0.5, the
  // copy's limit becomes 2 + 10 * 0.5 = 7 and stays for later tests.
  const double start = search_.workUsed(), most = search_.secondsLeft();
  for (const Parameter limit : {Parameter::TimeLimit, Parameter::MipTimeLimit})
    copy_->parameters[static_cast<int>(limit)] = most < INT_MAX ? std::ceil(most) : -1;
  int status = NB_STATUS_UNKNOWN;
  const int code =
      isDiscrete(copy_->data) ? NBsolveMIP(copy_, &status) : NBoptimize(copy_, NB_METHOD_FREE, &status);
  if (code == NB_ERR_MEMORY) throw std::bad_alloc();
  // Most tests take little time but for their start: copies, presolve, a child process.
  constexpr double ofEach = 0.02, ofCoefficient = 1e-5;
  countWork(ofEach + ofCoefficient * static_cast<double>(copy_->data.matrix.value.size()));
  // Without some of its bounds, an integer model may keep the solver busy without end.
  if (isDiscrete(copy_->data) && copy_->workAllowed == NB_INFINITY)
    copy_->workAllowed = 2 + 10 * (search_.workUsed() - start);
  switch (status) {
    case NB_STATUS_OPTIMAL:
    case NB_STATUS_BASIC_OPTIMAL:
    case NB_STATUS_LOCAL_OPTIMAL:
    case NB_STATUS_FEASIBLE:
      return Outcome::Feasible;
    case NB_STATUS_UNBOUNDED:
      return Outcome::Unbounded;
    case NB_STATUS_INFEASIBLE:
    case NB_STATUS_LOCAL_INFEASIBLE:
      return Outcome::Infeasible;
    default:
      return Outcome::Unknown;
  }
}

ModelData withoutObjective(ModelData data) {
  // The objective is replaced in the code, so a model without code needs some first; solve() then
  // loads from it.
  if (data.code.words.empty()) data.code = makeCode(data);
  CodeWriter writer(data.code);
  writer.pushNumber(0);
  data.code.objective = writer.cut();
  return data;
}

}  // namespace karst::nimba
