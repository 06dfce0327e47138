// When a window's text has colours, and what its user is told when it is too long for them.

#include <QMessageBox>
#include <QPointer>
#include <limits>

#include "frontend/core/editor_options.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/text_editor.h"
#include "frontend/windows/text_window.h"
#include "frontend/windows/typing.h"

namespace karst {
namespace {

bool showsModelText(WindowKind kind) {
  return kind == WindowKind::NativeModel || kind == WindowKind::TextModel ||
         kind == WindowKind::GeneratedModel || kind == WindowKind::NonlinearRows;
}

}  // namespace

// Up to the limit the kind of window alone decides about colours. Above it, colours that are still
// on lead to a question, and colours that are off lead at most to a notice after loading.
void TextWindow::updateColours() {
  // Shared by all windows: after a No the notice stays away until the program ends.
  static bool tellsOfLongFiles = true;
  const EditorOptions& options = editorOptions(main_.engine());
  // Cleared on every call, so only the first check after loading can count as opening a file.
  const bool isJustLoaded = std::exchange(isJustLoaded_, false);
  editor_->showBrackets(options.bracketColours && isModel(kind()));

  if (!showsModelText(kind()) || editor_->blockCount() <= options.colouredLines) {
    editor_->showColours(showsModelText(kind()), options.colourDelay);
  } else if (editor_->showsColours()) {
    if (askedVersion_ >= textVersion_) return;
    // The question runs an event loop from which this method can be called again; the highest
    // number makes such a call return above.
    askedVersion_ = std::numeric_limits<int>::max();  // one question at a time
    QMessageBox question(QMessageBox::Warning, "Karst",
                         "Your document has exceeded the maximum size for syntax coloring. \n\n"
                         "Click OK to continue with sytax coloring turned off.\n"
                         "Click Cancel to adjust the limit in the options dialog box.",
                         QMessageBox::Ok | QMessageBox::Cancel, &main_);
    // The window may be deleted while the question waits. That rejects the question, and isOpen
    // then keeps the code below from using members that are gone.
    connect(this, &QObject::destroyed, &question, &QDialog::reject);
    const QPointer isOpen(this);
    const int answer = execWithoutFocus(question);
    if (!isOpen) return;
    if (answer == QMessageBox::Ok) editor_->showColours(false);
    if (answer == QMessageBox::Cancel && main_.isEngineFree()) main_.carryOut(CommandId::Options);
    // Read anew after the answer: if the user typed on from version 7 to 9 meanwhile, 9 counts as
    // asked.
    askedVersion_ = textVersion_;
  } else if (isJustLoaded && tellsOfLongFiles && options.colouredLines > 0) {
    const auto answer = QMessageBox::question(this, "Karst",
                                              "The file you are opening is too large for syntax coloring.\n"
                                              "You may increase the size limit with the Solver|Options\n"
                                              "command.\n\n"
                                              "Show this message in the future?");
    tellsOfLongFiles = answer == QMessageBox::Yes;
  }
}

bool TextWindow::eventFilter(QObject* watched, QEvent* event) {
  // The options may have changed while another window had the focus.
  if (watched == editor_ && event->type() == QEvent::FocusIn) colourCheck_.start(0);
  return DocumentWindow::eventFilter(watched, event);
}

}  // namespace karst
