#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "engine/kernel/state/input_output.h"

struct NBenv;
struct NBmodel;

namespace karst {

struct KSTTYPE;
struct LoadedMatrix;      // engine/solver/loaded_matrix.h
struct SolutionPool;      // engine/solver/solution_pool.cpp
class UserFunction;       // engine/executor/user_function.cpp
struct RowInstances;      // engine/kernel/row_instances.cpp
struct MemberIndex;       // engine/kernel/member_index.cpp
struct TextDataFile;      // engine/datalinks/text_data_file.h
struct OutputOperations;  // engine/datalinks/datalinks.h
struct ObjectView;        // engine/host_view/object_view.cpp
struct DataConnections;   // engine/datalinks/connections.h
class SlotHolder;         // engine/kernel/slot_holder.h
struct PlacesOfSets;      // engine/datalinks/cell_places.cpp
class RConnection;        // engine/datalinks/r_connection.cpp
struct StochasticModel;   // engine/kernel/stochastic_model.h
struct ProgressLine;      // engine/bind_library/progress_line.cpp
struct OtherModels;       // engine/kernel/several_models.cpp

/// Where a block of memory lies.
struct BlockMemory {
  void* first = nullptr;
  std::int64_t bytes = 0;
};

/// What the state record can't hold as plain words. A subsystem that needs C++ containers declares its own
/// struct in its own folder and keeps it here behind a shared_ptr, which needs no complete type.

/// What belongs to the model in work and, like ModelAreas, changes places with that of another one.
struct ModelObjects {
  std::shared_ptr<OutputOperations> outputs;  ///< of the model's DATA sections
  std::shared_ptr<PlacesOfSets> placesOfSets;
  std::string hiddenPassword;      ///< of the model text, while it is hidden
  std::set<std::string> warnedOf;  ///< names and files, since the model was compiled

  NBenv* environment = nullptr;
  NBmodel* solverModel = nullptr;
  std::shared_ptr<RowInstances> rowInstances;
  std::shared_ptr<MemberIndex> memberIndex;
  std::shared_ptr<LoadedMatrix> matrix;
  std::shared_ptr<StochasticModel> stochasticModel;  ///< none = the model has no stochastic declarations
  std::shared_ptr<SolutionPool> solutionPool;
  std::shared_ptr<ObjectView> objectView;
};

/// What stays when the engine goes on to another model.
struct EngineObjects : ModelObjects {
  int* pool = nullptr;            ///< GENMEM, the memory pool; owned by the host, or by KARST
  bool heldHiddenText = false;    ///< a hidden model's text has been in it
  std::recursive_mutex poolLock;  ///< guards the block table
  int poolRequests = 0;           ///< calls of the engine's own thread that may have moved blocks
  /// Blocks that have left the pool, by their negative handles; entry 0 stands for no block.
  std::array<BlockMemory, 1001> largeBlocks;

  std::array<std::FILE*, LAST_UNIT + 1> streams{};  ///< by unit; unit 0 has none

  std::array<std::shared_ptr<TextDataFile>, FILE_SLOTS + 1> dataFiles;  ///< by slot: where reading goes on
  std::shared_ptr<DataConnections> connections;                         ///< of the run in work
  std::shared_ptr<RConnection> rConnection;

  std::string typedLine;  ///< the command line last read, whole: CommandLine keeps its beginning
  std::array<std::string, 2> configurationFolders;  ///< where the host had the options' file looked for

  std::vector<SlotHolder*> slotHolders;  ///< those that live now

  std::shared_ptr<OtherModels> otherModels;  ///< those that wait for their turn
  std::shared_ptr<UserFunction> userFunction;
  std::once_flag userFunctionFound;
  std::shared_ptr<ProgressLine> progressLine;
};

}  // namespace karst
