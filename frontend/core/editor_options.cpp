/*
 * Fetches five engine options into one static record that callers share by reference, so a later
 * call changes what an earlier reference shows.
 */
#include "frontend/core/editor_options.h"

#include "frontend/core/engine_thread.h"

namespace karst {

const EditorOptions& editorOptions(EngineThread& engine) {
  // Until a question first succeeds, the defaults of the struct stand.
  static EditorOptions options;
  engine.ask([](EngineCalls& calls) {
    options.colouredLines = calls.integerItem(StateItem::SCLRLM);
    options.colourDelay = calls.integerItem(StateItem::SCLRDL);
    options.bracketColours = calls.integerItem(StateItem::PRNCLR) > 0;
    options.mostCommandLines = calls.integerItem(StateItem::WNLINE);
    options.keptCommandLines = calls.integerItem(StateItem::WNTRIM);
  });
  return options;
}

}  // namespace karst
