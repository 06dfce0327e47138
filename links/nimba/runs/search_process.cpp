#include "links/nimba/runs/search_process.h"

#include <fcntl.h>
#include <omp.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <cstring>
#include <list>
#include <mutex>
#include <new>
#include <string>
#include <type_traits>
#include <utility>

#include "links/nimba/search_library.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

#if defined(__SANITIZE_ADDRESS__)
constexpr bool REPORTS_FAULTS = true;  // what the sanitizer says must be seen
#else
constexpr bool REPORTS_FAULTS = false;
#endif

constexpr int POLL_MILLISECONDS = 50;
// The time that a search has to send its solution after it was told to stop.
constexpr std::chrono::milliseconds GRACE(500);

// What the search process sends. Progress, Found and Function wait for an answer.
enum class Message { Progress, Found, Function, Log, Solution, NoMemory, End };

struct Header {
  Message message;
  size_t length;
};

// The connection was closed: the other process is gone.
struct Gone {};

// Bytes in the order in which they were put.
class Parcel {
 public:
  Parcel() = default;
  explicit Parcel(std::string bytes) : bytes_(std::move(bytes)) {}

  template <class T>
  void put(const T& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
  void put(const std::vector<double>& values) {
    put(values.size());
    bytes_.append(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(double));
  }
  template <class T>
  void take(T& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    std::memcpy(&value, bytes_.data() + taken_, sizeof value);
    taken_ += sizeof value;
  }
  void take(std::vector<double>& values) {
    size_t count;
    take(count);
    values.resize(count);
    if (count > 0) std::memcpy(values.data(), bytes_.data() + taken_, count * sizeof(double));
    taken_ += count * sizeof(double);
  }
  template <class T>
  T take() {
    T value;
    take(value);
    return value;
  }

  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
  size_t taken_ = 0;
};

void put(const Solution& from, Parcel& to) {
  to.put(static_cast<const SolutionFigures&>(from));
  for (const auto* values : {&from.primal, &from.dual, &from.slack, &from.reducedCost}) to.put(*values);
}

void take(Parcel& from, Solution& to) {
  from.take(static_cast<SolutionFigures&>(to));
  for (auto* values : {&to.primal, &to.dual, &to.slack, &to.reducedCost}) from.take(*values);
}

// ---- In the search process

int connection = -1;            // to the parent process; -1 elsewhere
double workBefore = 0;          // what its thread had done when the search began
std::recursive_mutex speaking;  // the search may have threads of its own

void sendAll(const void* from, size_t length) {
  const char* next = static_cast<const char*>(from);
  while (length > 0) {
    const ssize_t written = send(connection, next, length, MSG_NOSIGNAL);
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) _exit(1);
    next += written;
    length -= written;
  }
}

void say(Message message, const std::string& content) {
  const std::lock_guard lock(speaking);
  const Header header{message, content.size()};
  sendAll(&header, sizeof header);
  sendAll(content.data(), content.size());
}

template <class Answer>
Answer ask(Message message, const Parcel& question) {
  const std::lock_guard lock(speaking);
  say(message, question.bytes());
  Answer answer;
  for (;;) {
    const ssize_t read = recv(connection, &answer, sizeof answer, MSG_WAITALL);
    if (read == sizeof answer) return answer;
    if (read >= 0 || errno != EINTR) _exit(1);
  }
}

struct FunctionAnswer {
  int code;
  double value;
};

int askProgress(NBmodel* model, int location, void*) {
  Parcel question;
  question.put(location);
  question.put(workDone() - workBefore);
  question.put(model->progress);
  return ask<int>(Message::Progress, question);
}

int askFound(NBmodel* model, void*, double objective, double* values) {
  Parcel question;
  question.put(objective);
  question.put(model->progress);
  question.put(std::vector<double>(values, values + model->data.columns));
  return ask<int>(Message::Found, question);
}

int askFunction(NBmodel*, int count, double* values, void*, double* result) {
  Parcel question;
  question.put(std::vector<double>(values, values + count));
  const auto answer = ask<FunctionAnswer>(Message::Function, question);
  *result = answer.value;
  return answer.code;
}

int sayLog(NBmodel*, char* text, void*) {
  say(Message::Log, text);
  return 0;
}

// Closes the host's files, pipes and connections: while they are open here, the other end of a pipe isn't
// told that the host has closed it.
void closeFilesOfHost() {
  constexpr int first = STDERR_FILENO + 1;
  // A host without standard files leaves their numbers to whatever is opened next.
  if (connection < first) connection = fcntl(connection, F_DUPFD, first);
  if (const int nowhere = open("/dev/null", O_RDWR); nowhere >= 0) {
    dup2(nowhere, STDIN_FILENO);
    // Solvers print here and there; what the host has not yet written must not be written twice.
    if (!REPORTS_FAULTS) {
      dup2(nowhere, STDOUT_FILENO);
      dup2(nowhere, STDERR_FILENO);
    }
  }
  if (connection > first) connection = dup2(connection, first);
  closefrom(first + 1);
}

// Signals of the terminal reach this process, too, but the parent process decides what they mean. The host's
// handlers are for the host only.
void leaveHost(pid_t parent) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (getppid() != parent) _exit(1);
  signal(SIGINT, SIG_IGN);
  signal(SIGTERM, SIG_DFL);
  signal(SIGCHLD, SIG_DFL);
  if (!REPORTS_FAULTS) {
    for (const int fault : {SIGABRT, SIGSEGV, SIGBUS, SIGFPE, SIGILL}) signal(fault, SIG_DFL);
    prctl(PR_SET_DUMPABLE, 0);
  }
  closeFilesOfHost();
  omp_set_max_active_levels(0);
}

[[noreturn]] void runBody(NBmodel& model, RunWatch& watch, Solution& solution,
                          const std::function<int()>& body) {
  model.callback = askProgress;
  if (model.mipCallback) model.mipCallback = askFound;
  if (model.usercalc) model.usercalc = askFunction;
  if (model.log || model.env->log) model.log = sayLog;
  workBefore = workDone();
  try {
    Parcel end;
    end.put(body());
    end.put(workDone() - workBefore);
    end.put(watch.reason());
    end.put(model.progress);
    put(solution, end);
    say(Message::End, end.bytes());
  } catch (const std::bad_alloc&) {
    say(Message::NoMemory, {});
  } catch (...) {  // the solvers throw objects of many kinds
    _exit(1);
  }
  _exit(0);
}

// ---- In the parent process

class SearchProcess {
 public:
  SearchProcess(NBmodel& model, RunWatch& watch, Solution& solution)
      : model_(model), watch_(watch), solution_(solution) {}
  SearchProcess(const SearchProcess&) = delete;
  ~SearchProcess() {
    if (socket_ < 0) return;
    close(socket_);
    if (!ended_) kill(process_, SIGKILL);
    while (waitpid(process_, nullptr, 0) < 0 && errno == EINTR) {
    }
  }

  // False when no process can be started.
  bool start(SharedState state, const std::function<int()>& body) {
    searchLibrary();  // or every process would load it anew
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return false;
    {
      // Takes the locks, so that the copy doesn't have another thread's work half done.
      const SolverLock lock(state, watch_);
      const std::lock_guard models(model_.env->modelsGuard);
      const pid_t parent = getpid();
      process_ = lock ? fork() : -1;
      if (process_ == 0) {
        connection = ends[1];
        leaveHost(parent);
      }
    }
    if (process_ == 0) runBody(model_, watch_, solution_, body);
    close(ends[1]);
    socket_ = ends[0];
    if (process_ > 0) return true;
    close(socket_);
    socket_ = -1;
    return false;
  }

  // Answers the search until it ends.
  int result() {
    while (!hasEnded()) listen();
    return code_;
  }

  // Waits for the next message and answers it.
  void listen() {
    try {
      Header header;
      read(&header, sizeof header);
      std::string content(header.length, '\0');
      read(content.data(), content.size());
      Parcel parcel(std::move(content));
      if (header.message == Message::End) return takeEnd(parcel);
      answer(header.message, parcel);
      checkTime();
    } catch (Gone) {
      loseSearch();
    }
  }
  void checkSilence() {
    try {
      checkLife();
      checkTime();
    } catch (Gone) {
      loseSearch();
    }
  }

  int socket() const { return socket_; }
  bool hasEnded() const { return ended_ || lost_; }
  bool isLost() const { return lost_; }
  int code() const { return code_; }
  double work() const { return work_; }

  enum class Place { Alone, First, Behind };
  Place place = Place::Alone;  // among the searches that run

 private:
  using Clock = std::chrono::steady_clock;

  void loseSearch() {
    lost_ = true;
    code_ = watch_.reason() != NB_OK ? watch_.reason() : int{NB_ERR_SOLVER};
    // Since the incumbent came, the bound may have become better.
    if (hasIncumbent_ && place == Place::Alone) solution_.bound = model_.progress.bound;
  }

  void takeEnd(Parcel& parcel) {
    const int code = parcel.take<int>();
    work_ = parcel.take<double>();
    const int reason = parcel.take<int>();
    // The search is only told to stop, not why.
    const int ownReason = watch_.reason();
    if (ownReason == NB_OK && reason != NB_OK) watch_.stop(reason);
    takeProgress(parcel);
    take(parcel, solution_);
    ended_ = true;
    code_ = ownReason != NB_OK && code == reason ? ownReason : code;
  }

  // Of several searches the host sees the progress of the first, and the incumbent of all.
  void takeProgress(Parcel& from) {
    Progress& shown = model_.progress;
    const auto now = from.take<Progress>();
    const Progress before = shown;
    if (place != Place::Behind) shown = now;
    if (place == Place::Alone) return;
    if (before.status != NB_STATUS_FEASIBLE && now.status != NB_STATUS_FEASIBLE) return;
    const bool isBetter =
        before.status != NB_STATUS_FEASIBLE ||
        (now.status == NB_STATUS_FEASIBLE && model_.data.sense * (now.best - before.best) < 0);
    shown.best = isBetter ? now.best : before.best;
    shown.status = NB_STATUS_FEASIBLE;
  }

  // Whether no search has reported a better one. The progress may have shown the same before, a little
  // rounded.
  bool isBest(double objective) const {
    const Progress& known = model_.progress;
    return known.status != NB_STATUS_FEASIBLE ||
           model_.data.sense * (objective - known.best) <= NEGLIGIBLE * scaleOf(objective);
  }

  void answer(Message message, Parcel& question) {
    switch (message) {
      case Message::Progress: {
        const int location = question.take<int>();
        work_ = question.take<double>();
        takeProgress(question);
        if (location != NB_AT_SOLVE && callbackStops(model_, location)) watch_.stop(NB_ERR_INTERRUPTED);
        return reply(int{watch_.isOver()});
      }
      case Message::Found: {
        const double objective = question.take<double>();
        takeProgress(question);
        if (place != Place::Alone && !isBest(objective)) return reply(0);
        std::vector<double> values;
        question.take(values);
        // During the callback, the host can query this as the model's solution.
        Solution& shown = model_.solution;
        const bool solved = std::exchange(shown.solved, true);
        shown.primal.swap(values);
        const int answer =
            model_.mipCallback(&model_, model_.mipCallbackData, objective, shown.primal.data());
        shown.primal.swap(values);
        shown.solved = solved;
        return reply(answer);
      }
      case Message::Function: {
        std::vector<double> values;
        question.take(values);
        FunctionAnswer answer{0, 0};
        answer.code = model_.usercalc(&model_, static_cast<int>(values.size()), values.data(),
                                      model_.usercalcData, &answer.value);
        return reply(answer);
      }
      case Message::Log:
        return writeLog(model_, question.bytes());
      case Message::Solution:
        hasIncumbent_ = true;
        return take(question, solution_);
      case Message::NoMemory:
        throw std::bad_alloc();
      case Message::End:
        break;
    }
  }

  template <class Answer>
  void reply(const Answer& answer) {
    if (send(socket_, &answer, sizeof answer, MSG_NOSIGNAL) != sizeof answer) throw Gone{};
  }

  // Waits for the search, but not longer than the watch allows.
  void read(void* to, size_t length) {
    char* next = static_cast<char*>(to);
    while (length > 0) {
      const ssize_t read = recv(socket_, next, length, MSG_DONTWAIT);
      if (read > 0) {
        next += read;
        length -= read;
        continue;
      }
      if (read == 0 || (errno != EAGAIN && errno != EINTR)) throw Gone{};
      pollfd waiting{socket_, POLLIN, 0};
      if (poll(&waiting, 1, POLL_MILLISECONDS) == 0) {
        checkLife();
        checkTime();
      }
    }
  }

  void checkLife() {
    // Processes that other threads started meanwhile may hold the connection open.
    siginfo_t state{};
    if (waitid(P_PID, process_, &state, WEXITED | WNOHANG | WNOWAIT) != 0 || state.si_pid != 0) {
      char next;
      if (recv(socket_, &next, 1, MSG_DONTWAIT | MSG_PEEK) <= 0) throw Gone{};
    }
  }

  void checkTime() {
    if (!watch_.isOver()) return;
    const Clock::time_point now = Clock::now();
    graceEnds_ = std::min(graceEnds_, now + GRACE);
    if (now > graceEnds_) throw Gone{};
  }

  NBmodel& model_;
  RunWatch& watch_;
  Solution& solution_;
  pid_t process_ = -1;
  int socket_ = -1;
  bool ended_ = false, lost_ = false, hasIncumbent_ = false;
  int code_ = NB_OK;
  double work_ = 0;
  Clock::time_point graceEnds_ = Clock::time_point::max();
};

}  // namespace

bool inSearchProcess() {
  return connection >= 0;
}

void sendIncumbent(const Solution& solution) {
  if (!inSearchProcess()) return;
  Parcel parcel;
  put(solution, parcel);
  say(Message::Solution, parcel.bytes());
}

int runSearchProcess(NBmodel& model, RunWatch& watch, SharedState state, Solution& solution,
                     const std::function<int()>& search) {
  if (inSearchProcess()) return search();
  {
    SearchProcess process(model, watch, solution);
    if (process.start(state, search)) {
      const int code = process.result();
      if (!process.isLost()) countWork(process.work());
      return code;
    }
  }
  const SolverLock lock(state, watch);
  return lock ? search() : watch.reason();
}

void runSideBySide(NBmodel& model, RunWatch& watch, SharedState state, int count, int atOnce,
                   const std::function<int(int, Solution&)>& search,
                   const std::function<bool(int, int, Solution&)>& take) {
  struct Running {
    Running(NBmodel& model, RunWatch& watch, int number) : number(number), process(model, watch, solution) {}
    int number;
    Solution solution;
    SearchProcess process;
  };
  std::list<Running> searches;  // that run, or wait until their result is taken
  std::vector<Running*> running;
  std::vector<pollfd> sockets;
  int next = 0;
  double workOfAll = 0;
  for (;;) {
    while (next < count && static_cast<int>(running.size()) < atOnce && !watch.isOver()) {
      Running& one = searches.emplace_back(model, watch, next);
      if (!one.process.start(state, [&, next] { return search(next, one.solution); })) {
        searches.pop_back();
        if (!searches.empty()) break;  // no more processes can be started for now
        Solution solution;
        const SolverLock lock(state, watch);
        if (lock && !take(next, search(next, solution), solution)) return;
      } else {
        running.push_back(&one);
      }
      ++next;
    }
    const bool isLast = running.empty() && (next == count || watch.isOver());
    while (!searches.empty() && searches.front().process.hasEnded()) {
      Running& one = searches.front();
      if (!one.process.isLost()) workOfAll += one.process.work();
      if (!take(one.number, one.process.code(), one.solution)) return countWork(workOfAll / atOnce);
      searches.pop_front();
    }
    if (isLast) return countWork(workOfAll / atOnce);
    if (running.empty()) continue;

    sockets.clear();
    for (const Running* one : running) sockets.push_back({one->process.socket(), POLLIN, 0});
    poll(sockets.data(), sockets.size(), POLL_MILLISECONDS);
    for (size_t i = 0; i < running.size(); ++i) {
      using Place = SearchProcess::Place;
      Running& one = *running[i];
      one.process.place = i == 0 ? Place::First : Place::Behind;
      sockets[i].revents != 0 ? one.process.listen() : one.process.checkSilence();
    }
    std::erase_if(running, [](const Running* one) { return one->process.hasEnded(); });
  }
}

}  // namespace karst::nimba
