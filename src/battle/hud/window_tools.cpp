#include "battle/hud/window_tools.h"

#include <algorithm>
#include <cmath>

#include "battle/board/scene.h"
#include "battle/colors.h"
#include "battle/game.h"
#include "battle/hud/emotes.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/window_plask.h"
#include "battle/mode.h"
#include "battle/mode_traits.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

constexpr double toolPitch = 200;  // distance between buttons
// Position and height of the text above the Pass button
constexpr double passTextGap = 80, passTextHeight = 84;
// How long the text above the Pass button stays in place (seconds), and how fast it rises afterwards
constexpr double passTextStay = 1, passTextSpeed = 100;

}  // namespace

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
  const bool opponentSeemsHuman = !game.versusAI() || game.mode->opponentPosesAsPlayer();
  if (!isTrial) {
    AddTool("ZoomIn", "btn_magnify_a", [this] { Zoom(/*direction=*/1); });
    AddTool("ZoomOut", "btn_magnify_b", [this] { Zoom(/*direction=*/-1); });
  }
  if (!isReplay) AddTool("Surrender", "btn_surrender", [this] { Surrender(); });
  AddTool("SoundSwitch", "btn_sound", [this] { ToggleSound(); });
  if (isDuel && opponentSeemsHuman) {
    AddTool("Emotions", "btn_emotes", [this] { game.gui.OpenWindow<WindowEmotes>(); });
  }
  if (isDuel) AddTool("Pass", "btn_pass", [this] { game.mode->Pass(); });
  if (isReplay) AddReplayTools();

  AddSoundOffSign();
  // These look blocked until the mode unblocks them. Not every mode has them.
  for (const char* name : {"Pass", "Emotions", "Play"}) Block(name);
  StageResized();
}

// Adds the buttons that only replays have.
void WindowTools::AddReplayTools() {
  const auto askToRestart = [this] {
    const Question question{"defeat", TextBank::RESTART_TITLE, TextBank::RESTART_CONFIRM};
    Ask("Restart", question, [this] { RestartReplay(); });
  };
  AddTool("Play", "btn_play", [this] { game.mode->NextStep(); });
  AddTool("Restart", "btn_restart", askToRestart);
  AddTool("Exit", "btn_close", [this] { AskToExit(); });
}

// Adds a button at the right end of the row.
void WindowTools::AddTool(const char* name, const char* picture, std::function<void()> press) {
  const double x = toolPitch * buttons_.size();
  auto* tool = game.make<UIButton>(x, /*y=*/-100, game.texture(picture));
  tool->callback = std::move(press);
  tool->isBlocked = true;  // until the battle starts
  Add(tool);
  buttons_[name] = tool;
}

// Adds a sign to the sound button that is only visible while the sound is off.
void WindowTools::AddSoundOffSign() {
  UIButton& soundButton = *button("SoundSwitch");
  soundOffSign_ = &soundButton.make<runtime::Image>(game.texture("btn_sound_off")).center();
  soundOffSign_->visible = !game.isSoundsOn();
}

// Called when the battle removes its interface.
void WindowTools::Removed() {
  buttons_.clear();
  soundOffSign_ = passGlow_ = nullptr;
  passText_ = nullptr;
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
  zoomStep_ = 0;
  zoomBase_ = game.scene.zoom;  // the zoom buttons count their steps from here
}

// Blocking

UIButton* WindowTools::button(const std::string& name) const {
  const auto found = buttons_.find(name);
  return found == buttons_.end() ? nullptr : found->second;
}

// Blocked buttons are dark.
void WindowTools::SetEnabled(const std::string& name, bool isEnabled) {
  UIButton* tool = button(name);
  if (!tool) return;
  const runtime::Color bright, dark{0.5, 0.5, 0.5};
  tool->isBlocked = !isEnabled;
  tool->color = isEnabled ? bright : dark;
}

void WindowTools::BlockAll() {
  for (const auto& [name, tool] : buttons_) tool->isBlocked = true;
}
void WindowTools::UnblockButtons() {
  for (const auto& [name, tool] : buttons_) tool->isBlocked = false;
}
void WindowTools::BlockPass() { Block("Pass"); }
void WindowTools::BlockEmotions() { Block("Emotions"); }
void WindowTools::UnlockEmotions() { Unblock("Emotions"); }
void WindowTools::BlockPlay() { Block("Play"); }
void WindowTools::UnblockPlay() { Unblock("Play"); }
void WindowTools::BlockZoom() {
  const bool isReplay = game.traits().has(REPLAYED);
  if (!isReplay) Block("ZoomIn");
}
void WindowTools::UnblockZoom() {
  const bool canZoomIn = zoomStep_ < Game::ZOOM_STEPS_MAX;
  if (canZoomIn) Unblock("ZoomIn");
}

bool WindowTools::canPass() const {
  const UIButton* pass = button("Pass");
  return pass && !pass->isBlocked;
}

// Pass

void WindowTools::UnblockPass() {
  UIButton* pass = button("Pass");
  if (!pass || game.mode->turnsForPass == 0) return;
  Unblock("Pass");

  // Points the button out with a short glow, and with a text above it that rises and fades.
  if (!passGlow_) AddPassHint(*pass);
  passGlow_->setPosition(pass->position());
  passText_->setPosition({pass->x, pass->y - passTextGap - passTextHeight / 2});
  secondsUntilPassTextRises_ = passTextStay;
  passGlow_->alpha = passText_->alpha = 1;
  passGlow_->visible = passText_->visible = true;
  setUpdatable(true);
}

// Adds the glow and the text that point out the Pass button.
void WindowTools::AddPassHint(const UIButton& pass) {
  passGlow_ = &make<runtime::Image>(game.texture("hp_glow_dec")).center();
  passGlow_->tint = yellow;
  passGlow_->blendMode = runtime::BlendMode::add;
  passGlow_->setWidth(2.5 * pass.width());
  passGlow_->setHeight(2.5 * pass.height());

  passText_ = &make<runtime::Container>();
  auto& background = passText_->make<runtime::Image>(game.texture("timer_field")).center();
  auto& text = AddText(game.Text(TextBank::PASS_ACTIVED), {.size = 50, .color = yellow}, passText_);
  text.setPosition({-text.width() / 2, -text.height() / 2});
  background.setWidth(text.width() + 90);
  background.setHeight(passTextHeight);
}

// Called in each frame while the hint above the Pass button is visible.
void WindowTools::Update(double seconds) {
  passGlow_->alpha = std::max(0.0, passGlow_->alpha - 10 * seconds);
  passGlow_->visible = passGlow_->alpha > 0;
  secondsUntilPassTextRises_ -= seconds;
  if (secondsUntilPassTextRises_ > 0) return;

  passText_->y -= passTextSpeed * seconds;
  passText_->alpha = std::max(0.0, passText_->alpha - 2 * seconds);
  passText_->visible = passText_->alpha > 0;
  if (!passText_->visible) setUpdatable(false);
}

// Zoom and sound

// Zooms in by one step if `direction` is 1, and out if it is -1.
void WindowTools::Zoom(int direction) {
  zoomStep_ += direction;
  const double zoom = zoomBase_ * std::pow(Game::ZOOM_STEP, zoomStep_);
  game.scene.ZoomTo(zoom);
  game.sounds.PlaySound("tool_button_click");
  SetEnabled("ZoomIn", zoomStep_ < Game::ZOOM_STEPS_MAX);
  SetEnabled("ZoomOut", zoomStep_ > -Game::ZOOM_STEPS_MAX);
}

// Called when the scene has been fitted to the screen, which changes its zoom.
void WindowTools::ResetZoomStep() {
  zoomStep_ = 0;
  zoomBase_ = game.scene.zoom;
  for (const char* name : {"ZoomIn", "ZoomOut"}) Unblock(name);
}

// Called when the player clicks the sound button.
void WindowTools::ToggleSound() {
  const bool isOn = !game.isSoundsOn();
  game.setSoundsOn(isOn);
  soundOffSign_->visible = !isOn;
  game.sounds.PlaySound("tool_button_click");
  (void)game.lobby.Send(&Lobby::Commands::set_sound_on, isOn);  // the lobby saves the setting
}

// Confirmations

// Asks the player a question, and calls `confirmed` if the answer is yes.
void WindowTools::Ask(const std::string& name, const Question& question, std::function<void()> confirmed) {
  UIButton* tool = button(name);
  if (!tool || tool->isBlocked) return;
  tool->isBlocked = true;  // until the box closes

  WindowPlask::Settings messageBox;
  messageBox.titleType = question.titleType;
  messageBox.titleText = game.Text(question.title);
  messageBox.descriptionText = game.Text(question.text);
  messageBox.cancelCallback = [tool] { tool->isBlocked = false; };  // also called if the player confirms
  messageBox.confirmCallback = std::move(confirmed);
  game.gui.OpenWindow<WindowPlask>(std::move(messageBox));
}

void WindowTools::Surrender() {
  // Only replays have an Exit button, because there is nothing to surrender.
  const bool isReplay = button("Exit") != nullptr;
  if (isReplay) return AskToExit();
  const UIButton* surrender = button("Surrender");
  if (!surrender || surrender->isBlocked) return;

  // The header of message boxes depends on the battle's result, which is a victory at first. A draw gives
  // this question another header. The end of the battle sets the result again.
  game.mode->battleResult = bridge::result::DRAW;
  const bool losesLoot = game.traits().has(LOOT);
  const char* text = losesLoot ? TextBank::DUNGEON_RETREAT_CONFIRM : TextBank::RETREAT_CONFIRM;
  Ask("Surrender", {"draw", TextBank::RETREAT_TITLE, text}, [this] { Retreat(); });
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
  const Question question{"defeat", TextBank::EXIT_TITLE, TextBank::EXIT_CONFIRM};
  Ask("Exit", question, [this] { game.mode->Exit(); });
}

}  // namespace battle
