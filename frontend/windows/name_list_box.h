#pragma once

#include <QComboBox>

namespace karst {

/// A field for one name.
class NameBox : public QComboBox {
 public:
  explicit NameBox(const QStringList& names = {});
  void setNames(const QStringList& names);
};

/// A field for several names with blanks between them. A name chosen from its list goes to the caret, or in
/// place of what is selected.
class NameListBox : public NameBox {
 public:
  explicit NameListBox(const QStringList& names);
  void showPopup() override;

 private:
  struct Selection {
    QString text;
    int start = 0, end = 0;
  } selection_;  ///< when the list opened, which forgets it
};

}  // namespace karst
