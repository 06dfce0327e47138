#pragma once

#include <QWidget>
#include <memory>

#include "frontend/core/option_pages.h"

namespace karst {

/// A field of the options dialog on the screen.
class OptionControl : public QObject {
  Q_OBJECT

 public:
  /// The values in force, which tell the limits too, must outlive it.
  static std::unique_ptr<OptionControl> make(const OptionField& field, const OptionsRecord& inForce);

  const OptionField& field() const { return field_; }
  virtual QWidget* widget() const = 0;

  virtual void show(OptionValue value) = 0;
  /// Nothing: what stands there is no value for this option.
  virtual std::optional<OptionValue> value() const = 0;

 signals:
  void changed();

 protected:
  OptionControl(const OptionField& field, const OptionsRecord& inForce) : field_(field), inForce_(inForce) {}
  const OptionsRecord& inForce() const { return inForce_; }

 private:
  const OptionField& field_;
  const OptionsRecord& inForce_;
};

}  // namespace karst
