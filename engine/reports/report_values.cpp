#include <cmath>

#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"
#include "links/nimba/nimba.h"

namespace karst {

double ZEROTOL(KSTTYPE& ks, double number) {
  return std::abs(number) > realOption(ks, opt::CUTOFF) ? number : 0;
}

ReportValue GETVARVALS(KSTTYPE& ks, int slot, bool tolerance) {
  const double value = at(ks, ks.vars.VARVAL, slot), reducedCost = at(ks, ks.vars.VARRDC, slot);
  return tolerance ? ReportValue{ZEROTOL(ks, value), ZEROTOL(ks, reducedCost)}
                   : ReportValue{value, reducedCost};
}

ReportValue GETROWVALS(KSTTYPE& ks, int row, bool tolerance) {
  const auto read = [&](Block<double> values) {
    if (values.handle == 0) return 0.0;
    const double value = at(ks, values, row);
    return tolerance ? ZEROTOL(ks, value) : value;
  };
  double slack = read(ks.rows.ROWSLACK);
  if (ks.solver.valuesKnown != 0 && ks.rows.NRTYPE.handle != 0) {
    const int kind = at(ks, ks.rows.NRTYPE, row);
    if (kind == 0 && slack != 0) slack = -std::abs(slack);  // an equation never has a surplus
    if (kind == -1 && slack != 0) slack = -slack;
  }
  return {slack, integerOption(ks, opt::DUALCO) >= 1 ? read(ks.rows.ROWDUAL) : 0};
}

bool TSTOPT(KSTTYPE& ks) {
  if (ks.solver.valuesKnown == 0) return false;
  const int status = ks.model.solutionStatus;
  const bool good = status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL ||
                    status == NB_STATUS_CUTOFF || (status == NB_STATUS_FEASIBLE && ks.rows.objectiveRow == 0);
  return good && SAMEMODELTEXT(ks, ks.model.solved);
}

}  // namespace karst
