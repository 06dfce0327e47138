/*
 * Exchanges numbers, names and commands with R through a library that is loaded at run time. An
 * engine's RConnection is made at the first request and kept in its objects; the calls into R hold
 * a Turn, which owns the lock of the process and lets the host interrupt. readR asks for the shape
 * of an object, then for its values, and reorders a matrix before storing it. writeR builds a
 * table and sends it. Fork handlers keep a child process from waiting for a lock whose owner
 * doesn't exist there.
 */
#include <dlfcn.h>
#include <pthread.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <mutex>
#include <new>
#include <numeric>
#include <sstream>

#include "engine/datalinks/connections.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/trusted_files.h"
#include "links/r/karnr1.h"

// Y = @R('NAME'), @R('NAME') = Y and @RCMD('...'). R starts when a model first asks for it.

namespace karst {
namespace {

/// The link to R, a library beside the program.
struct RLink {
  // The types follow the declarations in karnr1.h, so a call that no longer fits is found by the
  // compiler. The names in load are plain text and must be kept in step by hand.
  decltype(&RKarstInit) start;
  decltype(&RKarstDelete) end;
  decltype(&RKarstWatch) watch;
  decltype(&RKarstQuery) run;
  decltype(&RKarstGetOutput) output;
  decltype(&RKarstPutNumericObject) putNumbers;
  decltype(&RKarstPutStrings) putTexts;
  decltype(&RKarstGetObjectDimensions) shape;
  decltype(&RKarstGetNumericObject) numbers;
  decltype(&RKarstGetTextObject) texts;
  decltype(&RKarstGetLastErrorMessage) errorText;

  bool load() {
    // RTLD_NOW makes unresolved symbols fail here and not in the middle of a call. The handle
    // isn't kept, so the library stays loaded until the process ends.
    void* const library = dlopen((programFolder() + "karnr1.so").c_str(), RTLD_NOW | RTLD_LOCAL);
    const auto find = [&](auto& entry, const char* name) {
      // dlsym must not get the null handle: glibc takes it as RTLD_DEFAULT and would search the
      // whole program.
      entry = library == nullptr ? nullptr
                                 : reinterpret_cast<std::decay_t<decltype(entry)>>(dlsym(library, name));
      return entry != nullptr;
    };
    // The chain stops at the first function that isn't found, so a library that lacks one isn't
    // used at all.
    return find(start, "RKarstInit") && find(end, "RKarstDelete") && find(watch, "RKarstWatch") &&
           find(run, "RKarstQuery") && find(output, "RKarstGetOutput") &&
           find(putNumbers, "RKarstPutNumericObject") && find(putTexts, "RKarstPutStrings") &&
           find(shape, "RKarstGetObjectDimensions") && find(numbers, "RKarstGetNumericObject") &&
           find(texts, "RKarstGetTextObject") && find(errorText, "RKarstGetLastErrorMessage");
  }
};

RunStatus statusOf(int result) {
  switch (result) {
    case R_LINK_NONE:
      return RunStatus::NoLinkToR;
    case R_LINK_NO_R_HOME:
      return RunStatus::RHomeUndefined;
    case R_LINK_NO_LIBRARY:
      return RunStatus::RLibraryNotFound;
    case R_LINK_NOT_NUMERIC:
      return RunStatus::RObjectNotNumeric;
    default:
      return RunStatus::RCallFailed;
  }
}

/// An array as R holds it, first index fastest, as the model has it: last index fastest.
std::vector<double> lastIndexFastest(std::span<const double> values, std::span<const int> sizes) {
  // Needs at least one size, as size() - 1 would wrap otherwise, and as many values as the sizes
  // multiply to. Sizes 2 and 3 give steps 3 and 1, so the six values go to places 0, 3, 1, 4, 2,
  // 5.
  std::vector<std::size_t> steps(sizes.size(), 1);
  for (std::size_t i = sizes.size() - 1; i > 0; --i) steps[i - 1] = steps[i] * sizes[i];
  std::vector<double> result(values.size());
  std::vector<int> index(sizes.size(), 0);
  std::size_t place = 0;
  for (const double value : values) {
    result[place] = value;
    // Counts like an odometer whose first wheel turns fastest. A wheel that is full takes back its
    // steps, goes to 0 and lets the next one move.
    for (std::size_t i = 0; i < sizes.size(); ++i) {
      place += steps[i];
      if (++index[i] < sizes[i]) break;
      place -= steps[i] * sizes[i];
      index[i] = 0;
    }
  }
  return result;
}

/// R runs the profile that is named in .Renviron, of the working folder or else of the home folder.
void skipUntrustedEnvironment(KSTTYPE& ks) {
  constexpr const char *choice = "R_ENVIRON_USER", *name = ".Renviron", *homeFolder = "HOME";
  // A choice that is already set stands, also one that an earlier connection made here, since
  // setenv works on the whole process.
  if (std::getenv(choice) != nullptr) return;
  const char* const home = std::getenv(homeFolder);
  std::error_code none;
  const std::filesystem::path places[] = {std::filesystem::current_path(none), home == nullptr ? "" : home};
  bool isSkipped = false;
  for (const std::filesystem::path& folder : places) {
    const std::string file = folder / name;
    if (!std::filesystem::exists(file, none)) continue;
    if (isTrustedFile(ks, file)) {
      // R would find the skipped file of the working folder first, so the one in the home folder
      // has to be named outright. If nothing was skipped, R's own search ends at this file and
      // needs no help.
      if (isSkipped) setenv(choice, file.c_str(), 1);
      return;
    }
    isSkipped = true;
  }
  if (isSkipped) setenv(choice, "", 1);
}

/// A process has one R, and engines of other threads wait until it is free.
std::recursive_timed_mutex oneAtATime;

// The handlers before and after a fork run in the thread that forks, so each thread needs a flag
// of its own.
thread_local bool isLockedForFork = false;
bool isLostByFork = false;  ///< another thread was in R when this process was forked

// Holding the lock across the fork means that no other thread is in R at that moment. The wait
// ends after 100 milliseconds, so a long R call delays a fork but can't block it.
void beforeFork() {
  constexpr std::chrono::milliseconds longestWait(100);
  isLockedForFork = oneAtATime.try_lock_for(longestWait);
}
void afterForkInParent() {
  if (isLockedForFork) oneAtATime.unlock();
}
void afterForkInChild() {
  // Once lost, R stays lost, also in processes that the child forks later.
  isLostByFork = isLostByFork || !isLockedForFork;
  // Only the forking thread lives on in the child. A lock held by another thread would never be
  // released there, so a new one is built in its place.
  new (&oneAtATime) std::recursive_timed_mutex;
}

}  // namespace

class RConnection {
 public:
  explicit RConnection(KSTTYPE& ks) : ks_(ks) {
    // The static registers the handlers once for the process, however many connections are made.
    [[maybe_unused]] static const int hasForkHandlers =
        pthread_atfork(beforeFork, afterForkInParent, afterForkInChild);
    if (!link_.load()) throw RunEnd{RunStatus::NoLinkToR};
    // Must come before start, because R reads its environment files while starting.
    skipUntrustedEnvironment(ks);
    const Turn turn(*this);
    check(link_.start(&instance_));
  }
  // Takes the lock directly, because a Turn can throw, which a destructor must not do. After a
  // fork that lost R, the link isn't called, as another thread may have left R in the middle of a
  // change.
  ~RConnection() {
    const std::scoped_lock lock(oneAtATime);
    if (instance_ != 0 && !isLostByFork) link_.end(instance_);
  }
  RConnection(const RConnection&) = delete;
  RConnection& operator=(const RConnection&) = delete;

  void run(const std::string& commands);
  void send(const std::string& name, const ObjectTable& table);
  std::vector<int> shape(const std::string& name, int& elements);
  std::vector<double> numbers(const std::string& name, int elements);
  std::vector<Name> names(const std::string& name);

 private:
  class Turn {
   public:
    explicit Turn(const RConnection& r) : link_(r.link_) {
      // Thrown before the lock is taken. The destructor doesn't run for a Turn that wasn't
      // completed, so nothing is unlocked by mistake.
      if (isLostByFork) throw RunEnd{RunStatus::NoLinkToR};
      // The wait goes in steps of 100 milliseconds with a look at the host between them, so a user
      // can interrupt while another engine is using R.
      constexpr std::chrono::milliseconds pause(100);
      while (!oneAtATime.try_lock_for(pause)) endInterrupted(pollHost(r.ks_));
      // The function can't capture anything, since the link takes a plain function pointer; the
      // engine travels beside it as an untyped pointer.
      link_.watch([](void* ks) { return pollHost(*static_cast<KSTTYPE*>(ks)); }, &r.ks_);
    }
    ~Turn() {
      // Cleared while the lock is still held. After unlocking, another thread may already have set
      // its own watch, which this would remove.
      link_.watch(nullptr, nullptr);
      oneAtATime.unlock();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

   private:
    const RLink& link_;
  };

  // Call it while the Turn of the failed call is still held, as it asks the link for the error
  // text. An interrupt is looked at first, so that it isn't reported as an error of R.
  void check(int result) {
    endInterrupted(ks_.executor.interrupt);
    if (result == R_LINK_DONE) return;
    const char* text = "";
    int length = 0;
    link_.errorText(instance_, &text, &length);
    setObjectText(ks_, {text, static_cast<std::size_t>(length)});
    throw RunEnd{statusOf(result)};
  }

  KSTTYPE& ks_;
  RLink link_ = {};
  int instance_ = 0;
};

void RConnection::run(const std::string& commands) {
  const Turn turn(*this);
  // The result is checked only after the output is shown, so what R printed before an error isn't
  // lost.
  const int result = link_.run(instance_, commands.c_str());
  const char* text = "";
  int length = 0;
  link_.output(instance_, &text, &length);
  std::istringstream printed({text, static_cast<std::size_t>(length)});
  for (std::string line; std::getline(printed, line);) writeLine(ks_, line);
  check(result);
}

// The first column decides for the whole table. Numbers go as a plain vector of that column,
// without dimensions. Texts go row by row with a null character after each: rows A, B and C, D
// become A, B, C, D.
void RConnection::send(const std::string& name, const ObjectTable& table) {
  const Turn turn(*this);
  if (!table.columns[0].isText) {
    const std::vector<double>& values = table.columns[0].numbers;
    return check(link_.putNumbers(instance_, name.c_str(), 0, nullptr, table.rows, values.data()));
  }
  std::string texts;
  for (int row = 0; row < table.rows; ++row)
    for (const TableColumn& column : table.columns) (texts += column.texts[row]) += '\0';
  check(link_.putTexts(instance_, name.c_str(), static_cast<int>(table.columns.size()), table.rows,
                       texts.c_str()));
}

std::vector<int> RConnection::shape(const std::string& name, int& elements) {
  const Turn turn(*this);
  int dimensions = -1;
  // The first call has no room for sizes and only learns how many there are; the second fills them
  // in. Without dimensions the list stays empty, and elements alone gives the length.
  check(link_.shape(instance_, name.c_str(), &dimensions, nullptr, &elements));
  std::vector<int> sizes(dimensions);
  if (dimensions > 0) check(link_.shape(instance_, name.c_str(), &dimensions, sizes.data(), &elements));
  return sizes;
}

// The caller passes the number of elements that shape gave for the same name, because it sets the
// size of the buffer.
std::vector<double> RConnection::numbers(const std::string& name, int elements) {
  const Turn turn(*this);
  std::vector<double> values(elements);
  check(link_.numbers(instance_, name.c_str(), &elements, values.data()));
  return values;
}

std::vector<Name> RConnection::names(const std::string& name) {
  const Turn turn(*this);
  int count = 0, characters = 0;
  // The first call learns the sizes of both buffers, the second fills them. Each start is an
  // offset into the text: members AB and C, each ended by a null character, start at 0 and 3.
  check(link_.texts(instance_, name.c_str(), &count, nullptr, &characters, nullptr));
  std::vector<int> starts(count);
  std::vector<char> text(characters);
  check(link_.texts(instance_, name.c_str(), &count, starts.data(), &characters, text.data()));
  std::vector<Name> names;
  for (const int start : starts) {
    std::string member = &text[start];
    makeValidName(member, true);
    if (member.empty()) throw RunEnd{RunStatus::BadMemberName, {{}, {}, "(blank)", {}}};
    names.push_back(storedName(member));
  }
  return names;
}

namespace {

// If the connection can't be made, the constructor throws before the pointer is set, so the next
// request tries again.
RConnection& connectionToR(KSTTYPE& ks) {
  std::shared_ptr<RConnection>& connection = ks.objects->rConnection;
  if (connection == nullptr) connection = std::make_shared<RConnection>(ks);
  return *connection;
}

/// Refuses a matrix of other sizes, also when it has as many elements as the attribute.
void checkShape(KSTTYPE& ks, int attribute, std::span<const int> sizes) {
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  if (std::ssize(sizes) != dimensionOf(ks, set)) return;
  needSet(ks, set);
  std::vector<int> expected;
  for (int i = 0; i < std::ssize(sizes); ++i)
    expected.push_back(memberCount(ks, at(ks, ks.sets.positionSets, at(ks, ks.sets.firstIndexSet, set) + i)));
  // A set with all 12 pairs of 3 and 4 members expects 3 by 4 and refuses 4 by 3. With only 10 of
  // the pairs, the sizes can't describe it and aren't compared. The product starts as a long long,
  // so that it doesn't overflow an int.
  const auto product = std::accumulate(expected.begin(), expected.end(), 1LL, std::multiplies<>());
  if (product != memberCount(ks, set)) return;
  for (int i = 0; i < std::ssize(sizes); ++i)
    if (sizes[i] != expected[i])
      refuseCount(ks, std::string(nameAt(ks, ks.sets.attributeNames, attribute)), sizes[i], expected[i]);
}

}  // namespace

void runRCommands(KSTTYPE& ks, const std::string& commands) {
  connectionToR(ks).run(commands);
}

bool readR(KSTTYPE& ks, std::span<const std::string> arguments, std::span<const DataTarget> targets,
           StoreMode mode) {
  if (arguments.size() != 1 || targets.size() != 1) throw RunEnd{RunStatus::BadRSyntax};
  const DataTarget& target = targets[0];
  RConnection& r = connectionToR(ks);
  if (target.kind == DataTarget::Set)
    return storeData(ks, std::vector<TargetData>{{target, r.names(arguments[0])}}, mode);

  int elements = 0;
  const std::vector<int> sizes = r.shape(arguments[0], elements);
  std::vector<double> values = r.numbers(arguments[0], elements);
  // With one dimension the order is the same on both sides, so only arrays of two or more are
  // rearranged. Their sizes are checked first, since the rearranged list no longer shows them.
  if (sizes.size() > 1) {
    if (target.kind == DataTarget::Attribute) checkShape(ks, target.number, sizes);
    values = lastIndexFastest(values, sizes);
  }
  return storeData(ks, std::vector<TargetData>{{target, {}, std::move(values)}}, mode);
}

void writeR(KSTTYPE& ks, std::span<const std::string> arguments, const OutputValues& values) {
  const bool valid = arguments.size() == 1 && !arguments[0].empty() && values.items.size() == 1 &&
                     (values.items[0].kind == ITEM_VARIABLE || values.items[0].kind == ITEM_ATTRIBUTE ||
                      values.items[0].kind == ITEM_SET);
  if (!valid) throw RunEnd{RunStatus::BadRSyntax};
  // A variable has no set, so only the other two kinds need one made ready before the table is
  // built.
  if (values.items[0].kind != ITEM_VARIABLE) {
    const int object = values.items[0].object;
    const int set = values.items[0].kind == ITEM_SET ? object : at(ks, ks.sets.attributeOwner, object);
    needSet(ks, set);
  }
  const Restore exact(realOption(ks, opt::CUTOFF), 0.0);
  connectionToR(ks).send(arguments[0], tableOf(ks, values.items));
}

}  // namespace karst
