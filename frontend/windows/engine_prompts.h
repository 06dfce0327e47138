#pragma once

#include <QString>
#include <optional>

class QWidget;

namespace karst {

// What the engine asks in the middle of its work. Each returns when a person has answered; cancelled answers
// are none.

std::optional<QString> askText(QWidget* parent, const QString& prompt);
std::optional<double> askNumber(QWidget* parent, const QString& name, bool startingValue);
bool showPause(QWidget* parent, const QString& text);    ///< true = interrupt
bool showWarning(QWidget* parent, const QString& text);  ///< true = OK
bool confirm(QWidget* parent, const QString& question);  ///< yes or no
void showNotice(QWidget* parent, const QString& text);
void showMore(QWidget* parent);  ///< a page of output is full

}  // namespace karst
