#include "battle/hud/window_plask.h"

#include <algorithm>

#include "battle/colors.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/taps.h"
#include "battle/hud/text_bank.h"
#include "battle/mode.h"
#include "battle/mode_traits.h"

namespace battle {

namespace {

constexpr double bodyWidth = 800, bodyHeight = 250, headerY = -185, buttonY = 190;
constexpr double plaskWidth = 680, plaskHeight = 215, plaskTextSize = 32;
constexpr double betweenCracks = 225;      // maximum title width in the header of a defeat
constexpr double autoclosingDelay = 5000;  // milliseconds

enum class Header { plain, victory, defeat };

Header headerOf(const Game& game, const std::string& type) {
  using namespace bridge::result;
  const std::string& result = game.mode->battleResult;
  if (game.traits().has(REPLAYED)) return Header::plain;
  if (type == DEFEAT || type == AFK) return Header::defeat;
  if (result == VICTORY || result == ENEMY_AFK) return Header::victory;
  const bool isDefeat = !game.versusAI()             ? result == DEFEAT || result == AFK
                        : game.mode->posesAsPlayer() ? result == DEFEAT
                                                     : result == DRAW;
  return isDefeat ? Header::defeat : Header::plain;
}

}  // namespace

WindowPlask::WindowPlask(Game& game, Settings settings) : PanelWindow(game), settings(std::move(settings)) {}

void WindowPlask::Added() {
  game.gui.CloseWindowsForMessageBox();
  PanelWindow::Added();

  auto& body = AddImage("pixel_black_alpha", 0, 0);
  body.setWidth(bodyWidth);
  body.setHeight(bodyHeight);
  AddFrame(bodyHeight);
  if (!settings.noHeader) AddHeader();
  AddText(settings.descriptionText,
          runtime::TextField::Style::centered(plaskTextSize, plaskWidth, plaskHeight), panel_)
      .setPosition({-plaskWidth / 2, -plaskHeight / 2});

  AddButtons();
  // A battle may end while the player is still tapping the board, so the buttons appear after a delay.
  if (const int delay = settings.useAutoclosing ? 600 : settings.buttonsBlockDelay; delay > 0) {
    ShowButtons(false);
    buttonsDelay_ = runtime::DelayedCall(game.timers, delay, [this] { ShowButtons(true); });
  }
  ShowNewestOnly();
}

void WindowPlask::AddHeader() {
  const Header header = headerOf(game, settings.titleType);
  switch (header) {
    case Header::victory:
      AddGlow();
      AddImage("victory_header", -130, headerY);
      AddImage("victory_header", 130, headerY).scaleX = -1;
      break;
    case Header::defeat:
      AddImage("defeat_header", 0, headerY);
      AddImage("img_defeat_sculls", -265, headerY, 0.75);
      AddImage("img_defeat_sculls", 265, headerY, 0.75).scaleX *= -1;
      break;
    case Header::plain:
      AddImage("msgbox_header_pad3", 0, headerY);
  }
  AddTitle(settings.titleText, headerY, 40, white, panel_, header == Header::defeat ? betweenCracks : 340);
}

void WindowPlask::AddGlow() {
  auto& glow = AddImage("hp_glow_dec", 0, 0);
  glow.setWidth(bodyWidth);
  glow.setHeight(bodyHeight);
  glow.tint = 0xFFB040;
  glow.alpha = 0.55;
  glow.blendMode = runtime::BlendMode::add;
}

void WindowPlask::AddButtons() {
  if (settings.isInfoPlask) {
    const double y = settings.titleType == "waiting" ? buttonY + 30 : buttonY;
    buttons_ = {AddCloseButton([this] { Close(); }, y,
                               settings.isExitButton ? TextBank::EXIT_TITLE : TextBank::CLOSE)};
    return;
  }
  const auto addAnswer = [this](double x, runtime::Rgb color, const char* word,
                                void (WindowPlask::*answer)()) {
    auto* button = game.make<UIButtonVariantA>(x, buttonY);
    button->buttonColor = color;
    button->buttonText = game.Text(word);
    button->setScale(0.5);
    button->callback = [this, answer] { (this->*answer)(); };
    buttons_.push_back(AddButton(button));
  };
  addAnswer(-130, 0x00FF00, TextBank::YES, &WindowPlask::Confirm);
  addAnswer(130, 0xFF0000, TextBank::NO, &WindowPlask::Close);
}

void WindowPlask::ShowButtons(bool visible) {
  for (UIButton* button : buttons_) {
    button->visible = visible;
    button->isBlocked = !visible;
  }
}

void WindowPlask::ShowNewestOnly() {
  const auto boxes = game.gui.GetWindows<WindowPlask>();
  for (WindowPlask* box : boxes) {
    box->visible = box == boxes.back();
    box->isCollidable = box->visible;
    for (UIButton* button : box->buttons_) button->isCollidable = box->visible;
  }
}

// Closing

void WindowPlask::Settled() {
  if (settings.useAutoclosing) {
    autoclosing_ = runtime::DelayedCall(game.timers, autoclosingDelay, [this] { Close(); });
  }
}

void WindowPlask::Close() {
  if (isLeaving() || buttonsDelay_.pending()) return;
  autoclosing_.cancel();
  FlyOut();
  if (settings.cancelCallback) settings.cancelCallback();
}

void WindowPlask::Confirm() {
  if (isLeaving()) return;
  Close();
  if (settings.confirmCallback) settings.confirmCallback();
}

void WindowPlask::Removed() {
  buttonsDelay_.cancel();
  autoclosing_.cancel();
  buttons_.clear();
  PanelWindow::Removed();
  ShowNewestOnly();
}

// The dark screen

namespace {

constexpr double darkening = 5, brightening = 10;  // per second

}  // namespace

WindowDarkScreen::WindowDarkScreen(Game& game) : Window(game) {
  isCollidable = true;
  setUpdatable(true);
}

void WindowDarkScreen::Added() {
  Window::Added();
  AddDarkness();
  alpha = 0;
}

void WindowDarkScreen::StageResized() {
  if (numChildren() > 0) CoverScreen(childAt(0));
}

bool WindowDarkScreen::HitTest(int mx, int my) const {
  const auto windows = game.gui.GetWindows<Window>();
  return std::none_of(windows.begin(), windows.end(), [&](const Window* window) {
    return window != this && (Taps::FindIn(*window, {double(mx), double(my)}) ||
                              (window->isCollidable && window->HitTest(mx, my)));
  });
}

void WindowDarkScreen::Close() {
  closing_ = true;
  setUpdatable(true);
}

void WindowDarkScreen::Update(double seconds) {
  alpha = std::clamp(alpha + (closing_ ? -brightening : darkening) * seconds, 0.0, 1.0);
  if (closing_ && alpha == 0) {
    game.gui.CloseWindow(this);
  } else if (!closing_ && alpha == 1) {
    setUpdatable(false);
  }
}

}  // namespace battle
