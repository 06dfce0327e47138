#include "frontend/core/engine_thread.h"

#include <sched.h>

#include <QCoreApplication>
#include <QThread>

#include "frontend/core/engine_host.h"

namespace karst {

namespace {

constexpr uint STACK = 256 << 20;  // deep expressions of a model are walked by recursion

constexpr int FOLDER_SIZE = 4096;

}  // namespace

/// Its own thread runs the command interpreter; what it posts runs on the GUI thread.
class EngineThread::Worker : public QThread {
 public:
  explicit Worker(EngineHost& host) : host_(host) { setStackSize(STACK); }

  template <class Action>
  void post(Action action) {
    QMetaObject::invokeMethod(this, std::move(action), Qt::QueuedConnection);
  }

 protected:
  void run() override {
    const int mode = 0;
    // Each run has the folder of its model as the current one; the windows stay where they are.
    unshare(CLONE_FS);
    while (!isInterruptionRequested()) {
      COMMND(host_.calls.pool, host_.calls.state, &mode);
      // Told to QUIT by a command, it waits for the next one in case the windows want to stay.
      host_.commands.forgetLines();
      host_.commands.addWork({}, [this] { host_.windows.engineEnded(); });
    }
  }

 private:
  EngineHost& host_;
};

EngineThread::EngineThread(WindowCalls& windows, RunStatus& status)
    : host_(std::make_unique<EngineHost>(windows, status)), worker_(std::make_unique<Worker>(*host_)) {}

EngineThread::~EngineThread() {
  isEnding_ = true;
  worker_->requestInterruption();
  host_->commands.quit();
  // It may still begin a run that wants to be stopped, or wait for an answer of the windows.
  do {
    interrupt(1);
    QCoreApplication::processEvents();
  } while (!worker_->wait(10));
}

void EngineThread::readSettings(const QString& folder1, const QString& folder2) {
  const int size = FOLDER_SIZE;
  int found = 0, status = 0;
  WNDPARAM(host_->calls.state);
  GETCONFIG(host_->calls.state, folder1.toLocal8Bit(), size, folder2.toLocal8Bit(), size, &size, &found,
            &status);
}

bool EngineThread::writeSettings() {
  const int size = FOLDER_SIZE;
  int status = -1;
  ask([&](EngineCalls& engine) { PUTCONFIG(engine.state, "", size, "", size, &size, &status); });
  return status == 0;
}

bool EngineThread::takeMemory() {
  return host_->takeMemory();
}

void EngineThread::createSolver() {
  CREATENIMBA(host_->calls.state);
}

void EngineThread::start() {
  host_->commands.start();
  worker_->start();
  // A moment later it takes commands. It may ask the windows something before.
  while (!host_->commands.hasStarted() && !worker_->wait(1)) QCoreApplication::processEvents();
}

void EngineThread::run(Work work, std::function<void()> done) {
  ++unfinished_;
  host_->commands.addWork(
      [this, work = std::move(work)] {
        host_->interrupt = 0;
        work(host_->calls);
        host_->output.flush();
      },
      [this, done = std::move(done)] {
        worker_->post([this, done] {
          --unfinished_;
          if (done && !isEnding_) done();
          host_->windows.engineStateChanged();
        });
      });
  host_->windows.engineStateChanged();
}

void EngineThread::whenFree(std::function<void()> action) {
  const auto act = [this, action = std::move(action)] {
    if (isEnding_) return;
    // Another action may have given the engine new work.
    if (isAtWork()) return whenFree(action);
    action();
  };
  host_->commands.addWork({}, [this, act] { worker_->post(act); });
}

bool EngineThread::ask(const Work& question) {
  return unfinished_ == 0 && host_->commands.whileIdle([&] { question(host_->calls); });
}

bool EngineThread::isBusy() const {
  return unfinished_ > 0 || !host_->commands.isIdle();
}

bool EngineThread::waitsForLine() const {
  return host_->commands.waitsForLine();
}

void EngineThread::leaveCommand() {
  host_->commands.leaveCommand();
}

bool EngineThread::isSolving() const {
  return host_->isSolving;
}

bool EngineThread::solvesInCalculation() const {
  return host_->solvesInCalculation;
}

void EngineThread::interrupt(int code) {
  host_->interrupt = code;
}

int EngineThread::interruptCode() const {
  return host_->interrupt;
}

int EngineThread::lastModel() const {
  return host_->lastModel;
}

void EngineThread::typeCommand(const QString& line) {
  host_->commands.addLine(line.toStdString());
}

void EngineThread::takeCommands(const QString& file) {
  run([this, name = file.toStdString()](EngineCalls& engine) {
    TAKE(engine.pool, engine.state, name.c_str(), static_cast<int>(name.size()));
    host_->commands.endWait();
  });
}

LogFile& EngineThread::log() {
  return host_->output.log;
}

}  // namespace karst
