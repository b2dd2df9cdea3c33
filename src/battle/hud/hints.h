// Small panels that describe what they point at. They fade out when the touch ends.
#pragma once

#include "battle/board/ui_button.h"
#include "battle/card_info.h"

namespace battle {

class CardObject;
class CardObjectUnit;

class UIHint : public UIComponent {
 public:
  void Hide() { isFadingOut_ = true; }

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 protected:
  explicit UIHint(Game& game) : UIComponent(game) {}

  // The content is built again for each target. It consists of lines from top to bottom, and each line of
  // texts and pictures side by side.
  void StartContent(double maximumWidth);  // removes the old content, and limits the width of new paragraphs
  runtime::Container& AddLine(double gap = 0);  // `gap`: the distance from the line above
  void AddWords(runtime::Container& line, const std::string& words, double size, runtime::Rgb color);
  // `name`: a part of unit cards, such as "element_fire", or a picture of the HUD, such as "icon_special"
  void AddPicture(runtime::Container& line, const std::string& name, double scale);
  void AddParagraph(const std::string& words, double size, runtime::Rgb color);
  void Show();  // arranges the content, and fades the hint in

  // Moves the hint to its target. Returns false if the target is no longer visible.
  virtual bool FollowTarget() = 0;
  virtual void OnFadedOut() = 0;  // called when the hint has disappeared

 private:
  void ArrangeLines();

  runtime::Container* lines_ = nullptr;
  runtime::Image* background_ = nullptr;
  double paragraphWidth_ = 0;
  bool isFadingOut_ = true;  // or has faded out
};

// Describes a card on the board while it is held
class UITooltip : public UIHint {
 public:
  explicit UITooltip(Game& game) : UIHint(game) {}
  void Show(CardObject& card);
  CardObject* target = nullptr;  // null once the tooltip has faded out

 private:
  enum class Place { leftOfCard = -1, aboveCard = 0, rightOfCard = 1 };
  void ShowBeside(const CardObject& card);
  void ShowAt(Place place, const CardObject& card, double maximumWidth);
  void AddSkill(const CardObjectUnit& unit);
  void AddCurse(const CardObjectUnit& unit);
  runtime::Container& AddCause(const CardInfo& cause, runtime::Rgb color);
  const CardInfo* specialWithWord(const std::string& word) const;
  void AddDebuffs(const CardObjectUnit& unit);
  double halfCard() const;  // distance from a card's centre to its edge, in stage pixels
  bool FollowTarget() override;
  void OnFadedOut() override { target = nullptr; }
  Place place_ = Place::aboveCard;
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

// Describes this skill
class UIGlobalEffectHint : public UIHint {
 public:
  explicit UIGlobalEffectHint(Game& game) : UIHint(game) {}
  void Show(UIGlobalIcon& icon);
  UIGlobalIcon* target = nullptr;

 private:
  bool FollowTarget() override;
  void OnFadedOut() override { target = nullptr; }
};

}  // namespace battle
