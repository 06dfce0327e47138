#pragma once

#include <type_traits>

#include "engine/kernel/state/block_table.h"
#include "engine/kernel/state/compiled_model.h"
#include "engine/kernel/state/data_links.h"
#include "engine/kernel/state/executor.h"
#include "engine/kernel/state/generated_model.h"
#include "engine/kernel/state/input_output.h"
#include "engine/kernel/state/message_arguments.h"
#include "engine/kernel/state/model_text.h"
#include "engine/kernel/state/option_values.h"
#include "engine/kernel/state/run_values.h"
#include "engine/kernel/state/solver_results.h"
#include "engine/kernel/state/solver_settings.h"
#include "engine/kernel/state/stochastic.h"

namespace karst {

struct EngineObjects;
struct KSTTYPE;

/// What belongs to the model in work. An engine can keep several models: these areas change places with those
/// of another one (several_models.h), whole, so that each model finds everything of its own here and nothing
/// of others.
struct ModelAreas {
  ModelText model;
  InstructionWords code;
  SetStore sets;
  Variables vars;
  Rows rows;
  CompilerLists compiler;
  SolverResults solver;
  Stochastic stochastic;
  GeneratedModel generated;
  RunClock clock;  ///< reports tell how long the model has taken

  /// Hands every area that owns blocks to the function use.
  void areas(auto use) {
    use(sets), use(vars), use(rows), use(compiler), use(code), use(stochastic), use(generated);
  }
};

/// The areas of the state record. A subsystem keeps its words in its own area. What stands here stays when
/// the engine goes on to another model.
struct StateAreas : ModelAreas {
  BlockTable blocks;
  InputOutput io;
  OpenFiles files;
  TextReader reader;
  OptionValues options;
  MessageArguments message;
  ErrorCapture capture;
  RunValues run;
  SolverSettings solverSettings;
  ExecutorState executor;
  CommandLine line;
  DataLinks links;
  /// What can't be plain words: the pool's address, streams, solver objects, C++ arrays.
  EngineObjects* objects;
  KSTTYPE* self;  ///< the record's own address once INIT has run: before, its bytes may be anything
};

inline constexpr int STATE_RECORD_SIZE = 1765640;

/// The engine's whole state. The host allocates it as raw bytes and never looks inside; INIT clears it.
struct KSTTYPE : StateAreas {
  char unused[STATE_RECORD_SIZE - sizeof(StateAreas)];
};
static_assert(sizeof(KSTTYPE) == STATE_RECORD_SIZE);
static_assert(std::is_trivial_v<KSTTYPE>);

}  // namespace karst
