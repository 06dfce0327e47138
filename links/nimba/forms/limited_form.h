#pragma once

#include "links/nimba/forms/form.h"

namespace karst::nimba {

// The same problem with limits on columns that have none: a big-M form needs them, and so do searches that
// try all integers.
struct LimitedForm : Form {
  using Form::Form;
  // False without a point: the limits may have excluded all of them.
  bool postsolve(NBmodel& given) override;
};

// Limits within which a best solution lies; that is at least as good as `objective`, where one is known.
// Nothing where all have their limits, or some still lack them.
std::optional<LimitedForm> limitedForm(const NBmodel& model, std::optional<double> objective = {});

// Trial limits, by which a first solution is found, though perhaps not the best one: `size` times what is
// usual in models with such right-hand sides. Nothing where they wouldn't help.
std::optional<LimitedForm> trialForm(const NBmodel& model, double size);

}  // namespace karst::nimba
