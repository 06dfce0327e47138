#pragma once

#include "links/nimba/orders/cuts.h"

namespace karst::nimba {

// Cuts for one machine: pairs of rows such as AT(J) >= AT(I) + 5 - BIG*(1 - FIRST(I,J)) and AT(I) >= AT(J) +
// 3 - BIG*FIRST(I,J) put its jobs in an order. So each starts after all that are done before it, and the end
// of all comes after what is done behind it; the relaxation of such big-M rows hardly shows that.
class MachineCuts : public Cuts {
 public:
  explicit MachineCuts(const ModelData& data);

  bool empty() const override { return machines_.empty(); }
  std::vector<Cut> violatedBy(const std::vector<double>& values) const override;

  // `before` comes first where `column` is 1, or 0 for `isNot`.
  struct Pair {
    int column, before, after;
    bool isNot;
  };
  std::vector<Pair> pairs() const;

 private:
  // 1 where a job comes before another: `column`, or 1 - `column`.
  struct First {
    int column;
    bool isNot;
  };
  struct Machine {
    std::vector<int> jobs;
    std::vector<std::vector<First>> first;  // by places in `jobs`
    std::vector<double> length, earliest;
  };
  // A column that comes after all, such as the makespan: how long after each job's start, by column; negative
  // for none.
  struct End {
    int column;
    std::vector<double> after;
  };

  void findMachines(const ModelData& data, const std::vector<struct OrderRelation>& relations);
  void findEnds(const ModelData& data, const std::vector<struct OrderRelation>& relations);
  void addViolated(const Machine& machine, const End* end, const std::vector<double>& values,
                   std::vector<Cut>& violated) const;

  std::vector<Machine> machines_;
  std::vector<End> ends_;
};

}  // namespace karst::nimba
