// What stands in the upper corners: health, avatar and name of each side, and the count of the power trial.
#pragma once

#include "battle/board/ui_component.h"
#include "runtime/image.h"
#include "runtime/text_field.h"

namespace battle {

// Shows the health that lies in the side's record.
class UIHealthBar : public UIComponent {
 public:
  UIHealthBar(Game& game, double x, double y, int team);

  void ShowChange(int change);  // which has just happened

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void Show();

  const int team_;
  struct Column;
  std::shared_ptr<Column> column_;
};

class UIAvatar : public UIComponent {
 public:
  UIAvatar(Game& game, double x, double y, int team);

  void ActivateGlow();  // the player's turn
  void DeactivateGlow();

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  const int team_;
  runtime::Image* glow_ = nullptr;
  bool glowRises_ = true;
};

class UIPlayerName : public UIComponent {
 public:
  UIPlayerName(Game& game, double x, double y, int team);
  void Added() override;
  void Removed() override;
  void StageResized() override;

 private:
  const int team_;
  runtime::Image* extension_ = nullptr;
};

class UICounter : public UIComponent {
 public:
  UICounter(Game& game, double x, double y);

  void Increase();

  void Added() override;
  void StageResized() override;

 private:
  void Show();

  int value_ = 0;
  runtime::TextField* text_ = nullptr;
};

}  // namespace battle
