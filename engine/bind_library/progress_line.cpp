/*
 * Keeps one line of the terminal that is redrawn in place during a solve. nameActivity stores the
 * caption, showSolveProgress redraws the line when enough time has passed and then calls the host
 * in any case, and passActivity shows the caption alone. They share the ProgressLine of the
 * engine, whose shown flag tells wipeProgress whether there is anything to clear, so code that
 * draws must set it.
 */
#include "engine/bind_library/progress_line.h"

#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>

#include "engine/bind_shared/call_host.h"
#include "engine/karst.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"

namespace karst {

struct ProgressLine {
  bool shown = false;
  double lastShown = 0;
  std::string activity;
};

namespace {

constexpr double FIRST_SHOWN = 1, INTERVAL = 0.25;  // seconds

ProgressLine& progressLine(KSTTYPE& ks) {
  if (ks.objects->progressLine == nullptr) ks.objects->progressLine = std::make_shared<ProgressLine>();
  return *ks.objects->progressLine;
}

std::string duration(double seconds) {
  const int whole = static_cast<int>(seconds);
  // The fraction is cut and a single digit gets a leading zero: 125.9 seconds give 2:05. Hours
  // aren't split off, so 3600 gives 60:00.
  const std::string rest = std::to_string(whole % 60);
  return std::to_string(whole / 60) + (rest.size() < 2 ? ":0" : ":") + rest;
}

std::string progressText(KSTTYPE& ks) {
  const SolverResults& s = ks.solver;
  std::string text = " ";
  text.append(progressLine(ks).activity).append("  ").append(duration(runSeconds(ks)));
  const auto add = [&](std::string_view name, double value) {
    // A value as large as infinity isn't known yet and is left out; NaN fails the comparison as
    // well.
    const bool known = std::fabs(value) < ks.run.infinity;
    if (known) text.append("   ").append(name).append(" ").append(formatNumber("%.6g", value));
    return known;
  };
  if (s.integers[SolverProgress::Type] == SOLVER_CONTINUOUS) {
    add("objective", s.reals[SolverProgress::Objective]);
    add("infeasibility", s.reals[SolverProgress::Infeasibility]);
    return text;
  }
  const double best = s.reals[SolverProgress::Best], bound = s.reals[SolverProgress::Bound];
  // The single & makes both calls run. With && an unknown best would hide the bound too.
  const bool both = add("best", best) & add("bound", bound);
  // Best 200 and bound 190 give 100 * 10 / 200, a gap of 5%. The 1e-9 avoids a division by zero
  // when best is 0.
  if (both && add("gap", 100 * std::fabs(best - bound) / std::max(std::fabs(best), 1e-9))) text += '%';
  return text;
}

std::size_t terminalWidth() {
  winsize size{};
  const bool known = ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col > 0;
  return known ? size.ws_col : 80;
}

void showProgress(KSTTYPE& ks) {
  if (integerOption(ks, opt::STAWIN) == 0) return;
  // Comes before the time checks, or the last report could be skipped and leave the line standing.
  if (ks.solver.integers[SolverProgress::Final] != 0) return wipeProgress(ks);
  ProgressLine& line = progressLine(ks);
  const double now = steadySeconds();
  if (now - line.lastShown < INTERVAL || runSeconds(ks) < FIRST_SHOWN) return;
  line.lastShown = now;
  static const bool onTerminal = isatty(STDOUT_FILENO) != 0;
  if (!onTerminal) return;
  // The \r goes back to the start of the line and \033[K clears what a longer text left there. One
  // column stays free, 79 of 80, because \r couldn't return to the start of a line that has
  // wrapped.
  std::printf("\r%s\033[K", progressText(ks).substr(0, terminalWidth() - 1).c_str());
  std::fflush(stdout);
  line.shown = true;
}

}  // namespace

void showSolveProgress(KSTTYPE& ks) {
  showProgress(ks);
  callHost(ks, [&] { ::NWATSUPC(&ks.run.hostArea, ks.solver.integers, ks.solver.reals); });
}

void nameActivity(KSTTYPE& ks, std::string_view caption) {
  // Cuts the caption at " ...", which passActivity adds again; without it find returns npos and
  // the caption stays whole.
  progressLine(ks).activity = caption.substr(0, caption.find(" ..."));
}

void passActivity(KSTTYPE& ks) {
  static const bool onTerminal = isatty(STDOUT_FILENO) != 0;
  ProgressLine& line = progressLine(ks);
  if (!onTerminal || line.activity.empty()) return;
  std::printf("\r  %s ...\033[K", line.activity.c_str());
  std::fflush(stdout);
  line.shown = true;
}

void wipeProgress(KSTTYPE& ks) {
  ProgressLine& line = progressLine(ks);
  if (!line.shown) return;
  std::fputs("\r\033[K", stdout);
  line.shown = false;
}

}  // namespace karst
