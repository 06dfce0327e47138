#pragma once

#include <cstddef>
#include <limits>
#include <string>
#include <vector>

#include "engine/datalinks/datalinks.h"

namespace karst {

/// A text file that a model reads piece by piece: where its next read goes on.
struct TextDataFile {
  std::string line = {};
  std::size_t cursor = 0;  ///< in the line
  bool inComment = false;
};

enum class DataColumn : char { Skipped, Name, Number };

/// What a read is to bring.
struct DataRecords {
  static constexpr std::size_t ANY = std::numeric_limits<std::size_t>::max();

  std::vector<DataColumn> columns = {};  ///< of one record; lines don't matter
  std::size_t needed = 0;                ///< names and numbers; ANY: whole records to the end

  std::vector<Name> names = {};
  std::vector<double> numbers = {};
  std::size_t skipped = 0;
  /// What reads otherwise than it may be meant, and the first line where it does.
  enum class Doubt { None, LeftOver, Touching, Semicolon };
  Doubt doubt = Doubt::None;
  std::string doubtful = {};
  std::string begun = {};  ///< the line on which the record in work began

  std::size_t found() const { return names.size() + numbers.size(); }
  bool complete() const {
    return (found() + skipped) % columns.size() == 0 && (needed == ANY || found() == needed);
  }
};

enum class TextRead { Done, Failed, BadInput, WrongCount, TooMany };

/// Reads names and numbers, parted by blanks, commas or tabs, from a file in the open-file table. What stands
/// between '!' and ';' is a comment. The file is closed when its end has been met.
TextRead readTextData(KSTTYPE& ks, int slot, const TextPart& part, DataRecords& records);

}  // namespace karst
