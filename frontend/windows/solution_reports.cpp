/*
 * Asks how a solution is to be shown, has the engine produce it, and opens the text or chart.
 * ask() collects names for the dialog and hands the accepted request to show(), which runs make()
 * for each solution and afterwards open() for each report. make() works with the engine and only
 * fills a Report, errors included; open() turns that into windows and messages. The recorded
 * values in engine.values are shared by the helpers: start() comes before the engine writes, and
 * end() after the last read.
 */
#include "frontend/windows/solution_reports.h"

#include <QPointer>
#include <memory>

#include "frontend/core/engine_output.h"
#include "frontend/core/engine_thread.h"
#include "frontend/core/found_solutions.h"
#include "frontend/core/model_names.h"
#include "frontend/core/number_fields.h"
#include "frontend/core/options_record.h"
#include "frontend/core/recorded_values.h"
#include "frontend/windows/error_dialog.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/model_runs.h"
#include "frontend/windows/solution_chart.h"
#include "frontend/windows/solution_request_dialog.h"
#include "frontend/windows/text_window.h"

namespace karst {

namespace {

using Output = SolutionRequest::Output;

void writeSolution(EngineCalls& engine, const SolutionRequest& request, bool full, const QString& names,
                   bool isQuiet = false) {
  const QByteArray header = request.header.toUtf8(), objects = names.toUtf8();
  // The engine takes flags and lengths by address, so they need variables. The lengths count UTF-8
  // bytes, not characters.
  const int all = full, headerLength = int(header.size()), objectsLength = int(objects.size());
  // Messages about problems are on only if there is no header of the user's and the call isn't a
  // mere trial.
  const int tellsProblems = header.isEmpty() && !isQuiet, onlyByScenario = request.output == Output::Chart;
  OUTSOL(engine.pool, engine.state, &all, header, headerLength, &headerLength, objects, objectsLength,
         &objectsLength, &tellsProblems, &onlyByScenario);
}

/// The engine hands over the values of all objects; returns to which of them each belongs.
std::vector<int> recordValues(EngineCalls& engine, const SolutionRequest& request,
                              const ObjectList& objects) {
  engine.values.start();
  std::vector<int> objectOf;
  if (objects.names.isEmpty()) writeSolution(engine, request, true, {});
  for (int object = 0; object < objects.names.size(); ++object) {
    writeSolution(engine, request, !request.nonzeroOnly, objects.names[object]);
    // resize() fills just the new places, so each value gets the number of the object that brought
    // it. If the first object yields 3 values and the second 2, the list becomes 1, 1, 1, 2, 2; an
    // object without values adds nothing.
    objectOf.resize(std::size_t(engine.values.count()), object + 1);
  }
  // Matters if there are no names: the loop hasn't run, and all values are given to object 1.
  // Otherwise the size is right already.
  objectOf.resize(std::size_t(engine.values.count()), 1);
  return objectOf;
}

QStringList unknownNames(EngineCalls& engine, const SolutionRequest& request, const ObjectList& objects) {
  // Takes in the text of the trial calls, which would else end up in the report that make() is
  // capturing.
  const EngineOutput::Capture unseen(engine.output);
  QStringList unknown;
  for (const QString& name : objects.names) {
    // A pattern isn't tried, so one that matches nothing isn't reported as unknown.
    if (name.contains('*')) continue;
    engine.values.start();
    // Asks for the full solution even if the request wants nonzero values only; otherwise a
    // variable that is zero throughout could pass for unknown.
    writeSolution(engine, request, true, name, true);
    // An incomplete record proves nothing about the name, so that name is let through.
    if (engine.values.count() == 0 && !engine.values.isIncomplete()) unknown += name;
  }
  engine.values.end();
  return unknown;
}

/// One value that is no object's.
std::vector<int> recordNumber(EngineCalls& engine, double number) {
  engine.values.start();
  engine.values.add("", number, 0);
  return {1};
}

std::optional<double> readNumber(const QString& text) {
  return isNoneText(text) ? std::nullopt : readRealField(text);
}

QString nameOf(int solution) {
  return QString("Solution %1").arg(solution);
}

// Solution 0 is the one that the engine holds at present and gets no suffix; 3 gives " - Solution
// 3".
QString solutionSuffix(int solution) {
  return solution == 0 ? QString() : " - " + nameOf(solution);
}

void writeText(EngineCalls& engine, const SolutionRequest& request, const ObjectList& objects) {
  if (request.header.isEmpty()) RESULTSUMMARY(engine.pool, engine.state);
  // All names go in one call, unlike in recordValues(), which needs one call per name to tell
  // their values apart.
  writeSolution(engine, request, !request.nonzeroOnly, objects.names.join(' '));
}

}  // namespace

SolutionReports::Report SolutionReports::make(EngineCalls& engine, const SolutionRequest& request,
                                              int solution) {
  Report report{solution};
  bool isTold = false;
  // Number 0 needs no restoring. On failure the report carries an error only if the user hasn't
  // been told yet, so that the message doesn't come twice.
  if (solution > 0 && !restoreSolution(engine, solution, isTold)) {
    if (!isTold) report.error = FrontEndError::Other;
    return report;
  }
  // Begins after the restoring and lasts to the end of the function. A text report is read from
  // it; for a chart the text is left unused.
  const EngineOutput::Capture capture(engine.output);
  ObjectList objects = readObjectList(request.objects);
  // The field for objects may hold a plain number, which a chart shows as its single value. A text
  // report treats it as a name like others.
  const std::optional<double> number = readNumber(objects.names.join(' '));
  if (!number || request.output == Output::Text) report.unknown = unknownNames(engine, request, objects);
  // No name is known: the report goes back with these names alone, and open() shows the message
  // and returns false. If some are known, the others are left out and the report is made.
  if (!report.unknown.isEmpty() && report.unknown.size() == objects.names.size()) return report;
  objects.names.removeIf([&](const QString& name) { return report.unknown.contains(name); });
  if (request.output == Output::Text) {
    writeText(engine, request, objects);
    report.text = QString::fromStdString(capture.text());
    return report;
  }
  // One empty name, to match the single value of object 1 from recordNumber().
  if (number) objects.names = QStringList{""};
  std::vector<int> objectOf = number ? recordNumber(engine, *number) : recordValues(engine, request, objects);
  if (engine.values.isIncomplete()) report.error = FrontEndError::NoChart;
  if (engine.values.count() > 0)
    report.chart = makeSolutionChart(engine, request, objects, std::move(objectOf));
  // Only now, as makeSolutionChart() reads the recorded values.
  engine.values.end();
  return report;
}

SolutionReports::SolutionReports(MainWindow& main, ModelRuns& runs)
    : QObject(&main), main_(main), runs_(runs) {
  main.handle(CommandId::Solution, [this] {
    if (TextWindow* model = runs_.activeModel(); model && runs_.hasSolution(*model)) ask(*model);
  });
}

// An empty `solutions` means the present solution. `done` may be empty; if given, it is also
// called when the dialog is cancelled or the window has gone, so a caller can count on it there.
void SolutionReports::ask(TextWindow& model, std::vector<int> solutions, std::function<void()> done) {
  const auto names = std::make_shared<SolutionRequestDialog::Names>();
  const auto bins = std::make_shared<int>(0);
  const auto read = [names, bins](EngineCalls& engine) {
    names->objects = namesOfVariables(engine) + namesOfAttributes(engine) + namesOfRows(engine);
    names->sets = namesOfSets(engine);
    *bins = OptionsRecord(engine)[opt::NUMBIN].integer;
  };
  const auto showDialog = [this, names, bins, window = QPointer(&model), solutions, done] {
    if (window == nullptr) return done ? done() : void();
    // A reference into the window, so that the dialog starts from the last choices and the new
    // ones are kept. Since the window may be closed while the dialog is open, it is checked again
    // before this is written to.
    SolutionRequest& request = window->runChoices.solution;
    request.bins = *bins;
    SolutionRequestDialog dialog(main_, request, *names, openChart_ != nullptr);
    if (dialog.exec() != QDialog::Accepted || window == nullptr) return done ? done() : void();
    request = dialog.request();
    // The dialog takes its number of bins from the engine's option, so the choice has to be stored
    // there to appear again next time.
    if (request.output == Output::Chart) keepBins(request.bins);
    show(request, *window, solutions, done);
  };
  // Found solutions are those of the text that was solved.
  if (solutions.empty())
    runs_.run(model, WindowKind::SolutionReport, read, showDialog);
  else
    runs_.runOnLoadedModel(model, read, showDialog);
}

void SolutionReports::keepBins(int bins) {
  main_.engine().ask([bins](EngineCalls& engine) {
    // Starts from the engine's present options so that sending them back changes NUMBIN alone.
    OptionsRecord options(engine);
    options.set(opt::NUMBIN, {bins, 0});
    options.sendTo(engine);
  });
}

void SolutionReports::show(const SolutionRequest& request, TextWindow& model, std::vector<int> solutions,
                           std::function<void()> done) {
  if (solutions.empty()) solutions = {0};
  // The callbacks get copies of the request, the solutions, the name and the path, so they don't
  // depend on the model's window.
  const auto reports = std::make_shared<std::vector<Report>>();
  runs_.runOnLoadedModel(
      model,
      [reports, request, solutions](EngineCalls& engine) {
        for (const int solution : solutions) reports->push_back(make(engine, request, solution));
      },
      [this, reports, name = model.name(), path = model.path(), done] {
        // Stops at the first report that open() turns down, so the same complaint isn't repeated
        // for each further solution; `done` is called all the same.
        for (const Report& report : *reports)
          if (!open(report, name, path)) break;
        if (done) done();
      });
}

void SolutionReports::openForLastRun(const Report& report) {
  const TextWindow* model = runs_.lastModel();
  // Without a file the report gets neither name nor path, and an untitled chart then stays without
  // a path as title.
  const bool hasFile = model != nullptr && !model->path().isEmpty();
  open(report, hasFile ? model->name() : QString(), hasFile ? model->path() : QString());
}

// False tells show() to open no more reports: either none of the names was known and there is
// nothing to show, or the chart couldn't be opened.
bool SolutionReports::open(const Report& report, const QString& modelName, const QString& path) {
  const QString suffix = solutionSuffix(report.solution);
  if (report.error) main_.showError(*report.error);
  if (!report.unknown.isEmpty()) {
    constexpr int unknownVariable = 126;
    showErrorMessage(&main_, unknownVariable,
                     "  The following variable name was not recognized:\n    " + report.unknown.join(' '));
    if (report.text.isEmpty() && !report.chart) return false;
  }
  if (!report.text.isEmpty()) runs_.showReport(WindowKind::SolutionReport, modelName + suffix, report.text);
  // A text report ends here. So does a chart with an error, which has been shown above; the chart
  // itself is not opened, as its values may be incomplete.
  if (!report.chart || report.error) return true;
  charts::ChartData chart = *report.chart;
  // None was given; one that is to be empty stays so.
  if (chart.title.isNull() && !path.isEmpty()) chart.title = path;
  // For solution 2 the title "Plan" becomes "Plan - Solution 2", and an empty one "Solution 2".
  if (report.solution > 0)
    chart.title = chart.title.isEmpty() ? nameOf(report.solution) : chart.title + suffix;
  // openChart_ may be unset, which ends in the same message as a chart that it refuses.
  if (openChart_ && openChart_(chart, modelName + suffix)) return true;
  main_.showError(FrontEndError::NoChart);
  return false;
}

}  // namespace karst
