#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/kernel/state.h"

// The public interface of reports: the solution report, and the values as it shows them.

namespace karst {

// --- the solution report

/// Writes the solution: all values, or (full false) nonzero variables and binding rows only. `names` holds
/// patterns of names, empty = all. `messages`: also say why there is nothing to show. `onlyByScenario`: of a
/// stochastic model the variables of the first stage come with each scenario, but not once more before them.
void writeSolution(KSTTYPE& ks, bool full, std::string_view header = {}, std::string_view names = {},
                   bool messages = true, bool onlyByScenario = false);
void writeModelCounts(KSTTYPE& ks);  ///< the block of class and counts at its head

struct ReportValue {
  double value;
  double dual;  ///< reduced cost, or dual price
};
/// Slots of all variables in the order of reports: scalar ones, then set by set and attribute by attribute.
std::vector<int> variablesInOrder(KSTTYPE& ks);
ReportValue reportedVariable(KSTTYPE& ks, int slot, bool tolerance);
ReportValue reportedRow(KSTTYPE& ks, int row, bool tolerance);  ///< slack or surplus, as reports show it

/// How far a variable's cost, or a row's right-hand side, may go without changing the solution's basis; 1e30
/// for one that isn't in the solver's model. Needs the option DUALCO at 2.
struct AllowedRange {
  double increase = 1e30;
  double decrease = 1e30;
};
AllowedRange costRange(KSTTYPE& ks, int slot);
AllowedRange rightSideRange(KSTTYPE& ks, int row);

bool isSolutionPresent(KSTTYPE& ks);  ///< the solution in hand belongs to the model text now held

// --- the generated model, as its own commands and statements show it

/// In which order a picture shows rows and columns; the numbers are those that hosts pass. Others than these
/// are ways of the solver library to find blocks.
enum class MatrixOrder : int { Own = 0, Triangular = 1, Blocks = 2, BlocksByColumns = 3, DeclaredBlocks = 5 };

void writeStatistics(KSTTYPE& ks);      ///< counts of the matrix
void writeFixedVariables(KSTTYPE& ks);  ///< variables that single equations determine
/// The matrix with a character for each nonzero. `blocks`: how many to look for.
void writePicture(KSTTYPE& ks, MatrixOrder order, int blocks = 0);
/// The model as model text, or only its nonlinear rows.
void writeFormulation(KSTTYPE& ks, bool nonlinearOnly = false);
void writeVectorized(KSTTYPE& ks);  ///< the same of a linear model, with all numbers in a DATA section
void writeDual(KSTTYPE& ks);        ///< the dual of a linear model as model text
/// Of a stochastic model: the deterministic equivalent of all scenarios, or the model of one of them.
void writeDeterministicEquivalent(KSTTYPE& ks);
void writeScenarioModel(KSTTYPE& ks, int scenario);
void writeRanges(KSTTYPE& ks);  ///< how far costs and right-hand sides may go before the basis changes

// --- lists and tables for a host's outline; `headLines` tells in which lines of the report heads stand

/// Cells row by row: each is a text or a number, and refers to its place among them, from 1. Texts end with
/// NUL.
struct ListTable {
  enum CellKind : int { Text = 0, Number = 1 };
  int rows = 0, columns = 0;
  std::vector<int> cellKinds = {}, cellReferences = {};
  std::string text = {};
  std::vector<double> numbers = {};
  std::string heads = {};
  std::vector<int> headStarts = {};
};
/// `mode`: what to list of which objects, see outline_lists.cpp. False after a message.
bool BUILDLISTTABLE(KSTTYPE& ks, int mode, std::string_view name, ListTable& table);
bool SETLISTREPORT(KSTTYPE& ks, int mode, std::string_view name, std::vector<int>& headLines);
void ATTRTABLEREPORT(KSTTYPE& ks, std::string_view name, std::vector<int>& headLines);
/// "SETS:" stands for all sets.
void SETTABLEREPORT(KSTTYPE& ks, std::string_view name, std::vector<int>& headLines);

// --- patterns, coefficients

/// Whether any of the patterns, separated by single blanks, matches a name; true without patterns.
bool matchesPatterns(std::string_view patterns, std::string_view name);

struct CoefficientRange {
  struct Place {
    double size;
    int row;       ///< -1 = nothing was found
    int variable;  ///< 0 = the right-hand side
  };
  Place largest, smallest;
};
/// `warn`: message 205 about a badly scaled model.
CoefficientRange scanCoefficients(KSTTYPE& ks, bool warn);

}  // namespace karst
