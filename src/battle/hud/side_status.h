// The upper corners of the screen: health, avatar and name of each side, and the counter of the power trial.
#pragma once

#include <optional>
#include <vector>

#include "battle/board/ui_component.h"
#include "runtime/image.h"
#include "runtime/text_field.h"

namespace battle {

// Shows the health that is stored in the side's User.
class UIHealthBar : public UIComponent {
 public:
  UIHealthBar(Game& game, double x, double y, int team);

  void ShowChange(int change);  // called after the health has changed

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void ShowHealth();
  void AddPiece();
  void ArrangePieces();

  const int team_;
  struct Column {
    struct Piece {
      runtime::Image* filled;
      runtime::Image* frame;
    };
    std::vector<Piece> pieces;  // from bottom to top
    runtime::Container* layer = nullptr;
    runtime::TextField* number = nullptr;
    runtime::Image* glow = nullptr;
  };
  std::optional<Column> column_;  // not set while the bar isn't in the scene
};

class UIAvatar : public UIComponent {
 public:
  UIAvatar(Game& game, double x, double y, int team);

  void ActivateGlow();  // marks the player's turn
  void DeactivateGlow();

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void AddPicture();
  void AddRating();

  const int team_;
  const double direction_;  // 1 for the player's, -1 for the opponent's, which is mirrored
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
  void AddStrip();

  const int team_;
  runtime::Image* stripExtension_ = nullptr;  // continues the strip to the edge of the screen, beside a notch
};

class UICounter : public UIComponent {
 public:
  UICounter(Game& game, double x, double y);

  void Increase();  // counts another defeated enemy

  void Added() override;
  void StageResized() override;

 private:
  void ShowValue();

  int value_ = 0;
  runtime::TextField* text_ = nullptr;
};

}  // namespace battle
