/*
 * Gives @USER its value, from a library function or from a number typed once. The first
 * callUserFunction() creates the shared UserFunction, whose constructor looks for the library;
 * value() then calls entry_ if it is set and otherwise asks. Once flags guard both the search and
 * the question, so calls from several threads share one outcome of each. unloadUserLibrary() drops
 * the library but keeps the object, so later calls don't load it again.
 */
#include <dlfcn.h>

#include <filesystem>
#include <mutex>

#include "engine/executor/executor.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"

namespace karst {

/// Where @USER gets its values: from the library MYUSER.DLL beside the program or, without one, from a number
/// that the user gives once.
class UserFunction {
 public:
  explicit UserFunction(KSTTYPE& ks) {
    const std::string path = programFolder() + "MYUSER.DLL";
    std::error_code none;
    if (!std::filesystem::is_regular_file(path, none)) return;
    library_ = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    // A library that fails to load is treated like a missing one, without a notice; the notice
    // below is for one that loads but lacks the function.
    if (library_ == nullptr) return;
    entry_ = reinterpret_cast<Entry>(dlsym(library_, "MYUSER"));
    if (entry_ != nullptr) return;
    showNotice(ks, "KARST was unable to locate exported function MYUSER in MYUSER.DLL.");
  }
  ~UserFunction() { unload(); }
  UserFunction(const UserFunction&) = delete;
  UserFunction& operator=(const UserFunction&) = delete;

  void unload() {
    if (library_ != nullptr) dlclose(library_);
    library_ = nullptr;
    // Without this, value() would still call into the unloaded library instead of asking.
    entry_ = nullptr;
  }

  double value(KSTTYPE& ks, std::span<double> arguments) {
    if (entry_ != nullptr) {
      int count = static_cast<int>(arguments.size());
      double result = 0;
      // The function gets the caller's own arguments by address and may change them. Its return
      // value is ignored; result stays 0 if the function doesn't set it.
      entry_(&count, arguments.data(), &result);
      return result;
    }
    // The first answer serves all later calls, whatever their arguments; threads that arrive
    // meanwhile wait for it.
    std::call_once(asked_, [&] { given_ = ask(ks, arguments); });
    return given_;
  }

 private:
  using Entry = int (*)(int* count, double* arguments, double* result);

  static double ask(KSTTYPE& ks, std::span<const double> arguments);

  void* library_ = nullptr;
  Entry entry_ = nullptr;
  std::once_flag asked_;
  double given_ = 0;
};

double UserFunction::ask(KSTTYPE& ks, std::span<const double> arguments) {
  if (ks.executor.skipsInDryRun()) return 0;
  if (integerOption(ks, opt::TERSEO) < 1) {
    const int unit = ks.io.standardOutputUnit;
    writeBlankLines(ks, unit, 1);
    for (const char* line : {"  Call To @USER Function", "  ----------------------",
                             "  The  @USER function may be replaced by a function of your",
                             "  own design.  This  provides  you  with the ability to add",
                             "  your own custom functions to the KARST language. For more",
                             "  information, please see the KARST documentation."})
      writeLineTo(ks, unit, line);
    writeBlankLines(ks, unit, 1);
    writeLineTo(ks, unit, "   Number of arguments:" + integerField(std::ssize(arguments), 4));
    writeBlankLines(ks, unit, 1);
    writeLineTo(ks, unit, "  Argument Values:");
    for (const double argument : arguments) writeLineTo(ks, unit, "   " + generalField(argument, 12, 4));
    writeBlankLines(ks, unit, 1);
    showOutput();
  }
  double value = 0;
  const bool given = askForNumber(ks, "Please input a value for @USER to return for this run:", [&] {
    return takeOnlyTypedNumber(ks, value);
  });
  // An empty line just gives 0; a line with content that yields no number also interrupts the run.
  if (!given && ks.line.length > 0) ks.executor.interrupt = BY_USER;
  return given ? value : 0;
}

double callUserFunction(KSTTYPE& ks, std::span<double> arguments) {
  EngineObjects& objects = *ks.objects;
  std::call_once(objects.userFunctionFound,
                 [&] { objects.userFunction = std::make_shared<UserFunction>(ks); });
  return objects.userFunction->value(ks, arguments);
}

void unloadUserLibrary(KSTTYPE& ks) {
  // The pointer is null as long as @USER hasn't been called.
  if (ks.objects->userFunction != nullptr) ks.objects->userFunction->unload();
}

}  // namespace karst
