/*
 * Carries out SET: askOption finds the option, readValue reads and checks its new value, and
 * change stores it and lists old beside new. Without a value the current one and the default are
 * shown. XSOLVR goes its own way through setExternalSolver, because it needs a module name too.
 * Refused answers are asked for again as long as askAgain allows it.
 */
#include <algorithm>
#include <cmath>
#include <optional>
#include <string>

#include "engine/commands/commands.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"

namespace karst {

namespace {

constexpr int FIELD = 14;

using namespace std::string_literals;

/// A value of any option; the integer is the flag of a hurdle.
struct Value {
  int integer;
  double real;
};

// These options use both halves of a Value: flag 1 with a bound, or flag 0 for NONE.
bool isHurdle(int number) {
  return number == opt::HURDLE || number == opt::HRDLMS;
}

Value currentValue(const KSTTYPE& ks, int number) {
  return {ks.options.integers[number - 1], ks.options.reals[number - 1]};
}

std::string valueText(int number, Value value) {
  if (isHurdle(number) && value.integer == 0) return "NONE";
  // XSOLVR is named apart since its value is the integer even if its kind is not Integer.
  const bool integer = option(number).kind == OptionKind::Integer || number == opt::XSOLVR;
  return numberText(integer ? value.integer : value.real);
}

/// The rest of the command line as it was typed.
std::string restAsTyped(const KSTTYPE& ks) {
  const CommandLine& line = ks.line;
  // A cursor outside the line means that nothing is left.
  if (line.cursor < 1 || line.cursor > line.length) return {};
  return {line.asTyped + line.cursor - 1, line.asTyped + line.length};
}

/// Refuses an answer; false when the question can't be repeated.
bool askAgain(KSTTYPE& ks, int message) {
  showMessage(ks, message);
  // Without this the next prompt would find the rest of the refused answer still in the line.
  ks.line.length = 0;
  return canAskAgain(ks);
}

/// The option that the next item names by its number or by its first six characters; 0 when the command is
/// over.
int askOption(KSTTYPE& ks) {
  while (true) {
    promptForItem(ks, "Parameter?");
    if (ks.line.length < 1) {
      showMessage(ks, msg::CommandDisregarded);
      return 0;
    }
    double number;
    if (takeTypedNumber(ks, number)) {
      // The number must be whole and in the table; 2.5 is refused, not rounded.
      if (number >= 1 && number <= OPTION_COUNT && number == std::floor(number))
        return static_cast<int>(number);
      ks.message.number2 = OPTION_COUNT;
      if (!askAgain(ks, msg::BadOptionNumber)) return 0;
      continue;
    }
    // Six characters are taken whatever the length of the name, so the text must be readable that
    // far. A shorter name brings along what stands behind it.
    const std::string name(ks.line.text + ks.line.cursor - 1, 6);
    ks.line.cursor += 6;
    // The defaults are restored here, and the 0 tells setCommand that nothing remains to be done.
    if (name == "DEFAUL") {
      restoreDefaults(ks);
      writeBlank(ks);
      writeLine(ks, "  Default parameter values restored.");
      writeBlank(ks);
      return 0;
    }
    if (const int found = findOption(name)) return found;
    // For "ABC=12" the message gets just "ABC".
    setObjectText(ks, name.substr(0, name.find_first_of(" =")));  // a password may stand behind it
    if (!askAgain(ks, msg::UnknownOption)) return 0;
  }
}

void showValue(KSTTYPE& ks, int number) {
  const Option& o = option(number);
  writeLine(ks, "  Current value for parameter " + std::string(o.name) +
                    " is: " + valueText(number, currentValue(ks, number)));
  writeLine(
      ks, "         Default value for parameter is: " + valueText(number, {o.integerDefault, o.realDefault}));
}

/// Reads a value at the cursor; nothing when it is none that the option can take.
std::optional<Value> readValue(KSTTYPE& ks, int number) {
  double value;
  if (takeOnlyTypedNumber(ks, value)) {
    // A number for a hurdle also switches its flag on.
    Value result{isHurdle(number) ? 1 : 0, value};
    if (option(number).kind == OptionKind::Integer) {
      // Limited first so that the cast to int below stays in range; the option's own limits are
      // tested after that.
      value = std::clamp<double>(value, -LARGEST_CAPACITY, LARGEST_CAPACITY);
      if (value != std::floor(value)) return {};
      result = {static_cast<int>(value), 0};
    }
    if (!acceptsValue(ks, number, result.integer, result.real)) return {};
    return result;
  }
  if (!isHurdle(number)) return {};
  // The failed reading of a number has moved on by one place as takeCharacter counts, so this goes
  // back for the first letter of NONE.
  --ks.line.cursor;
  for (const char expected : std::string_view("NONE"))
    if (takeCharacter(ks) != expected) return {};
  return Value{0, 0};
}

void listChange(KSTTYPE& ks, int number, Value before, Value after) {
  const auto integer = [](int value) { return integerField(value, FIELD); };
  const auto real = [](double value) { return generalField(value, FIELD, 6); };
  std::string row = "    " + std::string(option(number).name);
  // The blanks keep the columns in line: with values of 14 characters a new bound ends 36 places
  // after the name, as 18 + 4 + 14 behind NONE and as 8 + 14 + 14 behind an old bound.
  if (isHurdle(number)) {
    if (before.integer == 0)
      row += "              NONE" + (after.integer == 0 ? "          NONE"s : "    " + real(after.real));
    else
      row += "        " + real(before.real) + (after.integer == 0 ? "      NONE"s : real(after.real));
  } else if (option(number).kind == OptionKind::Real) {
    row += "       " + real(before.real) + real(after.real);
  } else {
    row += integer(before.integer) + integer(after.integer);
  }
  writeBlank(ks);
  writeLine(ks, "   Parameter        Old Value     New Value");
  writeLine(ks, row);
  writeBlank(ks);
}

void change(KSTTYPE& ks, int number, Value value) {
  // Has to be read before changeOption overwrites it.
  const Value before = currentValue(ks, number);
  changeOption(ks, option(number).name, value.integer, value.real);
  listChange(ks, number, before, value);
}

void setExternalSolver(KSTTYPE& ks) {
  // A copy, because changeOption clears the field when the code becomes 0.
  const std::string oldModule = ks.options.externalSolverLibrary;
  promptForItem(ks, "Solver code (0-6)?");
  if (ks.line.length < 1) {
    showValue(ks, opt::XSOLVR);
    if (!oldModule.empty()) {
      writeBlank(ks);
      writeLine(ks, "   Module name: " + oldModule);
    }
    return writeBlank(ks);
  }
  double code;
  // The code is looked at only if a number was read; it must be whole and from 0 to the table's
  // maximum.
  if (!takeTypedNumber(ks, code) || code < 0 || code > option(opt::XSOLVR).integerMaximum ||
      code != std::floor(code))
    return showMessage(ks, msg::CommandDisregarded);

  // Stays empty for code 0, which needs no module.
  std::string module;
  if (code > 0) {
    promptForItem(ks, "Solver module name?");
    module = restAsTyped(ks);
    if (module.empty()) return showMessage(ks, msg::CommandDisregarded);
    // A quote is taken off at either end on its own, so "name" in double or single quotes gives
    // the bare name.
    const auto isQuote = [](char c) { return c == '"' || c == '\''; };
    if (isQuote(module.front())) module.erase(0, 1);
    if (!module.empty() && isQuote(module.back())) module.pop_back();
  }
  change(ks, opt::XSOLVR, {static_cast<int>(code), 0});
  // The name is stored after the code, when XSOLVR already has its new value. copy returns the
  // number of characters taken, at most one less than the field holds, and the end mark goes right
  // behind them.
  ks.options.externalSolverLibrary[module.copy(ks.options.externalSolverLibrary,
                                               sizeof ks.options.externalSolverLibrary - 1)] = '\0';
  writeLine(ks, "   Old module name: " + oldModule);
  writeBlank(ks);
  writeLine(ks, "   New module name: " + module);
  writeBlank(ks);
}

}  // namespace

void setCommand(KSTTYPE& ks) {
  const int number = askOption(ks);
  if (number == 0) return;
  if (number == opt::XSOLVR) return setExternalSolver(ks);
  while (true) {
    promptForItem(ks, "New value?");
    if (ks.line.length < 1) {
      showValue(ks, number);
      return writeBlank(ks);
    }
    if (const std::optional<Value> value = readValue(ks, number)) return change(ks, number, *value);
    ks.message.number1 = number;
    // Kept in a variable so that the blank line is written whether or not the question is
    // repeated.
    const bool again = askAgain(ks, msg::BadOptionValue);
    writeBlank(ks);
    if (!again) return;
  }
}

}  // namespace karst
