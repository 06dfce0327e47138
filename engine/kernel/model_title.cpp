/*
 * Stores a model's title in a pool block beside a separate length, and writes it as one output
 * line. setTitle fills the block and modelTitle reads it back as a view. printTitle cuts that view
 * to the line length and has titleInModelText quote it for model text.
 */
#include <algorithm>

#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {

// The title must not be empty, because front() is read. Plant A, phase 2 holds a comma and becomes
// "Plant A, phase 2".
std::string titleInModelText(const std::string& title) {
  const bool plain = title.find_first_of("),;!") == std::string::npos && title.front() != ' ' &&
                     title.front() != '\'' && title.front() != '"';
  if (plain) return title;
  const char quote = title.find('"') == std::string::npos ? '"' : '\'';
  return quote + title + quote;
}

int setTitle(KSTTYPE& ks, std::string_view text) {
  const std::string kept(text);  // it may lie in a block that moves
  if (const int status = resize(ks, ks.model.title, static_cast<std::int64_t>(kept.size()))) return status;
  if (!kept.empty()) std::copy(kept.begin(), kept.end(), view(ks, ks.model.title).data());
  ks.model.titleLength = static_cast<int>(kept.size());
  return 0;
}

std::string_view modelTitle(KSTTYPE& ks) {
  if (ks.model.titleLength < 1) return {};
  return {view(ks, ks.model.title).data(), static_cast<std::size_t>(ks.model.titleLength)};
}

void printTitle(KSTTYPE& ks, TitleForm form) {
  const std::string_view title = modelTitle(ks);
  if (title.empty()) return;
  int& width = integerOption(ks, opt::LINLEN);
  // known keeps the width from before the widening below. At LINLEN 80, model text gets 73
  // characters of title and may fill 83 columns.
  const auto cut = [&, known = width](int taken) { return std::string(title.substr(0, known - taken)); };
  constexpr int quotesAndSemicolon = 3;
  const Restore room(width, width + quotesAndSemicolon);
  switch (form) {
    case TitleForm::Report:
      return writeLine(ks, "  Model Title: " + cut(14));
    case TitleForm::SolverFile:
      return writeLine(ks, " NAME          " + cut(14));
    case TitleForm::ModelText:
      return writeLine(ks, " TITLE " + titleInModelText(cut(7)) + ";");
  }
}

}  // namespace karst
