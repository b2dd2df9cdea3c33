// Small panels that say something about what they point at, and fade when the touch ends.
#pragma once

#include "battle/board/ui_button.h"
#include "battle/card_info.h"

namespace battle {

class CardObject;
class CardObjectUnit;

class UIHint : public UIComponent {
 public:
  void Hide() { isHidden_ = true; }

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 protected:
  explicit UIHint(Game& game) : UIComponent(game) {}

  // A hint is written anew each time: lines from top to bottom, each of texts and pictures side by side.
  void Clear(double width);  // of its paragraphs
  runtime::Container& AddLine(double gap = 0);
  void AddWords(runtime::Container& line, const std::string& words, double size, runtime::Rgb color);
  void AddPicture(runtime::Container& line, const std::string& name, double scale);
  void AddParagraph(const std::string& words, double size, runtime::Rgb color);
  void Show();

  virtual bool FollowTarget() = 0;  // moves to what it points at; false: that is gone
  virtual void Hidden() = 0;

 private:
  runtime::Container* lines_ = nullptr;
  runtime::Image* ground_ = nullptr;
  double width_ = 0;
  bool isHidden_ = true;
};

// A card of the board that is held
class UITooltip : public UIHint {
 public:
  explicit UITooltip(Game& game) : UIHint(game) {}
  void Show(CardObject& card);
  CardObject* target = nullptr;  // until it has faded out

 private:
  void Write(const CardObject& card, double width);
  void AddUnit(const CardObjectUnit& unit);
  double reachOfCards() const;  // from their middle, on the screen
  bool FollowTarget() override;
  void Hidden() override { target = nullptr; }
  int side_ = 0;  // of the card: before it, above it or behind it
};

// A change of the whole board by a card's skill: its icon at the top of the screen, and what it does
class UIGlobalIcon : public UIButton {
 public:
  UIGlobalIcon(Game& game, const CardInfo& card);
  const CardInfo& card;

  void Added() override;
  void Update(double seconds) override;
  void StageResized() override;
};

class UIGlobalEffectHint : public UIHint {
 public:
  explicit UIGlobalEffectHint(Game& game) : UIHint(game) {}
  void Show(UIGlobalIcon& icon);
  UIGlobalIcon* target = nullptr;

 private:
  bool FollowTarget() override;
  void Hidden() override { target = nullptr; }
};

}  // namespace battle
