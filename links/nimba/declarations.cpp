/*
 * Checks and stores what callers declare about a model's rows and columns, and hands it back
 * through a C interface. Each loading function replaces the earlier declaration of its kind as a
 * whole. Arguments are checked before model->data changes, and longer lists are first read into a
 * local copy that is moved in at the end, so a refused call leaves the model as it was. The
 * getters read the same fields of model->data. Nothing is solved or rewritten here.
 */
#include <algorithm>
#include <cmath>

#include "links/nimba/data_output.h"

// What callers declare besides rows and bounds: properties of rows, sets, semicontinuous columns, start
// points, priorities, blocks.

namespace karst::nimba {
namespace {

/// Whether these are columns of the model. A list that is longer than the model isn't read.
bool validColumns(const ModelData& data, const int* columns, int count) {
  const auto exists = [&](int column) { return column >= 0 && column < data.columns; };
  // Callers must have refused a negative count before. With 3 columns, {0, 2, 2} passes and {0, 3}
  // doesn't: repeated columns aren't noticed here, so a caller that can't take them has to look
  // for them itself. A null list is fine while count is 0.
  return count == 0 || (columns && count <= data.columns && std::all_of(columns, columns + count, exists));
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBsetConstraintProperty(NBmodel* model, int row, int property) {
  // hasRow also fails for a null model, so the model has to be looked at again to tell the two
  // errors apart.
  if (!hasRow(model, row)) return model ? NB_ERR_INDEX : NB_ERR_ARGUMENT;
  std::vector<int>& properties = model->data.property;
  // The vector stays empty until the first property is set. Then it gets an entry for each row, as
  // the getter indexes it by row once it isn't empty.
  if (properties.empty()) properties.assign(model->data.rows, NB_PROPERTY_NONE);
  properties[row] = property;
  return NB_OK;
}

int NBgetConstraintProperty(NBmodel* model, int row, int* property) {
  if (!hasRow(model, row)) return model ? NB_ERR_INDEX : NB_ERR_ARGUMENT;
  const std::vector<int>& properties = model->data.property;
  // A row without a property gives the same error whether no row ever got one or just this one has
  // none.
  if (properties.empty() || properties[row] == NB_PROPERTY_NONE) return NB_ERR_NO_PROPERTY;
  give(property, properties[row]);
  return NB_OK;
}

// The members of set i are columns[starts[i]] up to, but without, columns[starts[i + 1]], so
// starts needs sets + 1 entries. With starts {0, 3, 5}, set 0 has the first three entries and set
// 1 the next two. With sets = 0, all sets held so far are dropped.
int NBloadSETSData(NBmodel* model, int sets, const char* types, const int* cardinalities, const int* starts,
                   const int* columns) {
  if (!model || sets < 0 || (sets > 0 && (!types || !starts))) return NB_ERR_ARGUMENT;
  std::vector<SpecialSet> read;
  for (int i = 0; i < sets; ++i) {
    const int count = starts[i + 1] - starts[i];
    // Types are the numbers 1 to 4, not digit characters. Only type 4 uses a cardinality, so the
    // array may be null while no set has that type; the others then store 0.
    if (types[i] < 1 || types[i] > 4 || (types[i] == 4 && !cardinalities) || starts[i] < 0 || count < 0)
      return NB_ERR_ARGUMENT;
    if (!validColumns(model->data, columns ? columns + starts[i] : nullptr, count)) return NB_ERR_INDEX;
    read.push_back(
        {types[i], cardinalities ? cardinalities[i] : 0, {columns + starts[i], columns + starts[i + 1]}});
  }
  model->data.sets = std::move(read);
  return NB_OK;
}

int NBgetSETSData(NBmodel* model, int* sets, int* members, char* types, int* cardinalities, int* counts,
                  int* starts, int* columns) {
  if (!model) return NB_ERR_ARGUMENT;
  const std::vector<SpecialSet>& held = model->data.sets;
  giveEach(types, held, &SpecialSet::type);
  giveEach(cardinalities, held, &SpecialSet::cardinality);
  // giveMembers fills the three arrays that describe the members, and its result is what the
  // caller gets as members.
  give(members, giveMembers(held, counts, starts, columns));
  give(sets, static_cast<int>(held.size()));
  return NB_OK;
}

// Unlike in NBloadSETSData, each set has its own count, so starts needs just one entry per set,
// and the sets may lie in columns in any order, with gaps or overlaps.
int NBloadALLDIFFData(NBmodel* model, int sets, const int* counts, const int* lower, const int* upper,
                      const int* starts, const int* columns) {
  if (!model || sets < 0 || (sets > 0 && (!counts || !starts || !columns || !lower || !upper)))
    return NB_ERR_ARGUMENT;
  std::vector<AllDifferent> read;
  for (int i = 0; i < sets; ++i) {
    if (counts[i] < 0 || starts[i] < 0) return NB_ERR_ARGUMENT;
    const int* first = columns + starts[i];
    if (!validColumns(model->data, first, counts[i])) return NB_ERR_INDEX;
    read.push_back({lower[i], upper[i], {first, first + counts[i]}});
  }
  model->data.allDifferent = std::move(read);
  return NB_OK;
}

int NBgetALLDIFFData(NBmodel* model, int* sets, int* counts, int* lower, int* upper, int* starts,
                     int* columns) {
  if (!model) return NB_ERR_ARGUMENT;
  const std::vector<AllDifferent>& held = model->data.allDifferent;
  giveEach(lower, held, &AllDifferent::lower);
  giveEach(upper, held, &AllDifferent::upper);
  giveMembers(held, counts, starts, columns);
  give(sets, static_cast<int>(held.size()));
  return NB_OK;
}

int NBloadSemiContData(NBmodel* model, int count, const int* columns, const double* lower,
                       const double* upper) {
  if (!model || count < 0 || (count > 0 && (!columns || !lower || !upper))) return NB_ERR_ARGUMENT;
  if (!validColumns(model->data, columns, count)) return NB_ERR_INDEX;
  // A column can have one semicontinuous range only, so a repeated one is refused. The flags find
  // that in one pass, and the list was checked before, so columns[i] is a valid index into them.
  std::vector<SemiContinuous> read;
  std::vector<bool> seen(model->data.columns);
  for (int i = 0; i < count; ++i) {
    if (seen[columns[i]]) return NB_ERR_SEMICONT_DUPLICATE;
    seen[columns[i]] = true;
    // Written as a negation so that NaN is refused too: any comparison with it is false. Infinite
    // limits are refused because writeSemiContinuous uses the limits as coefficients of its switch
    // rows.
    if (!(lower[i] <= upper[i]) || isInfinite(lower[i]) || isInfinite(upper[i])) return NB_ERR_SEMICONT_BOUND;
    read.push_back({columns[i], lower[i], upper[i]});
  }
  model->data.semiContinuous = std::move(read);
  return NB_OK;
}

int NBgetSemiContData(NBmodel* model, int* count, int* columns, double* lower, double* upper) {
  if (!model) return NB_ERR_ARGUMENT;
  const std::vector<SemiContinuous>& held = model->data.semiContinuous;
  giveEach(columns, held, &SemiContinuous::column);
  giveEach(lower, held, &SemiContinuous::lower);
  giveEach(upper, held, &SemiContinuous::upper);
  give(count, static_cast<int>(held.size()));
  return NB_OK;
}

// values must have one entry for each column of the model, as no count is passed that could be
// checked.
int NBloadVarStartPoint(NBmodel* model, const double* values) {
  if (!model || !values) return NB_ERR_ARGUMENT;
  model->data.start.assign(values, values + model->data.columns);
  return NB_OK;
}

int NBloadMIPVarStartPoint(NBmodel* model, const double* values) {
  return NBloadVarStartPoint(model, values);
}

int NBloadVarStartPointPartial(NBmodel* model, int count, const int* columns, const double* values) {
  if (!model || count < 0 || (count > 0 && (!columns || !values))) return NB_ERR_ARGUMENT;
  if (!validColumns(model->data, columns, count)) return NB_ERR_INDEX;
  // NaN marks the columns for which no value was given. An earlier start point doesn't shine
  // through: with 4 columns, a value of 5 for column 2 gives {NaN, NaN, 5, NaN}. If a column is
  // listed twice, its last value stays.
  model->data.start.assign(model->data.columns, std::nan(""));
  for (int i = 0; i < count; ++i) model->data.start[columns[i]] = values[i];
  return NB_OK;
}

int NBloadMIPVarStartPointPartial(NBmodel* model, int count, const int* columns, const int* values) {
  // The same checks as in the function called below, but they must come first here: values is read
  // count times for the conversion to double, which needs a count from 0 to the number of columns
  // and an array that exists.
  if (!model || count < 0 || (count > 0 && (!columns || !values))) return NB_ERR_ARGUMENT;
  if (!validColumns(model->data, columns, count)) return NB_ERR_INDEX;
  const std::vector<double> numbers(values, values + count);
  return NBloadVarStartPointPartial(model, count, columns, numbers.data());
}

int NBloadVarPriorities(NBmodel* model, const int* priorities) {
  if (!model || !priorities) return NB_ERR_ARGUMENT;
  // Reads one priority for each column; a single negative one refuses the whole list.
  if (std::any_of(priorities, priorities + model->data.columns, [](int value) { return value < 0; }))
    return NB_ERR_ARGUMENT;
  model->data.priorities.assign(priorities, priorities + model->data.columns);
  return NB_OK;
}

int NBloadBlockStructure(NBmodel* model, int blocks, const int* rowBlocks, const int* columnBlocks,
                         int type) {
  if (!model || blocks < 1 || (model->data.rows > 0 && !rowBlocks)) return NB_ERR_ARGUMENT;
  // rowBlocks may be null only when there are no rows, and then the range is empty. columnBlocks
  // may be left out in any case, which leaves read.columns empty and so passes the check below.
  BlockStructure read{blocks, type, {rowBlocks, rowBlocks + model->data.rows}, {}};
  if (columnBlocks) read.columns.assign(columnBlocks, columnBlocks + model->data.columns);
  // Blocks are numbered from 0: with 3 blocks, 0, 1 and 2 are allowed.
  const auto isBlock = [&](int block) { return block >= 0 && block < blocks; };
  if (!std::all_of(read.rows.begin(), read.rows.end(), isBlock) ||
      !std::all_of(read.columns.begin(), read.columns.end(), isBlock))
    return NB_ERR_INDEX;
  model->data.blocks = std::move(read);
  return NB_OK;
}

int NBgetBlockStructure(NBmodel* model, int* blocks, int* rowBlocks, int* columnBlocks, int* type) {
  if (!model) return NB_ERR_ARGUMENT;
  const BlockStructure& held = model->data.blocks;
  // At least one block is demanded when loading, so 0 can only mean that no structure was loaded.
  if (held.blocks == 0) return NB_ERR_NO_DATA;
  give(blocks, held.blocks);
  give(rowBlocks, held.rows);
  give(columnBlocks, held.columns);
  give(type, held.type);
  return NB_OK;
}

int NBmodifyUpperBounds(NBmodel* model, int count, const int* columns, const double* upper) {
  if (!model || count < 0 || (count > 0 && !upper)) return NB_ERR_ARGUMENT;
  if (!validColumns(model->data, columns, count)) return NB_ERR_INDEX;
  // All values are looked at before the first one is stored, so NaN at the end of the list doesn't
  // leave half of the bounds changed. Infinity is accepted, and the new bound isn't compared with
  // the lower one.
  if (std::any_of(upper, upper + count, [](double value) { return std::isnan(value); }))
    return NB_ERR_ARGUMENT;
  for (int i = 0; i < count; ++i) model->data.upper[columns[i]] = upper[i];
  return NB_OK;
}

}  // extern "C"
