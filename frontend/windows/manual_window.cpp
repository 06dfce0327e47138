/*
 * Turns a help topic number into a page of the manual and a heading on it, and shows that place in
 * a browser window with history and a search. The place becomes a URL whose fragment is the
 * heading. When the browser loads a page, its text is kept back in a member, and the signal for
 * the changed source then builds the formatted document, swaps it in and scrolls to the heading.
 * The search goes through paragraphs from the cursor on, then through the pages that the index
 * links to.
 */
#include "frontend/windows/manual_window.h"

#include <QCoreApplication>
#include <QFile>
#include <QLabel>
#include <QLineEdit>
#include <QRegularExpression>
#include <QScreen>
#include <QScrollBar>
#include <QShortcut>
#include <QTextFrame>
#include <QTextTable>
#include <QToolBar>
#include <QVBoxLayout>
#include <algorithm>
#include <memory>
#include <utility>

#include "frontend/core/option_pages.h"
#include "frontend/windows/function_menu.h"
#include "frontend/windows/main_window.h"

namespace karst {

namespace {

constexpr int MARGIN = 24;

struct Place {
  QString page, heading;
};

// The names come from the second argument of each entry in the included list, so an entry's
// position there must match its number: 1 gives the first name. A number outside the list gives an
// empty string, and the page then opens without a heading.
QString optionName(int number) {
  static const QStringList names = {
#define INTEGER_OPTION(number, name, ...) #name,
#define REAL_OPTION INTEGER_OPTION
#define FLAGGED_OPTION INTEGER_OPTION
#define CODED_OPTION INTEGER_OPTION
#include "engine/kernel/options.def"
#undef INTEGER_OPTION
#undef REAL_OPTION
#undef FLAGGED_OPTION
#undef CODED_OPTION
  };
  return names.value(number - 1);
}

// The first test that fits wins. Several ranges have no upper end, so the order of the tests
// matters. Topic 5011, if no earlier test takes it, leads to the heading "11" of the messages
// page.
Place placeOf(int topic) {
  constexpr int firstMessage = 5000;
  if (topic >= FIRST_OPTION_TOPIC) return {"options.md", optionName(topic - FIRST_OPTION_TOPIC)};
  if (topic >= FIRST_FUNCTION_TOPIC) return {"functions.md", functionListAt(topic)};
  for (const OptionPage& page : optionPages())
    if (topic == page.helpTopic) return {"options.md", page.title};
  if (topic >= firstMessage) return {"messages.md", QString::number(topic - firstMessage)};
#define HELP_TOPIC(first, last, page, heading) \
  if (topic >= first && topic <= last) return {page, heading};
#include "frontend/core/help_topics.def"
#undef HELP_TOPIC
  return {"index.md", ""};
}

QString pathOf(const QString& page) {
  return QCoreApplication::applicationDirPath() + "/manual/" + page;
}

QUrl pageUrl(const Place& place) {
  QUrl url = QUrl::fromLocalFile(pathOf(place.page));
  if (!place.heading.isEmpty()) url.setFragment(place.heading);
  return url;
}

QString textOf(const QString& page) {
  QFile file(pathOf(page));
  return file.open(QFile::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

/// In the order in which the first one names them.
QStringList allPages() {
  QStringList pages("index.md");
  // Finds targets such as "(options.md)". A link with a "#" part does not match, because the
  // bracket must close right after the file name.
  static const QRegularExpression link("\\((\\w+\\.md)\\)");
  for (const QRegularExpressionMatch& match : link.globalMatch(textOf(pages[0]))) pages += match.captured(1);
  return pages;
}

// Compares parts of words too: "row" is found in "arrow". An empty list would fit any text, which
// is why `findNext` returns early without words.
bool hasAll(const QString& text, const QStringList& words) {
  return std::ranges::all_of(words, [&](const QString& w) { return text.contains(w, Qt::CaseInsensitive); });
}

/// What the format of the pages leaves open: room above headings, a ground under code, lines in tables.
void formatPage(QTextDocument& page, const QPalette& colours) {
  for (QTextBlock block = page.begin(); block.isValid(); block = block.next()) {
    QTextBlockFormat format = block.blockFormat();
    // Code blocks are known by either of two marks, the fence property or lines that may not
    // break.
    const bool code = format.hasProperty(QTextFormat::BlockCodeFence) || format.nonBreakableLines();
    if (code) format.setBackground(colours.alternateBase());
    if (format.headingLevel() > 1) format.setTopMargin(18);
    QTextCursor(block).setBlockFormat(format);
  }
  // The mark that "|" needs within a table is not part of the text.
  for (QTextCursor bar = page.find("\\|"); !bar.isNull(); bar = page.find("\\|", bar)) bar.insertText("|");
  for (QTextFrame* frame : page.rootFrame()->childFrames()) {
    auto* table = qobject_cast<QTextTable*>(frame);
    if (table == nullptr) continue;
    QTextTableFormat format = table->format();
    format.setBorderCollapse(true);
    format.setBorder(1);
    format.setBorderStyle(QTextFrameFormat::BorderStyle_Solid);
    format.setBorderBrush(colours.mid());
    format.setCellPadding(5);
    format.setCellSpacing(0);
    table->setFormat(format);
  }
}

}  // namespace

ManualPages::ManualPages(QWidget* parent) : QTextBrowser(parent) {
  connect(this, &QTextBrowser::sourceChanged, this, &ManualPages::showNewPage);  // also by Back and Forward
}

/// A long page takes many seconds to read into a document on show, which is laid out again at each step: the
/// browser gets an empty one instead.
QVariant ManualPages::loadResource(int type, const QUrl& name) {
  // Only Markdown is held back here; images and whatever could not be loaded pass through
  // unchanged. The single space returned below stands for the page, since QTextBrowser warns of a
  // missing document when the text is empty.
  const QVariant resource = QTextBrowser::loadResource(type, name);
  if (type != QTextDocument::MarkdownResource || !resource.isValid()) return resource;
  newPage_ = QString::fromUtf8(resource.toByteArray());
  return " ";
}

void ManualPages::showNewPage() {
  // Empty when the source changed only in its fragment, as with a link within the page: the
  // document on show then stays, and just the place changes.
  if (!newPage_.isEmpty()) {
    auto* page = new QTextDocument(this);
    page->setDefaultFont(document()->defaultFont());
    page->setDocumentMargin(MARGIN);
    page->setBaseUrl(document()->baseUrl());
    // Emptying the member at the same time keeps the next change of source from building this page
    // again.
    page->setMarkdown(std::exchange(newPage_, {}));
    formatPage(*page, palette());
    setDocument(page);
  }
  goToHeading();
}

void ManualPages::goToHeading() {
  const QString heading = source().fragment(QUrl::FullyDecoded);
  if (heading.isEmpty()) return;
  QTextBlock found;  // a heading, else the last place: options that matter most stand above their list
  // Each table cell is a block of its own, so the name of an option in a table is compared as a
  // whole, like a heading. A hit that is no heading is kept while the loop looks on, and a later
  // hit replaces it.
  for (QTextBlock block = document()->begin(); block.isValid(); block = block.next()) {
    if (block.text().compare(heading, Qt::CaseInsensitive) != 0) continue;
    found = block;
    if (block.blockFormat().headingLevel() > 0) break;
  }
  if (!found.isValid()) return;
  setTextCursor(QTextCursor(document()->lastBlock()));  // so that the heading comes to the top
  QTextCursor place(found);
  const bool isInTable = found.blockFormat().headingLevel() == 0;
  if (isInTable) place.select(QTextCursor::LineUnderCursor);
  setTextCursor(place);
  // Scrolls back by 48 pixels, so that the rows above the hit, or the head of the table, can be
  // seen too.
  if (isInTable) verticalScrollBar()->setValue(verticalScrollBar()->value() - 2 * MARGIN);
}

// True without any words, so that an empty field does not bring up "Not found".
bool ManualPages::findNext(const QString& text) {
  const QStringList words = text.split(' ', Qt::SkipEmptyParts);
  if (words.isEmpty()) return true;
  const QTextCursor here = textCursor();
  // A selection is taken for the last hit, so the search goes on behind its paragraph. Without
  // one, the paragraph at the cursor counts too.
  if (goToNext(words, here.hasSelection() ? here.block().next() : here.block())) return true;
  const QStringList pages = allPages();
  // With five pages and the fourth on show, `first` is 4 and the loop visits 4, 0, 1, 2, 3: the
  // current page comes last, from its top. A page that is not in the list gives 0, the index.
  const qsizetype first = pages.indexOf(source().fileName()) + 1;
  for (qsizetype i = 0; i < pages.size(); ++i) {
    const QString& page = pages[(first + i) % pages.size()];
    // Reading the raw file first spares building pages without a hit. The words may still stand in
    // different paragraphs, so `goToNext` can fail afterwards and the loop goes on.
    if (!hasAll(textOf(page), words)) continue;
    setSource(pageUrl({page, {}}));
    if (goToNext(words, document()->begin())) return true;
  }
  return false;
}

bool ManualPages::goToNext(const QStringList& words, QTextBlock block) {
  while (block.isValid() && !hasAll(block.text(), words)) block = block.next();
  if (!block.isValid()) return false;
  // Selects the first word in the paragraph found. This selection is what makes the next search
  // start behind it.
  setTextCursor(document()->find(words[0], block.position()));
  return true;
}

ManualWindow::ManualWindow() : pages_(new ManualPages(this)) {
  setWindowTitle(tr("Karst Manual"));
  // Leaves room on small screens: with 1024 by 768 available, the window becomes 860 by 708.
  resize(QSize(860, 720).boundedTo(screen()->availableSize() - QSize(20, 60)));
  pages_->setFrameShape(QFrame::NoFrame);
  pages_->setOpenExternalLinks(true);

  auto* bar = new QToolBar(this);
  const QAction* contents = bar->addAction(tr("Contents"));
  QAction* back = bar->addAction(tr("Back"));
  QAction* forward = bar->addAction(tr("Forward"));
  back->setShortcut(QKeySequence::Back);
  forward->setShortcut(QKeySequence::Forward);
  back->setEnabled(false);
  forward->setEnabled(false);
  for (const QKeySequence& keys : {QKeySequence(Qt::Key_Escape), QKeySequence(QKeySequence::Close)})
    connect(new QShortcut(keys, this), &QShortcut::activated, this, &QWidget::close);
  connect(contents, &QAction::triggered, this, [this] { showTopic(0); });
  connect(back, &QAction::triggered, pages_, &QTextBrowser::backward);
  connect(forward, &QAction::triggered, pages_, &QTextBrowser::forward);
  connect(pages_, &QTextBrowser::backwardAvailable, back, &QAction::setEnabled);
  connect(pages_, &QTextBrowser::forwardAvailable, forward, &QAction::setEnabled);

  addSearch(*bar);

  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->setSpacing(0);
  layout->addWidget(bar);
  layout->addWidget(pages_);
}

/// Ctrl+F goes to the field, Return to the next place.
void ManualWindow::addSearch(QToolBar& bar) {
  auto* words = new QLineEdit;
  words->setPlaceholderText(tr("Search all pages"));
  words->setAccessibleName(words->placeholderText());
  words->setClearButtonEnabled(true);
  auto* missing = new QLabel(tr("Not found"));
  missing->setMargin(6);
  bar.addSeparator();
  bar.addWidget(words);
  // A widget in a toolbar is shown and hidden through the action that `addWidget` returns, not
  // through the widget itself.
  QAction* answer = bar.addWidget(missing);
  answer->setVisible(false);
  connect(words, &QLineEdit::returnPressed, this,
          [this, words, answer] { answer->setVisible(!pages_->findNext(words->text())); });
  connect(words, &QLineEdit::textEdited, this, [answer] { answer->setVisible(false); });
  connect(new QShortcut(QKeySequence::Find, this), &QShortcut::activated, words, [words] {
    words->setFocus();
    words->selectAll();
  });
}

void ManualWindow::showTopic(int topic) {
  pages_->setSource(pageUrl(placeOf(topic)));
  show();
  pages_->goToHeading();  // until now the page had no height to scroll in
  raise();
  activateWindow();
}

// The connection's copy of the shared pointer keeps the window alive until the main window goes.
// Closing the manual just hides it, so the next topic finds the same window with its history.
// Having no parent, it must be closed explicitly when the program ends.
void connectManual(MainWindow& main) {
  const auto manual = std::make_shared<ManualWindow>();
  QObject::connect(&main, &MainWindow::helpWanted, &main, [manual](int topic) { manual->showTopic(topic); });
  QObject::connect(&main, &MainWindow::closing, manual.get(), &QWidget::close);
}

}  // namespace karst
