#pragma once

#include <QDialog>
#include <memory>
#include <vector>

#include "frontend/core/options_record.h"

class QListWidget;
class QPushButton;
class QStackedWidget;

namespace karst {

class MainWindow;
class OptionControl;
struct OptionGroup;

/// What the options dialog remembers from one use to the next.
struct OptionsMemory {
  OptionsRecord saved;  ///< as the configuration file has them
  int memoryLimit = 0;  ///< megabytes that the engine was started with
  int page = 0;         ///< the last one shown
};

/// All options, page by page. They reach the engine with Apply, Save and OK; Default resets them at once,
/// which Cancel takes back.
class OptionsDialog : public QDialog {
  Q_OBJECT

 public:
  OptionsDialog(MainWindow& window, OptionsMemory& memory);
  ~OptionsDialog() override;

  void accept() override;
  void reject() override;

 signals:
  void applied(const OptionsRecord& options);

 private:
  using Controls = std::vector<std::unique_ptr<OptionControl>>;

  QWidget* makePage(int page);
  QWidget* makeGroup(const OptionGroup& group, Controls& controls);
  QWidget* makeButtonRow();

  bool apply();  ///< false: a field has no valid value, which the user has been told
  bool save();
  void restoreDefaults();

  void showValues(const OptionsRecord& options);
  void refresh();  ///< disables what can't be used, after a change
  bool differsFrom(const OptionsRecord& options) const;
  void complainAbout(OptionControl& control, int page);

  MainWindow& window_;
  OptionsMemory& memory_;
  OptionsRecord inForce_;  ///< in the engine
  OptionsRecord applied_;  ///< in the engine when the dialog opened, or when it last sent them
  std::vector<Controls> pages_;
  QListWidget* titles_;
  QStackedWidget* stack_;
  QPushButton *applyButton_, *saveButton_, *defaultButton_;
};

}  // namespace karst
