#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "engine/kernel/kernel.h"

namespace karst {
class ChartHost;
}

namespace karst::test {

/// What the engine's host does in a test: it keeps what is written and answers questions from a list.
struct Host {
  std::string window;               ///< lines written to the command window
  std::deque<std::string> answers;  ///< lines that will be typed; the input ends after them
  std::vector<std::string> names;   ///< in each of the host's arrays of names
  std::string sent;                 ///< to the host's arrays: their numbers and values. Array 99 refuses
  ChartHost* charts = nullptr;      ///< draws charts
  int patience = -1;  ///< reports on a solve's progress before the user wants to stop; -1 = no end
};
extern Host host;

/// An engine with a small memory pool of its own, ready to compile a model.
class Engine {
 public:
  explicit Engine(int poolWords = 1 << 20);
  ~Engine();

  KSTTYPE& ks;

 private:
  std::unique_ptr<KSTTYPE> record_;
  std::vector<int> pool_;
};

/// What a calculation section prints after the other sections of a model, lines parted by '/'.
std::string calculate(const std::string& sections, const std::string& statements,
                      const std::vector<std::string>& hostNames = {}, ChartHost* charts = nullptr);

}  // namespace karst::test
