#include "frontend/windows/manual_window.h"

#include <QCoreApplication>
#include <QScreen>
#include <QShortcut>
#include <QTextBlock>
#include <QTextFrame>
#include <QTextTable>
#include <QToolBar>
#include <QVBoxLayout>
#include <memory>
#include <utility>

#include "frontend/windows/function_menu.h"
#include "frontend/windows/main_window.h"

namespace karst {

namespace {

constexpr int MARGIN = 24;

struct Place {
  QString page, heading;
};

Place placeOf(int topic) {
  constexpr int firstMessage = 5000;
  if (topic >= FIRST_FUNCTION_TOPIC) return {"functions.md", functionListAt(topic)};
  if (topic >= firstMessage) return {"messages.md", QString::number(topic - firstMessage)};
#define HELP_TOPIC(first, last, page, heading) \
  if (topic >= first && topic <= last) return {page, heading};
#include "frontend/core/help_topics.def"
#undef HELP_TOPIC
  return {"index.md", ""};
}

QUrl pageUrl(const Place& place) {
  QUrl url = QUrl::fromLocalFile(QCoreApplication::applicationDirPath() + "/manual/" + place.page);
  if (!place.heading.isEmpty()) url.setFragment(place.heading);
  return url;
}

/// What the format of the pages leaves open: room above headings, a ground under code, lines in tables.
void formatPage(QTextDocument& page, const QPalette& colours) {
  for (QTextBlock block = page.begin(); block.isValid(); block = block.next()) {
    QTextBlockFormat format = block.blockFormat();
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
  const QVariant resource = QTextBrowser::loadResource(type, name);
  if (type != QTextDocument::MarkdownResource || !resource.isValid()) return resource;
  newPage_ = QString::fromUtf8(resource.toByteArray());
  return " ";
}

void ManualPages::showNewPage() {
  if (!newPage_.isEmpty()) {
    auto* page = new QTextDocument(this);
    page->setDefaultFont(document()->defaultFont());
    page->setDocumentMargin(MARGIN);
    page->setBaseUrl(document()->baseUrl());
    page->setMarkdown(std::exchange(newPage_, {}));
    formatPage(*page, palette());
    setDocument(page);
  }
  goToHeading();
}

void ManualPages::goToHeading() {
  const QString heading = source().fragment(QUrl::FullyDecoded);
  if (heading.isEmpty()) return;
  for (QTextBlock block = document()->begin(); block.isValid(); block = block.next()) {
    if (block.blockFormat().headingLevel() == 0 || block.text().compare(heading, Qt::CaseInsensitive) != 0)
      continue;
    setTextCursor(QTextCursor(document()->lastBlock()));  // so that the heading comes to the top
    setTextCursor(QTextCursor(block));
    return;
  }
}

ManualWindow::ManualWindow() : pages_(new ManualPages(this)) {
  setWindowTitle(tr("Karst Manual"));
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

  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->setSpacing(0);
  layout->addWidget(bar);
  layout->addWidget(pages_);
}

void ManualWindow::showTopic(int topic) {
  pages_->setSource(pageUrl(placeOf(topic)));
  show();
  pages_->goToHeading();  // until now the page had no height to scroll in
  raise();
  activateWindow();
}

void connectManual(MainWindow& main) {
  const auto manual = std::make_shared<ManualWindow>();
  QObject::connect(&main, &MainWindow::helpWanted, &main, [manual](int topic) { manual->showTopic(topic); });
  QObject::connect(&main, &MainWindow::closing, manual.get(), &QWidget::close);
}

}  // namespace karst
