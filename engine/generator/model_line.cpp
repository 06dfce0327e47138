/*
 * Finds the model line behind a code position: it walks the instructions from word 1 and keeps the
 * last LINEMARK's operand, or 0 without one.
 */
#include "engine/compiler/instruction_list.h"
#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"

namespace karst {

int modelLineOf(KSTTYPE& ks, int position) {
  const View<int> words = view(ks, ks.code.words);
  int line = 0;
  for (const Instruction& i :
       Instructions({words.data(), static_cast<std::size_t>(words.size())}, 1, position))
    if (i.op == Op::LINEMARK) line = i.operands[0];
  return line;
}

}  // namespace karst
