/*
 * Three tables turn a window's kind into its title, its file type and the dialog entry of that
 * type, and a file's extension leads back to a kind. The filter functions join entries of
 * FILE_TYPES into one string with the kind's own type first, and dialogFilter rewrites such a
 * string for Qt. The tables are read by plain index without a check, so their order must stay in
 * step with WindowKind and with each other.
 */
#include "frontend/core/window_kinds.h"

#include <QFileInfo>
#include <array>

namespace karst {

namespace {

constexpr int KINDS = 23, ALL_FILES = 9;

constexpr std::array<const char*, KINDS> CAPTIONS = {
    "",
    "Karst Model",
    "Karst Report",
    "Command Window",
    "Solution Report",
    "Generated Model Report",
    "Range Report",
    "Export Summary Report",
    "Model Formulation Report",
    "Karst Data",
    "Karst Command Script",
    "Karst Model (Text Only)",
    "Karst Graph",
    "Karst Matrix Picture",
    "Karst Model Stats",
    "Karst Debug Report",
    "Nimba Model",
    "Grid Report",
    "Generated Dual Model Report",
    "Generated Deteq Model Report",
    "Generated Scenario Model Report",
    "Nonlinear Row Report",
    "Karst Chart",
};

constexpr std::array<const char*, ALL_FILES + 1> FILE_TYPES = {
    "Karst Models (*.kr4)|*.kr4|", "Karst Text Models (*.kst)|*.kst|", "Karst Data (*.kdt)|*.kdt|",
    "Karst Script (*.ktf)|*.ktf|", "Karst Report (*.krp)|*.krp|",      "MPS Models (*.mps)|*.mps|",
    "Nimba Models (*.ntx)|*.ntx|", "MPI Models (*.mpi)|*.mpi|",        "LP Format Models (*.lp)|*.lp|",
    "All Files (*.*)|*.*|",
};

/// The file type of each kind of window; a chart is never saved as a text.
constexpr std::array<int, KINDS> FILE_TYPE_OF = {6, 0, 4, 4, 4, 4, 4, 4, 4, 2, 3, 1,
                                                 4, 4, 0, 4, 6, 4, 4, 4, 4, 4, 4};

int typeOf(WindowKind kind) {
  return FILE_TYPE_OF[static_cast<std::size_t>(kind)];
}

QString entry(int type) {
  return QString::fromLatin1(FILE_TYPES[static_cast<std::size_t>(type)]);
}

}  // namespace

QString captionOf(WindowKind kind) {
  return QString::fromLatin1(CAPTIONS[static_cast<std::size_t>(kind)]);
}

WindowKind kindOfFile(const QString& path) {
  using enum WindowKind;
  struct {
    const char* extension;
    WindowKind kind;
  } static constexpr KNOWN[] = {{"kr4", NativeModel}, {"kst", TextModel},     {"kre", SavedReport},
                                {"kdt", Data},        {"ktf", CommandScript}, {"ntx", RowSyntaxModel}};
  // Only what follows the last dot counts, so "a.kr4.bak" is a plain text.
  const QString extension = QFileInfo(path).suffix().toLower();
  for (const auto& known : KNOWN)
    if (extension == QLatin1String(known.extension)) return known.kind;
  return PlainText;
}

QString filterToSave(WindowKind kind) {
  QString filter = entry(typeOf(kind));
  if (kind == WindowKind::NativeModel) filter += entry(typeOf(WindowKind::TextModel));
  if (kind == WindowKind::TextModel) filter += entry(typeOf(WindowKind::NativeModel));
  return filter + entry(ALL_FILES) + '|';
}

// The kind's own type comes first, even if `exclude` names it, and the loop adds the others in
// table order. For Data that is type 2, then 0, 1, 3 and so on up to 9; the default of -1 matches
// no type.
QString filterToOpen(WindowKind kind, int exclude) {
  QString filter = entry(typeOf(kind));
  for (int type = 0; type <= ALL_FILES; ++type)
    if (type != typeOf(kind) && type != exclude) filter += entry(type);
  return filter + '|';
}

QString dialogFilter(const QString& filter) {
  // The pieces must come in pairs, or parts[i + 1] would run past the end. Skipping empty parts
  // drops the extra "|" that closes a filter.
  const QStringList parts = filter.split('|', Qt::SkipEmptyParts);
  QStringList types;
  // The description names its pattern already; "*.*" would leave out files without an extension.
  for (qsizetype i = 0; i < parts.size(); i += 2)
    types += parts[i + 1] == "*.*" ? QString("All Files (*)") : parts[i];
  return types.join(";;");
}

}  // namespace karst
