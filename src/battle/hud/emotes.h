// Six faces for the opponent to see.
#pragma once

#include "battle/hud/panel_window.h"

namespace battle {

enum Emote { HELLO, ROFL, COOL, SAD, DIS, ANGRY, numEmotes };

// The speech bubble beside a side's avatar
class UIMessage : public UIComponent {
 public:
  UIMessage(Game& game, double x, double y, int team);
  void Show(int emote);  // an opponent may send anything: others are logged and ignored

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  const int team_;
  runtime::Image* face_ = nullptr;
  runtime::TextField* text_ = nullptr;
  double life_ = 0;  // seconds since it was shown
};

class WindowEmotes : public PanelWindow {
 public:
  explicit WindowEmotes(Game& game) : PanelWindow(game) {}
  void Added() override;

 private:
  void ShowDialog(int emote);  // sends it, too
};

}  // namespace battle
