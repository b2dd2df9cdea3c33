// Small panels that describe what they point at. They fade out when the touch ends.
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

  // The content is built again for each target. It consists of lines from top to bottom, and each line of
  // texts and pictures side by side.
  void Clear(double width);  // removes the content; `width` is the maximum width of new paragraphs
  runtime::Container& AddLine(double gap = 0);
  void AddWords(runtime::Container& line, const std::string& words, double size, runtime::Rgb color);
  void AddPicture(runtime::Container& line, const std::string& name, double scale);
  void AddParagraph(const std::string& words, double size, runtime::Rgb color);
  void Show();

  // Moves the hint to its target. Returns false if the target is no longer visible.
  virtual bool FollowTarget() = 0;
  virtual void Hidden() = 0;

 private:
  runtime::Container* lines_ = nullptr;
  runtime::Image* ground_ = nullptr;
  double width_ = 0;
  bool isHidden_ = true;
};

// Describes a card on the board while it is held
class UITooltip : public UIHint {
 public:
  explicit UITooltip(Game& game) : UIHint(game) {}
  void Show(CardObject& card);
  CardObject* target = nullptr;  // null once the tooltip has faded out

 private:
  void Write(const CardObject& card, double width);
  void AddUnit(const CardObjectUnit& unit);
  double reachOfCards() const;  // distance from a card's centre to its edge, in stage pixels
  bool FollowTarget() override;
  void Hidden() override { target = nullptr; }
  int side_ = 0;  // -1: left of the card, 0: above it, 1: right of it
};

// The icon of a skill that changes the whole board, at the top of the screen. A tap shows what the skill
// does.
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
