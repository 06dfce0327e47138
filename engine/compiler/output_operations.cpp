/*
 * Stores output operations end to end as words in one block, with a list of where each one ends,
 * and spells text destinations as words.
 */
#include <algorithm>
#include <iterator>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"

namespace karst {

bool addOutputOperation(KSTTYPE& ks, std::span<const int> words) {
  GrowingBlock<int>& list = ks.compiler.outputWords;
  if (!reserve(ks, list, std::ssize(words))) return false;
  std::copy(words.begin(), words.end(), view(ks, list).data() + list.count);
  list.count += static_cast<int>(words.size());
  return append(ks, ks.compiler.outputEnds, list.count);
}

void addTextDestination(std::vector<int>& words, std::string_view fileName, char mode) {
  // The cast keeps characters above 127 from becoming negative words.
  for (const char character : fileName) words.push_back(static_cast<unsigned char>(character));
  words.push_back(0);
  words.push_back(mode);
}

}  // namespace karst
