#include "battle/hud/window_tools.h"

#include <cmath>

#include "battle/board/scene.h"
#include "battle/game.h"
#include "battle/hud/emotes.h"
#include "battle/hud/gui.h"
#include "battle/hud/pass_hint.h"
#include "battle/hud/text_bank.h"
#include "battle/mode.h"
#include "battle/mode_traits.h"
#include "battle/sound_manager.h"

namespace battle {

static constexpr double toolPitch = 200;  // distance between buttons

WindowTools::WindowTools(Game& game) : Window(game) {}

// Buttons

// Called when the battle shows its interface. Adds the buttons of the running mode, from left to right.
void WindowTools::Added() {
  Window::Added();
  // Called when the scene has been fitted to the screen, until this window is destroyed
  viewFitted_ = game.scene.fitted.add([this] { ResetZoomStep(); });
  const ToolSet tools = game.traits().tools;
  const bool isTrial = tools == ToolSet::trial;
  const bool isReplay = tools == ToolSet::replay;
  const bool isDuel = tools == ToolSet::duel;
  if (!isTrial) {
    AddTool(Tool::zoomIn, "btn_magnify_a", [this] { Zoom(/*direction=*/1); });
    AddTool(Tool::zoomOut, "btn_magnify_b", [this] { Zoom(/*direction=*/-1); });
  }
  if (!isReplay) AddTool(Tool::surrender, "btn_surrender", [this] { Surrender(); });
  AddTool(Tool::sound, "btn_sound", [this] { ToggleSound(); });
  if (isDuel && opponentSeemsHuman()) {
    AddTool(Tool::emotes, "btn_emotes", [this] { game.gui.OpenWindow<WindowEmotes>(); });
  }
  if (isDuel) AddTool(Tool::pass, "btn_pass", [this] { game.mode->Pass(); });
  if (isReplay) AddReplayTools();

  AddSoundOffSign();
  // These look blocked until the mode unblocks them. Not every mode has them.
  for (const Tool tool : {Tool::pass, Tool::emotes, Tool::play}) Block(tool);
  StageResized();
}

bool WindowTools::opponentSeemsHuman() const {
  return !game.versusAI() || game.mode->opponentPosesAsPlayer();
}

// Adds the buttons that only replays have.
void WindowTools::AddReplayTools() {
  const auto askToRestart = [this] {
    Ask(Tool::restart, {TextBank::RESTART_TITLE, TextBank::RESTART_CONFIRM}, [this] { RestartReplay(); });
  };
  AddTool(Tool::play, "btn_play", [this] { game.mode->NextStep(); });
  AddTool(Tool::restart, "btn_restart", askToRestart);
  AddTool(Tool::exit, "btn_close", [this] { AskToExit(); });
}

// Adds a button at the right end of the row.
void WindowTools::AddTool(Tool tool, const char* picture, std::function<void()> press) {
  const double x = toolPitch * buttons_.size();
  auto* button = game.make<UIButton>(x, /*y=*/-100, game.texture(picture));
  button->callback = std::move(press);
  button->isBlocked = true;  // until the battle starts
  Add(button);
  buttons_[tool] = button;
}

// Adds a sign to the sound button that is only visible while the sound is off.
void WindowTools::AddSoundOffSign() {
  UIButton& soundButton = *button(Tool::sound);
  soundOffSign_ = &soundButton.make<runtime::Image>(game.texture("btn_sound_off")).center();
  soundOffSign_->visible = !game.isSoundsOn();
}

// Called when the battle removes its interface.
void WindowTools::Removed() {
  buttons_.clear();
  soundOffSign_ = nullptr;
  passHint_ = nullptr;
  Window::Removed();
}

// Called when the size of the screen changes. Places the buttons in the middle of the lower edge.
void WindowTools::StageResized() {
  // From the centre of the first button to that of the last one
  const double widthOfRow = toolPitch * (buttons_.size() - 1.0);
  setScale(0.5 * game.screenScaleFactor);
  pivotX = widthOfRow / 2;
  const auto& [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;  // of notches
  setPosition({screenCentre().x, double(game.screenHeight) - bottomInset});
  StartZoomSteps();
}

// Blocking

UIButton* WindowTools::button(Tool tool) const {
  const auto found = buttons_.find(tool);
  return found == buttons_.end() ? nullptr : found->second;
}

bool WindowTools::isUsable(Tool tool) const {
  const UIButton* found = button(tool);
  return found && !found->isBlocked;
}

// Blocked buttons are dark.
void WindowTools::SetEnabled(Tool tool, bool isEnabled) {
  UIButton* changed = button(tool);
  if (!changed) return;
  const runtime::Color bright, dark{0.5, 0.5, 0.5};
  changed->isBlocked = !isEnabled;
  changed->color = isEnabled ? bright : dark;
}

void WindowTools::BlockAll() {
  for (const auto& [tool, button] : buttons_) button->isBlocked = true;
}
void WindowTools::UnblockButtons() {
  for (const auto& [tool, button] : buttons_) button->isBlocked = false;
}
void WindowTools::BlockPass() { Block(Tool::pass); }
void WindowTools::BlockEmotions() { Block(Tool::emotes); }
void WindowTools::UnlockEmotions() { Unblock(Tool::emotes); }
void WindowTools::BlockPlay() { Block(Tool::play); }
void WindowTools::UnblockPlay() { Unblock(Tool::play); }
void WindowTools::BlockZoom() {
  const bool isReplay = game.traits().has(REPLAYED);
  if (!isReplay) Block(Tool::zoomIn);
}
void WindowTools::UnblockZoom() {
  const bool canZoomIn = zoomStep_ < Game::ZOOM_STEPS_MAX;
  if (canZoomIn) Unblock(Tool::zoomIn);
}

bool WindowTools::canPass() const { return isUsable(Tool::pass); }

void WindowTools::UnblockPass() {
  UIButton* pass = button(Tool::pass);
  if (!pass || game.mode->turnsForPass == 0) return;
  Unblock(Tool::pass);
  if (!passHint_) {
    passHint_ = game.make<PassHint>(*pass);
    Add(passHint_);
  }
  passHint_->Show();
}

// Zoom and sound

// Lets the zoom buttons count their steps from the present zoom.
void WindowTools::StartZoomSteps() {
  zoomStep_ = 0;
  zoomBase_ = game.scene.zoom;
}

// Zooms in by one step if `direction` is 1, and out if it is -1.
void WindowTools::Zoom(int direction) {
  zoomStep_ += direction;
  const double zoom = zoomBase_ * std::pow(Game::ZOOM_STEP, zoomStep_);
  game.scene.ZoomTo(zoom);
  game.sounds.PlaySound("tool_button_click");
  SetEnabled(Tool::zoomIn, zoomStep_ < Game::ZOOM_STEPS_MAX);
  SetEnabled(Tool::zoomOut, zoomStep_ > -Game::ZOOM_STEPS_MAX);
}

// Called when the scene has been fitted to the screen, which changes its zoom.
void WindowTools::ResetZoomStep() {
  StartZoomSteps();
  for (const Tool tool : {Tool::zoomIn, Tool::zoomOut}) Unblock(tool);
}

// Called when the player clicks the sound button.
void WindowTools::ToggleSound() {
  const bool isOn = !game.isSoundsOn();
  game.setSoundsOn(isOn);
  soundOffSign_->visible = !isOn;
  game.sounds.PlaySound("tool_button_click");
  game.lobby.SaveSoundSetting(isOn);
}

// Confirmations

// Asks the player a question, and calls `confirmed` if the answer is yes. The tool is blocked meanwhile. If
// it is blocked already, nothing happens.
void WindowTools::Ask(Tool tool, const Question& question, std::function<void()> confirmed) {
  if (!isUsable(tool)) return;
  UIButton* asker = button(tool);
  asker->isBlocked = true;  // until the box closes

  WindowPlask::Settings messageBox;
  messageBox.titleType = question.titleType;
  messageBox.titleText = game.Text(question.title);
  messageBox.descriptionText = game.Text(question.text);
  messageBox.cancelCallback = [asker] { asker->isBlocked = false; };  // also called if the player confirms
  messageBox.confirmCallback = std::move(confirmed);
  game.gui.OpenWindow<WindowPlask>(std::move(messageBox));
}

void WindowTools::Surrender() {
  const bool isReplay = game.traits().has(REPLAYED);
  if (isReplay) return AskToExit();  // there is nothing to surrender
  if (!isUsable(Tool::surrender)) return;

  using enum WindowPlask::TitleType;
  const bool losesLoot = game.traits().has(LOOT);
  const Question question{
      .title = TextBank::RETREAT_TITLE,
      .text = losesLoot ? TextBank::DUNGEON_RETREAT_CONFIRM : TextBank::RETREAT_CONFIRM,
      .titleType = opponentSeemsHuman() ? plain : defeat,  // giving up against the computer is a defeat
  };
  Ask(Tool::surrender, question, [this] { Retreat(); });
}

// Starts the replay from the beginning.
void WindowTools::RestartReplay() {
  const auto restart = game.restartFunction;  // copied, because ClearAll resets it
  game.ClearAll(/*restarting=*/true);
  restart();
}

void WindowTools::Retreat() {
  // Created first, because ClearAll also clears the mode. Only its traits stay.
  const runtime::RecordPtr record = game.mode->ResultRecord(bridge::result::RETREAT);
  game.ClearAll();
  const bool isOnline = game.traits().has(ONLINE);
  if (isOnline) {
    game.lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_Retreat);
    game.lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_OnFinish);
  } else {
    game.lobby.SendAfterTeardown(&Lobby::Commands::LocalSession_Retreat, record);
  }
}

void WindowTools::AskToExit() {
  Ask(Tool::exit, {TextBank::EXIT_TITLE, TextBank::EXIT_CONFIRM}, [this] { game.mode->Exit(); });
}

}  // namespace battle
