#pragma once

#include <QString>

class QWidget;

namespace karst {

class TextEditor;

void printText(TextEditor& editor, const QString& title);  ///< on paper or into a PDF file
void previewPages(TextEditor& editor, const QString& title);
void setUpPages(QWidget* parent);  ///< paper and margins, for all texts

}  // namespace karst
