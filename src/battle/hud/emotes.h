// Six faces for the opponent to see.
#pragma once

#include <memory>

#include "battle/hud/ui_component.h"

namespace battle {

class UIMessage : public UIComponent {
 public:
  UIMessage(Game& game, double x, double y, int team);
  void Show(int emote);  // 0 to 5; others are logged and ignored

  void Added() override;
  void Update(double seconds) override;

 private:
  const int team_;
  struct Bubble;
  std::shared_ptr<Bubble> bubble_;
};

class WindowEmotes : public Window {
 public:
  explicit WindowEmotes(Game& game);
  void Close();

  void Added() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  struct Panel;
  std::shared_ptr<Panel> panel_;
};

}  // namespace battle
