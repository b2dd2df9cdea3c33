// Large descriptions of a card in the hand or in the log.
#pragma once

#include "battle/cards/card_look.h"
#include "battle/hud/panel_window.h"

namespace battle {

class CardObject;
class UICardLoged;

// The base of both description windows. It shows a picture on the left and texts on the right, and fades them
// in and out.
class CardPlaque : public PanelWindow {
 public:
  bool staysUnderMessageBox() const override { return true; }
  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 protected:
  explicit CardPlaque(Game& game) : PanelWindow(game, 1) {}
  void Fill(const CardInfo& info, int team, bool isSkilled);
  void Show();                // fades the panel in
  void Hide();                // removes the picture and fades out the panel
  virtual void Shown() {}     // called when the panel has faded in
  virtual void Hidden() = 0;  // called when it has faded out

  static constexpr double pictureX = -205.2;
  CardFace* picture_ = nullptr;  // of the card, drawn over the panel; null while there is none

 private:
  void AddHeading(const CardInfo& info, bool isSkilled);
  void AddElementSign(const CardInfo& info);
  void AddRuleAndJoke(const CardInfo& info, bool isSkilled);
  runtime::TextField& AddJoke(const std::string& joke);
  void AddSkillPicture(const CardInfo& info);

  runtime::Container* texts_ = nullptr;         // texts about the card that is shown
  runtime::Container* pictureLayer_ = nullptr;  // contains `picture_`
  bool isFadingIn_ = false;                     // false while fading out
};

class WindowCardDescription : public CardPlaque {
 public:
  explicit WindowCardDescription(Game& game) : CardPlaque(game) {}

  void Set(const CardObject& card);  // shows this card; its picture flies in from the card's position
  void Close();

  bool openingComplete = false;  // the panel has faded in
  void Added() override;
  void Update(double seconds) override;

 private:
  void Shown() override { openingComplete = true; }
  void Hidden() override;
  void FlyToPlace(double seconds);

  bool isPictureFlying_ = false;
};

// Describes a card of the log. Close only hides this window, so that it can show the next card.
class WindowCardLogDescription : public CardPlaque {
 public:
  explicit WindowCardLogDescription(Game& game) : CardPlaque(game) {}

  void Set(UICardLoged& entry);  // shows the card of this entry
  void Close();
  UICardLoged* currentSelected = nullptr;  // the entry whose card is shown, if any

  bool countsAsActive() const override { return false; }
  void Added() override;
  void Removed() override;

 private:
  void Hidden() override;
  void SetTouchable(bool isTouchable);

  UIButton* closeButton_ = nullptr;
};

}  // namespace battle
