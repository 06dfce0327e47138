#pragma once

#include <QString>
#include <optional>
#include <vector>

#include "frontend/core/options_record.h"

namespace karst {

struct OptionChoice {
  int value;
  QString text;
};

/// One control of the options dialog.
struct OptionField {
  enum Kind {
    Check,
    List,
    Buttons,
    Number,
    SteppedNumber,  ///< with arrows
    Real,
    RealOrNone,  ///< an option that may be absent
  };

  Kind kind;
  opt::Opt option;
  QString label;
  /// What lists and buttons offer; in number fields, words that stand for some of the values.
  std::vector<OptionChoice> choices;

  /// The field is disabled unless another option has at least this value.
  struct Need {
    opt::Opt option;
    int atLeast;
  };
  std::optional<Need> need;

  // For the kinds that hold a text.
  QString textOf(OptionValue value) const;
  /// Nothing: the text is no value, or one beyond the option's limits. Words may be cut short.
  std::optional<OptionValue> read(const QString& text, const OptionsRecord& limits) const;
  /// The text after so many clicks on its upper arrow, less than 0: on its lower one.
  QString stepped(const QString& text, int steps, const OptionsRecord& limits) const;

 private:
  std::optional<int> readInteger(const QString& text) const;
};

struct OptionGroup {
  QString title;  ///< a group without one has no frame
  std::vector<OptionField> fields;
  int columns = 1;
  bool isBeside = false;  ///< it stands to the right of the group before it
};

struct OptionPage {
  QString title;
  int helpTopic;
  std::vector<OptionGroup> groups;
};

/// Topics of the manual from this one on are options, by their number.
constexpr int FIRST_OPTION_TOPIC = 20000;

/// All options that the dialog shows.
const std::vector<OptionPage>& optionPages();

/// Whether a value of the dialog is another one than the value in force.
bool isOtherValue(OptionKind kind, OptionValue stored, OptionValue chosen);

}  // namespace karst
