#include "runtime/application.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "runtime/offscreen_window.h"
#include "runtime/screen_window.h"

namespace runtime {

// Returns null if the program draws nothing.
static std::unique_ptr<Window> makeWindow(const Application::Options& options) {
  if (options.display == Application::Display::none) return nullptr;
  if (options.display == Application::Display::offscreen) return std::make_unique<OffscreenWindow>();
  return std::make_unique<ScreenWindow>(options.title, options.width, options.height);
}

Application::Application(Options options)
    : window_(makeWindow(options)),
      errors(log),
      device(options.device.withScreen(options.display == Display::window, options.width, options.height)),
      clock(options.clock ? std::move(options.clock) : std::make_shared<SystemClock>()),
      files(std::move(options.folder), std::move(options.userFolder)),
      timers(*clock, errors),
      clips(errors),
      stage(errors, options.width, options.height),
      mixer(*clock, errors, options.sound),
      network(errors),
      lastTurn_(clock->milliseconds()),
      timeOnStandby_(clock->timeOnStandby()) {
  if (options.sound && mixer.silent()) log.write("No sound device: the game continues without sound.");
}

Application::~Application() {
  stage.removeChildren();
  // Some objects may just have been passed to `destroyLater`. They still use this application's members.
  destroyObjects();
}

void Application::turn() {
  timers.beginTurn();  // timers that are started from here on wait for the next turn
  receiveData();
  const bool isClosedByUser = window_ && window_->pollEvents(stage);
  if (isClosedByUser) quit();
  const bool isPaused = !canExecuteInBackground && !stage.isActive();
  if (isPaused) return;

  const bool isBackKeyUnhandled = stage.deliverInput();
  if (isBackKeyUnhandled && device.isPhone()) quit();
  timers.turn();  // calls the timers that are due

  const double now = clock->milliseconds();
  const double seconds = (now - lastTurn_) / 1000;  // since the last turn
  lastTurn_ = now;
  clips.advance(seconds);
  stage.frame.dispatch(errors, seconds);
  mixer.completeFinished();  // calls the callbacks of sounds that have ended
  if (window_) errors.guard([&] { drawStage(now); });
  destroyObjects();
}

// On standby, some graphics drivers lose the content of textures. SDL only reports that on phones.
void Application::renewGraphicsAfterStandby() {
  constexpr double shortestStandby = 100;  // milliseconds; less may be an inaccuracy of the clock
  const double timeOnStandby = clock->timeOnStandby();
  const bool wasOnStandby = timeOnStandby > timeOnStandby_ + shortestStandby;
  timeOnStandby_ = timeOnStandby;
  if (wasOnStandby && window_) window_->loseDevice();
}

void Application::drawStage(double now) {
  const bool hasChanged = window_->draw(stage, now);
  if (hasChanged) ++framesDrawn_;
}

// Receives responses, and continues loading.
void Application::receiveData() {
  renewGraphicsAfterStandby();  // first, because the callbacks below may draw pictures
  network.serve();
  poll.dispatch(errors);  // the listeners read sockets or load assets; `errors` logs their exceptions
}

// Destroys the objects that were passed to `destroyLater`, and then calls the functions that were passed to
// `afterDestruction`.
void Application::destroyObjects() {
  while (!objectsToDestroy_.empty()) {  // repeated, because the destructors may add objects
    auto objects = std::exchange(objectsToDestroy_, {});
    objects.clear();
  }
  const auto calls = std::exchange(afterDestruction_, {});
  for (const auto& call : calls) errors.guard(call);
}

// How often input is handled at low frame rates
static constexpr std::chrono::milliseconds inputInterval(16);

int Application::run() {
  using std::chrono::steady_clock;
  auto nextTurn = steady_clock::now();
  while (!quitting_) {
    // At low frame rates, the next turn begins earlier if input is waiting, but not before this time.
    const auto earliestInputTurn = steady_clock::now() + inputInterval;
    turn();

    const double turnsPerSecond = std::clamp(frameRate, 1.0, 1000.0);
    const std::chrono::duration<double> turnLength(1 / turnsPerSecond);
    nextTurn += std::chrono::duration_cast<steady_clock::duration>(turnLength);
    nextTurn = std::max(nextTurn, steady_clock::now());  // a late turn isn't made up for by faster ones
    const bool isInputWaiting = receiveDataUntil(nextTurn, earliestInputTurn);
    if (isInputWaiting) nextTurn = steady_clock::now();
  }
  quitting_ = false;  // so that `run` can be called again
  return exitCode_;
}

static double millisecondsUntil(std::chrono::steady_clock::time_point time) {
  const std::chrono::duration<double, std::milli> timeLeft = time - std::chrono::steady_clock::now();
  return timeLeft.count();
}

// Receives data until `nextTurn`. From `earliestInputTurn` on, returns true as soon as input is waiting.
bool Application::receiveDataUntil(Time nextTurn, Time earliestInputTurn) {
  while (!quitting_ && millisecondsUntil(nextTurn) >= 1) {
    // Arriving data ends this wait, but input doesn't. So it is limited, to look for input regularly.
    const double longestWait = inputInterval.count();
    network.wait(std::min(millisecondsUntil(nextTurn), longestWait));
    const bool isTurnDue = millisecondsUntil(nextTurn) <= 0;
    if (!isTurnDue) receiveData();  // otherwise the next turn does it

    const bool mayHandleInput = window_ && std::chrono::steady_clock::now() >= earliestInputTurn;
    if (mayHandleInput && window_->hasEvents()) return true;
  }
  // Less than a millisecond is left, and `Network::wait` only waits for whole ones.
  if (!quitting_) std::this_thread::sleep_until(nextTurn);
  return false;
}

void Application::quit(int exitCode) {
  quitting_ = true;
  exitCode_ = exitCode;
}

PicturePtr Application::draw(const DisplayObject& object, int width, int height, const Matrix& place) {
  if (!window_) return std::make_shared<Picture>(width, height);
  return window_->draw(object, width, height, place);
}

PicturePtr Application::snapshot() { return draw(stage, stage.stageWidth(), stage.stageHeight()); }

}  // namespace runtime
