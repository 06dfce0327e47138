/*
 * Creates and destroys environments and models, and keeps the functions that callers attach to
 * them. An environment owns its models in a list that a mutex guards; callers get plain pointers,
 * which stay valid until the model or its environment is deleted. Creating and copying go through
 * one helper that turns a failure into an error code. Attached functions are only stored at first,
 * and run later when a log line is written or a callback is asked whether to stop.
 */
#include <algorithm>
#include <new>

#include "links/nimba/model.h"
#include "links/plain_numbers.h"

namespace karst::nimba {
namespace {

// As in search_library.cpp.
[[maybe_unused]] const int NUMBERS_ARE_READY = (PlainNumbers(), 0);

NBenv* createEnvironment(int* error) {
  NBenv* env = new (std::nothrow) NBenv;
  if (error) *error = env ? NB_OK : NB_ERR_MEMORY;
  return env;
}

// Makes a model, which belongs to the environment.
template <class Make>
NBmodel* create(NBenv* env, int* error, Make make) {
  // The code starts as the error for a missing environment and changes only once make is tried.
  // Running out of memory is caught here, because the callers of the C functions can't handle a
  // C++ exception.
  int code = NB_ERR_ARGUMENT;
  NBmodel* created = nullptr;
  if (env) try {
      created = adopt(*env, make());
      code = NB_OK;
    } catch (const std::bad_alloc&) {
      code = NB_ERR_MEMORY;
    }
  if (error) *error = code;
  return created;
}

// Sets one of the caller's functions, and the data that it gets.
template <class Owner, class Function>
int attach(Owner* owner, Function Owner::*functionOf, Function function, void* Owner::*dataOf, void* data) {
  // A null function is allowed and takes an earlier one away. Function and data are replaced
  // together, so a function doesn't get the data of its predecessor.
  if (!owner) return NB_ERR_ARGUMENT;
  owner->*functionOf = function;
  owner->*dataOf = data;
  return NB_OK;
}

}  // namespace

NBmodel* adopt(NBenv& env, std::unique_ptr<NBmodel> model) {
  // The lock is held until the pointer is read, as another thread could add a model in between and
  // back() would give that one.
  const std::lock_guard lock(env.modelsGuard);
  env.models.push_back(std::move(model));
  return env.models.back().get();
}

void writeLog(NBmodel& model, const std::string& text) {
  std::string copy = text;  // log functions may write into it
  // The model's own log function comes first; the environment's gets the text only if the model
  // has none, never both.
  if (model.log)
    model.log(&model, copy.data(), model.logData);
  else if (model.env->log)
    model.env->log(model.env, copy.data(), model.env->logData);
}

bool callbackStops(NBmodel& model, int location) {
  // Without a callback nothing stops; with one, any result other than 0 does.
  return model.callback && model.callback(&model, location, model.callbackData) != 0;
}

}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

NBenv* NBcreateEnvProdCode(int* error, const char*, const int*, void*) {
  return createEnvironment(error);
}
NBenv* NBcreateEnv(int* error, const char*) {
  return createEnvironment(error);
}

int NBdeleteEnv(NBenv** env) {
  if (!env || !*env) return NB_ERR_ARGUMENT;
  // The models still in the environment go with it, so the caller's pointers to them are dead from
  // here on.
  delete *env;
  *env = nullptr;
  return NB_OK;
}

NBmodel* NBcreateModel(NBenv* env, int* error) {
  return create(env, error, [&] {
    auto model = std::make_unique<NBmodel>();
    model->env = env;
    return model;
  });
}

NBmodel* NBcopyModel(NBmodel* model, int* error) {
  // A null model is passed on as a null environment, so create reports the wrong argument and the
  // copying function never runs.
  return create(model ? model->env : nullptr, error, [&] { return std::make_unique<NBmodel>(*model); });
}

int NBdeleteModel(NBmodel** model) {
  if (!model || !*model) return NB_ERR_ARGUMENT;
  // The model must still be alive, since its environment is read from it before the list is
  // searched.
  NBenv& env = *(*model)->env;
  std::unique_ptr<NBmodel> removed;
  {
    const std::lock_guard lock(env.modelsGuard);
    const auto found = std::find_if(env.models.begin(), env.models.end(),
                                    [&](const auto& owned) { return owned.get() == *model; });
    if (found == env.models.end()) return NB_ERR_ARGUMENT;
    // Taken out of the list under the lock but destroyed only when the function ends, so other
    // threads needn't wait while a large model is freed.
    removed = std::move(*found);
    env.models.erase(found);
  }
  *model = nullptr;
  return NB_OK;
}

int NBsetCallback(NBmodel* model, NBcallback function, void* data) {
  return attach(model, &NBmodel::callback, function, &NBmodel::callbackData, data);
}
int NBsetMIPCallback(NBmodel* model, NBmipCallback function, void* data) {
  return attach(model, &NBmodel::mipCallback, function, &NBmodel::mipCallbackData, data);
}
int NBsetGOPCallback(NBmodel* model, NBmipCallback function, void* data) {
  return attach(model, &NBmodel::globalCallback, function, &NBmodel::globalCallbackData, data);
}
int NBsetUsercalc(NBmodel* model, NBusercalc function, void* data) {
  return attach(model, &NBmodel::usercalc, function, &NBmodel::usercalcData, data);
}
int NBsetModelLogfunc(NBmodel* model, NBmodelLog function, void* data) {
  return attach(model, &NBmodel::log, function, &NBmodel::logData, data);
}
int NBsetEnvLogfunc(NBenv* env, NBenvLog function, void* data) {
  return attach(env, &NBenv::log, function, &NBenv::logData, data);
}

}  // extern "C"
