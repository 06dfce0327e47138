#pragma once

#include <QTextBlock>
#include <QTextBrowser>
#include <QWidget>

class QToolBar;

namespace karst {

class MainWindow;

/// Pages of the manual. The part of a link behind "#" is the text of a heading.
class ManualPages : public QTextBrowser {
  Q_OBJECT

 public:
  explicit ManualPages(QWidget* parent);

  void goToHeading();  ///< that the page was opened for, or the option
  /// Shows the next paragraph, on this page or another one, that has all of these words.
  bool findNext(const QString& words);

 protected:
  QVariant loadResource(int type, const QUrl& name) override;

 private:
  void showNewPage();
  bool goToNext(const QStringList& words, QTextBlock from);

  QString newPage_;  ///< read, but not yet shown
};

/// The manual. It belongs to no other window, so that it can be read while one of their dialogs is open.
class ManualWindow : public QWidget {
  Q_OBJECT

 public:
  ManualWindow();

  void showTopic(int topic);

 private:
  void addSearch(QToolBar& bar);

  ManualPages* pages_;
};

/// Opens the manual where help is wanted.
void connectManual(MainWindow& main);

}  // namespace karst
