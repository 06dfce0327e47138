/*
 * Ties the commands for opening, closing and arranging windows to the main window, which calls the
 * handlers later. They hold references to both arguments, so these must live as long as a command
 * can still arrive.
 */
#include "frontend/windows/window_commands.h"

#include "frontend/windows/document_window.h"
#include "frontend/windows/engine_windows.h"
#include "frontend/windows/main_window.h"

namespace karst {

void connectWindowCommands(MainWindow& main, EngineWindows& engineWindows) {
  using enum CommandId;
  main.handle(CommandWindow, [&] {
    if (!engineWindows.openCommandWindow()) main.showError(FrontEndError::NoNewWindow);
  });
  main.handle(Close, [&] {
    // Closes the widget that holds the document, not just the document inside it.
    if (DocumentWindow* active = main.activeDocument()) active->parentWidget()->close();
  });
  main.handle(CloseAll, [&] { main.closeAll(); });
  main.handle(CloseAllExceptThis, [&] { main.closeAll(main.activeDocument()); });
  main.handle(Previous, [&] { main.sendToBack(); });
  main.handle(Cascade, [&] { main.cascade(); });
  main.handle(Exit, [&] { main.close(); });
}

}  // namespace karst
