// The message box, and the dark screen behind a special card.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "battle/hud/panel_window.h"
#include "runtime/timer.h"

namespace battle {

class WindowPlask : public PanelWindow {
 public:
  // Texts are shown as given. A new box takes its settings over when it opens.
  struct Settings {
    std::string titleText = {}, descriptionText = {};
    std::string titleType = {};  // a label of its purpose: "waiting" or the result of the battle
    bool noHeader = false;
    bool isInfoPlask = false;                    // one button instead of yes and no
    bool isExitButton = false;                   // that button reads "Exit" instead of "close"
    bool useAutoclosing = false;                 // 5 s after it has settled; its buttons wait a moment
    int buttonsBlockDelay = 0;                   // milliseconds before the buttons appear
    std::function<void()> confirmCallback = {};  // after the one below
    std::function<void()> cancelCallback = {};   // however the player or the time closes it
  };
  WindowPlask(Game& game, Settings settings);

  const Settings settings;
  void Close();

  bool staysUnderMessageBox() const override { return true; }
  void Added() override;
  void Removed() override;

 private:
  void AddHeader();
  void AddGlow();  // of a victory
  void AddButtons();
  void ShowButtons(bool visible);
  void Confirm();
  void Settled() override;
  void ShowNewestOnly();  // boxes below the newest wait, unseen and untouched

  std::vector<UIButton*> buttons_;
  runtime::DelayedCall buttonsDelay_, autoclosing_;
};

class WindowDarkScreen : public Window {
 public:
  explicit WindowDarkScreen(Game& game);
  void Close();  // fades out first

  void Added() override;
  void Update(double seconds) override;
  void StageResized() override;
  bool HitTest(int mx, int my) const override;  // not where a window below it takes the tap

 private:
  bool closing_ = false;
};

}  // namespace battle
