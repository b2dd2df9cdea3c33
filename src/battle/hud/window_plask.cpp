#include "battle/hud/window_plask.h"

#include "battle/colors.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "bridge/lobby_connection.h"

namespace battle {

namespace {

constexpr double bodyWidth = 800, bodyHeight = 250, headerY = -185, buttonY = 190, exitButtonY = 220;
constexpr double plaskWidth = 680, plaskHeight = 215, plaskTextSize = 32;
constexpr double betweenCracks = 225;      // maximum title width in the header of a defeat
constexpr double autoclosingDelay = 5000;  // milliseconds
constexpr int buttonsDelayOfAutoclosing = 600;

}  // namespace

WindowPlask::WindowPlask(Game& game, Settings settings) : PanelWindow(game), settings(std::move(settings)) {}

// A draw, and a battle that has ended because of a retreat or a lost connection, have a plain header.
WindowPlask::TitleType WindowPlask::titleTypeOf(const std::string& battleResult) {
  using namespace bridge::result;
  if (battleResult == VICTORY || battleResult == ENEMY_AFK) return TitleType::victory;
  if (battleResult == DEFEAT || battleResult == AFK) return TitleType::defeat;
  return TitleType::plain;
}

// Called when the box opens.
void WindowPlask::Added() {
  game.gui.CloseWindowsForMessageBox();
  PanelWindow::Added();

  auto& body = AddImage("pixel_black_alpha", /*x=*/0, /*y=*/0);
  body.setWidth(bodyWidth);
  body.setHeight(bodyHeight);
  AddFrame(bodyHeight);
  AddHeader();
  const auto style = runtime::TextField::Style::centered(plaskTextSize, plaskWidth, plaskHeight);
  runtime::TextField& text = AddText(settings.descriptionText, style, panel_);
  text.setPosition({-plaskWidth / 2, -plaskHeight / 2});

  AddButtons();
  DelayButtons();
  ShowNewestOnly();
}

// Hides the buttons for a moment, if the settings say so. A battle may end while the player is still tapping
// the board, and these taps mustn't close the box.
void WindowPlask::DelayButtons() {
  const int delay = settings.useAutoclosing ? buttonsDelayOfAutoclosing : settings.buttonsBlockDelay;
  if (delay <= 0) return;
  ShowButtons(/*visible=*/false);
  const auto showAgain = [this] { ShowButtons(/*visible=*/true); };
  buttonsDelay_ = runtime::DelayedCall(game.timers, delay, showAgain);
}

// Adds the title, with pictures behind it.
void WindowPlask::AddHeader() {
  PanelWindow::TitleStyle style{.y = headerY};
  switch (settings.titleType) {
    case TitleType::noHeader:
      return;
    case TitleType::plain:
      AddImage("msgbox_header_pad3", /*x=*/0, headerY);
      break;
    case TitleType::victory:
      AddVictoryHeader();
      break;
    case TitleType::defeat:
      AddDefeatHeader();
      style.maximumWidth = betweenCracks;
  }
  AddTitle(settings.titleText, style);
}

// Adds laurels, and a golden glow behind the whole box.
void WindowPlask::AddVictoryHeader() {
  auto& glow = AddImage("hp_glow_dec", /*x=*/0, /*y=*/0);
  glow.setWidth(bodyWidth);
  glow.setHeight(bodyHeight);
  glow.tint = 0xFFB040;
  glow.alpha = 0.55;
  glow.blendMode = runtime::BlendMode::add;
  AddImage("victory_header", /*x=*/-130, headerY);  // the left half
  AddImage("victory_header", /*x=*/130, headerY).scaleX = -1;
}

// Adds a cracked plate between two skulls.
void WindowPlask::AddDefeatHeader() {
  AddImage("defeat_header", /*x=*/0, headerY);
  AddImage("img_defeat_sculls", /*x=*/-265, headerY, /*scale=*/0.75);
  AddImage("img_defeat_sculls", /*x=*/265, headerY, /*scale=*/0.75).scaleX *= -1;  // mirrored
}

// Adds "yes" and "no" to a question, and a single button to any other box.
void WindowPlask::AddButtons() {
  const bool isQuestion = !settings.isInfoPlask;
  if (isQuestion) {
    AddAnswer(/*x=*/-130, green, TextBank::YES, [this] { Confirm(); });
    AddAnswer(/*x=*/130, red, TextBank::NO, [this] { Close(); });
    return;
  }
  const double y = settings.isExitButton ? exitButtonY : buttonY;
  const char* word = settings.isExitButton ? TextBank::EXIT_TITLE : TextBank::CLOSE;
  UIButton* button = AddCloseButton([this] { Close(); }, y, word);
  buttons_ = {button};
}

// Adds one of the buttons that answer a question.
void WindowPlask::AddAnswer(double x, runtime::Rgb color, const char* word, std::function<void()> choose) {
  auto* button = game.make<UIButtonVariantA>(x, buttonY);
  button->buttonColor = color;
  button->buttonText = game.Text(word);
  button->setScale(0.5);
  button->callback = std::move(choose);
  buttons_.push_back(AddButton(button));
}

// Hidden buttons are blocked, too.
void WindowPlask::ShowButtons(bool visible) {
  for (UIButton* button : buttons_) {
    button->visible = visible;
    button->isBlocked = !visible;
  }
}

void WindowPlask::ShowNewestOnly() {
  const std::vector<WindowPlask*> boxes = game.gui.GetWindows<WindowPlask>();  // oldest first
  for (WindowPlask* box : boxes) {
    const bool isNewest = box == boxes.back();
    box->visible = isNewest;
    box->isCollidable = isNewest;
    for (UIButton* button : box->buttons_) button->isCollidable = isNewest;
  }
}

// Closing

// Called when the panel has stopped moving.
void WindowPlask::Settled() {
  if (!settings.useAutoclosing) return;
  autoclosing_ = runtime::DelayedCall(game.timers, autoclosingDelay, [this] { Close(); });
}

void WindowPlask::Close() {
  const bool areButtonsBlocked = buttonsDelay_.pending();
  if (isLeaving() || areButtonsBlocked) return;
  autoclosing_.cancel();
  FlyOut();
  if (settings.cancelCallback) settings.cancelCallback();
}

// Called when the player clicks "yes".
void WindowPlask::Confirm() {
  if (isLeaving()) return;  // the question is answered already
  Close();
  if (settings.confirmCallback) settings.confirmCallback();
}

// Called when the box has been closed.
void WindowPlask::Removed() {
  buttonsDelay_.cancel();
  autoclosing_.cancel();
  buttons_.clear();
  PanelWindow::Removed();
  ShowNewestOnly();  // a message box behind this one appears again
}

}  // namespace battle
