// Six emotes that players can send to each other.
#pragma once

#include "battle/hud/panel_window.h"

namespace battle {

enum Emote { HELLO, ROFL, COOL, SAD, DIS, ANGRY, numEmotes };

// The speech bubble beside a side's avatar
class UIMessage : public UIComponent {
 public:
  UIMessage(Game& game, double x, double y, int team);
  void Show(int emote);  // unknown emotes are logged and ignored, because an opponent may send any number

  void Added() override;
  void Update(double seconds) override;

 private:
  const int team_;
  runtime::Image* face_ = nullptr;
  runtime::TextField* text_ = nullptr;
  double secondsShown_ = 0;
};

// Lets the player choose an emote. Opened by a button of the tool bar.
class WindowEmotes : public PanelWindow {
 public:
  explicit WindowEmotes(Game& game) : PanelWindow(game) {}
  void Added() override;
  using PanelWindow::FlyOut;  // also called for the back key

 private:
  void AddEmoteButton(int emote);
  void Send(int emote);        // to the opponent; then closes the window
  void ShowDialog(int emote);  // in the player's speech bubble
};

}  // namespace battle
