/*
 * Runs matrix statements on the entries that the interpreter has stacked: first the targets, then
 * the operands. An operation builds the sets involved, since shapes are counted from their
 * members, and takes its entries off the stack. It then checks kinds and shapes, sees to it that
 * the operands have values, and computes on copies that lie row by row. Results reach the model
 * last, through fixElements and fixVariable, so a wrong use ends the run before a target is
 * written. The numerical work is done by the solver library, except for transposes, products and
 * random values.
 */
#include <algorithm>
#include <chrono>
#include <cmath>

#include "engine/executor/interpreter.h"
#include "links/nimba/nimba.h"
#include "numerics/random.h"

// Linear algebra in statements. An attribute whose set has two index positions is a matrix.

namespace karst {
namespace {

struct Shape {
  int rows = 0, columns = 0;
  bool isSquare() const { return rows == columns && rows > 0; }
  bool operator==(const Shape&) const = default;
};

/// The table that the members of a set fill row by row; 0 x 0 when they leave gaps in it.
Shape shapeOf(KSTTYPE& ks, int set) {
  // A set with another number of index positions also counts as 0 x 0, so callers need not test
  // the dimension first.
  if (dimensionOf(ks, set) != 2) return {};
  const auto tupleOf = [&](int member) {
    std::array<int, 2> tuple;
    tupleOfMember(ks, set, member, tuple);
    return tuple;
  };
  const int members = memberCount(ks, set);
  // A row is as long as the run of first members that share their first index. Members (1,1),
  // (1,2), (2,1), (2,2) give 2 columns, because member 3 starts with another index.
  int columns = 0;
  while (columns < members && tupleOf(columns + 1)[0] == tupleOf(1)[0]) ++columns;
  // An empty set leaves columns at 0 and is turned away here, before the remainder would divide by
  // zero.
  if (columns == 0 || members % columns != 0) return {};
  // Each later member must share its row index with the first member of its row and its column
  // index with the member one row above. With 3 columns, member 6 is compared with members 4 and
  // 3. The set (1,1), (1,2), (2,1), (2,3) fails at member 4, whose column 3 differs from the 2 of
  // member 2.
  for (int member = columns + 1; member <= members; ++member) {
    const auto [row, column] = tupleOf(member);
    const int firstOfRow = member - (member - 1) % columns;
    if (row != tupleOf(firstOfRow)[0] || column != tupleOf(member - columns)[1]) return {};
  }
  return {members / columns, columns};
}

bool isDenseMatrix(KSTTYPE& ks, int set) {
  return dimensionOf(ks, set) == 2 && at(ks, ks.sets.denseMark, set) < 0;
}

// Only the number of members counts, not their indices: the k-th member is the k-th component.
bool isVector(KSTTYPE& ks, int attribute, int length) {
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  return dimensionOf(ks, set) == 1 && memberCount(ks, set) == length;
}

// The status for wrong arguments of a matrix function. EIGEN has no case of its own and takes the
// default.
RunStatus wrongUse(Op op) {
  switch (op) {
    case Op::CHOLESKY:
      return RunStatus::BadCholesky;
    case Op::INVERT:
      return RunStatus::BadInverse;
    case Op::TRANSPOSE:
      return RunStatus::BadTranspose;
    case Op::QRFACTOR:
      return RunStatus::BadQrFactor;
    default:
      return RunStatus::BadEigen;
  }
}

/// The results that a function gives, by place.
std::vector<Shape> resultsOf(Op op, Shape argument) {
  // The order is that of the targets on the left side, and compute() fills the results by the same
  // places. The default serves CHOLESKY and INVERT, whose result has the shape of the argument.
  const auto [m, n] = argument;
  switch (op) {
    case Op::EIGEN:  // values and vectors: their real parts, then the imaginary ones
      return {{n, 1}, {n, n}, {n, 1}, {n, n}};
    case Op::TRANSPOSE:
      return {{n, m}};
    case Op::QRFACTOR:
      return {{m, m}, {m, n}};
    default:
      return {argument};
  }
}

/// The transpose of a matrix that lies row by row, as the matrix does itself.
template <class T>
std::vector<T> transposed(int rows, int columns, std::span<const T> matrix) {
  // The source is read straight through while the target is written in strides of `rows`. A 2 x 3
  // matrix a b c d e f becomes a d b e c f: b, at i = 0 and j = 1, goes to index 1 * 2 + 0 = 2.
  std::vector<T> result(matrix.size());
  for (std::size_t i = 0, from = 0; i < std::size_t(rows); ++i)
    for (std::size_t j = 0; j < std::size_t(columns); ++j) result[j * rows + i] = matrix[from++];
  return result;
}

/// A code of the solver library.
int compute(Op op, Shape shape, const std::vector<double>& a, std::span<std::vector<double>> results) {
  // The results must already have the sizes that resultsOf() gives, because the library writes
  // through bare pointers and can't enlarge them.
  const auto [m, n] = shape;
  double* const first = results[0].data();
  switch (op) {
    case Op::EIGEN:
      // The library takes both parts of the values before both parts of the vectors, whereas the
      // places alternate values and vectors. That is why results 2 and 1 change places here.
      return NBgetEigg(n, 'V', a.data(), first, results[2].data(), results[1].data(), results[3].data(),
                       nullptr, nullptr, nullptr);
    case Op::CHOLESKY:
      return NBgetMatrixCholFactor(n, 'L', a.data(), first, nullptr);
    case Op::INVERT:
      return NBgetMatrixInverse(n, a.data(), first, nullptr);
    case Op::QRFACTOR:
      return NBgetMatrixQRFactor(m, n, a.data(), first, results[1].data(), nullptr);
    default:
      results[0] = transposed(m, n, std::span(a));
      return NB_OK;
  }
}

// Ends the run by an exception. A matrix that isn't positive definite has a status of its own;
// other codes share one and are passed on as the first integer of the message.
[[noreturn]] void failed(int code) {
  const RunStatus status =
      code == NB_ERR_NOT_CONVEX ? RunStatus::NotPositiveDefinite : RunStatus::SolverLibraryFailed;
  throw RunEnd{status, {{code}, {}, {}, "Matrix Routines"}};
}

}  // namespace

// The comparison is exact, without a tolerance: 0.3 facing 0.1 + 0.2 makes the matrix unsymmetric.
// Each pair is looked at once, from below the diagonal.
bool isSymmetric(KSTTYPE& ks, int attribute) {
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  const Shape shape = shapeOf(ks, set);
  if (!isDenseMatrix(ks, set) || !shape.isSquare()) return false;
  const int n = shape.rows;
  const std::vector<double> a = attributeValues(ks, attribute);
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < i; ++j)
      if (a[std::size_t(i) * n + j] != a[std::size_t(j) * n + i]) return false;
  return true;
}

// False when a set isn't dense or the shapes don't fit; the product is then untouched. Otherwise a
// 2 x 3 matrix times a 3 x 2 one needs a 2 x 2 product.
bool multiplyAttributes(KSTTYPE& ks, int product, int left, int right) {
  Shape shapes[3];
  int count = 0;
  for (const int attribute : {product, left, right}) {
    const int set = at(ks, ks.sets.attributeOwner, attribute);
    if (!isDenseMatrix(ks, set)) return false;
    shapes[count++] = shapeOf(ks, set);
  }
  const auto [rows, inner] = shapes[1];
  const int columns = shapes[2].columns;
  if (shapes[0] != Shape{rows, columns} || inner != shapes[2].rows) return false;

  // Both operands are copied and the sum grows in a vector of its own, so the product may be the
  // same attribute as an operand.
  const std::vector<double> a = attributeValues(ks, left), b = attributeValues(ks, right);
  std::vector<double> c(std::size_t(rows) * columns);
  // With k in the middle, the innermost loop runs along one row of b and one of c, which lie side
  // by side in memory. The cells of c start at zero and are complete only when k has run through.
  for (int i = 0; i < rows; ++i)
    for (int k = 0; k < inner; ++k)
      for (int j = 0; j < columns; ++j)
        c[std::size_t(i) * columns + j] += a[std::size_t(i) * inner + k] * b[std::size_t(k) * columns + j];
  fixElements(ks, product, c);
  return true;
}

// Makes a positive seed of a number: -12.7 gives 12, while 0.5 is cut to 0 and so gives 777. The
// cap is applied before the cast, since a double beyond the range of int can't be converted.
int randomSeed(double x) {
  constexpr int ordinary = 777;
  const int seed = static_cast<int>(std::min<double>(std::abs(x), LARGEST_CAPACITY));
  return seed > 0 ? seed : ordinary;
}

/// Builds the sets of the attributes among the last entries.
void Interpreter::buildSetsOf(int count) {
  // The entries stay on the stack; callers take them off afterwards with arguments().
  for (int k = top_ - count; k < top_; ++k)
    if (stack_[k].kind == Kind::Attribute) build(at(ks_, ks_.sets.attributeOwner, stack_[k].reference));
}

// A target of another kind, such as one left out, is passed over and its result dropped. A
// variable takes the first value, so `values` must not be empty for it.
void Interpreter::assign(const Entry& target, std::span<const double> values) {
  if (target.kind == Kind::Attribute)
    fixElements(ks_, target.reference, values);
  else if (target.kind == Kind::Variable)
    fixVariable(ks_, target.reference, values[0]);
}

/// X, Y, ..., err = @INVERSE(A) and its like. The variable at the end is told whether the function failed.
void Interpreter::matrixFunction(Op op, int count) {
  // `count` is the number of targets; the argument lies behind them as one more entry.
  buildSetsOf(count + 1);
  std::span<Entry> targets = arguments(count + 1).first(count);
  // arguments() has lowered top_ by count + 1, so the last entry taken is now at top_ + count. It
  // can be read there as long as nothing is pushed over it.
  const Entry& argument = stack_[top_ + count];
  if (argument.kind == Kind::Text) end(BadTextArithmetic);
  if (argument.kind != Kind::Attribute) end(wrongUse(op));
  const Shape shape = shapeOf(ks_, at(ks_, ks_.sets.attributeOwner, argument.reference));
  const bool takesAny = op == Op::TRANSPOSE || op == Op::QRFACTOR;
  if (shape.rows == 0 || (!takesAny && !shape.isSquare())) end(wrongUse(op));
  if (op == Op::CHOLESKY && !isSymmetric(ks_, argument.reference)) end(BadCholesky);

  // A variable in the last place is the flag and not a result. For L, err = @CHOLESKY(A) only L
  // remains among the targets. TRANSPOSE has no flag, as compute() can't fail for it, and a
  // variable there is refused below as a wrong target.
  const Entry* const flag =
      op != Op::TRANSPOSE && count > 0 && targets.back().kind == Kind::Variable ? &targets.back() : nullptr;
  if (flag != nullptr) targets = targets.first(count - 1);
  const std::vector<Shape> shapes = resultsOf(op, shape);
  // Fewer targets than results are fine; the results without a target are computed and dropped.
  if (targets.size() > shapes.size()) end(wrongUse(op));
  for (std::size_t k = 0; k < targets.size(); ++k) {
    // A target left out keeps its place, so that those behind it still meet the right results.
    if (targets[k].kind == Kind::Missing) continue;
    if (targets[k].kind != Kind::Attribute) end(wrongUse(op));
    if (op != Op::EIGEN && shapeOf(ks_, at(ks_, ks_.sets.attributeOwner, targets[k].reference)) != shapes[k])
      end(wrongUse(op));
  }

  // This may ask the user for values, so it waits until the statement has proved to be well
  // formed. The values are copied only after it.
  needElements(argument.reference);
  std::vector<std::vector<double>> results;
  // Results that nobody asked for get room too, since compute() hands all of them to the library.
  for (const auto& [rows, columns] : shapes) results.emplace_back(std::size_t(rows) * columns);
  const int code = compute(op, shape, attributeValues(ks_, argument.reference), results);
  // The flag becomes 1 on failure and 0 on success. Without a flag a failure ends the run.
  if (flag != nullptr)
    fixVariable(ks_, flag->reference, code != NB_OK);
  else if (code != NB_OK)
    failed(code);
  // Reached with a failure only if there is a flag: the run goes on and the other targets keep
  // what they had.
  if (code != NB_OK) return;
  for (std::size_t k = 0; k < targets.size(); ++k) assign(targets[k], results[k]);
}

/// B, b0, RES, rsq, f, p, var = @REGRESS(Y, X): a line through the origin if b0 isn't asked for.
void Interpreter::regress(int count) {
  buildSetsOf(count + 2);
  const std::span<Entry> targets = arguments(count + 2).first(count);
  // Behind the targets lie Y and then X, both above the lowered top_.
  const Entry &y = stack_[top_ + count], &x = stack_[top_ + count + 1];
  if (x.kind == Kind::Text || y.kind == Kind::Text) end(BadTextArithmetic);
  if (x.kind != Kind::Attribute || y.kind != Kind::Attribute) end(BadRegression);
  // X has a row for each of the n observations and a column for each of the p coefficients. Even a
  // single column needs a set with two index positions, as shapeOf() gives 0 x 0 for others.
  const auto [n, p] = shapeOf(ks_, at(ks_, ks_.sets.attributeOwner, x.reference));
  if (n == 0 || !isVector(ks_, y.reference, n)) end(BadRegression);

  // Places of the targets. From Statistics on, each place takes one number: place 3 takes
  // statistics[0], and place 6 takes statistics[3], the last one.
  enum Place : std::size_t { Coefficients, Intercept, Residuals, Statistics };
  for (std::size_t k = 0; k < targets.size(); ++k) {
    const Entry& target = targets[k];
    const bool isAttribute = target.kind == Kind::Attribute, isVariable = target.kind == Kind::Variable;
    // The coefficients go to a vector of length p or, if there is just one, to a plain variable.
    // The residuals need a vector of length n, and the other places a variable.
    const bool fits = k == Coefficients
                          ? (isVariable && p == 1) || (isAttribute && isVector(ks_, target.reference, p))
                      : k == Residuals ? isAttribute && isVector(ks_, target.reference, n)
                                       : isVariable;
    if (target.kind != Kind::Missing && !fits) end(BadRegression);
  }

  needElements(y.reference);
  needElements(x.reference);
  // The null pointer passed below tells the library to fit no intercept. It depends on the second
  // target being there and not left out.
  const bool withIntercept = targets.size() > Intercept && targets[Intercept].kind != Kind::Missing;
  std::vector<double> coefficients(p), residuals(n);
  double intercept = 0, statistics[4];
  const int code =
      NBregress(n, p, attributeValues(ks_, y.reference).data(), attributeValues(ks_, x.reference).data(),
                coefficients.data(), withIntercept ? &intercept : nullptr, residuals.data(), statistics);
  if (code != NB_OK) failed(code);
  const std::span<const double> results[] = {coefficients, {&intercept, 1}, residuals};
  for (std::size_t k = 0; k < targets.size(); ++k)
    assign(targets[k], k < Statistics ? results[k] : std::span(statistics).subspan(k - Statistics, 1));
}

/// @DETERMINANT(A) in an expression. In the statement D, err = @DETERMINANT(A) the second variable is told
/// whether the function failed, and only the first one is left for the assignment.
void Interpreter::determinant(int attribute) {
  const int set = at(ks_, ks_.sets.attributeOwner, attribute);
  // This also builds the set, so it has to come before the shape is taken.
  needElements(attribute);
  const Shape shape = shapeOf(ks_, set);
  if (!shape.isSquare()) end(BadEigen);
  double value = 0;
  const int code =
      NBgetMatrixDeterminant(shape.rows, attributeValues(ks_, attribute).data(), &value, nullptr);
  // Two entries with a variable on top could also be ordinary operands, so the words around the
  // position must show as well that the equation ends here.
  const bool hasFlag = mode_ == Mode::Statements && top_ - frame_.firstEntry == 2 &&
                       top().kind == Kind::Variable && words_[position - 1] == static_cast<int>(Op::SUB) &&
                       endsEquation(words_, position + 1, frame_.last);
  if (hasFlag)
    fixVariable(ks_, arguments(1)[0].reference, code != NB_OK);
  else if (code != NB_OK)
    failed(code);
  // Also pushed when the flag reports a failure, because the assignment that follows needs its
  // right side.
  push(value);
}

/// A = @MTXMUL(B, C)
void Interpreter::multiplyMatrices() {
  // Everything in the frame is counted, so that a wrong number of operands shows up in the check
  // below.
  const int count = top_ - frame_.firstEntry;
  buildSetsOf(count);
  const std::span<Entry> e = arguments(count);
  const auto isAttribute = [](const Entry& entry) { return entry.kind == Kind::Attribute; };
  // Starts at 1 because the product, entry 0, needs no values beforehand.
  for (int k = 1; k < count; ++k)
    if (isAttribute(e[k])) needElements(e[k].reference);
  // The order matters: the count guards e[2], and the kinds must be right before the references
  // are used as attributes.
  if (count != 3 || !std::all_of(e.begin(), e.end(), isAttribute) ||
      !multiplyAttributes(ks_, e[0].reference, e[1].reference, e[2].reference))
    end(BadProduct);
}

/// X = @QRAND([seed])
void Interpreter::fillRandomly(int seeds) {
  if (top_ - frame_.firstEntry != seeds + 1) end(RandomHasOneTarget);
  buildSetsOf(seeds + 1);
  const std::span<Entry> e = arguments(seeds + 1);
  // An undetermined seed brings its own error, which is raised before the kind is found fault
  // with.
  if (seeds == 1 && e[1].kind == Kind::Undetermined) raise(e[1]);
  if (seeds == 1 && !isNumber(e[1])) end(BadCalcStatement);
  if (e[0].kind != Kind::Attribute) end(RandomNeedsAttribute);
  const int set = at(ks_, ks_.sets.attributeOwner, e[0].reference);
  if (at(ks_, ks_.sets.denseMark, set) >= 0) end(RandomNeedsDenseSet);
  if (dimensionOf(ks_, set) != 2) end(BadCalcStatement);

  const auto [rows, columns] = shapeOf(ks_, set);
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  // Without a seed the clock gives one, in milliseconds and reduced to the range that randomSeed()
  // keeps.
  std::int32_t state = randomSeed(
      seeds == 1
          ? e[1].value
          : double(std::chrono::duration_cast<std::chrono::milliseconds>(now).count() % LARGEST_CAPACITY));
  std::vector<double> values(std::size_t(rows) * columns);
  // An empty set has the shape 0 x 0 and nothing to draw.
  if (rows > 0) fillStratified(rows, columns, values, state);
  fixElements(ks_, e[0].reference, values);
}

}  // namespace karst
