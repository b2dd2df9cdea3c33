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
using platform::StaticConfig::DESIGNTIME_ASPECT;
using runtime::Rectangle;

static constexpr double fadeDuration = 0.7, fadeDurationOnSteam = 0.05, musicVolume = 0.65;

Frame::Frame(Client& client) : client_(client) {}
Frame::~Frame() = default;

void Frame::initGUI() {
  gui::Gui& gui = client_.gui;
  runtime::Stage& stage = client_.application.stage;
  const platform::NativeAppBackend& device = client_.device;
  recomputeVirtualViewport(stage.stageWidth(), stage.stageHeight());
  listeners_.clear();
  screen_stack_.reset();
  dialogs_stack_.reset();
  gui.displayList.clear();

  const bool onSteam = device.appPlatform() == platform::ApplicationPlatform::STEAM;
  dialogs_stack_ = std::make_unique<Stack>(
      gui, device.mobile() ? InterstitialEffect::instantSwapWithCentering : InterstitialEffect::fade,
      device.mobile() ? 0
      : onSteam       ? fadeDurationOnSteam
                      : fadeDuration,
      LAYER::GUI_MODAL_DIALOG, LAYER::GUI_MODAL_DIALOG_TINT);
  screen_stack_ = std::make_unique<Stack>(gui, InterstitialEffect::instantSwap, 0, LAYER::GUI);

  if (device.os() == platform::OS::ANDROID) {
    const auto listen = [&](runtime::Signal<runtime::KeyEvent&>& keys, bool acts) {
      listeners_.push_back(keys.add([this, acts](runtime::KeyEvent& key) {
        if (key.code != runtime::keyBack) return;
        key.cancel();
        key.stop();
        if (acts) onBackKey();
      }));
    };
    listen(stage.keyDown, true);
    listen(stage.keyUp, false);
  }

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

void Frame::update() {
  if (needs_refill_) refill();  // before the updates, since it may close a view
  dialogs_stack_->update();
  runChanges();
  screen_stack_->update();
}

void Frame::refill() {
  needs_refill_ = defersRefill();
  if (needs_refill_) return;
  screen_stack_->refill();
  dialogs_stack_->refill();
  runChanges();
}

// Whether a battle or a transition is running, or input is blocked, for instance by an animation
bool Frame::defersRefill() const {
  return client_.battles.running() || !changes_.empty() || dialogs_stack_->inTransition() ||
         screen_stack_->inTransition() || (client_.application.stage.isInputBlocked() && !locked);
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
  if ((changes_.empty() || fills_dialog_) && dialogs_stack_->addClickHandler(control, handler)) return;
  if (screen_stack_->addClickHandler(control, handler)) return;
  collected_.insert_or_assign(&control, std::move(handler));
}

void Frame::closeOnClick(runtime::DisplayObject& control, Symbol& dialog, Callback on_close) {
  onClick(control, [this, &dialog, on_close = std::move(on_close)] { closeModalDialog(dialog, on_close); });
}

Frame::Stack::Clicks Frame::takeClicks(const Symbol& view) {
  Stack::Clicks clicks;
  for (auto next = collected_.begin(); next != collected_.end();) {
    const auto click = next++;
    if (view.contains(*click->first)) clicks.insert(collected_.extract(click));
  }
  return clicks;
}

// A phone's back key clicks the view's button for closing it or going back.
void Frame::onBackKey() {
  const runtime::Stage& stage = client_.application.stage;
  const double now = client_.application.clock->milliseconds(), last = std::exchange(last_back_, now);
  if (locked || stage.isInputBlocked() || DeviceAlert::isOpen(stage)) return;
  if (!dialogs_stack_->on() && screen_stack_->objectsStack().size() == 1) {
    // The back key quits the game only if it wasn't pressed during the last second (in ms). Otherwise one
    // press too many while closing several views would quit it.
    constexpr double oneTooMany = 1000;
    if (!tutorialRuns() && now - last >= oneTooMany) return client_.exit();
    client_.gui.sounds.Play("gui_cancel");
    return;
  }
  const Stack& stack = dialogs_stack_->on() ? *dialogs_stack_ : *screen_stack_;
  const auto* view = dynamic_cast<const Symbol*>(stack.objectOnTop());
  if (!view) return;
  runtime::DisplayObject* control = nullptr;
  for (const char* name : {"btn_close", "btn_no", "btn_back"}) {
    const bool isOfScreen = &stack == screen_stack_.get();
    if (!control && isOfScreen == (name == std::string_view("btn_back"))) control = view->find(name);
  }
  if (!control) return;
  const auto* button = dynamic_cast<const gui::Button*>(control);
  const gui::ClickHandler* handler = stack.findClickHandler(*control);
  if (tutorialRuns() || !handler || !control->visible || (button && !button->enabled())) {
    client_.gui.sounds.Play("gui_cancel");
  } else {
    (*handler)();
  }
}

// Dialogs

void Frame::enqueueChange(Callback change) {
  changes_.push_back(std::move(change));
  runChanges();
}

void Frame::runChanges() {
  while (!dialogs_stack_->inTransition() && !fills_dialog_) {
    const auto uncovered = std::ranges::find_if(
        covered_, [&](const Close& close) { return close.dialog == dialogs_stack_->objectOnTop(); });
    if (uncovered != covered_.end()) {
      const Close close = std::move(*uncovered);
      covered_.erase(uncovered);
      hide(close);
    } else if (!changes_.empty()) {
      const Callback next = std::move(changes_.front());
      changes_.pop_front();
      next();
    } else {
      const auto gone = std::ranges::find_if(
          in_turn_, [&](const auto& entry) { return !dialogs_stack_->hasObject(*entry.first); });
      if (gone == in_turn_.end()) return;
      std::deque<Callback> waiting = std::move(gone->second);
      Symbol& dialog = *gone->first;
      in_turn_.erase(gone);
      for (Callback& show : waiting) showInTurn(dialog, std::move(show));
    }
  }
}

void Frame::showModalDialog(Symbol& dialog, Showing showing, Transition transition) {
  showing.clicks.merge(takeClicks(dialog));
  showing.fill = [this, fill = std::move(showing.fill)] {
    if (!fill) return;
    fills_dialog_ = true;
    const std::shared_ptr<void> after(nullptr, [this](void*) { fills_dialog_ = false; });
    fill();
  };
  enqueueChange([this, &dialog, showing = std::move(showing), transition] {
    if (!dialogs_stack_->hasObject(dialog)) {
      dialogs_stack_->show(dialog, showing, transition == instantly ? 0 : 1);
    } else if (dialogs_stack_->objectOnTop() == &dialog) {
      dialogs_stack_->replace(showing);
    }
  });
}

void Frame::showInTurn(Symbol& dialog, Callback show) {
  const auto [open, isNew] = in_turn_.try_emplace(&dialog);
  const bool isGone =
      changes_.empty() && !dialogs_stack_->inTransition() && !dialogs_stack_->hasObject(dialog);
  if (isNew || isGone) {
    show();
  } else {
    open->second.push_back(std::move(show));
  }
}

void Frame::closeModalDialog(Symbol& dialog, Callback on_close, Transition transition) {
  enqueueChange([this, close = Close{&dialog, std::move(on_close), transition}] { hide(close); });
}

void Frame::hide(Close close) {
  if (dialogs_stack_->objectOnTop() == close.dialog) {
    dialogs_stack_->hide(std::move(close.on_close), close.transition == instantly ? 0 : 1);
  } else if (dialogs_stack_->hasObject(*close.dialog)) {
    const auto earlier = std::ranges::find(covered_, close.dialog, &Close::dialog);
    if (earlier == covered_.end()) {
      covered_.push_back(std::move(close));
    } else if (close.on_close) {
      earlier->on_close = [first = std::move(earlier->on_close), next = std::move(close.on_close)] {
        if (first) first();
        next();
      };
    }
  } else if (close.on_close) {
    close.on_close();
  }
}

void Frame::waitModalDialogInterstateFinish(Callback on_ready) { enqueueChange(std::move(on_ready)); }

bool Frame::isIdle() const {
  return !client_.battles.running() && !locked && changes_.empty() && !dialogs_stack_->on() &&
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

void Frame::showScreen(Screen& screen, Showing showing) {
  showing.fill = [this, &screen, fill = std::move(showing.fill)] {
    if (fill) fill();
    layoutScreen(screen);
  };
  showing.clicks.merge(takeClicks(screen));
  if (auto* back = screen.find("btn_back")) showing.clicks.try_emplace(back, [this] { leaveScreen(); });
  if (this->screen() == &screen) {
    screen_stack_->replace(std::move(showing));
  } else {
    client_.gui.pauseRepeatedTaps();
    screen_stack_->show(screen, std::move(showing));
  }
  showSurroundings();
}

void Frame::leaveScreen(Callback on_closed) {
  const auto go = [this, &leaving = *screen(), on_closed = std::move(on_closed)] {
    closeScreen(leaving, on_closed);
  };
  const auto leave = screen_stack_->top().leave;
  leave ? leave(go) : go();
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
  showSurroundings();
}

void Frame::closeScreensAbove(Screen& screen, Callback on_closed) {
  ASSERT(isOpen(screen), "there is no way back to it");
  if (this->screen() == &screen) return on_closed ? on_closed() : void();
  takeCloseCallback(*this->screen()).drop();
  leaveScreen([this, &screen, on_closed = std::move(on_closed)] { closeScreensAbove(screen, on_closed); });
}

void Frame::forceCloseScreens() {
  while (screen_stack_->objectsStack().size() > 1) {
    takeCloseCallback(*this->screen()).drop();
    closeScreen(*screen());
  }
}

runtime::Done Frame::takeCloseCallback(const Screen& screen) {
  struct Waiting {
    std::vector<runtime::Done> all;
    ~Waiting() {  // drops the completions that haven't been called
      for (const runtime::Done& done : all) done.drop();
    }
  };
  if (this->screen() != &screen) return {};
  const auto waiting = std::make_shared<Waiting>();
  waiting->all = std::exchange(screen_stack_->top().waiting, {});
  if (std::ranges::none_of(waiting->all, [](const runtime::Done& done) { return bool(done); })) return {};
  return client_.completion([waiting] {
    for (const runtime::Done& done : waiting->all) done();
  });
}

void Frame::showSurroundings() {
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  panel.setScreenName(screen()->title());
  panel.visible = wg_background_->visible = !screen()->isMap();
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

static Frame::Quality qualityFor(int width, int height) {
  const int bytes = width * height * 4;
  return bytes >= 3686400   ? Frame::Quality::medium
         : bytes >= 2138400 ? Frame::Quality::high
                            : Frame::Quality::best;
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

// The panel is as high as on a 16:9 display, and as wide as the display allows.
void Frame::layoutTopPanel() {
  Panel_LobbyTop& panel = client_.screens.get<Panel_LobbyTop>();
  const double width = panel.bounds().x + panel.bounds().width;
  const bool isNarrow = safe_area_.width < safe_area_.height * DESIGNTIME_ASPECT;
  const double scale =
      isNarrow ? safe_area_.width / width : safe_area_.height / platform::StaticConfig::DESIGNTIME_HEIGHT;
  panel.stretch(isNarrow ? width : safe_area_.width / scale, safe_area_.x / scale,
                client_.application.stage.stageWidth() / scale);
  panel.setScale(scale);
  panel.setPosition({safe_area_.x, safe_area_.y});
}

void Frame::layoutScreen(Screen& screen) {
  const Rectangle& bounds = screen.bounds();
  const double scale = virtual_viewport_.width / (bounds.x + bounds.width);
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
