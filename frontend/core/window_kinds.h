#pragma once

#include <QString>

namespace karst {

/// What a window holds. The numbers stand in files and in what is told to the engine.
enum class WindowKind {
  PlainText = 0,
  NativeModel = 1,  ///< with fonts and colours, .kr4
  SavedReport = 2,
  CommandWindow = 3,
  SolutionReport = 4,
  GeneratedModel = 5,
  RangeReport = 6,
  ExportSummary = 7,
  Formulation = 8,
  Data = 9,
  CommandScript = 10,
  TextModel = 11,
  Graph = 12,
  MatrixPicture = 13,
  Statistics = 14,
  DebugReport = 15,
  RowSyntaxModel = 16,
  Grid = 17,
  DualModel = 18,
  DeterministicEquivalent = 19,
  ScenarioModel = 20,
  NonlinearRows = 21,
  Chart = 22,
};

constexpr bool isModel(WindowKind kind) {
  return kind == WindowKind::NativeModel || kind == WindowKind::TextModel ||
         kind == WindowKind::RowSyntaxModel;
}

/// Whether it holds a text to read or write in, and no picture, table or chart.
constexpr bool isText(WindowKind kind) {
  return kind != WindowKind::Graph && kind != WindowKind::MatrixPicture && kind != WindowKind::Grid &&
         kind != WindowKind::Chart;
}

/// The title of such a window: "Solution Report"; empty for plain texts.
QString captionOf(WindowKind kind);

/// By the file's extension, in either case. All others are plain texts, also the saved reports (.krp), which
/// so ask before changes are lost.
WindowKind kindOfFile(const QString& path);

/// The types that a file dialog offers, "description|pattern|" each and one more "|" at the end.
QString filterToSave(WindowKind kind);
QString filterToOpen(WindowKind kind, int exclude = -1);  ///< `exclude`: a type to leave out, from 0

/// The same in the toolkit's form.
QString dialogFilter(const QString& filter);

}  // namespace karst
