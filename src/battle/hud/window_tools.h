// The tool bar: zoom, retreat, sound, emotes, pass, and the replay's buttons.
#pragma once

#include <map>

#include "battle/board/ui_button.h"
#include "battle/hud/window_plask.h"
#include "runtime/signal.h"

namespace battle {

class PassHint;

class WindowTools : public Window {
 public:
  explicit WindowTools(Game& game);

  // All buttons. While they are blocked, they do nothing, but look as before. UnblockButtons also lets those
  // work that were blocked singly, until they are blocked again.
  void BlockAll();
  void UnblockButtons();

  // Single buttons. Blocked ones are dark. These do nothing if the mode doesn't have the button.
  void BlockPass();
  // Enables the Pass button and points it out. Does nothing if Mode::turnsForPass is 0.
  void UnblockPass();
  void BlockEmotions();
  void UnlockEmotions();
  void BlockPlay();
  void UnblockPlay();
  void BlockZoom();  // does nothing in a replay
  void UnblockZoom();
  void ResetZoomStep();
  bool canPass() const;

  void Surrender();  // asks for confirmation; also called for the back key
  void Retreat();    // leaves the battle at once

  bool staysUnderMessageBox() const override { return true; }
  bool countsAsActive() const override { return false; }
  void Added() override;
  void Removed() override;
  void StageResized() override;

 private:
  enum class Tool { zoomIn, zoomOut, surrender, sound, emotes, pass, play, restart, exit };
  void AddTool(Tool tool, const char* picture, std::function<void()> press);
  void AddReplayTools();
  bool opponentSeemsHuman() const;
  void AddSoundOffSign();

  UIButton* button(Tool tool) const;  // null if the mode doesn't have this button
  bool isUsable(Tool tool) const;     // whether the mode has this button, and it isn't blocked
  void SetEnabled(Tool tool, bool isEnabled);
  void Block(Tool tool) { SetEnabled(tool, false); }
  void Unblock(Tool tool) { SetEnabled(tool, true); }

  void Zoom(int direction);
  void StartZoomSteps();
  void ToggleSound();
  void RestartReplay();

  // A message box with these texts from the TextBank
  struct Question {
    const char* title;
    const char* text;
    WindowPlask::TitleType titleType = WindowPlask::TitleType::plain;
  };
  void Ask(Tool tool, const Question& question, std::function<void()> confirmed);
  void AskToExit();

  std::map<Tool, UIButton*> buttons_;
  runtime::Listener viewFitted_;
  runtime::Image* soundOffSign_ = nullptr;
  PassHint* passHint_ = nullptr;  // null until passing becomes possible

  int zoomStep_ = 0;
  double zoomBase_ = 1;  // the scene's zoom at step 0
};

}  // namespace battle
