/*
 * Turns the lists of tokens, operations and grammar rules, pulled in as macros, into three tables:
 * TOKENS by token number, TRANSITIONS by state and token, and SPELLINGS, a tree of the token texts
 * built from TOKENS. The functions at the end only look things up in them. In all of them 0 means
 * nothing: no token, no state, no node.
 */
#include "engine/compiler/token_table.h"

#include <array>
#include <tuple>
#include <vector>

#include "engine/compiler/grammar_states.h"

namespace karst {
namespace {

constexpr auto buildTokens() {
  std::array<TokenInfo, LAST_TOKEN + 1> table{};
  constexpr int N = -1;
  constexpr bool Model = true, Elsewhere = false;
  // Operations by name, with None for tokens that have no operation of their own.
  struct Operations {
    int None = TokenInfo::NO_OPERATION;
// Each operation becomes a member that holds its code, so an entry of tokens.def can name it and a
// misspelled name doesn't compile.
#define OPERATION(identifier, code, ...) int identifier = code;
#include "engine/compiler/operations.def"
#undef OPERATION
  };
  constexpr Operations operations;
  const auto add = [&](int number, const TokenInfo& token) {
    // The table is built at compile time, where reaching a throw stops the compilation.
    if (!table[number].text.empty()) throw "two tokens have the same number";
    table[number] = token;
  };
#define TOKEN(identifier, number, text, operation, arguments, where) \
  add(number, {text, operations.operation, arguments, where});
#include "engine/compiler/tokens.def"
#undef TOKEN
  // Numbers without gaps are needed by buildTree, which looks at the first character of every
  // text.
  for (int number = 1; number <= LAST_TOKEN; ++number)
    if (table[number].text.empty()) throw "a number without a token";
  return table;
}

constexpr std::array TOKENS = buildTokens();

class Grammar {
 public:
  // The rules take effect in the order of grammar.inc: a later GO replaces an earlier entry for
  // the same state and token.
  constexpr Grammar() {
    using enum Token;
    constexpr std::array NumericFunctions{
#define FUNCTION(name, ...) name,
#define FUNCTION_SHARING FUNCTION
#define FUNCTION_APART(...)
#include "numerics/functions.def"
#undef FUNCTION
#undef FUNCTION_SHARING
#undef FUNCTION_APART
    };
    constexpr std::array Charts{
#define CHART_STATEMENT(name, ...) name,
#include "engine/charts/charts.def"
#undef CHART_STATEMENT
    };
#define GROUP(name, ...) constexpr std::tuple name{__VA_ARGS__};
#define STATE(...)
#define GO(state, next, ...) add(grammar::state, grammar::next, __VA_ARGS__);
// Copies the row as it is at this point, so the rules of the other state must come first. The
// tokens listed behind it are then taken out again by setting them to 0.
#define AS(state, other, ...)                    \
  next_[grammar::state] = next_[grammar::other]; \
  __VA_OPT__(add(grammar::state, 0, __VA_ARGS__);)
#include "engine/compiler/grammar.inc"
#undef GROUP
#undef STATE
#undef GO
#undef AS
  }

  constexpr int next(int state, Token token) const {
    return next_[state][static_cast<int>(token)];
  }

 private:
  constexpr void addOne(int state, int next, Token token) {
    // State numbers must stay below 256: 256 would be stored as 0, which forbids the token.
    next_[state][static_cast<int>(token)] = static_cast<std::uint8_t>(next);
  }
  template <class Group>
  constexpr void addOne(int state, int next, const Group& group) {
    // A group may contain other groups; each item goes through add again until single tokens are
    // left.
    std::apply([&](const auto&... items) { add(state, next, items...); }, group);
  }
  template <class... Items>
  constexpr void add(int state, int next, const Items&... items) {
    (addOne(state, next, items), ...);
  }

  std::array<std::array<std::uint8_t, LAST_TOKEN + 1>, grammar::behindLast> next_{};
};

const Grammar TRANSITIONS;

// All texts as one trie: node 0 is the root, each node knows its first child and its next sibling.
struct SpellingNode {
  char character;
  short token = 0;
  // 0 can mean "none" because the root is nobody's child or sibling.
  short firstChild = 0;
  short sibling = 0;
};

int childOf(const std::vector<SpellingNode>& tree, int node, char character) {
  int child = tree[node].firstChild;
  while (child != 0 && tree[child].character != character) child = tree[child].sibling;
  return child;
}

std::vector<SpellingNode> buildTree() {
  std::vector<SpellingNode> tree(1);
  for (int number = 1; number <= LAST_TOKEN; ++number) {
    const std::string_view text = TOKENS[number].text;
    // These tokens stay out of the tree, so they can't be found by their spelling.
    if (text[0] == '!') continue;
    int node = 0;
    for (char character : text) {
      int child = childOf(tree, node, character);
      if (child == 0) {
        child = static_cast<int>(tree.size());
        // The new node goes in front of its siblings. After AB, with A as node 1 and B as node 2,
        // the text AC adds C as node 3 with sibling 2, and 3 becomes the first child of A.
        tree.push_back({character, 0, 0, tree[node].firstChild});
        tree[node].firstChild = static_cast<short>(child);
      }
      node = child;
    }
    tree[node].token = static_cast<short>(number);
  }
  return tree;
}

const std::vector<SpellingNode> SPELLINGS = buildTree();

}  // namespace

const TokenInfo& infoOf(Token token) {
  return TOKENS[static_cast<int>(token)];
}

// Compares token numbers, so whatever is numbered from NONZ to CLASS counts as missing.
bool isBuilt(Token token) {
  // Not implemented.
  constexpr struct {
    Token first, last;
  } missing[] = {
      {Token::NONZ, Token::CLASS},
  };
  for (const auto& range : missing)
    if (token >= range.first && token <= range.last) return false;
  return true;
}

int nextState(int state, Token token) {
  return state < 1 || state >= grammar::behindLast ? 0 : TRANSITIONS.next(state, token);
}

bool TokenSpelling::step(char upperCased) {
  // A failed step leads back to the root, where the next one would begin a new text; callers must
  // stop at the first false.
  node_ = childOf(SPELLINGS, node_, upperCased);
  return node_ != 0;
}

Token TokenSpelling::token() const {
  return static_cast<Token>(SPELLINGS[node_].token);
}

}  // namespace karst
