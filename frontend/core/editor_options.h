#pragma once

namespace karst {

class EngineThread;

/// The engine's options that texts in windows follow.
struct EditorOptions {
  int colouredLines = 1000;  ///< longer texts have no colours; 0 = none has
  int colourDelay = 0;       ///< seconds
  bool bracketColours = true;
  int mostCommandLines = 800;  ///< when the command window has more,
  int keptCommandLines = 400;  ///< it keeps the last of them
};

/// As they are now; while the engine is busy, as they were before.
const EditorOptions& editorOptions(EngineThread& engine);

}  // namespace karst
