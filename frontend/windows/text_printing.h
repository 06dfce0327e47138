#pragma once

#include <QString>

namespace karst {

class TextEditor;

void printText(TextEditor& editor, const QString& title);  ///< on paper or into a PDF file
void previewPages(TextEditor& editor, const QString& title);

}  // namespace karst
