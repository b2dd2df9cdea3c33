#include "lobby/frame.h"

#include <algorithm>
#include <utility>

#include "core/numbers.h"
#include "gui/button.h"
#include "gui/developer_console.h"
#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/device_alert.h"
#include "lobby/jukebox.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen.h"
#include "runtime/keys.h"

namespace lobby {

using gui::DisplayObjectStackController, gui::InterstitialEffect, gui::LAYER, gui::Symbol;
using platform::StaticConfig::DESIGNTIME_ASPECT, platform::StaticConfig::DESIGNTIME_HEIGHT;
using runtime::Rectangle;

static constexpr double fadeDuration = 0.7, fadeDurationOnSteam = 0.05, musicVolume = 0.65;

Frame::Frame(Client& client) : client_(client) {}
Frame::~Frame() = default;

void Frame::initGUI() {
  gui::Gui& gui = client_.gui;
  runtime::Stage& stage = client_.application.stage;
  const platform::NativeAppBackend& device = client_.device;
  recomputeVirtualViewport(stage.stageWidth(), stage.stageHeight());
  listeners_.clear();  // not empty if the lobby is built again after an error
  createStacks();
  if (device.os() == platform::OS::ANDROID) listenToBackKey();

  if (client_.session->login->superuser_level && !device.mobile()) {
    dev_console = std::make_shared<gui::DeveloperConsole>(gui);
    gui.displayList.insert(*dev_console, LAYER::GUI_DEVCONSOLE);
  }

  wg_background_ = std::make_shared<runtime::Image>(gui.picture(background));
  gui.displayList.insert(*wg_background_, LAYER::GUI_BACKGROUND);
  gui.displayList.insert(client_.screens.get<Panel_LobbyTop>(), LAYER::GUI_TOPBAR);
  listeners_.push_back(stage.resized.add([this, &stage] {
    if (stage.stageWidth() > 0 && stage.stageHeight() > 0) {
      layoutGUI(stage.stageWidth(), stage.stageHeight());
    }
  }));

  lobby_jukebox_ = Jukebox::play(gui, "lobby.mp3", musicVolume);
}

// Also removes everything that was shown before.
void Frame::createStacks() {
  gui::Gui& gui = client_.gui;
  screen_stack_.reset();
  dialogs_stack_.reset();
  gui.displayList.clear();

  const platform::NativeAppBackend& device = client_.device;
  const bool onSteam = device.appPlatform() == platform::ApplicationPlatform::STEAM;
  const double fading = onSteam ? fadeDurationOnSteam : fadeDuration;
  const bool isMobile = device.mobile();
  dialogs_stack_ = std::make_unique<Stack>(
      gui, isMobile ? InterstitialEffect::instantSwapWithCentering : InterstitialEffect::fade,
      /*duration=*/isMobile ? 0 : fading, LAYER::GUI_MODAL_DIALOG, LAYER::GUI_MODAL_DIALOG_TINT);
  screen_stack_ = std::make_unique<Stack>(gui, InterstitialEffect::instantSwap, /*duration=*/0, LAYER::GUI);
}

// The key is cancelled, because the system would close the game otherwise.
void Frame::listenToBackKey() {
  const auto takeBackKey = [](runtime::KeyEvent& key) {
    if (key.code != runtime::keyBack) return false;
    key.cancel();
    key.stop();
    return true;
  };
  runtime::Stage& stage = client_.application.stage;
  listeners_.push_back(stage.keyDown.add([this, takeBackKey](runtime::KeyEvent& key) {
    if (takeBackKey(key)) onBackKey();
  }));
  listeners_.push_back(stage.keyUp.add([takeBackKey](runtime::KeyEvent& key) { takeBackKey(key); }));
}

void Frame::update() {
  if (needs_refill_) refill();  // before the updates, since it may close a view
  dialogs_stack_->update();
  runPendingChanges();
  screen_stack_->update();
}

void Frame::refill() {
  needs_refill_ = defersRefill();
  if (needs_refill_) return;
  screen_stack_->refill();
  dialogs_stack_->refill();
  runPendingChanges();
}

// Whether a battle or a transition is running, or an animation blocks the input. Requests block it too, but
// the views may be filled again while the player waits for one.
bool Frame::defersRefill() const {
  return client_.battles.running() || !queued_changes_.empty() || dialogs_stack_->inTransition() ||
         screen_stack_->inTransition() || (client_.application.stage.isInputBlocked() && !player_waits);
}

void Frame::announce(std::string_view what, runtime::DisplayObject& control) {
  moments.dispatch(client_.application.errors, what, control);
}

void Frame::muteLobbyJukebox() {
  if (lobby_jukebox_) lobby_jukebox_->mute();
}
void Frame::unmuteLobbyJukebox() {
  if (lobby_jukebox_) lobby_jukebox_->unmute();
}

// Clicks

void Frame::onClick(runtime::DisplayObject& control, Callback handler) {
  // Queued changes may close the top dialog and open it again. Then the handler is for the next showing,
  // unless it is set by the `fill` of the current one.
  const bool mayDialogReopen = !queued_changes_.empty() && !dialogs_stack_->isFilling();
  if (!mayDialogReopen && dialogs_stack_->addClickHandler(control, handler)) return;  // in the top dialog
  if (screen_stack_->addClickHandler(control, handler)) return;                       // in the top screen
  clicks_set_in_advance_.insert_or_assign(&control, std::move(handler));
}

void Frame::closeOnClick(runtime::DisplayObject& control, Symbol& dialog, Callback on_close) {
  onClick(control, [this, &dialog, on_close = std::move(on_close)] { closeModalDialog(dialog, on_close); });
}

// Returns the click handlers that `onClick` has stored because the view wasn't shown yet, and forgets them.
Frame::Stack::Clicks Frame::takeClicksSetInAdvance(const Symbol& view) {
  Stack::Clicks clicks;
  for (auto next = clicks_set_in_advance_.begin(); next != clicks_set_in_advance_.end();) {
    const auto click = next++;  // advances first, because `extract` invalidates the iterator
    const runtime::DisplayObject& control = *click->first;
    if (view.contains(control)) clicks.insert(clicks_set_in_advance_.extract(click));
  }
  return clicks;
}

// A phone's back key clicks the view's button for closing it or going back.
void Frame::onBackKey() {
  const runtime::Stage& stage = client_.application.stage;
  const double now = client_.application.clock->milliseconds();
  const double sinceLastPress = now - back_pressed_at_;
  back_pressed_at_ = now;
  if (player_waits || stage.isInputBlocked() || DeviceAlert::isOpen(stage)) return;

  const bool isInKingdom = !dialogs_stack_->on() && screen_stack_->objectsStack().size() == 1;
  if (!isInKingdom) return clickClosingButton();
  // The back key quits the game only if it wasn't pressed during the last second. Otherwise one press too
  // many while closing several views would quit it.
  constexpr double shortestPause = 1000;  // milliseconds
  if (!tutorialRuns() && sinceLastPress >= shortestPause) {
    client_.exit();
  } else {
    client_.gui.sounds.Play("gui_cancel");
  }
}

// Clicks the button that closes the top dialog, or the top screen if no dialog is open.
void Frame::clickClosingButton() {
  const bool isDialog = dialogs_stack_->on();
  const Stack& stack = isDialog ? *dialogs_stack_ : *screen_stack_;
  const auto* view = dynamic_cast<const Symbol*>(stack.objectOnTop());
  if (!view) return;
  runtime::DisplayObject* control = view->find(isDialog ? "btn_close" : "btn_back");
  if (!control && isDialog) control = view->find("btn_no");  // questions have no button for closing
  if (!control) return;

  const auto* button = dynamic_cast<const gui::Button*>(control);
  const bool isUsable = control->visible && (!button || button->enabled());
  const gui::ClickHandler* click = stack.findClickHandler(*control);
  if (click && isUsable && !tutorialRuns()) {
    (*click)();
  } else {
    client_.gui.sounds.Play("gui_cancel");
  }
}

// Dialogs

void Frame::enqueueChange(Callback change) {
  queued_changes_.push_back(std::move(change));
  runPendingChanges();
}

// Runs what is waiting, until a transition begins or nothing is left. Changes that a dialog's `fill` requests
// wait until it has ended.
void Frame::runPendingChanges() {
  while (!dialogs_stack_->inTransition() && !dialogs_stack_->isFilling()) {
    const bool hasChanged = closeUncoveredDialog() || runQueuedChange() || showWaitingMessages();
    if (!hasChanged) return;
  }
}

// Closes the top dialog if this was requested while another one covered it. Returns false if it wasn't.
bool Frame::closeUncoveredDialog() {
  const auto postponed = std::ranges::find_if(postponed_closings_, [&](const Closing& closing) {
    return closing.dialog == dialogs_stack_->objectOnTop();
  });
  if (postponed == postponed_closings_.end()) return false;
  Closing closing = std::move(*postponed);
  postponed_closings_.erase(postponed);
  closeOrPostpone(std::move(closing));
  return true;
}

bool Frame::runQueuedChange() {
  if (queued_changes_.empty()) return false;
  const Callback change = std::move(queued_changes_.front());
  queued_changes_.pop_front();
  change();
  return true;
}

// Looks for a dialog that has been closed, and shows the first message that has waited for it. Returns false
// if there is no such dialog.
bool Frame::showWaitingMessages() {
  const auto closed = std::ranges::find_if(
      waiting_messages_, [&](const auto& entry) { return !dialogs_stack_->hasObject(*entry.first); });
  if (closed == waiting_messages_.end()) return false;
  Symbol& dialog = *closed->first;
  std::deque<Callback> messages = std::move(closed->second);
  waiting_messages_.erase(closed);
  // The first one uses the dialog again, so the others continue to wait.
  for (Callback& show : messages) showInTurn(dialog, std::move(show));
  return true;
}

static double timescaleOf(Frame::Transition transition) { return transition == Frame::instantly ? 0 : 1; }

void Frame::showModalDialog(Symbol& dialog, ViewCallbacks callbacks, Transition transition) {
  callbacks.clicks.merge(takeClicksSetInAdvance(dialog));
  enqueueChange([this, &dialog, callbacks = std::move(callbacks), transition] {
    if (!dialogs_stack_->hasObject(dialog)) {
      dialogs_stack_->show(dialog, callbacks, timescaleOf(transition));
    } else if (dialogs_stack_->objectOnTop() == &dialog) {
      dialogs_stack_->replace(callbacks);
    }  // otherwise it is covered, and a dialog can't be open twice
  });
}

void Frame::showInTurn(Symbol& dialog, Callback show) {
  // A dialog gets its entry here when a message is shown, and loses it after it has been closed.
  const bool hasShownMessage = waiting_messages_.contains(&dialog);
  // A queued change may be the one that opens the dialog.
  const bool mayBeOpen =
      !queued_changes_.empty() || dialogs_stack_->inTransition() || dialogs_stack_->hasObject(dialog);
  const bool isInUse = hasShownMessage && mayBeOpen;
  if (isInUse) {
    waiting_messages_[&dialog].push_back(std::move(show));  // `runPendingChanges` shows it later
  } else {
    waiting_messages_.try_emplace(&dialog);  // an empty list, which makes the next messages wait
    show();
  }
}

void Frame::closeModalDialog(Symbol& dialog, Callback on_close, Transition transition) {
  enqueueChange(
      [this, closing = Closing{&dialog, std::move(on_close), transition}] { closeOrPostpone(closing); });
}

// Closes the dialog if it is on top. If another one covers it, it is closed once it is on top again. If it
// isn't open, only the callback is called.
void Frame::closeOrPostpone(Closing closing) {
  if (dialogs_stack_->objectOnTop() == closing.dialog) {
    dialogs_stack_->hide(std::move(closing.on_close), timescaleOf(closing.transition));
  } else if (dialogs_stack_->hasObject(*closing.dialog)) {
    const auto earlier = std::ranges::find(postponed_closings_, closing.dialog, &Closing::dialog);
    if (earlier == postponed_closings_.end()) {
      postponed_closings_.push_back(std::move(closing));
    } else if (closing.on_close) {
      earlier->on_close = [first = std::move(earlier->on_close), second = std::move(closing.on_close)] {
        if (first) first();
        second();
      };
    }
  } else if (closing.on_close) {
    closing.on_close();
  }
}

void Frame::waitModalDialogInterstateFinish(Callback on_ready) { enqueueChange(std::move(on_ready)); }

bool Frame::isIdle() const {
  return !client_.battles.running() && !player_waits && queued_changes_.empty() && !dialogs_stack_->on() &&
         !screen_stack_->inTransition();
}

Symbol* Frame::modalDialog() const { return dynamic_cast<Symbol*>(dialogs_stack_->objectOnTop()); }

bool Frame::isOpen(const Symbol& view) const {
  return dialogs_stack_->hasObject(view) || screen_stack_->hasObject(view);
}

bool Frame::isOpen(std::string_view screen) const {
  return std::ranges::any_of(screen_stack_->objectsStack(),
                             [&](const Stack::Element* open) { return open->name == screen; });
}

// Screens

void Frame::showScreen(Screen& screen, ViewCallbacks callbacks) {
  callbacks.fill = [this, &screen, fill = std::move(callbacks.fill)] {
    if (fill) fill();
    layoutScreen(screen);
  };
  // Adds handlers that `onClick` has stored for this screen. Those in `callbacks` take precedence.
  callbacks.clicks.merge(takeClicksSetInAdvance(screen));
  if (auto* back = screen.find("btn_back")) callbacks.clicks.try_emplace(back, [this] { leaveScreen(); });
  if (this->screen() == &screen) {
    screen_stack_->replace(std::move(callbacks));  // the earlier `on_closed` callbacks stay
  } else {
    client_.gui.pauseRepeatedTaps();
    screen_stack_->show(screen, std::move(callbacks));
  }
  updatePanelAndBackground();
}

void Frame::leaveScreen(Callback on_closed) {
  const auto close = [this, &leaving = *screen(), on_closed = std::move(on_closed)] {
    closeScreen(leaving, on_closed);
  };
  const auto leave = screen_stack_->top().leave;
  if (leave) return leave(close);  // calls `close` when the screen has been saved
  close();
}

void Frame::closeScreen(Screen& screen, Callback on_closed) {
  ASSERT(screen_stack_->objectsStack().front() != &screen, "the kingdom is never closed");
  if (this->screen() == &screen) {
    client_.gui.pauseRepeatedTaps();
    screen_stack_->hide(std::move(on_closed));
  } else {
    screen_stack_->endCovered(screen);
    if (on_closed) on_closed();
  }
  updatePanelAndBackground();
}

void Frame::closeScreensAbove(Screen& screen, Callback on_closed) {
  ASSERT(isOpen(screen), "there is no way back to it");
  if (this->screen() == &screen) {
    if (on_closed) on_closed();
    return;
  }
  cancelCloseCallbacks();
  leaveScreen([this, &screen, on_closed = std::move(on_closed)] { closeScreensAbove(screen, on_closed); });
}

void Frame::forceCloseScreens() {
  while (screen_stack_->objectsStack().size() > 1) {
    cancelCloseCallbacks();
    closeScreen(*screen());  // unlike `leaveScreen`, this saves nothing
  }
}

// When the top screen closes, its `on_closed` callbacks aren't called.
void Frame::cancelCloseCallbacks() { takeCloseCallback(*screen()).cancel(); }

// Callbacks that are called together, or cancelled together when this is destroyed. Otherwise each `Done`
// that was never called would report an error. Cancelling has no effect on those that were called.
struct CloseCallbacks {
  std::vector<runtime::Done> callbacks;

  void call() const {
    for (const runtime::Done& callback : callbacks) callback();
  }
  ~CloseCallbacks() {
    for (const runtime::Done& callback : callbacks) callback.cancel();
  }
};

runtime::Done Frame::takeCloseCallback(const Screen& screen) {
  if (this->screen() != &screen) return {};
  const auto taken = std::make_shared<CloseCallbacks>();
  taken->callbacks = std::exchange(screen_stack_->top().on_closed, {});
  const bool isAnyPending = std::ranges::any_of(taken->callbacks, &runtime::Done::operator bool);
  if (!isAnyPending) return {};
  return client_.completion([taken] { taken->call(); });
}

void Frame::updatePanelAndBackground() {
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  panel.setScreenName(screen()->title());
  const bool fillsDisplay = screen()->isMap();
  panel.visible = !fillsDisplay;
  wg_background_->visible = !fillsDisplay;
}

Screen* Frame::screen() const { return dynamic_cast<Screen*>(screen_stack_->objectOnTop()); }

// The display

// Screens are 16:9 at most; on wider displays the background fills the sides.
void Frame::recomputeVirtualViewport(int width, int height) {
  safe_area_insets = client_.device.safeAreaInsets().value_or(std::array<unsigned, 4>{});
  const auto& [left, top, right, bottom] = safe_area_insets;
  safe_area_ = {double(left), double(top), double(width) - left - right, double(height) - top - bottom};
  virtual_viewport_ = safe_area_;
  virtual_viewport_.width = std::min(safe_area_.width, safe_area_.height * DESIGNTIME_ASPECT);
  virtual_viewport_.x += (safe_area_.width - virtual_viewport_.width) / 2;
}

// Larger stages get a lower quality, because they have more pixels to draw.
static Frame::Quality qualityFor(int width, int height) {
  const int pixels = width * height;
  if (pixels >= 1280 * 720) return Frame::Quality::medium;
  if (pixels >= 990 * 540) return Frame::Quality::high;
  return Frame::Quality::best;
}

void Frame::layoutGUI(int width, int height) {
  quality = qualityFor(width, height);
  recomputeVirtualViewport(width, height);
  wg_background_->setWidth(width);
  wg_background_->setHeight(height);
  layoutTopPanel();
  for (Stack::Element* screen : screen_stack_->objectsStack()) layoutScreen(dynamic_cast<Screen&>(*screen));
  dialogs_stack_->setGlobalScale(core::EvalGlobalScaleFactor(height, client_.application.device.dotsPerInch));
  dialogs_stack_->onResize(width, height);
}

// The panel's layout is 1280 units wide. On a display of 2400 x 1080 pixels, a unit has 1.5 pixels, and the
// panel is stretched to 1600 units. On displays narrower than 16:9, it keeps 1280 units, which are smaller.
void Frame::layoutTopPanel() {
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  const double layoutWidth = panel.bounds().x + panel.bounds().width;  // `stretch` doesn't change it
  const bool isDisplayNarrow = safe_area_.width < safe_area_.height * DESIGNTIME_ASPECT;
  const double pixelsPerUnit =
      isDisplayNarrow ? safe_area_.width / layoutWidth : safe_area_.height / DESIGNTIME_HEIGHT;
  const double panelWidth = isDisplayNarrow ? layoutWidth : safe_area_.width / pixelsPerUnit;
  const double leftMargin = safe_area_.x / pixelsPerUnit;  // such as a notch, which the background covers
  const double displayWidth = client_.application.stage.stageWidth() / pixelsPerUnit;
  panel.stretch(panelWidth, leftMargin, displayWidth);
  panel.setScale(pixelsPerUnit);
  panel.setPosition({safe_area_.x, safe_area_.y});
}

void Frame::layoutScreen(Screen& screen) {
  const Rectangle& bounds = screen.bounds();
  const double designWidth = bounds.x + bounds.width;
  const double scale = virtual_viewport_.width / designWidth;
  screen.setScale(scale);
  screen.setPosition({virtual_viewport_.x, virtual_viewport_.y});
  screen.layoutControls(virtual_viewport_.height / scale);
}

double Frame::dialogScale() const { return dialogs_stack_->globalScale(); }

bool Frame::isTablet() const {
  const runtime::Application& application = client_.application;
  return core::PixelsToCentimeters(application.stage.stageHeight(), application.device.dotsPerInch) >
         platform::StaticConfig::GENERIC_PHONE_HEIGHT_CM;
}

void Frame::turnFullscreenOn() {
  if (client_.device.mobile()) return;
  client_.application.stage.fullScreen = true;
  client_.options.fullscreen_activated = true;
  client_.track.CustomEvent(platform::Metric::FULLSCREEN_ON);
}

}  // namespace lobby
