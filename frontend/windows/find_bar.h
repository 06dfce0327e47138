#pragma once

#include <QTextDocument>
#include <QWidget>

class QCheckBox;
class QLabel;
class QLineEdit;

namespace karst {

class TextEditor;

/// Finds and replaces texts. It opens below the text, so that it never hides what it finds.
class FindBar : public QWidget {
  Q_OBJECT

 public:
  enum class Task { Find, Replace };

  FindBar(TextEditor& editor, QWidget* parent);

  void open(Task task);
  void findNext();

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void close();
  void find(QTextDocument::FindFlags direction);
  void replace();
  void replaceAll();
  QTextDocument::FindFlags options() const;

  TextEditor& editor_;
  QLineEdit* wanted_;
  QLineEdit* replacement_;
  QCheckBox* matchCase_;
  QCheckBox* wholeWords_;
  QLabel* outcome_;
  QWidget* replaceRow_;
};

}  // namespace karst
