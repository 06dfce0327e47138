#pragma once

#include <QComboBox>

namespace karst {

/// A field for several names with blanks between them. A name chosen from its list goes to the caret, or in
/// place of what is selected.
class NameListBox : public QComboBox {
 public:
  explicit NameListBox(const QStringList& names);
  void showPopup() override;

 private:
  struct Selection {
    QString text;
    int start = 0, end = 0;
  } selection_;  ///< when the list opened, which forgets it
};

/// The same for one name.
QComboBox* makeNameBox(const QStringList& names);

}  // namespace karst
