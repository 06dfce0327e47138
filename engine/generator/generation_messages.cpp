/*
 * Finds what a message about generation needs: the model line of a piece of code, and the message
 * for a row's status.
 */
#include "engine/generator/generation_messages.h"

#include "engine/compiler/instruction_list.h"
#include "engine/kernel/kernel.h"

namespace karst {

// Keeps the last line mark met from word 1 on; 0 if there is none.
int modelLineOf(KSTTYPE& ks, int position) {
  const View<int> words = view(ks, ks.code.words);
  int line = 0;
  for (const Instruction& i :
       Instructions({words.data(), static_cast<std::size_t>(words.size())}, 1, position))
    if (i.op == Op::LINEMARK) line = i.operands[0];
  return line;
}

// 1 is success, and an unlisted status gives 142.
int rowStatusMessage(int status) {
  switch (status) {
    case 1:
      return 0;
    case 2:
    case 3:
    case 4:
      return 85;
    case 5:
      return 77;
    case 6:
      return 175;
    case 7:
      return 191;
    case 8:
      return 235;
    case 9:
      return 73;
    case 10:
      return 90;
    case 11:
      return 109;
    case 12:
      return 197;
    case 13:
      return 346;
    case 14:
      return 347;
    case 15:
      return 67;
    case 16:
      return 217;
    default:
      return 142;
  }
}

}  // namespace karst
