// What a card is and does, large: for a card of the hand and for one of the log.
#pragma once

#include <memory>

#include "battle/cards/card_info.h"
#include "battle/hud/ui_component.h"

namespace battle {

class CardObject;
class UICardLoged;

class WindowCardDescription : public Window {
 public:
  explicit WindowCardDescription(Game& game);

  void Set(const CardObject& card);  // comes from the card's place
  void Close();                      // sends the card back and fades

  bool openingComplete = false;
  bool staysUnderMessageBox() const override { return true; }
  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  struct Plaque;
  std::shared_ptr<Plaque> plaque_;
};

class WindowCardLogDescription : public Window {
 public:
  explicit WindowCardLogDescription(Game& game);

  void Set(UICardLoged& entry);
  void Close();
  UICardLoged* currentSelected = nullptr;

  bool staysUnderMessageBox() const override { return true; }
  bool countsAsActive() const override { return false; }
  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  struct Plaque;
  std::shared_ptr<Plaque> plaque_;
};

}  // namespace battle
