#include "battle/hud/window_plask.h"

#include <algorithm>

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
constexpr int buttonsDelayOfAutoclosing = 600;

enum class Header { plain, victory, defeat };

// Whether the result has the header of a defeat, which depends on the opponent.
bool isShownAsDefeat(const std::string& result, const Game& game) {
  using namespace bridge::result;
  if (!game.versusAI()) return result == DEFEAT || result == AFK;
  if (game.mode->opponentPosesAsPlayer()) return result == DEFEAT;
  // WindowTools::Surrender sets a draw to ask for confirmation. These battles never end in one.
  const bool isSurrenderQuestion = result == DRAW;
  return isSurrenderQuestion;
}

// `titleType` is what the box is about, such as "defeat" or "waiting". Unless this is a defeat, the header
// shows the battle's result so far, which is a victory until it changes.
Header headerOf(const Game& game, const std::string& titleType) {
  using namespace bridge::result;
  const std::string& result = game.mode->battleResult;
  if (game.traits().has(REPLAYED)) return Header::plain;
  if (titleType == DEFEAT || titleType == AFK) return Header::defeat;
  if (result == VICTORY || result == ENEMY_AFK) return Header::victory;
  return isShownAsDefeat(result, game) ? Header::defeat : Header::plain;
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
  const int delay = settings.useAutoclosing ? buttonsDelayOfAutoclosing : settings.buttonsBlockDelay;
  if (delay > 0) {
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
  PanelWindow::TitleStyle style{.y = headerY};
  if (header == Header::defeat) style.maximumWidth = betweenCracks;
  AddTitle(settings.titleText, style);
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
  const bool isQuestion = !settings.isInfoPlask;
  if (isQuestion) {
    AddAnswer(-130, 0x00FF00, TextBank::YES, [this] { Confirm(); });
    AddAnswer(130, 0xFF0000, TextBank::NO, [this] { Close(); });
  } else {
    const double y = settings.titleType == "waiting" ? buttonY + 30 : buttonY;
    const char* word = settings.isExitButton ? TextBank::EXIT_TITLE : TextBank::CLOSE;
    buttons_ = {AddCloseButton([this] { Close(); }, y, word)};
  }
}

void WindowPlask::AddAnswer(double x, runtime::Rgb color, const char* word, std::function<void()> choose) {
  auto* button = game.make<UIButtonVariantA>(x, buttonY);
  button->buttonColor = color;
  button->buttonText = game.Text(word);
  button->setScale(0.5);
  button->callback = std::move(choose);
  buttons_.push_back(AddButton(button));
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
    const bool isNewest = box == boxes.back();
    box->visible = isNewest;
    box->isCollidable = isNewest;
    for (UIButton* button : box->buttons_) button->isCollidable = isNewest;
  }
}

// Closing

void WindowPlask::Settled() {
  if (settings.useAutoclosing) {
    autoclosing_ = runtime::DelayedCall(game.timers, autoclosingDelay, [this] { Close(); });
  }
}

void WindowPlask::Close() {
  const bool areButtonsBlocked = buttonsDelay_.pending();
  if (isLeaving() || areButtonsBlocked) return;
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
  ShowNewestOnly();  // a message box behind this one appears again
}

// The dark screen

namespace {

constexpr double darkening = 5, brightening = 10;  // per second

}  // namespace

WindowDarkScreen::WindowDarkScreen(Game& game) : Window(game) {
  isCollidable = true;  // taps don't reach what is behind it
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
  const auto takesTap = [&](const Window* window) {
    if (window == this) return false;
    const bool isPartHit = Taps::FindIn(*window, {double(mx), double(my)}) != nullptr;
    return isPartHit || (window->isCollidable && window->HitTest(mx, my));
  };
  return std::none_of(windows.begin(), windows.end(), takesTap);
}

void WindowDarkScreen::Close() {
  isClosing_ = true;
  setUpdatable(true);
}

void WindowDarkScreen::Update(double seconds) {
  const double change = isClosing_ ? -brightening : darkening;
  alpha = std::clamp(alpha + change * seconds, 0.0, 1.0);
  if (isClosing_ && alpha == 0) {
    game.gui.CloseWindow(this);
  } else if (!isClosing_ && alpha == 1) {
    setUpdatable(false);
  }
}

}  // namespace battle
