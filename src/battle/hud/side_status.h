// What the upper corners of the screen show about each side: health, avatar and name.
#pragma once

#include <vector>

#include "battle/board/ui_component.h"

namespace battle {

// The base of these parts. Each is laid out for the player, in the upper left corner. The opponent's corner
// shows its mirror image.
class SideStatus : public UIComponent {
 public:
  SideStatus(Game& game, double x, double y, int team);

 protected:
  // Adds a layer that is never mirrored, so that texts stay readable. Its content must be centred.
  runtime::Container& AddReadableLayer(double x);

  const int team_;
};

// Shows the health that is stored in the side's User.
class UIHealthBar : public SideStatus {
 public:
  using SideStatus::SideStatus;

  void ShowChange(int change);  // called after the health has changed

  void Added() override;
  void Update(double seconds) override;

 private:
  void ShowHealth();
  void AddPiece();
  void ArrangePieces();
  void StartGlow(const char* picture);

  struct Piece {
    runtime::Image* filled;
    runtime::Image* frame;
  };
  std::vector<Piece> pieces_;  // from bottom to top
  runtime::Container* piecesLayer_ = nullptr;
  runtime::TextField* number_ = nullptr;
  runtime::Image* glow_ = nullptr;  // null unless the health has just changed
};

class UIAvatar : public SideStatus {
 public:
  using SideStatus::SideStatus;

  void ActivateGlow();  // marks the player's turn
  void DeactivateGlow();

  void Added() override;
  void Update(double seconds) override;

 private:
  void AddPicture();
  void AddRating();

  runtime::Image* glow_ = nullptr;
  bool glowRises_ = true;
};

class UIPlayerName : public SideStatus {
 public:
  using SideStatus::SideStatus;

  void Added() override;
  void StageResized() override;

 private:
  void AddStrip();
  void AddName();

  runtime::Image* stripExtension_ = nullptr;  // continues the strip to the edge of the screen, beside a notch
};

}  // namespace battle
