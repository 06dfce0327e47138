// Reads the LP text format: objective, constraints, bounds, column types and special sets in algebraic
// notation.
#include <algorithm>
#include <array>
#include <charconv>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "links/nimba/files/lp_vocabulary.h"
#include "links/nimba/files/model_files.h"

namespace karst::nimba {

namespace {

using Section = LpSection;

struct Token {
  enum Kind { finished, number, name, symbol, relation, section } kind = finished;
  std::string_view text;
  double value = 0;
  char sign = 0;  // the symbol, or '<', '=' or '>'
  Section begins{};
  int line = 0;

  bool is(char c) const { return kind == symbol && sign == c; }
};

class Lexer {
 public:
  explicit Lexer(std::string_view text) : text_(text) {
    for (Token& token : ahead_) token = scan();
  }

  const Token& peek(int distance = 0) const { return ahead_[distance]; }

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
    bool first = std::exchange(lineStart_, false);
    char c = text_[at_];
    if ((c >= '0' && c <= '9') || c == '.') return scanNumber(token);
    if (c == '<' || c == '>' || c == '=') return scanRelation(token);
    if (!isLpNameCharacter(c)) {
      token.kind = Token::symbol;
      token.sign = c;
      ++at_;
      return token;
    }
    if (first && scanKeyword(token)) return token;
    size_t end = at_;
    while (end < text_.size() && isLpNameCharacter(text_[end])) ++end;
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
    auto [end, error] = std::from_chars(text_.data() + at_, text_.data() + text_.size(), token.value);
    if (error != std::errc()) throw FileMistake{line_};
    token.kind = Token::number;
    at_ = end - text_.data();
    return token;
  }

  Token scanRelation(Token token) {
    token.kind = Token::relation;
    token.sign = '=';
    for (; at_ < text_.size() && (text_[at_] == '<' || text_[at_] == '>' || text_[at_] == '='); ++at_)
      if (text_[at_] != '=') token.sign = text_[at_];
    return token;
  }

  bool scanKeyword(Token& token) {
    for (const LpKeyword& keyword : LP_KEYWORDS) {
      std::string_view name = keyword.name;
      size_t end = at_, k = 0;
      for (; k < name.size() && end < text_.size(); ++k) {
        if (name[k] == ' ') {
          size_t next = text_.find_first_not_of(" \t", end);
          if (next == end || next == text_.npos) break;
          end = next;
        } else if (sameWord(text_.substr(end, 1), name.substr(k, 1))) {
          ++end;
        } else {
          break;
        }
      }
      if (k < name.size() || (end < text_.size() && isLpNameCharacter(text_[end]))) continue;
      size_t next = text_.find_first_not_of(" \t", end);
      if (next != text_.npos && text_[next] == ':') continue;
      token.kind = Token::section;
      token.begins = keyword.section;
      at_ = end;
      return true;
    }
    return false;
  }

  std::string_view text_;
  size_t at_ = 0;
  int line_ = 1;
  bool lineStart_ = true;
  std::array<Token, 4> ahead_;
};

class LpReader {
 public:
  LpReader(std::string_view text, ModelData& data) : lexer_(text), data_(data) {}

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
      if (token.begins == Section::end) break;
      while (lexer_.peek().kind != Token::section) readStatement(token.begins);
    }
    finish();
  }

 private:
  struct Term {
    int row, column;
    double coefficient;
  };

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
        if (char& type = data_.columnType[takeColumn()]; type != 'B') type = 'I';
        return;
      case Section::binaries:
        data_.columnType[takeColumn()] = 'B';
        return;
      case Section::semiContinuous:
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
    data_.constant = readExpression(-1);
  }

  // label: low <= expression <= high, or with one limit only.
  void readConstraint() {
    int row = data_.rows++;
    std::string_view label = takeLabel();
    data_.names.rows.push_back(label.empty() ? "R" + std::to_string(row + 1) : std::string(label));
    char before = 0;
    double first = 0;
    if (limitAhead()) {
      first = takeLimit();
      before = takeRelation();
    }
    double constant = readExpression(row);
    char type = 0;
    double rhs = 0;
    if (!before || lexer_.peek().kind == Token::relation) {
      type = takeRelation();
      rhs = takeLimit() - constant;
    }
    if (before) {
      first -= constant;
      before = before == '<' ? '>' : before == '>' ? '<' : '=';  // as seen from the expression
      if (!type) {
        type = before, rhs = first;
      } else {
        if (type == '=' || before == '=' || type == before) fail();
        ranges_.push_back({row, type == '<' ? first : rhs, type == '<' ? rhs : first});
      }
    }
    data_.rowType.push_back(type == '<' ? 'L' : type == '>' ? 'G' : 'E');
    data_.rhs.push_back(rhs);
  }

  // Adds the row's terms and returns its constant.
  double readExpression(int row) {
    double constant = 0;
    for (bool first = true;; first = false) {
      bool signs = false;
      double factor = takeSigns(signs);
      const Token& next = lexer_.peek();
      if (next.is('[')) {
        readQuadratic(row, factor);
      } else if (next.kind == Token::number || next.kind == Token::name) {
        if (!first && !signs) return constant;
        if (takeFactor(factor) || (lexer_.peek().kind == Token::name && !lexer_.peek(1).is(':')))
          terms_.push_back({row, takeColumn(), factor});
        else
          constant += factor;
      } else if (signs) {
        fail();
      } else {
        return constant;
      }
    }
  }

  double takeSigns(bool& any) {
    double sign = 1;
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
  void readQuadratic(int row, double factor) {
    lexer_.take();
    size_t begin = data_.quadratic.size();
    while (!lexer_.peek().is(']')) {
      bool signs = false;
      double coefficient = factor * takeSigns(signs);
      takeFactor(coefficient);
      int first = takeColumn(), second = first;
      Token joint = lexer_.take();
      if (joint.is('^')) {
        if (lexer_.take().value != 2) fail(joint);
      } else if (joint.is('*')) {
        second = takeColumn();
      } else {
        fail(joint);
      }
      data_.quadratic.push_back({row, std::min(first, second), std::max(first, second),
                                 first == second ? 2 * coefficient : coefficient});
    }
    lexer_.take();
    if (!lexer_.peek().is('/')) return;
    lexer_.take();
    Token divisor = lexer_.take();
    if (divisor.kind != Token::number || divisor.value == 0) fail(divisor);
    for (size_t k = begin; k < data_.quadratic.size(); ++k) data_.quadratic[k].coefficient /= divisor.value;
  }

  bool isInfinityWord(const Token& token) const {
    return token.kind == Token::name && (sameWord(token.text, "INF") || sameWord(token.text, "INFINITY"));
  }

  // A number, with or without signs, that a relation follows.
  bool limitAhead() const {
    int at = 0;
    while (at < 2 && (lexer_.peek(at).is('+') || lexer_.peek(at).is('-'))) ++at;
    return (lexer_.peek(at).kind == Token::number || isInfinityWord(lexer_.peek(at))) &&
           lexer_.peek(at + 1).kind == Token::relation;
  }

  double takeLimit() {
    bool signs = false;
    double sign = takeSigns(signs);
    Token token = lexer_.take();
    if (isInfinityWord(token)) return sign * NB_INFINITY;
    if (token.kind != Token::number) fail(token);
    return sign * (isInfinite(token.value) ? NB_INFINITY : token.value);
  }

  char takeRelation() {
    Token token = lexer_.take();
    if (token.kind != Token::relation) fail(token);
    return token.sign;
  }

  void readBound() {
    if (limitAhead()) {
      double limit = takeLimit();
      char relation = takeRelation();
      int column = takeColumn();
      setBound(column, relation == '<' ? '>' : relation == '>' ? '<' : '=', limit);
      if (lexer_.peek().kind != Token::relation) return;
      relation = takeRelation();
      setBound(column, relation, takeLimit());
      return;
    }
    int column = takeColumn();
    if (lexer_.peek().kind == Token::name && sameWord(lexer_.peek().text, "FREE")) {
      lexer_.take();
      data_.lower[column] = -NB_INFINITY, data_.upper[column] = NB_INFINITY;
      return;
    }
    char relation = takeRelation();
    setBound(column, relation, takeLimit());
  }

  void setBound(int column, char relation, double limit) {
    if (relation != '<') data_.lower[column] = limit;
    if (relation != '>') data_.upper[column] = limit;
  }

  // label: S1 :: x : 1 y : 2, one part at a time.
  void readSetPart() {
    Token name = lexer_.take();
    if (name.kind != Token::name || !lexer_.take().is(':')) fail(name);
    if (lexer_.peek().is(':')) {
      lexer_.take();
      bool known =
          name.text.size() == 2 && (name.text[0] | 0x20) == 's' && name.text[1] >= '1' && name.text[1] <= '3';
      if (!known) fail(name);
      closeSet();
      data_.sets.push_back({char(name.text[1] - '0'), 0, {}});
    } else if (lexer_.peek().kind == Token::number) {
      if (data_.sets.empty()) fail(name);
      weights_.emplace_back(lexer_.take().value, columnCalled(name.text));
    } else if (lexer_.peek().kind != Token::name) {
      fail(name);
    }
  }

  void closeSet() {
    std::stable_sort(weights_.begin(), weights_.end(), [](auto& a, auto& b) { return a.first < b.first; });
    for (auto& [weight, column] : weights_) data_.sets.back().columns.push_back(column);
    weights_.clear();
  }

  int takeColumn() {
    Token token = lexer_.take();
    if (token.kind != Token::name) fail(token);
    return columnCalled(token.text);
  }

  int columnCalled(std::string_view name) {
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
    closeSet();
    // What Bounds says of a binary column holds, too, before that section or behind it.
    for (int j = 0; j < data_.columns; ++j) {
      if (data_.columnType[j] != 'B') continue;
      data_.lower[j] = std::max(data_.lower[j], 0.0);
      data_.upper[j] = std::min(data_.upper[j], 1.0);
    }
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
    buildMatrix();
    sumQuadratic();
    loadRanges(data_, ranges_);
  }

  // Sorts the terms into columns; a name may occur more than once in a row.
  void buildMatrix() {
    data_.cost.resize(data_.columns);
    std::vector<size_t> next(data_.columns + 1);
    for (const Term& term : terms_) ++next[term.column + 1];
    for (int j = 0; j < data_.columns; ++j) next[j + 1] += next[j];
    std::vector<const Term*> sorted(terms_.size());
    for (const Term& term : terms_) sorted[next[term.column]++] = &term;
    SparseMatrix& matrix = data_.matrix;
    size_t k = 0;
    for (int j = 0; j < data_.columns; ++j) {
      while (k < sorted.size() && sorted[k]->column == j) {
        int row = sorted[k]->row;
        double sum = 0;
        for (; k < sorted.size() && sorted[k]->column == j && sorted[k]->row == row; ++k)
          sum += sorted[k]->coefficient;
        if (row < 0) {
          data_.cost[j] = sum;
        } else if (sum != 0) {
          matrix.row.push_back(row);
          matrix.value.push_back(sum);
        }
      }
      matrix.start.push_back(int(matrix.row.size()));
    }
  }

  void sumQuadratic() {
    auto key = [](const QuadraticTerm& t) { return std::tuple(t.row, t.column1, t.column2); };
    auto& terms = data_.quadratic;
    std::stable_sort(terms.begin(), terms.end(), [&](auto& a, auto& b) { return key(a) < key(b); });
    size_t kept = 0;
    for (const QuadraticTerm& term : terms) {
      if (kept > 0 && key(terms[kept - 1]) == key(term))
        terms[kept - 1].coefficient += term.coefficient;
      else
        terms[kept++] = term;
    }
    terms.resize(kept);
    std::erase_if(terms, [](const QuadraticTerm& t) { return t.coefficient == 0; });
  }

  Lexer lexer_;
  ModelData& data_;
  std::unordered_map<std::string_view, int> columns_;
  std::vector<Term> terms_;  // by row
  std::vector<RowRange> ranges_;
  std::vector<std::pair<double, int>> weights_;
};

}  // namespace

}  // namespace karst::nimba

extern "C" int NBreadLPFile(NBmodel* model, const char* file) {
  using namespace karst::nimba;
  return readModelFile(model, file, false,
                       [](std::string_view text, ModelData& data) { LpReader(text, data).read(); });
}
