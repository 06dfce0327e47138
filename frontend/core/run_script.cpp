/*
 * Runs a script on the engine and waits for its end, with the commands given as text or read from
 * a spreadsheet range. runScript checks the request, lends the caller's numbers to the host and
 * starts a job; interpret does the engine's part there. runScriptRange fetches the text and passes
 * it on to runScript. The result tells whether the script could be started, not how its commands
 * fared.
 */
#include "frontend/core/run_script.h"

#include <QEventLoop>
#include <new>

#include "frontend/core/engine_host.h"
#include "frontend/core/engine_thread.h"
#include "links/spreadsheet/spreadsheet_link.h"

namespace karst {

namespace {

// Empty lines are dropped, so a script of line ends only has no lines and counts as empty.
std::vector<std::string> linesOf(const QString& commands) {
  std::vector<std::string> lines;
  for (const QString& line : QString(commands).remove('\r').split('\n', Qt::SkipEmptyParts))
    lines.push_back(line.toStdString());
  return lines;
}

/// An interpreter of its own reads the script, inside the one that waits for the user.
void interpret(EngineHost& host, const std::string& output, ScriptResult& result) {
  const EngineCalls& engine = host.calls;
  int status = 0;
  DOMEMTAKE(engine.state, &status);
  if (status != 0) {
    result = ScriptResult::TooManyInputs;
    return;
  }
  if (!output.empty()) DVRTOUT(engine.state, output.c_str(), static_cast<int>(output.size()), &status);
  if (status == 0) {
    const int mode = 0;
    COMMND(engine.pool, engine.state, &mode);
    if (!output.empty()) RVRTOUT(engine.state);
  } else {
    result = ScriptResult::OutputNotOpened;
  }
  UNDOMEMTAKE(engine.state);
}

ScriptResult resultOf(SheetResult read) {
  switch (read) {
    case SheetResult::Done:
      return ScriptResult::Done;
    case SheetResult::NoRangeName:
      return ScriptResult::NegativeCount;  // programs know this number for both
    case SheetResult::NoWorkbook:
      return ScriptResult::NoWorkbook;
    case SheetResult::RangeNotFound:
      return ScriptResult::RangeNotFound;
    default:
      return ScriptResult::NotReadable;
  }
}

}  // namespace

ScriptResult runScript(EngineThread& engine, const Script& script) {
  // This comes first, since the script and the lent numbers belong to the one current host and
  // mustn't change under a running job.
  if (engine.isBusy()) return ScriptResult::EngineBusy;
  EngineHost& host = EngineHost::current();
  auto running = std::make_unique<EngineHost::Script>();
  running->lines = linesOf(script.commands);
  if (running->lines.empty()) return ScriptResult::EmptyScript;
  if (script.pointerCount < 0) return ScriptResult::NegativeCount;
  const auto count = static_cast<std::size_t>(script.pointerCount);
  // The count is compared first because first(count) needs at least that many places. A count of 0
  // lends nothing, and all numbers then read as 0.
  if (count > script.places.size() || !host.pointers.lend(script.values, script.places.first(count)))
    return ScriptResult::PlaceOutside;

  ScriptResult result = ScriptResult::Done;
  QEventLoop untilDone;
  engine.run(
      [&](EngineCalls&) {
        host.script = std::move(running);
        interpret(host, script.output.toLocal8Bit().toStdString(), result);
        host.script.reset();
        host.pointers.takeBack();
      },
      [&] { untilDone.quit(); });
  // The job refers to locals of this function, so it mustn't return before the job is done.
  untilDone.exec();
  return result;
}

ScriptResult runScriptRange(EngineThread& engine, const QString& range) {
  if (range.isEmpty()) return ScriptResult::NegativeCount;
  SpreadsheetLink link;
  const std::string name = range.toStdString();
  int size = 0;
  if (const SheetResult found = link.scriptSize(name, size); found != SheetResult::Done)
    return resultOf(found);
  std::string commands(static_cast<std::size_t>(size) + 1, '\0');
  const SheetResult read = link.readScript(name, commands, size);
  if (read != SheetResult::Done) return resultOf(read);
  // Only size characters are taken; the buffer has one more.
  return runScript(engine, {.commands = QString::fromUtf8(commands.data(), size)});
}

}  // namespace karst
