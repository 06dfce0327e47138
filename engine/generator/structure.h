#pragma once

#include <span>
#include <vector>

#include "engine/kernel/state.h"

namespace karst {

/// What a run of the structural analyzer came to.
struct StructureResult {
  int runStatus = 0;  ///< of an expression that failed, for reportRunError
  int message = 0;    ///< any other failure

  bool failed() const { return runStatus != 0 || message != 0; }
};

/// Finds the model's rows, fixes the variables that single equations determine, and orders rows and
/// variables: fixed ones first. An empty list of submodels is the model without them.
StructureResult analyzeStructure(KSTTYPE& ks, std::span<const int> submodels);

/// The rows and variables of one pass that equations fix.
class FixedVariables {
 public:
  FixedVariables(KSTTYPE& ks, StructureResult& result) : ks_(ks), result_(result) {}

  /// Solves the equations that determine one variable each, in the order in which they need each other.
  /// False when the run has failed.
  bool reduce(int pass);

  /// Orders rows and variables for the stages that follow.
  void finalOrders();

 private:
  void markKept();
  bool eligible(int row, int slot);
  bool determines(int row, int slot);
  bool solve(int row, int slot, int pass);
  void listValues();

  KSTTYPE& ks_;
  StructureResult& result_;
  std::vector<char> kept_;         ///< by slot: no equation may fix it
  std::vector<int> rows_, slots_;  ///< the fixing rows and what they fix, in their order
  bool linearOnly_ = false;
};

/// The message that tells of an Interrupt.
int interruptMessage(int code);

}  // namespace karst
