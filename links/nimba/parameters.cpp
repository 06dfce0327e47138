/*
 * Keeps numbered settings for an environment and its models, and moves them to and from text
 * files. A table built from parameters.def gives each number its kind and default; values that
 * were set lie in maps of the environment and the model. The C functions check their pointers and
 * pass through one setter, and reading falls back from the model's map to the environment's and
 * then to the table. Both kinds are stored as double, so one map type serves them.
 */
#include "links/nimba/parameters.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "links/nimba/files/model_files.h"

namespace karst::nimba {
namespace {

enum class Kind { Int, Real };

struct Entry {
  int id;
  Kind kind;
  double standard;
  const char* name;
};

constexpr Entry ENTRIES[] = {
#define PARAMETER(name, id, kind, standard) {id, Kind::kind, standard, #name},
#include "links/nimba/parameters.def"
#undef PARAMETER
};
static_assert(std::is_sorted(std::begin(ENTRIES), std::end(ENTRIES),
                             [](const Entry& a, const Entry& b) { return a.id < b.id; }));

const Entry* findEntry(int id) {
  const Entry* found = std::lower_bound(std::begin(ENTRIES), std::end(ENTRIES), id,
                                        [](const Entry& entry, int wanted) { return entry.id < wanted; });
  return found != std::end(ENTRIES) && found->id == id ? found : nullptr;
}

// The kind has to match exactly: an Int parameter can't be set through the Dou functions, nor the
// other way round. On an error the map stays as it was.
int set(ParameterValues& values, int id, Kind kind, double value) {
  const Entry* entry = findEntry(id);
  if (!entry || entry->kind != kind || !std::isfinite(value)) return NB_ERR_PARAMETER;
  values[id] = value;
  return NB_OK;
}

bool isStochastic(int id) {
  return id >= 6600 && id < 6700;
}

}  // namespace

// There is no check for a missing entry: the enumerators and the table come from the same
// parameters.def, so each enumerator has one.
double standardValue(Parameter id) {
  return findEntry(static_cast<int>(id))->standard;
}

double realParameter(const NBmodel& model, Parameter id) {
  const int key = static_cast<int>(id);
  if (const auto own = model.parameters.find(key); own != model.parameters.end()) return own->second;
  if (const auto shared = model.env->parameters.find(key); shared != model.env->parameters.end())
    return shared->second;
  return standardValue(id);
}

}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBsetEnvIntParameter(NBenv* env, int id, int value) {
  return env ? set(env->parameters, id, Kind::Int, value) : NB_ERR_ARGUMENT;
}

int NBsetEnvDouParameter(NBenv* env, int id, double value) {
  return env ? set(env->parameters, id, Kind::Real, value) : NB_ERR_ARGUMENT;
}

int NBsetModelIntParameter(NBmodel* model, int id, int value) {
  return model ? set(model->parameters, id, Kind::Int, value) : NB_ERR_ARGUMENT;
}

int NBsetModelDouParameter(NBmodel* model, int id, double value) {
  return model ? set(model->parameters, id, Kind::Real, value) : NB_ERR_ARGUMENT;
}

int NBsetModelStocIntParameter(NBmodel* model, int id, int value) {
  return isStochastic(id) ? NBsetModelIntParameter(model, id, value) : NB_ERR_PARAMETER;
}

int NBsetModelStocDouParameter(NBmodel* model, int id, double value) {
  return isStochastic(id) ? NBsetModelDouParameter(model, id, value) : NB_ERR_PARAMETER;
}

int NBgetModelIntParameter(NBmodel* model, int id, int* value) {
  const Entry* entry = findEntry(id);
  if (!model || !value) return NB_ERR_ARGUMENT;
  if (!entry || entry->kind != Kind::Int) return NB_ERR_PARAMETER;
  *value = intParameter(*model, static_cast<Parameter>(id));
  return NB_OK;
}

// One parameter a line: its number, its value, and its name for the reader.
int NBwriteModelParameter(NBmodel* model, const char* file) {
  // Writes the values in force, also those from the environment or the table. Once read back, they
  // are the model's own, and later changes to the environment no longer reach it.
  return writeTextFile(model, file, [](const NBmodel& from, std::string& out) {
    for (const Entry& entry : ENTRIES)
      appendLine(out, entry.id, realParameter(from, static_cast<Parameter>(entry.id)), "!", entry.name);
    return int{NB_OK};
  });
}

int NBreadModelParameter(NBmodel* model, const char* file) {
  return readTextFile(model, file, [&](std::string_view text) {
    // Changes gather in a copy, which replaces the model's map only after the last line.
    ParameterValues values = model->parameters;
    for (LineReader lines(text); lines.next();) {
      std::string_view words[2];
      // Without a '!', find gives npos and substr keeps the whole line.
      const int count = splitWords(lines.line().substr(0, lines.line().find('!')), words, 2);
      if (count == 0) continue;
      int id = 0;
      double value = 0;
      if (count != 2 || !parseNumber(words[0], id) || !parseNumber(words[1], value)) lines.fail();
      const Entry* entry = findEntry(id);
      if (!entry || set(values, id, entry->kind, value) != NB_OK) lines.fail();
    }
    model->parameters = std::move(values);
    return int{NB_OK};
  });
}

}  // extern "C"
