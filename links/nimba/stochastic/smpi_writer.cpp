// Writes a stochastic model as its rows, stages and distributions say it, in three files of plain text. It
// can be nonlinear. The core is an MPI file; the other two hold:
//
//   KARST MPI TIME 1
//   STAGES count
//   COLUMNS                      the stage of each, one a line
//   ROWS
//   END
//
//   KARST MPI STOC 1
//   PARAMETERS                   one a line: stage, value
//   TABLE parameters             an outcome a line: probability, values
//   DISTRIBUTION parameter code arguments
//   CORRELATIONS kind            one a line: two parameters, coefficient
//   CHANCE sense probability weight rows
//   SAMPLES                      the size for each stage, one a line
//   END
//
// The numbers of columns, rows and parameters count from 0.
#include "links/nimba/files/model_files.h"

namespace karst::nimba {
namespace {

int writeStages(const NBmodel& model, std::string& out) {
  const StochasticData& data = model.data.stochastic;
  appendLine(out, "KARST MPI TIME 1");
  appendLine(out, "STAGES", data.stages);
  appendLine(out, "COLUMNS");
  for (const int stage : data.columnStage) appendLine(out, stage);
  appendLine(out, "ROWS");
  for (const int stage : data.rowStage) appendLine(out, stage);
  appendLine(out, "END");
  return NB_OK;
}

int writeDistributions(const NBmodel& model, std::string& out) {
  const StochasticData& data = model.data.stochastic;
  appendLine(out, "KARST MPI STOC 1");
  appendLine(out, "PARAMETERS");
  for (size_t p = 0; p < data.parameterStage.size(); ++p)
    appendLine(out, data.parameterStage[p], data.parameterValue[p]);
  for (const OutcomeTable& table : data.tables) {
    appendLine(out, "TABLE", table.parameters);
    const size_t width = table.parameters.size();
    for (size_t i = 0; i < table.probabilities.size(); ++i)
      appendLine(out, table.probabilities[i], std::span(table.values).subspan(i * width, width));
  }
  for (const ParameterDistribution& one : data.distributions)
    appendLine(out, "DISTRIBUTION", one.parameter, one.code, one.arguments);
  if (!data.correlations.empty()) appendLine(out, "CORRELATIONS", data.correlationKind);
  for (const ParameterCorrelation& one : data.correlations)
    appendLine(out, one.first, one.second, one.coefficient);
  for (const ChanceSet& set : data.chanceSets)
    appendLine(out, "CHANCE", set.sense, set.probability, set.weight, set.rows);
  if (!data.sampleSizes.empty()) appendLine(out, "SAMPLES");
  for (const int size : data.sampleSizes) appendLine(out, size);
  appendLine(out, "END");
  return NB_OK;
}

}  // namespace
}  // namespace karst::nimba

extern "C" int NBwriteSMPIFile(NBmodel* model, const char* core, const char* time, const char* stoc) {
  using namespace karst::nimba;
  if (!model || !core || !time || !stoc) return NB_ERR_ARGUMENT;
  if (model->data.stochastic.stages < 1) return NB_ERR_NO_DATA;
  int code = NBwriteMPIFile(model, core);
  if (code == NB_OK) code = writeTextFile(model, time, writeStages);
  return code == NB_OK ? writeTextFile(model, stoc, writeDistributions) : code;
}
