#pragma once

#include <QObject>
#include <functional>
#include <optional>
#include <vector>

#include "frontend/core/front_end_errors.h"
#include "frontend/core/solution_request.h"

namespace karst {

class MainWindow;
class ModelRuns;
struct EngineCalls;
class TextWindow;

/// Asks what to show of a solution, and shows it as texts or charts.
class SolutionReports : public QObject {
  Q_OBJECT

 public:
  /// Opens a window with a chart; false = it can't.
  using OpenChart = std::function<bool(const charts::ChartData& chart, const QString& modelName)>;

  SolutionReports(MainWindow& main, ModelRuns& runs);

  void drawChartsWith(OpenChart openChart) { openChart_ = std::move(openChart); }

  /// Asks for a request and carries it out: for the current solution, or for some of the found ones by their
  /// numbers from 1. `done` comes in any case.
  void ask(TextWindow& model, std::vector<int> solutions = {}, std::function<void()> done = {});

  /// What the engine has made of a request.
  struct Report {
    int solution = 0;  ///< one of the found ones; 0 = the current one
    QString text = {};
    std::optional<charts::ChartData> chart = {};
    std::optional<FrontEndError> error = {};
    QStringList unknown = {};  ///< names that nothing in the model has
  };
  static Report make(EngineCalls& engine, const SolutionRequest& request, int solution = 0);
  /// Shows what a statement of the model has made while that ran.
  void openForLastRun(const Report& report);

  /// Without a question.
  void show(const SolutionRequest& request, TextWindow& model, std::vector<int> solutions = {},
            std::function<void()> done = {});

 private:
  /// False = there is no use in more.
  bool open(const Report& report, const QString& modelName, const QString& path);
  void keepBins(int bins);

  MainWindow& main_;
  ModelRuns& runs_;
  OpenChart openChart_;
};

}  // namespace karst
