#pragma once

#include <QTextBrowser>
#include <QWidget>

namespace karst {

class MainWindow;

/// Pages of the manual. The part of a link behind "#" is the text of a heading.
class ManualPages : public QTextBrowser {
  Q_OBJECT

 public:
  using QTextBrowser::QTextBrowser;

 protected:
  void doSetSource(const QUrl& page, QTextDocument::ResourceType type) override;
};

/// The manual, in a window of its own beside the main one.
class ManualWindow : public QWidget {
  Q_OBJECT

 public:
  explicit ManualWindow(QWidget* parent);

  void showTopic(int topic);

 private:
  ManualPages* pages_;
};

/// Opens the manual where help is wanted.
void connectManual(MainWindow& main);

}  // namespace karst
