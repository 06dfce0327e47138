#pragma once

class QString;

namespace karst {

class MainWindow;
class TextWindow;

/// The window that shows a file; null when it isn't open.
TextWindow* windowOfFile(const MainWindow& main, const QString& path, const TextWindow* except = nullptr);

/// A model reads its data from the disk, not from other windows: offers to save those that it reads and that
/// have changes. False = it shall not run.
bool saveDataOf(const MainWindow& main, TextWindow& model);

}  // namespace karst
