#pragma once

#include <map>

#include "links/nimba/relations/linear_form.h"
#include "links/nimba/rows/code_writer.h"

namespace karst::nimba {

// What a variable of a reformulation stands for: a function as it was written, or else a product of two
// lines; a square, where there is no second one.
struct WrittenFunction {
  Origin origin{};
  LinearForm first, second;
};

// Writes lines as postfix code, in which functions take the place of some variables.
class RowWriter : private CodeWriter {
 public:
  // `columns` are the places of all other variables.
  RowWriter(Instructions& code, const std::map<int, WrittenFunction>& functions, std::vector<int> columns)
      : CodeWriter(code), functions_(functions), columns_(std::move(columns)) {}

  // The line, less the square of a variable, if one is named.
  CodeSpan write(const LinearForm& line, int squared = -1);

 private:
  void pushVariable(int variable);
  void pushLine(const LinearForm& line);
  void pushNode(const RowFunction& function, int node);
  void addScaled(double factor);

  const std::map<int, WrittenFunction>& functions_;  // by variable
  const std::vector<int> columns_;                   // by variable
};

}  // namespace karst::nimba
