// Reads the LP text format: objective, constraints, bounds, column types and special sets in algebraic
// notation.
#include <algorithm>
#include <array>
#include <charconv>
#include <unordered_map>
#include <utility>

#include "links/nimba/files/model_files.h"
#include "links/nimba/rows/code_writer.h"

namespace karst::nimba {

namespace {

enum class Section { minimise, maximise, constraints, bounds, generals, binaries, semiContinuous, sets, end };

// Words stand in upper case because sameWord raises only the letters of the text. Unused slots of
// the array are empty, and scanSection passes over them. SEMI-CONTINUOUS has to come before SEMI:
// a hyphen ends a name, so SEMI would match the start of the longer word and leave "-Continuous"
// behind.
struct SectionNames {
  Section section;
  std::array<std::string_view, 6> names;
};

// They count at the start of a line only, and not as a label.
constexpr SectionNames SECTIONS[] = {
    {Section::minimise, {"MINIMIZE", "MINIMISE", "MINIMUM", "MIN"}},
    {Section::maximise, {"MAXIMIZE", "MAXIMISE", "MAXIMUM", "MAX"}},
    {Section::constraints, {"SUBJECT TO", "SUCH THAT", "ST", "S.T.", "ST."}},
    {Section::bounds, {"BOUNDS", "BOUND"}},
    {Section::generals, {"GENERALS", "GENERAL", "GEN", "INTEGERS", "INTEGER", "INT"}},
    {Section::binaries, {"BINARIES", "BINARY", "BIN"}},
    {Section::semiContinuous, {"SEMI-CONTINUOUS", "SEMIS", "SEMI"}},
    {Section::sets, {"SOS"}},
    {Section::end, {"END"}},
};

// The cast keeps bytes from 128 up as name characters; as negative chars they would count as
// blanks. Digits and dots pass too, but scan tries a number first, so neither can begin a name.
bool isNameCharacter(char c) {
  return static_cast<unsigned char>(c) > ' ' &&
         std::string_view("+-*/^<>=[]:\\").find(c) == std::string_view::npos;
}

struct Token {
  enum Kind { finished, number, name, symbol, relation, section } kind = finished;
  std::string_view text;
  double value = 0;
  char sign = 0;  // the symbol, or '<', '=' or '>'
  Section begins{};
  int line = 0;

  bool is(char c) const { return kind == symbol && sign == c; }
};

// Holds four tokens ahead, as many as limitAhead needs: two signs, a number and a relation. Tokens
// view the text, which has to outlive them. A number that can't be read throws when it is scanned,
// before the reader takes it.
class Lexer {
 public:
  explicit Lexer(std::string_view text) : text_(text) {
    for (Token& token : ahead_) token = scan();
  }

  const Token& peek(int distance = 0) const { return ahead_[distance]; }

  // Past the end of the text scan keeps giving finished tokens, so peeking there needs no check.
  Token take() {
    Token first = ahead_[0];
    std::move(ahead_.begin() + 1, ahead_.end(), ahead_.begin());
    ahead_.back() = scan();
    return first;
  }

 private:
  Token scan() {
    skipBlanks();
    Token token;
    token.line = line_;
    if (at_ == text_.size()) {
      if (lineStart_ && line_ > 1) --token.line;
      return token;
    }
    // Whatever token comes first clears the mark, so "Bounds st <= 4" on one line reads st as a
    // column.
    bool first = std::exchange(lineStart_, false);
    char c = text_[at_];
    if ((c >= '0' && c <= '9') || c == '.') return scanNumber(token);
    if (c == '<' || c == '>' || c == '=') return scanRelation(token);
    if (!isNameCharacter(c)) {
      token.kind = Token::symbol;
      token.sign = c;
      ++at_;
      return token;
    }
    if (first && scanSection(token)) return token;
    size_t end = at_;
    while (end < text_.size() && isNameCharacter(text_[end])) ++end;
    token.kind = Token::name;
    token.text = text_.substr(at_, end - at_);
    at_ = end;
    return token;
  }

  void skipBlanks() {
    for (; at_ < text_.size(); ++at_) {
      char c = text_[at_];
      if (c == '\\') at_ = std::min(text_.find('\n', at_), text_.size());
      if (at_ == text_.size()) return;
      c = text_[at_];
      if (c == '\n')
        ++line_, lineStart_ = true;
      else if (static_cast<unsigned char>(c) > ' ')
        return;
    }
  }

  Token scanNumber(Token token) {
    // Takes the longest number that stands here: 2x gives 2 and then the name x, but 2e1 gives 20.
    // Signs are symbols of their own and never get here. A lone dot, or a number too large for a
    // double, is a mistake.
    auto [end, error] = std::from_chars(text_.data() + at_, text_.data() + text_.size(), token.value);
    if (error != std::errc()) throw FileMistake{line_};
    token.kind = Token::number;
    at_ = end - text_.data();
    return token;
  }

  Token scanRelation(Token token) {
    token.kind = Token::relation;
    // "<", "<=" and "=<" all give '<'; '=' remains for a run of equal signs alone.
    token.sign = '=';
    for (; at_ < text_.size() && (text_[at_] == '<' || text_[at_] == '>' || text_[at_] == '='); ++at_)
      if (text_[at_] != '=') token.sign = text_[at_];
    return token;
  }

  bool scanSection(Token& token) {
    for (const auto& [section, names] : SECTIONS)
      for (const std::string_view name : names) {
        const size_t end = endOf(name);
        // The word has to end where a name would, so MIN matches neither MINIMUM nor a column
        // min1.
        if (end == at_ || (end < text_.size() && isNameCharacter(text_[end]))) continue;
        // "bin: x + y <= 1" is a row called bin. Only blanks and tabs are skipped, so the colon
        // must be on the same line.
        const size_t next = text_.find_first_not_of(" \t", end);
        if (next != text_.npos && text_[next] == ':') continue;
        token.kind = Token::section;
        token.begins = section;
        at_ = end;
        return true;
      }
    return false;
  }

  // Where these words end if they stand here, with any blanks between them; else here.
  size_t endOf(std::string_view words) const {
    size_t end = at_;
    for (const char c : words) {
      // A blank in the word stands for one or more in the text: "Subject   To" matches,
      // "SubjectTo" doesn't. At the end of the text the search gives npos, which the size check
      // turns down as well.
      const size_t next = c == ' ' ? text_.find_first_not_of(" \t", end) : end + 1;
      if (next > text_.size() || next == end || (c != ' ' && !sameWord(text_.substr(end, 1), {&c, 1})))
        return at_;
      end = next;
    }
    return end;
  }

  std::string_view text_;
  size_t at_ = 0;
  int line_ = 1;
  bool lineStart_ = true;
  std::array<Token, 4> ahead_;
};

// Goes through the text once and leaves the objective and the rows as postfix code, linear and
// quadratic terms alike. After the objective, sections may come in any order and more than once,
// so whatever depends on several of them waits for finish.
class LpReader {
 public:
  LpReader(std::string_view text, ModelData& data) : lexer_(text), data_(data), code_(data.code) {}

  void read() {
    Token start = lexer_.take();
    if (start.kind != Token::section ||
        (start.begins != Section::minimise && start.begins != Section::maximise))
      fail(start);
    data_.sense = start.begins == Section::minimise ? 1 : -1;
    readObjective();
    for (;;) {
      Token token = lexer_.take();
      if (token.kind != Token::section || token.begins == Section::minimise ||
          token.begins == Section::maximise)
        fail(token);
      // End is required: without it readStatement is handed the finished token and fails.
      if (token.begins == Section::end) break;
      while (lexer_.peek().kind != Token::section) readStatement(token.begins);
    }
    finish();
  }

 private:
  [[noreturn]] static void fail(const Token& token) { throw FileMistake{token.line}; }
  [[noreturn]] void fail() const { fail(lexer_.peek()); }

  void readStatement(Section section) {
    if (lexer_.peek().kind == Token::finished) fail();
    switch (section) {
      case Section::constraints:
        return readConstraint();
      case Section::bounds:
        return readBound();
      case Section::generals:
        // Binary wins in either order of the sections: Generals leaves a 'B' alone, Binaries
        // overwrites an 'I'. takeColumn may lengthen columnType, but it runs before the element is
        // looked up.
        if (char& type = data_.columnType[takeColumn()]; type != 'B') type = 'I';
        return;
      case Section::binaries:
        data_.columnType[takeColumn()] = 'B';
        return;
      case Section::semiContinuous:
        // The zeros only hold a place; Bounds may still follow, so finish fills them in.
        data_.semiContinuous.push_back({takeColumn(), 0, 0});
        return;
      case Section::sets:
        return readSetPart();
      default:
        fail();
    }
  }

  std::string_view takeLabel() {
    if (lexer_.peek().kind != Token::name || !lexer_.peek(1).is(':')) return {};
    std::string_view label = lexer_.take().text;
    lexer_.take();
    return label;
  }

  void readObjective() {
    data_.names.objective = takeLabel();
    readExpression();
    data_.code.objective = code_.cut();
  }

  struct Limit {
    char relation;
    double value;
  };

  // low <= middle <= high, or with one limit only; the relations are those seen from the middle.
  template <class Take>
  std::vector<Limit> takeLimits(Take takeMiddle) {
    std::vector<Limit> limits;
    if (limitAhead()) {
      const double value = takeLimit();
      const char relation = takeRelation();
      // "2 <= x" bounds x from below, so seen from the middle it is {'>', 2}.
      limits.push_back({relation == '<' ? '>' : relation == '>' ? '<' : '=', value});
    }
    takeMiddle();
    // A limit in front makes the one behind optional; without it, takeRelation insists on one.
    if (limits.empty() || lexer_.peek().kind == Token::relation) {
      const char relation = takeRelation();
      limits.push_back({relation, takeLimit()});
    }
    return limits;
  }

  // Two limits make two rows.
  void readConstraint() {
    const std::string_view label = takeLabel();
    // Labelled constraints count too, and one with two limits counts once: the third constraint
    // without a label is R3 whatever came before.
    ++constraints_;
    const std::string name = label.empty() ? "R" + std::to_string(constraints_) : std::string(label);
    const size_t start = data_.code.words.size();
    std::vector<Limit> limits = takeLimits([&] { readExpression(); });
    // A copy, because addRow goes on writing in the same words, and vector::insert can't take a
    // range of its own vector.
    const std::vector<int> expression(data_.code.words.begin() + start, data_.code.words.end());
    if (limits.size() == 2) {
      const auto [relation, value] = limits[1];
      // The limits must be on opposite sides: "1 <= x <= 4" passes, "1 <= x >= 4" doesn't.
      if (relation == '=' || limits[0].relation == '=' || relation == limits[0].relation) fail();
      if (value == limits[0].value) limits = {{'=', value}};
    }
    addRow(name, limits[0]);
    if (limits.size() == 1) return;
    data_.code.words.insert(data_.code.words.end(), expression.begin(), expression.end());
    // As the first constraint, "1 <= x + y <= 4" gives R1 of type G and R1_UP of type L; "4 >= x +
    // y >= 1" gives R1 of type L and R1_LOW of type G.
    addRow(name + (limits[1].relation == '<' ? "_UP" : "_LOW"), limits[1]);
  }

  // Of the expression that was written last.
  void addRow(std::string name, const Limit& limit) {
    // The limit becomes part of the row's code, to be compared with 0: x + y <= 4 is kept as x + y
    // - 4 with type L.
    code_.pushNumber(limit.value);
    code_.push({ScalarCode::MINUS});
    data_.code.rows.push_back(code_.cut());
    data_.rowType.push_back(limit.relation == '<' ? 'L' : limit.relation == '>' ? 'G' : 'E');
    data_.names.rows.push_back(std::move(name));
    ++data_.rows;
  }

  void readExpression() {
    // Every term is added to what stands before it, so the sum needs a 0 to start from; an empty
    // objective is just that 0.
    code_.pushNumber(0);
    for (bool first = true;; first = false) {
      bool signs = false;
      double factor = takeSigns(signs);
      const Token& next = lexer_.peek();
      if (next.is('[')) {
        readQuadratic(factor);
      } else if (next.kind == Token::number || next.kind == Token::name) {
        // From the second term on a sign is needed. A number or name without one ends the
        // expression and stays for the caller to accept or refuse.
        if (!first && !signs) return;
        // In "3 <= x + 2" with "c2: y >= 1" on the next line, the colon shows that c2 is a label,
        // so 2 is a constant and not a coefficient.
        if (takeFactor(factor) || (lexer_.peek().kind == Token::name && !lexer_.peek(1).is(':'))) {
          code_.addTerm(factor, takeColumn());
        } else {
          code_.pushNumber(factor);
          code_.push({ScalarCode::PLUS});
        }
      } else if (signs) {
        fail();
      } else {
        return;
      }
    }
  }

  double takeSigns(bool& any) {
    double sign = 1;
    // Signs multiply: "- - 3" gives 3 and "+ - 3" gives -3.
    for (; lexer_.peek().is('+') || lexer_.peek().is('-'); any = true)
      if (lexer_.take().sign == '-') sign = -sign;
    return sign;
  }

  // Takes a number if one comes next; true after a multiplication sign, which a name has to follow.
  bool takeFactor(double& factor) {
    if (lexer_.peek().kind != Token::number) return false;
    factor *= lexer_.take().value;
    if (!lexer_.peek().is('*')) return false;
    lexer_.take();
    return true;
  }

  // [ x ^ 2 + 3 x * y ] or the same followed by / 2.
  void readQuadratic(double factor) {
    lexer_.take();
    // The bracket gets a sum of its own on top of the outer one; at the end it is multiplied by
    // the factor and added. For "- [ 2 x ^ 2 ] / 2" the factor goes from -1 to -0.5, which adds -x
    // ^ 2.
    code_.pushNumber(0);
    while (!lexer_.peek().is(']')) {
      bool signs = false;
      double coefficient = takeSigns(signs);
      takeFactor(coefficient);
      const int column = takeColumn();
      // Only squares and products of two columns are allowed here, so a linear term or another
      // exponent is a mistake.
      const Token joint = lexer_.take();
      if (joint.is('*'))
        code_.addTerm(coefficient, column, takeColumn());
      else if (joint.is('^') && lexer_.take().value == 2)
        code_.addTerm(coefficient, column, column);
      else
        fail(joint);
    }
    lexer_.take();
    if (lexer_.peek().is('/')) {
      lexer_.take();
      const Token divisor = lexer_.take();
      // No divisor is assumed: a bracket in the objective counts in full unless one is written.
      if (divisor.kind != Token::number || divisor.value == 0) fail(divisor);
      factor /= divisor.value;
    }
    code_.pushNumber(factor);
    code_.push({ScalarCode::MULTIPLY, ScalarCode::PLUS});
  }

  static bool isWord(const Token& token, std::string_view word) {
    return token.kind == Token::name && sameWord(token.text, word);
  }
  static bool isInfinity(const Token& token) { return isWord(token, "INF") || isWord(token, "INFINITY"); }

  // A number, with or without signs, that a relation follows.
  bool limitAhead() const {
    // With two signs passed, the relation is at distance 3, the last token the lexer holds.
    // Looking past more would need a longer ahead_.
    int at = 0;
    while (at < 2 && (lexer_.peek(at).is('+') || lexer_.peek(at).is('-'))) ++at;
    return (lexer_.peek(at).kind == Token::number || isInfinity(lexer_.peek(at))) &&
           lexer_.peek(at + 1).kind == Token::relation;
  }

  double takeLimit() {
    bool signs = false;
    double sign = takeSigns(signs);
    Token token = lexer_.take();
    if (isInfinity(token)) return sign * NB_INFINITY;
    if (token.kind != Token::number) fail(token);
    return sign * (isInfinite(token.value) ? NB_INFINITY : token.value);
  }

  char takeRelation() {
    Token token = lexer_.take();
    if (token.kind != Token::relation) fail(token);
    return token.sign;
  }

  void readBound() {
    int column = 0;
    if (isWord(lexer_.peek(1), "FREE")) {
      column = takeColumn();
      lexer_.take();
      data_.lower[column] = -NB_INFINITY, data_.upper[column] = NB_INFINITY;
      return;
    }
    // A limit on one side leaves the other bound as it was: "x <= 4" keeps the lower bound, "x =
    // 3" sets both. A later line replaces what an earlier one set.
    for (const auto& [relation, value] : takeLimits([&] { column = takeColumn(); })) {
      if (relation != '<') data_.lower[column] = value;
      if (relation != '>') data_.upper[column] = value;
    }
  }

  // label: S1 :: x : 1 y : 2, one part at a time.
  void readSetPart() {
    // Each call takes a name and a colon and goes by what follows. "a: S1 :: x : 1 y : 2" takes
    // four calls: the label a is dropped, S1 opens a set of type 1, then x and y join it.
    Token name = lexer_.take();
    if (name.kind != Token::name || !lexer_.take().is(':')) fail(name);
    if (lexer_.peek().is(':')) {
      lexer_.take();
      bool known =
          name.text.size() == 2 && (name.text[0] | 0x20) == 's' && name.text[1] >= '1' && name.text[1] <= '3';
      if (!known) fail(name);
      // The weights run parallel to the columns of the newest set, so they start afresh with it.
      weights_.clear();
      data_.sets.push_back({char(name.text[1] - '0'), 0, {}});
    } else if (lexer_.peek().kind == Token::number) {
      if (data_.sets.empty()) fail(name);
      const double weight = lexer_.take().value;
      // Weights serve only to order the members and aren't kept in the model.
      addMember(data_.sets.back().columns, weights_, columnCalled(name.text), weight);
    } else if (lexer_.peek().kind != Token::name) {
      fail(name);
    }
  }

  int takeColumn() {
    Token token = lexer_.take();
    if (token.kind != Token::name) fail(token);
    return columnCalled(token.text);
  }

  int columnCalled(std::string_view name) {
    // Columns are numbered by first appearance, in whatever section, so a name met first in Bounds
    // makes a new column. The arrays below must grow together, or an index would mean different
    // columns in them.
    auto [found, fresh] = columns_.emplace(name, data_.columns);
    if (fresh) {
      ++data_.columns;
      data_.names.columns.emplace_back(name);
      data_.columnType.push_back('C');
      data_.lower.push_back(0);
      data_.upper.push_back(NB_INFINITY);
    }
    return found->second;
  }

  void finish() {
    // What Bounds says of a binary column holds, too, before that section or behind it.
    for (int j = 0; j < data_.columns; ++j) {
      if (data_.columnType[j] != 'B') continue;
      data_.lower[j] = std::max(data_.lower[j], 0.0);
      data_.upper[j] = std::min(data_.upper[j], 1.0);
    }
    // A column listed twice is kept once. The next loop moves its bounds out, so after 2 and 9
    // went to the first entry, a second would get 0 and NB_INFINITY.
    std::vector<bool> seen(data_.columns);
    std::erase_if(data_.semiContinuous, [&](const SemiContinuous& s) {
      bool again = seen[s.column];
      seen[s.column] = true;
      return again;
    });
    for (SemiContinuous& s : data_.semiContinuous) {
      s.lower = std::exchange(data_.lower[s.column], 0);
      s.upper = std::exchange(data_.upper[s.column], NB_INFINITY);
    }
  }

  Lexer lexer_;
  ModelData& data_;
  // The keys view the file's text, which has to stay in memory while the reader works.
  std::unordered_map<std::string_view, int> columns_;
  CodeWriter code_;
  int constraints_ = 0;
  std::vector<double> weights_;  // of the last set's members
};

}  // namespace

}  // namespace karst::nimba

extern "C" int NBreadLPFile(NBmodel* model, const char* file) {
  using namespace karst::nimba;
  // The true goes with what LpReader leaves behind: code for objective and rows, with cost, matrix
  // and rhs not filled in.
  return readModelFile(model, file, true,
                       [](std::string_view text, ModelData& data) { LpReader(text, data).read(); });
}
