// The tool bar: zoom, retreat, sound, emotes, pass, and the replay's buttons.
#pragma once

#include <map>
#include <string>

#include "battle/board/ui_button.h"
#include "runtime/signal.h"

namespace battle {

class WindowTools : public Window {
 public:
  explicit WindowTools(Game& game);

  // Blocked buttons do nothing. BlockAll and UnblockButtons don't change how the buttons look, the others do.
  void BlockAll();
  void UnblockButtons();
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
  void Update(double seconds) override;
  void StageResized() override;

 private:
  UIButton* button(const std::string& name) const;  // null if the mode doesn't have this button
  void SetEnabled(const std::string& name, bool isEnabled);
  void Block(const std::string& name) { SetEnabled(name, false); }
  void Unblock(const std::string& name) { SetEnabled(name, true); }
  void AddTool(const char* name, const char* picture, std::function<void()> press);

  void AddReplayTools();
  void AddSoundOffSign();
  void AddPassHint(const UIButton& pass);

  void Zoom(int direction);
  void ToggleSound();
  void RestartReplay();
  // Opens a message box with these texts from the TextBank. The tool `name` is blocked while it is open.
  struct Question {
    const char* titleType;  // see WindowPlask::Settings
    const char* title;
    const char* text;
  };
  void Ask(const std::string& name, const Question& question, std::function<void()> confirmed);
  void AskToExit();

  std::map<std::string, UIButton*> buttons_;
  runtime::Listener viewFitted_;
  runtime::Image* soundOffSign_ = nullptr;

  int zoomStep_ = 0;
  double zoomBase_ = 1;  // the scene's zoom at step 0

  // Shown above the Pass button when it becomes available
  runtime::Image* passGlow_ = nullptr;
  runtime::Container* passText_ = nullptr;
  double secondsUntilPassTextRises_ = 0;
};

}  // namespace battle
