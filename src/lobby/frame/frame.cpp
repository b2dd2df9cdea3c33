#include "lobby/frame/frame.h"

#include <algorithm>
#include <utility>

#include "core/screen_lengths.h"
#include "gui/developer_console.h"
#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/frame/back_key.h"
#include "lobby/frame/dialog_queue.h"
#include "lobby/frame/jukebox.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen.h"

namespace lobby {

using gui::DisplayObjectStackController, gui::InterstitialEffect, gui::LAYER, gui::Symbol;

static constexpr double fade_duration = 0.7, fade_duration_on_steam = 0.05, music_volume = 0.65;

Frame::Frame(Client& client) : client_(client) {}
Frame::~Frame() = default;

void Frame::initGUI() {
  gui::Gui& gui = client_.gui;
  runtime::Stage& stage = client_.application.stage;
  const platform::NativeAppBackend& device = client_.device;
  recomputeVirtualViewport(stage.stageWidth(), stage.stageHeight());
  listeners_.clear();  // not empty if the lobby is built again after an error
  createStacks();
  if (device.os() == platform::OS::ANDROID) {
    back_key_ = std::make_unique<BackKey>(client_, *dialogs_stack_, *screen_stack_);
  }

  const bool is_developer = client_.session->login->superuser_level.has_value();
  if (is_developer && !device.mobile()) {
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

  lobby_jukebox_ = Jukebox::play(gui, "lobby.mp3", music_volume);
}

// Creates empty stacks of dialogs and screens. Also removes everything that was shown before.
void Frame::createStacks() {
  gui::Gui& gui = client_.gui;
  back_key_.reset();  // these two use the stacks
  dialog_queue_.reset();
  screen_stack_.reset();
  dialogs_stack_.reset();
  gui.displayList.clear();

  const platform::NativeAppBackend& device = client_.device;
  const bool is_on_steam = device.appPlatform() == platform::ApplicationPlatform::STEAM;
  InterstitialEffect effect = InterstitialEffect::fade;
  double duration = is_on_steam ? fade_duration_on_steam : fade_duration;
  if (device.mobile()) {
    effect = InterstitialEffect::instantSwapWithCentering;
    duration = 0;
  }
  dialogs_stack_ = std::make_unique<Stack>(gui, effect, duration, LAYER::GUI_MODAL_DIALOG,
                                           LAYER::GUI_MODAL_DIALOG_TINT);  // darkens what is below a dialog
  dialog_queue_ = std::make_unique<DialogQueue>(*dialogs_stack_);
  screen_stack_ = std::make_unique<Stack>(gui, InterstitialEffect::instantSwap, /*duration=*/0, LAYER::GUI);
}

void Frame::update() {
  if (needs_refill_) refill();  // before the updates, since it may close a view
  dialogs_stack_->update();
  dialog_queue_->run();
  screen_stack_->update();
}

void Frame::refill() {
  needs_refill_ = defersRefill();
  if (needs_refill_) return;  // `update` calls this again in the next frame
  screen_stack_->refill();
  dialogs_stack_->refill();
  dialog_queue_->run();  // such as the closing of a dialog that has nothing left to offer
}

// Whether a battle or a transition is running, or an animation blocks the input.
bool Frame::defersRefill() const {
  if (client_.battles.running()) return true;
  const bool are_dialogs_changing = !dialog_queue_->empty() || dialogs_stack_->inTransition();
  if (are_dialogs_changing || screen_stack_->inTransition()) return true;
  // Requests block the input too, but the views may be filled again while the player waits for one.
  return client_.application.stage.isInputBlocked() && !player_waits;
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
  // If changes are queued, the top dialog may be closed and opened again first. The handler is then stored
  // for the next time it opens, unless the `fill` of the open dialog is just setting its handlers.
  const bool may_dialog_reopen = !dialog_queue_->empty() && !dialogs_stack_->isFilling();
  if (!may_dialog_reopen) {
    const bool is_in_top_dialog = dialogs_stack_->addClickHandler(control, handler);
    if (is_in_top_dialog) return;
  }
  const bool is_in_top_screen = screen_stack_->addClickHandler(control, handler);
  if (is_in_top_screen) return;
  clicks_set_in_advance_.insert_or_assign(&control, std::move(handler));  // until the control's view is shown
}

void Frame::closeOnClick(runtime::DisplayObject& control, Symbol& dialog, Callback on_close) {
  const auto close = [this, &dialog, on_close = std::move(on_close)] { closeModalDialog(dialog, on_close); };
  onClick(control, close);
}

// Returns the click handlers that `onClick` has stored because the view wasn't shown yet, and forgets them.
Frame::Stack::Clicks Frame::takeClicksSetInAdvance(const Symbol& view) {
  Stack::Clicks taken, remaining;
  for (const auto& [control, handler] : clicks_set_in_advance_) {
    const bool is_in_view = view.contains(*control);
    Stack::Clicks& clicks = is_in_view ? taken : remaining;
    clicks[control] = handler;
  }
  clicks_set_in_advance_ = remaining;
  return taken;
}

// Dialogs

// Returns the factor for the duration of a transition.
static double timescaleOf(Frame::Transition transition) { return transition == Frame::instantly ? 0 : 1; }

void Frame::showModalDialog(Symbol& dialog, ViewCallbacks callbacks, Transition transition) {
  callbacks.clicks.merge(takeClicksSetInAdvance(dialog));  // handlers that `onClick` has stored
  dialog_queue_->open(dialog, std::move(callbacks), timescaleOf(transition));
}

void Frame::closeModalDialog(Symbol& dialog, Callback on_close, Transition transition) {
  dialog_queue_->close(dialog, std::move(on_close), timescaleOf(transition));
}

void Frame::showInTurn(Symbol& dialog, Callback show) { dialog_queue_->showInTurn(dialog, std::move(show)); }

void Frame::waitModalDialogInterstateFinish(Callback on_ready) {
  dialog_queue_->callAfterChanges(std::move(on_ready));
}

bool Frame::isIdle() const {
  if (client_.battles.running() || player_waits) return false;
  const bool are_dialogs_changing = !dialog_queue_->empty();
  if (are_dialogs_changing || dialogs_stack_->on()) return false;
  return !screen_stack_->inTransition();
}

Symbol* Frame::modalDialog() const { return dynamic_cast<Symbol*>(dialogs_stack_->objectOnTop()); }

bool Frame::isOpen(const Symbol& view) const {
  return dialogs_stack_->hasObject(view) || screen_stack_->hasObject(view);
}

bool Frame::isOpen(std::string_view screen) const {
  for (const Stack::Element* open_screen : screen_stack_->objectsStack()) {
    if (open_screen->name == screen) return true;
  }
  return false;
}

// Screens

void Frame::showScreen(Screen& screen, ViewCallbacks callbacks) {
  const auto fill_and_layout = [this, &screen, fill = std::move(callbacks.fill)] {
    if (fill) fill();
    layout_.layoutScreen(screen);
  };
  callbacks.fill = fill_and_layout;

  // Adds handlers that `onClick` has stored for this screen. `merge` keeps those that `callbacks` has
  // already.
  callbacks.clicks.merge(takeClicksSetInAdvance(screen));
  runtime::DisplayObject* back = screen.find("btn_back");
  if (back) callbacks.clicks.try_emplace(back, [this] { leaveScreen(); });  // unless it has a handler already

  const bool is_on_top = this->screen() == &screen;
  if (is_on_top) {
    screen_stack_->replace(std::move(callbacks));  // the earlier `on_closed` callbacks stay
  } else {
    client_.gui.taps.pauseRepeated();
    screen_stack_->show(screen, std::move(callbacks));
  }
  updatePanelAndBackground();
}

void Frame::leaveScreen(Callback on_closed) {
  Screen& top_screen = *screen();
  const auto close = [this, &top_screen, on_closed = std::move(on_closed)] {
    closeScreen(top_screen, on_closed);
  };
  const auto leave = screen_stack_->top().beforeClose;  // not set if there is nothing to save
  if (leave) {
    leave(close);  // calls `close` when the screen has been saved
  } else {
    close();
  }
}

void Frame::closeScreen(Screen& screen, Callback on_closed) {
  ASSERT(screen_stack_->objectsStack().front() != &screen, "the kingdom is never closed");
  const bool is_on_top = this->screen() == &screen;
  if (is_on_top) {
    client_.gui.taps.pauseRepeated();
    screen_stack_->hide(std::move(on_closed));
  } else {
    screen_stack_->endCovered(screen);
    if (on_closed) on_closed();
  }
  updatePanelAndBackground();
}

void Frame::closeScreensAbove(Screen& screen, Callback on_closed) {
  ASSERT(isOpen(screen), "there is no way back to it");
  const bool is_on_top = this->screen() == &screen;
  if (is_on_top) {
    if (on_closed) on_closed();
    return;
  }
  cancelCloseCallbacks();
  const auto close_others = [this, &screen, on_closed = std::move(on_closed)] {
    closeScreensAbove(screen, on_closed);
  };
  leaveScreen(close_others);  // closes the top screen, and then calls this function again for the next one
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
  const bool is_on_top = this->screen() == &screen;
  if (!is_on_top) return {};
  const auto taken = std::make_shared<CloseCallbacks>();  // lives as long as the callback that is returned
  taken->callbacks = std::exchange(screen_stack_->top().onClosed, {});

  bool is_any_pending = false;  // otherwise all have been called or cancelled already
  for (const runtime::Done& callback : taken->callbacks) {
    if (callback) is_any_pending = true;
  }
  if (!is_any_pending) return {};
  return client_.completion([taken] { taken->call(); });
}

void Frame::updatePanelAndBackground() {
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  panel.setScreenName(screen()->title());
  const bool fills_display = screen()->isMap();  // maps leave no room for the panel
  panel.visible = !fills_display;
  wg_background_->visible = !fills_display;
}

Screen* Frame::screen() const { return dynamic_cast<Screen*>(screen_stack_->objectOnTop()); }

// The display

void Frame::recomputeVirtualViewport(int width, int height) {
  constexpr std::array<unsigned, 4> no_insets{};
  safe_area_insets = client_.device.safeAreaInsets().value_or(no_insets);
  layout_ = DisplayLayout(width, height, safe_area_insets);
}

// Larger stages get a lower quality, because they have more pixels to draw.
static Frame::Quality qualityFor(int width, int height) {
  const int pixels = width * height;
  if (pixels >= 1280 * 720) return Frame::Quality::medium;
  if (pixels >= 990 * 540) return Frame::Quality::high;
  return Frame::Quality::best;
}

// Called at first and whenever the window's size has changed.
void Frame::layoutGUI(int width, int height) {
  quality = qualityFor(width, height);
  recomputeVirtualViewport(width, height);
  wg_background_->setWidth(width);
  wg_background_->setHeight(height);
  layout_.layoutTopPanel(client_.screens.get<Panel_LobbyTop>());
  for (Stack::Element* screen : screen_stack_->objectsStack()) {
    layout_.layoutScreen(dynamic_cast<Screen&>(*screen));
  }

  const double scale_of_dialogs = core::EvalGlobalScaleFactor(height, client_.application.device.dotsPerInch);
  dialogs_stack_->setGlobalScale(scale_of_dialogs);
  dialogs_stack_->onResize(width, height);
}

double Frame::dialogScale() const { return dialogs_stack_->globalScale(); }

bool Frame::isTablet() const {
  const runtime::Application& application = client_.application;
  const double centimeters =
      core::PixelsToCentimeters(application.stage.stageHeight(), application.device.dotsPerInch);
  return centimeters > platform::StaticConfig::GENERIC_PHONE_HEIGHT_CM;
}

void Frame::turnFullscreenOn() {
  if (client_.device.mobile()) return;
  client_.application.stage.fullScreen = true;
  client_.options.fullscreen_activated = true;
  client_.track.CustomEvent(platform::Metric::FULLSCREEN_ON);
}

}  // namespace lobby
