#include "engine/compiler/token_table.h"

#include <array>
#include <vector>

namespace karst {
namespace {

constexpr auto buildTokens() {
  std::array<TokenInfo, LAST_TOKEN + 1> table{};
  constexpr int N = -1;
  constexpr bool Model = true, Elsewhere = false;
  // Operations by name, with None for tokens that have no operation of their own.
  struct Operations {
    int None = TokenInfo::NO_OPERATION;
#define OPERATION(identifier, code, name, operands, takes, leaves, thread) int identifier = code;
#include "engine/compiler/operations.def"
#undef OPERATION
  };
  constexpr Operations operations;
#define TOKEN(identifier, number, text, operation, arguments, where) \
  table[number] = {text, operations.operation, arguments, where};
#include "engine/compiler/tokens.def"
#undef TOKEN
  return table;
}

constexpr std::array tokens = buildTokens();

class Grammar {
 public:
  constexpr Grammar() {
    using enum Token;
#define GROUP(name, ...) constexpr std::array name{__VA_ARGS__};
#define GO(state, next, ...) add(state, next, __VA_ARGS__);
#include "engine/compiler/grammar.inc"
#undef GROUP
#undef GO
  }

  constexpr int next(int state, Token token) const {
    return next_[state][static_cast<int>(token)];
  }

 private:
  constexpr void addOne(int state, int next, Token token) {
    next_[state][static_cast<int>(token)] = static_cast<std::uint8_t>(next);
  }
  template <std::size_t n>
  constexpr void addOne(int state, int next, const std::array<Token, n>& group) {
    for (Token token : group) addOne(state, next, token);
  }
  template <class... Items>
  constexpr void add(int state, int next, const Items&... items) {
    (addOne(state, next, items), ...);
  }

  std::array<std::array<std::uint8_t, LAST_TOKEN + 1>, LAST_STATE + 1> next_{};
};

const Grammar grammar;

// All texts as one tree: node 0 is the start, each node knows its first child and the next child of its
// parent.
struct SpellingNode {
  char character;
  short token = 0;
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
    const std::string_view text = tokens[number].text;
    if (text[0] == '!') continue;
    int node = 0;
    for (char character : text) {
      int child = childOf(tree, node, character);
      if (child == 0) {
        child = static_cast<int>(tree.size());
        tree.push_back({character, 0, 0, tree[node].firstChild});
        tree[node].firstChild = static_cast<short>(child);
      }
      node = child;
    }
    tree[node].token = static_cast<short>(number);
  }
  return tree;
}

const std::vector<SpellingNode> spellings = buildTree();

}  // namespace

const TokenInfo& infoOf(Token token) {
  return tokens[static_cast<int>(token)];
}

int nextState(int state, Token token) {
  return state < 1 || state > LAST_STATE ? 0 : grammar.next(state, token);
}

bool TokenSpelling::step(char upperCased) {
  node_ = childOf(spellings, node_, upperCased);
  return node_ != 0;
}

Token TokenSpelling::token() const {
  return static_cast<Token>(spellings[node_].token);
}

}  // namespace karst
