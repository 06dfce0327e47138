#include "frontend/core/editor_options.h"

#include "frontend/core/engine_thread.h"

namespace karst {

const EditorOptions& editorOptions(EngineThread& engine) {
  static EditorOptions options;
  engine.ask([](EngineCalls& calls) {
    options.colouredLines = calls.integerItem(60);
    options.colourDelay = calls.integerItem(62);
    options.bracketColours = calls.integerItem(63) > 0;
    options.mostCommandLines = calls.integerItem(36);
    options.keptCommandLines = calls.integerItem(37);
  });
  return options;
}

}  // namespace karst
