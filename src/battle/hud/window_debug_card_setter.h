// Lets developers put any card of the game into a hand. Opened by buttons of DebugTools.
#pragma once

#include <vector>

#include "battle/cards/card_look.h"
#include "battle/hud/debug_tools.h"

namespace battle {

class WindowDebugCardSetter : public Window {
 public:
  WindowDebugCardSetter(Game& game, int team);

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  struct Tile {
    UIButton* button = nullptr;
    const CardInfo* info = nullptr;
    Corners values{};
    int level = 0;
    bool isSkilled = false;
  };
  void AddMenu();
  void ShowSection(const std::vector<const CardInfo*>& cards);
  void AddTile(const CardInfo& info, runtime::Point place);
  void AddTileButtons(Tile& tile);
  void Draw(const Tile& tile);
  void ChangeLevel(Tile& tile, int by);
  void Pick(const Tile& tile);  // puts the card into the hand, in place of the selected one
  void SendToPeer(const Tile& tile, int handIndex) const;
  void ScrollBy(double movement);

  const int team_;
  runtime::Image* background_ = nullptr;
  UIComponent* tileLayer_ = nullptr;
  std::vector<std::unique_ptr<Tile>> tiles_;
  double scrolledDistance_ = 0;  // since the press began
  int previousY_ = 0;            // of the pointer
};

// In the developers' harness, replaces a card in the opponent's hand as the opponent's WindowDebugCardSetter
// has done. `message` contains the fields of its message as the relay forwards it. Throws std::exception if
// they are invalid.
void ReplaceCardOfOpponent(Game& game, const std::vector<std::string>& message);

}  // namespace battle
