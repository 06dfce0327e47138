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

template <class Number>
void appendAll(const std::vector<Number>& numbers, char separator, std::string& out) {
  for (const Number number : numbers) {
    if (separator == ' ') out += separator;
    append(out, number);
    if (separator != ' ') out += separator;
  }
}

int writeStages(const NBmodel& model, std::string& out) {
  const StochasticData& data = model.data.stochastic;
  out += "KARST MPI TIME 1\nSTAGES " + std::to_string(data.stages) + "\nCOLUMNS\n";
  appendAll(data.columnStage, '\n', out);
  out += "ROWS\n";
  appendAll(data.rowStage, '\n', out);
  out += "END\n";
  return NB_OK;
}

int writeDistributions(const NBmodel& model, std::string& out) {
  const StochasticData& data = model.data.stochastic;
  out += "KARST MPI STOC 1\nPARAMETERS\n";
  for (size_t p = 0; p < data.parameterStage.size(); ++p) {
    out += std::to_string(data.parameterStage[p]) + " ";
    append(out, data.parameterValue[p]);
    out += '\n';
  }
  for (const OutcomeTable& table : data.tables) {
    out += "TABLE";
    appendAll(table.parameters, ' ', out);
    out += '\n';
    const size_t width = table.parameters.size();
    for (size_t i = 0; i < table.probabilities.size(); ++i) {
      append(out, table.probabilities[i]);
      const auto first = table.values.begin() + i * width;
      appendAll(std::vector<double>(first, first + width), ' ', out);
      out += '\n';
    }
  }
  for (const ParameterDistribution& one : data.distributions) {
    out += "DISTRIBUTION";
    appendAll(std::vector<int>{one.parameter, one.code}, ' ', out);
    appendAll(one.arguments, ' ', out);
    out += '\n';
  }
  if (!data.correlations.empty()) out += "CORRELATIONS " + std::to_string(data.correlationKind) + "\n";
  for (const ParameterCorrelation& one : data.correlations) {
    out += std::to_string(one.first) + " " + std::to_string(one.second) + " ";
    append(out, one.coefficient);
    out += '\n';
  }
  for (const ChanceSet& set : data.chanceSets) {
    out += std::string("CHANCE ") + set.sense;
    appendAll(std::vector<double>{set.probability, set.weight}, ' ', out);
    appendAll(set.rows, ' ', out);
    out += '\n';
  }
  if (!data.sampleSizes.empty()) out += "SAMPLES\n";
  appendAll(data.sampleSizes, '\n', out);
  out += "END\n";
  return NB_OK;
}

}  // namespace
}  // namespace karst::nimba

extern "C" int NBwriteSMPIFile(NBmodel* model, const char* core, const char* time, const char* stoc) {
  using namespace karst::nimba;
  if (!model || !core || !time || !stoc) return NB_ERR_ARGUMENT;
  if (model->data.stochastic.stages < 1) return NB_ERR_NO_DATA;
  int code = NBwriteMPIFile(model, core);
  if (code == NB_OK) code = writeModelFile(model, time, writeStages);
  return code == NB_OK ? writeModelFile(model, stoc, writeDistributions) : code;
}
