/*
 * Builds the small dialogs that some commands show before or instead of their work. Each function
 * creates its dialog on the stack, runs it until the user closes it and returns the choice, or an
 * empty value after Cancel. Values that belong to the engine are copied into locals through ask()
 * before the dialog opens, and only the database user is written back, after OK. Buttons and help
 * topics come from makeButtons().
 */
#include "frontend/windows/command_dialogs.h"

#include <QFormLayout>
#include <QInputDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QRadioButton>
#include <array>
#include <limits>

#include "frontend/core/engine_thread.h"
#include "frontend/core/options_record.h"
#include "frontend/windows/dialog_buttons.h"
#include "frontend/windows/main_window.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

constexpr auto OK_AND_CANCEL = QDialogButtonBox::Ok | QDialogButtonBox::Cancel;
constexpr int TOPIC_OF_NEW = 2846, TOPIC_OF_TILING = 3346, TOPIC_OF_DATABASE_USER = 2839;

// The order is that of the list on the screen: askNewWindowKind() uses the selected row as an
// index into this table.
constexpr std::pair<WindowKind, const char*> NEW_WINDOWS[] = {
    {WindowKind::NativeModel, "1. Karst Model (*.kr4)"},
    {WindowKind::TextModel, "2. Karst Model (Text Only) (*.kst)"},
    {WindowKind::Data, "3. Karst Data (*.kdt)"},
    {WindowKind::CommandScript, "4. Karst Command Script (*.ktf)"},
    {WindowKind::RowSyntaxModel, "5. Nimba Model (*.ntx)"},
};

// The text can be selected with the mouse, so that a user can copy a version or a path.
QLabel* makeFigure(const QString& text) {
  auto* label = new QLabel(text);
  label->setTextInteractionFlags(Qt::TextSelectableByMouse);
  return label;
}

}  // namespace

std::optional<WindowKind> askNewWindowKind(MainWindow& main) {
  constexpr int nativeFormat = 1;
  int format = nativeFormat;
  main.engine().ask([&](EngineCalls& engine) { format = OptionsRecord(engine)[opt::FILFMT].integer; });

  QDialog dialog(&main);
  dialog.setWindowTitle("File New");
  auto* list = new QListWidget;
  for (const auto& [kind, text] : NEW_WINDOWS) list->addItem(text);
  // A value of 1 in FILFMT selects the first row, any other value the text-only model in the
  // second.
  list->setCurrentRow(format == nativeFormat ? 0 : 1);
  list->setMinimumWidth(list->sizeHintForColumn(0) + 4 * list->frameWidth());
  // The height fits all rows exactly, so the list needs no scrolling: five rows of 20 pixels and a
  // frame of 1 give 102.
  list->setFixedHeight(list->sizeHintForRow(0) * list->count() + 2 * list->frameWidth());
  QObject::connect(list, &QListWidget::itemDoubleClicked, &dialog, &QDialog::accept);
  auto* label = new QLabel("Open a new &file of type:");
  label->setBuddy(list);
  auto* layout = new QVBoxLayout(&dialog);
  layout->addWidget(label);
  layout->addWidget(list);
  layout->addWidget(makeButtons(dialog, OK_AND_CANCEL, main, TOPIC_OF_NEW));
  if (dialog.exec() != QDialog::Accepted) return {};
  return NEW_WINDOWS[list->currentRow()].first;
}

std::optional<Qt::Orientation> askTiling(MainWindow& main) {
  // The choice is remembered until the program ends, and the dialog opens with it the next time.
  static Qt::Orientation last = Qt::Vertical;
  QDialog dialog(&main);
  dialog.setWindowTitle("Tile Windows");
  auto* horizontal = new QRadioButton("H&orizontal");
  auto* vertical = new QRadioButton("&Vertical");
  (last == Qt::Horizontal ? horizontal : vertical)->setChecked(true);
  auto* layout = new QVBoxLayout(&dialog);
  layout->addWidget(horizontal);
  layout->addWidget(vertical);
  layout->addWidget(makeButtons(dialog, OK_AND_CANCEL, main, TOPIC_OF_TILING));
  if (dialog.exec() != QDialog::Accepted) return {};
  // Assigned only after OK: a cancelled dialog leaves the remembered direction alone.
  return last = horizontal->isChecked() ? Qt::Horizontal : Qt::Vertical;
}

// The count starts at the value handed in and can't go below 1. After Cancel getInt() still
// returns a number, so only the flag tells the two cases apart.
std::optional<int> askBlockCount(MainWindow& main, int count) {
  bool isChosen = false;
  const int chosen = QInputDialog::getInt(&main, "Number of Blocks", "Number of blocks:", count, 1,
                                          std::numeric_limits<int>::max(), 1, &isChosen);
  return isChosen ? std::optional(chosen) : std::nullopt;
}

// The same call to the engine serves both directions: with mode 0 it fills the two buffers before
// the dialog opens, with mode 1 it takes them back after OK.
void askDatabaseUser(MainWindow& main) {
  using Text = std::array<char, 128>;
  Text user{}, password{};
  const auto exchange = [&](int mode) {
    main.engine().ask([&](EngineCalls& engine) {
      DBUSER(engine.state, &mode, user.data(), int(user.size()), password.data(), int(password.size()));
    });
  };
  const auto makeField = [](const Text& text) {
    auto* field = new QLineEdit(QString::fromUtf8(text.data()));
    // One place of the 128 is kept for the closing zero, so a field takes at most 127 characters.
    field->setMaxLength(int(text.size()) - 1);
    return field;
  };
  const auto read = [](const QLineEdit& field, Text& text) {
    // The old text is wiped first, or the end of a longer name would remain behind a shorter one.
    text.fill('\0');
    // The field counts characters, but one character can take several bytes in UTF-8, so the
    // length is limited again in bytes. The last byte always stays zero.
    const QByteArray typed = field.text().toUtf8().left(qsizetype(text.size()) - 1);
    std::ranges::copy(typed, text.begin());
  };
  constexpr int give = 0, keep = 1;

  // Tested before anything is shown: if the engine is busy, the command ends without a dialog and
  // without an exchange.
  if (!main.isEngineFree()) return;
  exchange(give);
  QDialog dialog(&main);
  dialog.setWindowTitle("Database User Info");
  QLineEdit *userField = makeField(user), *passwordField = makeField(password);
  passwordField->setEchoMode(QLineEdit::Password);
  auto* layout = new QFormLayout(&dialog);
  layout->addRow("User ID:", userField);
  layout->addRow("Password:", passwordField);
  layout->addRow(makeButtons(dialog, OK_AND_CANCEL, main, TOPIC_OF_DATABASE_USER));
  // After Cancel there is no second exchange, so what was typed never reaches the engine.
  if (dialog.exec() != QDialog::Accepted) return;
  read(*userField, user);
  read(*passwordField, password);
  exchange(keep);
}

void showAbout(MainWindow& main) {
  int megabytes = 0;
  std::array<char, 800> configuration{};
  std::array<char, 100> version{}, build{};
  // The figures are copied into locals here, so the open dialog does not need the engine. The
  // buffers start zeroed and read as empty text if nothing is written to them.
  main.engine().ask([&](EngineCalls& engine) {
    megabytes = engine.integerItem(StateItem::PoolMegabytes);
    GETCFGLOC(engine.state, configuration.data(), int(configuration.size()));
  });
  NBgetVersionInfo(version.data(), build.data());

  QDialog dialog(&main);
  dialog.setWindowTitle("About Karst");
  auto* title = new QLabel("Karst 18.0/Linux");
  QFont font = title->font();
  font.setPointSizeF(font.pointSizeF() * 1.5);
  title->setFont(font);
  auto* layout = new QFormLayout(&dialog);
  layout->addRow(title);
  layout->addRow(new QLabel("Release 18.0.56 (8 Nov 2019)"));
  layout->addRow("Generator Memory (Mb):", makeFigure(QString::number(megabytes)));
  layout->addRow("API Version:", makeFigure(version.data()));
  layout->addRow("Config Location:", makeFigure(QString::fromLocal8Bit(configuration.data())));
  layout->addRow(makeButtons(dialog, QDialogButtonBox::Ok));
  dialog.exec();
}

}  // namespace karst
