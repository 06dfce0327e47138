/*
 * Answers a host's questions about a model: names, values, set members, chart labels and the tree
 * of objects; LINKTOKARN also sets single items of the state. A host usually turns a name into a
 * number first and passes that number to the calls that fill its buffers. An attribute leads
 * through attributeOwner to its set, whose members give its length and labels. Lists of names lie
 * end to end in one buffer, each closed by a NUL, and the size handed back tells how much room all
 * of them need.
 */
#include <array>
#include <cmath>
#include <cstring>

#include "engine/compiler/compiler.h"
#include "engine/entry_points/arguments.h"
#include "engine/host_view/host_view.h"
#include "engine/kernel/kernel.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

// The exported names with which a host reads a model.

using karst::copyEndedText, karst::isTrue, karst::KSTTYPE, karst::logical, karst::NameTable, karst::of,
    karst::Symbol;

namespace {

// The bytes of one stored name, which also limit how much of a host's name is read.
constexpr int NAME_WIDTH = sizeof(karst::Name);

/// The whole stored name with its blanks; another number changes nothing but the length.
void copyName(KSTTYPE& ks, const NameTable& table, int number, char* name, int width, int* length) {
  *length = 0;
  if (number < 1 || number > table.names.count) return;
  // No NUL is added. The length set below isn't limited by width, so a length greater than width
  // tells the host that its name was cut.
  std::copy_n(karst::at(ks, table.names, number).text, std::clamp(width, 0, NAME_WIDTH), name);
  *length = static_cast<int>(karst::nameAt(ks, table, number).size());
}

/// A name that ends with a NUL, or is as long as names can be.
std::string_view nameOf(const char* name) {
  // A null name becomes an empty one. At most NAME_WIDTH bytes are read, so a name of full length
  // needs no NUL.
  return {karst::given(name), strnlen(karst::given(name), NAME_WIDTH)};
}

/// The number of a name if it stands for this kind of object, else 0.
int numberOf(KSTTYPE& ks, const char* name, Symbol kind) {
  int number = 0;
  // findSymbol may also set the number for a name of another kind, so it counts only when the kind
  // agrees: the name of a set gives 0 when a row is wanted.
  return karst::findSymbol(ks, nameOf(name), number) == kind ? number : 0;
}
int numberIn(KSTTYPE& ks, const NameTable& table, const char* name) {
  // An empty table answers 0 without a search.
  return table.names.count == 0 ? 0 : karst::findName(ks, table, nameOf(name));
}

/// Fills a host's buffer with texts that each end with a NUL. What doesn't fit is only counted.
class TextList {
 public:
  // The buffer stays the host's. With a room of 0 or less nothing is written, but the size is
  // still counted.
  TextList(char* buffer, int room) : buffer_(buffer), room_(room) {}
  void add(std::string_view text) {
    for (const char character : text) put(character);
    put('\0');
  }
  int size() const { return size_; }
  bool fits() const { return size_ <= room_; }

 private:
  void put(char character) {
    // With room for 5, the texts "ab" and "cd" store a, b, NUL, c, d. The last NUL is only
    // counted, so size() is 6 and fits() is false.
    if (size_ < room_) buffer_[size_] = character;
    ++size_;
  }

  char* const buffer_;
  const int room_;
  int size_ = 0;
};

using Elements = std::vector<karst::ShownElement>;

/// False when the buffer is too small; `size` becomes what all names need.
bool copyNames(KSTTYPE& ks, const Elements& elements, std::string (*nameAt)(KSTTYPE&, int), char* buffer,
               int* size, int* count) {
  // The old value of size is the room, so it must be read before the needed size replaces it.
  TextList names(buffer, *size);
  // Size and count are set even when the names don't fit, so the host can call again with a buffer
  // of the size it got.
  for (const karst::ShownElement& element : elements) names.add(nameAt(ks, element.place));
  *size = names.size();
  *count = static_cast<int>(elements.size());
  return names.fits();
}

void copyValues(const Elements& elements, double* values, int* count) {
  constexpr double noSign = 0.0;  // added, it makes 0 of -0
  // There is no size to check against: the host's array needs one double for each shown element.
  std::ranges::transform(elements, values, [](const auto& element) { return element.value + noSign; });
  *count = static_cast<int>(elements.size());
}

/// Copies a list of labels if there is room for all; returns its size.
int copyLabels(const std::string& labels, int room, char* buffer) {
  const int size = static_cast<int>(labels.size());
  // All or nothing, unlike TextList: labels that don't fit leave the buffer untouched, and the
  // returned size is then greater than the room.
  if (size <= room) std::ranges::copy(labels, buffer);
  return size;
}

bool isRowName(KSTTYPE& ks, int number) {
  // Numbers start at 1, so the 0 that numberOf gives for an unknown name is refused here too.
  return number >= 1 && number <= ks.rows.names.names.count;
}
bool isAttribute(KSTTYPE& ks, int number) {
  return number >= 1 && number <= ks.sets.attributeNames.names.count;
}
bool isSet(KSTTYPE& ks, int number) {
  return number >= 1 && number <= ks.sets.setNames.names.count;
}

}  // namespace

// --- names by number

void GETSETNAME(KarstPool*, KarstState* state, const int* number, char* name, int width, int* length) {
  copyName(of(state), of(state).sets.setNames, *number, name, width, length);
}
void GTATTR(KarstPool*, KarstState* state, const int* number, char* name, int width, int* length) {
  copyName(of(state), of(state).sets.attributeNames, *number, name, width, length);
}
void GTSCLR(KarstPool*, KarstState* state, const int* number, char* name, int width, int* length) {
  copyName(of(state), of(state).vars.names, *number, name, width, length);
}
void GTROWN(KarstPool*, KarstState* state, const int* number, char* name, int width, int* length) {
  copyName(of(state), of(state).rows.names, *number, name, width, length);
}

// --- rows and attributes with their elements

int GETROWLENGTH(KarstPool*, KarstState* state, const char* name, int, int* number) {
  *number = numberOf(of(state), name, Symbol::Row);
  // The number set above is what GETROWNAMES and GETROWVALUES take. It also tells an unknown name,
  // with number 0, from a known one without rows.
  return *number == 0 ? 0 : static_cast<int>(karst::rowsOfName(of(state), *number).size());
}
void GETROWNAMES(KarstPool*, KarstState* state, const int* number, char* const* buffer, int* size,
                 const int* relevant, int* count, int* status) {
  enum { Done = 0, NoRow = 1, BufferTooSmall = 2 };
  *count = 0;
  *status = NoRow;
  // Status and count already hold the answer for an unknown row; size and buffer stay as they
  // were.
  if (!isRowName(of(state), *number)) return;
  const Elements rows = karst::shownRows(of(state), *number, isTrue(relevant));
  *status = copyNames(of(state), rows, karst::nameOfRow, *buffer, size, count) ? Done : BufferTooSmall;
}
void GETROWVALUES(KarstPool*, KarstState* state, const int* number, const int* relevant, int* count,
                  double* values, int* status) {
  *count = 0;
  *status = !isRowName(of(state), *number);
  // For an unknown row the status is 1, the count stays 0 and no value is written.
  if (*status == 0) copyValues(karst::shownRows(of(state), *number, isTrue(relevant)), values, count);
}

int GETATTRLENGTH(KarstPool*, KarstState* state, const char* name, int, int* number) {
  *number = numberOf(of(state), name, Symbol::Attribute);
  // An attribute has one element for each member of the set that owns it, so the set's member
  // count is its length.
  return *number == 0
             ? 0
             : karst::memberCount(of(state), karst::at(of(state), of(state).sets.attributeOwner, *number));
}
void GETATTRNAMES(KarstPool*, KarstState* state, const int* number, char* const* buffer, int* size,
                  const int* relevant, int* count, int* status) {
  // Status 1 means only that the buffer was too small; size then holds the room needed.
  const Elements elements = karst::shownVariables(of(state), *number, isTrue(relevant));
  *status = !copyNames(of(state), elements, karst::nameOfVariable, *buffer, size, count);
}
void GETATTRVALUES(KarstPool*, KarstState* state, const int* number, const int* relevant, int* count,
                   double* values, int* status) {
  copyValues(karst::shownVariables(of(state), *number, isTrue(relevant)), values, count);
  *status = 0;
}
int GETVARPRIMAL(KarstState* state, const char* name, int, double* values) {
  enum { Done = 0, NoVariable = 1, NoValues = 2 };
  KSTTYPE& ks = of(state);
  const int variable = numberOf(ks, name, Symbol::Variable),
            attribute = numberOf(ks, name, Symbol::Attribute);
  // A name stands for one kind of object, so at most one of the two numbers is nonzero, and a sum
  // of 0 means neither was found.
  if (variable + attribute == 0) return NoVariable;
  const bool searched = ks.solver.type == karst::SOLVER_GLOBAL || ks.solver.type == karst::SOLVER_BRANCHING ||
                        ks.solver.type == karst::SOLVER_BRANCH_PRICE;
  // An objective at or beyond infinity, with either sign, counts as no solution. The host's array
  // is then left alone.
  if (!searched || std::abs(ks.solver.objective) >= ks.run.infinity) return NoValues;
  // A scalar variable fills one place, an attribute one place for each of its elements, in the
  // order of shownVariables.
  if (variable != 0)
    *values = karst::at(ks, ks.vars.variableValue, variable);
  else
    for (const auto& element : karst::shownVariables(ks, attribute, false)) *values++ = element.value;
  return Done;
}
int GETSCALARCLASS(KarstPool*, KarstState* state, const char* name, int) {
  const int variable = numberOf(of(state), name, Symbol::Variable);
  // The -1 stands for a name that isn't a scalar variable; otherwise the stored status is returned
  // as it is.
  return variable == 0 ? -1 : karst::at(of(state), of(state).vars.variableStatus, variable);
}

// --- sets and labels

int GETSETINDEX(KarstPool*, KarstState* state, const char* name, int) {
  return numberIn(of(state), of(state).sets.setNames, name);
}
int GETSETLENGTH(KarstPool*, KarstState* state, const int* set) {
  // An unknown set and an empty one both give 0.
  return isSet(of(state), *set) ? karst::memberCount(of(state), *set) : 0;
}
void GETSETMEMBERNAME(KarstPool*, KarstState* state, const int* set, const int* member, int* size,
                      char* buffer, int) {
  constexpr int noRoom = 3;  // for more than the brackets of a tuple
  KSTTYPE& ks = of(state);
  // The set is tested first, because memberCount may be asked only for a set that exists.
  const bool known = isSet(ks, *set) && *member >= 1 && *member <= karst::memberCount(ks, *set);
  std::string name = known ? karst::nameOfMember(ks, *set, *member) : "";
  // One place is kept for the NUL: a size of 8 leaves 7 characters. A size of 0 or less leaves
  // none.
  name.resize(std::min<std::size_t>(name.size(), std::max(*size, 1) - 1));
  if (known && !karst::isPrimitive(ks, *set)) {
    if (*size <= noRoom) name.clear();
    // A cut may fall right after a comma. With size 4 the tuple "(A,B)" is cut to "(A,", which
    // becomes "(A", and the size handed back is 2.
    if (name.ends_with(',')) name.pop_back();
  }
  // The copy returns the place after the last character, where the NUL goes. The size set below
  // doesn't count that NUL.
  if (*size > 0) *std::ranges::copy(name, buffer).out = '\0';
  *size = static_cast<int>(name.size());
}
int GETATTRINDEX(KarstPool*, KarstState* state, const char* name, int) {
  return numberIn(of(state), of(state).sets.attributeNames, name);
}
int GETATTRSET(KarstPool*, KarstState* state, const char* name, int) {
  const int attribute = numberIn(of(state), of(state).sets.attributeNames, name);
  return attribute == 0 ? 0 : karst::at(of(state), of(state).sets.attributeOwner, attribute);
}
int GETNODELABELS(KarstPool*, KarstState* state, const int* chart, const int* attributes, const int* size,
                  char* buffer, int, int* count) {
  constexpr int arcs = 6;
  KSTTYPE& ks = of(state);
  *count = 0;
  const int used = *chart == arcs ? 4 : 2;
  // All attribute numbers must be valid before setOf uses them to read attributeOwner.
  if (!std::all_of(attributes, attributes + used, [&](int a) { return isAttribute(ks, a); })) return 0;
  const auto setOf = [&](int attribute) { return karst::at(ks, ks.sets.attributeOwner, attribute); };
  const int set = setOf(attributes[0]);
  // The labels come from one set, so all the attributes of a chart must belong to it.
  if (!std::all_of(attributes, attributes + used, [&](int a) { return setOf(a) == set; })) return 0;
  if (*chart == arcs && karst::dimensionOf(ks, set) != 2) return 0;
  const std::string labels = *chart == arcs ? karst::arcLabels(ks, set) : karst::memberLabels(ks, set);
  const int needed = copyLabels(labels, *size, buffer);
  // The count stays 0 unless the labels were copied. An arc has a label for each end, so 5 members
  // give 10 labels.
  if (needed <= *size) *count = karst::memberCount(ks, set) * (*chart == arcs ? 2 : 1);
  return needed;
}
int GETINDEXSET(KarstPool*, KarstState* state, const char* name, int, const int* size, char* buffer, int,
                int* dimension, int* count) {
  KSTTYPE& ks = of(state);
  *dimension = *count = 0;
  const int attribute = numberOf(ks, name, Symbol::Attribute);
  if (attribute == 0) return 0;
  const int set = karst::at(ks, ks.sets.attributeOwner, attribute);
  *dimension = karst::dimensionOf(ks, set);
  // The dimension is reported even when it isn't 2, though there are then no labels and the result
  // is 0.
  if (*dimension != 2) return 0;
  const std::string labels = karst::secondIndexLabels(ks, set);
  *count = static_cast<int>(std::ranges::count(labels, '\0'));
  // What fits is copied even if the labels are cut, unlike in copyLabels. For "A" and "BC", each
  // with its NUL, the count is 2 and the result 5; a buffer of 4 lacks the last NUL, which the
  // host can tell from 5 > 4.
  std::ranges::copy(std::string_view(labels).substr(0, std::max(*size, 0)), buffer);
  return static_cast<int>(labels.size());
}
int GETHISTOGRAM(KarstState* state, const int* n, const double* values, const double* weights,
                 const double* low, const double* high, int* bins, int* counts, double* probabilities,
                 double* densities, double* midpoints, double* leftEdges, double* rightEdges) {
  return NBgetHistogram(of(state).objects->solverModel, *n, values, weights, *low, *high, bins, counts,
                        probabilities, densities, midpoints, leftEdges, rightEdges);
}

// --- the model's objects as a tree

namespace {

void copyEntry(std::span<const karst::OutlineEntry> entries, int number, int* kind, int* level, char* text,
               int length) {
  constexpr std::size_t longestText = 255;
  // Entries are numbered from 1, so number 1 reads entries[0]. Any number outside the list gives
  // -1 for kind and level and an empty text.
  const bool found = number >= 1 && number <= std::ssize(entries);
  *kind = found ? static_cast<int>(entries[number - 1].kind) : -1;
  *level = found ? entries[number - 1].level : -1;
  copyEndedText(found ? std::string_view(entries[number - 1].text).substr(0, longestText) : "", text, length);
}

}  // namespace

int GETOBJVWCOUNT(KarstState* state) {
  // GETOBJVWOBJ takes the numbers from 1 to this count.
  return static_cast<int>(karst::objectView(of(state)).size());
}
void GETOBJVWOBJ(KarstPool*, KarstState* state, const int* number, int* kind, int* level, char* text,
                 int length) {
  copyEntry(karst::objectView(of(state)), *number, kind, level, text, length);
}

// The compiler keeps no outline of the text.
int GETOUTLOBJCOUNT(KarstState*) {
  return 0;
}
void GETOUTLOBJ(KarstPool*, KarstState*, const int* number, int* kind, int* level, int* line, char* text,
                int length) {
  *line = -1;
  // With an empty list no number is found, so kind and level become -1 like the line, and the text
  // is empty.
  copyEntry({}, *number, kind, level, text, length);
}
void DELETEOUTLINE(KarstPool*, KarstState*) {}

// --- items of the state

int LINKTOKARN(KarstPool*, KarstState* state, const int* mode, const int* item, double* real, int* integer) {
  constexpr int get = 0, set = 1;
  KSTTYPE& ks = of(state);
  if (*mode == set) {
    // Both values are passed on whatever the item's type, so a host must give valid pointers for
    // both.
    karst::setItem(ks, *item, *integer, *real);
    return 0;
  }
  const std::optional<int> wholeNumber = karst::integerItem(ks, *item);
  const std::optional<double> realNumber = karst::realItem(ks, *item);
  // Only mode 0 marks an unknown item, with -1 in both outputs; a mode such as 2 leaves them as
  // they were. For a known item only the output of its own type is written.
  const bool unknown = !wholeNumber && !realNumber && *mode == get;
  if (wholeNumber || unknown) *integer = wholeNumber.value_or(-1);
  if (realNumber || unknown) *real = realNumber.value_or(-1);
  return 0;
}
